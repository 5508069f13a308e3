// Menus: their items, the user's ways through them, and accelerators.
#include "support/window_test.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_menu.h"

namespace {

// Puts a small menu bar on a test window, works it by keys and mouse, and checks what is shown and
// which messages the owner gets. An open menu runs its own loop, so a test hands over its steps
// first, by meanwhile or through, and they run inside that loop once a key, a button or a call
// opens the menu. The fixture's handler notes the value of each WM_COMMAND in commands, then lets
// the test's script answer the message.
enum Command : int32_t { NEW = 1, SAVE, FIRST_RECENT, SECOND_RECENT, EXIT, WRAP, HELP };

WsMenu menu_of(std::initializer_list<WsMenuItem> items) {
    const WsMenu menu = ws_create_menu();
    for (const WsMenuItem& item : items)
        ws_append_menu_item(menu, item);
    return menu;
}

// Members are initialized in the order they are declared: recent must come before file, and file
// and view before bar, since the inner handles go into the outer menus. The inherited handler uses
// script and commands, so the destructor clears it before they go.
class Menus : public WindowTest {
protected:
    Menus() {
        ws_set_window_menu(form(), bar);
        // The command is noted first, so it counts even where the script answers the message.
        handler = [this](const WsMessage& message) {
            if (message.number == WM_COMMAND)
                commands.push_back(message.wparam);
            return script ? script(message) : std::nullopt;
        };
        settle();
    }
    ~Menus() override { handler = nullptr; }

    WsPoint middle(WsMenu menu, uint32_t position) {
        return ws_menu_item_rect(form(), menu, position).center();
    }
    bool is_open(WsMenu menu) { return !ws_menu_item_rect(form(), menu, 0).empty(); }

    // Opens the menu by Alt and a letter, and gives the commands that come of the steps.
    Codes through(uint32_t letter, std::function<void()> steps) {
        // The steps go first, because the press does not return until the menu has closed.
        meanwhile(std::move(steps));
        press(letter, ALT);
        return std::exchange(commands, {});
    }

