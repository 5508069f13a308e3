// A set of rows in its three buffers. Several objects may share one. Nothing here runs a script.
//
// A buffer is a list of slots, so rows move without their values. Rows and columns count from 1, and those
// given must exist.
#pragma once

#include "rbe/rows/rbe_column.h"

#include <map>
#include <span>

namespace rbe {

// What has happened in the current buffer.
struct RowChange {
    enum Kind {
        Inserted,
        Removed,
        Values,
        Selection,
        Rearranged, // Any row may be anywhere, or gone.
    };

    Kind kind;
    int32_t first = 1;
    int32_t count = 0;
};

// An observer is told when the change is complete. It may read the rows, and runs no script.
class RowObserver {
public:
    virtual void rows_changed(const RowChange& change) = 0;

protected:
    ~RowObserver() = default;
};

// By this a row is found again after a script has run.
struct RowMark {
    uint32_t epoch = 0; // No two sets have the same, and a reset begins another.
    int32_t id = 0;
    int32_t row = 0; // where it was

    bool is_same_row(const RowMark& other) const { return epoch == other.epoch && id == other.id; }
};

constexpr RbBuffer BUFFERS[] = {RbBuffer::Current, RbBuffer::Deleted, RbBuffer::Filtered};

constexpr bool is_new(RbState state) {
    return state == RbState::New || state == RbState::NewModified;
}

constexpr bool is_modified(RbState state) {
    return state == RbState::Modified || state == RbState::NewModified;
}

class Rows {
public:
    explicit Rows(std::vector<Column> columns);

    // --- Reading -------------------------------------------------------------------------------------------

    RbColumn column_count() const { return static_cast<RbColumn>(columns_.size()); }
    const Column& column(RbColumn number) const { return columns_[number - 1]; }
    bool has_columns_of(const Rows& other) const; // by their types

    // One can ask with any numbers: a buffer that doesn't exist has no rows.
    int32_t count(RbBuffer buffer = RbBuffer::Current) const {
        return buffer <= RbBuffer::Filtered ? static_cast<int32_t>(slots(buffer).size()) : 0;
    }
    bool has(int32_t row, RbBuffer buffer = RbBuffer::Current) const {
        return row >= 1 && row <= count(buffer);
    }
    int32_t row_of_id(int32_t id, RbBuffer buffer) const; // 0 for none

    const std::vector<Slot>& slots(RbBuffer buffer) const { return buffers_[static_cast<size_t>(buffer)]; }
    Slot slot(int32_t row, RbBuffer buffer = RbBuffer::Current) const { return slots(buffer)[row - 1]; }

    int32_t id(Slot slot) const { return heads_[slot].id; }
    RbState state(Slot slot) const { return heads_[slot].state; }
    bool is_selected(Slot slot) const { return heads_[slot].selected; }
    // All retrieved values are what the database has given. After a change was written it may hold others:
    // rounded ones, or those of a trigger.
    bool is_as_read(Slot slot) const { return heads_[slot].as_read; }

    RowMark mark(int32_t row, RbBuffer buffer = RbBuffer::Current) const; // also of a row that isn't there
    int32_t find(const RowMark& mark, RbBuffer buffer = RbBuffer::Current) const; // 0 when it has gone

    uint32_t epoch() const { return epoch_; }
    uint64_t version() const { return version_; } // It changes with every value and every move.

    // --- Making rows ---------------------------------------------------------------------------------------
    // A row that is made or taken stands in no buffer. It is placed or dropped before any script runs.

    Slot make(RbState state); // All its items are null.
    // The original may be a row of this set. Its state, its changes and its retrieved values come with it.
    Slot make_copy(const Rows& from, Slot original);
    void copy_over(Slot slot, const Rows& from, Slot original); // Nobody is told.
    // The same row's changes join those that the slot has. What neither has changed keeps the slot's value,
    // and is known as it was retrieved there.
    void merge_over(Slot slot, const Rows& from, Slot original);

    // Loading tells nobody, and leaves the row's state alone. The value has the column's type.
    void load(Slot slot, RbColumn column, const Value& value) { columns_[column - 1].store(slot, value); }
    void load_item(Slot slot, RbColumn column, const Value& retrieved, const Value& value, bool changed);

    // A row outside the buffer as `before` appends. It gives the number of the first.
    int32_t place(std::span<const Slot> made, RbBuffer buffer = RbBuffer::Current, int32_t before = 0);
    std::vector<Slot> take(int32_t first, int32_t last, RbBuffer buffer);
    void drop(std::span<const Slot> taken);

    // --- Changing rows -------------------------------------------------------------------------------------

    // Scripts and users change the current buffer, but for a text whose event has had its row filtered away.
    // The item and its row become modified.
    void set(int32_t row, RbColumn column, const Value& value, RbBuffer buffer = RbBuffer::Current);
    void set_text(int32_t row, RbColumn column, TextView text);
    void select(int32_t first, int32_t last, bool selected);

    void set_state(Slot slot, RbState state); // Unless it is a modified one, the row's changes are settled.
    void set_changed(Slot slot, RbColumn column, bool changed);

    // Both lists together hold the slots that the two buffers held.
    void arrange(std::vector<Slot> current, std::vector<Slot> filtered);
    void settle(Slot slot); // The row is as the database has it; one that is merely new stays so.
    void reset();
    void replace_by(Rows&& other); // It has the same columns. The observers stay.
    void load_selection(Slot slot, bool selected) { heads_[slot].selected = selected; }
    void mark_as_read(Slot slot) { heads_[slot].as_read = true; }

    // --- Writing them to the database ----------------------------------------------------------------------
    // Scripts may change any row while the rows are written one after the other, and until all of them are
    // settled together. So a row that was sent keeps what the database has got of the items that change then.

    enum class Sent : uint8_t {
        No,
        Going, // Its statement is put together, and may still fail.
        Stored,
        Deleted,
    };

    void begin_sending(); // It forgets what was sent before and never settled.
    void mark_sent(Slot slot, Sent sent) { heads_[slot].sent = sent; }
    void forget_sent();
    bool has_sent() const { return has_sent_; }
    bool is_stored(Slot slot) const { return heads_[slot].sent == Sent::Stored; }
    // What was sent is as the database has it, and what has changed since then is still to be written.
    void settle_sent();

    void tell(const RowChange& change);

    std::vector<RowObserver*> observers;

private:
    struct Head {
        int32_t id;
        RbState state;
        bool selected;
        bool as_read = false;
        Sent sent = Sent::No;
    };

    void keep_sent(Slot slot, RbColumn column); // before the item changes
    void forget_overwritten(Slot slot);
    std::vector<Slot>& list(RbBuffer buffer) { return buffers_[static_cast<size_t>(buffer)]; }

    std::vector<Column> columns_;
    std::vector<Head> heads_;
    size_t room_ = 0; // The columns have so many slots.
    std::vector<Slot> free_;
    std::array<std::vector<Slot>, std::size(BUFFERS)> buffers_;
    int32_t last_id_ = 0;
    uint32_t epoch_;
    uint64_t version_ = 0;
    bool has_sent_ = false;
    std::map<std::pair<Slot, RbColumn>, Value> overwritten_; // what the database has got there
};

} // namespace rbe
