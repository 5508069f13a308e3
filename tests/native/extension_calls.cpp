// Scripts call a module, and the module works on them through the session.
#include "native/descriptions/kximport.h"
#include "native/extensions/kxstate.h"
#include "native/results/kxresultset.h"
#include "numbers/errors.h"
#include "support/script_caller.h"
#include "test_module.h"

#include <cstring>

namespace {

// The methods are numbered in the order they stand here, starting at 0 with the event, so ping is
// 0, run 1, three 2 and bump 3. The handlers below compare call.method with these numbers, so a
// new method belongs at the end of the class.
constexpr char16_t DESCRIPTION[] = uR"(class n_ext from nonvisualobject
event long ping(long n)
function any run(any value)
function string three(string taken, readonly string lent, ref string both)
function long bump(ref long item)
function double mix(double d, longlong big, decimal exact, date day, blob bytes, long list[])
function nonvisualobject make()
function long fill(ref any value)
end class
globalfunctions
function string shout(string text)
end globalfunctions
)";

// The fields and routines here are chosen so that each can be told from its neighbour. There are
// two overloads of pick, a grid with fixed bounds beside a list without, and an indirect field
// whose getter returns 42 whatever was set. The destructor adds to the global `ended`, which is
// how tests count the objects that have gone.
constexpr char TARGET[] = R"(global type n_target from nonvisualobject
end type
shared variables
long made
end variables
type variables
long number = 7
string name = "seven"
any anything
long items[]
long grid[2, 3]
n_target other
n_ext ext
indirect long size {set_size, get_size}
end variables
public function long get_size ();
return 42
end function
public function long set_size (long value);
return 0
end function
public function string pick (long a);
return "long"
end function
public function string pick (n_target who, string text, long list[]);
return ext.three(who.name, text, text) + string(list[2])
end function
public function long change (ref string text, long list[1 to 5, 3]);
text += "!"
return UpperBound(list, 2)
end function
public subroutine grow ();
items[5000] = 1
end subroutine
public subroutine fail ();
throw create runtimeerror
end subroutine
public subroutine drop ();
destroy ext
end subroutine
event destructor;
ended++
end event
)";

// `ended` has to be a global of the application because both the destructor of n_target and the
// C++ side read or change it. The name is absent from the shared variables of n_target, which one
// test relies on.
constexpr char APPLICATION[] = R"(global variables
long ended
string greeting = "hello"
any whatever
end variables
global type app from application
end type
)";

// The modules outlive the session, whose end they hear of.
struct Modules {
    // Runs after the session has been torn down, so whatever objects or attachments it left behind
    // show up here for every test of the fixture. A module must be detached as often as it was
    // attached, and the wide one attached at most once, however many scripts used it.
    ~Modules() {
        EXPECT_EQ(wide.objects + ansi.objects, 0);
        EXPECT_EQ(wide.attached, wide.detached);
        EXPECT_LE(wide.attached, 1);
    }
    TestModule wide{u"native_wide.dll"};
    TestModule ansi{u"native_ansi.dll"};
};

// Modules has to stay the first base. Bases are destroyed in reverse order, so ScriptCaller goes
// first and the modules are still there to be told. A test sets the handlers, calls build, and
// then either runs a script by its index with call(n) or works on session() directly.
class Extension : protected Modules, public ScriptCaller {
protected:
    // The scripts have the objects `ext` and `target`.
    void build(std::vector<std::string> scripts, Sources more = {}) {
        // The description must be in place before the conversion, which makes the groups that
        // declare n_ext and its functions in the library. The scripts and n_target name those
        // types, so they are compiled afterwards.
        wide.description = DESCRIPTION;
        ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), wide.file), OB_CONVERTED) << errors();
        // The scripts are taken by value because each gets the same opening lines. They create
        // both objects and store ext in target.ext, without which pick and drop would have no
        // object to work on. A script therefore must not declare `ext` or `target` again.
        for (std::string& script : scripts)
            script = "n_ext ext\nn_target target\next = create n_ext\ntarget = create n_target\ntarget.ext = "
                     "ext\n" +
                     script;
        more.emplace_back(u"n_target.udo", TARGET);
        more.emplace_back(u"app.apl", APPLICATION);
        compile_scripts(scripts, more, u"app");
    }

    IKX_Session& session() const { return *ob_get_extension_session(ctx); }
    // Looks the class up under spellings that differ in case from the source, so nearly every test
    // also depends on names being found regardless of case.
    kxRuntimeClass target_class() const {
        return session().FindClass(session().FindGroup(u"N_Target", KXG_USEROBJECT), u"N_TARGET");
    }
    uint16_t field(const char16_t* name) const { return session().FindFieldIndex(target_class(), name); }
    int32_t ended() const {
        return session().GetLongGlobalVar(session().FindGlobalVarIndex(u"Ended"), nullptr);
    }
    // Calls a routine of n_target that takes no arguments, with an empty record. The record is
    // disposed of whether or not the call succeeded, and the result code is kept in a local first
    // so that it can still be returned.
    kxResult call_back(kxInstance object, const char16_t* name) const {
        KXCallRecord record;
        const kxResult result = session().CallObjectRoutine(
            object, session().FindRoutineIndex(target_class(), name, 0, u"", 1), &record);
        session().DisposeCall(&record);
        return result;
    }
    std::u16string text(kxString string) const { return session().GetString(string); }
};

// The arguments are turned round because IsSubstring wants the part before the whole text.
#define EXPECT_HAS(text, part) EXPECT_PRED_FORMAT2(testing::IsSubstring, part, text)

