/*
 * Keeps a plain text with one step of undo and answers the messages of an edit control. User input
 * comes through `enter` or `erase`, which decide how much may change and pass it to `replace`.
 * That alone updates document, undo, selection and painting, and reports to the parent last.
 * `set_text` and `restate` exchange the whole text instead and forget the undo. A parent may
 * destroy the window while it is being told, so the result of `replace` and `report_change` must
 * be looked at before members are used again.
 */
#include "ws/controls/text/ws_text_field.h"

#include "shr/text/shr_text.h"
#include "ws/ws_clipboard.h"

#include <ranges>

namespace {

// Windows sends double clicks only to classes with CS_DBLCLKS, and selecting by whole words begins
// with one.
const WsBuiltinClass text_field_registration(WS_EDIT_CLASS, ws_control_proc<WsTextField>, CS_DBLCLKS);

// Takes one off `length` when the cut would fall inside a surrogate pair or between \r and \n.
// Cutting "a\r\nb" at 2 gives 1. Cuts at 0 or at the end stay as they are.
size_t without_half_pair(std::u16string_view text, size_t length) {
    const bool splits = length > 0 && length < text.size() &&
                        (ws_is_low_surrogate(text[length]) || text.substr(length - 1, 2) == u"\r\n");
    return length - splits;
}

} // namespace

// --- Changing the text -------------------------------------------------------------------------------------

bool WsTextField::on_create(const WsCreation& creation) {
    bars_ = multiline() ? creation.style & (WS_HSCROLL | WS_VSCROLL) : 0;
    reshape();
    set_text(creation.title);
    return true;
}

// Works unit by unit, so the length stays the same and positions in the result fit the given text.
// Upper case wins if both styles are set.
std::u16string WsTextField::in_case(std::u16string_view text) const {
    std::u16string result(text);
    if (has_style(ES_UPPERCASE | ES_LOWERCASE))
        std::ranges::transform(result, result.begin(),
                               has_style(ES_UPPERCASE) ? shr_upper_unit : shr_lower_unit);
    return result;
}

void WsTextField::restate(std::u16string_view text) {
    // Asked before the text is replaced, as it compares with the old length. A selection of
    // everything then covers the new text too, while other positions are only snapped to it.
    const bool all_selected = !selection().empty() && selection().length() == document_.length();
    document_.replace({0, document_.length()}, text);
    taken_.reset();
    put_selection(all_selected ? 0 : anchor(), all_selected ? document_.length() : caret());
    // The undo holds positions in the old text, which mean nothing in the new one.
    undo_.reset();
    invalidate();
    update_scrolling();
    restart_caret();
}

void WsTextField::set_text(std::u16string_view text) {
    // Clears the selection first, or `restate` would find the old text wholly selected and select
    // the new one as well.
    put_selection(0, 0);
    modified_ = false;
    restate(in_case(text));
    scroll_to_beginning();
}

// Typing goes on when it starts where the last insertion ended: "a" at 5 and "b" at 6 become 5..7.
// Erasing goes on only while nothing is inserted. After Backspace took the "o" of "hello" at 4..5,
// the next takes 3..4, which touches from the left, so `removed` becomes "lo" and the place moves
// to 3. Delete adds at the end instead.
bool WsTextField::Undo::join(WsTextRange range, std::u16string_view gone, size_t added) {
    if (!open)
        return false;
    if (range.empty() && range.from == inserted.to) {
        inserted.to += added;
        return true;
    }
    const bool backwards = range.to == inserted.from;
    if (added > 0 || !inserted.empty() || !(backwards || range.from == inserted.from))
        return false;
    removed.insert(backwards ? 0 : removed.size(), gone);
    inserted = {range.from, range.from};
    return true;
}

