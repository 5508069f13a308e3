/*
 * Shows an edit over a cell, or a list that drops from it, and tells the grid what a person does
 * there. Keys that reach the edit go to the grid first; what the grid hands back by give() goes to
 * plain_edit, past editor_procedure, and so can't circle. The editor's text_ is the last text that
 * was set or read, and is_being_set_ marks its own changes, so that take_change reports only a
 * person's. The list gets a new window at each opening; it reports a click by WM_COMMAND, while
 * typed() answers for keys.
 */
#include "rbe/grid/rbe_editor.h"

#include "ws/controls/common/ws_drop_down.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/lists/ws_list_control.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_border.h"
#include "ws/ws_clipboard.h"

namespace rbe {
namespace {

constexpr uint32_t KINDS = ES_RIGHT | ES_FIGURES;
constexpr uint32_t READING_STYLES = WS_EX_RIGHT | WS_EX_RTLREADING | WS_EX_LEFTSCROLLBAR;

// A cell's text can have several lines, also where it shows them in one. So it takes all that was copied, and
// not only the first line, as an edit of one line does. Spreadsheets copy a line end behind the last one.
Text pasted_lines() {
    // One line end goes at most: `a\r\nb\r\n` becomes `a\r\nb`, and a lone `\n` or `\r` at the end
    // goes too.
    Text text = ws_clipboard_text();
    if (text.ends_with(u'\n'))
        text.pop_back();
    if (text.ends_with(u'\r'))
        text.pop_back();
    return text;
}

intptr_t plain_edit(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    static const WsWindowProc procedure = ws_find_class(WS_EDIT_CLASS)->procedure;
    // An edit of several lines pastes them all by itself, so only the single-line one needs the
    // detour.
    if (number != WM_PASTE || ws_style(edit) & ES_MULTILINE)
        return procedure(edit, number, wparam, lparam);
    const Text text = pasted_lines();
    // With nothing to paste the edit isn't called, since an empty replacement would delete the
    // selection. The `true` lets the paste be undone.
    return text.empty() || procedure(edit, EM_REPLACESEL, true, ws_address(text.c_str()));
}

intptr_t editor_procedure(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const WsWindow grid = ws_parent(edit);
    switch (number) {
    case WM_NCHITTEST: return HTTRANSPARENT;
    case WM_KEYDOWN:
    case WM_CHAR:
    case WM_SYSKEYDOWN:
    case WM_SYSCHAR:
    case WM_MOUSEWHEEL: return ws_send(grid, number, wparam, lparam);
    }
    // The edit handles a change of focus before the grid hears of it, as the grid may move the
    // focus again in its answer.
    const intptr_t answer = plain_edit(edit, number, wparam, lparam);
    // With WM_KILLFOCUS wparam names the window that gets the focus, but with WM_SETFOCUS the one
    // that has lost it, so there the edit names itself.
    if (number == WM_SETFOCUS || number == WM_KILLFOCUS)
        ws_send(grid, GRID_FOCUS_MOVED, number == WM_SETFOCUS ? edit : wparam);
    // The point is made one of the grid's: (5, 3) in an edit that stands at (100, 40) is sent as
    // (105, 43).
    if (number == WM_LBUTTONUP) // The edit has had the capture.
        ws_send(grid, number, wparam, ws_pack(ws_unpack_point(lparam) + ws_rect_in_parent(edit).origin()));
    return answer;
}

constexpr char16_t LIST_CLASS[] = u"kxrb126list";

// The mark follows the pointer, as in a menu.
class DroppedList final : public WsListControl {
public:
    WsWindow grid = 0;

private:
    WsBrush background(WsDc dc) const override {
        return static_cast<WsBrush>(ws_default_proc(window(), WM_CTLCOLORLISTBOX, dc, window()));
    }
    WsLook item_look(int32_t item) const override {
        return {.focused = true, .selected = item == selected()};
    }