TEST(ExtensionInterfaces, KeepTheirSlots) {
    const auto slot = [](auto member) {
        uintptr_t offset; // The address of a virtual member is its offset in the table, plus 1.
        // A member pointer is larger than one word, and only its first word is copied, which holds
        // the offset. The division then drops the extra 1: slot 13 with pointers of 8 bytes gives
        // 105, and 105 / 8 is 13.
        std::memcpy(&offset, &member, sizeof offset);
        return offset / sizeof(void*);
    };
#define S(name, number)                                                                                      \
    { slot(&IKX_Session::name), number }
    // Modules call these interfaces by position, so a method inserted or removed shifts all that
    // follow it. The samples are spread over the tables so that the first one to fail narrows down
    // where the shift began.
    const std::pair<size_t, size_t> slots[] = {S(Release, 0),
                                               S(CloseLocalFrame, 13),
                                               S(AddStringArgument, 20),
                                               S(CallClassRoutine, 32),
                                               S(NewObject, 47),
                                               S(GetStringField, 62),
                                               S(SetStringField, 80),
                                               S(FindSharedVarIndex, 92),
                                               S(SetStringSharedVar, 121),
                                               S(FindGlobalVarIndex, 133),
                                               S(SetStringGlobalVar, 162),
                                               S(HasNativeObject, 174),
                                               S(GetIntArrayItem, 186),
                                               S(SetStringArrayItem, 208),
                                               S(NewString, 219),
                                               S(NewDecimal, 243),
                                               S(TakeValue, 250),
                                               S(GetAnyField, 261),
                                               S(Reserved270, 270),
                                               S(SetByteArrayItem, 279),
                                               S(Reserved290, 290),
                                               {slot(&IKX_Value::GetBlob), 24},
                                               {slot(&IKX_Value::SetString), 35},
                                               {slot(&IKX_Value::SetByte), 45},
                                               {slot(&IKX_NativeObject::EventId), 5},
                                               {slot(&IKX_VM::StartApplication), 4},
                                               {slot(&IKX_ResultSet::GetDataDecimal), 11}};
#undef S
    for (const auto& [found, stated] : slots)
        EXPECT_EQ(found, stated);
}

TEST_F(Extension, OneVariablePassedInAllThreeWays) {
    // One variable goes to a value, a readonly and a reference parameter at once. The module sees
    // "old1", "old1" and "new", which it joins, and the script appends "/" and its own s, by then
    // "new". Had the three shared their text, the first two would have read "new" as well.
    build({"string s = 'old' + string(1)\nstring r\nr = ext.three(s, s, s)\nreturn r + '/' + s"});
    wide.invoke = [&](const Call& call) {
        EXPECT_EQ(call.method, 2);
        // Written before the other two are read, so that a leak from the reference into them would
        // be seen.
        EXPECT_EQ(call[2].SetString(u"new"), KXNI_OK);
        EXPECT_EQ(call[1].SetString(u"no"), KXNI_E_READ_ONLY);
        // The type is judged before the write protection: a long for a readonly string is a
        // mismatch, while a string is refused as read only.
        EXPECT_EQ(call[1].SetLong(1), KXNI_E_TYPE_MISMATCH);
        // The protection also holds for the string handle taken from the argument, not just for
        // the argument itself.
        EXPECT_EQ(call.session.SetString(call[1].GetString(), u"no"), KXNI_E_READ_ONLY);
        EXPECT_EQ(call[0].GetDouble(), 0);
        std::u16string all;
        for (int16_t i = 0; i < 3; ++i) {
            // Taking a value empties the argument only if it was passed by value, here index 0.
            // The readonly and the reference argument keep theirs. What was taken belongs to the
            // module, which has to free it.
            IKX_Value* taken = call.session.TakeValue(&call[i]);
            all += text(taken->GetString());
            EXPECT_EQ(call[i].IsNull(), i == 0);
            call.session.FreeTakenValue(taken);
        }
        return call.result().SetString(all.c_str());
    };
    EXPECT_HAS(call(0), "old1old1new/new");
}

TEST_F(Extension, WhatAModuleChangesStaysWithItUnlessItComesByReference) {
    // d travels inside an any and is read back from it after the call, so a change made to the
    // structure within `held` would come out as the fourth digit.
    build(
        {"n_packer packer\ns_box a, b, c, d\nany held\npacker = create n_packer\nheld = d\n"
         "packer.pack(a, b, c, held)\nd = held\n"
         "return string(a.size) + string(b.size) + string(c.size) + string(d.size)"},
        {{u"s_box.str", "global type s_box from structure\nlong size\nend type\n"},
         {u"n_packer.udo", "global type n_packer from nonvisualobject native \"native_wide.dll\"\nend type\n"
                           "forward prototypes\npublic function long pack(s_box taken, ref s_box both, "
                           "readonly s_box lent, any held)\nend prototypes\n"}});
    wide.invoke = [&](const Call& call) {
        for (int16_t i = 0; i < 4; ++i) {
            const uint16_t size = call.session.FindFieldIndex(call[i].GetClass(), u"size");
            // The four sizes are set to 1, 2, 3 and 4, and every write succeeds, even the one to
            // the readonly structure. Only the second reaches the script, hence "0200".
            EXPECT_EQ(call.session.SetLongField(call[i].GetObject(), size, i + 1), KXNI_OK);
        }
        return KXNI_OK;
    };
    EXPECT_HAS(call(0), "0200");
}

TEST_F(Extension, AReferenceToAnAnyTakesTextAfterAnArray) {
    // The any starts out with an array in it, and the module then puts a long, another array and a
    // text there. Each write has to replace the type along with the value, and the script gets the
    // last one.
    build({"any value, list[]\nlist[2] = 1\nvalue = list\next.fill(value)\nreturn value"});
    wide.invoke = [](const Call& call) {
        EXPECT_EQ(call[0].SetLong(5), KXNI_OK);
        EXPECT_EQ(call[0].SetArray(call.session.NewUnboundedValueArray(KXT_ANY)), KXNI_OK);
        return call[0].SetString(u"text");
    };
    EXPECT_HAS(call(0), "text");
}

TEST_F(Extension, AReferenceFollowsItsItemWhileTheArrayGrows) {
    // run only hands the module the target, so that during bump it can make the array grow while
    // it holds a reference to item 7.
    build({"target.items[7] = 5\next.run(target)\next.bump(target.items[7])\nreturn target.items[7]"});
    // Kept from one call to the next. The script's own variable keeps the object alive in between.
    kxInstance target;
    wide.invoke = [&](const Call& call) {
        if (call.method == 1) {
            target = call[0].GetObject();
            return KXNI_OK;
        }
        EXPECT_TRUE(call[0].IsReference());
        // grow writes item 5000, which may move the storage of the array. The reference must find
        // item 7 anew afterwards: it reads 5 and writes 1005, where an address remembered from
        // before the call would point to freed memory.
        EXPECT_EQ(call_back(target, u"grow"), KXNI_OK);
        return call[0].SetLong(call[0].GetLong() + 1000);
    };
    EXPECT_HAS(call(0), "1005");
}

