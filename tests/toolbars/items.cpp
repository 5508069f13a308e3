// What items look like, and what they do under the mouse.
#include "toolbar_test.h"
#include "ws/ws_menu.h"

#include <algorithm>
#include <set>

namespace {

// Tests how items look and react. It adds pictures with known pixels and a switch between the two
// looks to the shared toolbar fixture.
class Items : public ToolbarTest {
protected:
    // Item rectangles are relative to the bar's window, while the mouse helpers are given points
    // in the frame.
    WsPoint middle(const FN_TOOLGROUPREF& group, size_t index) const {
        return ws_map_point(group->window, frame, group->items[index]->rect.center());
    }
    // A bar with one item, whose picture starts with these pixels on a plain ground.
    FN_TOOLGROUPREF add_picture(WsColor ground, std::initializer_list<WsColor> first_pixels) {
        // The ground fills all 16 by 16 pixels, then the given colours replace the start of the
        // top row. The pixel after them still shows the ground.
        WsSurface picture({16, 16}, ws_pixel(ground));
        std::ranges::transform(first_pixels, picture.row(0), ws_pixel);
        const FN_TOOLGROUPREF group = add_group(0, {});
        FN_ToolItemAddBitmap(bars, group->id, 1, u"", WsOwned(ws_create_bitmap(picture)));
        return group;
    }
    void choose_look(bool contemporary) {
        bars.renderer.reset();
        if (contemporary)
            bars.renderer = {FN_COLOR_WINDOW_TEXT, FN_COLOR_BUTTON_FACE, ws_rgb(37, 99, 235), true};
        // The metrics depend on the renderer, so they are computed again before the repaint.
        // settle lets the repaint happen before a test reads pixels.
        FN_ToolBarSetMetrics(bars);
        FN_ToolBarInvalidate(bars);
        settle();
    }
};

// A press belongs to the part where it began. Releasing on another part, even from face to arrow
// of the same drop-down, cancels it.
TEST_F(Items, APressCountsWhereItBegan) {
    const FN_TOOLGROUPREF group = add_group(0, {1280, 1282});
    FN_ToolItemAddControl(bars, group->id, {.kind = FN_TOOLKIND::DropDown, .id = 720, .dropdown_id = 9}, u"");
    FN_ToolItemSetState(bars, frame, 1282, FN_TOOL_DISABLED);
    // told returns the messages gathered since its last call, so this drops those from the setup.
    told();
    // The two buttons span x 10 to 33 and 33 to 56, and the drop-down 56 to 91 with its arrow at
    // the right end. Points left of 10 are on the grip.
    constexpr WsPoint BUTTON = {20, 12}, DISABLED = {44, 12}, FACE = {66, 12}, ARROW = {85, 12},
                      AWAY = {300, 200};
    const struct {
        std::vector<WsPoint> path;
        const char* messages;
    } TAPES[] = {
        {{BUTTON}, "help:1280 do:1280"},
        {{BUTTON, AWAY, BUTTON}, "help:1280 do:1280"},
        {{BUTTON, FACE}, "help:1280 closed"},
        {{DISABLED}, "help:1282 closed"},
        {{FACE}, "help:9 do:9"},
        {{FACE, ARROW}, "help:9 closed"},
        {{ARROW, FACE}, "help:9 closed"},
        {{{300, 12}}, "107:500"},
        {{{4, 12}, {6, 13}}, "107:500 108:500"},
    };
    for (const auto& [path, messages] : TAPES) {
        // The path's first point is also moved to after the press, so a tape with one point is a
        // click that stays in place.
        mouse_down(frame, path.front());
        for (const WsPoint point : path)
            move_to(frame, point);
        mouse_up();
        EXPECT_EQ(told(), messages);
        // However the press ended, no face or arrow may stay pushed.
        for (const FN_TOOLITEMREF& item : group->items)
            EXPECT_EQ(item->state & (FN_TOOL_DOWN | FN_TOOL_ARROW_DOWN), 0) << messages;
    }
    EXPECT_EQ(door.beeps(), 1u);

    // The pushed look follows the pointer out and back. WM_CANCELMODE then ends the press, so the
    // release over the button gives no "do:".
    mouse_down(frame, BUTTON);
    EXPECT_TRUE(group->items[0]->state & FN_TOOL_DOWN);
    move_to(frame, AWAY);
    EXPECT_FALSE(group->items[0]->state & FN_TOOL_DOWN);
    move_to(frame, BUTTON);
    ws_send(group->window, WM_CANCELMODE);
    mouse_up();
    EXPECT_EQ(told(), "help:1280 closed");

    // On a vertical bar the drop-down isn't placed, so a click on its rectangle must not carry out
    // a command.
    FN_ToolGroupMove(bars, group->id, Left);
    told();
    click(frame, middle(group, 2));
    EXPECT_EQ(told().find("do:"), std::string::npos);
}

// In an exclusive group a clicked button stays down until another goes down or the menu's state is
// read.
TEST_F(Items, AButtonCanStayDownUntilTheMenuIsRead) {
    const FN_TOOLGROUPREF group = add_group(0, {1280, 1282, 1284});
    group->state = FN_TOOLGROUP_EXCLUSIVE;
    click(frame, middle(group, 0));
    EXPECT_EQ(FN_ToolItemGetState(bars, frame, 1280), FN_TOOL_DOWN);
    told();
    // The return value is the state before the call. Pushing 1282 releases 1280 as part of the
    // same call.
    EXPECT_EQ(FN_ToolItemSetState(bars, frame, 1282, FN_TOOL_DOWN), 0);
    EXPECT_EQ(FN_ToolItemGetState(bars, frame, 1280), 0);
    EXPECT_EQ(told(), "closed");

    const WsMenu menu = ws_create_menu();
    // Only 1284 is in the menu. It takes over grey and checked, while 1282, which the menu lacks,
    // loses its down state.
    ws_append_menu_item(menu, {.id = 1284, .text = u"x", .state = MF_GRAYED | MF_CHECKED});
    ws_set_window_menu(frame, menu);
    FN_ToolBarInitMenu(bars, true);
    EXPECT_EQ(FN_ToolItemGetState(bars, frame, 1282), 0);
    EXPECT_EQ(FN_ToolItemGetState(bars, frame, 1284), FN_TOOL_DISABLED | FN_TOOL_CHECKED);
    // The same command asked for under a sheet that has no such item gives no state at all, which
    // differs from state 0.
    EXPECT_EQ(FN_ToolItemGetState(bars, SHEET_A, 1284), std::nullopt);
}

// Items are addressed by command, so replacing a command makes the old number unknown, and a
// drop-down follows the command it currently offers.
TEST_F(Items, ToolsChangeItemsByTheirCommands) {
    const FN_TOOLGROUPREF group = add_group(0, {1280, 1282});
    const FN_TOOLITEMREF split = FN_ToolItemAddControl(
        bars, group->id, {.kind = FN_TOOLKIND::DropDown, .id = 720, .dropdown_id = 9}, u"");
    FN_ToolItemReplace(bars, 0, 1280, 1266, u"Print");
    EXPECT_EQ(FN_ToolItemGetState(bars, frame, 1280), std::nullopt);
    EXPECT_EQ(group->items[0]->text, u"Print");
    const WsSurface before = split->image;
    FN_ToolItemSetItem(bars, frame, 720, 1266, u"Print");
    EXPECT_EQ(split->dropdown_id, 1266);
    EXPECT_NE(split->image, before);
    // The command already has a button in the group, so the drop-down refers to that very item and
    // not to a copy.
    FN_ToolItemSetItem(bars, frame, 720, 1282);
    EXPECT_EQ(split->current, group->items[1].get());

    FN_ToolItemSetState(bars, frame, 1266, FN_TOOL_DOWN);
    // Disabling 1282 reaches the drop-down as well, because 1282 is what its face now offers.
    FN_ToolItemSetState(bars, frame, 1282, FN_TOOL_DISABLED);
    EXPECT_EQ(split->state, FN_TOOL_FACE_DISABLED); // Its arrow can still be used.
    told();
    // The first reset releases the pushed button and says so. The second finds nothing to change
    // and must stay silent.
    FN_ToolGroupReset(bars, group->id);
    EXPECT_EQ(told(), "closed");
    EXPECT_EQ(group->items[0]->state, 0);
    FN_ToolGroupReset(bars, group->id);
    EXPECT_EQ(told(), "");
}

// The value is sent as a notification when the face is clicked. For the colour a command follows;
// for the text none does.
TEST_F(Items, ColourAndTextDropDownsTellTheirValues) {
    const FN_TOOLGROUPREF group = add_group(0, {});
    FN_ToolItemAddControl(bars, group->id, {FN_TOOLKIND::ColorDropDown, 726}, u"");
    FN_ToolItemAddControl(bars, group->id, {FN_TOOLKIND::TextDropDown, 728}, u"")->drop_text.assign(50, u'x');
    FN_ToolItemSetColor(bars, frame, 726, ws_rgb(1, 2, 3));
    // The item starts at (10, 3), its image lies 3 pixels further in, and 8 more reach the middle
    // of the 16 pixel image: the point is (21, 14).
    EXPECT_EQ(color_at(group->window, {10 + 3 + 8, 3 + 3 + 8}), ws_rgb(1, 2, 3));
    std::vector<size_t> seen;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_NOTIFY && message.wparam == 726)
            seen.push_back(ws_record<FN_TOOL_COLOR_NOTIFY>(message.lparam)->color);
        else if (message.number == WM_NOTIFY)
            seen.push_back(std::u16string(ws_record<FN_TOOL_TEXT_NOTIFY>(message.lparam)->text).size());
        else if (message.number == WM_COMMAND)
            seen.push_back(message.wparam);
        return std::nullopt;
    };
    // Both items are 35 wide, from x 10 and x 45, so 20 and 55 hit their faces.
    click(frame, {20, 12});
    click(frame, {55, 12});
    EXPECT_EQ(seen, (std::vector<size_t>{ws_rgb(1, 2, 3), 726, 40}));
}

