// Applications that other hosts run. They tell their story by messages to the host's window.
#include "api/kxhosts.h"
#include "core/context/kxthread.h"
#include "host/descriptors/fnactobj.h"
#include "host/run/obprocess.h"
#include "os/os_thread.h"
#include "support/source_library.h"
#include "ws/ws_clipboard.h"
#include "ws/ws_mdi.h"
#include "ws/ws_position.h"

namespace {

// The clipboard is the one way out that a protected session has too.
constexpr char APPLICATION[] = R"(global variables
transaction sqlca
dynamicdescriptionarea sqlda
dynamicstagingarea sqlsa
error error
message message
end variables
global type app from application
end type
global app app
on app.create
message = create message
sqlca = create transaction
end on
event open; if commandline = "window" then Open(w_main)
if commandline = "clock" then
    Open(w_main)
    Timer(0.01, w_main)
    do until w_main.tag = "ticked"; Yield(); loop
    Close(w_main)
end if
tell("open " + commandline)
end event
event close; tell("close")
end event
)";

// Appends to the text in the clipboard and ends each entry with a semicolon, so several events add
// up to one string such as "open page;child;".
constexpr char TELL[] = R"(global type tell from function_object
end type
global subroutine tell (string what); Clipboard(Clipboard() + what + ";")
end subroutine
)";

// The timer event sets the tag that the application waits for when it is started with "clock".
constexpr char MAIN[] = R"(global type w_main from window
integer width = 800
integer height = 400
end type
event timer; tag = "ticked"
end event
)";

// As a popup the window posts an event to itself that closes it, so a loop that runs only for this
// window comes to an end. As a child it stays until somebody closes it.
constexpr char CHILD[] = R"(global type w_child from window
windowtype windowtype = child!
event leave ( )
end type
event open; tell("child")
if windowtype = popup! then PostEvent("leave")
end event
event leave; Close(this)
end event
event close; tell("gone")
end event
)";

// The variable starts as 0, so creating the object ends in a division by zero.
constexpr char FAILING[] = R"(global type n_failing from nonvisualobject
end type
event constructor; long zero
zero = 1 / zero
end event
)";

// The constructor compiles the library in a session of its own, which ends with the constructor.
// The tests then start their hosts and sessions from the finished library file.
class Embedding : public testing::Test {
protected:
    Embedding() {
        const RunningSession session({file.path()});
        ob_set_default_appl(session.ctx, file.path(), u"app");
        const std::vector<OB_ENTRY_SOURCE> sources = {{u"app.apl", crlf(APPLICATION)},
                                                      {u"tell.fun", crlf(TELL)},
                                                      {u"w_child.win", crlf(CHILD)},
                                                      {u"n_failing.udo", crlf(FAILING)},
                                                      {u"w_main.win", crlf(MAIN)}};
        EXPECT_TRUE(ob_compile_sources(session.ctx, file.path(), sources))
            << shr_to_utf8(ob_cm_error_report(session.ctx));
        ws_register_class({u"Host", ws_default_proc});
        host = ws_create_window({.class_name = u"Host", .style = WS_VISIBLE, .rect = {0, 0, 400, 300}});
        // Empties the clipboard, which may still hold text from before.
        story();
    }
    ~Embedding() override {
        ws_destroy_window(host);
        // A quit message left in this thread's queue would end the first loop of the next test at
        // once.
        for (WsMessage left; ws_peek(&left, WsPeek::Remove, {0, WM_QUIT, WM_QUIT});) {
        }
    }

    // Reading also empties the clipboard, so each expected text covers only what has happened
    // since the last call.
    static std::string story() {
        const std::u16string told = ws_clipboard_text();
        ws_set_clipboard_text(u"");
        return shr_to_utf8(told);
    }

    // The helper's thread may have to send to this one meanwhile.
    static void await(std::u16string_view told) {
        // Compares the whole text, not just its end, so an entry that nobody expects keeps the
        // wait from ending. Waiting in short steps lets the clipboard be looked at again and
        // again.
        while (ws_clipboard_text() != told)
            ws_wait(nullptr, WsWake::OnEvent, 1);
        story();
    }

    // The settings point into the test object, to the library list and the host window, so they
    // must not outlive it. The command line is what the script tells as "open page".
    FN_PLUGIN_SETTINGS plugin_settings(const char16_t* class_name) const {
        return {.application = u"app",
                .libraries = libraries,
                .library_count = 1,
                .parent = host,
                .width = 120,
                .height = 80,
                .open_in = host,
                .class_name = class_name,
                .command_line = u"page"};
    }

