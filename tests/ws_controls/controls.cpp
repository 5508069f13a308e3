// Buttons, tips and message boxes, and what holds for all the standard controls.
#include "support/time_zone.h"
#include "support/window_test.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/dates/ws_calendar.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/dialogs/ws_dialog_door.h"

namespace {

using Controls = WindowTest;

// Drives buttons, lists, the calendar, tips and message boxes as a user would, and checks the
// notifications, colors and pixels that result. The first tests each look at one control on the
// common form. The last ones run a table of classes and styles through the same steps, to check
// what must hold for all of them. Calls such as log() and notifications() hand over what has
// gathered since the last one, so tests also call them just to start afresh. The test's own clock
// makes delays exact.
constexpr WsRect FIRST = {10, 10, 110, 36};
constexpr WsRect SECOND = {10, 50, 110, 76};

TEST_F(Controls, AnAutomaticBoxChecksItselfBeforeItReports) {
    const WsWindow box = add(WS_BUTTON_CLASS, FIRST, BS_AUTO3STATE);
    names = {{box, "box"}, {form(), "form"}};
    log_messages({BM_SETCHECK, WM_COMMAND});
    click(box);
    // The box sets its check, 241, before the form hears of it through 273, so a script that reads
    // the state then finds the new one.
    EXPECT_EQ(log(), "box:241 form:273");
    press(VK_SPACE);
    // The click has led from unchecked to checked, and the space bar leads on to the third state.
    EXPECT_EQ(ws_send(box, BM_GETCHECK), BST_INDETERMINATE);
    log();
    // The button is pressed inside but let go at 200, past the box's width of 100, which takes the
    // click back.
    drag(box, {5, 5}, {200, 5});
    EXPECT_EQ(log(), "");
}

TEST_F(Controls, SpaceClicksWithoutTheFocus) {
    const WsWindow edit = add(WS_EDIT_CLASS, FIRST);
    const WsWindow button = add(WS_BUTTON_CLASS, SECOND, BS_DEFPUSHBUTTON);
    ws_set_focus(edit);
    // Drops what the change of focus has reported, so that only the click is counted below.
    notifications();
    ws_send(button, WM_KEYDOWN, VK_SPACE);
    // The key going down only pushes the button. The click is reported when it comes up, and the
    // character in between adds none.
    EXPECT_EQ(ws_send(button, BM_GETSTATE), BST_PUSHED);
    ws_post(button, WM_CHAR, u' ');
    ws_post(button, WM_KEYUP, VK_SPACE);
    settle();
    EXPECT_EQ(notifications(), Codes{BN_CLICKED});
    EXPECT_EQ(ws_focus(), edit);
}

TEST_F(Controls, ARadioButtonInAGroupReportsOneClick) {
    // The group box covers the same area as both buttons, yet a click has to reach the button in
    // it.
    add(WS_BUTTON_CLASS, {0, 0, 200, 100}, BS_GROUPBOX);
    const WsWindow first = add(WS_BUTTON_CLASS, FIRST, BS_RADIOBUTTON);
    const WsWindow second = add(WS_BUTTON_CLASS, SECOND, BS_RADIOBUTTON);
    click(first);
    EXPECT_EQ(notifications(), Codes{BN_CLICKED});
    // This style isn't automatic: the button reports the click and leaves the check to its owner.
    EXPECT_EQ(ws_send(first, BM_GETCHECK), BST_UNCHECKED);
    ws_set_focus(second);
    // Receiving the focus counts as a click for a radio button, even without the mouse.
    EXPECT_EQ(notifications(), Codes{BN_CLICKED});
}

// Not by when a busy program comes to handle them.
TEST_F(Controls, LettersMakeAWordByWhenTheyWereTyped) {
    constexpr uint32_t LONG_MS = 2000;
    const WsWindow list = add(WS_LIST_BOX_CLASS, FIRST);
    for (const char16_t* item : {u"Elm", u"Fern", u"Flieder", u"Iron"})
        ws_send(list, LB_ADDSTRING, 0, ws_address(item));
    ws_set_focus(list);
    // Lets two seconds pass whenever a character is about to be handled, though all three were
    // typed at once.
    accelerate = [&](const WsMessage& message) {
        if (message.number == WM_CHAR)
            door.advance_clock(LONG_MS);
        return false;
    };
    type(u"fli");
    // Judged by when they are handled, each letter would begin a new word, and the final "i" would
    // select Iron, 3. Together they find Flieder, 2.
    EXPECT_EQ(ws_send(list, LB_GETCURSEL), 2);
    accelerate = nullptr;
    // Now the pause lies between the keys themselves, so the next "i" does begin a new word.
    wait(LONG_MS);
    type(u"i");
    EXPECT_EQ(ws_send(list, LB_GETCURSEL), 3);
}

// Two places that are a day apart stand for the two sides of midnight.
TEST_F(Controls, AnUntouchedCalendarGoesWithTheDays) {
    constexpr uint32_t LONGEST_DELAY_MS = 60'000;
    // In this notation the sign counts westward: the first zone is twelve hours behind universal
    // time and the second twelve ahead. The date therefore differs by one day at whatever hour the
    // test runs.
    const TimeZone yesterday("WEST12");
    add(WS_CALENDAR_CLASS, {10, 10, 310, 260});
    const WsSurface before = door.screen();
    const TimeZone today("EAST-12");
    wait(LONGEST_DELAY_MS);
    const WsSurface after = door.screen();
    EXPECT_FALSE(std::ranges::equal(before.pixels(), after.pixels()));
    // Painting everything anew must change nothing, or the calendar had left a part of the old day
    // standing.
    ws_redraw_window(form(), RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
    settle();
    EXPECT_TRUE(std::ranges::equal(after.pixels(), door.screen().pixels()));
}

// It has no background of its own, so its parent's shows.
TEST_F(Controls, AGroupBoxLeavesNothingBehindWhenItChanges) {
    // The form would otherwise leave out the area of its children when it paints, and nothing
    // could renew the background under the box.
    ws_set_style(form(), ws_style(form()) & ~WS_CLIPCHILDREN);
    const WsWindow box = add(WS_BUTTON_CLASS, {10, 10, 200, 100}, BS_GROUPBOX, u"A long title");
    // The changes build on one another. The last two move the box and then let it grow, so that
    // its old place has to be cleared too.
    const std::function<void()> changes[] = {
        [=] { ws_send(box, WM_SETFONT, ws_bold_font()); },
        [=] { ws_set_style(box, ws_style(box) | BS_RIGHT); },
        [=] { ws_set_window_text(box, u"Short"); },
        [=] { ws_enable_window(box, false); },
        [=] { ws_move_window(box, {20, 20, 210, 110}); },
        [=] { ws_move_window(box, {20, 20, 260, 180}); },
    };
    for (const auto& change : changes) {
        change();
        settle();
        const WsSurface shown = door.screen();
        // The reference is a complete repaint. A remnant of the old frame or title would vanish in
        // it and make the pictures differ.
        ws_redraw_window(form(), RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
        settle();
        EXPECT_TRUE(std::ranges::equal(shown.pixels(), door.screen().pixels())) << &change - changes;
    }
}

TEST_F(Controls, AFieldHasOneColorUpToItsHairline) {
    std::vector<WsWindow> fields;
    for (const char16_t* name :
         {WS_EDIT_CLASS, WS_LIST_BOX_CLASS, WS_EDIT_MASK_CLASS, WS_LIST_VIEW_CLASS, WS_TREE_VIEW_CLASS})
        fields.push_back(
            add(name, SECOND.moved({0, 40 * static_cast<int32_t>(fields.size())}), 0, {}, WS_EX_CLIENTEDGE));
    for (const WsColor color : {ws_rgb(255, 230, 0), ws_rgb(0, 90, 60)}) {
        const WsOwned brush(ws_create_solid_brush(color));
        // Edit fields and list boxes ask their parent for a brush, while the two views are told
        // their color by the messages below.
        handler = [&](const WsMessage& message) {
            return message.number == WM_CTLCOLOREDIT || message.number == WM_CTLCOLORLISTBOX
                       ? std::optional<intptr_t>(brush.get())
                       : std::nullopt;
        };
        for (const WsWindow field : fields) {
            ws_send(field, LVM_SETBKCOLOR, 0, color);
            ws_send(field, TVM_SETBKCOLOR, 0, color);
            ws_invalidate(field);
            // Column -1 lies just outside the client area, in the edge. It must have the field's
            // color, and only the column beyond it the hairline's.
            EXPECT_EQ(color_at(field, {-1, 5}), color) << field;
            EXPECT_EQ(color_at(field, {-2, 5}), ws_color(COLOR_LINE)) << field;
        }
        // The handler hands out a brush that is freed at the end of this round, so it has to go
        // first.
        handler = nullptr;
    }
}

TEST_F(Controls, ATipComesAndGoes) {
    const WsWindow button = add(WS_BUTTON_CLASS, FIRST);
    const WsWindow tip = ws_create_window(
        {.class_name = WS_TOOLTIP_CLASS, .style = WS_POPUP | TTS_ALWAYSTIP, .parent = form()});
    WsToolInfo tool = {TTF_IDISHWND | TTF_SUBCLASS, form(), button, {}, WS_ASK_FOR_TIP};
    // The tool brings no text of its own, so the tip asks the form for it by TTN_NEEDTEXT, which
    // the handler answers.
    ws_send(tip, TTM_ADDTOOL, 0, ws_address(&tool));
    handler = [](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_NOTIFY && ws_record<WsNotify>(message.lparam)->code == TTN_NEEDTEXT)
            ws_record<WsTipText>(message.lparam)->text = u"Help";
        return std::nullopt;
    };
    move_to(button, {5, 5});
    wait(400);
    // The delay lies between these two checks: nothing shows after 400 ms, but the tip is there
    // after 600.
    EXPECT_FALSE(ws_is_visible(tip));
    wait(200);
    EXPECT_TRUE(ws_is_visible(tip));
    // Showing a tip must not take the activation away from the form.
    EXPECT_EQ(ws_active_window(), form());
    move_to(form(), {300, 200});
    wait(200);
    EXPECT_FALSE(ws_is_visible(tip));
    // The text is asked for before the tip shows, and once only.
    EXPECT_EQ(notifications(), (Codes{TTN_NEEDTEXT, TTN_SHOW, TTN_POP}));

    move_to(button, {5, 5});
    wait(600);
    EXPECT_TRUE(ws_is_visible(tip));
    const int32_t width = ws_window_rect(tip).width();
    tool.text = u"Help that has grown longer";
    ws_send(tip, TTM_UPDATETIPTEXT, 0, ws_address(&tool));
    EXPECT_TRUE(ws_is_visible(tip));
    // The tip is on screen when its text changes, so it must also measure itself again.
    EXPECT_GT(ws_window_rect(tip).width(), width);
    tool.text = u"";
    ws_send(tip, TTM_UPDATETIPTEXT, 0, ws_address(&tool));
    EXPECT_FALSE(ws_is_visible(tip));
    EXPECT_TRUE(ws_send(tip, TTM_DELTOOL, 0, ws_address(&tool)));
    EXPECT_FALSE(ws_send(tip, TTM_GETTOOLINFO, 0, ws_address(&tool)));
}

TEST_F(Controls, AMessageBoxIsAnsweredByKeys) {
    // Escape means Cancel where there is such a button, and OK where that is the only one. With
    // Yes and No it does nothing, so the row goes on with the letter. In the last row the focus
    // starts on Abort, Tab leads to Retry, the arrow to Ignore, and Space presses it.
    const struct {
        uint32_t style;
        std::vector<uint32_t> keys;
        WsAnswer answer;
    } cases[] = {
        {MB_YESNOCANCEL | MB_DEFBUTTON2, {VK_RETURN}, IDNO},
        {MB_YESNOCANCEL, {VK_ESCAPE}, IDCANCEL},
        {MB_OK, {VK_ESCAPE}, IDOK},
        {MB_YESNO, {VK_ESCAPE, 'N'}, IDNO},
        {MB_ABORTRETRYIGNORE, {VK_TAB, VK_RIGHT, VK_SPACE}, IDIGNORE},
    };
    const WsWindow edit = add(WS_EDIT_CLASS, FIRST);
    ws_set_focus(edit);
    for (const auto& row : cases) {
        for (const uint32_t key : row.keys) {
            // The box returns only when it is answered, so the keys have to be arranged before it
            // opens.
            meanwhile([=, this] {
                EXPECT_FALSE(ws_is_enabled(form()));
                press(key);
            });
        }
        EXPECT_EQ(ws_message_box(form(), u"Text", u"Caption", row.style), row.answer);
        EXPECT_TRUE(ws_is_enabled(form()));
        // Closing the box gives the focus back to the field that had it, not just to the form.
        EXPECT_EQ(ws_focus(), edit);
    }

    // The user has gone.
    EXPECT_EQ(ws_message_box(form(), u"Text", u"Caption", MB_YESNO), IDNO);
    // With nobody to answer, the box takes the choice that commits to least: Cancel if it has
    // that, otherwise No, or OK when there is nothing else.
    EXPECT_EQ(ws_message_box(form(), u"Text", u"Caption", MB_RETRYCANCEL), IDCANCEL);
    EXPECT_EQ(ws_message_box(form(), u"Text", u"Caption", MB_OK), IDOK);

    WsDialogDoor dialogs;
    // This answer is given in place of a box, and the request is kept, so its text can be checked.
    dialogs.answer_next({IDRETRY});
    EXPECT_EQ(ws_message_box(0, u"Again?", u"Caption", MB_RETRYCANCEL), IDRETRY);
    EXPECT_EQ(dialogs.requests().at(0).text, u"Again?");
}

// A timer's script may show a window over the box.
TEST_F(Controls, AWindowShownMeanwhileLeavesTheMessageBoxWithinReach) {
    const WsWindow other = open_window({1000, 800}, WS_OVERLAPPEDWINDOW, {0, 0});
    // It is hidden when the box opens, so the box has to deal with it at the moment when it is
    // shown.
    ws_show_window(other, SW_HIDE);
    meanwhile([=, this] {
        const WsWindow box = ws_active_window();
        ws_show_window(other, SW_SHOW);
        EXPECT_FALSE(ws_is_enabled(other));
        EXPECT_EQ(ws_active_window(), box);
        EXPECT_EQ(ws_children(0).front(), box);
        // A mere change of rank may still cover the box. The click on the disabled window then
        // brings the box back to the front.
        ws_set_window_pos(other, WS_TO_TOP, {}, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        EXPECT_EQ(ws_children(0).front(), other);
        click(other);
        EXPECT_EQ(ws_children(0).front(), box);
        press(VK_RETURN);
    });
    EXPECT_EQ(ws_message_box(form(), u"Text", u"Caption", MB_YESNOCANCEL | MB_TASKMODAL), IDYES);
    // The window was disabled while the box was open, so it has to be released with the others.
    EXPECT_TRUE(ws_is_enabled(other));
}

// --- All classes -------------------------------------------------------------------------------------------

constexpr struct Kind {
    const char16_t* name;
    uint32_t style;
} KINDS[] = {
    {WS_BUTTON_CLASS, BS_PUSHBUTTON},
    {WS_BUTTON_CLASS, BS_AUTOCHECKBOX},
    {WS_BUTTON_CLASS, BS_RADIOBUTTON},
    {WS_BUTTON_CLASS, BS_OWNERDRAW},
    {u"static", 0},
    {WS_EDIT_CLASS, WS_BORDER},
    {WS_EDIT_CLASS, ES_MULTILINE | WS_VSCROLL},
    {WS_EDIT_MASK_CLASS, 0},
    {WS_LIST_BOX_CLASS, LBS_NOTIFY | WS_BORDER},
    {WS_LIST_BOX_CLASS, LBS_NOTIFY | LBS_OWNERDRAWFIXED | LBS_SORT},
    {WS_COMBO_BOX_CLASS, CBS_SIMPLE},
    {WS_COMBO_BOX_CLASS, CBS_DROPDOWN},
    {WS_COMBO_BOX_CLASS, CBS_DROPDOWNLIST | CBS_OWNERDRAWFIXED | CBS_HASSTRINGS},
};

WsWindow make(WindowTest& test, const Kind& kind) {
    // The edit mask needs this to know its format. The other classes are handed the same record.
    WsEditMaskCreation mask = {.mask = u"##0", .kind = WS_MASK_NUMBER, .flags = WS_MASK_SPIN};
    const WsWindow control = test.add(kind.name, {10, 10, 110, 70}, kind.style, u"1 漢", 0, &mask);
    // List boxes take the first two messages and combo boxes the last two. A second item gives a
    // sorting box something to compare.
    for (const uint32_t add :
         std::initializer_list<uint32_t>{LB_ADDSTRING, LB_ADDSTRING, CB_ADDSTRING, CB_ADDSTRING})
        ws_send(control, add, 0, ws_address(u"item"));
    return control;
}

TEST_F(Controls, EachPrintsWhatItShows) {
    for (const Kind& kind : KINDS) {
        const WsWindow control = make(*this, kind);
        const WsSurface on_screen = shown(control);
        // Printing must give the whole picture even when the control has been told not to redraw
        // itself.
        ws_send(control, WM_SETREDRAW, false);
        EXPECT_TRUE(printed(control) == on_screen) << &kind - KINDS;
        ws_destroy_window(control);
    }
}

TEST_F(Controls, EachMayBeDestroyedInAnyNotification) {
    for (const Kind& kind : KINDS) {
        // Destroying the control can make the fatal notification the last one, so a count equal to
        // it must not end the loop. If run 3 counts 3, run 4 follows. If that counts 3 again, its
        // fatal one never came, and the loop ends.
        for (int fatal = 1, count = 1; count >= fatal - 1; fatal++) {
            // The handler refers to the previous round's control, and the new one notifies already
            // while it is being made.
            handler = nullptr;
            const WsWindow control = make(*this, kind);
            count = 0;
            handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
                const bool notifies = message.number == WM_COMMAND || message.number == WM_DRAWITEM ||
                                      message.number == WM_DELETEITEM || message.number == WM_COMPAREITEM;
                if (notifies && ++count == fatal)
                    ws_destroy_window(control);
                return std::nullopt;
            };
            // The clicks are given in the form's coordinates, since the control under them may be
            // gone after the first.
            click(form(), {100, 15});
            click(form(), {30, 40});
            for (const uint32_t key : {VK_DOWN, VK_SPACE, VK_F4, VK_RETURN, VK_BACK})
                press(key);
            ws_send(control, LB_ADDSTRING, 0, ws_address(u"more"));
            ws_set_focus(form());
            ws_destroy_window(control);
            // A control that ends during a click must let go of the mouse. No dropped list or
            // spare window may remain either, so the form is the thread's only one.
            ASSERT_EQ(ws_capture(), 0u);
            ASSERT_EQ(ws_thread_windows(os_thread_id()).size(), 1u);
        }
    }
    handler = nullptr;
}

} // namespace