bool WsTextField::replace(WsTextRange range, std::u16string_view text, size_t caret, Source source) {
    // Must be read before the document changes, for undo needs it.
    const std::u16string gone = document_.text(range);
    const bool typed = source == Source::Typing;
    if (source == Source::Program)
        undo_.reset();
    else if (!typed || !undo_ || !undo_->join(range, gone, text.size()))
        undo_ = Undo{{range.from, range.from + text.size()}, gone, typed};

    const WsSize before = extent().content;
    invalidate_text(selection());
    const WsTextRange changed = document_.replace(range, text);
    // A change before the mark spoils what `take_added_text` has handed out. Adding at the mark or
    // after it doesn't.
    if (range.from < taken_.value_or(0))
        taken_.reset();
    put_selection(caret, caret);
    modified_ = true;
    // With the content's size unchanged, the document's own range of changes is enough to repaint.
    // Otherwise lines or bars may have moved, and everything is painted anew.
    if (extent().content == before) {
        invalidate_text(changed);
    } else {
        invalidate();
        update_scrolling();
    }
    reveal_caret();
    restart_caret();
    return report_change();
}

// The first call only sets the mark and returns nothing. If the length was 10 then and is 14 now,
// the next returns 10..14. Nothing again means that earlier text has changed and the caller must
// read it all.
std::optional<std::u16string> WsTextField::take_added_text() {
    const std::optional<size_t> before = std::exchange(taken_, document_.length());
    return before ? std::optional(document_.text({*before, *taken_})) : std::nullopt;
}

std::optional<std::u16string> ws_take_added_text(WsWindow field) {
    const auto found = WsControl::of<WsTextField>(field);
    return found ? found->take_added_text() : std::nullopt;
}

bool WsTextField::report_change() {
    // The parent can destroy the window on EN_UPDATE, and then EN_CHANGE isn't sent.
    return command(EN_UPDATE) && command(EN_CHANGE);
}

// Tries the text in the real document, so that its own line breaking and widths decide, and then
// puts the old text back. Selection and undo are not touched. With one line the text must be
// narrower than the view, which leaves at least the one pixel of the caret.
bool WsTextField::would_fit(std::u16string_view text) {
    const WsTextRange range = selection();
    const std::u16string removed = document_.text(range);
    document_.replace(range, text);
    const bool fits =
        multiline() ? document_.line_count() <= rows_in_sight() : document_.widest() < viewport().width();
    document_.replace({range.from, range.from + text.size()}, removed);
    return fits;
}

// How much of the text may take the place of the selection.
size_t WsTextField::room_for(std::u16string_view text, Source source) {
    size_t room = text.size();
    // The selection makes room, as it is going to be replaced: limit 10, length 8 and 3 selected
    // leave 5. The inner minimum keeps the subtraction from wrapping round when the text is
    // already longer than the limit. A limit of 0 means none.
    if (limit_ > 0)
        room = std::min(room, limit_ - std::min(limit_, document_.length() - selection().length()));
    const bool scrolls =
        multiline() ? has_style(ES_AUTOVSCROLL) || bars_ & WS_VSCROLL : has_style(ES_AUTOHSCROLL);
    if (!scrolls && source != Source::Program) {
        // A binary search for the longest beginning that fits. It counts on every shorter
        // beginning fitting too, and lays out the text only some ten times for a thousand
        // characters.
        const auto lengths = std::views::iota(size_t{1}, room + 1);
        const auto fits = [&](size_t length) {
            return would_fit(text.substr(0, length));
        };
        room = static_cast<size_t>(std::ranges::partition_point(lengths, fits) - lengths.begin());
    }
    return without_half_pair(text, room);
}

void WsTextField::enter(std::u16string_view text, Source source) {
    const std::u16string offered = in_case(text);
    const size_t taken = room_for(offered, source);
    const WsTextRange range = selection();
    // Empty text over a selection erases it. Text of which nothing fits leaves the selection as it
    // was.
    if (taken > 0 || (offered.empty() && !range.empty()))
        replace(range, std::u16string_view(offered).substr(0, taken), range.from + taken, source);
    if (taken < offered.size())
        command(EN_MAXTEXT);
}

void WsTextField::erase(bool backwards, bool by_word) {
    // Erasing beside the caret counts as typing and can join the last undo step. Erasing a
    // selection makes a step of its own.
    if (const WsTextRange range = range_to_erase(backwards, by_word); !range.empty())
        replace(range, {}, range.from, selection().empty() ? Source::Typing : Source::Command);
}