TEST_F(Extension, ArgumentsArriveInTheirDeclaredTypes) {
    // The literals are whole numbers, yet the module must receive a double and a longlong. The
    // result is 1 + 10 * 2 + 100 * 3 = 321, and the script appends its own list[1], which is still
    // 1, giving "3211".
    build({"long list[] = {1, 2, 3}\nreturn string(ext.mix(1, 2, 3.5, 2024-03-05, blob('a'), list)) + "
           "string(list[1])",
           "return shout('hey') + string(ext.event ping(4))"});
    wide.invoke = [&](const Call& call) {
        // A global function has no object, and that is how shout is told from the methods of
        // n_ext. This has to come first, since method numbers of the two kinds may coincide.
        if (!call.object)
            return call.result().SetString((call.text(0) + u"!").c_str());
        if (call.method == 0)
            return call.result().SetLong(call[0].GetLong() * 2);
        // The text belongs to the caller until it is given back with FreeDecimalText, so it is
        // copied for the comparison and not kept.
        char16_t* exact = call.session.DecimalAsText(call[2].GetDecimal());
        EXPECT_EQ(std::u16string(exact), u"3.5");
        call.session.FreeDecimalText(exact);
        uint16_t year, month, day;
        call.session.BreakDownDate(call[3].GetDate(), &year, &month, &day);
        EXPECT_EQ(std::tuple(year, month, day), std::tuple(2024, 3, 5));
        // The blob of one letter has two bytes, since texts of scripts are UTF-16.
        EXPECT_EQ(call.session.GetBlobLength(call[4].GetBlob()), 2u);
        const int32_t first = 1;
        // The array was passed by value, so the 9 lands in the module's copy. The script shows
        // this by appending its own first item.
        call.session.SetLongArrayItem(call[5].GetArray(), &first, 9);
        return call.result().SetDouble(call[0].GetDouble() + 10.0 * call[1].GetLongLong() +
                                       100 * call.session.GetArrayLength(call[5].GetArray()));
    };
    EXPECT_HAS(call(0), "3211");
    EXPECT_HAS(call(1), "hey!8");
}

TEST_F(Extension, AModuleCallsAnOverloadThatCallsItBack) {
    build({"return ext.run(target)"});
    wide.invoke = [&](const Call& call) {
        IKX_Session& s = call.session;
        // The inner call arrives here while the outer one, run, has not returned: the module calls
        // pick, and pick calls ext.three. This branch gives "seven" + "+", and pick appends the
        // second item of the list, -5.
        if (call.method == 2)
            return call.result().SetString((call.text(0) + call.text(1)).c_str());
        kxInstance target = call[0].GetObject();
        kxArray list = s.NewUnboundedValueArray(KXT_LONG);
        const int32_t second = 2;
        // The setter for int may write into an array of long, as the value fits.
        s.SetIntArrayItem(list, &second, -5);
        KXCallRecord record;
        s.AddObjectArgument(&record, target, 0);
        // Both overloads of pick have the same name, so only the signature can choose. Case and
        // spacing in it do not matter.
        const uint16_t pick =
            s.FindRoutineBySignature(s.GetClass(target), u"PICK", 0, u"n_target, string, LONG[]");
        // The call is refused with one argument of three, but the record keeps that argument. The
        // two that follow are added to it, and the same record serves the next attempts.
        EXPECT_EQ(s.CallObjectRoutine(target, pick, &record), KXNI_E_ARGUMENT_COUNT);
        s.AddStringArgument(&record, u"+", 0);
        s.AddArrayArgument(&record, list, 0);
        EXPECT_EQ(s.CallObjectRoutine(target, KX_NO_INDEX, &record), KXNI_E_BAD_METHOD_ID);
        EXPECT_EQ(s.CallObjectRoutine(target, pick, &record), KXNI_OK);
        // The result belongs to the record, so it has to be copied into the outer call before the
        // record is disposed of.
        s.SetValue(&call.result(), record.result);
        s.DisposeCall(&record);
        return KXNI_OK;
    };
    EXPECT_HAS(call(0), "seven+-5");
}

TEST_F(Extension, APreparedRecordServesManyCalls) {
    build({});
    IKX_Session& s = session();
    kxInstance target = s.NewObject(target_class());
    // A type that does not exist makes the search fail like a missing routine, with no index and
    // no error raised.
    EXPECT_EQ(s.FindRoutineBySignature(target_class(), u"pick", 0, u"no_such_type"), KX_NO_INDEX);
    const uint16_t change =
        s.FindRoutineBySignature(target_class(), u"change", 0, u"ref string, long[1 to 5, 3]");
    KXCallRecord record;
    // PrepareCall creates arguments of the declared types, so they can be filled in place and not
    // added one by one. The array is left as it was made, with its declared bounds, and so its
    // second upper bound comes back as 3.
    ASSERT_EQ(s.PrepareCall(target_class(), change, &record), KXNI_OK);
    record.arguments->GetAt(0)->SetString(u"go");
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(s.CallObjectRoutine(target, change, &record), KXNI_OK);
    // The reference parameter writes into the record. The second call therefore starts from "go!"
    // and leaves "go!!".
    EXPECT_EQ(text(record.arguments->GetAt(0)->GetString()), u"go!!");
    EXPECT_EQ(record.result->GetLong(), 3);
    // There are two arguments, so index 2 is past the end and gives null.
    EXPECT_EQ(record.arguments->GetAt(2), nullptr);
    s.DisposeCall(&record);

    // After DisposeCall the same record can be filled again from the start. The text cannot become
    // a long, which fails the call itself and not the adding of the argument.
    s.AddStringArgument(&record, u"no number", 0);
    EXPECT_EQ(
        s.CallObjectRoutine(target, s.FindRoutineBySignature(target_class(), u"pick", 0, u"long"), &record),
        KXNI_E_CALL_FAILED);
}