// Moving from one button to the next must restore the first and light the second, in both looks.
TEST_F(Items, HoveringRepaintsOneButtonAndShowsItsTip) {
    FN_ToolBarShowTips(bars, true);
    const FN_TOOLGROUPREF group = add_group(0, {1280, 1282});
    for (const bool contemporary : {false, true}) {
        choose_look(contemporary);
        const WsSurface plain = shown(group->window);
        names[group->window] = "bar";
        log_messages({WM_PAINT});
        // Empties the log before the moves. It must still be empty at the end, so the hover
        // changes reach the screen without a WM_PAINT in it.
        log();
        move_to(frame, middle(group, 0));
        move_to(frame, middle(group, 1));
        WsSurface hot = shown(group->window);
        EXPECT_NE(hot, plain);
        // What was painted piece by piece must equal a full print of the bar.
        EXPECT_EQ(hot, printed(group->window));
        // Puts the plain pixels back over the second button alone. If the rest then matches, the
        // first button has lost its hot look and nothing beside them changed.
        hot.copy(group->items[1]->rect.origin(), plain, group->items[1]->rect);
        EXPECT_EQ(hot, plain);
        wait(1000);
        EXPECT_TRUE(ws_is_visible(bars.tooltip));
        move_to(frame, {300, 200});
        EXPECT_EQ(shown(group->window), plain);
        EXPECT_EQ(log(), "");
    }
}

