// What an open window has that no script can see: its tab ring, scroll bars, microhelp bar and backdrops.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "support/source_library.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_scroll.h"
#include "ws/ws_stored_state.h"
#include "ws/ws_test_door.h"

namespace {

// Each test opens its windows from source text through open(), then sets what the runtime's
// records and fields say against what the native windows show. The application must run before the
// first window opens, and the windows go before the next test.
class WindowParts : public SourceLibrary {
protected:
    void SetUp() override { start_application(); }
    void TearDown() override { FN_DestroyAllWindows(ctx); }

    // Each control is its ancestor and its initial values, and gets its number for a tag.
    FN_CTLREF open(const std::string& values,
                   std::vector<std::pair<std::string, std::string>> controls = {}) {
        // The count starts at 0 for each test, since the framework builds a new fixture object, so
        // the first window of a test is w_0. Further calls get fresh names and do not replace an
        // earlier class.
        const std::string name = "w_" + std::to_string(opened_++);
        std::string source = "global type " + name + " from window\ninteger width = 1600\n" +
                             "integer height = 1280\n" + values + "\nend type\n";
        for (size_t index = 0; const auto& [ancestor, own] : controls) {
            // The place in the list is both the type's suffix and the tag, so a tag of "2" means
            // the third control given.
            const std::string number = std::to_string(index++);
            source += "type c_" + number + " from " + ancestor + " within " + name + "\nstring tag = \"" +
                      number + "\"\n" + own + "\nend type\n";
        }
        const std::u16string wide = shr_from_utf8(name);
        compile({{wide + u".win", source}});
        const RootHolder instance = ob_create_obinst(ctx, key(wide.c_str()));
        // A failed opening is only noted here, because a fatal assertion needs a function that
        // returns void.
        EXPECT_TRUE(FN_WindowOpen(ctx, instance.get(), 0));
        return FN_ActObjFromInstance(ctx, instance.get());
    }

