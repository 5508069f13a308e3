// A frame with sheets.
#include "support/window_test.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"

namespace {

// Builds a frame with a bar, a client and three sheets, and checks how they share focus, menus and
// room. The fixture's handler passes the frame's messages to the frame's default procedure
// together with the client, and those of the sheets to the sheets' own, after a test's script has
// seen them. Keys are offered to the client first through accelerate. The tests then act through
// messages to the client or as the user would, and look at the active sheet, the menus and the
// rectangles.
constexpr uint32_t FIRST_ID = 200;

class Mdi : public WindowTest {
protected:
    Mdi() {
        ws_append_menu_item(window_menu, {1, u"&Tile"});
        ws_append_menu_item(bar, {0, u"&Window", window_menu});
        ws_set_window_menu(frame, bar);
        WsMdiClientCreation settings = {window_menu, FIRST_ID};
        client = ws_create_window({WS_MDI_CLIENT_CLASS, u"", &settings,
                                   WS_CHILD | WS_VISIBLE | WS_HSCROLL | WS_VSCROLL, 0, ws_client_rect(frame),
                                   frame});
        // It needs the client, so it is set after the client is created, and before the first
        // sheet is opened, since the sheets' messages depend on it.
        handler = [this](const WsMessage& message) -> std::optional<intptr_t> {
            const auto [window, number, wparam, lparam, time, point] = message;
            if (window == frame)
                return ws_default_frame_proc(frame, client, number, wparam, lparam);
            if (script)
                script(message);
            return ws_default_sheet_proc(window, number, wparam, lparam);
        };
        accelerate = [this](const WsMessage& message) {
            return ws_translate_mdi_accelerator(client, message);
        };
        a = open(u"Orders & more");
        b = open(u"顧客");
        c = open(u"Stock");
        names = {{a, "a"}, {b, "b"}, {c, "c"}};
    }
    ~Mdi() override {
        // The frame goes while the handler and the members it uses are still there. The two
        // functions hold this object's address, so they are cleared before the base class takes
        // over.
        ws_destroy_window(frame);
        handler = nullptr;
        accelerate = nullptr;
    }

    WsWindow open(const std::u16string& title) {
        const WsCreation creation = {.class_name = PLAIN_CLASS,
                                     .title = title,
                                     .rect = WsRect::at({WS_DEFAULT_PLACE, WS_DEFAULT_PLACE}, {})};
        // The creation record is lent for this one send, which returns the new sheet.
        const WsWindow sheet = ws_send(client, WM_MDICREATE, 0, ws_address(&creation));
        settle();
        return sheet;
    }

    WsWindow active() const { return ws_send(client, WM_MDIGETACTIVE); }

    std::u16string listed(WsMenu menu) const {
        std::u16string all;
        // Each item ends in a bar, with a star before it when it is checked. A separator has no
        // text, so it shows as a second bar in a row.
        for (const WsMenuItem& item : ws_menu_items(menu))
            all += item.text + (item.state & MF_CHECKED ? u"*|" : u"|");
        return all;
    }

    void look(const std::string& name) { save_picture(name, ws_window_rect(frame).inset(-10)); }