// The first five items share one command, so a difference between their pictures can come from the
// state alone. The other groups serve the saved pictures.
TEST_F(Items, EveryStateHasItsOwnLook) {
    constexpr uint16_t STATES[] = {0, FN_TOOL_HOT, FN_TOOL_DOWN, FN_TOOL_CHECKED, FN_TOOL_DISABLED};
    const FN_TOOLGROUPREF group = add_group(0, {1274, 1274, 1274, 1274, 1274, GAP, 1266});
    FN_ToolItemAddControl(bars, group->id, {FN_TOOLKIND::DropDown, 726}, u"Fill")->state = FN_TOOL_HOT;
    FN_ToolGroupSetRow(bars, add_group(1, {1278, 1684})->id, 1, 0, false);
    FN_ToolGroupSetRow(bars, add_group(2, {1746, GAP, 1738})->id, 1, 30, false);
    FN_ToolItemAddControl(bars, add_group(3, {1290, GAP, 1280}, Left)->id, {FN_TOOLKIND::DropDown, 720},
                          u"More");
    add_group(4, {1282, 1284}, Bottom);
    add_group(5, {1286}, Right);
    add_group(6, {1000, 1002, GAP, 1004, 1006, 1008, 1014, 1018, 1020}, Floating);
    for (size_t index = 0; index < std::size(STATES); index++)
        group->items[index]->state = STATES[index];
    for (const bool labels : {false, true}) {
        FN_ToolBarShowText(bars, labels);
        for (const bool contemporary : {false, true}) {
            choose_look(contemporary);
            // Equal pictures fall together in a set, so five entries mean five different looks. It
            // starts empty for each combination of look and labels.
            std::set<std::vector<WsPixel>> looks;
            for (size_t index = 0; index < std::size(STATES); index++) {
                const WsSurface face = shown(group->window).part(group->items[index]->rect);
                looks.emplace(face.pixels().begin(), face.pixels().end());
            }
            EXPECT_EQ(looks.size(), std::size(STATES));
            save_picture(std::string(contemporary ? "contemporary" : "classic") + (labels ? "_labels" : ""),
                         ws_window_rect(frame));
        }
    }
}

