// Definitions as outside code reads them.
#include "api/kxtools.h"
#include "classes/sources/obproperty.h"
#include "client.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "numbers/errors.h"

namespace {

// The three sources form a chain of ancestors, and the tests rely on their details. The private
// variable hidden must not show up in a descendant, and the bound 2 without a lower end must read
// back as 1..2. A change here also changes the expected text in DescribeAWholeClass.
constexpr char BASE[] = R"(global type n_base from nonvisualobject
event type long ticked (long times)
end type
shared variables
long made
end variables
type variables
string a
long b = 2
private long hidden
end variables
event ticked; return times
end event
public function long pick (long n); return 1
end function
protected subroutine join (readonly string words[], ref int grid[2, 0 to 1]) throws exception; long i
end subroutine
)";
// This class gives the inherited b a new value and replaces pick. The local variable note exists
// only in this version of pick, so it shows which one a descendant reports.
constexpr char MIDDLE[] = R"(global type n_middle from n_base
long b = 20
end type
type variables
protected int grid[3, 2 to 5]
alignment side
end variables
public function long pick (long n); string note
return 10
end function
)";
// The structure is declared inside the class, so its name reads back with the class in front, as
// n_leaf`s_inner. The event done has no script of its own.
constexpr char LEAF[] = R"(type s_inner from structure
long x
end type
global type n_leaf from n_middle
event done ()
end type
shared variables
s_inner last
end variables
type variables
n_base others[]
end variables
public function s_inner inner (); return last
end function
)";

std::string describe(const Counted<KXIVariableDef>& variable) {
    using V = KXIVariableDef;
    // Indexed by the kind of variable: only the first two get a word, the others an empty text.
    constexpr const char* KINDS[] = {"global ", "shared ", "", "", ""};
    std::string text = KINDS[static_cast<int>(ask(variable, &V::GetKind))] +
                       ask(ask(variable, &V::GetTypeInfo), &KXITypeDef::GetName) + " " +
                       ask(variable, &V::GetName);
    KXIBounds bounds;
    // Dimensions count from 1, and the first one that fails ends the loop, so a plain variable
    // gets no brackets. An array without bounds, such as others[], reads as 0..0.
    for (uint32_t dimension = 1; variable->GetDimensionBounds(dimension, &bounds) >= 0; ++dimension)
        text += "[" + std::to_string(bounds.lower) + ".." + std::to_string(bounds.upper) + "]";
    KXBOOL overrides;
    // The flag is read only after the call has succeeded. A variable for which the question fails
    // is shown without the mark.
    return variable->GetOverridesAncestorValue(&overrides) >= 0 && overrides ? text + " (again)" : text;
}

// The list keeps its own position: First starts it and Next moves it on, so the calls have to come
// in this order and exactly as often as the count says. Each call must also succeed, which ask
// checks.
template <class List>
std::vector<Counted<typename List::Element>> elements(const Counted<List>& list) {
    std::vector<Counted<typename List::Element>> all(ask(list, &List::GetCount));
    for (size_t index = 0; index < all.size(); ++index)
        all[index] = ask(list, index ? &List::Next : &List::First);
    return all;
}

std::string describe(const Counted<KXIScriptDef>& script) {
    using S = KXIScriptDef;
    std::string text = ask(script, &S::GetKind) == KXIScriptKind::Event ? "event " : "function ";
    text += ask(script, &S::GetName) + " (";
    for (const auto& argument : elements(ask(script, &S::GetArgumentList)))
        text += describe(argument) + ";";
    // A subroutine has a return type with an empty name, which is why two blanks stand before the
    // brace in the expected text.
    text += ") " + ask(ask(script, &S::GetReturnType), &KXITypeDef::GetName) + " {";
    for (const auto& local : elements(ask(script, &S::GetLocalVariableList)))
        text += describe(local) + ";";
    text += "}";
    for (int32_t index = 0; index < ask(script, &S::GetNumThrownExceptions); ++index)
        text += " throws " + ask(ask(script, &S::GetThrownExceptionAt, index), &KXITypeDef::GetName);
    return text;
}

// What the class has of the system is left out.
std::string describe(const Counted<KXIClassDef>& type) {
    using C = KXIClassDef;
    std::string text =
        ask(type, &C::GetName) + " from " + ask(ask(type, &C::GetAncestor), &C::GetName) + "\n";
    for (const auto& variable : elements(ask(type, &C::GetVariableList))) {
        if (ask(variable, &KXIVariableDef::GetIsUserDefined))
            text += describe(variable) + "\n";
    }
    for (const auto& script : elements(ask(type, &C::GetScriptList))) {
        // Functions of the class are known by their source text. That wouldn't do for events, as
        // done has no script and must still be listed, so for them the event id and the place in
        // the vtable decide.
        const bool is_event = ask(script, &KXIScriptDef::GetKind) == KXIScriptKind::Event;
        if (is_event
                ? ask(script, &KXIScriptDef::GetEventId) < 0 && ask(script, &KXIScriptDef::GetVtableId) > 1
                : ask(script, &KXIScriptDef::GetSource) != "")
            text += describe(script) + "\n";
    }
    // Nested classes are described the same way, with their own ancestor line, and simply follow
    // the class that holds them.
    for (const auto& nested : elements(ask(type, &C::GetNestedClassList)))
        text += describe(nested);
    return text;
}

