// Compiled classes as hosts see them: described, called, posted to, logged and kept.
#include "api/kxmodules.h"
#include "engine/calls/rthost.h"

#include "classes/instances/obobjloc.h"
#include "core/context/objapi.h"
#include "engine/debugger/rtdbging.h"
#include "engine/external/rtexternal.h"
#include "groups/loading/obcollect.h"
#include "host/descriptors/fntask.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/services/shr_service.h"
#include "support/script_values.h"
#include "support/source_library.h"

#include <fstream>

namespace {

// The return value of rung is the running total, so each result also tells which calls ran before
// it. fail divides by that total and therefore fails as long as rung has never run on the
// instance.
const char* const BASE = R"(global type n_base from nonvisualobject
event type long rung (long times)
end type
type variables
long total
end variables
event rung;total += times
return total
end event
public function long fail ();return 1 / total
end function
)";

// The detour through 1 / n gives the function a failing input. For 2 it computes 0.5, 1, 2 and
// then 4, which is 2 * n as long as the division keeps its fraction. For 0 the division fails.
const char* const FUNCTION = R"(global type f_double from function_object
end type
global function long f_double (long n);return 1 / n * n * n * 2
end function
)";

OBDATA number(uint32_t value) {
    return ob_node(value, OB_NEW_LONG, OB_LONG);
}

// Each test gets freshly compiled classes and one instance of n_base in base. Tests call it
// through slots, as hosts do, and compare outcome() texts, in which a value and a failure look
// different.
class Hosts : public SourceLibrary {
protected:
    RT_CALL base = {};

    // The classes must be compiled before create() can make an instance of one.
    void SetUp() override {
        compile({{u"n_base.udo", BASE},
                 {u"f_double.fun", FUNCTION},
                 {u"s_point.str", "global type s_point from structure\nlong x\nend type\n"}});
        create(&base, u"n_base");
    }
    void TearDown() override { ob_clear_instance_ref(ctx, &base.instance); }

    void create(RT_CALL* call, const char16_t* name) {
        call->instance = ob_create_obinst(ctx, key(name));
        // The reference is entered under the address of call->instance, and TearDown clears it by
        // that same address, so the RT_CALL must stay where it is in between.
        ob_insert_instance_ref(ctx, call->instance, &call->instance);
    }

    // Events are looked up with a plus sign before their names, as in "+rung", and functions
    // without one, as in "fail".
    uint32_t base_slot(const char16_t* routine) const { return slot(key(u"n_base"), routine); }
    OB_RUNTIME_CLASS* runtime_class(const char16_t* name) const {
        return ob_get_runtime_class(ctx, group(name), ob_key_type(key(name)));
    }

    // A call that ran gives its return value as text, such as "3". Any other result gives the
    // result code and the error taken from the context, such as "2 0" where no error was raised.
    std::string outcome(uint32_t result) {
        return result == RT_RAN ? show(ctx, rtReturnValGet(ctx)->node)
                                : std::to_string(result) + " " + std::to_string(rt_take_error(ctx));
    }
    // Successive calls add up: on a new instance ring(1) gives "1", and a second ring(1) would
    // give "2". The 1 after the slot goes with events; the calls of the function fail pass 0
    // there.
    std::string ring(uint32_t times) {
        OBDATA argument = number(times);
        return outcome(rtRoutineExec(ctx, &base, &argument, 1, base_slot(u"+rung"), 1, 0));
    }
};

