// The positions that count, add, remove, move and mark rows.
#include "rbe/database/rbe_database.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"

#include <algorithm>

namespace rbe {
namespace {

template <class Test>
int32_t next_row(const Rows& rows, int32_t after, RbBuffer buffer, Test test) {
    if (after < 0)
        return RB_FAILED;
    for (int32_t passed = after; passed < rows.count(buffer); ++passed) {
        if (test(rows.slot(passed + 1, buffer)))
            return passed + 1;
    }
    return 0;
}

// An end beyond the last row means that one.
bool limit(const Rows& rows, int32_t start, int32_t& end, RbBuffer buffer) {
    end = std::min(end, rows.count(buffer));
    return start >= 1 && start <= end;
}

// For its new owner a copy is a new row, with all its values still to be written.
Slot copy_as_new(Rows& to, const Rows& from, Slot original) {
    const Slot copy = to.make(RbState::NewModified);
    for (RbColumn number = 1; number <= to.column_count(); ++number)
        to.load(copy, number, from.column(number).value(original));
    return copy;
}

// The rows change nothing but their places, so the current row stays current.
void move_within(Rows& rows, int32_t start, int32_t end, int32_t before) {
    std::vector<Slot> order = rows.slots(RbBuffer::Current);
    const auto first = order.begin() + start - 1, last = order.begin() + end;
    const auto target = rows.has(before) ? order.begin() + before - 1 : order.end();
    if (target < first)
        std::rotate(target, first, last);
    else if (target > last)
        std::rotate(first, last, target);
    rows.arrange(std::move(order), rows.slots(RbBuffer::Filtered));
}

} // namespace

// --- Counting and finding ----------------------------------------------------------------------------------

int32_t op::row_count(Object& object) {
    return object.rows().count();
}

int32_t op::deleted_count(Object& object) {
    return object.rows().count(RbBuffer::Deleted);
}

int32_t op::filtered_count(Object& object) {
    return object.rows().count(RbBuffer::Filtered);
}

int32_t op::modified_count(Object& object) {
    const Rows& rows = object.rows();
    const auto modified_in = [&](RbBuffer buffer) {
        return std::ranges::count_if(rows.slots(buffer),
                                     [&](Slot slot) { return is_modified(rows.state(slot)); });
    };
    return static_cast<int32_t>(modified_in(RbBuffer::Current) + modified_in(RbBuffer::Filtered));
}

int32_t op::next_modified(Object& object, int32_t row, RbBuffer buffer) {
    const Rows& rows = object.rows();
    return next_row(rows, row, buffer, [&](Slot slot) { return is_modified(rows.state(slot)); });
}

int32_t op::row_id(Object& object, int32_t row, RbBuffer buffer) {
    return object.rows().mark(row, buffer).id;
}

int32_t op::row_of_id(Object& object, int32_t id, RbBuffer buffer) {
    return object.rows().row_of_id(id, buffer);
}

// It begins at the row and column given, and leaves the row 0 when there is nothing more.
RbStatus op::find_required(Object& object, RbBuffer buffer, int32_t* row, RbColumn* column,
                           RbColumnName* name, bool changed_only) {
    const Rows& rows = object.rows();
    RbColumn number = std::max<RbColumn>(*column, 1);
    for (*row = std::max(*row, 1); *row <= rows.count(buffer); ++*row, number = 1) {
        const Slot slot = rows.slot(*row, buffer);
        for (; number <= rows.column_count() && (!changed_only || is_modified(rows.state(slot))); ++number) {
            const Item& field = object.definition().item(number);
            if (field.needed && rows.column(number).is_null(slot)) {
                *column = number;
                hand_over(field.name, name);
                return RB_DONE;
            }
        }
    }
    *row = *column = 0;
    return RB_DONE;
}

// --- Selection ---------------------------------------------------------------------------------------------

int32_t op::select_row(Object& object, int32_t row, bool selected) {
    Rows& rows = object.rows();
    if (row && !rows.has(row))
        return RB_FAILED;
    rows.select(row ? row : 1, row ? row : rows.count(), selected);
    return 1;
}

int32_t op::is_selected(Object& object, int32_t row) {
    return object.rows().has(row) && object.rows().is_selected(object.rows().slot(row));
}

int32_t op::next_selected(Object& object, int32_t row) {
    const Rows& rows = object.rows();
    return next_row(rows, row, RbBuffer::Current, [&](Slot slot) { return rows.is_selected(slot); });
}

// --- States ------------------------------------------------------------------------------------------------

int32_t op::item_status(Object& object, int32_t row, RbColumn column, RbBuffer buffer) {
    const Rows& rows = object.rows();
    if (!rows.has(row, buffer) || (column && !object.definition().has_field(column)))
        return RB_FAILED;
    const Slot slot = rows.slot(row, buffer);
    const RbState state = !column                                ? rows.state(slot)
                          : rows.column(column).is_changed(slot) ? RbState::Modified
                                                                 : RbState::Unchanged;
    return static_cast<int32_t>(state);
}

int32_t op::set_item_status(Object& object, int32_t row, RbColumn column, RbBuffer buffer, RbState state) {
    Rows& rows = object.rows();
    if (item_status(object, row, column, buffer) < 0 ||
        state > (column ? RbState::Modified : RbState::NewModified))
        return RB_FAILED;
    if (column)
        rows.set_changed(rows.slot(row, buffer), column, state == RbState::Modified);
    else
        rows.set_state(rows.slot(row, buffer), state);
    return 1;
}

// After an `Update` that has left the states alone this settles what that has written.
int32_t op::reset_update(Object& object) {
    Rows& rows = object.rows();
    if (rows.has_sent()) {
        rows.settle_sent();
        return 1;
    }
    rows.drop(rows.take(1, rows.count(RbBuffer::Deleted), RbBuffer::Deleted));
    for (const RbBuffer buffer : BUFFERS) {
        for (const Slot slot : rows.slots(buffer))
            rows.settle(slot);
    }
    return 1;
}

// --- Adding and removing -----------------------------------------------------------------------------------

int32_t op::insert_row(Object& object, int32_t before) {
    if (before < 0)
        return RB_FAILED;
    retrieve_choices_for_new_rows(object);
    if (!object.alive())
        return RB_FAILED;
    const Slot slot = make_new_row(object.definition(), object.rows());
    const RowMark mark = object.rows().mark(object.rows().place({&slot, 1}, RbBuffer::Current, before));
    object.announce_current_row();
    const int32_t row = object.alive() ? object.rows().find(mark) : 0;
    return row ? row : RB_FAILED;
}

int32_t op::delete_row(Object& object, int32_t row) {
    Rows& rows = object.rows();
    row = row ? row : object.cursor().row;
    if (!rows.has(row))
        return RB_FAILED;
    const std::vector<Slot> taken = rows.take(row, row, RbBuffer::Current);
    rows.load_selection(taken.front(), false);
    if (is_new(rows.state(taken.front())) && !rows.is_stored(taken.front()))
        rows.drop(taken);
    else
        rows.place(taken, RbBuffer::Deleted);
    object.announce_current_row();
    return 1;
}

int32_t op::discard_rows(Object& object, int32_t start, int32_t end, RbBuffer buffer) {
    Rows& rows = object.rows();
    if (!limit(rows, start, end, buffer))
        return RB_FAILED;
    rows.drop(rows.take(start, end, buffer));
    object.announce_current_row();
    return 1;
}

int32_t op::transfer_rows(Object& object, int32_t start, int32_t end, RbBuffer buffer, RbHandle handle,
                          int32_t before, RbBuffer target_buffer, RbTransfer how) {
    const Hold target(Object::of(handle));
    if (target)
        retrieve_choices_for_new_rows(*target);
    Rows& from = object.rows();
    if (!object.alive() || !target || !target->alive() || !from.has_columns_of(target->rows()) ||
        !limit(from, start, end, buffer) || target_buffer > RbBuffer::Filtered || before < 0)
        return RB_FAILED;
    Rows& to = target->rows();
    if (how == RbTransfer::Move && &from == &to && buffer == RbBuffer::Current && target_buffer == buffer) {
        move_within(to, start, end, before);
        return 1;
    }
    std::vector<Slot> arriving;
    if (how == RbTransfer::Move && &from == &to) {
        if (buffer == target_buffer && before > start)
            before = std::max(before - (end - start + 1), start);
        arriving = from.take(start, end, buffer);
    } else {
        for (int32_t row = start; row <= end; ++row) {
            const Slot original = from.slot(row, buffer);
            arriving.push_back(how == RbTransfer::Move ? to.make_copy(from, original)
                                                       : copy_as_new(to, from, original));
        }
        if (how == RbTransfer::Move)
            from.drop(from.take(start, end, buffer));
    }
    to.place(arriving, target_buffer, before);
    object.announce_current_row();
    target->announce_current_row();
    return 1;
}

int32_t op::reset(Object& object) {
    object.rows().reset();
    object.announce_current_row();
    return 1;
}

// --- Sharing -----------------------------------------------------------------------------------------------

RbStatus op::share(Object& object, RbHandle handle) {
    const Hold secondary(Object::of(handle));
    if (secondary)
        retrieve_choices_for_new_rows(*secondary);
    if (!object.alive() || !secondary || !secondary->alive() || &*secondary == &object ||
        !object.rows().has_columns_of(secondary->rows()))
        return RB_FAILED;
    object.share_with(*secondary);
    secondary->announce_current_row();
    return RB_DONE;
}

RbStatus op::share_off(Object& object) {
    object.stop_sharing();
    return RB_DONE;
}

} // namespace rbe