    const WsMenu recent = menu_of({{FIRST_RECENT, u"&1 注文.txt"}, {SECOND_RECENT, u"&2 notes.txt"}});
    // By position: New 0, Save 1, Recent files 2, the separator 3, Exit 4. The mouse tests count
    // on these.
    const WsMenu file = menu_of({{.id = NEW, .text = u"&New\tCtrl+N", .state = MF_DEFAULT},
                                 {.id = SAVE, .text = u"&Save\tCtrl+S", .state = MF_GRAYED},
                                 {0, u"&Recent files", recent},
                                 {.type = MF_SEPARATOR},
                                 {EXIT, u"E&xit"}});
    const WsMenu view = menu_of({{.id = WRAP, .text = u"&Wrap", .state = MF_CHECKED}});
    const WsMenu bar = menu_of({{0, u"&File", file}, {0, u"表示(&V)", view}, {HELP, u"&Help"}});
    Handler script;
    Codes commands;
};

// A search by command reaches into submenus: WRAP is found from the bar though it lies in view. A
// position past the end gives -1.
TEST_F(Menus, ItemsAreFoundChangedAndTakenOut) {
    EXPECT_EQ(ws_menu_item_flags(bar, ws_by_command(WRAP)), MF_CHECKED);
    EXPECT_EQ(ws_menu_item_flags(bar, ws_by_position(0)), MF_POPUP);
    EXPECT_EQ(ws_menu_item_flags(bar, ws_by_position(3)), -1);
    EXPECT_TRUE(ws_set_default_menu_item(bar, ws_by_command(EXIT)));
    EXPECT_EQ(ws_menu_item_flags(bar, ws_by_command(NEW)), 0);
    // The bar holds file and file holds recent, so this would close a ring.
    EXPECT_FALSE(ws_append_menu_item(recent, {0, u"Circle", bar}));

    // Removing only detaches view, which is still there to be destroyed below. Deleting also
    // destroys the submenu and those inside it, here file and recent.
    EXPECT_TRUE(ws_remove_menu_item(bar, ws_by_position(1)));
    EXPECT_TRUE(ws_delete_menu_item(bar, ws_by_position(0)));
    EXPECT_FALSE(ws_is_menu(recent));
    EXPECT_EQ(ws_menu_count(file), -1);
    EXPECT_TRUE(ws_destroy_menu(view));
    ws_destroy_window(form());
    EXPECT_FALSE(ws_is_menu(bar));
}

TEST_F(Menus, TheKeysLeadToCommands) {
    // Each case starts with File open and New lit. Up wraps round to Exit. S lights the greyed
    // Save, where Return does nothing; two steps down then pass Recent files and skip the
    // separator. Right opens a submenu, or goes on to the next menu of the bar; Left closes a
    // submenu, or wraps from File to Help. One Escape goes back to the bar, a second leaves it,
    // and Alt leaves at once, so a letter after that chooses nothing.
    const std::pair<std::vector<uint32_t>, Codes> cases[] = {
        {{'X'}, {EXIT}},
        {{VK_RETURN}, {NEW}},
        {{VK_UP, VK_RETURN}, {EXIT}},
        {{'S', VK_RETURN, VK_DOWN, VK_DOWN, VK_RETURN}, {EXIT}},
        {{'R', '2'}, {SECOND_RECENT}},
        {{VK_DOWN, VK_DOWN, VK_RIGHT, VK_LEFT, VK_RETURN, VK_RETURN}, {FIRST_RECENT}},
        {{VK_RIGHT, VK_RETURN}, {WRAP}},
        {{VK_LEFT, VK_RETURN}, {HELP}},
        {{VK_ESCAPE, 'V', 'W'}, {WRAP}},
        {{VK_ESCAPE, VK_ESCAPE, 'H'}, {}},
        {{VK_MENU, 'X'}, {}},
    };
    for (const auto& [keys, expected] : cases) {
        const Codes chosen = through('F', [&] {
            for (const uint32_t key : keys)
                press(key);
        });
        EXPECT_EQ(chosen, expected) << testing::PrintToString(keys);
    }
    // Alt pressed alone enters the bar, and the letters then need no Alt.
    meanwhile([&] {
        press('F');
        press('N');
    });
    press(VK_MENU);
    EXPECT_EQ(commands, Codes{NEW});
}

TEST_F(Menus, AnInputMethodComposesAtTheCaretAndNotWhereKeysChoose) {
    const WsWindow edit = add(WS_EDIT_CLASS, {10, 10, 110, 32}, ES_AUTOHSCROLL);
    const WsWindow list = add(WS_LIST_BOX_CLASS, {10, 40, 110, 80});
    const WsWindow button = add(WS_BUTTON_CLASS, {10, 90, 110, 112}, BS_PUSHBUTTON, u"OK");
    ws_set_focus(edit);
    type(u"ab");
    const WsRect first = door.composing_place().value();
    EXPECT_TRUE(ws_window_rect(edit).contains(first.origin()));
    ws_move_window(edit, {50, 15, 150, 37}, true);
    EXPECT_EQ(door.composing_place(), first.moved({40, 5}));
    ws_set_focus(list); // Items are found by typing.
    EXPECT_EQ(door.composing_place(), ws_client_screen_rect(list));
    ws_set_focus(button);
    EXPECT_FALSE(door.composing_place());
    std::optional<WsRect> place_in_script; // People type on while it runs.
    // The place has to be right already while the focus notice is sent, not just after
    // ws_set_focus returns.
    script = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_COMMAND && ws_high(message.wparam) == EN_SETFOCUS)
            place_in_script = door.composing_place();
        return std::nullopt;
    };
    ws_set_focus(edit);
    EXPECT_EQ(place_in_script, first.moved({40, 5}));
    ws_send(edit, EM_SETREADONLY, true);
    EXPECT_FALSE(door.composing_place());
    ws_send(edit, EM_SETREADONLY, false);
    // An open menu takes the keys, so there is nowhere to compose until the second Escape has left
    // the bar.
    through('F', [&] {
        EXPECT_FALSE(door.composing_place());
        press(VK_ESCAPE);
        press(VK_ESCAPE);
    });
    EXPECT_EQ(door.composing_place(), first.moved({40, 5}));
    for (const uint32_t style : {ES_PASSWORD, ES_FIGURES}) {
        ws_set_focus(add(WS_EDIT_CLASS, {10, 120, 110, 142}, style));
        EXPECT_FALSE(door.composing_place());
    }
}