    const WsWindow frame = open_window({600, 400});
    const WsMenu window_menu = ws_create_menu();
    const WsMenu bar = ws_create_menu();
    WsWindow client, a, b, c;
    std::function<void(const WsMessage&)> script;
};

TEST_F(Mdi, BothSheetsHearOfAChangeAndTheFocusFollows) {
    EXPECT_EQ(active(), c);
    log_messages({WM_NCACTIVATE, WM_MDIACTIVATE, WM_SETFOCUS});
    click(a, {5, 5});
    // The sheet that loses is told completely before the other: c hears 134 and 546, WM_NCACTIVATE
    // and WM_MDIACTIVATE, and then a gets its caption, the focus and its own 546.
    EXPECT_EQ(log(), "c:134 c:546 a:134 a:7 a:546");
    EXPECT_EQ(ws_first_child(client), a);

    press(VK_F6, CTRL);
    EXPECT_EQ(active(), c);
    press(VK_TAB, CTRL_SHIFT);
    EXPECT_EQ(active(), a);
    press(VK_F4, CTRL);
    EXPECT_FALSE(ws_is_window(a));
    EXPECT_EQ(ws_focus(), c);
    ws_destroy_window(c);
    EXPECT_EQ(active(), b);
    ws_send(b, WM_CLOSE);
    EXPECT_EQ(ws_focus(), client);
}

TEST_F(Mdi, TheWindowMenuListsTheSheets) {
    // The & in a title is doubled, so that it is shown and does not mark a key. The one before the
    // number does mark a key.
    EXPECT_EQ(listed(window_menu), u"&Tile||&1 Orders && more|&2 顧客|&3 Stock*|");
    ws_send(client, WM_MDIDESTROY, a);
    ws_set_window_text(c, u"Goods");
    ws_show_window(b, SW_MINIMIZE);
    // Alt+W stays in the menu's loop until something is chosen, so the choice is set up first. By
    // then a is gone and b has moved up to number 1; choosing it restores and activates it.
    meanwhile([&] {
        look("mdi_list");
        press('1');
    });
    press('W', ALT);
    EXPECT_FALSE(ws_is_minimized(b));
    EXPECT_EQ(listed(window_menu), u"&Tile||&1 顧客*|&2 Goods|");

    const WsMenu other = ws_create_menu();
    // With 0 for the bar, only the menu that lists the sheets changes. The old one loses the
    // entries and their separator. The new one was empty, so its list begins without a separator.
    EXPECT_EQ(ws_send(client, WM_MDISETMENU, 0, other), bar);
    EXPECT_EQ(listed(window_menu), u"&Tile|");
    EXPECT_EQ(listed(other), u"&1 顧客*|&2 Goods|");
    ws_destroy_menu(other);
}

TEST_F(Mdi, AMaximizedSheetLivesInTheBar) {
    const WsRect normal = ws_window_rect(c);
    ws_send(client, WM_MDIMAXIMIZE, c);
    look("mdi_maximized");
    EXPECT_EQ(ws_submenu(bar, 0), ws_system_menu(c));
    EXPECT_EQ(ws_menu_item(ws_submenu(bar, 0), ws_by_position(0))->id, SC_RESTORE);
    ws_move_window(frame, {50, 50, 750, 550});
    EXPECT_EQ(ws_client_screen_rect(c), ws_client_screen_rect(frame));
    // Right leads from the sheet's system menu to the next menu of the bar, and a rectangle that
    // is not empty shows that it is open. The two Escapes leave the menu and then the bar.
    meanwhile([&] { // The next menu of the bar is beside it.
        look("mdi_system_menu");
        press(VK_RIGHT);
        EXPECT_FALSE(ws_menu_item_rect(frame, window_menu, 0).empty());
        press(VK_ESCAPE);
        press(VK_ESCAPE);
    });
    press(VK_DASH, ALT);

    // Being maximized passes to the sheet that becomes active: c returns to its normal size, and
    // the first item of the bar becomes the system menu of a.
    ws_send(client, WM_MDIACTIVATE, a);
    EXPECT_TRUE(ws_is_maximized(a));
    EXPECT_EQ(ws_window_rect(c).size(), normal.size());
    EXPECT_EQ(ws_submenu(bar, 0), ws_system_menu(a));

    const WsMenu other = ws_create_menu();
    ws_set_menu_item(bar, ws_by_position(1), {window_menu, u"", window_menu});
    ws_send(client, WM_MDISETMENU, other);
    EXPECT_EQ(ws_menu_count(bar), 1);
    ws_destroy_menu(bar);
    // The new bar was empty, so the icon is at 0 and the three buttons at 1 to 3. Position 3
    // closes a, and c takes its place maximized with its own buttons. Position 2 then restores c,
    // and the bar is empty again.
    for (const uint32_t close_then_restore : {3, 2}) {
        meanwhile([&] { mouse_up(); });
        mouse_down(0, ws_menu_item_rect(frame, other, close_then_restore).center());
    }
    EXPECT_FALSE(ws_is_window(a));
    EXPECT_EQ(active(), c);
    EXPECT_EQ(ws_menu_count(other), 0);
}

TEST_F(Mdi, ASheetsButtonsStayTogetherAndItsMenuFollowsAMirroredBar) {
    constexpr int32_t LESS_THAN_THREE_BUTTONS = 60;
    ws_send(client, WM_MDIMAXIMIZE, c);
    const auto item = [&](uint32_t position) {
        return ws_menu_item_rect(frame, bar, position);
    };
    // The bar gets room for the icon, the menu and 60 pixels more, too little for the three
    // buttons at 2 to 4. They must go to the next row together and not be split.
    const int32_t width = item(1).right - item(0).left + LESS_THAN_THREE_BUTTONS + 2 * WS_SIZING_FRAME;
    ws_move_window(frame, WsRect::at({300, 100}, {width, 300}));
    EXPECT_GT(item(2).top, item(1).top);
    EXPECT_EQ(item(2).top, item(4).top);

    ws_set_menu_item(bar, ws_by_position(1), {0, u"&Window", window_menu, MF_RIGHTORDER});
    meanwhile([&] {
        // In the mirrored bar the menu reaches to the left of its icon, so its right edge lies
        // before the icon's.
        EXPECT_LT(ws_menu_item_rect(frame, ws_system_menu(c), 0).right, item(0).right);
        press(VK_ESCAPE);
        press(VK_ESCAPE);
    });
    press(VK_DASH, ALT);
}

TEST_F(Mdi, ASecondClickOnAMaximizedSheetsIconClosesIt) {
    ws_send(client, WM_MDIMAXIMIZE, c);
    const WsPoint icon = ws_menu_item_rect(frame, bar, 0).center();
    // The first press opens the system menu and stays in its loop. The release and the second
    // press on the same spot come while the menu is open, and together they count as a double
    // click on the icon.
    meanwhile([&] {
        mouse_up();
        mouse_down(0, icon);
    });
    mouse_down(0, icon);
    EXPECT_FALSE(ws_is_window(c));
}

TEST_F(Mdi, TilesCoverTheClientAndTheBarsReachWhatSticksOut) {
    ws_send(client, WM_MDIACTIVATE, a);
    ws_send(client, WM_MDICASCADE);
    // The active sheet comes last of the three, two steps of 22 from the corner.
    EXPECT_EQ(ws_rect_in_parent(a).origin(), (WsPoint{44, 44}));
    look("mdi_cascade");
    for (const uint32_t way : {MDITILE_VERTICAL, MDITILE_HORIZONTAL}) {
        ws_send(client, WM_MDITILE, way);
        WsRegion covered;
        for (const WsWindow sheet : {a, b, c}) {
            // No sheet may overlap those before it, and together they must fill the client
            // exactly. Side by side each gets 600 / 3 = 200 of the width, one above the other the
            // full 600.
            EXPECT_FALSE(covered.intersects(ws_rect_in_parent(sheet)));
            covered.unite(ws_rect_in_parent(sheet));
        }
        EXPECT_TRUE(covered == WsRegion(ws_client_rect(client)));
        EXPECT_EQ(ws_window_rect(a).width(), way == MDITILE_VERTICAL ? 200 : 600);
    }
    // The sheet now reaches 100 beyond the client both ways, so the bars appear. Scrolling to the
    // end brings its right edge to the client's.
    ws_move_window(c, {500, 300, 700, 500});
    look("mdi_scrolling");
    ws_send(client, WM_HSCROLL, SB_BOTTOM);
    EXPECT_EQ(ws_rect_in_parent(c).right, ws_client_rect(client).right);
    ws_send(client, WM_HSCROLL, SB_ENDSCROLL);
    ws_send(client, WM_MDITILE);
    // The sheets can have the frame's full client height only if the horizontal bar is gone and
    // its room given back.
    EXPECT_EQ(ws_window_rect(a).size(), (WsSize{200, ws_client_rect(frame).height()}));
    EXPECT_EQ(ws_style(client) & (WS_HSCROLL | WS_VSCROLL), 0u);
}

TEST_F(Mdi, AScriptMayCloseSheetsWhileTheyChangePlaces) {
    script = [&](const WsMessage& message) {
        // In the change from c to a, c is told first, so a is closed while it is about to become
        // active. The client must notice this, keep c active and take a from the list.
        if (message.number == WM_MDIACTIVATE && message.window == c)
            ws_send(a, WM_CLOSE);
    };
    ws_send(client, WM_MDIACTIVATE, a);
    EXPECT_FALSE(ws_is_window(a));
    EXPECT_EQ(active(), c);
    EXPECT_EQ(listed(window_menu), u"&Tile||&1 顧客|&2 Stock*|");
}

} // namespace