// Once the user has moved the caret, further typing begins a new step. `replace` uses
// `put_selection`, which doesn't come here, so typing in a row stays open.
void WsTextField::on_selected() {
    if (undo_)
        undo_->open = false;
}

// --- Clipboard and undo ------------------------------------------------------------------------------------

void WsTextField::copy() const {
    if (!selection().empty() && !has_style(ES_PASSWORD))
        ws_set_clipboard_text(document_.text(selection()));
}

void WsTextField::paste() {
    const std::u16string text = ws_clipboard_text();
    // A field with one line takes the text up to the first line break.
    if (!text.empty())
        enter(multiline() ? text : text.substr(0, text.find_first_of(u"\r\n")), Source::Command);
}

bool WsTextField::undo() {
    if (!undo_ || read_only())
        return false;
    // A copy, because `replace` writes a new step to `undo_` while it still reads the removed
    // text. That new step is the reverse one, so a second undo brings the change back.
    const Undo last = *undo_;
    // If "abc" at 5..8 had replaced "xy", then "xy" returns to 5..7 and is selected. The selecting
    // is left out when the window is gone or the parent has moved the caret meanwhile.
    const size_t end = last.inserted.from + last.removed.size();
    if (replace(last.inserted, last.removed, end, Source::Command) && caret() == end)
        select(last.inserted.from, end);
    return true;
}

bool WsTextField::on_command_message(uint32_t number) {
    if (number == WM_COPY || number == WM_CUT)
        copy();
    if (number == WM_COPY)
        return true;
    // A password can't be cut, since `copy` has put nothing on the clipboard and the text would be
    // lost. Cutting in a read-only field only copies.
    if (read_only() || (number == WM_CUT && has_style(ES_PASSWORD)))
        return false;
    if (number == WM_PASTE)
        paste();
    else if (!selection().empty())
        erase(false, false);
    return true;
}

// --- Messages ----------------------------------------------------------------------------------------------

intptr_t WsTextField::tell_selection(uint32_t* from, uint32_t* to) const {
    const WsTextRange range = selection();
    if (from)
        *from = static_cast<uint32_t>(range.from);
    if (to)
        *to = static_cast<uint32_t>(range.to);
    // The packed answer has 16 bits for each end. Beyond 65535 only the two pointers give the
    // positions.
    if (range.to > UINT16_MAX)
        return -1;
    return ws_pack(static_cast<uint32_t>(range.from), static_cast<uint32_t>(range.to));
}

intptr_t WsTextField::copy_line(int32_t index, std::span<char16_t> buffer) const {
    if (buffer.empty() || (multiline() && (index < 0 || index >= document_.line_count())))
        return 0;
    const std::u16string text = document_.text(document_.line(index).range);
    // The caller passes the buffer's size in its first unit, which is read before the copy
    // overwrites it. No terminating null is added.
    return static_cast<intptr_t>(text.copy(
        buffer.data(), without_half_pair(text, std::min({size_t{buffer[0]}, buffer.size(), text.size()}))));
}

intptr_t WsTextField::line_length(int32_t position) const {
    const auto line_at = [&](size_t at) {
        return document_.line(document_.line_of(at)).range;
    };
    if (!multiline())
        return static_cast<intptr_t>(document_.length());
    if (position >= 0)
        return static_cast<size_t>(position) > document_.length()
                   ? 0
                   : static_cast<intptr_t>(line_at(position).length());
    const auto [from, to] = selection();
    return static_cast<intptr_t>(from - line_at(from).from + line_at(to).to - to);
}

