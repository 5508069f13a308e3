// Code for what others serve: open members, properties of system classes, native classes, remote procedures.
#include "api/kxmodules.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "core/arrays/obarray.h"
#include "engine/calls/rtroutine.h"
#include "engine/external/rtexternal.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "support/script_caller.h"

namespace {

// record adds to this list, and check empties it before each script.
std::string calls;

// A long that comes by reference is shown, and then counted up.
std::string take(COB_THIS* ctx, const OBDATA& value) {
    if (value.is_packet() && (value.type != OB_LONG || value.is_array()))
        return "&";
    if (value.is_packet()) {
        // Read before the assignment, so the text shows the number that the caller passed.
        const auto number = static_cast<uint32_t>(ot_packet_cell(ctx, value.packet)->value);
        ot_assign_ref_long(ctx, value.packet, number + 1, 0);
        return "&" + std::to_string(number);
    }
    if (!value.is_array())
        return value.type == 16459 ? "unwanted" : show(ctx, value);
    std::string text;
    // Cells go through take as well, so references packed in an array are counted up too.
    for (uint32_t i = 0; i < value.array->used(); ++i)
        text += (i ? " " : "") + take(ctx, *ob_narray_cell(value.array, i));
    return "{" + text + "}";
}

// A function that writes its call down. It gives its own object for "Self", fails for "Fail", and else
// gives 42.
template <char NAME>
uint32_t record(COB_THIS* ctx, uint32_t count) {
    // Collecting before the arguments are read brings out anything that the call did not keep
    // reachable.
    ob_run_garbage_collection(ctx, 1);
    std::string call = {NAME, '('};
    for (uint32_t i = 0; i < count; ++i)
        call += (i ? " " : "") + take(ctx, *ot_get_next_evaled_arg_no_convert(ctx));
    // The call is written down before it can fail, so failed calls are in the list as well.
    calls += call + ")";
    if (call.starts_with("m(\"Fail"))
        return rt_error(ctx, 20535), 0;
    // Position 3 follows the letter, the bracket and the quote, so "Self" must begin the first
    // argument. Returning the object lets a script chain further calls to it.
    OBDATA result = call.find("Self") == 3 ? ob_node(ctx->curr_instance, OB_NEW_POINTER, 16539)
                                           : ob_node(uint64_t{42}, OB_NEW_LONG, OB_LONG);
    // The letter picks the kind of result: setters give none, e a null object, the others the
    // value.
    if (NAME == 's' || NAME == 'S')
        ot_no_return_val(ctx);
    else if (NAME == 'e')
        ot_set_return_null(ctx, classes::korvobject);
    else
        ot_set_return_val(ctx, &result);
    return 1;
}

class Foreign : public ScriptCaller {
protected:
    // The entries are those of system classes, so they are unbound again and do not keep calling
    // record after the test.
    ~Foreign() override {
        for (OB_PROTO_ENTRY* entry : replaced_)
            entry->binding = 0;
    }

    RT_ROUTINE routine(OB_CLASS_KEY type, uint32_t slot) const {
        RT_ROUTINE found = {};
        EXPECT_TRUE(rt_routine_in_slot(
            ctx, ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(type)), ob_key_type(type)), slot,
            &found));
        return found;
    }

    void replace(const char16_t* type, const char16_t* name, OB_NATIVE_FUNCTION function,
                 uint32_t overload = 0) {
        // Overloads of a name lie in neighbouring slots, so the number is added to the slot of the
        // first.
        const RT_ROUTINE found = routine(system_class(type), slot(system_class(type), name) + overload);
        ot_bind_dll_function(ctx, found.group, found.entry, name);
        // The entry point is overwritten after the binding; in the other order the binding could
        // undo it.
        found.entry->entry_point = reinterpret_cast<void*>(function);
        replaced_.push_back(found.entry);
    }

    // Each script with the calls that it makes and its result.
    void check(const std::string& head, const std::vector<std::pair<std::string, std::string>>& cases,
               Sources sources) {
        std::vector<std::string> scripts;
        for (const auto& [script, expected] : cases)
            scripts.push_back(head + script);
        ASSERT_NO_FATAL_FAILURE(compile_scripts(scripts, std::move(sources)));
        for (size_t i = 0; i < cases.size(); ++i) {
            calls.clear();
            const std::string result = call(i);
            // The list holds the calls of a script twice over, and its second half stands for one
            // run: "g()g()" gives "g()". Both runs must therefore write text of the same length.
            EXPECT_EQ(calls.substr(calls.size() / 2) + " " + result, cases[i].second) << cases[i].first;
        }
    }

