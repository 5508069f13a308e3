/*
 * Turns keys, characters and the mouse into caret moves, selections and edits. on_key first looks
 * for a command, then handles select-all and erasing, and last asks key_target for a new caret
 * position; typed text comes separately through on_char. Calls of select name the anchor first,
 * then the caret. anchor_, caret_ and column_ carry the state from one key to the next, and
 * drag_word_ from a press of the button to the drags after it.
 */
#include "ws/controls/text/ws_text_field.h"

#include "ws/ws_menu.h"

namespace {

// Ctrl+Backspace also arrives as this character. on_key has erased the word by then, so on_char
// must drop it.
constexpr char16_t DELETE_CHARACTER = 0x7F;

} // namespace

// --- Keys --------------------------------------------------------------------------------------------------

uint32_t WsTextField::wanted_keys() const {
    // In a dialog a multi-line field keeps Enter and Tab for itself, while a single-line one
    // leaves them to the dialog.
    return DLGC_WANTARROWS | DLGC_WANTCHARS | (multiline() ? DLGC_WANTALLKEYS : DLGC_HASSETSEL);
}

size_t WsTextField::move_by_lines(int32_t lines) {
    const WsRect from = caret_at(caret_);
    column_ = column_.value_or(from.left);
    return position_at({*column_, from.top + lines * metrics_.height});
}

// Where a key takes the caret. A page key also scrolls, so that the caret keeps its place in the window.
std::optional<size_t> WsTextField::key_target(const WsKeyEvent& event) {
    // Without Shift or Ctrl, an arrow key only drops the selection and puts the caret at one end
    // of it, without a step further.
    const bool collapses = !event.shift && !event.control && !selection().empty();
    const auto line = [&] {
        return document_.line(document_.line_of(caret_)).range;
    };
    switch (event.key) {
    case VK_LEFT:
    case VK_RIGHT:
        column_.reset();
        // Left goes back in the text, but forward where reading runs from right to left; Right
        // takes the opposite way.
        if ((event.key == VK_LEFT) != has_ex_style(WS_EX_RTLREADING))
            return collapses       ? selection().from
                   : event.control ? document_.previous_word(caret_)
                                   : document_.previous(caret_);
        return collapses       ? selection().to
               : event.control ? document_.next_word(caret_)
                               : document_.next(caret_);
    case VK_HOME: column_.reset(); return event.control ? 0 : line().from;
    case VK_END: {
        column_.reset();
        const size_t end = event.control ? document_.length() : line().to;
        // The very end of a wrapped line is the start of the next.
        return event.control || document_.line_of(end) == document_.line_of(caret_) ? end
                                                                                    : document_.previous(end);
    }
    }
    if (!multiline())
        return std::nullopt;
    switch (event.key) {
    case VK_UP: return move_by_lines(-1);
    case VK_DOWN: return move_by_lines(1);
    case VK_PRIOR:
    case VK_NEXT: {
        const int32_t lines = event.key == VK_NEXT ? rows_in_sight() : -rows_in_sight();
        scroll_to(scroll_origin() + WsPoint{0, lines * metrics_.height});
        return move_by_lines(lines);
    }
    default: return std::nullopt;
    }
}

// The message that a key stands for, or 0.
uint32_t WsTextField::key_command(const WsKeyEvent& event) const {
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
        // All three modifiers must match, so Ctrl+Shift+Z finds no row.
        if (row.key == event.key && row.with == WsModifiers{event.shift, event.control, event.alt})
            return row.message;
    }
    return 0;
}

bool WsTextField::on_key(const WsKeyEvent& event) {
    // Commands come before the test for Alt, or Alt+Backspace would never undo.
    if (const uint32_t message = key_command(event)) {
        send(message);
        return true;
    }
    if (event.alt)
        return false;
    if (event.key == 'A' && event.control) {
        select(0, document_.length());
        return true;
    }
    if (event.key == VK_BACK || event.key == VK_DELETE) {
        if (!read_only())
            erase(event.key == VK_BACK, event.control);
        return true;
    }

    const WsPoint before = scroll_origin();
    const std::optional<size_t> target = key_target(event);
    if (!target)
        return false;
    // key_target has just set or cleared the column. It is kept across select, so that a run of Up
    // and Down holds to the x where it began.
    const std::optional<int32_t> column = column_;
    select(event.shift ? anchor_ : *target, *target);
    column_ = column;
    reveal_caret();
    report_scrolling(before);
    return true;
}