// As when a timer's script opens one. The first menu's loop lies under it until it closes.
TEST_F(Menus, ADialogOverAnOpenMenuHasMenusAndTakesText) {
    // The popup below runs a further loop inside this one. Composing follows the uppermost:
    // allowed in the dialog's edit, refused while the popup is open, allowed again after it.
    through('F', [&] {
        const WsWindow dialog = open_window();
        const WsWindow edit = ws_create_window(
            {WS_EDIT_CLASS, u"", nullptr, WS_CHILD | WS_VISIBLE, 0, {10, 10, 110, 32}, dialog});
        ws_set_focus(edit);
        EXPECT_TRUE(door.composing_place());
        meanwhile([&] {
            EXPECT_FALSE(door.composing_place());
            press('W');
        });
        EXPECT_EQ(ws_track_popup_menu(view, dialog, {200, 200}, TPM_RETURNCMD), WRAP);
        EXPECT_TRUE(door.composing_place());
        ws_destroy_window(dialog);
    });
    EXPECT_EQ(through('V', [&] { press('W'); }), (Codes{WRAP}));
}

TEST_F(Menus, TheOwnerHearsOfEachStepAndOfTheCommandLast) {
    names[form()] = "w";
    log_messages({WM_INITMENUPOPUP, WM_MENUSELECT, WM_MENUCHAR, WM_COMMAND, WM_EXITMENULOOP});
    // The owner is asked before the items' own letters are tried: n belongs to New, but the answer
    // sends it to position 4, Exit.
    script = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_MENUCHAR && ws_low(message.wparam) == u'n')
            return ws_pack(4, MNC_EXECUTE);
        return std::nullopt;
    };
    EXPECT_EQ(through('F', [&] { press('N'); }), Codes{EXIT});
    // In order: WM_MENUCHAR for F, File lit, its popup about to open, New lit, WM_MENUCHAR for N,
    // Exit lit, the selection cleared, the loop left, and only then the command.
    EXPECT_EQ(log(), "w:288 w:287 w:279 w:287 w:288 w:287 w:287 w:530 w:273");
}

TEST_F(Menus, AnItemUnderThePointerIsNotLitWhileAnotherIsOpen) {
    const WsRect item = ws_menu_item_rect(form(), bar, 1);
    const WsPoint beside_text = {item.left + 3, item.center().y};
    const WsColor plain = color_at(0, beside_text);
    move_to(0, item.center());
    EXPECT_NE(color_at(0, beside_text), plain);
    through('F', [&] { EXPECT_EQ(color_at(0, beside_text), plain); });
}

TEST_F(Menus, TheMouseOpensSubmenusLateAndChoosesOnRelease) {
    meanwhile([&] {
        mouse_up();
        move_to(0, middle(bar, 1));
        EXPECT_TRUE(is_open(view) && !is_open(file));
        move_to(0, middle(bar, 0));
        // Save is greyed, so a click on it chooses nothing and leaves the menu open.
        click(0, middle(file, 1));
        move_to(0, middle(file, 2));
        EXPECT_FALSE(is_open(recent));
        wait(300);
        // The pointer crosses Exit on its way to the submenu. That closes late too, so reaching it
        // in time keeps it open.
        move_to(0, middle(file, 4));
        move_to(0, middle(recent, 1));
        wait(300);
        save_picture("menus", ws_window_rect(form()).inset(-10));
        click(0, middle(recent, 1));
    });
    mouse_down(0, middle(bar, 0));
    EXPECT_EQ(std::exchange(commands, {}), Codes{SECOND_RECENT});

    EXPECT_EQ(through('F',
                      [&] {
                          click(form(), {390, 250});
                          press('X');
                      }),
              Codes{});
    EXPECT_EQ(through('F',
                      [&] {
                          // Switching away ends the menu without a command and gives up the mouse
                          // capture.
                          door.switch_away();
                          settle();
                          EXPECT_EQ(ws_capture(), 0u);
                          EXPECT_NE(color_at(0, middle(file, 3) + WsPoint{0, 2}), ws_color(COLOR_MENU));
                      }),
              Codes{});
}