std::optional<intptr_t> WsTextField::on_line_message(const WsMessage& message) {
    const auto number = static_cast<int32_t>(message.wparam);
    switch (message.number) {
    case EM_GETLINECOUNT: return document_.line_count();
    case EM_GETLINE: return copy_line(number, ws_buffer(message.lparam));
    case EM_LINELENGTH: return line_length(number);
    case EM_LINEFROMCHAR: return document_.line_of(number < 0 ? selection().from : document_.snap(number));
    case EM_GETFIRSTVISIBLELINE: return scroll_origin().y / extent().unit.height;
    case EM_LINEINDEX:
        // A negative number means the line of the caret, so only the upper end is checked.
        if (number >= document_.line_count())
            return -1;
        return document_.line(number < 0 ? document_.line_of(caret()) : number).range.from;
    case EM_POSFROMCHAR:
        if (message.wparam > document_.length())
            return -1;
        return ws_pack(to_client(caret_at(document_.snap(message.wparam))).origin());
    case EM_LINESCROLL: {
        if (!multiline())
            return false;
        // Both distances are limited before they are multiplied by the font's measures, as a huge
        // parameter could overflow 32 bits.
        const int32_t most = document_.line_count();
        const int32_t lines = std::clamp(static_cast<int32_t>(message.lparam), -most, most);
        const WsPoint before = scroll_origin();
        scroll_to(before + WsPoint{std::clamp(number, INT16_MIN, INT16_MAX) * metrics_.average_width,
                                   lines * metrics_.height});
        report_scrolling(before);
        return true;
    }
    case EM_SCROLLCARET: reveal_caret(); return true;
    default: return std::nullopt;
    }
}

std::optional<intptr_t> WsTextField::on_message(const WsMessage& message) {
    switch (message.number) {
    case WM_GETTEXT: return ws_answer_text(document_.text(), message.wparam, message.lparam);
    case WM_GETTEXTLENGTH: return document_.length();
    case WM_SETTEXT:
        set_text(ws_text(message.lparam));
        // A field with several lines changes without telling its parent here, as edit controls do.
        if (!multiline())
            report_change();
        return true;
    case EM_REPLACESEL:
        // When the caller doesn't ask for undo, the text counts as the program's: it clears the
        // undo and need not fit the window, though the length limit still holds.
        enter(ws_text(message.lparam), message.wparam ? Source::Command : Source::Program);
        return true;

    case EM_GETSEL:
        return tell_selection(ws_record<uint32_t>(message.wparam), ws_record<uint32_t>(message.lparam));
    case EM_SETSEL:
        // A start of -1 drops the selection and leaves the caret. An end of -1 turns into the
        // largest 32-bit number, and snapping has to bring it back to the end of the text.
        if (static_cast<int32_t>(message.wparam) == -1)
            select(caret(), caret());
        else
            select(static_cast<uint32_t>(message.wparam), static_cast<uint32_t>(message.lparam));
        return true;

    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
    case WM_CLEAR: return on_command_message(message.number);
    case WM_UNDO:
    case EM_UNDO: return undo();
    case EM_CANUNDO: return undo_.has_value();
    case EM_EMPTYUNDOBUFFER: undo_.reset(); return 0;
    case WM_CONTEXTMENU: show_menu(message.lparam); return 0;

    case EM_GETMODIFY: return modified_;
    case EM_SETMODIFY: modified_ = message.wparam; return 0;
    case EM_GETLIMITTEXT: return limit_;
    case EM_LIMITTEXT: limit_ = static_cast<uint32_t>(message.wparam); return 0;
    case EM_SETREADONLY:
        // The window's style is the only record of this state, and `read_only` asks it each time.
        ws_set_style(window(), message.wparam ? style() | ES_READONLY : style() & ~ES_READONLY);
        return true;
    case EM_SETTABSTOPS:
        tab_stops_.set(message.wparam, message.lparam);
        reshape();
        return multiline();
    case EM_SETMARGINS:
        // The flags choose which margin changes, and the other keeps its value. The call of
        // `on_resize` makes the new margins count though the window's size is the same.
        if (message.wparam & EC_LEFTMARGIN)
            left_margin_ = ws_low(message.lparam);
        if (message.wparam & EC_RIGHTMARGIN)
            right_margin_ = ws_high(message.lparam);
        on_resize(client_rect().size());
        return 0;
    default: return on_line_message(message);
    }
}