// No instance tells the types of these arguments, which are classes of the application.
TEST_F(Extension, ScriptsGetNullReferencesAndTheirOwnEnumerations) {
    // meet returns true only if the mood arrives as eager!, which is 7, and `who`, which is never
    // set, arrives as a null reference.
    build({}, {{u"e_mood.str", "global type e_mood enumerated\ncalm!, eager! = 7\nend type\n"},
               {u"n_guest.udo", "global type n_guest from nonvisualobject\nend type\n"
                                "public function boolean meet (n_target who, e_mood mood);\n"
                                "return mood = eager! and not isvalid(who)\nend function\n"}});
    IKX_Session& s = session();
    kxRuntimeClass guest = s.FindClass(s.FindGroup(u"n_guest", KXG_USEROBJECT), u"n_guest");
    const uint16_t meet = s.FindRoutineIndex(guest, u"meet", 0, u"", 1);
    KXCallRecord record;
    ASSERT_EQ(s.PrepareCall(guest, meet, &record), KXNI_OK);
    // An argument of an enumerated type is set through its number.
    EXPECT_EQ(record.arguments->GetAt(1)->SetLong(7), KXNI_OK);
    EXPECT_EQ(s.CallObjectRoutine(s.NewObject(guest), meet, &record), KXNI_OK);
    EXPECT_TRUE(record.result->GetBool());
    s.DisposeCall(&record);
}

TEST_F(Extension, FailuresBecomeErrorsAndTheSessionGoesOn) {
    // The loop repeats the failure 200 times, so anything left behind by one round piles up. The
    // answer joins the origin of the last error with the count, for example "run200" if all 200
    // were caught and the error names run.
    build({R"(long i, caught
              string last
              for i = 1 to 200
                  try
                      ext.run(target)
                  catch (kxxruntimeerror e)
                      caught++
                      last = e.routinename
                  catch (runtimeerror e2)
                      caught++
                      last = "script"
                  end try
              next
              return last + string(caught))"});
    // The first three fail in the module, by a result code, a C++ exception and a crash, and must
    // all look alike to the script. In the fourth a script called by the module throws. The module
    // then reports success, yet the script's own error must arrive, so the outcome is "script". If
    // the callback did not fail, -1 would give "run".
    const std::pair<std::function<kxResult(const Call&)>, const char*> failures[] = {
        {[](const Call&) { return KXNI_E_CALL_FAILED; }, "run200"},
        {[](const Call&) -> kxResult { throw 1; }, "run200"},
        {[](const Call&) { return crash(); }, "run200"},
        {[&](const Call& call) { return call_back(call[0].GetObject(), u"fail") ? KXNI_OK : -1; },
         "script200"},
    };
    for (const auto& [failure, outcome] : failures) {
        wide.invoke = [&](const Call& call) {
            // The frame is left open and an object held in it on purpose. After a failure the
            // session has to close the frame, let go of the object and drop the result already
            // set.
            call.session.OpenLocalFrame();
            call.session.HoldLocal(call.session.NewObject(target_class()));
            call.result().SetString(u"dropped");
            return failure(call);
        };
        EXPECT_HAS(call(0), outcome);
        // The script having caught the errors is not enough. The call depth, the list of open
        // frames and the count of native objects must all be back at zero before the next kind of
        // failure is tried.
        EXPECT_EQ(ctx->call_depth, 0u);
        EXPECT_TRUE(ctx->extensions->framed.empty());
        EXPECT_EQ(wide.objects, 0);
    }
}

TEST_F(Extension, MissingModulesAndEntriesAreErrors) {
    const auto native = [](const std::string& name, const std::string& file) {
        return "global type " + name + " from nonvisualobject native \"" + file +
               "\"\nend type\nforward prototypes\npublic function long f()\nend prototypes\n";
    };
    // The 777 marks that a script got to its end. The first two must not print it, while the
    // third, compiled along with them, must not suffer from the classes whose modules fail.
    build({"n_gone n\nn = create n_gone\nreturn n.f() + 777", "n_empty n\nn = create n_empty\nreturn 777",
           "return 777"},
          {{u"n_gone.udo", native("n_gone", "gone.dll")},
           {u"n_empty.udo", native("n_empty", "native_empty.dll")}});
    EXPECT_HAS(call(2), "777");
    // Even the plain third script creates n_ext in its opening lines, so a crash while creating
    // the native object is enough to make it fail.
    wide.creating = [](IKX_NativeObject**) {
        return crash();
    };
    EXPECT_HAS(call(2), shr_to_utf8(kx_message(errors::native_object_not_created)));
    // Must be undone first. Otherwise the other two scripts would fail at n_ext, before they reach
    // the classes under test.
    wide.creating = nullptr;
    for (const size_t script : {0, 1})
        EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "777", call(script));
}

TEST_F(Extension, ADescendantGetsItsEventsOnceAndAnObjectOutlivesItsOwnCall) {
    // The constructor adds 10 and the destructor 1000, so 1010 means one of each, while a
    // constructor run twice would give 1020. `ended` is reset at the start because scripts run
    // more than once and the count lives on in the global.
    build({"ended = 0\nn_child c\nc = create n_child\nc.run(0)\ndestroy c\nreturn ended",
           "ext.run(target)\nreturn string(isvalid(ext))"},
          {{u"n_child.udo",
            "global type n_child from n_ext\nend type\nevent constructor;\nended += 10\nend event\n"
            "event destructor;\nended += 1000\nend event\n"}});
    wide.invoke = [&](const Call& call) {
        EXPECT_TRUE(call.session.HasNativeObject(call.object));
        // For the second script, drop destroys ext while its method run is still being carried
        // out. The native object must last until this call has returned, and only then may the
        // script find ext invalid.
        return call[0].IsObject() ? call_back(call[0].GetObject(), u"drop") : KXNI_OK;
    };
    EXPECT_HAS(call(0), "1010");
    EXPECT_HAS(call(1), "false");
    EXPECT_EQ(wide.objects, 0);
}