TEST_F(Menus, APopupStaysOnTheScreenAndIgnoresTheReleaseThatOpenedIt) {
    const WsRect screen = ws_work_area(0);
    meanwhile([&] {
        // The popup is asked for two pixels from the corner, so it has to be shifted for its last
        // item to fit.
        EXPECT_TRUE(screen.contains(ws_menu_item_rect(form(), file, 4)));
        // TPM_RIGHTBUTTON lets the right button choose too, so this first release must be told
        // from a choice.
        mouse_up(WsButton::Right);
        click(0, middle(file, 4));
    });
    EXPECT_EQ(ws_track_popup_menu(file, form(), {screen.right - 2, screen.bottom - 2},
                                  TPM_RIGHTBUTTON | TPM_RETURNCMD),
              EXIT);
    // With TPM_RETURNCMD the choice is the return value, and no WM_COMMAND may follow it.
    settle();
    EXPECT_EQ(commands, Codes{});
}

TEST_F(Menus, TheOwnerMayDestroyAnythingInAnyMessage) {
    // A harm runs each time the message under test arrives, so a later call may meet a window,
    // menu or item that is already gone.
    const std::function<void(WsWindow, WsMenu)> harms[] = {
        [](WsWindow window, WsMenu) { ws_destroy_window(window); },
        [](WsWindow, WsMenu menu) { ws_destroy_menu(menu); },
        [](WsWindow, WsMenu menu) { ws_delete_menu_item(menu, ws_by_position(0)); },
        [](WsWindow, WsMenu menu) { ws_delete_menu_item(ws_submenu(menu, 0), ws_by_position(0)); },
        [](WsWindow, WsMenu) {
            ws_end_menu();
        }};
    for (const uint32_t number :
         {WM_INITMENU, WM_INITMENUPOPUP, WM_MENUSELECT, WM_MENUCHAR, WM_MEASUREITEM, WM_DRAWITEM}) {
        for (const auto& harm : harms) {
            const WsWindow window = open_window({200, 40});
            // The owner draws the one item, so that WM_MEASUREITEM and WM_DRAWITEM are sent too.
            const WsMenu menu = menu_of({{0, u"&A", menu_of({{.id = NEW, .type = MF_OWNERDRAW}})}});
            ws_set_window_menu(window, menu);
            script = [&](const WsMessage& message) -> std::optional<intptr_t> {
                if (message.number == number)
                    harm(window, menu);
                return std::nullopt;
            };
            for (const uint32_t key : {VK_F10, WsKey{'A'}, VK_DOWN, VK_RIGHT, VK_RETURN}) {
                door.key(key, true);
                door.key(key, false);
            }
            settle();
            // The script refers to this round's window and menu, so it must go before they do.
            script = nullptr;
            EXPECT_FALSE(ws_menu_is_open() || ws_capture());
            ws_destroy_window(window);
        }
    }
}