    // Looks the class up in the given session, so the key is used with that session. The group has
    // to be received but isn't needed.
    static OB_CLASS_KEY child_class(COB_THIS* ctx) {
        uint16_t group;
        return ob_global_reference(ctx, u"w_child", &group);
    }

    // Must stay before the library list, whose initializer takes the path from it.
    LibraryFile file;
    const char16_t* libraries[1] = {file.path()};
    WsWindow host;
};

} // namespace

// Two plug-ins in one host window, each with its own session and application. Stopping one must
// not touch the other's window.
TEST_F(Embedding, OnePlugInStopsWhileAnotherGoesOn) {
    const FN_PLUGIN_SETTINGS settings = plugin_settings(u"w_child");
    FN_PLUGIN first, second;
    ASSERT_EQ(FN_PluginStart(&settings, &first), FN_PLUGIN_STARTED);
    ASSERT_EQ(FN_PluginStart(&settings, &second), FN_PLUGIN_STARTED);
    EXPECT_EQ(story(), "open page;child;open page;child;");
    EXPECT_EQ(ws_parent(first.window), host);
    EXPECT_TRUE(ws_rect_in_parent(first.window) == WsRect::of({120, 80}));
    EXPECT_TRUE(second.session->service_flags & OB_SERVICE_NO_INTERNET);

    FN_PluginStop(&first);
    // Stopping closes the window first and then the application.
    EXPECT_EQ(story(), "gone;close;");
    EXPECT_EQ(ws_children(host), std::vector{second.window});
    EXPECT_FALSE(first.session || first.heap || first.object || first.window);

    ws_post(second.window, WM_CLOSE);
    ws_post(0, WM_USER);
    // Handles the messages that are there and returns. The window closes, but its application
    // stays open until the plug-in is stopped, so "close;" comes only then.
    FN_PluginPollLoop(second.session);
    EXPECT_EQ(story(), "gone;");
    FN_PluginStop(&second);
    EXPECT_EQ(story(), "close;");
}

TEST_F(Embedding, APlugInThatFailsLeavesNothingBehind) {
    FN_PLUGIN_SETTINGS settings = plugin_settings(u"w_missing");
    FN_PLUGIN plugin;
    EXPECT_EQ(FN_PluginStart(&settings, &plugin), FN_PLUGIN_NO_OBJECT);
    // The session still exists after this failure, so the host has to stop the plug-in all the
    // same. Here the application instance is already gone when that happens.
    ob_destroy_obinst(plugin.session, FN_GetApplicationObInst(plugin.session));
    FN_PluginStop(&plugin);
    EXPECT_FALSE(plugin.session || plugin.heap);

    settings.class_name = u"n_failing";
    testing::internal::CaptureStderr();
    EXPECT_EQ(FN_PluginStart(&settings, &plugin), FN_PLUGIN_NO_OBJECT);
    // The error in the constructor is reported on the standard error output and ends only the
    // start of the plug-in, not the process.
    EXPECT_NE(testing::internal::GetCapturedStderr().find("R0001"), std::string::npos);
    FN_PluginStop(&plugin);
    EXPECT_FALSE(plugin.session || plugin.heap);

    settings.application = u"missing";
    // Here not even a session came about, so there is nothing to stop.
    EXPECT_EQ(FN_PluginStart(&settings, &plugin), FN_PLUGIN_NO_RUNTIME);
    EXPECT_FALSE(plugin.session || plugin.heap);
    // The first two attempts got as far as opening the application, the third didn't. No "close;"
    // is told in any of them.
    EXPECT_EQ(story(), "open page;open page;");
}

TEST_F(Embedding, AHelperWithAWindowIsStartedOnce) {
    FN_HELPER_STATUS status;
    // Only the name and the argument vary; the argument becomes the command line of the
    // application.
    const auto run = [&](const char16_t* name, const char16_t* argument) {
        return FN_RunHelperApp(nullptr, name, libraries, 1, 0, argument, nullptr, &status);
    };
    COB_THIS* const caller = rt_get_current_this();
    const COB_THIS* plain = run(u"app", nullptr);
    await(u"open ;");
    // The open event opens a window, yields until the timer has set its tag and closes it again.
    // The text arrives only after that, so this helper too has no window left.
    run(u"app", u"clock"); // Its timer ticks during Yield.
    await(u"open clock;");
    const COB_THIS* shown = run(u"app", u"window");
    await(u"open window;");
    // The first helper had no window to keep it, so this is a new one. The old pointer is used
    // only for comparison.
    EXPECT_NE(shown, plain);
    // The helper with the window still runs, so it is handed back and nothing is started. No "open
    // again;" may show up in the story at the end.
    EXPECT_EQ(run(u"app", u"again"), shown);
    EXPECT_EQ(status, FN_HELPER_RUNS);
    EXPECT_EQ(run(u"missing", nullptr), nullptr);
    EXPECT_EQ(status, FN_HELPER_NO_RUNTIME);
    EXPECT_EQ(rt_get_current_this(), caller);

    FN_TerminateHelperApps();
    // The helpers run on their own threads, so the story is complete only when these have ended.
    os_threads_join_all();
    EXPECT_EQ(story(), "");
}