TEST_F(Hosts, AreToldOfClassesAndTheirSlots) {
    RT_CLASS_DESCRIP described;
    uint16_t system_class;
    ASSERT_TRUE(rtGetClassDescrip(ctx, key(u"s_point"), &described, &system_class));
    EXPECT_EQ(described.name, std::u16string(u"s_point"));
    // A structure is automatic in both senses, while the class n_base below is neither.
    EXPECT_TRUE(described.is_automatic && described.is_global_automatic);
    EXPECT_EQ(system_class, classes::structure);
    ASSERT_TRUE(rtGetClassDescrip(ctx, key(u"n_base"), &described, &system_class));
    EXPECT_FALSE(described.is_automatic || described.is_global_automatic);
    EXPECT_EQ(system_class, system_type(u"nonvisualobject"));
    // A built-in type such as long has no class to describe.
    EXPECT_FALSE(rtGetClassDescrip(ctx, built_in(OB_LONG), &described, &system_class));

    uint16_t slots, functions, events;
    ASSERT_TRUE(rtRoutineCount(ctx, &base, &slots, &functions, &events));
    RT_ROUTINE_INFO info;
    // Slots count from 0, so the number of slots is itself the first one out of range.
    EXPECT_FALSE(rtRoutineInfo(ctx, &base, slots, &info));
    // One of the two routines written in BASE takes the last slot; whatever n_base inherits comes
    // before it.
    EXPECT_EQ(std::max(base_slot(u"+rung"), base_slot(u"fail")) + 1, slots);

    // An event that isn't there is a failure, unlike one that has no script.
    EXPECT_EQ(rtRoutineExec(ctx, &base, nullptr, 0, base_slot(u"+constructor"), 1, 0), RT_NOT_OPENED);
    EXPECT_EQ(rtRoutineExec(ctx, &base, nullptr, 0, slots, 1, 0), RT_FAILED);
}

TEST_F(Hosts, PostCalls) {
    OBDATA argument = number(5);
    const uint32_t rung = base_slot(u"+rung");
    // Without a class the call is refused: the result is 0, and the totals below show that this 5
    // was never added.
    EXPECT_EQ(ot_post_call(ctx, base.instance, nullptr, rung, 1, &argument), 0u);
    EXPECT_EQ(ot_post_call(ctx, base.instance, runtime_class(u"n_base"), rung, 1, &argument), 1u);
    // The posted call is still waiting, so the total is just this 1.
    EXPECT_EQ(ring(1), "1");
    EXPECT_TRUE(execute_request(ctx));
    // execute_request has run the posted call by now: 1 + 5 + 1 = 7. Had the refused call been
    // queued too, it would be 12.
    EXPECT_EQ(ring(1), "7");
    EXPECT_EQ(ot_post_call(ctx, base.instance, runtime_class(u"n_base"), 999, 0, &argument), 0u);
    EXPECT_EQ(rt_take_error(ctx), 20521u);
}

// Nothing but a host refers to this function.
TEST_F(Hosts, KeepAGlobalFunctionFromTheCollector) {
    // The id is taken now because the later check must not go through type, whose group the
    // collector will have unloaded by then.
    const uint32_t id = group(u"f_double")->id;
    const uint32_t function = slot(key(u"f_double"), u"f_double");
    OB_RUNTIME_CLASS* type = runtime_class(u"f_double");
    {
        // The group is held until the end of this block, so type stays usable through both
        // collections. After the block the pointer must not be followed once a collection has run.
        const KeptGroup kept(ctx, type->group);
        for (const uint32_t n : {1, 2}) {
            ob_run_garbage_collection(ctx, 1);
            OBDATA argument = number(n), result;
            EXPECT_EQ(type->invokeStatic(ctx, nullptr, function, 1, &argument, &result), KX_OK);
            EXPECT_EQ(result.value, 2 * n);
        }
    }

    // A posted call loads it again.
    OBDATA zero = number(0);
    // The argument 0 makes the function fail, and the error below is the proof that the posted
    // call really ran.
    ASSERT_EQ(ot_post_call(ctx, nullptr, type, function, 1, &zero), 1u);
    ob_run_garbage_collection(ctx, 1);
    // The waiting call doesn't hold the group; it has to be loaded again when the request is
    // executed.
    EXPECT_EQ(ob_group_if_loaded(ctx, id), nullptr);
    EXPECT_TRUE(execute_request(ctx));
    EXPECT_EQ(rt_take_error(ctx), 20501u);
}

