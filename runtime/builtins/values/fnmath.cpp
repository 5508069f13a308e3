// The numeric functions. Where an opcode (engine/instructions/sfintfun.cpp) does as well, the compiler takes
// that instead. What is no number counts as 0.
#include "core/context/otcontrol.h"
#include "engine/calls/fncall.h"
#include "engine/operators/otanynumber.h"
#include "engine/operators/otmath.h"
#include "numbers/errors.h"

#include <algorithm>
#include <chrono>

namespace {

// The parameter's type picks the overload for double from names that have several, such as
// std::fabs. There is no way to report an error here.
uint32_t apply(COB_THIS* ctx, double (*function)(double)) {
    return fn_call(ctx, function);
}

// For functions that can refuse their argument. The value is returned even when an error is
// raised, so they must set it then too, as arc does with 0.
uint32_t apply_checked(COB_THIS* ctx, OT_RESULT<double> (*function)(double)) {
    return fn_call(ctx, [&](double x) {
        const auto [value, error] = function(x);
        if (error)
            rt_error(ctx, error);
        return value;
    });
}

// The range is tested first because std::asin and std::acos give NaN outside -1 to 1. Both ends
// are allowed: 1 goes on to ARC, while 1.5 yields 0 with argument_out_of_range.
template <double (*ARC)(double)>
OT_RESULT<double> arc(double x) {
    return std::fabs(x) > 1 ? OT_RESULT<double>{0, errors::argument_out_of_range} : OT_RESULT<double>{ARC(x)};
}

// In the type that the two have in common.
template <OT_OPERATOR OP>
uint32_t operate(COB_THIS* ctx) {
    // FnValue keeps each argument's own type, from which ot_operand_type settles the common one.
    // Both are converted to that and computed in it; only then does the result become a double,
    // null if there was an error.
    return fn_call(ctx, [&](FnValue a, FnValue b) -> FnNullable<double> {
        double result = 0;
        const uint32_t error =
            ot_with_number_type(ot_operand_type(OP, a.type(), b.type()), [&]<OB_VALUE_TYPE TYPE>() {
                const auto computed = ot_compute<OP>(a.as<OT_NUMBER<TYPE>>(), b.as<OT_NUMBER<TYPE>>());
                result = ot_convert_number<double>(computed.value);
                return computed.error;
            });
        if (error)
            rt_error(ctx, error);
        return {result, error != 0};
    });
}

// With 131075, which is 0x00020003, a shift of 16 gives 2 and a shift of 0 gives 3. A half of
// 0x8000 or more comes out negative, since its 16 bits are read as signed.
template <uint32_t SHIFT>
FnNullable<int16_t> half_of(FnNullable<uint32_t> whole) {
    return {static_cast<int16_t>(whole.null ? 0xFFFF : whole.value >> SHIFT), whole.null};
}

template <void (*CUT)(ShrDecimal*, uint32_t)>
std::optional<ShrDecimal> with_places(ShrDecimal value, int16_t places) {
    // CUT takes the count unsigned, where -1 would become a huge number of places.
    if (places < 0)
        return std::nullopt;
    CUT(&value, places);
    return value;
}

// The cast wraps around after 2^32 milliseconds, about 49.7 days; a seed needs no more than a
// number that changes.
uint32_t milliseconds_since_boot() {
    return static_cast<uint32_t>(std::chrono::steady_clock::now().time_since_epoch() /
                                 std::chrono::milliseconds(1));
}

} // namespace

// --- Of one number -----------------------------------------------------------------------------------------

uint32_t fnAbs(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::fabs);
}

uint32_t fnCeiling(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::ceil);
}

uint32_t fnSin(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::sin);
}

uint32_t fnCos(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::cos);
}

uint32_t fnTan(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::tan);
}

uint32_t fnArcSin(COB_THIS* ctx, uint32_t) {
    return apply_checked(ctx, arc<std::asin>);
}

uint32_t fnArcCos(COB_THIS* ctx, uint32_t) {
    return apply_checked(ctx, arc<std::acos>);
}

uint32_t fnArcTan(COB_THIS* ctx, uint32_t) {
    return apply(ctx, std::atan);
}

uint32_t fnPi(COB_THIS* ctx, uint32_t) {
    return apply(ctx, ot_times_pi);
}

uint32_t fnExp(COB_THIS* ctx, uint32_t) {
    return apply(ctx, ot_exp);
}

uint32_t fnLog(COB_THIS* ctx, uint32_t) {
    return apply_checked(ctx, ot_log);
}

uint32_t fnLogTen(COB_THIS* ctx, uint32_t) {
    return apply_checked(ctx, ot_log_ten);
}

uint32_t fnSqrt(COB_THIS* ctx, uint32_t) {
    return apply_checked(ctx, ot_sqrt);
}

uint32_t fnFact(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, ot_factorial);
}

uint32_t fnSign(COB_THIS* ctx, uint32_t) {
    // Each comparison counts as 0 or 1, so -2.5 gives 0 - 1 = -1, and 0 gives 0.
    return fn_call(ctx, [](double x) { return static_cast<int16_t>((x > 0) - (x < 0)); });
}

uint32_t fnInt(COB_THIS* ctx, uint32_t) {
    // Types with a fraction are floored before the conversion, which rounds down and not toward
    // zero: 3.9 gives 3, -3.2 gives -4.
    return fn_call(ctx, [](FnValue x) {
        const bool has_fraction = x.type() == OB_FLOAT || x.type() == OB_DOUBLE || x.type() == OB_DEC;
        return has_fraction ? ot_convert_number<int16_t>(std::floor(x.as<double>())) : x.as<int16_t>();
    });
}

uint32_t fnIntHigh(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, half_of<16>);
}

uint32_t fnIntLow(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, half_of<0>);
}

// --- Of two ------------------------------------------------------------------------------------------------

uint32_t fnMax(COB_THIS* ctx, uint32_t) {
    return operate<OT_MAX>(ctx);
}

uint32_t fnMin(COB_THIS* ctx, uint32_t) {
    return operate<OT_MIN>(ctx);
}

uint32_t fnMod(COB_THIS* ctx, uint32_t) {
    return operate<OT_MOD>(ctx);
}

uint32_t fnRound(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, with_places<shr_dec_round>);
}

uint32_t fnTruncate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, with_places<shr_dec_truncate>);
}

// --- Random numbers ----------------------------------------------------------------------------------------

uint32_t fnRand(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](double n) {
        // Below 1 nothing is drawn. The cap must come before the cast, as casting a double that
        // int32_t can't hold is undefined; 6.9 is cut to 6.
        return n >= 1 ? ot_rand(ctx, static_cast<int32_t>(std::min<double>(n, INT32_MAX))) : 0;
    });
}

uint32_t fnRandomize(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](uint16_t seed) -> int16_t {
        // Seeds from 1 to 65535 are passed on as they are; 0 asks for the clock instead.
        ot_randomize(ctx, seed ? seed : milliseconds_since_boot());
        return 1;
    });
}
