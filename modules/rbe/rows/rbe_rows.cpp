/*
 * Keeps rows as slots in the columns, with a head for each slot and a list of slots for each
 * buffer, so that moving or sorting rows touches no values. A slot is made, then placed in a list;
 * it is taken out again before it is dropped, and only then can another row have it. Changes keep
 * the retrieved value, mark the item and bring the row's state up to date. While rows are being
 * sent to the database, values that were sent and then overwritten are remembered, so that
 * settle_sent can tell stored items from newer ones. Observers hear of changes to the current rows
 * through tell.
 */
#include "rbe/rows/rbe_rows.h"

#include "shr/services/shr_process.h"

#include <algorithm>
#include <utility>

namespace rbe {

// The epoch goes into each mark, so marks made by other rows, or before a reset, find nothing
// here.
Rows::Rows(std::vector<Column> columns) : columns_(std::move(columns)), epoch_(shr_next_unique_id()) {}

// --- Reading -----------------------------------------------------------------------------------------------

bool Rows::has_columns_of(const Rows& other) const {
    return std::ranges::equal(columns_, other.columns_, {}, &Column::type, &Column::type);
}

int32_t Rows::row_of_id(int32_t wanted, RbBuffer buffer) const {
    // Ids are given out in rising order from make, so in rows that haven't been moved the id is
    // often the row itself. Otherwise the whole buffer is searched, and 0 means that it isn't
    // there.
    if (has(wanted, buffer) && id(slot(wanted, buffer)) == wanted)
        return wanted;
    for (int32_t row = 1; row <= count(buffer); ++row) {
        if (id(slot(row, buffer)) == wanted)
            return row;
    }
    return 0;
}

RowMark Rows::mark(int32_t row, RbBuffer buffer) const {
    return has(row, buffer) ? RowMark{epoch_, id(slot(row, buffer)), row} : RowMark{};
}

int32_t Rows::find(const RowMark& mark, RbBuffer buffer) const {
    if (mark.epoch != epoch_)
        return 0;
    return has(mark.row, buffer) && id(slot(mark.row, buffer)) == mark.id ? mark.row
                                                                          : row_of_id(mark.id, buffer);
}

// --- Making rows -------------------------------------------------------------------------------------------

Slot Rows::make(RbState state) {
    constexpr size_t LEAST_STEP = 8, LARGEST_STEP = 1024;
    if (last_id_ == INT32_MAX)
        throw std::bad_alloc();
    const Head head = {++last_id_, state, false};
    if (!free_.empty()) {
        // drop has cleared this slot in the columns, so it starts out null. The new id keeps marks
        // of the former row from finding this one.
        const Slot used_again = free_.back();
        free_.pop_back();
        heads_[used_again] = head;
        return used_again;
    }
    if (heads_.size() == room_) {
        // Room grows by its own size, but by at least 8 and at most 1024: 0, 8, 16, 32 and so on
        // to 1024, 2048, 3072.
        const size_t room = room_ + std::clamp(room_, LEAST_STEP, LARGEST_STEP);
        for (Column& column : columns_)
            column.make_room(room);
        // Set only when all the columns have grown; if one throws, the next call asks them for the
        // same size again.
        room_ = room;
    }
    heads_.push_back(head);
    return static_cast<Slot>(heads_.size() - 1);
}

Slot Rows::make_copy(const Rows& from, Slot original) {
    const Slot copy = make(RbState::New);
    copy_over(copy, from, original);
    return copy;
}

void Rows::copy_over(Slot slot, const Rows& from, Slot original) {
    for (RbColumn number = 1; number <= column_count(); ++number) {
        const Column& source = from.column(number);
        load_item(slot, number, source.value(original, true), source.value(original),
                  source.is_changed(original));
    }
    heads_[slot].state = from.state(original);
    heads_[slot].as_read = from.is_as_read(original);
}

void Rows::merge_over(Slot slot, const Rows& from, Slot original) {
    for (RbColumn number = 1; number <= column_count(); ++number) {
        // What the other row has changed wins. An item that only this row has changed is left
        // alone, with its own retrieved value. One changed in neither keeps its value here but
        // takes the other's retrieved one.
        const Column &source = from.column(number), &own = column(number);
        const bool is_changed = source.is_changed(original);
        if (is_changed || !own.is_changed(slot))
            load_item(slot, number, source.value(original, true),
                      is_changed ? source.value(original) : own.value(slot), is_changed);
    }
    Head& head = heads_[slot];
    head.state = is_modified(from.state(original)) ? RbState::Modified : head.state;
    head.as_read = head.as_read && from.is_as_read(original);
}

void Rows::load_item(Slot slot, RbColumn number, const Value& retrieved, const Value& value, bool changed) {
    Column& column = columns_[number - 1];
    overwritten_.erase({slot, number});
    // Without this an earlier KEPT flag would make keep_retrieved do nothing. For a retrieved 5
    // and a value 7, the 5 is stored and kept, then the 7 is stored over it. Equal values need no
    // kept copy.
    column.settle(slot);
    if (compare(retrieved, value) != 0) {
        column.store(slot, retrieved);
        column.keep_retrieved(slot);
    }
    column.store(slot, value);
    column.mark_changed(slot, changed);
}

int32_t Rows::place(std::span<const Slot> made, RbBuffer buffer, int32_t before) {
    // A row that doesn't exist means the end: with 5 rows, 0 becomes 6. The answer is the row at
    // which the first slot now stands.
    if (!has(before, buffer))
        before = count(buffer) + 1;
    list(buffer).insert(list(buffer).begin() + before - 1, made.begin(), made.end());
    ++version_;
    if (buffer == RbBuffer::Current && !made.empty())
        tell({RowChange::Inserted, before, static_cast<int32_t>(made.size())});
    return before;
}

// Both ends are included and must exist: 2 to 4 takes three rows. The slots keep their values and
// belong to no list, so the caller has to place or drop them.
std::vector<Slot> Rows::take(int32_t first, int32_t last, RbBuffer buffer) {
    const auto begin = list(buffer).begin() + first - 1, end = list(buffer).begin() + last;
    std::vector<Slot> taken(begin, end);
    list(buffer).erase(begin, end);
    ++version_;
    if (buffer == RbBuffer::Current)
        tell({RowChange::Removed, first, last - first + 1});
    return taken;
}

// The slots must be out of the lists already, as make may give them to new rows from now on.
void Rows::drop(std::span<const Slot> taken) {
    for (Column& column : columns_) {
        for (const Slot slot : taken)
            column.clear(slot);
    }
    for (const Slot slot : taken)
        forget_overwritten(slot);
    free_.insert(free_.end(), taken.begin(), taken.end());
}

// --- Changing rows -----------------------------------------------------------------------------------------

void Rows::set(int32_t row, RbColumn column, const Value& value, RbBuffer buffer) {
    const Slot changed = slot(row, buffer);
    // This and keep_retrieved save the value that is about to be overwritten, so both must come
    // before the store.
    keep_sent(changed, column);
    columns_[column - 1].keep_retrieved(changed);
    columns_[column - 1].store(changed, value);
    set_changed(changed, column, true);
    tell({RowChange::Values, row, 1});
}

void Rows::set_text(int32_t row, RbColumn column, TextView text) {
    keep_sent(slot(row), column);
    columns_[column - 1].keep_retrieved(slot(row));
    columns_[column - 1].store_text(slot(row), text);
    set_changed(slot(row), column, true);
    tell({RowChange::Values, row, 1});
}

void Rows::select(int32_t first, int32_t last, bool selected) {
    for (int32_t row = first; row <= last; ++row)
        heads_[slot(row)].selected = selected;
    tell({RowChange::Selection, first, last - first + 1});
}

void Rows::set_state(Slot slot, RbState state) {
    heads_[slot].state = state;
    // A modified state touches only the head. With New or Unchanged the present values become the
    // retrieved ones, and the marks of change go.
    if (is_modified(state))
        return;
    heads_[slot].as_read = false;
    forget_overwritten(slot);
    for (Column& column : columns_)
        column.settle(slot);
}

void Rows::set_changed(Slot slot, RbColumn column, bool changed) {
    columns_[column - 1].mark_changed(slot, changed);
    if (!changed)
        overwritten_.erase({slot, column});
    // When a mark is taken away, the row stays modified if another column still has one. A New row
    // goes to NewModified with its first change, and back to New with its last mark.
    const bool modified =
        changed || std::ranges::any_of(columns_, [&](const Column& each) { return each.is_changed(slot); });
    RbState& state = heads_[slot].state;
    if (is_new(state))
        state = modified ? RbState::NewModified : RbState::New;
    else
        state = modified ? RbState::Modified : RbState::Unchanged;
}

void Rows::settle(Slot slot) {
    if (is_modified(state(slot)))
        set_state(slot, RbState::Unchanged);
}

// Together the two lists must hold just the slots that these buffers had, since one left out would
// be neither in a buffer nor free.
void Rows::arrange(std::vector<Slot> current, std::vector<Slot> filtered) {
    list(RbBuffer::Current) = std::move(current);
    list(RbBuffer::Filtered) = std::move(filtered);
    tell({RowChange::Rearranged});
}

void Rows::reset() {
    std::vector<Column> columns;
    for (const Column& column : columns_)
        columns.emplace_back(column.type, column.places);
    replace_by(Rows(std::move(columns)));
}

void Rows::replace_by(Rows&& other) {
    // Observers and version are carried over before the move, so those who watch stay attached and
    // the version never falls back.
    other.observers = std::move(observers);
    other.version_ = version_;
    *this = std::move(other);
    tell({RowChange::Rearranged});
}

// --- Writing them to the database --------------------------------------------------------------------------

void Rows::begin_sending() {
    forget_sent();
    has_sent_ = true;
}

void Rows::forget_sent() {
    for (Head& head : heads_)
        head.sent = Sent::No;
    overwritten_.clear();
    has_sent_ = false;
}

void Rows::keep_sent(Slot slot, RbColumn column) {
    const Sent sent = heads_[slot].sent;
    // try_emplace leaves an entry that is there, so the value that was sent stays: if 5 is on its
    // way and a script sets 6 and then 7, the 5 is remembered.
    if (sent == Sent::Going || sent == Sent::Stored)
        overwritten_.try_emplace({slot, column}, columns_[column - 1].value(slot));
}

void Rows::forget_overwritten(Slot slot) {
    // Entries are ordered by slot and then column, so this range is all of the slot's.
    overwritten_.erase(overwritten_.lower_bound({slot, 0}), overwritten_.lower_bound({slot + 1, 0}));
}

void Rows::settle_sent() {
    // Taken out first, because settling, dropping and load_item below erase entries from the
    // member.
    const auto overwritten = std::exchange(overwritten_, {});
    std::vector<Slot> gone;
    std::erase_if(list(RbBuffer::Deleted), [&](Slot slot) {
        const bool goes = heads_[slot].sent == Sent::Deleted;
        if (goes)
            gone.push_back(slot);
        return goes;
    });
    drop(gone);
    for (const RbBuffer buffer : BUFFERS) {
        for (const Slot slot : slots(buffer)) {
            if (heads_[slot].sent == Sent::Stored) {
                settle(slot);
            } else if (heads_[slot].sent == Sent::Deleted) { // A script has taken it back meanwhile.
                // The order matters: New settles the items and clears their marks, and NewModified
                // then changes the state alone. The row has left the database, so it counts as a
                // new one with values.
                set_state(slot, RbState::New);
                set_state(slot, RbState::NewModified);
            }
        }
    }
    for (const auto& [item, stored] : overwritten) {
        const auto [slot, column] = item;
        const Value now = columns_[column - 1].value(slot);
        // Skips rows that weren't stored, dropped ones among them, and items that again have the
        // stored value. Otherwise, if 5 was stored and 6 set meanwhile, settling has made 6 the
        // retrieved value; now 5 becomes that, and 6 a change still to be sent.
        if (heads_[slot].sent != Sent::Stored || compare(stored, now) == 0)
            continue;
        load_item(slot, column, stored, now, true);
        set_changed(slot, column, true);
    }
    forget_sent();
}

void Rows::tell(const RowChange& change) {
    // The version moves before the observers are told, so they already see the new one. Selecting
    // rows changes no data and leaves it.
    version_ += change.kind != RowChange::Selection;
    for (RowObserver* observer : observers)
        observer->rows_changed(change);
}

} // namespace rbe