TEST_F(Extension, AnAutomaticInstanceIsCopiedWithANativeObjectOfItsOwn) {
    // The copy b calls change with a by value and by reference. The module sets number to 1 in the
    // copied argument only, so a.number stays 7 and the sum is 3 + 7 * 10 = 73.
    build({"n_auto a, b\nb = a\nreturn b.change(a, a) + a.number * 10"},
          {{u"n_auto.udo",
            "global type n_auto from nonvisualobject autoinstantiate native \"native_wide.dll\"\n"
            "end type\ntype variables\nlong number = 7\nend variables\nforward prototypes\n"
            "public function long change(n_auto copy, ref n_auto original)\nend prototypes\n"}});
    wide.invoke = [&](const Call& call) {
        IKX_Session& s = call.session;
        // The words tell the native objects apart: if the assignment had shared one between a and
        // b, they would be equal.
        EXPECT_NE(s.GetObjectWord(call.object), s.GetObjectWord(call[1].GetObject()));
        s.SetLongField(call[0].GetObject(), s.FindFieldIndex(call[0].GetClass(), u"number"), 1);
        return call.result().SetLong(s.GetBlobLength(s.NewBlob("abc", 3)));
    };
    EXPECT_HAS(call(0), "73");
}

TEST_F(Extension, FramesAndHoldsKeepObjects) {
    build({});
    IKX_Session& s = session();
    s.OpenLocalFrame();
    // Held by nothing but the frame, so it survives the collection and ends when the frame closes.
    s.NewObject(target_class());
    kxInstance held = s.NewObject(target_class());
    // Holds are counted. After two of them the first release must leave the object alive and only
    // the second may end it.
    s.HoldGlobal(held);
    s.HoldGlobal(held);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(ended(), 0);
    s.CloseLocalFrame();
    EXPECT_EQ(ended(), 1);
    s.ReleaseGlobal(held);
    EXPECT_EQ(ended(), 1);
    s.ReleaseGlobal(held);
    EXPECT_EQ(ended(), 2);

    // The object is destroyed by hand while the session still has a local reference to it. The
    // collection and the closing that follow must cope with that.
    ob_destroy_obinst(ctx, s.NewObject(target_class()));
    ob_run_garbage_collection(ctx, 1);
    // The only frame opened has been closed above, so this one has no partner. It must not bring
    // the call depth below zero.
    s.CloseLocalFrame();
    EXPECT_EQ(ctx->call_depth, 0u);
}

TEST_F(Extension, FieldsAndVariablesKeepTheirTypes) {
    build({});
    IKX_Session& s = session();
    kxInstance target = s.NewObject(target_class());
    kxBoolean null;
    EXPECT_EQ(s.GetLongField(target, field(u"NUMBER"), &null), 7);
    // Getters do not convert from long to double: the answer is 0, and the null flag tells that it
    // is not a real one.
    EXPECT_EQ(s.GetDoubleField(target, field(u"number"), &null), 0);
    EXPECT_TRUE(null);
    EXPECT_EQ(s.SetLongField(target, field(u"name"), 1), KXNI_E_TYPE_MISMATCH);
    EXPECT_EQ(text(s.GetStringField(target, field(u"name"), &null)), u"seven");
    EXPECT_EQ(std::u16string(s.GetFieldName(target_class(), field(u"name"))), u"name");
    EXPECT_EQ(field(u"size"), KX_INDIRECT_FIELD | 1); // Every object inherits one.
    // The index of an indirect field carries a flag, and reading through it calls get_size, so 42
    // comes from a script.
    EXPECT_EQ(s.GetLongField(target, field(u"size"), &null), 42);
    EXPECT_EQ(s.GetAnyField(target, field(u"number"), &null), nullptr);
    // The class is checked as well as the kind: an n_target is an object but no n_ext, and is
    // refused.
    EXPECT_EQ(s.SetObjectField(target, field(u"ext"), target), KXNI_E_TYPE_MISMATCH);
    EXPECT_EQ(s.SetObjectField(target, field(u"other"), target), KXNI_OK);

    // An any takes the type of what is stored, so a double may follow a long here, while the typed
    // fields above refuse another type.
    s.SetLongField(target, field(u"anything"), 5);
    s.SetDoubleField(target, field(u"anything"), 2.5);
    IKX_Value* any = s.GetAnyField(target, field(u"anything"), &null);
    EXPECT_EQ(any->GetDouble(), 2.5);
    EXPECT_EQ(any->SetString(u"a"), KXNI_OK);
    EXPECT_EQ(any->SetDecimal(s.NewDecimal()), KXNI_OK);
    EXPECT_EQ(any->GetType(), KXT_DECIMAL);

    const uint16_t greeting = s.FindGlobalVarIndex(u"GREETING");
    kxString handle = s.GetStringGlobalVar(greeting, &null);
    s.SetStringGlobalVar(greeting, u"bye");
    // The handle stands for the variable and is no copy of its text. It was taken while the text
    // was "hello" and now reads "bye".
    EXPECT_EQ(text(handle), u"bye");
    s.NullifyGlobalVar(greeting);
    EXPECT_TRUE(s.IsGlobalVarNull(greeting));
    // `made` is a shared variable and `ended` a global one, and neither search may find the name
    // that belongs to the other.
    EXPECT_EQ(s.FindGlobalVarIndex(u"made"), KX_NO_INDEX);
    // An index out of range is reported with the same code as a null argument.
    EXPECT_EQ(s.SetLongGlobalVar(999, 1), KXNI_E_NULL_ARGUMENT);
    kxGroupData group = s.FindGroup(u"n_target", KXG_USEROBJECT);
    EXPECT_EQ(s.SetLongSharedVar(group, s.FindSharedVarIndex(group, u"made"), -3), KXNI_OK);
    EXPECT_EQ(s.GetIntSharedVar(group, s.FindSharedVarIndex(group, u"made"), &null), -3);
    EXPECT_EQ(s.FindSharedVarIndex(group, u"ended"), KX_NO_INDEX);

    const int32_t center = s.EnumValueByName(u"Alignment", u"CENTER");
    EXPECT_EQ(std::u16string(s.EnumNameByValue(u"alignment", center)), u"center");
}