    void on_mouse_down(const WsMouseEvent&) override {}
    // The list may open under a pointer that rests, which is told as a move too and marks nothing.
    void on_mouse_move(const WsMouseEvent& event) override {
        const WsPoint pointer = ws_message_position();
        if (std::exchange(pointer_, pointer) != pointer)
            mark_at(event.point);
    }
    // The mark is set before the grid is told, because the grid then asks for the marked choice. A
    // release beside the items sends nothing.
    void on_mouse_up(const WsMouseEvent& event) override {
        if (event.button == WsButton::Left && mark_at(event.point))
            ws_send(grid, WM_COMMAND, ws_pack(0, LBN_SELCHANGE), window());
    }

    // True also for an item that was marked already, so that a click on it counts as a choice.
    bool mark_at(WsPoint point) {
        const std::optional<int32_t> item = item_at(point);
        if (item && item != selected())
            send(LB_SETCURSEL, *item);
        return item.has_value();
    }

    WsPoint pointer_ = ws_pointer_position(); // It may rest outside the program's windows.
};

} // namespace

// --- The edit ----------------------------------------------------------------------------------------------

void CellEditor::open(WsWindow grid, const Text& text, uint32_t kind, bool anew) {
    if (!window_) {
        window_ = ws_create_window(
            {.class_name = WS_EDIT_CLASS, .style = WS_CHILD | WS_VISIBLE | ES_AUTOHSCROLL, .parent = grid});
        ws_set_window_proc(window_, editor_procedure);
        ws_set_property(window_, WS_PART_OF_FIELD, true);
    }
    // An open editor that has this text already is left alone with its caret, unless `anew`. A
    // closed one is always filled again, even with the same text.
    if (std::exchange(is_open_, true) && !anew && text == text_)
        return;
    ws_set_style(window_, (ws_style(window_) & ~KINDS) | kind);
    // Setting the text can bring an EN_CHANGE during the call, which take_change must not take for
    // typing.
    is_being_set_ = true;
    ws_set_window_text(window_, text_ = text);
    is_being_set_ = false;
    give(EM_SETSEL, 0, -1);
}

void CellEditor::correct(const Text& text) {
    // Taken before text_ changes, since the length in it is that of text_.
    const Selection before = selection();
    if (before.is_whole() || text == text_)
        return open(ws_parent(window_), text, ws_style(window_) & KINDS, false);
    // With the caret at 3 in `1234`, one character follows it; in `1,234` it goes to 5 - 1 = 4,
    // again before the last digit. If the new text is too short for the distance, it goes to the
    // start.
    const auto place = [&](uint32_t old) {
        const uint32_t from_end = before.length - old;
        return text.size() > from_end ? text.size() - from_end : 0;
    };
    is_being_set_ = true;
    ws_set_window_text(window_, text_ = text);
    is_being_set_ = false;
    give(EM_SETSEL, place(before.start), static_cast<intptr_t>(place(before.end)));
}

bool CellEditor::reads_right_to_left() const {
    return ws_ex_style(window_) & WS_EX_RTLREADING;
}

void CellEditor::set_look(bool wraps, bool reads_right_to_left) const {
    constexpr uint32_t MANY_LINES = ES_MULTILINE | ES_AUTOVSCROLL;
    const uint32_t style = ws_style(window_);
    const uint32_t wanted =
        (style & ~(MANY_LINES | ES_AUTOHSCROLL)) | (wraps ? MANY_LINES : uint32_t{ES_AUTOHSCROLL});
    if (wanted != style)
        ws_set_style(window_, wanted);
    // The text can add right-to-left reading to what the grid has, but can't take the grid's away.
    const uint32_t reading = (ws_ex_style(ws_parent(window_)) & READING_STYLES) |
                             (reads_right_to_left ? WS_EX_RTLREADING : uint32_t{0});
    if (reading != ws_ex_style(window_))
        ws_set_ex_style(window_, reading);
}

// Hiding it would take its focus, and shrinking it would scroll its text.
void CellEditor::place(const WsRect& wanted) const {
    const WsSize size = rect().size();
    // Out of sight is just above the grid's client area: an editor 20 pixels high gets the top -20
    // and keeps its size.
    const WsRect place = wanted.empty() ? WsRect::at({0, -size.height}, size) : wanted;
    if (place != rect())
        ws_move_window(window_, place);
}

WsRect CellEditor::rect() const {
    return ws_rect_in_parent(window_);
}

std::optional<Text> CellEditor::take_change(const WsMessage& command) {
    if (command.lparam != window_ || ws_high(command.wparam) != EN_CHANGE || is_being_set_ || !is_open_)
        return std::nullopt;
    // Remembered as well as returned, so that later calls of open and correct compare with what
    // the edit really shows.
    return text_ = ws_window_text(window_);
}

CellEditor::Selection CellEditor::selection() const {
    Selection selection = {.length = static_cast<uint32_t>(text_.size())};
    give(EM_GETSEL, ws_address(&selection.start), ws_address(&selection.end));
    return selection;
}

intptr_t CellEditor::give(uint32_t number, uintptr_t wparam, intptr_t lparam) const {
    return plain_edit(window_, number, wparam, lparam);
}

// --- The list ----------------------------------------------------------------------------------------------

void ChoiceList::open(WsWindow grid, const WsRect& cell, std::vector<Choice> choices, TextView stored) {
    constexpr int32_t MOST_ROWS = 12, WIDEST = 480, MEASURED = 200, MARGINS = 32;
    static const bool is_registered =
        ws_register_class({.name = LIST_CLASS, .procedure = ws_control_proc<DroppedList>});
    // Before the checks, so that a cell without choices still closes the list of the one before.
    close();
    if (!is_registered || choices.empty())
        return;
    const uint32_t reading = ws_ex_style(grid) & READING_STYLES;
    window_ = ws_create_window({.class_name = LIST_CLASS,
                                .style = WS_DROP_DOWN_STYLE | WS_VSCROLL | LBS_NOINTEGRALHEIGHT,
                                .ex_style = WS_DROP_DOWN_EX_STYLE | reading,
                                .parent = grid});
    const auto list = WsControl::of<DroppedList>(window_);
    if (!list)
        return;
    list->grid = grid;
    choices_ = std::move(choices);
    int32_t width = 0;
    for (const Choice& choice : choices_) {
        // Only the first 200 items are measured, which bounds the cost of a long list. Choices are
        // added in their order, as marked() uses an item's index for choices_.
        if (list->send(LB_ADDSTRING, 0, ws_address(choice.shown.c_str())) < MEASURED)
            width = std::max(width, ws_text_extent(0, choice.shown).width + MARGINS);
    }
    const WsSize inside = {std::min(width, WIDEST),
                           std::min(list->items().count(), MOST_ROWS) * list->item_height()};
    const WsSize size = ws_frame_round(WsRect::of(inside), WS_DROP_DOWN_STYLE, 0).size();
    ws_drop_down(window_, cell.moved(ws_client_screen_rect(grid).origin()),
                 {std::max(size.width, cell.width()), size.height}, reading);
    // A stored text that is no choice gives the index behind the last one, which names no item.
    // This goes past press(), so it doesn't count as typed.
    list->send(LB_SETCURSEL, std::ranges::find(choices_, stored, &Choice::stored) - choices_.begin());
}

void ChoiceList::close() {
    // window_ is 0 before the window is destroyed, so is_open() is already false for whatever is
    // called meanwhile.
    ws_destroy_window(std::exchange(window_, 0));
    choices_.clear();
    typed_.reset();
}

void ChoiceList::press(const WsMessage& key) {
    const intptr_t before = ws_send(window_, LB_GETCURSEL);
    ws_send(window_, key.number, key.wparam, key.lparam);
    // A key that leaves the mark where it is leaves typed_ as it was, too.
    if (const intptr_t now = ws_send(window_, LB_GETCURSEL); now != before)
        typed_ = now;
}

std::optional<Text> ChoiceList::marked() const {
    // LB_ERR is -1 and becomes a huge index here, so a list without a mark fails the check like
    // any index out of range.
    const auto index = static_cast<size_t>(ws_send(window_, LB_GETCURSEL));
    return index < choices_.size() ? std::optional(choices_[index].stored) : std::nullopt;
}

std::optional<Text> ChoiceList::typed() const {
    // Once the mouse has moved the mark elsewhere, the key's choice no longer holds.
    return typed_ && ws_send(window_, LB_GETCURSEL) == *typed_ ? marked() : std::nullopt;
}

} // namespace rbe