bool WsTextField::on_char(char16_t unit) {
    // Each unit replaces the stored half, so a high surrogate is joined only with the unit right
    // after it. Both halves are entered as one edit; a half without its partner is dropped.
    const char16_t first_half = std::exchange(first_half_, ws_is_high_surrogate(unit) ? unit : 0);
    if (read_only() || first_half_)
        return true;
    if (ws_is_low_surrogate(unit)) {
        if (first_half)
            enter(std::u16string{first_half, unit}, Source::Typing);
    } else if (multiline() && (unit == u'\r' || unit == u'\n')) {
        enter(u"\r\n", Source::Typing);
    } else if ((unit >= u' ' && unit != DELETE_CHARACTER) || (multiline() && unit == u'\t')) {
        enter({&unit, 1}, Source::Typing);
    }
    return true;
}

// --- The mouse ---------------------------------------------------------------------------------------------

void WsTextField::on_mouse_down(const WsMouseEvent& event) {
    ws_set_focus(window());
    // The focus may have gone elsewhere while it was being set.
    if (event.button != WsButton::Left || !focused())
        return;
    const size_t position = position_at(to_content(event.point));
    drag_word_ = event.double_click ? document_.word_at(position) : WsTextRange{};
    if (drag_word_.empty())
        select(event.shift ? anchor_ : position, position);
    else
        select(drag_word_.from, drag_word_.to);
    begin_drag(event.point);
}

void WsTextField::on_drag(WsPoint point) {
    const size_t position = position_at(to_content(point));
    // After a double click the drag grows by words and keeps the first one selected, with the
    // anchor at its far end. In "one two three" with 4 to 7 chosen, a drag to 9 selects 4 to 13,
    // and one to 1 selects from 7 back to 0.
    if (drag_word_.empty())
        select(anchor_, position);
    else if (position < drag_word_.from)
        select(drag_word_.to, document_.word_at(position).from);
    else
        select(drag_word_.from, position > drag_word_.to ? document_.word_at(position).to : drag_word_.to);
    reveal_caret();
}

// `where` is a point of the screen, or -1 when a key has asked for the menu.
void WsTextField::show_menu(intptr_t where) {
    const bool selected = !selection().empty();
    const bool may_copy = selected && !has_style(ES_PASSWORD);
    const struct {
        uint32_t message; // 0 for a separator
        const char16_t* text;
        bool possible;
    } items[] = {
        {WM_UNDO, u"&Undo", undo_ && !read_only()},
        {},
        {WM_CUT, u"Cu&t", may_copy && !read_only()},
        {WM_COPY, u"&Copy", may_copy},
        {WM_PASTE, u"&Paste", !read_only()},
        {WM_CLEAR, u"&Delete", selected && !read_only()},
        {},
        {EM_SETSEL, u"Select &All", document_.length() > 0},
    };
    const WsMenu menu = ws_create_menu();
    for (const auto& item : items) {
        // The message itself serves as the item's id, so the choice can be sent on as it is.
        ws_append_menu_item(menu, item.message ? WsMenuItem{.id = item.message,
                                                            .text = item.text,
                                                            .state = item.possible ? 0 : MF_GRAYED}
                                               : WsMenuItem{.type = MF_SEPARATOR});
    }
    const WsRect caret = to_client(caret_at(caret_)).moved(ws_client_screen_rect(window()).origin());
    const WsPoint at =
        static_cast<int32_t>(where) == -1 ? WsPoint{caret.left, caret.bottom} : ws_unpack_point(where);
    const std::optional<uint32_t> chosen =
        ws_track_popup_menu(menu, window(), at, TPM_RIGHTBUTTON | TPM_RETURNCMD);
    ws_destroy_menu(menu);
    // EM_SETSEL from 0 to -1 selects the whole text.
    if (chosen)
        send(*chosen, 0, *chosen == EM_SETSEL ? -1 : 0);
}
