/*
 * Raises errors in scripts and C++ functions and checks who gets to know of them: a catch further
 * up, the application's systemerror event, a callback of the host or a box on the standard error.
 * Errors sets the policy and shares two counters, heard and later, which event scripts increase. A
 * test registers the script for the system event's slot before others, calls start() and reads the
 * counters, the error structures and the session's stop flag after the call.
 */
#include "api/kxmodules.h"
#include "host/windows/fnmessage.h"
#include "support/calling_session.h"
#include "support/running_session.h"

namespace {

constexpr const char* DIVIDE = "PUSH_CONST_DOUBLE 1; PUSH_CONST_DOUBLE 0; DIV_DOUBLE; POP; ";

// Plays the host: result and action are its answers to an error, and heard keeps a copy of each
// one reported. The callback captures nothing and finds this object through the session, so the
// object has to stay where it is while the session may report.
struct Host {
    uint32_t result = 1;
    uint32_t action = RT_HALT;
    std::vector<RT_ERROR_STRUCT> heard;

    void listen(COB_THIS* ctx) {
        ctx->error_callback_data = this;
        ctx->error_callback = [](const RT_ERROR_STRUCT* error, uint32_t* result, uint32_t* action) {
            auto* host = static_cast<Host*>(error->context->error_callback_data);
            host->heard.push_back(*error);
            *result = host->result;
            *action = host->action;
        };
    }
};

uint32_t twice(COB_THIS* ctx, uint32_t) {
    uint32_t null;
    OBDATA result = ob_node(static_cast<uint32_t>(2 * ot_get_longarg(ctx, &null)), OB_NEW_LONG, OB_LONG);
    ot_set_return_val(ctx, &result);
    return 1;
}

// As a message loop does when it fires an event.
uint32_t dispatch(COB_THIS* ctx, uint32_t) {
    RT_HOST_FRAME frame;
    rt_host_call_begin(ctx, &frame);
    const RT_CALL self = {0, ctx->appl_instance};
    EXPECT_EQ(rtRoutineExecByName(ctx, u"fail", &self, nullptr, 0, 0, 0), RT_FAILED);
    rt_host_call_end(ctx, &frame);
    return twice(ctx, 1);
}

class Errors : public testing::Test, public CallingSession {
protected:
    Host host;

    Errors() {
        ctx->error_policy = RT_ERRORS_TO_APPLICATION;
        // These take the first two places among the shared variables, ahead of what a test shares
        // itself.
        share("long heard, long later");
    }

