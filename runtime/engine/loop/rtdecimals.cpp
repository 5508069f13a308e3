/*
 * Computes, converts, rounds and compares decimals for the interpreter's steps, trying the
 * cheapest way first. Operands are loaded as ShrSmallDecimal, which stays in registers; if that or
 * the operation on it fails, the operands are read again as ShrDecimal and the general functions
 * do the work. Results go into a slot's own room or into the data that a variable owns. Targets
 * are written after the last step that can fail, so a caller that gets false can still hand the
 * untouched operands to another handler.
 */
#include "engine/loop/rtdecimals.h"

#include "core/values/otcells.h"
#include "shr/values/shr_small_decimal.h"

#include <cmath>

#define RT_INLINE [[gnu::always_inline]] inline

namespace {

// The flags that decide how a cell's value is to be read. As OB_NULL is among them, one comparison
// of forms also turns away nulls, references and arrays.
constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;

constexpr uint32_t form(uint16_t type, uint16_t flags) {
    return static_cast<uint32_t>(type) << 16 | (flags & SHAPE);
}

uint32_t form_of(const OBDATA* cell) {
    // Relies on the type lying directly behind the flags and on a little-endian machine: the type
    // then lands in the upper 16 bits, just where form() puts it.
    uint32_t flags_and_type; // are read at once
    std::memcpy(&flags_and_type, &cell->flags, sizeof flags_and_type);
    return flags_and_type & (0xFFFF0000 | SHAPE);
}

ShrDecimal load(const void* data) { // constants lie at any address
    ShrDecimal number;
    std::memcpy(&number, data, sizeof number);
    return number;
}

// Inlined with all that computes on small numbers, so that their parts never leave the registers.
RT_INLINE bool load_small(const OBDATA* cell, ShrSmallDecimal* number) {
    const uint32_t kind = form_of(cell);
    if (kind == form(OB_DEC, OB_NEW_POINTER)) [[likely]]
        return cell->data && number->load(cell->data);
    // The number is set before the type is known to fit, so it means nothing when the result is
    // false. The casts bring back the sign: an OB_INT whose low 16 bits are 0xFFFF becomes -1.
    const bool is_long = kind == form(OB_LONG, OB_NEW_LONG);
    *number =
        ShrSmallDecimal(is_long ? static_cast<int32_t>(cell->value) : static_cast<int16_t>(cell->value));
    return is_long || kind == form(OB_INT, OB_NEW_WORD);
}

bool holds_decimal(const OBDATA* cell) {
    return form_of(cell) == form(OB_DEC, OB_NEW_POINTER) && cell->data;
}
bool is_own_decimal(const OBDATA* cell) {
    return holds_decimal(cell) && !(cell->flags & OB_BORROWED);
}

// Half by half, for the reason that shr_small_decimal.h tells.
RT_INLINE void copy_decimal(void* to, const void* from) {
    // Both halves are read before either is written, so a variable can be copied onto itself.
    uint64_t low, high;
    std::memcpy(&low, from, sizeof low);
    std::memcpy(&high, static_cast<const uint8_t*>(from) + sizeof low, sizeof high);
    std::memcpy(to, &low, sizeof low);
    std::memcpy(static_cast<uint8_t*>(to) + sizeof low, &high, sizeof high);
}

// The result doubles as the left operand, so after a failure it may hold `a` or a spoilt value;
// whoever tries again has to load `a` anew.
template <OT_OPERATOR OP>
RT_INLINE bool compute_small(const OBDATA* a, const OBDATA* b, ShrSmallDecimal* result) {
    ShrSmallDecimal operand;
    return load_small(a, result) && load_small(b, &operand) &&
           (OP == OT_ADD   ? result->add(operand)
            : OP == OT_SUB ? result->subtract(operand)
            : OP == OT_DIV ? result->divide(operand)
                           : OP == OT_MULT && result->multiply(operand));
}

// The result is overwritten even when the operator reports an error, which is why callers pass a
// local number and not the target's data.
template <OT_OPERATOR OP>
bool compute(const OBDATA* a, const OBDATA* b, ShrDecimal* result) {
    ShrDecimal x, y;
    if (!rt_read_decimal(a, &x) || !rt_read_decimal(b, &y)) [[unlikely]]
        return false;
    const auto [value, error] = ot_compute<OP>(x, y);
    *result = value;
    return !error;
}

// The places to which the variable rounds, or OB_DEC_NO_SCALE.
uint32_t places_of(const OBDATA* cell) {
    return ob_subkind(cell->flags);
}

// The number is a copy and is rounded before the store, so a failed rounding leaves both the cell
// and the caller's number as they were.
RT_INLINE bool store_small(OBDATA* cell, ShrSmallDecimal number) {
    if (places_of(cell) != OB_DEC_NO_SCALE && !number.round(places_of(cell)))
        return false;
    number.store(cell->data);
    return true;
}

// Without the double's shortest decimal.
bool round_double(const OBDATA* from, uint32_t places, ShrSmallDecimal* number) {
    return form_of(from) == form(OB_DOUBLE, OB_NEW_POINTER) && from->data &&
           number->round_double(*from->number, places);
}

void store(OBDATA* cell, ShrDecimal number) {
    if (places_of(cell) != OB_DEC_NO_SCALE)
        shr_dec_round(&number, places_of(cell));
    std::memcpy(cell->data, &number, sizeof number);
}

// These two stand apart, so that those for small numbers need no room on the processor's stack.
template <OT_OPERATOR OP>
[[gnu::noinline]] bool compute_large(OB_VALUE_SLOT* slot, const OBDATA* a, const OBDATA* b) {
    ShrDecimal result;
    if (!compute<OP>(a, b, &result))
        return false;
    std::memcpy(slot->room, &result, sizeof result);
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}
template <OT_OPERATOR OP>
[[gnu::noinline]] bool assign_large(OBDATA* cell, const OBDATA* a, const OBDATA* b) {
    ShrDecimal result;
    if (!compute<OP>(a, b, &result))
        return false;
    store(cell, result);
    return true;
}

} // namespace