// The ancestor gets more routines, and only it is compiled again.
TEST_F(Hosts, RunCallersWhoseSlotsHaveMoved) {
    // Gives the source of n_old with more routines at its end, so that both versions differ in
    // nothing else.
    const auto ancestor = [](const std::string& more) {
        return Sources::value_type{u"n_old.udo", "global type n_old from nonvisualobject\nend type\n" + more};
    };
    compile({ancestor(""),
             {u"n_heir.udo", "global type n_heir from n_old\nend type\n"
                             "public function long own (long n);return n + 1\nend function\n"},
             {u"f_caller.fun", "global type f_caller from function_object\nend type\n"
                               "global function long f_caller ();n_heir heir = create n_heir\n"
                               "return heir.own(41)\nend function\n"}});
    // The caller was compiled with this slot. It is remembered to make sure later that it no
    // longer holds.
    const uint32_t compiled_slot = slot(key(u"n_heir"), u"own");
    compile({ancestor("public function long added (long n);return -1\nend function\n")});
    // Makes the ancestor clearly newer than the heir and the caller, however soon the second
    // compilation followed the first.
    group(u"n_old")->modified_time += 10;
    save_and_unload(u"n_old");

    // If the slot hadn't moved, the call below would succeed even with the old slot and prove
    // nothing.
    ASSERT_NE(slot(key(u"n_heir"), u"own"), compiled_slot);
    const RT_CALL caller = {key(u"f_caller"), nullptr};
    // The caller still carries the old slot. The right function gives 41 + 1 = 42, while added
    // would give -1.
    EXPECT_EQ(outcome(rtRoutineExecByName(ctx, u"f_caller", &caller, nullptr, 0, 0, 0)), "42");
}

TEST_F(Hosts, BindAnewWhatIsBeingEdited) {
    compile({{u"n_c.udo", "global type n_c from nonvisualobject\nend type\ntype prototypes\n"
                          "function long abs (long n) library \"libc.so.6\"\nend prototypes\n"}});
    const RT_CALL call = {key(u"n_c"), nullptr};
    const auto call_abs = [&] {
        OBDATA argument = number(static_cast<uint32_t>(-3));
        return outcome(rtRoutineExecByName(ctx, u"abs", &call, &argument, 1, 0, 0));
    };
    // With the longest interval no collection should come due between the binding and the calls
    // that depend on it.
    ctx->gc_interval = UINT32_MAX;
    RT_ROUTINE routine;
    ASSERT_TRUE(rt_routine_in_slot(ctx, runtime_class(u"n_c"), slot(call.as, u"abs"), &routine));
    ot_bind_for_good(routine.entry, reinterpret_cast<void*>(+[](int32_t n) { return n; }));
    EXPECT_EQ(call_abs(), "-3");
    // As long as the group is held for writing it counts as being edited, and the call looks for
    // its function again instead of using the binding made above.
    const KeptGroup edited(ctx, routine.group, OB_LOCK_WRITE);
    EXPECT_EQ(call_abs(), "3");
}

TEST_F(Hosts, CallMachineCodeThroughItsTable) {
    // Takes the place of the script of rung. It returns 1 after setting a return value and 0 after
    // raising an error, which is what the caller goes by.
    static constexpr auto divide = [](COB_THIS* ctx, uint32_t) {
        const RT_NATIVE_LOCATION here = {ctx->curr_group, ob_type_reference(ctx, ctx->curr_group, u"n_base"),
                                         u"divide", 7, RT_FUNCTION_CALL};
        uint32_t null;
        if (const int32_t divisor = ot_get_longarg(ctx, &null)) {
            OBDATA result = number(static_cast<uint32_t>(12 / divisor));
            return ot_set_return_val(ctx, &result), 1u;
        }
        // The location is a local variable, so the context may point to it only around rt_error
        // and must let go before the function returns.
        ctx->native_location = &here;
        rt_error(ctx, 20501);
        ctx->native_location = nullptr;
        return 0u;
    };
    const uint32_t fail = base_slot(u"fail");
    // The table has this single row, so fail and the constructor event have no machine code.
    const OB_VTABLE_FUNC row = {static_cast<uint16_t>(base_slot(u"+rung")), divide};
    OB_RUNTIME_CLASS* type = runtime_class(u"n_base");
    type->setNativeFunctions(ctx, {type->handle, 1, 0}, {&row, 1, nullptr, 0});

    // From here on calls go to the table instead of the scripts: ring(4) gives 12 / 4 = 3, where
    // the script would give 4.
    ctx->code_kind = RT_MACHINE_CODE;
    EXPECT_EQ(ring(4), "3");
    EXPECT_EQ(outcome(rtRoutineExec(ctx, &base, nullptr, 0, fail, 0, 0)), "2 0") << "it has no function";
    EXPECT_EQ(rtRoutineExec(ctx, &base, nullptr, 0, base_slot(u"+constructor"), 1, 0), RT_NOT_OPENED);

    OBDATA zero = number(0);
    EXPECT_EQ(rtRoutineExec(ctx, &base, &zero, 1, row.slot, 1, 0), RT_FAILED);
    // The function, line and class come from the location set in divide, although the context no
    // longer points to it.
    EXPECT_TRUE(rt_pending_error_text(ctx).ends_with(u" 関数 divide の 7 行目 (n_base のオブジェクト)"));
    const RT_NATIVE_TRY tries[] = {{2, 0}, {1, 0}};
    OB_OBJECT* const exception = ctx->pending_exception;
    EXPECT_EQ(ot_handle_exception(ctx, tries, 2), RT_TO_CATCH);
    // Handling moves the exception from pending to saved; it is the same object, not a copy.
    EXPECT_TRUE(!ctx->pending_exception && ctx->saved_exception == exception);
    ctx->saved_exception = nullptr;
    ctx->code_kind = 0;
}

