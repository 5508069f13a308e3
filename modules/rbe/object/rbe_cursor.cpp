// The current cell: its edit, and its moves.
#include "core/context/obcontext.h"
#include "host/descriptors/fnctldata.h"
#include "numbers/fields.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_texts.h"
#include "ws/dialogs/ws_message_box.h"

#include <algorithm>

namespace rbe {
namespace {

// Follows a row while scripts run.
class Watch {
public:
    // The mark is taken here, so a Watch has to be built before the first event or test runs. A
    // row number kept from then could later mean another row.
    Watch(Object& object, int32_t row) : object_(object), mark_(object.rows().mark(row)) {}

    // The mark is looked up again at each call, so callers ask anew after every event instead of
    // keeping the answer. It is also 0 when the object can't go on.
    int32_t row(RbBuffer buffer = RbBuffer::Current) const { // 0 when it has gone
        return object_.can_go_on() ? object_.rows().find(mark_, buffer) : 0;
    }

private:
    Object& object_;
    RowMark mark_;
};

// The ItemError event comes first, and a script that answers 1 shows no box. The row is looked up
// again afterwards, as the script may have removed it. The column's own complaint is used only for
// a broken test; text that couldn't be read gets the general message.
void complain(Object& object, const Watch& watch, RbColumn column, const Text& text, bool broke_the_rule) {
    constexpr int32_t NO_BOX = 1;
    if (object.notify(RbEvent::ItemError, {watch.row(), Member{column}, text}) == NO_BOX || !watch.row())
        return;
    const Item& field = object.definition().item(column);
    const Text message = broke_the_rule && !field.complaint.empty()
                             ? field.complaint
                             : shr_text(ShrText::InvalidValue, {text, field.title});
    tell_person(object, message);
}

// True means the edit is settled and the cursor may leave, false that it should stay. The text is
// read, tested, offered to ItemChanged and only then stored, so a script can still refuse it.
bool accept_text(Object& object, const Text& edit) {
    constexpr int32_t REFUSE = 1, RESTORE = 2;
    const auto [row, column] = object.cursor();
    const Text text = plain_figures(object.definition().item(column), edit);
    const Watch watch(object, row);
    const std::optional<Value> value = read_value(*object.culture, object.definition().item(column), text);
    const Value old = item_value(object, row, column);
    // Typing 1.50 over 1.5 is no change: the test and ItemChanged are skipped, and the row isn't
    // written to.
    const bool is_same = text == plain_text(*object.culture, old) || (value && compare(*value, old) == 0);

    const bool broke_the_rule = !is_same && value && !passes_test(object, row, column, *value);
    // Only a readable value that differs and passes its test starts with 0. ItemChanged is raised
    // for no other, and its answer then takes the place of the 0.
    int32_t answer = is_same ? RESTORE : value && !broke_the_rule ? 0 : REFUSE;
    if (answer == 0 && watch.row())
        answer = object.notify(RbEvent::ItemChanged, {watch.row(), Member{column}, text});
    if (!watch.row()) {
        const int32_t hidden = watch.row(RbBuffer::Filtered); // The event may have filtered the rows.
        // An answer other than REFUSE or RESTORE can only have come by way of the 0 above, so the
        // value is certain to be there. The same holds for the other store below.
        if (hidden && answer != REFUSE && answer != RESTORE)
            object.rows().set(hidden, column, *value, RbBuffer::Filtered);
        return hidden && answer != REFUSE;
    }
    if (answer == REFUSE) {
        // The edit isn't cleared on this path, so what was typed stays there to be mended.
        complain(object, watch, column, text, broke_the_rule);
        return false;
    }
    if (answer != RESTORE)
        object.rows().set(watch.row(), column, *value);
    // A script may have moved the cursor during ItemChanged. The edit then belongs to another cell
    // and must stay.
    if (object.cursor() == Cell{watch.row(), column})
        object.set_edit(std::nullopt);
    return true;
}

} // namespace

void tell_person(Object& object, const Text& message) {
    const Text title = FN_FieldGetAppString(object.ctx, fields::application::rbmessagetitle);
    const WaitingScope waiting(object.ctx);
    ws_message_box(object.view ? ws_top_level(object.window) : 0, message,
                   title.empty() ? u"Rowboard" : title, MB_ICONEXCLAMATION);
}

// The lowest tab order wins, and the lower column number among equals: with orders 20, 10, 10 the
// answer is column 2. It is 0 when no field can be edited.
RbColumn first_editable(const Definition& definition) {
    RbColumn first = 0;
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        const Item& field = definition.item(number);
        if (field.is_editable() && (!first || field.tab_order < definition.item(first).tab_order))
            first = number;
    }
    return first;
}

// An edit under way goes before the stored value, so scripts read what is being typed.
Text cell_text(Object& object) {
    const auto [row, column] = object.cursor();
    return object.edit ? *object.edit
           : column    ? plain_text(*object.culture, item_value(object, row, column))
                       : u"";
}

