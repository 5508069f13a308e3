// Groups, tool sets and where they go.
#include "toolbar_test.h"

#include <random>

namespace {

using Layout = ToolbarTest;

// Along the row: 10 for the grip, 23 for a button, 6 for the gap, 23 for the next button, 35 for
// the drop-down and 3 at the end, which makes 100.
TEST_F(Layout, ItemsFollowTheGripInBothDirections) {
    const FN_TOOLGROUPREF group = add_group(0, {1280, GAP, 1282});
    const FN_TOOLITEMREF list = FN_ToolItemAddControl(bars, group->id, {FN_TOOLKIND::DropDown, 720}, u"");
    settle();
    EXPECT_EQ(group->items[0]->rect, WsRect::at({10, 3}, {23, 22}));
    EXPECT_EQ(group->items[2]->rect, WsRect::at({39, 3}, {23, 22}));
    EXPECT_EQ(list->rect, WsRect::at({62, 3}, {35, 22}));
    EXPECT_EQ(group->place->dock_rect, (WsRect{0, 1, 100, 27}));

    // Mirrored in a frame 600 wide, the first button starts at 600 - 10 - 23 = 567.
    ws_set_ex_style(frame, WS_EX_RIGHT);
    FN_ToolBarSize(bars);
    EXPECT_EQ(group->items[0]->rect, WsRect::at({567, 3}, {23, 22}));
    EXPECT_EQ(group->place->dock_rect, (WsRect{500, 1, 600, 27}));

    FN_ToolGroupMove(bars, group->id, Right);
    settle();
    // On a vertical bar the drop-down shrinks to the size of a button and isn't placed.
    EXPECT_EQ(list->rect, WsRect::at({2, 62}, {23, 22}));
    EXPECT_FALSE(list->placed);
}

// Groups of different sheets can share a slot, and the shown sheet's group stands there for all of
// them.
TEST_F(Layout, SheetsTakeTurnsInTheirSlotWhileTheFramesBarsMoveAndGrow) {
    const FN_TOOLGROUPREF first = add_group(0, {1280, 1282});
    const FN_TOOLGROUPREF second = add_group(1, {1284});
    const FN_TOOLGROUPREF third = add_group(2, {1286}, Bottom);
    const FN_TOOLGROUPREF of_a = add_group(3, {1288}, Top, SHEET_A);
    const FN_TOOLGROUPREF of_b = add_group(3, {1310, 1312}, Left, SHEET_B);
    // Sheet B's group is the one shown, so A's has no window. B's asked for the left but goes to
    // the top, where the slot already is.
    EXPECT_EQ(of_a->window, 0u);
    EXPECT_EQ(of_b->window, first->window);
    EXPECT_EQ(of_b->place->dock_rect, (WsRect{0, 53, 59, 79}));
    EXPECT_EQ(ws_rect_in_parent(third->window), (WsRect{0, 252, 600, 280}));
    // Three rows of 26 at the top end at 78, and the bottom bar starts at 252. The client gets
    // what lies between.
    EXPECT_EQ(ws_rect_in_parent(client), (WsRect{0, 78, 600, 252}));

    FN_ToolGroupMove(bars, of_a->id, Left); // The one that is shown moves for it.
    EXPECT_EQ(told(), "102:504");
    FN_ToolSetActivate(bars, SHEET_A, false);
    settle();
    EXPECT_EQ(ws_rect_in_parent(of_a->window), (WsRect{0, 52, 27, 252}));
    EXPECT_EQ(of_a->place->dock_rect, (WsRect{0, 0, 27, 37}));
    // The braces evaluate their calls from left to right, so First runs before the Nexts. Group
    // 504 belongs to the inactive sheet and is left out; 0 ends the walk.
    EXPECT_EQ((std::vector{FN_ToolGroupFirst(bars), FN_ToolGroupNext(bars), FN_ToolGroupNext(bars),
                           FN_ToolGroupNext(bars), FN_ToolGroupNext(bars)}),
              (std::vector<uint16_t>{500, 501, 502, 503, 0}));

    // Offset 5 lies inside the first bar, so the second is pushed behind it: 10 + 2 * 23 + 3 = 59.
    // A third button there moves it on to 82.
    FN_ToolGroupSetRow(bars, second->id, 0, 5, false);
    EXPECT_EQ(told(), "104:501");
    EXPECT_EQ(second->place->offset, 59);
    FN_ToolItemAddBitmap(bars, first->id, 1314, u"");
    EXPECT_EQ(told(), "104:501");
    EXPECT_EQ(second->place->offset, 82);
    FN_ToolItemRelease(bars, *first, first->items.back());
    // Releasing an item by itself is followed by this call, which closes the row up again and
    // tells of the move.
    FN_ToolGroupChanged(*first);
    EXPECT_EQ(told(), "104:501");
    EXPECT_EQ(second->place->offset, 59);

    // The handle is kept to ask about it after the hide. The last bar at the bottom takes that
    // side's window with it, and the client grows down to 280.
    const WsWindow bottom = third->window;
    FN_ToolGroupShow(bars, third->id, false, true);
    EXPECT_EQ(told(), "101:502");
    EXPECT_FALSE(ws_is_window(bottom));
    EXPECT_EQ(ws_rect_in_parent(client), (WsRect{27, 26, 600, 280}));
    // Here the rectangle holds the width taken at each side, not corners: 27 at the left and 26 at
    // the top.
    EXPECT_EQ(FN_ToolBarBorderSpace(bars), (WsRect{27, 26, 0, 0}));
}

// In both rounds rows 0 and 2 are taken. A drop at 700, past the frame, lands in the free row 1 at
// the left, but in a new row 3 at the top.
TEST_F(Layout, AGroupBeyondTheFrameGetsTheFirstFreeRowAtTheLeftAndALastOneAtTheTop) {
    for (uint16_t slot = 0; const auto& [side, expected] : {std::pair{Left, 1}, {Top, 3}}) {
        add_group(slot++, {1280}, side);
        FN_ToolGroupSetRow(bars, add_group(slot++, {1280}, side)->id, 2, 0, false);
        const FN_TOOLGROUPREF late = add_group(slot++, {1280}, Bottom);
        FN_ToolGroupDock(bars, late, side, 0, 700);
        EXPECT_EQ(std::pair(late->place->row, late->place->offset), std::pair(expected, 0));
    }
}

// Moving a hidden group changes its stored place without a window or a message. The new side takes
// effect when it is shown.
TEST_F(Layout, AHiddenGroupMovesWhenItIsShown) {
    const FN_TOOLGROUPREF group = add_group(0, {1280});
    FN_ToolGroupMove(bars, group->id, Top);
    FN_ToolGroupShow(bars, group->id, false);
    FN_ToolGroupMove(bars, group->id, Floating);
    EXPECT_EQ(told(), "");
    EXPECT_EQ(FN_ToolGroupFind(bars, group->id), 0u);
    const fn_toolgroupinfo place = FN_ToolGroupInfo(bars, group->id).place;
    EXPECT_EQ(std::tuple(place.visible, place.side, place.last_side), std::tuple(false, Floating, Top));
    // The last argument asks for the frame to be told; the hide above left it out and was silent.
    FN_ToolGroupShow(bars, group->id, true, true);
    EXPECT_TRUE(told().ends_with("100:500"));
    EXPECT_EQ(ws_window_text(group->window), u"Bar");
}

// Six bars of one to three buttons are docked at random, the second half of the steps in a
// mirrored frame.
TEST_F(Layout, RandomDockingNeverOverlapsAndComesToRest) {
    FN_TOOLGROUPLIST groups;
    for (uint16_t slot = 0; slot < 6; slot++)
        groups.push_back(add_group(slot, std::vector<uint16_t>(1 + slot % 3, 1280)));
    ws_show_window(frame, SW_HIDE);
    std::mt19937 random(20);
    for (int step = 0; step < 1000; step++) {
        ws_set_ex_style(frame, step < 500 ? 0 : WS_EX_RIGHT);
        const FN_TOOLGROUPREF& moved = groups[random() % groups.size()];
        const auto side = static_cast<FN_TOOLSIDE>(random() % 4);
        const int32_t row = random() % 3;
        FN_ToolGroupDock(bars, moved, side, row, random() % 120);
        told();
        // Rectangles are relative to a side's window, so only groups in the same window can
        // collide.
        for (const FN_TOOLGROUPREF& one : groups) {
            for (const FN_TOOLGROUPREF& other : groups)
                ASSERT_TRUE(one == other || one->window != other->window ||
                            !one->place->dock_rect.intersects(other->place->dock_rect));
        }
        // Sizing again without a change must move nothing. A message here means that the layout
        // hadn't settled after the docking.
        FN_ToolBarSize(bars);
        ASSERT_EQ(told(), "") << step;
    }
}

// The fixture's measures are replaced by fixed ones, so the results don't depend on a font.
TEST_F(Layout, LabelsDecideOnTheMetrics) {
    FN_ToolBarSetFlags(bars, FN_TOOLBAR_LABELS);
    bars.text_extent = {60, 12};
    bars.ref_bitmap_size = {16, 16};
    FN_ToolBarSetMetrics(bars);
    EXPECT_EQ(bars.metrics.face, (WsSize{65, 41}));
    // The 16 wide image is centred in the face of 65: (65 - 16) / 2 is 24 in whole numbers.
    EXPECT_EQ(bars.metrics.image.origin(), (WsPoint{24, 6}));
    EXPECT_EQ(std::pair(bars.metrics.bar_width, bars.metrics.bar_height), std::pair(66, 43));
    bars.renderer.emplace();
    // A renderer alone makes the bar one pixel higher, so a change of look needs new metrics.
    FN_ToolBarSetMetrics(bars);
    EXPECT_EQ(bars.metrics.bar_height, 44);
}

TEST_F(Layout, IdsAreUsedAgainAndCanRunOut) {
    ws_show_window(frame, SW_HIDE);
    // One group per sheet uses up the ids 500 to 599, and the next one is refused.
    for (WsWindow sheet = 1; sheet <= 100; sheet++)
        add_group(0, {}, Top, sheet);
    EXPECT_EQ(add_group(0, {}), nullptr);
    // Sheet 8 was the eighth to get an id, so 507 becomes free and is given out again.
    FN_ToolSetDestroy(bars, 8);
    EXPECT_EQ(add_group(0, {})->id, 507);
}

// A control keeps its window on a vertical bar but can't be hit there; floating and horizontal
// bars show it.
TEST_F(Layout, AControlShowsItselfInHorizontalRowsOnly) {
    const FN_TOOLGROUPREF group = add_group(0, {1280});
    FN_ToolItemAddControl(bars, group->id,
                          {.kind = FN_TOOLKIND::OwnControl,
                           .id = 7,
                           .class_name = u"edit",
                           .style = WS_VISIBLE,
                           .size = {80, 20}},
                          u"Find");
    settle();
    const WsWindow edit = FN_ToolItemHwndFirst(bars, frame, 7);
    EXPECT_EQ(FN_ToolItemHwndNext(bars, frame, 7), 0u);
    // Its 20 pixels are centred in the row's 22, which puts it at y 4 instead of 3.
    EXPECT_EQ(ws_rect_in_parent(edit), WsRect::at({39, 4}, {80, 20}));
    EXPECT_EQ(ws_window_at(ws_window_rect(edit).center()), edit);
    for (const FN_TOOLSIDE side : {Left, Floating, Bottom}) {
        FN_ToolGroupMove(bars, group->id, side);
        settle();
        EXPECT_EQ(ws_window_at(ws_window_rect(edit).center()) == edit, side != Left);
    }
    FN_ToolBarShowAll(bars, false);
    EXPECT_FALSE(ws_is_visible(edit) || ws_is_visible(group->window));
    FN_ToolBarShowAll(bars, true);
    EXPECT_TRUE(ws_is_visible(edit) && ws_is_visible(group->window));
    // Removing the group destroys the control's window with it.
    FN_ToolGroupRemove(bars, group->id);
    EXPECT_FALSE(ws_is_window(edit));
}

// The width of 120 has room for four buttons of 23 in a row, so eight make two rows and the fifth
// starts the second.
TEST_F(Layout, AFloatingBarWrapsItsButtonsAndIsShownInsideTheFrame) {
    const FN_TOOLGROUPREF group = add_group(0, std::vector<uint16_t>(8, 1280));
    group->place->float_rect = {0, 0, 120, 60};
    FN_ToolGroupMove(bars, group->id, Floating);
    settle();
    EXPECT_EQ(ws_rect_in_parent(group->window).origin(), (WsPoint{240, 70}));
    // The client is cut to the buttons: 4 * 23 + 2 = 94.
    EXPECT_EQ(ws_client_rect(group->window).size(), (WsSize{94, 58}));
    EXPECT_EQ(group->items[4]->rect.origin(), (WsPoint{1, 32}));

    // Narrower than a button isn't possible: 23 + 2 = 25 remains.
    ws_move_window(group->window, WsRect::at({590, 10}, {5, 5}));
    EXPECT_EQ(ws_client_rect(group->window).width(), 25);
    FN_ToolGroupShow(bars, group->id, false);
    FN_ToolGroupShow(bars, group->id, true);
    // Showing it moves the window back inside the frame, while the stored place keeps the 590 it
    // was given.
    EXPECT_EQ(ws_rect_in_parent(group->window).right, 600);
    EXPECT_EQ(group->place->float_rect.left, 590);
}

// A bar in one row is widened until its title fits. Sized by hand it may become narrower than the
// title, and the buttons wrap.
TEST_F(Layout, AFloatingBarOfOneRowShowsItsTitle) {
    const FN_TOOLGROUPREF group = add_group(0, {1280, 1281}, Floating);
    const std::u16string title = u"Shapes and letters";
    FN_ToolGroupSetCaption(bars, group->id, title);
    settle();
    EXPECT_GE(ws_client_rect(group->window).width(), ws_text_extent(0, title).width + WS_TOOL_CAPTION_HEIGHT);
    EXPECT_EQ(group->items[0]->rect.top, group->items[1]->rect.top);

    ws_move_window(group->window, WsRect::at({100, 100}, {5, 5}));
    EXPECT_EQ(ws_client_rect(group->window).width(), 25);
    EXPECT_LT(group->items[0]->rect.top, group->items[1]->rect.top);
}

// A frame can carry a host that wants to know how much room the bars leave; the test plays such a
// host.
TEST_F(Layout, AHostLearnsOfTheClientsArea) {
    // Keeps a copy of the last area it was given, as the pointer need not outlive the call.
    struct Site : KX_COUNTED<IKX_ClientArea> {
        WsRect area;
        // A successful query adds a reference that the caller must release; for other interfaces
        // the result is null.
        int32_t QueryInterface(const KX_GUID& asked, void** out) override {
            *out = asked == IID ? (AddRef(), this) : nullptr;
            return *out ? 0 : KX_NO_INTERFACE;
        }
        int32_t GetArea(WsRect*) override { return 0; }
        int32_t SetArea(const WsRect* given) override {
            area = *given;
            return 0;
        }
    };
    const Counted<Site> site(new Site);
    const FN_FRAME_HOST host = {nullptr, site.get()};
    // The last argument reserves the window word in which the host's address is stored below.
    ws_register_class({u"Hosted", ws_default_proc, 1});
    const WsWindow hosted =
        ws_create_window({.class_name = u"Hosted", .style = WS_POPUP, .rect = {0, 0, 200, 100}});
    ws_set_window_word(hosted, 0, reinterpret_cast<uintptr_t>(&host));
    const FN_TOOLGROUPREF group = add_group(0, {1280});
    // Changing the frame moves the bar's window to the new parent and reports the area, which
    // starts below one row of 26.
    FN_ToolBarSetFrame(bars, hosted);
    EXPECT_EQ(ws_parent(group->window), hosted);
    EXPECT_EQ(site->area, (WsRect{0, 26, 200, 80}));
    // The word holds the address of a local variable, so it is cleared before that goes out of
    // scope.
    ws_set_window_word(hosted, 0, 0);
}

// A painter draws its groups in a window that it was given, so taking it down must leave that
// window alone.
TEST_F(Layout, AMenuPainterShowsTheGroupsInItsOwnWindow) {
    const FN_TOOLBARREF painter = FN_ToolBarInitForMenuPainter(client);
    FN_ToolBarSetFlags(*painter, FN_TOOLBAR_PAINTER);
    const uint16_t id =
        FN_ToolGroupCreate(*painter, {.set_id = client, .place = {.visible = true, .side = Top}});
    const FN_TOOLITEMREF item = FN_ToolItemAddBitmap(*painter, id, 1280, u"");
    FN_ToolBarSizeRect(*painter, {}, WsRect{0, 0, 300, 100});
    // The painter takes the height it needs, one row of 26, out of the 100 offered.
    EXPECT_EQ(ws_rect_in_parent(client), (WsRect{0, 0, 300, 26}));
    FN_ToolGroupChanged(*FN_ToolGroupLookup(*painter, id));
    // The last argument shifts the items down: the usual 3 plus 10 gives y 13.
    FN_ToolBarPaint(client, WsOffscreen({300, 100}).dc(), 10);
    EXPECT_EQ(item->rect.origin(), (WsPoint{10, 13}));
    FN_ToolBarUninit(*painter);
    EXPECT_TRUE(ws_is_window(client));
    // The window is still there but no longer leads to a toolbar.
    EXPECT_EQ(FN_ToolBarOfBar(client), nullptr);
}

} // namespace