bool rt_read_decimal(const OBDATA* cell, ShrDecimal* number) {
    switch (form_of(cell)) {
    case form(OB_DEC, OB_NEW_POINTER):
        if (!cell->data) [[unlikely]]
            return false;
        *number = load(cell->data);
        return true;
    case form(OB_LONG, OB_NEW_LONG):
        *number = shr_dec_from_longlong(static_cast<int32_t>(cell->value));
        return true;
    case form(OB_INT, OB_NEW_WORD):
        *number = shr_dec_from_longlong(static_cast<int16_t>(cell->value));
        return true;
    case form(OB_LONGLONG, OB_NEW_POINTER): {
        int64_t whole;
        if (!cell->data) [[unlikely]]
            return false;
        std::memcpy(&whole, cell->data, sizeof whole);
        *number = shr_dec_from_longlong(whole);
        return true;
    }
    case form(OB_DOUBLE, OB_NEW_POINTER): {
        constexpr double LIMIT = 1e18; // beyond which an overflow is looked for
        // Negated so that NaN is turned away as well: it compares as false with any limit.
        if (!cell->data || !(std::fabs(*cell->number) < LIMIT)) [[unlikely]]
            return false;
        *number = shr_dec_from_double(*cell->number);
        return true;
    }
    default: return false;
    }
}

int64_t rt_decimal_as_long(const OBDATA* cell) {
    ShrSmallDecimal small;
    if (load_small(cell, &small)) [[likely]]
        return static_cast<int32_t>(small.whole());
    ShrDecimal number;
    return rt_read_decimal(cell, &number) ? ot_cast<OB_LONG, OB_DEC>(number) : RT_NO_LONG;
}

double rt_decimal_as_double(const OBDATA* cell) {
    ShrSmallDecimal small;
    double real;
    if (load_small(cell, &small) && small.read_as_double(&real)) [[likely]]
        return real;
    ShrDecimal number;
    return rt_read_decimal(cell, &number) ? shr_dec_to_double(number)
                                          : std::numeric_limits<double>::quiet_NaN();
}

// Goes from cheap to costly. A decimal for a variable without fixed places is copied as it is,
// whatever its size. Otherwise the value has to be rounded or converted: first as a small number,
// then straight from a double, and last as a ShrDecimal.
bool rt_move_decimal(OBDATA* cell, const OBDATA* from) {
    if (!is_own_decimal(cell)) [[unlikely]]
        return false;
    if (holds_decimal(from) && places_of(cell) == OB_DEC_NO_SCALE) {
        copy_decimal(cell->data, from->data);
        return true;
    }
    ShrSmallDecimal small;
    if (load_small(from, &small) && store_small(cell, small)) [[likely]]
        return true;
    if (places_of(cell) != OB_DEC_NO_SCALE && round_double(from, places_of(cell), &small)) {
        small.store(cell->data);
        return true;
    }
    ShrDecimal number;
    if (!rt_read_decimal(from, &number))
        return false;
    store(cell, number);
    return true;
}

// Writes through the data pointer without a check, so the cell must already have room for a
// decimal. A variable declared with two places gets a zero of scale 2.
void rt_clear_decimal(OBDATA* cell) {
    ShrDecimal zero = SHR_DEC_NULL;
    if (places_of(cell) != OB_DEC_NO_SCALE)
        zero.scale = static_cast<uint8_t>(places_of(cell));
    std::memcpy(cell->data, &zero, sizeof zero);
}

