// The grid's areas, its painting, and how it follows its object.
#include "rbe/grid/rbe_grid.h"

#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnunits.h"
#include "rbe/graphs/rbe_chart.h"
#include "rbe/grid/rbe_presentation.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_bidi.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"

namespace rbe {
namespace {

constexpr uint32_t GRID_SETTLE = GRID_FOCUS_MOVED + 1;
constexpr uint32_t BARS = WS_HSCROLL | WS_VSCROLL;

// Alignment and ES_FIGURES are decided apart: a type that is neither a number nor a string stands
// left and still gets ES_FIGURES.
uint32_t editor_kind(const Item& field) {
    return (rb_is_number(field.type) ? ES_RIGHT : ES_LEFT) | (field.type == RbType::String ? 0 : ES_FIGURES);
}

// The keys and the mouse, around which message() settles the grid.
bool is_input(uint32_t message) {
    return (message >= WM_KEYFIRST && message <= WM_KEYLAST) ||
           (message >= WM_MOUSEMOVE && message <= WM_MOUSEWHEEL);
}

bool is_for_edits(uint32_t message) {
    return (message >= EM_GETSEL && message <= EM_POSFROMCHAR) || (message >= WM_CUT && message <= WM_UNDO);
}

bool is_chart(const Item& item) {
    return item.kind == ItemKind::Chart;
}

} // namespace

// The bars that the object asks for are kept in bars_, and bar_use answers from there, not from
// the window's present style.
Grid::Grid(Object& object) : object_(object), bars_(ws_style(object.window) & BARS) {
    serve(object.window);
}

std::unique_ptr<View> make_grid(Object& object) {
    return std::make_unique<Grid>(object);
}

// --- Following the object ----------------------------------------------------------------------------------

void Grid::rows_changed(const RowChange& change) {
    // New values and another selection leave each line where it is, so the cached lines stay. Any
    // other change drops them, and lines() builds them again when next asked.
    if (change.kind != RowChange::Values && change.kind != RowChange::Selection)
        lines_.reset();
    unsettle(change.kind == RowChange::Rearranged ? Reveal::Row : Reveal::Nothing);
}

void Grid::definition_changed() {
    columns_.reset();
    groups_changed();
}

void Grid::groups_changed() {
    lines_.reset();
    unsettle();
}

void Grid::cursor_moved() {
    unsettle(Reveal::Cell);
}

void Grid::uncover_cursor() {
    if (uncover(object_, object_.cursor().row))
        groups_changed();
}

void Grid::edit_changed() {
    unsettle();
}

// Joins all changes until the next settling: the highest `reveal` asked for is kept, the picture
// is invalidated once, and one message is posted. is_posted_ is apart from is_settled_, because
// settle() may run directly while the message is still on its way; a change after that needs no
// second one.
void Grid::unsettle(Reveal reveal) {
    reveal_ = std::max(reveal_, reveal);
    if (std::exchange(is_settled_, false))
        invalidate();
    if (!std::exchange(is_posted_, true))
        ws_post(window(), GRID_SETTLE);
}

void Grid::settle() {
    // Marked as settled before the work, so that a nested call returns at once, and a change made
    // by one of the steps below asks for another round.
    if (std::exchange(is_settled_, true) || !alive())
        return;
    invalidate();
    // The order counts: the cursor is revealed within the new scroll range, and the editor is
    // placed last, at the scroll position that results.
    update_scrolling();
    reveal_cursor(std::exchange(reveal_, Reveal::Nothing));
    settle_editor();
}

// The first row of a group comes into sight with the group's lines.
void Grid::reveal_cursor(Reveal what) {
    const std::optional<Line> line =
        what == Reveal::Nothing ? std::nullopt : lines().of_row(object_.cursor().row);
    if (!line)
        return;
    // Left and right are both the present scroll position, so that revealing a row alone asks for
    // no move sideways.
    WsRect wanted = {scroll_origin().x, line->top, scroll_origin().x, line->bottom};
    // Climbs over the group lines of the same row while everything down to the row's bottom fits
    // into the view. With lines of 20, a view of 50 and the row at 100 to 120, the group line at
    // 80 is taken in (40 high), and the one at 60 isn't (60 high).
    for (auto above = lines().at(wanted.top - 1);
         above && above->level && above->row == line->row && line->bottom - above->top <= viewport().height();
         above = lines().at(wanted.top - 1))
        wanted.top = above->top;
    if (const Place* column = what == Reveal::Cell ? columns().find(object_.cursor().column) : nullptr) {
        // For the first column the view goes back to 0, so that what stands left of it is seen as
        // well.
        wanted.left = column == &columns().of({}).front() ? 0 : column->left;
        wanted.right = column->right;
    }
    reveal(wanted);
}

void Grid::settle_editor() {
    // Whether the cursor is still in the same cell is judged by the row's mark and not by its
    // number, which can change when rows move.
    const auto [row, column] = object_.cursor();
    const RowMark mark = object_.rows().mark(row);
    const bool is_other_cell = !mark.is_same_row(edited_row_) || column != edited_column_;
    edited_row_ = mark;
    edited_column_ = column;
    if (is_other_cell)
        list_.close();

    // A field with choices, or none that can be edited, has no editor. Another cell or a closed
    // editor gets the cell's text anew; in the same cell update_editor spares the caret.
    const Item* field = current_field();
    if (!field || field->has_choices())
        editor_.close();
    else if (is_other_cell || !editor_.is_open())
        editor_.open(window(), cell_text(object_), editor_kind(*field), is_other_cell);
    else
        update_editor(*field);
    place_editor();
    // Both conditions are needed, so that settling never draws the focus from a window outside the
    // grid.
    if (const WsWindow taker = editor_.is_open() ? editor_.window() : window();
        has_focus_ && ws_focus_is_within(window()))
        ws_set_focus(taker);
}

// A person may be in the middle of the text, so that the next key must find the caret where it was. When a
// script has accepted the first half of it, the other half follows: `7,` isn't made `7` before `7,5` is
// typed.
void Grid::update_editor(const Item& field) {
    const auto [row, column] = object_.cursor();
    // While the object holds a text that isn't accepted yet, that text counts and not the row's
    // value.
    if (object_.edit)
        return editor_.correct(*object_.edit);
    const std::optional<Value> typed = read_value(*object_.culture, field, editor_.text());
    // The typed text stays only if it reads as the very value of the cell. If a script has made 8
    // of a typed `7,`, the cell's text replaces it. With the whole text selected there is no caret
    // to spare, so it is refreshed at once.
    if (editor_.selection().is_whole() || !typed || compare(*typed, item_value(object_, row, column)) != 0)
        editor_.open(window(), cell_text(object_), editor_kind(field), false);
}

// It grows with its text in a row that has room for several lines.
void Grid::place_editor() {
    const Item* field = editor_.is_open() ? current_field() : nullptr;
    const Text text = field ? cell_text(object_) : Text();
    if (field)
        editor_.set_look(is_wrapping(cursor_rect(), *field), shr_begins_right_to_left(text));
    const WsRect place = field && has_focus_ ? editor_place(cursor_rect(), *field, text) : WsRect{};
    const WsRect seen = place.intersected(viewport());
    // Where the view cuts off part of its height, the editor is hidden altogether: of 20 pixels
    // with 12 in sight it shows nothing. A cut in its width only makes it narrower.
    editor_.place(seen.height() == place.height() ? seen : WsRect{});
    if (!field && has_focus_)
        ws_set_caret_rect(window(), cursor_rect()); // Choices are looked for by typing too.
}

// Scripts hear nothing of the focus that goes between the grid and its editor.
void Grid::focus_moved(WsWindow to) {
    const bool is_within = to && (to == window() || to == editor_.window());
    const bool has_changed = std::exchange(has_focus_, is_within) != is_within;
    if (!is_within)
        close_list();
    ws_invalidate_frame(window());
    // Focus that comes to the grid itself while the editor is open must go on to the editor.
    // settle() does that, but returns at once unless the grid is unsettled first.
    if (has_changed || (to == window() && editor_.is_open())) {
        unsettle();
        settle();
    }
    if (has_changed)
        object_.notify(is_within ? RbEvent::GetFocus : RbEvent::LoseFocus);
}

void Grid::on_focus(bool gained, WsWindow other) {
    focus_moved(gained ? window() : other);
}

bool Grid::has_editor() {
    // Changes may still wait for the posted message, so the editor is brought up to date before
    // anyone relies on the answer.
    settle();
    return editor_.is_open();
}

// --- Messages ----------------------------------------------------------------------------------------------

std::optional<intptr_t> Grid::message(const WsMessage& message) {
    // Input is settled before, so that it meets the cell and lines as they are now, and after, so
    // that its effect shows without waiting for the posted message.
    const bool settles = is_input(message.number);
    if (settles)
        settle();
    const std::optional<intptr_t> own = own_message(message);
    const intptr_t answer = own ? *own : handle(message);
    if (settles)
        settle();
    return answer;
}

// The control takes 0 for a key that is used up, and for a character that isn't.
std::optional<intptr_t> Grid::own_message(const WsMessage& message) {
    switch (message.number) {
    case WM_CREATE: unsettle(); return 0;
    case GRID_SETTLE:
        // Cleared first, so that a change during settle() can post the next message.
        is_posted_ = false;
        settle();
        return 0;
    case GRID_FOCUS_MOVED: focus_moved(static_cast<WsWindow>(message.wparam)); return 0;

    case WM_GETDLGCODE: return DLGC_WANTALLKEYS | DLGC_WANTARROWS | DLGC_WANTCHARS;
    case WM_KEYDOWN: return !key_down(message);
    case WM_SYSKEYDOWN:
        return alt_key_down(static_cast<uint32_t>(message.wparam)) ? std::optional<intptr_t>(0)
                                                                   : std::nullopt;
    case WM_CHAR: return character(message);
    case WM_SYSCHAR:
        return mnemonic(static_cast<char16_t>(message.wparam)) ? std::optional<intptr_t>(0) : std::nullopt;
    case WM_CONTEXTMENU: return show_edit_menu(message) ? std::optional<intptr_t>(0) : std::nullopt;
    case WM_COMMAND:
        // A click in the list names its window in lparam. Anything else is offered to the editor,
        // which takes only its own changes by a person.
        if (list_.is_open() && message.lparam == list_.window())
            choose(list_.marked());
        else if (const std::optional<Text> text = editor_.take_change(message))
            typed(*text);
        return 0;
    case WM_CANCELMODE:
    case WM_MOVE:
    case WM_HSCROLL:
    case WM_VSCROLL:
    case WM_MOUSEWHEEL:
    // The list is closed because the grid may move away from under it. The message itself still
    // goes on to handle().
    case WM_NCLBUTTONDOWN: close_list(); return std::nullopt;

    case FN_RBM_SCROLL_HOME:
    case FN_RBM_SCROLL_LINE_HOME:
    case FN_RBM_SCROLL_END:
    case FN_RBM_SCROLL_LINE_END: go_to_end(message.number); return 0;
    case FN_RBM_CLOSE_DROP_DOWN:
        close_list();
        accept_edit(object_);
        return 0;
    case FN_RBM_PENDING_MNEMONIC: return mnemonic_;
    case FN_RBM_MNEMONIC: return 0;
    }
    // Without an editor these are answered with 0 and don't reach handle().
    if (is_for_edits(message.number))
        return has_editor() ? editor_.give(message.number, message.wparam, message.lparam) : 0;
    return std::nullopt;
}

// --- Where things are --------------------------------------------------------------------------------------

const Columns& Grid::columns() const {
    // Built when first asked for, to the client's width, which is why on_resize drops them. What
    // is taken from here by reference must not be kept over a reset.
    return columns_ ? *columns_ : columns_.emplace(object_, client_rect().width());
}

const Lines& Grid::lines() const {
    return lines_ ? *lines_ : lines_.emplace(object_);
}

Grid::Areas Grid::areas() const {
    // From top to bottom stand head, titles, rows, foot and charts. Head and foot take no height
    // without columns, while the titles always have theirs. With a client height of 400, a line
    // height of 17, head, foot and a chart, the bands take 20 each and the charts 200, which
    // leaves 140 for the rows.
    constexpr int32_t TALLER = 3, CHARTS_PERCENT = 50;
    const WsRect client = client_rect();
    const int32_t band = line_height() + TALLER;
    const auto height_of = [&](Band::Kind kind) {
        return columns().of({kind}).empty() ? 0 : band;
    };
    const int32_t charts = std::ranges::any_of(object_.definition().items, is_chart)
                               ? client.height() * CHARTS_PERCENT / 100
                               : 0;
    int32_t y = 0;
    const auto next = [&](int32_t height) {
        // Braces are evaluated from left to right, so the last `y` is already the new one and
        // serves as the bottom. For the same reason the areas below must be asked for in their
        // order on the screen.
        return WsRect{0, std::exchange(y, y + height), client.right, y};
    };
    const int32_t rows = client.height() - height_of(Band::Head) - band - height_of(Band::Foot) - charts;
    return {next(height_of(Band::Head)), next(band), next(std::max(rows, 0)), next(height_of(Band::Foot)),
            next(charts)};
}

// They stand side by side, and share the width.
std::vector<Place> Grid::chart_places(const WsRect& area) const {
    const Definition& definition = object_.definition();
    const auto count = static_cast<int32_t>(std::ranges::count_if(definition.items, is_chart));
    std::vector<Place> places;
    for (int32_t index = 0; const RbColumn number : definition.layout) {
        if (is_chart(definition.item(number))) {
            // Each edge is reckoned from the whole width, so rounding leaves no gap: three charts
            // in 100 pixels take 0 to 33, 33 to 66 and 66 to 100.
            places.push_back({number, area.width() * index / count, area.width() * (index + 1) / count});
            ++index;
        }
    }
    return places;
}

WsRect Grid::chart_rect(RbColumn chart) const {
    const WsRect area = areas().charts;
    for (const Place& place : chart_places(area)) {
        if (place.item == chart)
            return {place.left, area.top, place.right, area.bottom};
    }
    return {};
}

WsRect Grid::cursor_rect() const {
    const std::optional<Line> line = lines().of_row(object_.cursor().row);
    const Place* column = columns().find(object_.cursor().column);
    // Empty if the row has no line, as in a collapsed group, or the column has no place.
    return line && column ? to_client({column->left, line->top, column->right, line->bottom}) : WsRect{};
}

const Item* Grid::current_field() const {
    const auto [row, column] = object_.cursor();
    // The object must be alive before its lines and definition are asked for, hence the order of
    // the tests.
    const Item* field =
        column && object_.alive() && lines().of_row(row) ? &object_.definition().item(column) : nullptr;
    return field && field->is_editable() ? field : nullptr;
}

Hit Grid::hit_at(WsPoint point) const {
    const Areas all = areas();
    Hit hit;
    WsRect line;
    if (all.titles.contains(point)) {
        hit = {.band = Band{Band::Head}, .is_title = true};
        line = all.titles;
    } else if (all.head.contains(point) || all.foot.contains(point)) {
        hit = {.band = Band{all.head.contains(point) ? Band::Head : Band::Foot}};
        line = all.head.contains(point) ? all.head : all.foot;
    } else if (const auto found = all.rows.contains(point) ? lines().at(to_content(point).y) : std::nullopt) {
        // Only top and bottom matter here. The sides come from the column below, and stay 0 where
        // the point is beside all columns.
        line = to_client({0, found->top, 0, found->bottom});
        hit = {.band = found->band(),
               .row = found->row,
               .is_fold_sign = found->level && fold_sign(line, found->level).contains(point)};
    }
    for (const Place& chart : chart_places(all.charts)) {
        if (const WsRect rect = {chart.left, all.charts.top, chart.right, all.charts.bottom};
            rect.contains(point))
            return {.item = chart.item, .rect = rect};
    }
    // Columns are kept in scrolled coordinates: at a scroll position of 30, a point at 50 is
    // looked for at 80, and the place found is moved back by 30.
    const int32_t shift = scroll_origin().x;
    // The titles belong to the columns of the default band, though the hit tells Band::Head.
    if (const Place* place =
            hit.band ? columns().at(hit.is_title ? Band{} : *hit.band, point.x + shift) : nullptr) {
        hit.item = place->item;
        hit.is_button = !hit.is_title && object_.definition().item(hit.item).kind == ItemKind::Button;
        hit.rect = {place->left - shift, line.top, place->right - shift, line.bottom};
    }
    return hit;
}

// --- Scrolling ---------------------------------------------------------------------------------------------

WsExtent Grid::extent() const {
    return {{columns().width(), lines().height()}, {1, line_height()}};
}

WsBarUse Grid::bar_use(WsBar bar) const {
    return bars_ & (bar == WsBar::Horizontal ? WS_HSCROLL : WS_VSCROLL) ? WsBarUse::WhenNeeded
                                                                        : WsBarUse::Never;
}

void Grid::set_bars(uint32_t wanted) {
    bars_ = wanted & BARS;
    editor_.close(); // It is opened anew, with the control's direction of reading.
    unsettle();
    settle();
}

void Grid::on_scroll(WsBar bar, uintptr_t wparam) {
    // The scroll range must be current before the bar's position is used. Without live scrolling
    // the dragging of the thumb is passed over, and the view moves when it is let go.
    settle();
    if (ws_low(wparam) != SB_THUMBTRACK || has_style(FN_ROWBOARD_DATA::LIVE_SCROLLING))
        WsScrolledControl::on_scroll(bar, wparam);
}

void Grid::on_scrolled(WsPoint before) {
    invalidate();
    // Called directly and not left to settle(), so that the editor moves along with its cell. This
    // comes before the events, whose scripts thus find it in place.
    settle_editor();
    close_list();
    const WsPoint now = scroll_origin(); // The event for the text may have scrolled too.
    if (const std::optional<Line> top = lines().at(now.y); now.y != before.y)
        object_.notify(RbEvent::ScrollVertical, {top ? top->row : 0});
    if (constexpr int32_t ONLY_PANE = 1; now.x != before.x)
        object_.notify(RbEvent::ScrollHorizontal, {FN_ConvertUnits(now.x, FN_X_PIXELS_TO_UNITS), ONLY_PANE});
}

// A scroll bar that comes or goes is no event.
void Grid::on_resize(WsSize size) {
    // The width for the columns changes also when just a scroll bar comes. If the client shrinks
    // from 300 to 283 within the same outer size, the columns are built anew, but the list stays
    // and no event is sent.
    columns_.reset();
    unsettle();
    const WsSize outer = ws_window_rect(window()).size();
    if (std::exchange(outer_size_, outer) == outer)
        return;
    list_.close();
    const int32_t kind = ws_is_minimized(window())   ? SIZE_MINIMIZED
                         : ws_is_maximized(window()) ? SIZE_MAXIMIZED
                                                     : SIZE_RESTORED;
    object_.notify(RbEvent::Resize, {kind, fn_units_across(size.width), fn_units_down(size.height)});
}

// --- Painting ----------------------------------------------------------------------------------------------

void Grid::paint(WsPainter& painter) {
    const Areas all = areas();
    const Activity activity = {!enabled(), has_focus_, hot_, pressed_};
    const LinePainter look(object_, columns(), painter, -scroll_origin().x, activity);

    const WsRect seen = painter.clip_box().intersected(all.rows);
    // Turns a line's place into one on the window: with the rows' area at 40 and a scroll position
    // of 100 it is -60, so the line at 100 is drawn at 40.
    const int32_t shift = all.rows.top - scroll_origin().y;
    int32_t y = seen.top;
    for (const WsPainter::Clip clip = painter.clip_to(all.rows); y < seen.bottom;) {
        const std::optional<Line> line = lines().at(y - shift);
        // Behind the last line, or once `look` is outdated, the rest is filled with the background
        // and no further line is drawn.
        if (!line || look.is_outdated()) {
            painter.fill({seen.left, y, seen.right, seen.bottom}, ws_color(COLOR_WINDOW));
            break;
        }
        y = line->bottom + shift;
        look.line({0, line->top + shift, all.rows.right, y}, *line);
    }
    if (painter.visible(all.head))
        look.summary(all.head, Band::Head);
    if (painter.visible(all.titles))
        look.titles(all.titles);
    if (painter.visible(all.foot))
        look.summary(all.foot, Band::Foot);
    for (const Place& chart : painter.visible(all.charts) ? chart_places(all.charts) : std::vector<Place>()) {
        if (look.is_outdated())
            break;
        const WsRect rect = {chart.left, all.charts.top, chart.right, all.charts.bottom};
        // A chart is clipped to its own place, so that it can't paint over its neighbour.
        const WsPainter::Clip clip = painter.clip_to(rect);
        painter.fill(rect, ws_color(COLOR_WINDOW));
        draw_chart(object_, chart.item, painter, rect);
        painter.frame(rect, ws_color(COLOR_LINE), BF_TOP);
    }
}

// --- Positions ---------------------------------------------------------------------------------------------

void op::set_style(Object& object, uint32_t style) {
    // The whole style may be passed, as set_bars keeps only the bits of the two bars. Without a
    // grid nothing happens.
    if (Grid* grid = Grid::of(object))
        grid->set_bars(style);
}

// The control blends the grid's picture with what lies behind it.
void op::set_transparency(Object& object, int32_t) {
    ws_invalidate(object.window);
}

int32_t op::crosstab_dialog(Object&) {
    return 0;
}

} // namespace rbe