private:
    std::vector<OB_PROTO_ENTRY*> replaced_;
};

constexpr char OLE[] = R"(global type n_ole from oleobject
long own = 5
end type
subroutine pass_on (ref long n, string method);
if method = "Fail" then this.Fail(ref n, ref own, method) else this.Take(ref n)
end subroutine
on n_ole.create
end on
on n_ole.destroy
end on
)";

TEST_F(Foreign, MembersThatAnOleClassLacksGoByName) {
    // Small letters mark plain properties, capitals those with an index, and m the methods.
    replace(u"omobject", u"get_property", record<'g'>);
    replace(u"omobject", u"set_property", record<'s'>);
    replace(u"omobject", u"get_property_item", record<'G'>);
    replace(u"omobject", u"set_property_item", record<'S'>);
    replace(u"omobject", u"invoke_method", record<'m'>);
    // `own` is declared in the class and read directly: 42 + 5 = 47. Count += 1 reads 42 and sets
    // 43. "unwanted" ends the arguments where a method's result is not used, and it is counted:
    // SaveAs has four arguments and shows 5. References come back counted up even from the call
    // that fails, since take changes them before the error is raised.
    check("n_ole o; o = create n_ole; long n = 1, a[] = {7, 8}; string s = 'x'\n",
          {
              {"return o.ActiveSheet + o.Own", "g(\"ActiveSheet\") 47"},
              {"o.Title = s + 'y'", "s(\"Title\" \"xy\") 0"},
              {"o.Count += 1", "g(\"Count\")s(\"Count\" 43) 0"},
              {"return o.Cells[n, 2.0]", "G(\"Cells\" 2 {1 2}) 42"},
              {"o.Cells[3] = a", "S(\"Cells\" 1 {3} {7 8}) 0"},
              {"return o.Next()", "m(\"Next\" 0 {}) 42"},
              {"o.SaveAs(s, 2.5, a, n)", "m(\"SaveAs\" 5 {\"x\" 2.5 {7 8} 1 unwanted}) 0"},
              {"s = String(o.Get(ref n, ref a[2], ref o.own)); return {n, a[2], o.own}",
               "m(\"Get\" 3 {&1 &8 &5}) {2 9 6}"},
              {"o.Fill(ref o, ref a, ref s)", "m(\"Fill\" 4 {& & & unwanted}) 0"},
              {"o.pass_on(n, ''); return n", "m(\"Take\" 2 {&1 unwanted}) 2"},
              {"try\no.pass_on(n, 'Fail')\ncatch (runtimeerror e)\nreturn n\nend try",
               "m(\"Fail\" 4 {&1 &5 \"Fail\" unwanted}) 2"},
              {"o.Self.Self(1).Self[2].Name = s",
               "g(\"Self\")m(\"Self\" 1 {1})G(\"Self\" 1 {2})s(\"Name\" \"x\") 0"},
          },
          {{u"n_ole.udo", OLE}});
}

TEST_F(Foreign, PropertiesOfSystemClassesAreCallsOfTheirFunctions) {
    replace(u"scriptdefinition", u"geteventid", record<'g'>);
    // The null object returned for e is what makes IsValid give null.
    replace(u"scriptdefinition", u"getargument", record<'e'>);
    replace(u"scriptdefinition", u"getindirectarrayupperbound", record<'u'>);
    // The overload that takes a dimension gets its own letter, so the list tells which one was
    // called: u without a dimension, U with 1. Together with l the results make 3 * 42 = 126.
    replace(u"scriptdefinition", u"getindirectarrayupperbound", record<'U'>, 1);
    replace(u"scriptdefinition", u"get1dlowerbound", record<'l'>);
    check(
        "n_script d; d = create n_script\n",
        {
            {"return d.eventid + 1", "g() 43"},
            {"return IsValid(d.argumentlist[3])", "e(1 {3}) null"},
            {"return UpperBound(d.argumentlist) + UpperBound(d.argumentlist, 1) + LowerBound(d.argumentlist)",
             "u()U(1)l() 126"},
        },
        {{u"n_script.udo", "global type n_script from scriptdefinition\nend type\n"
                           "on n_script.create\nend on\non n_script.destroy\nend on\n"}});
}

