/*
 * Turns keys, characters, mouse events and menu choices into moves of the selection or requests to
 * change the text. The selection is the pair `anchor_` and `caret_`. User moves go through
 * `select`, which repaints what differs, tells the derived class by `on_selected` and restarts the
 * blinking. Changes go out through `enter` and `erase`, or as messages to the editor's own window,
 * and `put_selection` then sets the positions without repainting. A key press comes before its
 * character, and `backspace_is_done_` carries word from `on_key` to `on_char`.
 */
#include "ws/controls/text/ws_text_editor.h"

#include "shr/text/shr_texts.h"
#include "ws/ws_menu.h"

namespace {

constexpr char16_t BACKSPACE_CHARACTER = 0x08;
constexpr char16_t DELETE_CHARACTER = 0x7F;

// The caret blinks for a while and then stays lit, so that an idle window needs no processor time.
constexpr uint32_t BLINK_MS = 530;
// Must be even: `restart_caret` begins with the caret lit and each tick toggles it, so 20 ticks of
// 530 ms leave it lit after 10.6 s. An odd number would leave it dark.
constexpr uint32_t BLINKS = 20;

} // namespace

// --- Selection and caret -----------------------------------------------------------------------------------

void WsTextEditor::put_selection(size_t anchor, size_t caret) {
    anchor_ = places().snap(anchor);
    caret_ = places().snap(caret);
    column_.reset();
}

// With the anchor unmoved, only the text between the old and the new caret changes its look. Going
// from 2..5 to 2..9 repaints 5..9. Otherwise both the old and the new selection are repainted.
// That has to come before `put_selection`, which overwrites the old positions.
void WsTextEditor::select(size_t anchor, size_t caret) {
    anchor = places().snap(anchor);
    caret = places().snap(caret);
    if (anchor == anchor_) {
        invalidate_text({std::min(caret, caret_), std::max(caret, caret_)});
    } else {
        invalidate_text(selection());
        invalidate_text({std::min(anchor, caret), std::max(anchor, caret)});
    }
    put_selection(anchor, caret);
    on_selected();
    restart_caret();
}

// A selection is taken as it is, whatever the direction or `by_word`. Only without one does the
// range reach from the caret to its neighbour. The result can be empty, so the caller has to
// check.
WsTextRange WsTextEditor::range_to_erase(bool backwards, bool by_word) const {
    WsTextRange range = selection();
    if (range.empty() && backwards)
        range.from = by_word ? places().previous_word(caret_) : places().previous(caret_);
    else if (range.empty())
        range.to = by_word ? places().next_word(caret_) : places().next(caret_);
    return range;
}

void WsTextEditor::place_caret() const {
    // An empty rectangle stands for a field that takes no composed text, such as a read-only or
    // secret one.
    if (focused())
        ws_set_caret_rect(window(), composes() ? to_client(caret_at(caret_)) : WsRect{});
}

// Needed after each change of caret or focus. It starts the count of blinks anew, so the caret is
// lit while the user works, and stops the timer once the focus is gone.
void WsTextEditor::restart_caret() {
    caret_lit_ = focused();
    if (!caret_lit_) {
        ws_timer_kill(window(), CARET_TIMER);
        return;
    }
    blinks_left_ = BLINKS;
    ws_timer_set(window(), CARET_TIMER, BLINK_MS);
    invalidate(to_client(caret_at(caret_)));
    place_caret();
}

void WsTextEditor::on_timer(uint32_t id) {
    if (id != CARET_TIMER)
        return WsScrolledControl::on_timer(id);
    caret_lit_ = !caret_lit_;
    invalidate(to_client(caret_at(caret_)));
    if (--blinks_left_ == 0)
        ws_timer_kill(window(), CARET_TIMER);
}

void WsTextEditor::paint_caret(const WsPainter& painter, WsColor color) const {
    if (caret_lit_ && focused() && selection().empty())
        painter.fill(to_client(caret_at(caret_)), color);
}

// --- Scrolling ---------------------------------------------------------------------------------------------

void WsTextEditor::on_scrolled(WsPoint) {
    // The input method is told a place in the client area, which scrolling changes though `caret_`
    // stays the same.
    place_caret();
}

void WsTextEditor::on_scroll(WsBar bar, uintptr_t wparam) {
    const WsPoint before = scroll_origin();
    WsScrolledControl::on_scroll(bar, wparam);
    report_scrolling(before);
}

bool WsTextEditor::on_wheel(int32_t notches, const WsMouseEvent& event) {
    const WsPoint before = scroll_origin();
    const bool taken = WsScrolledControl::on_wheel(notches, event);
    report_scrolling(before);
    return taken;
}