// Black is lifted to 60, white lowered to 240 and red becomes the grey 108, while the ground shows
// the button face.
TEST_F(Items, ADisabledImageIsGreyAndKeepsItsBackground) {
    const FN_TOOLGROUPREF group =
        add_picture(ws_rgb(192, 192, 192), {ws_rgb(255, 255, 255), ws_rgb(0, 0, 0), ws_rgb(255, 0, 0)});
    FN_ToolGroupEnable(bars, group->id, false);
    // The image begins at (13, 6): item corner (10, 3) plus a margin of 3. The fourth pixel, at x
    // 16, is the first one of the ground.
    for (int32_t x = 13; const WsColor expected : {ws_rgb(240, 240, 240), ws_rgb(60, 60, 60),
                                                   ws_rgb(108, 108, 108), ws_color(COLOR_BTNFACE)})
        EXPECT_EQ(color_at(group->window, {x++, 6}), expected);
}

// White, light grey and dark grey in a picture stand for highlight, face and shadow; red is no
// such shade and stays.
TEST_F(Items, TheShadesOfAPictureFollowTheSystem) {
    const FN_TOOLGROUPREF group =
        add_picture(ws_rgb(128, 128, 128), {ws_rgb(255, 255, 255), ws_rgb(192, 192, 192), ws_rgb(255, 0, 0)});
    // The second round changes the colours once more, which fails if the first round's colours
    // were fixed into the stored picture.
    for (const uint8_t level : {10, 20}) {
        const WsColor highlight = ws_rgb(level, 0, 0), face = ws_rgb(0, level, 0),
                      shadow = ws_rgb(0, 0, level);
        door.set_system_color(COLOR_BTNHIGHLIGHT, highlight);
        door.set_system_color(COLOR_BTNFACE, face);
        door.set_system_color(COLOR_BTNSHADOW, shadow);
        for (int32_t x = 13; const WsColor expected : {highlight, face, ws_rgb(255, 0, 0), shadow})
            EXPECT_EQ(color_at(group->window, {x++, 6}), expected);
    }
}

