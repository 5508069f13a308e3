// The grid under the mouse: clicks, buttons, the edges of titles, and what scripts ask of the pointer.
#include "host/descriptors/fnunits.h"
#include "rbe/database/rbe_database.h"
#include "rbe/grid/rbe_grid.h"
#include "rbe/grid/rbe_presentation.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "ws/draw/ws_icon.h"

namespace rbe {
namespace {

// A script that answers an event with this stops what the grid would do next.
constexpr int32_t PREVENT = 1;
constexpr int32_t NARROWEST_COLUMN = 12;

// A button retrieves with the arguments of the last time.
int32_t retrieve_again(Object& object) {
    // A copy is handed over, so the pointer doesn't lead into the object that the call is working
    // on.
    const RbArguments arguments = object.arguments;
    return op::retrieve(object, object.wants(RbEvent::RetrieveRow), &arguments);
}

// Outside the rows a button means the current one, and inserts at the end.
int32_t act(Object& object, Action action, int32_t row) {
    switch (action) {
    case Action::Nothing: break;
    case Action::Delete: return op::delete_row(object, row);
    case Action::Retrieve: return retrieve_again(object);
    case Action::Update: return op::update(object, false, false);
    case Action::Print: return op::print(object, false);
    case Action::Insert:
        // What has been typed must be accepted before another row comes in. If it isn't, nothing
        // is inserted, and the failure is the button's result.
        row = accept_edit(object) ? op::insert_row(object, row) : RB_FAILED;
        if (row > 0)
            move_to(object, {row, first_editable(object.definition())});
        return row;
    }
    return 0;
}

Hit hit_at_pointer(Object& object) {
    const Grid* grid = Grid::of(object);
    return grid ? grid->hit_at(ws_screen_to_client(object.window, ws_pointer_position())) : Hit{};
}

} // namespace

// --- What lies where ---------------------------------------------------------------------------------------

const Place* Grid::edge_at(WsPoint point) const {
    constexpr int32_t REACH = 4;
    if (!areas().titles.contains(point))
        return nullptr;
    const int32_t x = point.x + scroll_origin().x;
    // Looking a little to the left finds the column whose right edge is near, from both sides. For
    // an edge at 100, x = 102 asks at 98 and still gets that column; x = 96 gives 100 - 96 = 4 and
    // is caught, x = 95 gives 5 and isn't.
    const Place* column = columns().at({}, x - REACH);
    return column && column->right - x <= REACH ? column : nullptr;
}

Spot Grid::button_at(WsPoint point) const {
    const Hit hit = hit_at(point);
    // Item 0 stands for no button, and callers test for that.
    return hit.is_button ? Spot{hit.row, hit.item} : Spot{};
}

WsCursor Grid::cursor_at(WsPoint point) const {
    return edge_at(point)                   ? ws_stock_cursor(IDC_SIZEWE)
           : editor_.rect().contains(point) ? ws_stock_cursor(IDC_IBEAM)
                                            : 0;
}

int32_t Grid::report(RbEvent event, WsPoint point, const Hit& hit) {
    return object_.notify(
        event, {fn_units_across(point.x), fn_units_down(point.y), hit.event_row(), Member{hit.event_item()}});
}

// --- Pressing ----------------------------------------------------------------------------------------------

// A press scrolls a row or column that is cut into sight. The release and the second press of a double click
// mean what lay under the pointer before.
WsPoint Grid::before_scrolling(WsPoint point) const {
    const WsPoint moved = point - press_.point;
    // If a press at y = 190 scrolled the grid down by 15, what lay there is now at 190 - 15 = 175.
    // The correction holds only for a pointer that has hardly moved, and while both points are in
    // the viewport.
    const WsPoint now = point + press_.origin - scroll_origin();
    return std::max(std::abs(moved.x), std::abs(moved.y)) <= WS_DRAG_DISTANCE && viewport().contains(point) &&
                   viewport().contains(now)
               ? now
               : point;
}

void Grid::on_mouse_down(const WsMouseEvent& event) {
    // This has to be known before the list is closed, or a click on the button of an open list
    // would open it again.
    const bool had_list = list_.is_open(), is_left = event.button == WsButton::Left;
    close_list();
    if (event.button == WsButton::Middle || !object_.can_go_on())
        return;
    if (!has_focus_)
        ws_set_focus(window());
    // Calls from here on may run scripts, so can_go_on is asked again before the object is used
    // further.
    settle();
    if (!object_.can_go_on())
        return;
    // The edge of a title goes first: sizing a column raises no click event and doesn't move the
    // cursor.
    if (const Place* column = is_left ? edge_at(event.point) : nullptr)
        return begin_sizing(*column, event.point);

    // The second press of a double click keeps the first one's place, as that is what
    // before_scrolling compares with.
    if (!event.double_click)
        press_ = {event.point, scroll_origin()};
    WsMouseEvent meant = event;
    meant.point = before_scrolling(event.point);
    Hit hit = hit_at(meant.point);
    // The event may insert, delete or sort rows. The mark finds the same row again afterwards,
    // whatever its number is then.
    const RowMark mark = object_.rows().mark(hit.row);
    // This is set before the event, so that its script can already ask for it.
    object_.clicked = {hit.event_row(), object_.definition().has_field(hit.item) ? hit.item : RbColumn{0}};
    const RbEvent kind = is_left              ? event.double_click ? RbEvent::DoubleClicked : RbEvent::Clicked
                         : event.double_click ? RbEvent::RightDoubleClicked
                                              : RbEvent::RightButtonDown;
    if (report(kind, event.point, hit) == PREVENT || !is_left || !object_.can_go_on())
        return;
    // The row's new number goes into the hit. If the row is gone, the click has nothing left to
    // act on.
    if (hit.row && !(hit.row = object_.rows().find(mark)))
        return;
    settle();
    press(meant, hit, had_list);
}

void Grid::press(const WsMouseEvent& event, const Hit& hit, bool had_list) {
    if (hit.is_in_row()) {
        press_cell(event, hit, had_list);
    } else if (hit.row && !hit.is_button) {
        const Group group = {hit.row, hit.band->level};
        // A click on a group's line selects it. Its sign, or a double click anywhere on the line,
        // folds or unfolds it.
        if (!hit.is_fold_sign && !event.double_click)
            select(object_, group, true);
        else if (accept_edit(object_) && object_.rows().has(group.row) &&
                 group.level <= std::ssize(object_.definition().groups))
            fold(object_, group, !is_folded(object_, group));
    }
    // A box that an event has shown has taken the release.
    if (hit.is_button && (!hit.is_in_row() || object_.cursor().row == hit.row) &&
        ws_key_is_down(VK_LBUTTON)) {
        // With the capture the release arrives here even outside the window. In a row this comes
        // about only if the cursor could get there.
        ws_set_capture(window());
        hot_ = pressed_ = {hit.row, hit.item};
        invalidate();
    }
}

// The first click goes to a cell, and the next into its text. One that can't be edited only changes the row.
void Grid::press_cell(const WsMouseEvent& event, const Hit& hit, bool had_list) {
    const bool is_editable = hit.item && object_.definition().item(hit.item).is_editable();
    // A cell that can't be edited lends its row alone, and the cursor keeps its column.
    const Cell cell = {hit.row, is_editable ? hit.item : object_.cursor().column};
    const bool was_there = object_.cursor() == cell;
    // The move can be refused, or a script can send the cursor elsewhere. In both cases the click
    // ends here.
    if (!go_to(cell.row, cell.column) || object_.cursor() != cell || !object_.can_go_on())
        return;
    if (!is_editable) {
        reveal_ = Reveal::Row;
        return;
    }
    if (captured()) // The event has begun to drag the grid.
        return;
    const Item& field = object_.definition().item(cell.column);
    const bool is_on_button = has_drop_button(field) && event.point.x >= hit.rect.right - DROP_BUTTON_WIDTH;
    // In the current cell a click anywhere opens a list, while a calendar needs its button. In
    // another cell only the button of a list opens at once; that of a date needs a second click.
    if (was_there ? is_on_button || field.has_choices() : is_on_button && field.has_choices()) {
        // If this click has just closed the list of the same cell, it stays closed.
        if (!had_list || !was_there)
            drop_down();
    } else if (was_there && editor_.rect().contains(event.point) && ws_key_is_down(VK_LBUTTON)) {
        // The editor gets the press as its own, counted from its corner, so it can place the caret
        // or begin to mark text.
        editor_.give(event.double_click ? WM_LBUTTONDBLCLK : WM_LBUTTONDOWN,
                     MK_LBUTTON | (event.shift ? MK_SHIFT : 0u),
                     ws_pack(event.point - editor_.rect().origin()));
    }
}

void Grid::on_mouse_move(const WsMouseEvent& event) {
    WsScrolledControl::on_mouse_move(event);
    // Only a change of button is worth painting, not every move of the pointer.
    if (const Spot hot = button_at(event.point); std::exchange(hot_, hot) != hot)
        invalidate();
    if (object_.wants(RbEvent::MouseMove))
        report(RbEvent::MouseMove, event.point, hit_at(event.point));
}

void Grid::on_hover(bool inside) {
    if (!inside && std::exchange(hot_, {}).item)
        invalidate();
}

void Grid::on_mouse_up(const WsMouseEvent& event) {
    if (event.button == WsButton::Middle)
        return;
    if (dragging())
        return WsScrolledControl::on_mouse_up(event);
    // The copy comes first, because releasing the capture leads to on_capture_lost, which clears
    // pressed_.
    const Spot pressed = event.button == WsButton::Left ? pressed_ : Spot{};
    if (pressed.item)
        ws_release_capture();
    report(event.button == WsButton::Left ? RbEvent::LeftButtonUp : RbEvent::RightButtonUp, event.point,
           hit_at(before_scrolling(event.point)));
    // The button is looked up again after the event, which may have moved it. A release anywhere
    // else is no click.
    if (pressed.item && object_.can_go_on() && button_at(before_scrolling(event.point)) == pressed)
        click_button(pressed);
}

void Grid::on_capture_lost() {
    WsScrolledControl::on_capture_lost();
    // When something else takes the capture, the press is dropped without a click.
    pressed_ = {};
    invalidate();
}

void Grid::click_button(Spot spot) {
    const Item& button = object_.definition().item(spot.item);
    // The action is copied, as the script called next may replace the definition that the item
    // belongs to.
    const Action action = button.action;
    // A button outside the rows gets a mark of row 0, and so passes the check for a row that is
    // gone.
    const RowMark mark = object_.rows().mark(button.band.kind == Band::Row ? spot.row : 0);
    if (object_.notify(RbEvent::ButtonClicking, {spot.row, Member{spot.item}}) == PREVENT ||
        !object_.can_go_on())
        return;
    const int32_t row = mark.row ? object_.rows().find(mark) : 0;
    if (mark.row && !row)
        return;
    const bool asks_database = action == Action::Retrieve || action == Action::Update;
    // An old error is wiped first, so that one found afterwards comes from this action.
    if (asks_database)
        object_.database().error = {};
    const int32_t result = act(object_, action, row);
    if (!object_.can_go_on())
        return;
    // A script that doesn't hear of it can't tell that nothing was saved.
    const Text error = asks_database ? object_.database().error.text : Text();
    if (!error.empty() && !object_.wants(RbEvent::DbError))
        tell_person(object_, error);
    // Buttons outside the rows report the row they were pressed with, for a group its first.
    if (object_.can_go_on())
        object_.notify(RbEvent::ButtonClicked, {row ? row : spot.row, result, Member{spot.item}});
}

// A script that hears the right button has a menu of its own.
bool Grid::show_edit_menu(const WsMessage& message) {
    const WsPoint point = ws_screen_to_client(window(), ws_unpack_point(message.lparam));
    if (object_.wants(RbEvent::RightButtonDown) || !editor_.rect().contains(point))
        return false;
    // The point was converted only for the test. The message goes on with its position as it came,
    // in screen pixels.
    editor_.give(message.number, editor_.window(), message.lparam);
    return true;
}

// --- The widths of columns ---------------------------------------------------------------------------------

// All columns keep the widths that they have now, or the edge would run away from the pointer.
void Grid::begin_sizing(const Place& column, WsPoint point) {
    sized_ = column.item;
    // The base is where the pointer would be at width 0. A press at 203 on a column 80 wide gives
    // 123, so at 223 the width is 100, and at 130 it is 12 instead of 7.
    sizing_base_ = point.x - (column.right - column.left);
    object_.change_definition([&](Definition& changed) {
        for (const Place& each : columns().of({}))
            changed.item(each.item).width = FN_ConvertUnits(each.right - each.left, FN_X_PIXELS_TO_UNITS);
    });
    begin_drag(point);
}

void Grid::on_drag(WsPoint point) {
    const int32_t width =
        FN_ConvertUnits(std::max(point.x - sizing_base_, NARROWEST_COLUMN), FN_X_PIXELS_TO_UNITS);
    // Several positions may give the same width in units, and the definition is then left as it
    // is.
    if (width != object_.definition().item(sized_).width)
        object_.change_definition([&](Definition& changed) { changed.item(sized_).width = width; });
}

// --- Positions ---------------------------------------------------------------------------------------------

OB_OBJECT* op::at_point(Object& object, int32_t x, int32_t y, int32_t* row) {
    const Grid* grid = Grid::of(object);
    // Without a grid the empty hit still fills both results, so the caller's row is written in any
    // case.
    const Hit hit = grid ? grid->hit_at({x, y}) : Hit{};
    *row = hit.event_row();
    return object.member(hit.event_item());
}

void op::band_at_pointer(Object& object, RbPointerText* text) {
    // The order must be that of Band::Kind, which is the index. Over the third group row the text
    // is the band's name, a tab and the row's number; over no band it is left untouched.
    constexpr const char16_t* NAMES[] = {u"row", u"head", u"group", u"foot"};
    if (const Hit hit = hit_at_pointer(object); hit.band)
        hand_over(NAMES[hit.band->kind] + (u"\t" + number_text(hit.row)), text);
}

void op::item_at_pointer(Object& object, RbPointerText* text) {
    // Where there is no item the caller's text stays as it was.
    if (const Hit hit = hit_at_pointer(object); hit.item)
        hand_over(object.definition().item(hit.item).name + u"\t" + number_text(hit.row), text);
}

} // namespace rbe