// The same failing call is made under four settings: outside a server, in a server without a log
// service, and with a service whose state is first 0 and then 1. Only the first and last show the
// error.
TEST_F(Hosts, InAServerShowErrorsOnlyIfItsLogSaysSo) {
    struct Log final : ShrComponentService {
        int32_t shows = 0;
        int32_t state() override { return shows; }
    } log;
    // fail can be repeated because no test step calls rung, which leaves the total at 0. Each
    // failure also raises the stop flag, which is checked and lowered here so that the next call
    // can run.
    const auto shows_error = [&] {
        testing::internal::CaptureStderr();
        EXPECT_EQ(rtRoutineExec(ctx, &base, nullptr, 0, base_slot(u"fail"), 0, 0), RT_FAILED);
        EXPECT_EQ(ctx->stop.exchange(0), 1u);
        return testing::internal::GetCapturedStderr().find("(R0001)") != std::string::npos;
    };
    ctx->error_policy = RT_ERRORS_TO_APPLICATION;
    EXPECT_TRUE(shows_error());
    FN_Init(ctx, nullptr, 1)->in_component_server = true;
    EXPECT_FALSE(shows_error());
    shr_set_component_service(SHR_SERVICE_ERROR_LOG, &log);
    EXPECT_FALSE(shows_error());
    log.shows = 1;
    EXPECT_TRUE(shows_error());
    // The service is a local object, so it must be withdrawn before the test ends.
    shr_set_component_service(SHR_SERVICE_ERROR_LOG, nullptr);
}

// Logging needs both the kind of entry to be set and the log to be on. Of the three calls the
// first has both, the second lacks the kind, and the third has the kind but the log is off.
TEST_F(Hosts, SwitchTheLogOfCalls) {
    const std::u16string file = library() + std::u16string(u".log");
    rt_dbg_outfile(file.c_str());
    rt_dbg_set(OB_LOG_CALLS);
    rt_dbg_on();
    ring(1);
    rt_dbg_del(OB_LOG_CALLS);
    ring(1);
    rt_dbg_set(OB_LOG_CALLS);
    rt_dbg_off();
    ring(1);
    // The log is sent elsewhere before the file is read and removed.
    rt_dbg_outfile(u"nul");

    std::vector<std::string> lines;
    std::ifstream written(shr_to_utf8(file));
    for (std::string line; std::getline(written, line);) {
        if (line.find("RUNG") != line.npos)
            lines.push_back(line.substr(line.find('E')));
    }
    std::remove(shr_to_utf8(file).c_str());
    // Two lines mean one logged call, its start and its end. Names appear in capitals.
    EXPECT_EQ(lines, (std::vector<std::string>{"Executing event RUNG for class N_BASE, lib entry N_BASE",
                                               "End event RUNG for class N_BASE, lib entry N_BASE"}));
}

} // namespace