bool rt_push_decimal(OB_VALUE_SLOT* slot, const OBDATA* from) {
    ShrDecimal number;
    ShrSmallDecimal small;
    if (holds_decimal(from)) [[likely]]
        copy_decimal(slot->room, from->data);
    else if (load_small(from, &small))
        small.store(slot->room);
    else if (rt_read_decimal(from, &number))
        std::memcpy(slot->room, &number, sizeof number);
    else
        return false;
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

// Both operands are read in full before the room is written, so one of them may lie in this very
// slot, and compute_large still finds them unchanged.
template <OT_OPERATOR OP>
bool rt_compute_decimal(OB_VALUE_SLOT* slot, const OBDATA* a, const OBDATA* b) {
    ShrSmallDecimal small;
    if (!compute_small<OP>(a, b, &small)) [[unlikely]]
        return compute_large<OP>(slot, a, b);
    small.store(slot->room);
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

template <OT_OPERATOR OP>
bool rt_assign_computed_decimal(OBDATA* cell, const OBDATA* a, const OBDATA* b) {
    if (!is_own_decimal(cell)) [[unlikely]]
        return false;
    ShrSmallDecimal small;
    if (compute_small<OP>(a, b, &small) && store_small(cell, small)) [[likely]]
        return true;
    if constexpr (OP == OT_DIV) {
        ShrSmallDecimal divisor;
        // The full quotient didn't fit or couldn't be rounded, so the division is repeated for
        // just the places that the variable keeps: 1 / 3 with two places needs no more than 0.33.
        // The first attempt may have changed `small`, hence the new load. No rounding follows, as
        // the places are already right.
        if (places_of(cell) != OB_DEC_NO_SCALE && load_small(a, &small) && load_small(b, &divisor) &&
            small.divide(divisor, places_of(cell))) {
            small.store(cell->data);
            return true;
        }
    }
    return assign_large<OP>(cell, a, b);
}

// The templates are defined in this file, so other files can link just the operators listed here.
#define INSTANTIATE(OP)                                                                                      \
    template bool rt_compute_decimal<OP>(OB_VALUE_SLOT*, const OBDATA*, const OBDATA*);                      \
    template bool rt_assign_computed_decimal<OP>(OBDATA*, const OBDATA*, const OBDATA*);
INSTANTIATE(OT_ADD)
INSTANTIATE(OT_SUB)
INSTANTIATE(OT_MULT)
INSTANTIATE(OT_DIV)
#undef INSTANTIATE

bool rt_square_decimal(OB_VALUE_SLOT* slot, const OBDATA* from) {
    ShrSmallDecimal small;
    if (load_small(from, &small) && small.square()) [[likely]] {
        small.store(slot->room);
    } else {
        // Starts again from the cell, because the failed attempt may have changed `small`.
        ShrDecimal base, result;
        if (!rt_read_decimal(from, &base) || !shr_dec_power(&result, base, shr_dec_from_longlong(2)))
            return false;
        std::memcpy(slot->room, &result, sizeof result);
    }
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

bool rt_round_decimal(OB_VALUE_SLOT* slot, const OBDATA* from, int16_t places) {
    ShrSmallDecimal small;
    // Must come first: round_double takes the places unsigned, and -1 would arrive there as
    // 4294967295.
    if (places < 0)
        return false;
    if ((load_small(from, &small) && small.round(places)) || round_double(from, places, &small)) [[likely]] {
        small.store(slot->room);
    } else {
        ShrDecimal number;
        if (!rt_read_decimal(from, &number))
            return false;
        shr_dec_round(&number, places);
        std::memcpy(slot->room, &number, sizeof number);
    }
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

// Divides directly to the wanted places where small numbers allow it; otherwise the full quotient
// is computed and then rounded.
bool rt_round_quotient(OB_VALUE_SLOT* slot, const OBDATA* a, const OBDATA* b, uint32_t places) {
    ShrSmallDecimal small, divisor;
    if (load_small(a, &small) && load_small(b, &divisor) && small.divide(divisor, places)) [[likely]] {
        small.store(slot->room);
    } else {
        ShrDecimal quotient;
        if (!compute<OT_DIV>(a, b, &quotient))
            return false;
        shr_dec_round(&quotient, places);
        std::memcpy(slot->room, &quotient, sizeof quotient);
    }
    sf_set(slot, slot->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

// RT_NOT_COMPARED is 2 and thus positive itself, so callers have to test for it before they take a
// result above 0 to mean that `a` is greater.
int rt_compare_decimals(const OBDATA* a, const OBDATA* b) {
    ShrSmallDecimal small, other;
    int sign;
    if (load_small(a, &small) && load_small(b, &other) && small.compare(other, &sign)) [[likely]]
        return sign;
    ShrDecimal x, y;
    return rt_read_decimal(a, &x) && rt_read_decimal(b, &y) ? shr_dec_compare(x, y) : RT_NOT_COMPARED;
}