// --- Keys --------------------------------------------------------------------------------------------------

uint32_t WsTextEditor::wanted_keys() const {
    // With several lines the editor wants Enter and Tab for itself. With one line they stay with
    // the dialog, and DLGC_HASSETSEL lets the dialog select the whole text when the field is
    // reached by Tab.
    return DLGC_WANTARROWS | DLGC_WANTCHARS | (multiline() ? DLGC_WANTALLKEYS : DLGC_HASSETSEL);
}

// The x is taken from the caret on the first vertical move and kept for the next ones. Starting at
// x 80 and crossing a line that ends at 30, the caret comes back to 80 on the next long line.
size_t WsTextEditor::move_to_height(int32_t y) {
    column_ = column_.value_or(caret_at(caret_).left);
    return position_at({*column_, y});
}

// Where a key takes the caret. A page key also scrolls, so that the caret keeps its place in the window.
std::optional<size_t> WsTextEditor::key_target(const WsKeyEvent& event) {
    // A plain arrow key with text selected goes to the edge of the selection, not one place beyond
    // it.
    const bool collapses = !event.shift && !event.control && !selection().empty();
    switch (event.key) {
    case VK_LEFT:
    case VK_RIGHT:
        column_.reset();
        // In right-to-left reading the Left key goes forward in the text and the Right key back.
        if ((event.key == VK_LEFT) != has_ex_style(WS_EX_RTLREADING))
            return collapses       ? selection().from
                   : event.control ? places().previous_word(caret_)
                                   : places().previous(caret_);
        return collapses       ? selection().to
               : event.control ? places().next_word(caret_)
                               : places().next(caret_);
    case VK_HOME: column_.reset(); return event.control ? 0 : places().line_around(caret_).from;
    case VK_END: column_.reset(); return event.control ? places().length() : places().end_of_line(caret_);
    }
    if (!multiline())
        return std::nullopt;
    switch (event.key) {
    // One pixel above the caret's line lies in the line before it, and `bottom` is already the
    // first pixel of the next one.
    case VK_UP: return move_to_height(caret_at(caret_).top - 1);
    case VK_DOWN: return move_to_height(caret_at(caret_).bottom);
    case VK_PRIOR:
    case VK_NEXT: {
        // With 10 rows of 16 pixels in sight, a page is 160 pixels for the window and the caret
        // alike. `caret_at` answers in content coordinates, so the scrolling in between doesn't
        // disturb it.
        const int32_t distance = (event.key == VK_NEXT ? 1 : -1) * rows_in_sight() * extent().unit.height;
        scroll_to(scroll_origin() + WsPoint{0, distance});
        return move_to_height(caret_at(caret_).top + distance);
    }
    default: return std::nullopt;
    }
}

// The message that a key stands for, or 0.
uint32_t WsTextEditor::key_command(const WsKeyEvent& event) const {
    static constexpr struct {
        uint32_t key;
        WsModifiers with;
        uint32_t message;
    } COMMANDS[] = {
        {'X', {.control = true}, WM_CUT},   {VK_DELETE, {.shift = true}, WM_CUT},
        {'C', {.control = true}, WM_COPY},  {VK_INSERT, {.control = true}, WM_COPY},
        {'V', {.control = true}, WM_PASTE}, {VK_INSERT, {.shift = true}, WM_PASTE},
        {'Z', {.control = true}, WM_UNDO},  {VK_BACK, {.alt = true}, WM_UNDO},
    };
    for (const auto& row : COMMANDS) {
        // The modifiers must match exactly. Ctrl+Alt+V, which AltGr can produce, is thus no paste.
        if (row.key == event.key && row.with == WsModifiers{event.shift, event.control, event.alt})
            return row.message;
    }
    return 0;
}

bool WsTextEditor::on_key(const WsKeyEvent& event) {
    backspace_is_done_ = event.key == VK_BACK && !event.control;
    // Comes before the test of Alt, because Alt+Backspace is in the table. Other keys with Alt are
    // left to the system.
    if (const uint32_t message = key_command(event)) {
        send(message);
        return true;
    }
    if (event.alt)
        return false;
    if (event.key == 'A' && event.control) {
        select(0, places().length());
        return true;
    }
    if (event.key == VK_BACK || event.key == VK_DELETE) {
        // The key counts as handled even when the text is read-only.
        if (!read_only())
            erase(event.key == VK_BACK, event.control);
        return true;
    }

    const WsPoint before = scroll_origin();
    const std::optional<size_t> target = key_target(event);
    if (!target)
        return false;
    // `select` clears `column_` by way of `put_selection`, so it is saved here and put back. After
    // a sideways key it is empty already, and stays so.
    const std::optional<int32_t> column = column_;
    select(event.shift ? anchor_ : *target, *target);
    column_ = column;
    reveal_caret();
    report_scrolling(before);
    return true;
}