// Other sessions may be running the group, so its tables must stay as they are. The field is newer than the
// class that inherits it.
TEST_F(Extension, LookingAtAFieldDeclaresNothing) {
    constexpr char WHOLE[] = "global type n_whole from nonvisualobject\nend type\n";
    // Three groups are compiled first, with n_whole still empty. Then n_whole alone is compiled
    // again with the field, so the group of n_heir was built without ever naming n_part.
    compile({{u"n_part.udo", "global type n_part from nonvisualobject\nend type\n"},
             {u"n_whole.udo", WHOLE},
             {u"n_heir.udo", "global type n_heir from n_whole\nend type\n"}});
    compile({{u"n_whole.udo", WHOLE + std::string(R"(type variables
indirect n_part part {set_part, get_part}
end variables
public function n_part get_part ();
n_part none
return none
end function
public function long set_part (n_part value);
return 0
end function
)")}});
    build({});
    IKX_Session& s = session();
    kxGroupData group = s.FindGroup(u"n_heir", KXG_USEROBJECT);
    // Counted before the lookups. Entering n_part in this table in order to answer them would
    // raise the number, which is compared again at the end.
    const uint32_t classes = group->types->classes.lookup->used;
    kxRuntimeClass heir = s.FindClass(group, u"n_heir");
    const uint16_t part = s.FindFieldIndex(heir, u"part");
    EXPECT_EQ(part, KX_INDIRECT_FIELD | 1);
    EXPECT_TRUE(s.IsFieldObject(heir, part));
    EXPECT_FALSE(s.IsFieldArray(heir, part));
    // A failed search must not leave an entry behind either.
    EXPECT_EQ(s.FindFieldIndex(heir, u"nothing"), KX_NO_INDEX);
    EXPECT_EQ(group->types->classes.lookup->used, classes);
}

TEST_F(Extension, ArraysKeepTheirBounds) {
    build({});
    IKX_Session& s = session();
    // The upper bound stands first, so this one lies below its lower bound. In the next, 65536 *
    // 65536 items make 2 to the power of 32, which no longer fits in 32 bits. Both must give no
    // array at all, not an empty one.
    const KXBounds reversed = {1, 2};
    const KXBounds huge[] = {{0x10000, 1}, {0x10000, 1}};
    EXPECT_EQ(s.NewBoundedValueArray(KXT_LONG, 1, &reversed), nullptr);
    EXPECT_EQ(s.NewBoundedValueArray(KXT_LONG, 2, huge), nullptr);

    kxArray list = s.NewUnboundedValueArray(KXT_LONG);
    // Serves as several indexes in one: `at` is item 4, `at + 1` is item 0, and `at + 2` is the
    // pair 2, 2 for the grid.
    const int32_t at[] = {4, 0, 2, 2};
    EXPECT_EQ(s.SetStringArrayItem(list, at, u"x"), KXNI_E_TYPE_MISMATCH);
    // The refused write must not have grown the list to 4 items on the way.
    EXPECT_EQ(s.GetArrayLength(list), 0u);
    s.SetLongArrayItem(list, at, 44);
    // Item 0 lies below the lower bound and reads as null.
    EXPECT_TRUE(s.IsArrayItemNull(list, at + 1));

    kxInstance target = s.NewObject(target_class());
    EXPECT_EQ(s.SetArrayField(target, field(u"grid"), s.NewUnboundedValueArray(KXT_STRING)),
              KXNI_E_TYPE_MISMATCH);
    // The items are taken over in order, with the first dimension running fastest: 1,1 then 2,1
    // then 1,2 then 2,2. The fourth item of the list is thus found at 2, 2, and the grid keeps its
    // own shape of 2 by 3.
    EXPECT_EQ(s.SetArrayField(target, field(u"grid"), list), KXNI_OK);
    kxArray grid = s.GetArrayField(target, field(u"grid"), nullptr);
    EXPECT_EQ(s.GetLongArrayItem(grid, at + 2, nullptr), 44);
    KXArrayDescription* shape = s.DescribeArray(grid);
    const KXBounds* bounds = shape->bounds;
    EXPECT_EQ(std::tuple(shape->unbounded, shape->dimensions, bounds[1].upper), std::tuple(0u, 2, 3));
    s.FreeArrayDescription(shape);

    const int32_t beyond = 7;
    // Setting an item past the end to null still makes it exist, so the length goes from 4 to 7.
    s.NullifyArrayItem(list, &beyond);
    EXPECT_TRUE(s.IsArrayItemNull(list, &beyond));
    EXPECT_EQ(s.GetArrayLength(list), 7u);

    kxArray anys = s.NewUnboundedValueArray(KXT_ANY);
    s.SetStringArrayItem(anys, at, u"x");
    // The same item first had a text. In an array of any, an object may replace it, and its class
    // can be asked for afterwards.
    s.SetObjectArrayItem(anys, at, target);
    EXPECT_EQ(s.GetAnyArrayItem(anys, at, nullptr)->GetClass(), target_class());
    // Item 2 is never written. Though it lies below items that are, it must count as null.
    const int32_t left_out = 2, last = 3;
    s.SetLongArrayItem(anys, &last, 3);
    EXPECT_TRUE(s.IsArrayItemNull(anys, &left_out));
    EXPECT_FALSE(s.IsArrayItemNull(anys, &last));
    EXPECT_EQ(s.SetObjectArrayItem(s.NewUnboundedObjectArray(target_class()), at, target), KXNI_OK);
}

TEST_F(Extension, ClassesAndVariablesTellWhatTheyAre) {
    build({});
    IKX_Session& s = session();
    kxRuntimeClass type = target_class();
    EXPECT_EQ(s.GetAncestorClass(type), s.FindClass(s.GetSystemGroup(), u"nonvisualobject"));
    // n_target comes straight from a system class, so its nearest system class and its ancestor
    // are the same.
    EXPECT_EQ(s.GetSystemClass(type), s.GetAncestorClass(type));
    EXPECT_FALSE(s.IsAutoInstantiated(type));
    EXPECT_EQ(s.GetFieldCount(type), type->field_count);
    // Without a class both answers are zero.
    EXPECT_EQ(s.GetFieldCount(nullptr) + s.IsAutoInstantiated(nullptr), 0u);

    kxGroupData group = s.FindGroup(u"n_target", KXG_USEROBJECT);
    const uint16_t made = s.FindSharedVarIndex(group, u"made");
    EXPECT_EQ(s.GetSharedVarType(group, made), KXT_LONG);
    EXPECT_FALSE(s.IsSharedVarArray(group, made) || s.IsSharedVarObject(group, made));
    s.NullifySharedVar(group, made);
    EXPECT_TRUE(s.IsSharedVarNull(group, made));
    // 200 does not fit in a signed byte, so it shows that bytes are taken as unsigned.
    EXPECT_EQ(s.SetByteSharedVar(group, made, 200), KXNI_OK);
    kxBoolean null;
    EXPECT_EQ(s.GetByteSharedVar(group, made, &null), 200);
    // The variable has a fixed type, so there is no any to hand out, unlike `whatever` below.
    EXPECT_EQ(s.GetAnySharedVar(group, made, &null), nullptr);
    const uint16_t whatever = s.FindGlobalVarIndex(u"whatever");
    EXPECT_FALSE(s.IsGlobalVarArray(whatever) || s.IsGlobalVarObject(whatever));
    s.SetStringGlobalVar(whatever, u"x");
    IKX_Value* any = s.GetAnyGlobalVar(whatever, &null);
    ASSERT_NE(any, nullptr);
    EXPECT_EQ(text(any->GetString()), u"x");

    kxInstance target = s.NewObject(type);
    s.NullifyField(target, field(u"number"));
    EXPECT_TRUE(s.IsFieldNull(target, field(u"number")));
    EXPECT_EQ(s.RefreshField(target, field(u"number")), KXNI_OK);
    EXPECT_EQ(s.RefreshField(target, KX_NO_INDEX), KXNI_E_NULL_ARGUMENT);

    // Only the address matters: the session gives back the same pointer and never needs what is in
    // it.
    int word;
    s.SetSessionProperty(u"mine", &word);
    EXPECT_EQ(s.GetSessionProperty(u"mine"), &word);
    s.RemoveSessionProperty(u"mine");
    EXPECT_EQ(s.GetSessionProperty(u"mine"), nullptr);
    EXPECT_FALSE(s.ServePendingRequest() || s.AnyVisualObjectsOpen());
}

TEST_F(Extension, TimesAndTheirTexts) {
    build({});
    IKX_Session& s = session();
    kxDateTime moment = s.NewDateTime();
    // 2024 is a leap year, so this day exists, and the same day in 2023 is refused further down.
    EXPECT_EQ(s.SetDateTime(moment, 2024, 2, 29, 23, 59, 58.5), KXNI_OK);
    kxDateTime copy = s.NewDateTime();
    EXPECT_EQ(s.CopyDateTime(copy, moment), KXNI_OK);
    EXPECT_EQ(s.CopyDateTime(copy, nullptr), KXNI_E_NULL_ARGUMENT);
    EXPECT_EQ(s.SetDateTime(copy, 2023, 2, 29, 0, 0, 0), KXNI_E_TYPE_MISMATCH);
    // Seconds end before 60. Both refused settings must leave the copy untouched, which the parts
    // read next confirm.
    EXPECT_EQ(s.SetDateTime(copy, 2024, 2, 29, 23, 59, 60), KXNI_E_TYPE_MISMATCH);
    uint16_t parts[5];
    double seconds;
    s.BreakDownDateTime(copy, &parts[0], &parts[1], &parts[2], &parts[3], &parts[4], &seconds);
    EXPECT_EQ(std::vector(parts, std::end(parts)), (std::vector<uint16_t>{2024, 2, 29, 23, 59}));
    EXPECT_EQ(seconds, 58.5);
    char16_t* whole = s.DateTimeAsText(copy);
    ASSERT_TRUE(whole);
    EXPECT_HAS(shr_to_utf8(whole), "23:59:58");
    // Each kind of text has its own call to free it, and the caller has to make it.
    s.FreeDateTimeText(whole);

    kxTime time = s.NewTime();
    s.SetTime(time, 10, 20, 30.25);
    uint16_t hour, minute;
    double second;
    s.BreakDownTime(time, &hour, &minute, &second);
    EXPECT_EQ(std::tuple(hour, minute, second), std::tuple(10, 20, 30.25));
    char16_t* shown = s.TimeAsText(time);
    ASSERT_TRUE(shown);
    EXPECT_HAS(shr_to_utf8(shown), "10:20:30");
    s.FreeTimeText(shown);
}

// The wide module is loaded last, and is called in between.
TEST_F(Extension, EachModuleHasItsOwnWidthOfText) {
    // A description may consist of global functions alone. It is converted before build, so that
    // the scripts find twice along with shout.
    ansi.description = "globalfunctions\nfunction string twice(string text)\nend globalfunctions\n";
    ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), ansi.file), OB_CONVERTED) << errors();
    build({"return shout(twice(shout('日本')))"});
    wide.invoke = [](const Call& call) {
        return call.result().SetString((call.text(0) + u"!").c_str());
    };
    ansi.invoke = [](const Call& call) {
        const char* bytes = call.ansi().GetString(call[0].GetString());
        // The text has three characters but five bytes, two for each of the ideographs and one for
        // the mark. Lengths asked of the session are in characters, so the next line expects 3.
        EXPECT_EQ(std::strlen(bytes), 5u);
        EXPECT_EQ(call.ansi().GetLength(call.ansi().NewString(bytes)), 3u);
        const std::string both = std::string(bytes) + bytes;
        call.ansi().Reserved280(bytes);
        // The result takes wide text by its type, but for this module the session reads the
        // pointer as bytes, hence the cast.
        return call.result().SetString(reinterpret_cast<const char16_t*>(both.c_str()));
    };
    EXPECT_HAS(call(0), "日本!日本!!");
}