    WsTestDoor door;

private:
    int opened_ = 0;
};

std::string order(int value) {
    return "integer taborder = " + std::to_string(value);
}

TEST_F(WindowParts, TheTabRingHasWhatCanTakeTheFocusInTheOrderOfAnExchangeSort) {
    const FN_CTLREF window = open("", {{"commandbutton", order(20)},
                                       {"commandbutton", order(20)},
                                       {"commandbutton", order(10)},
                                       {"commandbutton", order(0)},
                                       {"commandbutton", order(5) + "\nboolean enabled = false"},
                                       {"commandbutton", order(5) + "\nboolean visible = false"},
                                       {"userobject", order(30)},
                                       {"line", ""}});
    // Only the first three buttons qualify: order 0, a disabled or hidden button, the userobject
    // without controls and the line all drop out. Exchanging the 10 of control 2 with the 20 of
    // control 0 gives 2, 1, 0. A stable sort would keep the two equal ones as 0, 1 and give "201".
    std::u16string tags;
    const WsWindow first = FN_LinkControlGroup(window->hwnd);
    WsWindow at = first;
    // The ring has no end mark, so the walk stops when it is back at its start, and the test comes
    // after the body so that the start itself is counted. Each step forward must also lead back.
    do {
        const FN_CTLREF ctl = FN_ActObjFromHwnd(at);
        tags += ctl->fields().text(fields::commandbutton::tag);
        at = FN_NextTabStop(*ctl, false);
        EXPECT_EQ(FN_NextTabStop(*FN_ActObjFromHwnd(at), true), ctl->hwnd);
    } while (at != first);
    EXPECT_EQ(tags, u"210");

    // With nothing that can take the focus, the window stands in for the first control, and there
    // is no next stop.
    const FN_CTLREF bare = open("", {{"line", ""}});
    EXPECT_EQ(FN_LinkControlGroup(bare->hwnd), bare->hwnd);
    EXPECT_EQ(FN_NextTabStop(*bare, false), 0u);
}

TEST_F(WindowParts, OnlyTheFirstButtonGetsARoleAndNoControlGetsTheClientsId) {
    // Both buttons claim both roles. The earlier one wins, and the fields of the later one are
    // reset, so that fields and window record agree.
    const std::string both = "boolean default = true\nboolean cancel = true";
    const FN_CTLREF window = open("", {{"commandbutton", both}, {"picturebutton", both}});
    const FN_WNDINFO& info = *FN_WindowInfo(*window);
    EXPECT_EQ(info.cancel_button, window->children[0]->hwnd);
    EXPECT_EQ(info.current_default, window->children[0]->hwnd);
    EXPECT_FALSE(window->children[1]->fields().flag(fields::commandbutton::cancel));
    EXPECT_FALSE(window->children[1]->fields().flag(fields::commandbutton::default_));

    window->children.clear();
    // With 1001 controls the numbering gets as far as the id kept for the client. The last control
    // must come out one past that id, which shows that the count steps over it.
    for (int count = 0; count < 1001; ++count) {
        const RootHolder text = ob_create_obinst(ctx, ob_class_key(ctx->sys_group_id, classes::statictext));
        ASSERT_TRUE(
            FN_CtlCreate(*window->children.emplace_back(FN_FieldGetCtl(ctx, text.get())), window->hwnd));
    }
    // These children were put into the list by hand, after open() had done its work, so the pass
    // that gives out the ids has to be run again.
    FN_WindowInitControls(*window, *window);
    EXPECT_EQ(ws_window_id(window->children.back()->hwnd), FN_MDI_CLIENT_ID + 1);
}

TEST_F(WindowParts, ScrollsByItsOwnStepsWithinARangeThatMayPassSixteenBits) {
    const FN_CTLREF window =
        open("boolean hscrollbar = true\ninteger unitspercolumn = 4000\ninteger columnsperpage = 101",
             {{"commandbutton", ""}});
    // Each request starts where the one before it ended. A line is 1000 and a page 10000, so 1000
    // and a page down give 11000, and 100000 and a page up give 90000. At both ends a further line
    // changes nothing. The thumb request has 0 in its high word, yet the position stays at 11000,
    // so that word does not decide it.
    const std::pair<uint32_t, int32_t> steps[] = {
        {SB_LINEUP, 0}, {SB_LINEDOWN, 1000}, {SB_PAGEDOWN, 11000},  {SB_THUMBPOSITION, 11000},
        {SB_TOP, 0},    {SB_BOTTOM, 100000}, {SB_LINEDOWN, 100000}, {SB_PAGEUP, 90000}};
    for (const auto& [request, position] : steps) {
        window->send(WM_HSCROLL, request);
        EXPECT_EQ(ws_scroll_state(window->hwnd, WsBar::Horizontal).position, position) << request;
        // The child moves against the bar, to -11000 at position 11000. For 90000 and 100000 only
        // the bar is compared.
        if (position < INT16_MAX) {
            EXPECT_EQ(ws_rect_in_parent(window->children[0]->hwnd).left, -position) << request;
        }
    }
}

TEST_F(WindowParts, TheMicrohelpBarShowsALineOrTheDefault) {
    EXPECT_FALSE(FN_SetMicroHelp(open("windowtype windowtype = mdi!")->hwnd, u"nowhere"));
    const FN_CTLREF frame = open("windowtype windowtype = mdihelp!");
    const WsWindow bar = FN_FindChildByClass(frame->hwnd, FN_MICROHELP_CLASS);
    // The bar begins exactly where the client area ends, so neither covers the other.
    EXPECT_EQ(ws_rect_in_parent(bar).top, ws_rect_in_parent(FN_FrameClient(frame->hwnd)).bottom);
    EXPECT_EQ(ws_window_text(bar), u"Ready");
    // Of a text of 200 characters the bar keeps the first 128.
    EXPECT_TRUE(FN_SetMicroHelp(frame->hwnd, std::u16string(200, u'x')));
    EXPECT_EQ(ws_window_text(bar), std::u16string(128, u'x'));
    start_application(); // Compiling has ended the first one.
    // The default is looked up when it is needed, not when the frame opens: the same bar that
    // began with "Ready" now shows the new application's own text.
    FN_FIELDS{ctx, ctx->taskinfo->application}.set_text(fields::application::microhelpdefault, u"Own");
    FN_SetMicroHelp(frame->hwnd, {});
    EXPECT_EQ(ws_window_text(bar), u"Own");

    WsPoint clicked;
    door.watch_messages([&](const WsMessage& message) {
        if (message.window == frame->hwnd && message.number == WM_LBUTTONDOWN)
            clicked = ws_unpack_point(message.lparam);
    });
    // A click on the bar reaches the frame in the frame's coordinates, that is, the bar's origin
    // plus (5, 6).
    ws_send(bar, WM_LBUTTONDOWN, 0, ws_pack(WsPoint{5, 6}));
    // The watcher refers to local variables, so it must be gone before they are.
    door.watch_messages(nullptr);
    EXPECT_EQ(clicked, (ws_rect_in_parent(bar).origin() + WsPoint{5, 6}));
}

// A new control goes below the earlier ones.
TEST_F(WindowParts, ABackdropHasWhatLiesBelowAndARepaintReachesOnlyWhatLiesAbove) {
    constexpr WsColor RED = 0x0000FF, GREEN = 0x00FF00;
    const auto patch = [](int x, uint32_t color) {
        return std::pair<std::string, std::string>(
            "userobject", "integer x = " + std::to_string(x) + "\ninteger width = 80\ninteger height = 80\n" +
                              "long backcolor = " + std::to_string(color));
    };
    // The second control covers 40 to 120. The black one lies over its left half and the green one
    // under its right half, so its backdrop is the window's red on the left and green on the
    // right. Black would show up if controls above were painted too.
    const FN_CTLREF window =
        open("long backcolor = 255", {patch(0, 0), patch(40, FN_COLOR_TRANSPARENT), patch(80, GREEN),
                                      patch(80, FN_COLOR_TRANSPARENT)});
    const WsWindow middle = window->children[1]->hwnd;
    const WsOffscreen backdrop({20, 20});
    window->send(FN_WM_PAINT_BACKGROUND, backdrop.dc(), middle);
    EXPECT_EQ(ws_get_pixel(backdrop.dc(), {5, 5}), RED);
    EXPECT_EQ(ws_get_pixel(backdrop.dc(), {15, 5}), GREEN);

    WsMessage message;
    const WsFilter refreshes = {0, FN_WM_REFRESH_TRANSPARENT, FN_WM_REFRESH_TRANSPARENT};
    // Opening may have left refreshes in the queue. They are taken out so that the ones found
    // below come from the two messages sent next.
    while (ws_peek(&message, WsPeek::Remove, refreshes)) {
    }
    // The green control reports twice, but one refresh is enough for the transparent control above
    // it. The last control is transparent in the same place, but lies below and gets none.
    for (int count = 0; count < 2; ++count)
        window->send(FN_WM_REDRAWN, window->children[2]->hwnd);
    ASSERT_TRUE(ws_peek(&message, WsPeek::Remove, refreshes));
    EXPECT_EQ(message.window, middle);
    EXPECT_FALSE(ws_peek(&message, WsPeek::Remove, refreshes));
}

TEST_F(WindowParts, AssistiveProgramsAndTheInputMethodGetWhatTheFieldsSay) {
    const FN_CTLREF window =
        open("", {{"commandbutton", "string text = \"&Go\"\nstring accessiblename = \"Start\""},
                  {"singlelineedit", ""}});
    const WsWindow button = window->children[0]->hwnd;
    // An object id other than the client's leaves no annotation. This has to be tried first, while
    // the button has none yet.
    FN_AccessibleAnnotate(button, 0);
    EXPECT_FALSE(ws_accessible(button));
    FN_AccessibleAnnotate(button, OBJID_CLIENT);
    EXPECT_EQ(ws_accessible(button)->name, u"Start");
    // The shortcut comes from the ampersand in the text, even though the name comes from the
    // accessible name.
    EXPECT_EQ(ws_accessible(button)->shortcut, u"Alt+G");

    window->children[1]->fields().set_integer(fields::singlelineedit::init_imemode, 4);
    // The field was changed after the window had opened, so the mode is carried over to the
    // control by this call.
    FN_CtlApplyImeMode(window->children[1]->hwnd, fields::singlelineedit::init_imemode);
    EXPECT_EQ(shr_ime_get_mode(window->children[1]->hwnd), 4);
}

TEST_F(WindowParts, TransparencyAndEffectsGoToTheWindowLayer) {
    const FN_CTLREF window =
        open("integer transparency = 150\nwindowanimationstyle openanimation = leftslide!\n"
             "integer animationtime = 30");
    // Transparency is in percent and is held at 100, so 150 gives opacity 0 and no negative value.
    // 50 gives 127, which is 127.5 without its fraction.
    EXPECT_EQ(ws_window_opacity(window->hwnd), 0);
    EXPECT_EQ(ws_last_animation(window->hwnd).flags, 0x40001u);
    EXPECT_EQ(ws_window_opacity(open("integer transparency = 50")->hwnd), 127);
}

TEST_F(WindowParts, StoringAnObjectInAFieldDoesNotOutdateTheHeirsOfTheClass) {
    const FN_CTLREF window = open("");
    // A time set by hand shows a change that a clock might hide: if the store touched the class,
    // 1000 would be gone.
    group(u"w_0")->modified_time = 1000;
    ob_set_obinst_field(ctx, window->instance.get(), fields::window::menuid, nullptr);
    EXPECT_EQ(group(u"w_0")->modified_time, 1000);
}

} // namespace