// The export is compared with this text character for character, so its spacing and the blank
// lines at the end count.
constexpr char NATIVE[] = R"(forward
global type n_ext from nonvisualobject
end type
end forward

global type n_ext from nonvisualobject native "ext.kxx"
event type long changed (long how)
event type long constructor ()
end type
global n_ext n_ext

forward prototypes
public function long add (long a, ref string b[])
public subroutine clear ()
end prototypes

on n_ext.create
call super::create
TriggerEvent( this, "constructor" )
end on

on n_ext.destroy
TriggerEvent( this, "destructor" )
call super::destroy
end on

)";
constexpr char NATIVE_FUNCTION[] = R"(global type hello from function_object native "ext.kxx"
end type

forward prototypes
global function string hello (long n)
end prototypes

)";
// No create or destroy is written here, yet the class gets both, numbered 0 and 1.
constexpr char BARE[] = "global type n_bare from nonvisualobject native \"ext.kxx\"\nend type\n\n";

TEST_F(Foreign, TheRoutinesOfANativeClassAreNumberedForItsLibrary) {
    ASSERT_NO_FATAL_FAILURE(
        compile_scripts({"return hello(1)"},
                        {{u"n_ext.udo", NATIVE}, {u"hello.fun", NATIVE_FUNCTION}, {u"n_bare.udo", BARE}}));
    const auto expect_order = [&](const char16_t* type, std::initializer_list<const char16_t*> names) {
        uint32_t number = 0;
        for (const char16_t* name : names) {
            const RT_ROUTINE found = routine(key(type), slot(key(type), name));
            EXPECT_EQ(found.prototype().kind(), OB_ROUTINE_NATIVE) << shr_to_utf8(name);
            EXPECT_EQ(shr_to_utf8(ob_proto_library(found.group, &found.prototype())), "ext.kxx");
            // Without the mark, the numbers run from 0 in the order of the names: declared events,
            // then functions, then create and destroy. In n_ext, add is 2 and +destroy is 5.
            EXPECT_EQ(found.prototype().routine & ~OB_ROUTINE_MARK, number++);
        }
    };
    expect_order(u"n_ext", {u"+changed", u"+constructor", u"add", u"clear", u"+create", u"+destroy"});
    expect_order(u"n_bare", {u"+create", u"+destroy"});
    EXPECT_TRUE(
        call(0).starts_with(shr_to_utf8(kx_message(errors::no_such_function)))); // There is no module.
    for (const auto& [name, entry, source] :
         {std::tuple(u"n_ext", u"n_ext.udo", NATIVE), std::tuple(u"n_bare", u"n_bare.udo", BARE)}) {
        // Unloading makes the export work from what was saved, not from what the compiler left in
        // memory.
        save_and_unload(name);
        EXPECT_EQ(exported(entry), source);
    }
}

TEST_F(Foreign, ARemoteProcedureGoesToTheTransaction) {
    ASSERT_NO_FATAL_FAILURE(compile_scripts(
        {"n_trans t; t = create n_trans; long n; return t.total(n, 'a' + String(n))"},
        {{u"n_trans.udo",
          "global type n_trans from transaction\nend type\ntype prototypes\n"
          "function long total (ref long n, string s) rpcfunc alias for \"dbo.total\"\nend prototypes\n"}}));
    const RT_ROUTINE total = routine(key(u"n_trans"), slot(key(u"n_trans"), u"total"));
    EXPECT_EQ(shr_to_utf8(ob_proto_alias(total.group, &total.prototype())), "dbo.total");
    // The script never connects the transaction. This message, unlike the one for the missing
    // module of hello, shows that the call got as far as the transaction.
    EXPECT_EQ(call(0), shr_to_utf8(kx_message(errors::transaction_not_connected)));
}

} // namespace