bool WsTextEditor::on_char(char16_t unit) {
    // A high surrogate waits here for its other half, so that the pair is entered in one piece:
    // U+1F600 comes as D83D, then DE00. Any other character drops the waiting half, and a low
    // surrogate without one is ignored.
    const char16_t first_half = std::exchange(first_half_, ws_is_high_surrogate(unit) ? unit : 0);
    const bool backspace_is_done = std::exchange(backspace_is_done_, false);
    if (read_only() || first_half_)
        return true;
    if (ws_is_low_surrogate(unit)) {
        if (first_half)
            enter(std::u16string{first_half, unit}, Source::Typing);
    } else if (multiline() && (unit == u'\r' || unit == u'\n')) {
        enter(u"\r\n", Source::Typing);
    } else if ((unit >= u' ' && unit != DELETE_CHARACTER) || (multiline() && unit == u'\t')) {
        enter({&unit, 1}, Source::Typing);
    } else if (unit == BACKSPACE_CHARACTER && !backspace_is_done && !ws_key_is_down(VK_CONTROL)) {
        erase(true, false); // A script's keyboard on the screen has sent it. Control is down for Ctrl+H.
    }
    return true;
}

// --- The mouse ---------------------------------------------------------------------------------------------

void WsTextEditor::on_mouse_down(const WsMouseEvent& event) {
    ws_set_focus(window());
    // Another button takes the focus but leaves the selection alone, so that the pop-up menu can
    // act on it. The focus is asked for again since setting it need not succeed.
    if (event.button != WsButton::Left || !focused())
        return;
    const size_t position = position_at(to_content(event.point));
    drag_word_ = event.double_click ? places().word_at(position) : WsTextRange{};
    if (drag_word_.empty())
        select(event.shift ? anchor_ : position, position);
    else
        select(drag_word_.from, drag_word_.to);
    begin_drag(event.point);
}

// After a double click the first word stays selected whichever way the pointer goes, because the
// anchor changes to its far end. With the word at 6..11, a pointer in the word 0..5 selects from
// 11 to 0, and one in 12..17 selects from 6 to 17.
void WsTextEditor::on_drag(WsPoint point) {
    const size_t position = position_at(to_content(point));
    if (drag_word_.empty())
        select(anchor_, position);
    else if (position < drag_word_.from)
        select(drag_word_.to, places().word_at(position).from);
    else
        select(drag_word_.from, position > drag_word_.to ? places().word_at(position).to : drag_word_.to);
    reveal_caret();
}

// `where` is a point of the screen, or -1 when a key has asked for the menu.
void WsTextEditor::show_menu(intptr_t where) {
    const bool selected = !selection().empty();
    const bool may_copy = selected && !is_secret();
    const struct {
        uint32_t message; // 0 for a separator
        ShrText text;
        bool possible;
    } items[] = {
        {WM_UNDO, ShrText::Undo, can_undo() && !read_only()},
        {},
        {WM_CUT, ShrText::Cut, may_copy && !read_only()},
        {WM_COPY, ShrText::Copy, may_copy},
        {WM_PASTE, ShrText::Paste, !read_only()},
        {WM_CLEAR, ShrText::Delete, selected && !read_only()},
        {},
        {EM_SETSEL, ShrText::SelectAll, places().length() > 0},
    };
    const WsMenu menu = ws_create_menu();
    for (const auto& item : items) {
        // The message number serves as the item's id, so the choice can be sent on without a
        // table.
        ws_append_menu_item(menu, item.message ? WsMenuItem{.id = item.message,
                                                            .text = shr_text(item.text),
                                                            .state = item.possible ? 0 : MF_GRAYED}
                                               : WsMenuItem{.type = MF_SEPARATOR});
    }
    const WsRect caret = to_client(caret_at(caret_)).moved(ws_client_screen_rect(window()).origin());
    const WsPoint at =
        static_cast<int32_t>(where) == -1 ? WsPoint{caret.left, caret.bottom} : ws_unpack_point(where);
    const std::optional<uint32_t> chosen =
        ws_track_popup_menu(menu, window(), at, TPM_RIGHTBUTTON | TPM_RETURNCMD);
    ws_destroy_menu(menu);
    // Select All goes out as EM_SETSEL with 0 and -1, which means the whole text. The other
    // messages need no parameters.
    if (chosen)
        send(*chosen, 0, *chosen == EM_SETSEL ? -1 : 0);
}
