/*
 * Stores, reads and orders the items of one field, where a byte of flags tells which of an item's
 * words count. Before a new value is stored, the retrieved one is kept beside it, and settling
 * later makes the present value the retrieved one. Texts are only ever added to the blocks: a
 * replaced one is counted as unused, and once enough are, the next text stored first has the live
 * ones copied together. For ordering, ranks give a quick answer and compare a full one.
 */
#include "rbe/rows/rbe_column.h"

#include "shr/text/shr_collation_prefix.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>

namespace rbe {
namespace {

constexpr uint64_t SIGN_BIT = uint64_t{1} << 63;

ShrDecimal decimal_at(const uint64_t* words) {
    ShrDecimal decimal;
    std::memcpy(&decimal, words, sizeof decimal);
    return decimal;
}

// Turns a double into an integer with the same order. Bits of positive numbers rise with the
// number, so they only get the top bit; those of negative ones rise as it falls, so all are
// inverted. Thus -1.0 gives 0x400FFFFFFFFFFFFF, 0 gives 0x8000000000000000 and 1.0 gives
// 0xBFF0000000000000.
uint64_t rank_of(double number) {
    const auto bits = std::bit_cast<uint64_t>(number + 0.0); // The sum has no negative zero.
    return bits & SIGN_BIT ? ~bits : bits | SIGN_BIT;
}

} // namespace

// --- Reading -----------------------------------------------------------------------------------------------

void Column::read(Slot slot, bool retrieved, Value& into) const {
    if (is_null(slot, retrieved)) {
        into = Value();
        return;
    }
    const uint64_t* words = words_of(slot, retrieved);
    switch (type) {
    case RbType::String:
        if (auto* present = std::get_if<Text>(&into))
            *present = text_at(*words);
        else
            into.emplace<Text>(text_at(*words));
        break;
    case RbType::Number: into = std::bit_cast<double>(*words); break;
    // store has widened the float to a double, which loses nothing, so number can read a real as
    // it reads a Number.
    case RbType::Real: into = static_cast<float>(std::bit_cast<double>(*words)); break;
    case RbType::Decimal: into = decimal_at(words); break;
    case RbType::Long:
    case RbType::ULong: into = static_cast<int64_t>(*words); break;
    default: into = marked(unpack(*words), type);
    }
}

double Column::number(Slot slot, bool retrieved) const {
    const uint64_t* words = words_of(slot, retrieved);
    switch (type) {
    case RbType::Long:
    case RbType::ULong: return static_cast<double>(static_cast<int64_t>(*words));
    case RbType::Decimal: return shr_dec_to_double(decimal_at(words));
    default: return std::bit_cast<double>(*words);
    }
}

int Column::compare(Slot a, Slot b) const {
    // Nulls come first: a null against a value gives 0 - 1 = -1, and two nulls give 0.
    if (is_null(a) || is_null(b))
        return is_null(b) - is_null(a);
    if (type == RbType::String)
        return shr_collate(text(a).data(), text(b).data());
    if (type == RbType::Decimal)
        return shr_dec_compare(decimal_at(words_of(a, false)), decimal_at(words_of(b, false)));
    return (rank(a) > rank(b)) - (rank(a) < rank(b));
}

// Equal ranks settle nothing, since two texts may share a prefix and two decimals may become the
// same double; compare has to decide then. The 1 added to a packed moment keeps it above the 0 of
// a null.
uint64_t Column::rank(Slot slot) const {
    if (is_null(slot))
        return 0;
    if (type == RbType::String)
        return shr_collation_prefix(text(slot).data());
    return rb_is_number(type) ? rank_of(number(slot)) : words_[slot] + 1;
}

// --- Writing -----------------------------------------------------------------------------------------------

void Column::make_room(size_t slots) {
    words_.resize(slots * width());
    // New slots have no flags, so they are null and unchanged. The kept words don't grow here;
    // keep_retrieved sees to that, and without KEPT they aren't read.
    flags_.resize(slots);
}

void Column::store(Slot slot, const Value& value) {
    if (const auto* text = std::get_if<Text>(&value))
        return store_text(slot, *text);
    // This clears PRESENT, so a null, which matches none of the kinds below, needs nothing more.
    drop_value(slot);
    uint64_t* words = &words_[slot * width()];
    if (const auto* integer = std::get_if<int64_t>(&value)) {
        *words = *integer;
    } else if (const auto* number = std::get_if<double>(&value)) {
        *words = std::bit_cast<uint64_t>(*number);
    } else if (const auto* real = std::get_if<float>(&value)) {
        *words = std::bit_cast<uint64_t>(double{*real});
    } else if (const auto* moment = std::get_if<ShrDateTime>(&value)) {
        *words = pack(*moment);
    } else if (const auto* given = std::get_if<ShrDecimal>(&value)) {
        ShrDecimal decimal = *given;
        if (places && decimal.scale != *places)
            shr_dec_round(&decimal, *places);
        std::memcpy(words, &decimal, sizeof decimal);
    } else {
        return;
    }
    flags_[slot] |= PRESENT;
}

void Column::store_text(Slot slot, TextView text) {
    // The gaps are closed before the new text has a place, and the old value is dropped only after
    // add_text, which may throw. The text given mustn't lie in this column's own blocks, as both
    // calls can move them.
    close_gaps();
    const uint64_t word = add_text(text);
    drop_value(slot);
    words_[slot] = word;
    flags_[slot] |= PRESENT;
}

// Comes before the store that replaces the value. Only the first call since the last settling
// keeps anything, so a second change doesn't pass off the first one as retrieved. KEPT without
// KEPT_PRESENT means that a null was retrieved.
void Column::keep_retrieved(Slot slot) {
    if (flags_[slot] & KEPT)
        return;
    if (kept_.size() < words_.size())
        kept_.resize(words_.size());
    std::copy_n(&words_[slot * width()], width(), &kept_[slot * width()]);
    flags_[slot] |= flags_[slot] & PRESENT ? KEPT | KEPT_PRESENT : KEPT;
}

void Column::mark_changed(Slot slot, bool changed) {
    flags_[slot] = changed ? flags_[slot] | CHANGED : flags_[slot] & ~CHANGED;
}

void Column::settle(Slot slot) {
    if (type == RbType::String && flags_[slot] & KEPT_PRESENT)
        unused_units_ += text_at(kept_[slot]).size() + 1;
    flags_[slot] &= PRESENT;
}

void Column::clear(Slot slot) {
    settle(slot);
    drop_value(slot);
}

// --- The blocks of texts -----------------------------------------------------------------------------------

// Only the first block grows, since many columns have but a few texts.
uint64_t Column::add_text(TextView text) {
    const size_t needed = text.size() + 1;
    // A place has 15 bits for the offset, so a text begins below 32768. One of 40000 units gets a
    // block of 40001, and the next text then begins another.
    if (texts_.empty() || texts_.back().size() + needed > BLOCK_UNITS) {
        if (texts_.size() >> BLOCK_BITS || text.size() > UINT32_MAX)
            throw std::bad_alloc();
        std::vector<char16_t> block;
        block.reserve(texts_.empty() ? needed : std::max(needed, BLOCK_UNITS));
        texts_.push_back(std::move(block));
    }
    std::vector<char16_t>& block = texts_.back();
    const TextPlace place = {static_cast<uint32_t>(block.size()), static_cast<uint32_t>(texts_.size() - 1),
                             static_cast<uint32_t>(text.size())};
    block.insert(block.end(), text.begin(), text.end());
    block.push_back(0);
    text_units_ += needed;
    return std::bit_cast<uint64_t>(place);
}

// The retrieved text stays in use.
void Column::drop_value(Slot slot) {
    // Just after keep_retrieved both words name the same text, which is still needed; settle
    // counts it later.
    if (type == RbType::String && flags_[slot] & PRESENT &&
        !(flags_[slot] & KEPT_PRESENT && kept_[slot] == words_[slot]))
        unused_units_ += text_at(words_[slot]).size() + 1;
    flags_[slot] &= ~PRESENT;
}

// Should memory run out, the column is as it was.
void Column::close_gaps() {
    constexpr size_t LEAST_GAIN = 4096;
    // With 20000 units and 5000 slots this waits for 10000 unused ones.
    if (unused_units_ < std::max({LEAST_GAIN, text_units_ / 2, flags_.size()}))
        return;
    // All that can throw happens in the second column, and the swaps can't. If a slot's two words
    // share one text, each gets its own copy, and drop_value then counts the value's copy as
    // unused.
    Column tidy(type, places);
    tidy.words_ = words_;
    tidy.kept_ = kept_;
    const auto move = [&](uint64_t& word) {
        word = tidy.add_text(text_at(word));
    };
    for (size_t slot = 0; slot < flags_.size(); ++slot) {
        if (flags_[slot] & PRESENT)
            move(tidy.words_[slot]);
        if (flags_[slot] & KEPT_PRESENT)
            move(tidy.kept_[slot]);
    }
    words_.swap(tidy.words_);
    kept_.swap(tidy.kept_);
    texts_.swap(tidy.texts_);
    text_units_ = tidy.text_units_;
    unused_units_ = 0;
}

} // namespace rbe