TEST_F(Extension, AProxyHandsItsOwnRoutinesToTheMarshaler) {
    struct Marshaler final : IKX_Marshaler {
        // Answers with the name of the routine, so that a script's result shows whether a call
        // came here or ran locally.
        kxResult Invoke(IKX_Session*, kxInstance, const char16_t* routine, KXCallRecord* call) override {
            ++calls;
            return call->result->SetString(routine);
        }
        const void* ModuleAddress() override { return address; }
        // Only counts, as the marshaler lives on the stack and serves every proxy in turn.
        void Destroy() override { ++destroyed; }
        const void* address;
        int calls = 0;
        int destroyed = 0;
    } marshaler;
    marshaler.address = wide.address;
    // In the first script only remote, declared by n_far itself, goes to the marshaler. The
    // inherited pick runs locally and gives "long", item 2 is raised from 5 to 6, and the object
    // in far.other must survive the collection, though only the proxy refers to it. Together that
    // is "remotelong6seven".
    build({R"(n_far far
              far = ext.make()
              far.items[2] = 5
              ext.bump(far.items[2])
              far.other = create n_target
              GarbageCollect()
              return far.remote(1) + far.pick(1) + string(far.items[2]) + far.other.name)",
           "n_far far\nfar = ext.make()\nreturn far.dynamic remote(1)",
           "n_far far\nfar = ext.make()\nfar.post remote(1)\nreturn 1",
           "n_far far\nlong n\nfar = ext.make()\nfar.post raise(n)\nreturn n",
           "n_far far\nfar = ext.make()\nfar.post dynamic remote(1)\nreturn 1"},
          {{u"n_far.udo", "global type n_far from n_target\nend type\n"
                          "public function string remote (long n);\nreturn 'local'\nend function\n"
                          "public subroutine raise (ref long n);\nn += 1\nend subroutine\n"}});
    wide.invoke = [&](const Call& call) {
        // This is bump. The remaining calls to the module are to make, which returns a new proxy
        // each time.
        if (call.method == 3)
            return call[0].SetLong(call[0].GetLong() + 1);
        IKX_Session& s = call.session;
        kxInstance proxy = s.NewProxy(s.FindClass(s.FindGroup(u"n_far", KXG_USEROBJECT), u"n_far"));
        s.AttachMarshaler(proxy, &marshaler);
        EXPECT_EQ(s.GetAttachedMarshaler(proxy), &marshaler);
        return call.result().SetObject(proxy);
    };
    EXPECT_HAS(call(0), "remotelong6seven");
    EXPECT_HAS(call(1), shr_to_utf8(kx_message(errors::no_dynamic_function)));
    // Two scripts have run, each of them twice with one proxy per run, and every proxy must have
    // let go of its marshaler.
    EXPECT_EQ(marshaler.destroyed, 4);

    marshaler.calls = 0;
    EXPECT_EQ(call(2), "1");
    EXPECT_EQ(marshaler.calls, 2) << "each script runs twice";
    // A posted call runs later, when the variable n may be gone, so a reference is refused before
    // the marshaler hears of it. The count at the end stays at 2.
    EXPECT_HAS(call(3), shr_to_utf8(kx_message(errors::reference_in_posted_call)));
    EXPECT_HAS(call(4), shr_to_utf8(kx_message(errors::no_dynamic_function)));
    EXPECT_EQ(marshaler.calls, 2);
}