// What an event of the acceptance does with the cursor doesn't begin a second one.
bool accept_edit(Object& object) {
    // This comes before the edit is looked at, so that text the view still hands over is accepted
    // too.
    if (object.view && !object.is_accepting)
        object.view->finish_typing();
    // Having nothing to accept counts as success, so callers needn't check for an edit first.
    if (!object.edit || object.is_accepting || !object.cursor().row || !object.cursor().column)
        return true;
    object.is_accepting = true;
    // The copy is needed because scripts run by the acceptance may replace or clear the object's
    // edit while the text is still in use.
    const bool accepted = accept_text(object, Text(*object.edit));
    object.is_accepting = false;
    return accepted;
}

// Accepts the edit, asks RowFocusChanging if the row changes, places the cursor and then announces
// it. Scripts run between these steps, so the target is looked up anew each time: if one deletes
// row 2 on the way to row 8, the target becomes row 7.
bool move_to(Object& object, Cell cell) {
    constexpr int32_t REFUSE = 1;
    if (cell == object.cursor())
        return true;
    if (!object.rows().has(cell.row))
        return false;
    const Watch edited(object, object.cursor().row);
    const Watch target(object, cell.row);
    // What was typed into a row that a script has deleted meanwhile can't be mended, and keeps nobody there.
    if ((!accept_edit(object) && edited.row()) || !target.row())
        return false;
    if (target.row() != object.cursor().row &&
        (object.notify(RbEvent::RowFocusChanging, {object.cursor().row, target.row()}) == REFUSE ||
         !target.row()))
        return false;
    object.put_cursor({target.row(), cell.column});
    if (object.view)
        object.view->uncover_cursor();
    object.announce_current_row();
    // The announcement of the row may itself have moved the cursor. The column is then not
    // announced, as the cursor no longer stands there.
    if (cell.column && object.cursor() == Cell{target.row(), cell.column})
        object.notify(RbEvent::ItemFocusChanged, {target.row(), Member{cell.column}});
    return target.row();
}

// --- Positions ---------------------------------------------------------------------------------------------

int32_t op::accept(Object& object) {
    return outcome(accept_edit(object));
}

int32_t op::edit_text_length(Object& object) {
    return static_cast<int32_t>(cell_text(object).size());
}

int32_t op::edit_text(Object& object, char16_t* text, uint32_t size) {
    return hand_over(cell_text(object), text, size);
}

int32_t op::set_edit_text(Object& object, const char16_t* text) {
    if (!object.cursor().row || !object.cursor().column)
        return RB_FAILED;
    // The text is only put in place here. It is read and tested when the edit is accepted.
    object.set_edit(text);
    return 1;
}

int32_t op::current_row(Object& object) {
    return object.cursor().row;
}

int32_t op::current_column(Object& object) {
    return object.cursor().column;
}

int32_t op::window_column(Object& object) {
    return current_column(object);
}

const char16_t* op::current_column_name(Object& object) {
    return object.cursor().column ? object.definition().item(object.cursor().column).name.c_str() : nullptr;
}

int32_t op::clicked_row(Object& object) {
    return object.clicked.row;
}

int32_t op::clicked_column(Object& object) {
    return object.clicked.column;
}

// The column is kept. Row 0 is refused, while the current row counts as a successful move without
// any event.
int32_t op::set_row(Object& object, int32_t row) {
    const bool moved = row && move_to(object, {row, object.cursor().column});
    if (moved && object.view) // The current row may be hidden too.
        object.view->uncover_cursor();
    return outcome(moved);
}

int32_t op::set_window_row(Object& object, int32_t row) {
    return set_row(object, row);
}

int32_t op::set_column(Object& object, RbColumn column) {
    if (!object.definition().has(column) || !object.definition().item(column).is_editable())
        return RB_FAILED;
    // Without a current row the column is set directly. The move below then finds the cursor
    // already there and succeeds without events.
    if (!object.cursor().row)
        object.put_cursor({0, column});
    return outcome(move_to(object, {object.cursor().row, column}));
}

int32_t op::set_window_column(Object& object, RbColumn column) {
    return set_column(object, column);
}

// Where nothing is shown, a page is a row.
int32_t op::scroll(Object& object, RbScroll how, int32_t row) {
    if (object.view)
        return object.view->scroll(how, row);
    if (how != RbScroll::ToRow)
        row = object.cursor().row + (how == RbScroll::NextRow || how == RbScroll::NextPage ? 1 : -1);
    // The upper bound is applied last: of 10 rows, 12 gives 10 and -3 gives 1, but with no rows
    // the result is 0, which set_row refuses.
    row = std::min(std::max(row, 1), object.rows().count());
    return set_row(object, row) < 0 ? RB_FAILED : object.cursor().row;
}

} // namespace rbe