class Definitions : public NativeClient {
protected:
    // Compiles the three classes and opens the session before each test, so every test body can
    // begin with find.
    Definitions() { open({{u"n_base.udo", BASE}, {u"n_middle.udo", MIDDLE}, {u"n_leaf.udo", LEAF}}); }

    Counted<KXIClassDef> find(const char16_t* name) const {
        return ask(session, &KXISession::FindClassDefinition, string(name).get());
    }
};

TEST_F(Definitions, DescribeAWholeClass) {
    // Variables and functions from all three sources appear here as one class. Note that b is
    // marked because n_middle set it again, while join comes unchanged from n_base, together with
    // its exception.
    EXPECT_EQ(describe(find(u"n_leaf")), R"(n_leaf from n_middle
string a
long b (again)
integer grid[1..3][2..5]
alignment side
n_base others[0..0]
shared n_leaf`s_inner last
function pick (long n;) long {string note;}
function join (string words[0..0];integer grid[1..2][0..1];)  {long i;} throws exception
function inner () n_leaf`s_inner {}
event ticked (long times;) long {}
event done ()  {}
n_leaf`s_inner from structure
long x
)");
}

TEST_F(Definitions, TellWhereFunctionsComeFrom) {
    using S = KXIScriptDef;
    // This class is compiled when the session is already open, and the same session must find it.
    compile({{u"n_outside.udo", R"(global type n_outside from nonvisualobject
end type
type prototypes
function long pid (ref string names[]) library "libc.so.6" alias for "getpid"
subroutine raise_pay (long by) rpcfunc
end prototypes
)"}});
    const auto scripts = elements(ask(find(u"n_outside"), &KXIClassDef::GetScriptList));
    // Joins the answers with blanks, so one without content leaves its place empty. For raise_pay
    // the library, alias and system function are all empty, which gives QL, four blanks and the 1
    // of the RPC flag. A name that isn't found gives none.
    const auto told = [&](const char* name) {
        const auto script =
            std::ranges::find(scripts, name, [](const auto& each) { return ask(each, &S::GetName); });
        if (script == scripts.end())
            return std::string("none");
        return ask(*script, &S::GetPrototypeText) + " " + ask(*script, &S::GetExternalUserFunction) + " " +
               ask(*script, &S::GetAliasName) + " " + ask(*script, &S::GetSystemFunction) + " " +
               std::to_string(ask(*script, &S::GetIsRPCFunction));
    };
    EXPECT_EQ(told("pid"), "LRS[] libc.so.6 getpid  0");
    EXPECT_EQ(told("raise_pay"), "QL    1");
    EXPECT_EQ(told("classname"), "S  fnObjClassName kxvm126.dll 0");
}

TEST_F(Definitions, HaveTheirProperties) {
    const OB_CLASS_KEY base = key(u"n_base");
    OB_GROUP* owner = group(u"n_base");
    const uint32_t pick = slot(base, u"pick");
    // The properties are put straight into the group that the engine holds, one set for the class
    // and one for its function pick. The interfaces must then read the same entries.
    OB_PROPERTY_ENTRY* entries[] = {ob_create_class_properties(ctx, owner, ob_key_type(base)),
                                    ob_create_routine_properties(ctx, owner, ob_key_type(base), pick)};
    for (OB_PROPERTY_ENTRY* entry : entries) {
        ASSERT_NE(entry, nullptr);
        EXPECT_EQ(entry->properties.add(u"colour", u"red"), 0);
        EXPECT_EQ(entry->properties.add(u"size", u"字"), 0);
    }
    const auto check = [](const auto& definition, auto count, auto name, auto value, auto find) {
        EXPECT_EQ(ask(definition, count), 2u);
        EXPECT_EQ(ask(definition, name, 0), "colour");
        EXPECT_EQ(ask(definition, value, 1), "字");
        // 9 is no valid place among two properties, so a call that left the index alone would be
        // noticed.
        uint32_t index = 9;
        Counted<KXIString> found;
        EXPECT_GE((*definition.*find)(&index, string(u"size").get(), found.receive()), 0);
        EXPECT_EQ(text_of(found) + std::to_string(index), "字1");
        // Names are matched with their case. A missing property isn't a failure: the call succeeds
        // and hands out an empty string, not a null one, which text_of would show as (none).
        EXPECT_GE((*definition.*find)(&index, string(u"Size").get(), found.receive()), 0);
        EXPECT_EQ(text_of(found), "");
    };
    using C = KXIClassDef;
    using S = KXIScriptDef;
    const auto type = find(u"n_base");
    check(type, &C::GetPropertyCount, &C::GetPropertyName, &C::GetPropertyValue, &C::FindProperty);
    const auto scripts = elements(ask(type, &C::GetScriptList));
    // The vtable id of a script is the slot that the engine knows it by, so both sides are sure to
    // mean the same function.
    const auto script =
        std::ranges::find(scripts, pick, [](const auto& each) { return ask(each, &S::GetVtableId); });
    ASSERT_NE(script, scripts.end());
    check(*script, &S::GetPropertyCount, &S::GetPropertyName, &S::GetPropertyValue, &S::FindProperty);
}

TEST_F(Definitions, OfEnumerationsCountFromOne) {
    const auto type = ask(session, &KXISession::FindTypeDefinition, string(u"timerkind").get());
    KXIEnumerationDef* items = nullptr;
    ASSERT_EQ(type->QueryInterface(KXIEnumerationDef::ID, reinterpret_cast<void**>(&items)), KXRESULT_TRUE);
    EXPECT_EQ(ask(items, &KXIEnumerationDef::GetItemName, 1), "timernone");
    // The place of an item isn't its value: the fourth has the value 2. Places 0 and 5 lie just
    // outside and must be refused.
    EXPECT_EQ(ask(items, &KXIEnumerationDef::GetItemValue, 4), 2u);
    uint32_t value;
    for (const uint32_t outside : {0, 5})
        EXPECT_EQ(items->GetItemValue(outside, &value), KXRESULT_NO_ITEM);
}

TEST_F(Definitions, OfAFactoryKeepTheirOwnSession) {
    auto type = make(CreateKXIClassDef, string(u"n_middle").get(), string(library()).get());
    // The list ends with b, grid and side, so the count minus three is the index of b.
    const auto b = ask(type, &KXIClassDef::GetVariableAt, ask(type, &KXIClassDef::GetNumVariables) - 3);
    // Lets go of the class before the variable is used. From here on b alone has to keep alive
    // whatever its initial value is read from.
    type = nullptr;
    EXPECT_EQ(ask(ask(b, &KXIVariableDef::GetInitialValue), &KXIValue::GetLong), 20);
    EXPECT_EQ(CreateKXIClassDef(string(u"n_nothing").get(), string(library()).get(), type.receive()),
              KXRESULT_NOT_FOUND);
}

TEST_F(Definitions, OutliveTheirGroupAndTheirRuntime) {
    const auto type = find(u"n_leaf");
    const std::string before = describe(type);
    // The collection may drop groups that nobody holds, but a definition must give the same
    // description afterwards.
    ob_run_garbage_collection(ask(session, &KXISession::GetRuntimeContext), 1);
    EXPECT_EQ(describe(type), before);

    const auto script = ask(type, &KXIClassDef::GetScriptAt, 0);
    // Once the runtime is gone, definitions that are still held must answer with an error instead
    // of reaching for what was destroyed. The script is fetched beforehand, as no new one could be
    // had later.
    kxi_query<KXISessionRuntime>(session.get())->DestroyRuntime();
    KXIString* none;
    EXPECT_EQ(type->GetName(&none), KXRESULT_NOT_FOUND);
    EXPECT_EQ(script->GetName(&none), KXRESULT_NOT_FOUND);
}

TEST_F(Definitions, LockTheirGroupFromTheSecondReference) {
    const uint32_t id = group(u"n_base")->id;
    KXIClassDef* type;
    ASSERT_EQ(OBFindClassDefinition(ctx, nullptr, u"n_base", &type), 0);
    // The definition is handed out with a count of 0, so this first reference makes it 1 and
    // leaves the group unlocked. The second one below locks it, and an attempt to get the write
    // lock then fails.
    type->AddRef();
    EXPECT_TRUE(ob_is_group_unlocked(ctx, id));
    type->AddRef();
    EXPECT_FALSE(ob_lock_group(ctx, id, true));
    type->Release();

    // The release has brought the count back to 1 and freed the group, so now the test can take
    // the write lock itself.
    ASSERT_TRUE(ob_lock_group(ctx, id, true));
    // The reference is counted even though the group can't be locked for it; the failure shows
    // only in the error that is left in the context.
    EXPECT_EQ(type->AddRef(), 2u);
    EXPECT_EQ(rt_take_error(ctx), errors::definition_in_use);
    type->Release();
    type->Release();
    // Since the second reference never got its lock, giving it back must not undo the write lock
    // that the test holds.
    EXPECT_TRUE(ob_is_group_write_locked(ctx, id));
    ob_unlock_group(ctx, id);
    EXPECT_TRUE(ob_is_group_unlocked(ctx, id));
}

} // namespace