    // It comes first, to get the slot of the system's event.
    void on_system_error(const std::string& more = "") {
        script(*app, "event systemerror()", "", "PUSH_SHARED_VAR_LV heard; INCR_LONG 0 0; " + more);
    }
    RT_ERROR_STRUCT global_error() {
        return rt_read_error(ctx, rt_global_error_object(ctx), RT_GLOBAL_ERROR_FIELDS);
    }
    // What the call writes in boxes.
    std::string shown_by(const char16_t* function) {
        // The box goes to the standard error, so it is captured around the call. The call must
        // fail with no error left over, as it has been reported by then.
        testing::internal::CaptureStderr();
        const std::string result = call(function);
        const std::string shown = testing::internal::GetCapturedStderr();
        EXPECT_EQ(result, "failed 2 0");
        return shown;
    }
};

TEST_F(Errors, AreCaughtFurtherUpOrEndInSystemError) {
    share("dividebyzeroerror caught");
    on_system_error("PUSH_THIS; DOTFUNCCALL afterwards 0 1; POP");
    script(*app, "afterwards()", "", "PUSH_SHARED_VAR_LV later; INCR_LONG 0 0");
    built_in(*app, "twice(long) long", twice);
    script(*app, "deepest(ref long n)", "", std::string(R"(
        line 11; PUSH_LOCAL_ARGREF_LV n; PUSH_LOCAL_ARGREF n; PUSH_FUNC_CLASS twice.id 0; CLASS_CALL twice.slot 1 0
        POP_N_TIMES 1; ASSIGN_LONG 1
        line 12; PUSH_CONST_DOUBLE 1; PUSH_CONST_DOUBLE 0; DIV_DOUBLE
        line 13; POP)"));
    script(*app, "middle(ref long n)", "",
           "PUSH_THIS; PUSH_LOCAL_ARGREF_RP n; DOTFUNCCALL deepest 1 0; POP; POP");
    const std::string descend =
        "PUSH_THIS; PUSH_LOCAL_VAR_RP n; DOTFUNCCALL middle 1 0; FREE_REF_PAK_N 1; POP; POP; ";
    script(*app, "careful(long n) long", "", "PUSH_TRY catch end; " + descend + R"(JUMP end
        catch: PUSH_SHARED_VAR_RP caught; CATCH_EXCEPTION; POP
        end: POP_TRY; PUSH_LOCAL_VAR n; STORE_RETURN_VAL 1)");
    script(*app, "careless(long n) long", "", descend);
    start();
    host.action = RT_GO_ON;
    host.listen(ctx);

    EXPECT_EQ(call(u"careful", {ob_node(21, OB_NEW_WORD, OB_INT)}), "42");
    EXPECT_EQ(shared(u"caught"), "dividebyzeroerror");
    EXPECT_TRUE(host.heard.empty());
    // caught is entry 2, because the constructor has already shared heard and later.
    const RT_ERROR_STRUCT caught =
        rt_read_error(ctx, group->shared.lookup->entries[2].node.instance, RT_EXCEPTION_FIELDS);

    EXPECT_EQ(call(u"careless", {ob_node(1, OB_NEW_LONG, OB_LONG)}), "failed 2 0");
    ASSERT_EQ(host.heard.size(), 1u);
    for (const RT_ERROR_STRUCT& error : {caught, global_error(), host.heard[0]}) {
        EXPECT_EQ(error.number, 1);
        EXPECT_EQ(error.line, 12);
        EXPECT_EQ(error.text, u"ゼロによる除算が行われました 関数 deepest の 12 行目 (code のオブジェクト)");
        EXPECT_EQ(error.object_name + u'.' + error.class_name + u'.' + error.routine_name,
                  u"code.code.deepest");
    }
    // The counters are joined as text. "10" means that the event ran once, for careless only, and
    // that the call it posted hasn't run yet; execute_request makes it "11".
    EXPECT_EQ(shared(u"heard") + shared(u"later"), "10");
    EXPECT_TRUE(execute_request(ctx));
    EXPECT_EQ(shared(u"heard") + shared(u"later"), "11");
    // Unwinding several levels must leave no stop request, no open call and no try block.
    EXPECT_FALSE(ctx->stop || ctx->call_depth || ctx->try_stack);
}

TEST_F(Errors, TellTheirPlace) {
    ScriptClass& button = new_class(u"button", system_types::NONVISUALOBJECT);
    script(button, "event pressed()", "", std::string("line 3; ") + DIVIDE);
    complete(button);
    // With this policy the error stays pending for the caller, who can read its text or take it.
    ctx->error_policy = RT_ERRORS_TO_CALLER;
    const RT_CALL target = {0, create(button)};
    EXPECT_EQ(rtRoutineExecByName(ctx, u"pressed", &target, nullptr, 0, 1, 0), RT_FAILED);
    EXPECT_EQ(rt_pending_error_text(ctx),
              u"ゼロによる除算が行われました イベント pressed の 3 行目 (code のオブジェクト button)");

    // One that is pending when a call begins is the one that remains.
    rt_error(ctx, 25010);
    const RT_CALL by_class = {ob_class_key(group->id, button.handle), nullptr};
    EXPECT_EQ(rtRoutineExecByName(ctx, u"pressed", &by_class, nullptr, 0, 1, 0), RT_FAILED);
    RT_ERROR_STRUCT error;
    ASSERT_TRUE(rt_take_pending_error(ctx, &error));
    EXPECT_TRUE(error.id == 25010 && error.number == 11 && error.routine_name == u"<no rout>");
    EXPECT_EQ(error.text, kx_message(25010));
    // Taking an error empties the place, so a second attempt finds none.
    EXPECT_FALSE(rt_take_pending_error(ctx, &error));
}

TEST_F(Errors, InSystemErrorEndTheApplication) {
    // The box reports message 25010, not the division: what ends the application is the error
    // inside systemerror itself. heard stays 1, so the event isn't fired again for its own error.
    on_system_error("NOOP");
    script(*app, "fail() long", "", DIVIDE);
    start();
    // Posted before the error, so that a quit message is waiting while the box is up. It must
    // still be in the queue afterwards, with its exit code.
    ws_post_quit(3);
    EXPECT_EQ(shown_by(u"fail"),
              "Korvex の致命的な実行エラー (R0011)\nアプリケーションは中断されました。\n\nエラー: " +
                  shr_to_utf8(kx_message(25010)) + "\n");
    WsMessage quit;
    EXPECT_TRUE(ws_peek(&quit, WsPeek::Remove) && quit.number == WM_QUIT && quit.wparam == 3);
    EXPECT_EQ(shared(u"heard"), "1");
    EXPECT_TRUE(ctx->stop);
}

TEST_F(Errors, WithoutAScriptAreTheHostsToJudge) {
    // Takes the slot that systemerror would get, so the failing script below doesn't land in it.
    script(*app, "event unscripted()", "", "RETURN");
    script(*app, "fail() long", "", DIVIDE);
    start();
    // Without an application class no systemerror can be run, which leaves the decision to the
    // host.
    ctx->appl_class = ob_class_key(0, OB_NO_CLASS);
    host.listen(ctx);
    // A result of 0 suppresses the box but still stops the run, while RT_GO_ON does neither. A
    // host's call in design mode isn't reported here at all.
    const struct {
        uint32_t result, action;
        bool shows_box, host_call;
        OB_MODE mode;
        bool heard, shown, stops;
    } cases[] = {
        {1, RT_HALT, true, false, OB_MODE_RUN, true, true, true},
        {0, RT_HALT, true, false, OB_MODE_RUN, true, false, true},
        {1, RT_HALT, false, false, OB_MODE_RUN, true, true, true}, // on the standard error
        {1, RT_GO_ON, true, false, OB_MODE_RUN, true, false, false},
        {1, RT_HALT, true, true, OB_MODE_RUN, true, true, true},
        {1, RT_HALT, true, true, OB_MODE_DESIGN, false, false, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        // Assigned in place, so the address that listen() has given to the session stays valid and
        // the list of errors starts empty for each row.
        host = {row.result, row.action, {}};
        ctx->error_policy.shows_box = row.shows_box;
        ctx->mode = row.mode;
        self.host_call = row.host_call;
        EXPECT_EQ(shown_by(u"fail").find("実行エラー (R0001)") != std::string::npos, row.shown);
        EXPECT_EQ(host.heard.size(), row.heard);
        // Reads the flag and clears it in one step. With halting reset as well, a row that stops
        // doesn't affect the next one.
        EXPECT_EQ(ctx->stop.exchange(0), row.stops);
        ctx->halting = 0;
    }
}

TEST_F(Errors, OfANestedLevelLeaveTheCallerAlone) {
    on_system_error();
    script(*app, "fail() long", "", DIVIDE);
    built_in(*app, "dispatch(long) long", dispatch);
    // The 2 waits on the stack while dispatch runs a failing script and then returns 2 * 20. The
    // sum is 42 only if the nested level has cleared away no more than its own.
    script(*app, "main() long", "", R"(
        PUSH_CONST_LONG 2; PUSH_THIS; PUSH_CONST_LONG 20; DOTFUNCCALL dispatch 1 0; POP_N_TIMES 2
        ADD_LONG; STORE_RETURN_VAL 1)");
    start();
    EXPECT_EQ(call(u"main"), "42");
    EXPECT_EQ(shared(u"heard"), "1");
    self.host_call = true; // what the loop dispatches meanwhile isn't the host's
    EXPECT_EQ(call(u"main"), "42");
    EXPECT_EQ(shared(u"heard"), "2");
}

TEST_F(Errors, OfScriptsKeepTheirNumber) {
    on_system_error();
    start();
    EXPECT_EQ(_rt_get_current_error_struct(ctx), nullptr);
    // With false the error is only stored and can be fetched as a structure, which the caller
    // frees. With true it goes to systemerror at once, and the place is added to its text. heard
    // is therefore 1 after both.
    EXPECT_EQ(rt_user_error(ctx, 5, u"x", false), 1u);
    RT_ERROR_STRUCT* error = _rt_get_current_error_struct(ctx);
    EXPECT_TRUE(error->number == 5 && error->text == u"x");
    rt_free_error_struct(ctx, error);

    EXPECT_EQ(rt_user_error(ctx, 6, u"y", true), 1u);
    EXPECT_EQ(global_error().number, 6);
    EXPECT_EQ(global_error().text, u"y 関数 <no rout> の 0 行目");
    EXPECT_EQ(shared(u"heard"), "1");
}

TEST_F(Errors, AreCaughtAlsoWhenNoExceptionCanBeMade) {
    static constexpr auto fail = [](COB_THIS* ctx, uint32_t) {
        RT_ERROR_STRUCT error;
        rt_fill_error_struct(ctx, &error, u"text", 20608);
        // The result of raising the error is dropped, and 0 tells the engine that the function has
        // failed. No instance can be made of the class named here.
        return rt_error_using_struct(ctx, &error, u"no_such_class"), 0u;
    };
    built_in(*app, "fail()", fail);
    // CATCH_EXCEPTION leaves a value on the stack, which becomes the result. The way past the
    // catch stores none, so the 1 below shows that the catch was reached without an exception
    // object.
    script(*app, "main() long", "runtimeerror e", R"(
        PUSH_TRY catch end; PUSH_THIS; DOTFUNCCALL fail 0 0; POP; JUMP end
        catch: PUSH_LOCAL_VAR_RP e; CATCH_EXCEPTION; STORE_RETURN_VAL 1
        end: POP_TRY)");
    start();
    EXPECT_EQ(call(u"main"), "1");
}

TEST(ErrorsOfAWholeSession, AreInstancesOfTheSystemClasses) {
    RunningSession session;
    const std::pair<uint32_t, std::u16string> cases[] = {{20501, u"dividebyzeroerror"},
                                                         {20502, u"nullobjecterror"},
                                                         {20569, u"rbruntimeerror"},
                                                         {25010, u"runtimeerror"}};
    // The number decides the class of the exception. Taking the error at the end of each round
    // leaves none pending, as an earlier one would remain.
    for (const auto& [id, name] : cases) {
        EXPECT_EQ(rt_error(session.ctx, id), 1u);
        EXPECT_EQ(ob_get_obinst_class_ref(session.ctx, session.ctx->pending_exception)->name, name);
        EXPECT_TRUE(rt_pending_error_text(session.ctx).starts_with(std::u16string(kx_message(id), 3)));
        EXPECT_EQ(rt_take_error(session.ctx), id);
    }
    // Stopping the run also gives up the request queue.
    EXPECT_EQ(rt_stop_run(session.ctx), 1u);
    EXPECT_EQ(session.ctx->request_queue, nullptr);
}

// rt_init reads the variable when it is called, so it is called again after each change. SYSTEM
// gives UTF-8 here, and without the variable the code page is 932. Removing it also keeps the
// setting from reaching other tests in the same process.
TEST(Environment, ChoosesTheCodePage) {
    Session session;
    setenv("KX_DEFAULT_LOCALE", "SYSTEM", 1);
    rt_init(session.ctx);
    EXPECT_EQ(shr_code_page(), SHR_UTF8);
    unsetenv("KX_DEFAULT_LOCALE");
    rt_init(session.ctx);
    EXPECT_EQ(shr_code_page(), 932u);
}

} // namespace