TEST_F(Extension, AResultSetComesBackAsItWentIn) {
    // -5 as 16 bits, 0x10000 - 5, in a cell of four bytes. The stated length is 2, but all four
    // are compared, so the upper half must come back as zero.
    static constexpr uint32_t MINUS_FIVE = 0xFFFB;
    static constexpr KXDateTimeCell MOMENT = {{2024, 3, 5, 0}, {10, 20, 30, 0, 40}};
    struct Column {
        uint16_t type;
        uint32_t length;
        const void* data;
        size_t bytes;
    };
    // Lengths of texts count characters with the closing zero, so "ab" has length 3 and 6 bytes.
    // The date and the time cells are the two parts of one moment, 8 and 12 bytes of its 20. The
    // last column has no data and stands for null.
    static const Column COLUMNS[] = {{KXT_INT, 2, &MINUS_FIVE, 4},   {KXT_STRING, 3, u"ab", 6},
                                     {KXT_DECIMAL, 4, u"1.5", 8},    {KXT_DATETIME, 20, &MOMENT, 20},
                                     {KXT_DATE, 8, &MOMENT.date, 8}, {KXT_TIME, 12, &MOMENT.time, 12},
                                     {KXT_LONG, 0, nullptr, 0}};
    struct Table final : IKX_ResultSetAccessor {
        // Counts references without deleting anything, since the table is on the stack. The count
        // must be back at 0 at the end.
        uint32_t AddRef() override { return ++references; }
        uint32_t Release() override { return --references; }
        uint32_t GetRowCount() override { return 1; }
        uint32_t GetColumnCount() override { return std::size(COLUMNS); }
        // Columns are numbered from 1, hence the subtraction here and in FetchItem.
        void DescribeColumn(uint32_t column, char16_t*, uint32_t* type, uint32_t*) override {
            *type = COLUMNS[column - 1].type;
        }
        uint32_t FetchItem(uint32_t, uint32_t column, IKX_RSItemData* receiver) override {
            const Column& cell = COLUMNS[column - 1];
            cell.data ? receiver->SetData(cell.length, cell.data) : receiver->SetNull();
            return 1;
        }
        uint32_t references = 0;
    } table;
    struct Checker final : IKX_RSItemData {
        void SetNull() override { EXPECT_FALSE(expected->data); }
        void SetData(uint32_t length, const void* data) override {
            ASSERT_EQ(length, expected->length);
            EXPECT_EQ(std::memcmp(data, expected->data, expected->bytes), 0) << expected->type;
        }
        // Has to be set before each fetch, since the receiver is not told which column it is
        // given.
        const Column* expected;
    } checker;

    build({});
    IKX_Session& s = session();
    // The frame owns the wrapping object. Closing it must end the object and with it the session's
    // references to the table.
    s.OpenLocalFrame();
    kxInstance object = s.WrapResultSet(&table);
    double number;
    uint32_t null;
    EXPECT_EQ(kx_get_result_set(ctx, object)->GetDataDouble(1, 1, &number, &null), 0);
    // The 16 bits are read with their sign: without it the number would be 65531.
    EXPECT_EQ(number, -5);
    EXPECT_EQ(kx_get_result_set(ctx, object)->GetDataDouble(1, 99, &number, &null), KX_WRONG_COLUMN);
    IKX_ResultSetAccessor* reader = s.OpenResultSetAccessor(object);
    for (uint32_t column = 1; column <= reader->GetColumnCount(); ++column) {
        checker.expected = &COLUMNS[column - 1];
        EXPECT_EQ(reader->FetchItem(1, column, &checker), 1u);
    }
    // The reader may hold the table as well, so it is closed before the frame and before the
    // references are counted.
    s.CloseResultSetAccessor(reader);
    s.CloseLocalFrame();
    EXPECT_EQ(table.references, 0u);
}

} // namespace
