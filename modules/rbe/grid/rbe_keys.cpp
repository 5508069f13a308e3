// The grid's keys: moving from cell to cell, typing and choosing.

#include "rbe/grid/rbe_grid.h"
#include "rbe/grid/rbe_presentation.h"
#include "rbe/object/rbe_items.h"
#include "rowboard/fnrowboard.h"
#include "ws/controls/dates/ws_day_chooser.h"
#include "ws/controls/text/ws_edit.h"

namespace rbe {
namespace {

constexpr int32_t BACK = -1, ON = 1;

// The fields that can be edited, from left to right.
std::vector<RbColumn> editable(const Definition& definition) {
    std::vector<RbColumn> fields = definition.layout;
    std::erase_if(fields, [&](RbColumn number) { return !definition.item(number).is_editable(); });
    return fields;
}

std::vector<RbColumn> in_tab_order(const Definition& definition) {
    std::vector<RbColumn> fields = editable(definition);
    std::ranges::sort(fields, {},
                      [&](RbColumn number) { return std::pair(definition.item(number).tab_order, number); });
    return fields;
}

// 0 past the end. What isn't among them stands before the first.
RbColumn neighbour(std::span<const RbColumn> fields, RbColumn field, int32_t direction) {
    const auto found = std::ranges::find(fields, field);
    const ptrdiff_t index = (found == fields.end() ? -1 : found - fields.begin()) + direction;
    return index >= 0 && index < std::ssize(fields) ? fields[index] : 0;
}

int32_t next_shown(const Lines& lines, int32_t row, int32_t direction) {
    return direction == ON ? lines.shown_from(row + 1) : lines.shown_up_to(row - 1);
}

} // namespace

// --- Moving ------------------------------------------------------------------------------------------------

// Accepts the edit before a key looks for its way: the answer may rule out the next field, or have led
// elsewhere already. True when the cursor is where it was.
bool Grid::is_free_to_go() {
    const auto [row, column] = object_.cursor();
    const RowMark mark = object_.rows().mark(row);
    const bool accepted = accept_edit(object_);
    if (accepted && object_.can_go_on() && object_.cursor().column == column &&
        object_.rows().mark(object_.cursor().row).is_same_row(mark))
        return true;
    unsettle(Reveal::Cell);
    return false;
}

// Whether or not the cursor goes, it is in sight afterwards.
bool Grid::go_to(int32_t row, RbColumn column) {
    const bool moved = row && move_to(object_, {row, column ? column : object_.cursor().column});
    unsettle(Reveal::Cell);
    return moved;
}

int32_t Grid::scroll(RbScroll how, int32_t row) {
    settle();
    const int32_t current = object_.cursor().row;
    switch (how) {
    case RbScroll::ToRow: row = std::min(std::max(row, 1), object_.rows().count()); break;
    case RbScroll::NextRow: row = next_shown(lines(), current, ON); break;
    case RbScroll::PriorRow: row = next_shown(lines(), current, BACK); break;
    case RbScroll::NextPage: row = turn_page(ON); break;
    case RbScroll::PriorPage: row = turn_page(BACK); break;
    }
    if (row == current && uncover(object_, row))
        groups_changed();
    const bool moved = go_to(row ? row : current);
    settle();
    return moved ? object_.cursor().row : RB_FAILED;
}

// Scrolls by a page, and gives the row that lies a page from the current one.
int32_t Grid::turn_page(int32_t direction) {
    if (!accept_edit(object_))
        return 0;
    const int32_t distance = direction * rows_in_sight() * line_height();
    const std::optional<Line> from = lines().of_row(object_.cursor().row);
    const int32_t y = (from ? from->top : scroll_origin().y) + distance;
    scroll_to({scroll_origin().x, scroll_origin().y + distance});
    const std::optional<Line> to = lines().at(std::min(std::max(y, 0), lines().height() - 1));
    const int32_t row = to ? lines().shown_from(to->row) : 0;
    return row || !to ? row : lines().shown_up_to(to->row);
}

void Grid::go_to_end(uint32_t message) {
    const std::vector<RbColumn> fields = in_tab_order(object_.definition());
    const bool is_home = message == FN_RBM_SCROLL_HOME || message == FN_RBM_SCROLL_LINE_HOME;
    if (message == FN_RBM_SCROLL_HOME || message == FN_RBM_SCROLL_END)
        go_to(is_home ? lines().shown_from(1) : lines().shown_up_to(INT32_MAX));
    else if (fields.empty())
        scroll_to({is_home ? 0 : columns().width(), scroll_origin().y});
    else
        go_to(object_.cursor().row, is_home ? fields.front() : fields.back());
}

void Grid::step_down(int32_t direction) {
    if (!is_free_to_go())
        return;
    if (const int32_t row = next_shown(lines(), object_.cursor().row, direction))
        go_to(row);
    else
        leave(direction == ON ? RbEvent::TabDownOut : RbEvent::TabUpOut);
}

// Beyond the last field that can be edited there may be more to see.
void Grid::step_across(int32_t direction) {
    constexpr int32_t PART_OF_VIEW = 4;
    if (!is_free_to_go())
        return;
    const auto [row, column] = object_.cursor();
    if (const RbColumn field = row ? neighbour(editable(object_.definition()), column, direction) : 0)
        go_to(row, field);
    else
        scroll_to({scroll_origin().x + direction * viewport().width() / PART_OF_VIEW, scroll_origin().y});
}

bool Grid::tab(int32_t direction) {
    if (!is_free_to_go())
        return true;
    const std::vector<RbColumn> fields = in_tab_order(object_.definition());
    const auto [row, column] = object_.cursor();
    if (const RbColumn field = lines().of_row(row) ? neighbour(fields, column, direction) : 0)
        go_to(row, field);
    else if (const int32_t next = fields.empty() ? 0 : next_shown(lines(), row, direction))
        go_to(next, direction == ON ? fields.front() : fields.back());
    else
        return !leave(direction == ON ? RbEvent::TabOut : RbEvent::BackTabOut);
    return true;
}

// True when the focus may go on to another control. A script keeps it by moving the cursor, as into a new
// row.
bool Grid::leave(RbEvent event) {
    if (!accept_edit(object_)) {
        unsettle(Reveal::Cell);
        return false;
    }
    const Cell before = object_.cursor();
    object_.notify(event);
    return object_.can_go_on() && object_.cursor() == before && has_focus_;
}

bool Grid::enter() {
    constexpr int32_t FOR_DEFAULT_BUTTON = 1;
    const bool stays = object_.notify(RbEvent::ProcessEnter) == FOR_DEFAULT_BUTTON;
    if (!object_.can_go_on())
        return true;
    if (stays)
        return !accept_edit(object_);
    step_down(ON);
    return true;
}

// --- Keys --------------------------------------------------------------------------------------------------

// A key that doesn't move is the editor's, and the window hears of it too.
bool Grid::key_down(const WsMessage& message) {
    constexpr uint32_t WITH_SHIFT = 1, WITH_CONTROL = 2;
    constexpr int32_t USED = 1;
    const auto key = static_cast<uint32_t>(message.wparam);
    const WsModifiers held = ws_modifiers();
    const bool is_used = object_.notify(RbEvent::Key, {key, (held.shift ? WITH_SHIFT : 0) |
                                                                (held.control ? WITH_CONTROL : 0)}) == USED;
    if (is_used)
        ws_take_back_typed();
    settle();
    if (is_used || !object_.can_go_on() || (list_.is_open() && list_key(message)))
        return true;
    if (!is_for_editor(key) && move_by_key(key))
        return true;
    if (editor_.is_open() && key != VK_TAB && key != VK_RETURN)
        editor_.give(message.number, key, message.lparam);
    return !object_.alive();
}

// Alt+Down does what F4 does. All else with Alt is the window's.
bool Grid::alt_key_down(uint32_t key) {
    if (key != VK_DOWN || !list_.is_open())
        return key == VK_DOWN && press_drop_button();
    list_.close();
    return true;
}

bool Grid::list_key(const WsMessage& message) {
    switch (message.wparam) {
    case VK_ESCAPE:
    case VK_F4: list_.close(); return true;
    case VK_RETURN: choose(list_.marked()); return true;
    case VK_TAB:
        take(list_.marked()); // On its way on, the key has it accepted.
        return !object_.can_go_on();
    default: list_.press(message); return true;
    }
}

// In a cell that has just been entered, with all its text selected, these keys go on to other cells. Once the
// text has been changed or has the caret they move that, and the arrows leave at its ends.
bool Grid::is_for_editor(uint32_t key) const {
    if (!editor_.is_open() || (key != VK_LEFT && key != VK_RIGHT && key != VK_HOME && key != VK_END))
        return false;
    const WsModifiers held = ws_modifiers();
    const CellEditor::Selection selection = editor_.selection();
    const bool is_just_entered = selection.is_whole() && (!object_.edit || object_.edit->empty());
    if (held.shift)
        return true;
    if (key == VK_HOME || key == VK_END)
        return !held.control && !is_just_entered;
    const bool goes_back = (key == VK_LEFT) != editor_.reads_right_to_left();
    return held.control ||
           (!is_just_entered && (goes_back ? selection.end > 0 : selection.start < selection.length));
}

bool Grid::move_by_key(uint32_t key) {
    const WsModifiers held = ws_modifiers();
    const Item* field = current_field();
    switch (key) {
    case VK_TAB: return !held.control && tab(held.shift ? BACK : ON);
    case VK_RETURN: return enter();
    case VK_UP:
    case VK_DOWN: step_down(key == VK_UP ? BACK : ON); return true;
    case VK_LEFT:
    case VK_RIGHT: step_across(key == VK_LEFT ? BACK : ON); return true;
    case VK_PRIOR:
    case VK_NEXT: scroll(key == VK_PRIOR ? RbScroll::PriorPage : RbScroll::NextPage, 0); return true;
    case VK_HOME: send(held.control ? FN_RBM_SCROLL_HOME : FN_RBM_SCROLL_LINE_HOME); return true;
    case VK_END: send(held.control ? FN_RBM_SCROLL_END : FN_RBM_SCROLL_LINE_END); return true;
    case VK_ESCAPE:
        if (object_.edit)
            object_.set_edit(std::nullopt);
        else
            send(FN_RBM_ESCAPE);
        return true;
    case VK_F2:
        if (editor_.is_open())
            editor_.give(EM_SETSEL, editor_.selection().length, -1);
        return false;
    case VK_F4: return !held.control && press_drop_button();
    case VK_DELETE:
        if (field && field->has_choices() && !field->needed)
            choose(Text());
        return false;
    default: return false;
    }
}

// In a field with choices a character opens the list, and looks for the choice that begins with it.
bool Grid::character(const WsMessage& message) {
    if (editor_.is_open()) {
        if (message.wparam != u'\t' && message.wparam != u'\r' && message.wparam != u'\n') // The grid's keys.
            editor_.give(message.number, message.wparam, message.lparam);
        return true;
    }
    if (!current_field() || message.wparam < u' ')
        return false;
    const bool opens = !list_.is_open();
    if (opens)
        drop_down();
    if (!opens || message.wparam != u' ')
        list_.press(message);
    return true;
}

bool Grid::mnemonic(char16_t character) {
    mnemonic_ = character;
    return object_.notify(static_cast<RbEvent>(FN_RBN_MNEMONIC));
}

// --- Editing -----------------------------------------------------------------------------------------------

void Grid::typed(const Text& text) {
    object_.edit = text;
    if (!viewport().contains(cursor_rect()))
        unsettle(Reveal::Cell);
    else
        place_editor();
    object_.notify(RbEvent::EditChanged, {object_.cursor().row, Member{object_.cursor().column}, text});
}

void Grid::finish_typing() {
    const std::optional<Text> stored = list_.typed();
    const auto [row, column] = object_.cursor();
    if (!stored || *stored == cell_text(object_) || column != edited_column_ ||
        !object_.rows().mark(row).is_same_row(edited_row_))
        return;
    unsettle();
    typed(*stored);
}

void Grid::close_list() {
    finish_typing();
    list_.close();
}

void Grid::take(std::optional<Text> stored) {
    list_.close();
    if (!stored || !current_field() || *stored == cell_text(object_))
        return;
    unsettle();
    typed(*stored);
}

void Grid::choose(std::optional<Text> stored) {
    take(std::move(stored));
    if (object_.can_go_on())
        accept_edit(object_);
}

bool Grid::press_drop_button() {
    const Item* field = current_field();
    if (!field || !has_drop_button(*field))
        return false;
    drop_down();
    return true;
}

// The event may fill the choices, and a 1 keeps them from showing.
void Grid::drop_down() {
    constexpr int32_t PREVENT = 1;
    const Cell cell = object_.cursor();
    if (object_.notify(RbEvent::DropDown) == PREVENT || !object_.can_go_on())
        return;
    unsettle(Reveal::Cell);
    settle();
    if (object_.cursor() != cell || !current_field() || !has_focus_)
        return;
    if (!current_field()->has_choices())
        return choose_day();
    std::vector<Choice> choices = choices_of(object_, cell.column);
    list_.open(window(), cursor_rect(), std::move(choices), cell_text(object_));
}

// The time of day stays as it is.
void Grid::choose_day() {
    const RowMark row = edited_row_;
    const RbColumn column = edited_column_;
    const RbType type = current_field()->type;
    const Value value = read_value(*object_.culture, *current_field(), cell_text(object_)).value_or(Value());
    WsSystemTime moment =
        is_null(value) ? WsSystemTime{} : ws_system_time(unmarked(std::get<ShrDateTime>(value)));
    const std::optional<WsSystemTime> day = ws_choose_day(editor_.window(), {.day = moment});
    if (!day || !object_.can_go_on() || object_.cursor() != Cell{object_.rows().find(row), column})
        return;
    moment.year = day->year;
    moment.month = day->month;
    moment.day = day->day;
    choose(plain_text(*object_.culture, marked(ws_date_time(moment), type)));
}

} // namespace rbe
