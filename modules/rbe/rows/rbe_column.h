// The values of one field in all rows, side by side: a word for each row (two for a decimal) and a byte of
// flags. The texts lie end to end in blocks, so that more of them needn't move those that are there.
// Retrieved values take room only once the column has changed.
#pragma once

#include "rbe/rows/rbe_value.h"

#include <bit>

namespace rbe {

// A row's place in the columns. It stays the same wherever the row stands, and is used again after its end.
using Slot = uint32_t;

class Column {
public:
    Column(RbType type, std::optional<uint8_t> places) : type(type), places(places) {}

    const RbType type;
    const std::optional<uint8_t> places;

    bool is_null(Slot slot, bool retrieved = false) const {
        return !(flags_[slot] & (is_kept(slot, retrieved) ? KEPT_PRESENT : PRESENT));
    }
    bool is_changed(Slot slot) const { return flags_[slot] & CHANGED; }
    Value value(Slot slot, bool retrieved = false) const {
        Value value;
        read(slot, retrieved, value);
        return value;
    }
    void read(Slot slot, bool retrieved, Value& into) const; // A text uses the room of the one before.

    // The item is of the kind asked for, and not null. The text has a terminator, and is good until
    // the column changes.
    TextView text(Slot slot, bool retrieved = false) const { return text_at(*words_of(slot, retrieved)); }
    double number(Slot slot, bool retrieved = false) const;

    int compare(Slot a, Slot b) const;
    // Where the ranks of two items differ they have the items' order.
    uint64_t rank(Slot slot) const;

private:
    friend class Rows;

    enum Flag : uint8_t { PRESENT = 1, CHANGED = 2, KEPT = 4, KEPT_PRESENT = 8 };
    static constexpr uint32_t OFFSET_BITS = 15, BLOCK_BITS = 32 - OFFSET_BITS;
    static constexpr size_t BLOCK_UNITS = size_t{1} << OFFSET_BITS; // A longer text has a block to itself.
    struct TextPlace {
        uint32_t offset : OFFSET_BITS, block : BLOCK_BITS;
        uint32_t length;
    };

    void make_room(size_t slots);
    void store(Slot slot, const Value& value); // It is null, or of the column's type.
    void store_text(Slot slot, TextView text);
    void keep_retrieved(Slot slot);
    void mark_changed(Slot slot, bool changed);
    void settle(Slot slot); // The value becomes the retrieved one.
    void clear(Slot slot);

    size_t width() const { return type == RbType::Decimal ? 2 : 1; }
    bool is_kept(Slot slot, bool retrieved) const { return retrieved && flags_[slot] & KEPT; }
    const uint64_t* words_of(Slot slot, bool retrieved) const {
        return &(is_kept(slot, retrieved) ? kept_ : words_)[slot * width()];
    }
    TextView text_at(uint64_t word) const {
        const auto place = std::bit_cast<TextPlace>(word);
        return {&texts_[place.block][place.offset], place.length};
    }
    uint64_t add_text(TextView text);
    void drop_value(Slot slot);
    void close_gaps(); // It waits until half of the texts' room is unused.

    std::vector<uint8_t> flags_;
    std::vector<uint64_t> words_;
    std::vector<uint64_t> kept_;
    std::vector<std::vector<char16_t>> texts_;
    size_t text_units_ = 0, unused_units_ = 0; // The first counts the others too.
};

} // namespace rbe