TEST_F(Embedding, AnApplicationEndsWhileAHelperGoesOn) {
    FN_HELPER_STATUS status;
    // The window keeps this helper running while an application comes and goes on the test's own
    // thread.
    const COB_THIS* helper = FN_RunHelperApp(nullptr, u"app", libraries, 1, 0, u"window", nullptr, &status);
    await(u"open window;");
    const RunningSession session({file.path()});
    ob_set_default_appl(session.ctx, file.path(), u"app");
    const FN_GUEST_APPLICATION application = {.library = file.path(), .name = u"app"};
    EXPECT_EQ(FN_RunApplication(session.ctx, &application), 1);
    EXPECT_EQ(story(), "open ;close;");
    // The same session comes back, so the end of the other application hasn't ended the helper.
    EXPECT_EQ(FN_RunHelperApp(nullptr, u"app", libraries, 1, 0, nullptr, nullptr, &status), helper);
    FN_TerminateHelperApps();
    os_threads_join_all();
    // Comes after the join, when no helper thread is left that could still use the process
    // manager.
    FN_ProcessMgrDelete();
}

TEST_F(Embedding, OneSessionRunsAnApplicationAndThenAWindow) {
    const RunningSession session({file.path()});
    COB_THIS* ctx = session.ctx;
    ob_set_default_appl(ctx, file.path(), u"app");
    FN_GUEST_APPLICATION application = {.library = file.path(), .name = u"app"};
    EXPECT_EQ(FN_RunApplication(ctx, &application), 1);
    // The application opens no window, so it closes as soon as its open event is through.
    EXPECT_EQ(story(), "open ;close;");
    // Runs only the window, without the application's events. Nobody closes it from outside, so
    // the call returns only because the window closes itself, which its script does for a popup.
    EXPECT_EQ(FN_RunWindow(ctx, &application, child_class(ctx), false), 1);
    EXPECT_EQ(story(), "child;gone;");

    EXPECT_EQ(FN_StartZephraDebug(ctx, &application), 1);
    // Starting for debugging leaves the session active when the call returns, unlike the runs
    // above; stopping ends it.
    EXPECT_TRUE(FN_RtActive(ctx));
    FN_StopZephraDebug(ctx);
    EXPECT_FALSE(FN_RtActive(ctx));

    application.name = u"missing";
    EXPECT_EQ(FN_RunApplication(ctx, &application), 0);
    EXPECT_EQ(story(), "");
    FN_ProcessMgrDelete();
}

TEST_F(Embedding, AFormTakesThePlaceOfTheHostsSheet) {
    RunningSession session({file.path()});
    session.start_application(u"app");
    WsMdiClientCreation first_sheet = {.first_id = 200};
    const WsWindow client = ws_create_window({.class_name = WS_MDI_CLIENT_CLASS,
                                              .parameter = &first_sheet,
                                              .style = WS_CHILD | WS_VISIBLE,
                                              .rect = {0, 0, 400, 300},
                                              .parent = host});
    const WsCreation sheet = {.class_name = u"Host", .rect = {20, 30, 220, 180}};
    // Static, because the callback has no captures. It receives the window that the form has
    // created.
    static WsWindow announced;
    // The host first makes an ordinary sheet in the MDI client. The form's window is to take over
    // its parent and its rectangle, which the checks below compare.
    const FN_FORM form = {.replaced =
                              static_cast<WsWindow>(ws_send(client, WM_MDICREATE, 0, ws_address(&sheet))),
                          .active_window = host,
                          .mdi_client = client,
                          .callback = [](WsWindow window, uint32_t, WsWindow, intptr_t) -> WsMenu {
                              announced = window;
                              return 0;
                          },
                          .window_class = child_class(session.ctx)};
    EXPECT_EQ(FN_RunForm(session.ctx, &form), 1u);
    EXPECT_EQ(ws_parent(announced), client);
    EXPECT_TRUE(ws_rect_in_parent(announced) == sheet.rect);
    ws_send(announced, WM_CLOSE);
    EXPECT_EQ(story(), "child;gone;");
}