TEST_F(Menus, TheOwnerMeasuresDrawsAndDeletesItsItems) {
    constexpr WsColor PLAIN = ws_rgb(1, 2, 3);
    constexpr WsColor SELECTED = ws_rgb(4, 5, 6);
    constexpr uintptr_t DATA = UINTPTR_MAX - 1;
    ws_append_menu_item(view, {.id = 9, .type = MF_OWNERDRAW, .data = DATA});
    uintptr_t deleted = 0;
    script = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_MEASUREITEM)
            ws_record<WsMeasureItem>(message.lparam)->size = {200, 40};
        if (const auto* item = ws_record<WsDrawItem>(message.lparam); message.number == WM_DRAWITEM)
            ws_fill_color(item->dc, item->rect, item->state & ODS_SELECTED ? SELECTED : PLAIN);
        if (message.number == WM_DELETEITEM)
            deleted = ws_record<WsDeleteItem>(message.lparam)->data;
        return std::nullopt;
    };
    through('V', [&] {
        EXPECT_EQ(ws_menu_item_rect(form(), view, 1).height(), 40);
        EXPECT_EQ(color_at(0, middle(view, 1)), PLAIN);
        // The menu opens with Wrap lit, so the owner's item is plain until Down reaches it.
        press(VK_DOWN);
        EXPECT_EQ(color_at(0, middle(view, 1)), SELECTED);
    });
    // Deleting the bar's entry destroys view with its items, and WM_DELETEITEM hands the owner the
    // item's data once more.
    ws_delete_menu_item(bar, ws_by_position(1));
    EXPECT_EQ(deleted, DATA);
}

TEST_F(Menus, ANarrowBarTakesMoreRows) {
    const int32_t height = ws_client_rect(form()).height();
    EXPECT_EQ(height, 300 - WS_MENU_BAR_HEIGHT);
    // At 125 wide the items need a second row. The outer height stays the same, so the client area
    // loses that row.
    ws_move_window(form(), WsRect::at({100, 100}, {125, ws_window_rect(form()).height()}));
    EXPECT_EQ(ws_client_rect(form()).height(), height - WS_MENU_BAR_HEIGHT);
}

TEST_F(Menus, AMirroredBarRunsFromTheRight) {
    for (uint32_t position = 0; WsMenuItem item : ws_menu_items(bar)) {
        item.type = MF_RIGHTORDER | MF_RIGHTJUSTIFY;
        ws_set_menu_item(bar, ws_by_position(position++), item);
    }
    EXPECT_EQ(ws_menu_item_rect(form(), bar, 0).right, ws_client_screen_rect(form()).right);
    const auto left_and_enter = [&] {
        press(VK_LEFT);
        press(VK_RETURN);
    };
    // Left leads from File to the next item and so to Wrap. On a bar that is not mirrored it would
    // wrap round to Help.
    EXPECT_EQ(through('F', left_and_enter), Codes{WRAP});
}

TEST_F(Menus, TheSystemMenuGivesOnlyCommandsThatFit) {
    through(VK_SPACE, [&] {
        save_picture("system_menu", ws_window_rect(form()).inset(-10));
        // The window is not maximized, so R chooses nothing and the menu stays open; X then
        // maximizes it.
        press('R');
        EXPECT_TRUE(is_open(ws_system_menu(form())));
        press('X');
    });
    EXPECT_TRUE(ws_is_maximized(form()));
}

TEST_F(Menus, AcceleratorsGiveCommandsThatAreNotGreyed) {
    const WsAccelerator entries[] = {{FVIRTKEY | FCONTROL, 'N', NEW}, {FVIRTKEY | FCONTROL, 'S', SAVE}};
    const WsAccelerators table = ws_create_accelerators(entries);
    accelerate = [&](const WsMessage& message) {
        return ws_translate_accelerator(form(), table, message);
    };
    // Modifiers must match exactly: N alone and Ctrl+Shift+N fit no entry. Ctrl+S fits one, but
    // SAVE is greyed in the window's menu.
    press('N');
    press('N', CTRL_SHIFT);
    press('S', CTRL);
    press('N', CTRL);
    // The 1 in the high half marks an accelerator; a command from a menu has 0 there.
    EXPECT_EQ(commands, Codes{ws_pack(NEW, 1)});
    EXPECT_TRUE(ws_destroy_accelerators(table));
    EXPECT_FALSE(ws_destroy_accelerators(table));
    accelerate = nullptr;
}

} // namespace
