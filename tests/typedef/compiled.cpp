// The system classes and the engine's own objects do the same as p-code and as machine code.
#include "classes/instances/obobjloc.h"
#include "core/context/objapi.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "host/descriptors/fnfields.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "support/script_values.h"
#include "support/source_library.h"
#include "typedef/compiled/kxstubframe.h"

#include <deque>

namespace {

// A session of one kind with the default application, and calls on its instances.
class Application : public RunningSession {
public:
    // Code kind 0 runs p-code and RT_MACHINE_CODE runs machine code. The kind goes to the base
    // session, so it is settled before any class is loaded here.
    explicit Application(uint32_t code_kind, std::vector<const char16_t*> libraries = {})
        : RunningSession(libraries, code_kind) {
        if (!libraries.empty()) // The test's program has the machine code of that library.
            ctx->module_path = ob_dup_string_in_subpool(ctx, libraries.front(), SHR_BASE_POOL);
        // This comes last, so that the module path is already in place when the application
        // starts.
        start_application();
    }

    // It stays until the run ends.
    OB_OBJECT* create(const char16_t* name) {
        // The class is looked up by name through the session's global search, so a type from one
        // of the given libraries is found as well as a system class.
        OB_OBJECT* instance = ob_create_obinst(ctx, ob_global_class_search(ctx, name));
        return held_.emplace_back(instance).get();
    }

    // Gives the result, or the error.
    std::string call(OB_OBJECT* instance, uint32_t slot, std::vector<OBDATA> arguments = {}) {
        OBDATA result = {};
        ob_invoke_static(instance, nullptr, slot, arguments.size(), arguments.data(), &result);
        // The error is asked for before the result is looked at, so after a failed call the text
        // is only the number, as in "error 20502".
        if (const uint32_t error = rt_take_error(ctx))
            return "error " + std::to_string(error);
        // The text has to be made before the result is freed below. A call without a result gives
        // an empty text.
        const std::string shown = result.type == OB_VOID ? "" : show(ctx, result);
        ot_free_out_node(ctx, &result);
        return shown;
    }

    // The last argument is a variable that begins with that value, which is told after the result.
    std::string call_with_variable(OB_OBJECT* instance, uint32_t slot, std::vector<OBDATA> arguments,
                                   OBDATA variable) {
        // The packet is the variable that the called function gets by reference. The argument node
        // keeps the value's own flags and type and adds OB_REF_PACKET, and it goes behind the
        // other arguments.
        OB_REFPAK* packet = ot_build_detached_refpak(ctx, variable, OB_NO_GROUP);
        arguments.push_back(ob_node(packet, variable.flags | OB_REF_PACKET, variable.type));
        std::string told = call(instance, slot, arguments);
        // The cell is read only after the call, to see what the function left in it, and before
        // the packet is freed. A result of 1 and a text of "x" give 1 "x".
        told += ' ' + show(ctx, *ot_packet_cell(ctx, packet));
        ot_free_refpak(ctx, packet);
        return told;
    }