TEST_F(Items, EveryMappedCommandHasAnImageUnlessItsWindowNamesAnother) {
    fn_toolitem item;
    for (uint16_t command = 700; command < 2400; command += 2) {
        // A command that maps to itself is passed over; the rest must load an image with at least
        // one pixel that isn't fully transparent.
        if (FN_ToolItemMap(command) == command)
            continue;
        FN_ToolItemLoadStockImage(item, 0, command);
        EXPECT_TRUE(std::ranges::any_of(item.image.pixels(), ws_alpha)) << command;
    }
    FN_ToolItemLoadStockImage(item, 0, 1266);
    const WsSurface expected = item.image;
    // The window answers the query with 1266, so the button for 1280 must get the image loaded
    // just before.
    handler = [](const WsMessage& message) {
        return message.number == FN_WM_TOOL_QUERY ? std::optional<intptr_t>(1266) : std::nullopt;
    };
    EXPECT_EQ(add_group(0, {1280})->items[0]->image, expected);
    EXPECT_EQ(ws_bitmap_size(FN_ToolItemGetBitmap(bars, 701, u"")), (WsSize{35, 22}));
}

TEST_F(Items, ADraggedBarJoinsARowOrOpensOneOrFloats) {
    const FN_TOOLGROUPREF first = add_group(0, {1280});
    const FN_TOOLGROUPREF second = add_group(1, {1280});
    const FN_TOOLGROUPREF third = add_group(2, {1280});
    const auto place = [](const FN_TOOLGROUPREF& group) {
        return std::pair(group->place->row, group->place->offset);
    };
    // The rows are 26 high from y 1, so the grip at y 66 is the third bar's in row 2. Dropped on
    // the border at y 27, it opens a new row 1 and pushes the second bar to row 2.
    drag(frame, {4, 66}, {4, 27});
    EXPECT_EQ(told(), "107:502 104:501 104:502 108:502");
    EXPECT_EQ(place(third), std::pair(1, 0));
    EXPECT_EQ(place(second), std::pair(2, 0));

    // The second bar now has the grip at y 66. Dropped in row 0, it comes to rest behind the first
    // bar, whose width is 10 for the grip, 23 for the button and 3 at the end: 36.
    drag(frame, {4, 66}, {14, 14});
    EXPECT_EQ(place(second), std::pair(0, 36));

    // The drag feedback changes the frame's picture while the button is down. A drop outside the
    // frame beeps and must leave no trace of it.
    const WsSurface before = shown(frame);
    mouse_down(frame, {4, 14});
    move_to(frame, {200, 100});
    move_to(frame, {300, 150});
    save_picture("dragging", ws_window_rect(frame));
    EXPECT_NE(shown(frame), before);
    move_to(frame, {-50, 150});
    mouse_up();
    EXPECT_EQ(door.beeps(), 1u);
    EXPECT_EQ(shown(frame), before);

    drag(frame, {4, 14}, {300, 150});
    ASSERT_TRUE(first->floats());
    // The side it left is remembered while it floats.
    EXPECT_EQ(first->place->last_side, Top);
    EXPECT_EQ(ws_rect_in_parent(first->window).center().y, 150);
    // A point above the client area takes the floating bar by its title. The target is mapped
    // because drag measures from the bar's window; x 595 is near the right edge of the 600 wide
    // frame.
    drag(first->window, {1, -8}, ws_map_point(frame, first->window, {595, 150}));
    EXPECT_EQ(first->side(), Right);

    FN_ToolGroupMove(bars, first->id, Floating);
    told();
    // Closing a floating bar hides it and tells the window, but the group and its place remain.
    ws_send(first->window, WM_SYSCOMMAND, SC_CLOSE);
    EXPECT_EQ(told(), "101:500");
    EXPECT_FALSE(first->place->visible);
}

} // namespace