    OBDATA value(const std::string& text) const { return make_value(ctx, text); }
    std::string field(OB_OBJECT* instance, uint32_t number) const {
        return show(ctx, *ob_get_field_data(ctx, instance, number));
    }

private:
    // Adding to the end of a deque does not move the holders that are already in it, so earlier
    // instances stay held at the same place.
    std::deque<RootHolder> held_;
};

// The test parameter is the code kind. As the session is a base class too, the test bodies use
// create, call and ctx directly, and each test gets a new session.
class BothKinds : public testing::TestWithParam<uint32_t>, public Application {
protected:
    BothKinds() : Application(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Code, BothKinds, testing::Values(0, RT_MACHINE_CODE));

TEST_P(BothKinds, StartAndEndTheDefaultApplication) {
    OB_OBJECT* application = FN_GetApplicationObInst(ctx);
    // The expected text has quotes of its own because show puts strings in quotes.
    EXPECT_EQ(field(application, fields::application::appname), "\"__kx_default_application\"");
    OB_GROUP* group = ob_get_obinst_class_ref(ctx, application)->group;
    // Weak holders are used so that the test itself does not keep the five objects alive, which
    // would spoil the count at the end.
    std::deque<WeakHolder> made;
    // The names stand in the order of the group's shared variables: id 0 is the transaction and id
    // 4 the message.
    for (uint32_t id = 0; const char* name :
                          {"transaction", "dynamicdescriptionarea", "dynamicstagingarea", "error", "message"})
        EXPECT_EQ(call(made.emplace_back(ob_shared_lv(ctx, group, id++)->instance).get(),
                       slots::korvobject::classname),
                  '"' + std::string(name) + '"');
    call(application, slots::korvobject::on_destroy);
    // All five holders must have become null, which shows that the application's destroy script
    // let go of each object.
    EXPECT_EQ(std::ranges::count(made, nullptr, &WeakHolder::get), 5);
}

TEST_P(BothKinds, RunEachFormOfBody) {
    OB_OBJECT* pipeline = create(u"pipeline");
    // The field holds the address of the native object as a number. The next check is needed as
    // well, since two zeros would also be equal.
    EXPECT_EQ(ob_get_longptr_field(ctx, pipeline, fields::pipeline::anchor),
              reinterpret_cast<uintptr_t>(ob_get_underlying_object(ctx, pipeline)));
    EXPECT_NE(ob_get_underlying_object(ctx, pipeline), nullptr);
    call(pipeline, slots::korvobject::on_destroy);
    EXPECT_EQ(ob_get_underlying_object(ctx, pipeline), nullptr);

    EXPECT_EQ(field(create(u"timing"), 2), "null");

    constexpr uint32_t SET_OPTIONS = 31, GET_OPTIONS = 32; // The native object keeps them.
    OB_OBJECT* connection = create(u"connection");
    // The text must come back from the second call, so both calls have to reach the same native
    // object.
    call(connection, SET_OPTIONS, {value("\"a=1\"")});
    EXPECT_EQ(call(connection, GET_OPTIONS), "\"a=1\"");

    OB_OBJECT* problem = create(u"exception");
    call(problem, slots::throwable::setmessage, {value("\"日本\"")});
    EXPECT_EQ(call(problem, slots::throwable::getmessage), "\"日本\"");
    // This is a null string, not an empty one. The getter must keep the difference and give null
    // where an empty string would be shown as "".
    call(problem, slots::throwable::setmessage, {ob_node(uint64_t{0}, OB_NEW_POINTER | OB_NULL, OB_STRING)});
    EXPECT_EQ(call(problem, slots::throwable::getmessage), "null");

    OB_OBJECT* choice = create(u"corbaunion");
    // One instance takes a decimal, a string, a mixed array, an integer and null in turn, so each
    // value must fully replace one of another type. The text given is also the text expected.
    for (const char* given : {"12345678901234567890.5", "\"text\"", "{1 \"a\"}", "7", "null"}) {
        call(choice, slots::corbaunion::setvalue, {value(given)});
        EXPECT_EQ(call(choice, slots::corbaunion::getvalue), given);
    }
    // 65535 is the largest value of 16 bits. Read as a signed word it would come back as -1.
    call(choice, slots::corbaunion::setdiscriminatortype, {ob_node(uint64_t{65535}, OB_NEW_WORD, OB_UINT)});
    EXPECT_EQ(call(choice, slots::corbaunion::getdiscriminatortype), "65535");
    // Every call above must have left its level again.
    EXPECT_EQ(ctx->call_depth, 0u);
}

TEST_P(BothKinds, ServeThePlugIns) {
    using information = slots::contextinformation;
    OB_OBJECT *plugin = create(u"plugincontextinformation"), *activex = create(u"rtxcontextinformation");
    FN_FIELDS{ctx, activex}.set_flag(ob_get_first_user_field(ctx, activex), true);
    // The first part is the function's return value, 1, and the second is the variable, which
    // began as an empty string.
    EXPECT_EQ(call_with_variable(plugin, information::getname, {}, value("\"\"")),
              "1 \"Korvex Window Plug-in\"");
    EXPECT_EQ(call_with_variable(activex, information::getshortname, {}, value("\"\"")), "1 \"KXRXS70\"");

    OB_OBJECT* keywords = create(u"plugincontextkeyword");
    // The number goes up with each assignment, so the first user field gets the names and the one
    // after it the values at the same positions.
    uint32_t number = ob_get_first_user_field(ctx, keywords);
    for (const char* items : {R"({"Ab" "c" "aB"})", R"({"1" "2" null})"})
        ot_assign_lvalue_array(ctx, ob_get_field_data(ctx, keywords, number++),
                               make_array(ctx, OB_STRING, items), 0);
    // This name is in neither array, so its value can only come from the environment.
    setenv("KX_KEYWORD", "outside", true);
    const std::pair<const char*, const char*> cases[] = {
        {"\"AB\"", "1 {\"1\" null}"}, {"\"KX_KEYWORD\"", "1 {\"outside\"}"}, {"\"KX_NO_KEYWORD\"", "-1 {}"}};
    // "AB" matches the first and third names whatever their case, which gives the values "1" and
    // null and passes over "2". A name found nowhere gives -1 and an empty array. Each case starts
    // with a new array, so nothing is carried over.
    for (const auto& [name, expected] : cases) {
        EXPECT_EQ(call_with_variable(keywords, slots::contextkeyword::getcontextkeywords, {value(name)},
                                     ob_node(make_array(ctx, OB_STRING, "{}"), OB_NEW_ARRAY, OB_STRING)),
                  expected);
    }
}

// The second run finds the group loaded, and the first one's modules released.
TEST(MachineCode, ReachesTheRowEngineInEveryRun) {
    for (const uint32_t code_kind : {RT_MACHINE_CODE, RT_MACHINE_CODE, 0u}) {
        // The session lives for one pass of the loop, so it has ended before the next one begins.
        Application run(code_kind);
        OB_OBJECT* store = run.create(u"datastore");
        run.call(store, slots::datastore::create,
                 {run.value("\"rowboard 1\nfield price long, title \"Price\"\"")});
        EXPECT_EQ(run.call_with_variable(store, slots::datastore::generatehtmlform, {}, run.value("\"\"")),
                  "-1 \"\"");
    }
}

// --- A group that is written by hand -----------------------------------------------------------------------

constexpr uint16_t CREATE_OBJECT = 21;

// The tests set this to choose what the two functions below do when they are next called. It
// begins as None.
enum class Deed { None, Raise, Fail } deed;
std::string told;

// The functions need the group for their frames, while its table needs the functions, so it is
// declared before it is defined.
extern OB_COMPILED_GROUP own_store;

// The text is put together while the frame stands, so it shows the group and the call level that
// hold inside the function.
uint32_t create_object(COB_THIS* ctx, uint32_t) {
    const StubFrame frame(ctx, own_store);
    told += shr_to_utf8(ctx->curr_group->name_text()) + " at level " + std::to_string(ctx->call_depth) + ';';
    return deed == Deed::Raise ? rt_error(ctx, errors::null_object) : 1;
}

uint32_t destroy(COB_THIS* ctx, uint32_t) {
    // With Fail the body returns false before it invokes anything, and the caller sees error
    // 25015. Otherwise it goes on to the destroy script of datastore, named by its class because
    // the instance's own slot leads back here.
    return StatementFrame::run(ctx, own_store, [](StatementFrame& frame) {
        told += "destroy;";
        return deed != Deed::Fail &&
               frame.invoke(slots::korvobject::on_destroy, {},
                            ob_get_runtime_class(frame.ctx, frame.ctx->sys_group, classes::datastore));
    });
}

// Each row ties a slot to the function that takes it over. There is none for on_create, so that
// script stays the inherited one.
constexpr OB_VTABLE_FUNC ROWS[] = {
    {0, nullptr}, {CREATE_OBJECT, create_object}, {slots::korvobject::on_destroy, destroy}};
constexpr OB_VTABLE_CLASS RECORD = {0x8001, 2, 1};
// The name must match that of the source compiled in the test. The table is filled before any code
// of the program runs.
constinit OB_COMPILED_GROUP own_store = {u"n_own_store.udo", {ROWS, std::size(ROWS), &RECORD, 1}};

using HandWritten = SourceLibrary;

TEST_F(HandWritten, OverridesWhatAStubCalls) {
    compile({{u"n_own_store.udo", "global type n_own_store from datastore\nend type\n"}});
    Application run(RT_MACHINE_CODE, {library()});
    OB_OBJECT* store = run.create(u"n_own_store");
    // Creating the instance runs the inherited create script, which calls slot 21 and so lands in
    // create_object. The exchange also empties the text for what follows.
    EXPECT_EQ(std::exchange(told, {}), "n_own_store at level 2;");
    deed = Deed::Raise;
    EXPECT_EQ(run.call(store, slots::korvobject::on_create), "error 20502");
    deed = Deed::Fail;
    EXPECT_EQ(run.call(store, slots::korvobject::on_destroy), "error 25015");
    // Both are globals that the calls above have changed. Left at Fail, the destruction below
    // would stop short of the ancestor's script.
    deed = Deed::None;
    told.clear();
    ob_destroy_obinst(run.ctx, store);
    EXPECT_EQ(told, "destroy;");
    // The two failed calls must have unwound as fully as the good ones: no level, no native frame,
    // and the system group current again.
    EXPECT_TRUE(!run.ctx->call_depth && !run.ctx->native_frame && run.ctx->curr_group == run.ctx->sys_group);
}

} // namespace

// The function stands outside the unnamed namespace so that it is exported, and its name ends in
// the name of the group it registers.
KX_API void getVtableInfo_n_own_store(COB_THIS* ctx, uint32_t id, const OB_VTABLE_INFO** out) {
    ob_register_compiled_group(ctx, &own_store, id, out);
}
