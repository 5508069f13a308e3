// Decimal numbers: 112 bits of magnitude, a sign, and 0 to 30 decimal places; at least 33 digits in all.
//
// The 16 bytes are stored as they stand in libraries and messages, so the layout is fixed; a value may lie at
// any address. All bytes zero is 0, and so is a magnitude of zero with any scale or sign. Any 16 bytes can be
// given: a sign other than 0 counts as negative, and of more than 30 places the rest is rounded away. Results
// round half away from zero; one that doesn't fit loses decimal places first and only then fails.
#pragma once

#include <cstdint>
#include <string>

struct ShrDecimal {
    uint8_t magnitude[14]; // little-endian
    uint8_t negative;      // 0 or 1
    uint8_t scale;         // decimal places
};
static_assert(sizeof(ShrDecimal) == 16 && alignof(ShrDecimal) == 1);

constexpr uint8_t SHR_DEC_MAX_SCALE = 30;
constexpr ShrDecimal SHR_DEC_NULL = {{}, 0, 2}; // the zero that stands in a null decimal

int shr_dec_compare(const ShrDecimal& a, const ShrDecimal& b); // the sign of a - b
// Afterwards the scale is `places`, or the nearest to it that fits.
void shr_dec_round(ShrDecimal* value, uint32_t places);
void shr_dec_truncate(ShrDecimal* value, uint32_t places);

// The second of two equal values.
inline ShrDecimal shr_dec_min(const ShrDecimal& a, const ShrDecimal& b) {
    return shr_dec_compare(a, b) < 0 ? a : b;
}
inline ShrDecimal shr_dec_max(const ShrDecimal& a, const ShrDecimal& b) {
    return shr_dec_compare(a, b) > 0 ? a : b;
}

// The arithmetic gives false when the result doesn't fit or isn't defined (division by zero), with `out`
// unchanged. Sums keep the larger scale, products the sum of both; a quotient has as many places as fit, up
// to 30, without trailing zeros beyond the larger scale of the two.
[[nodiscard]] bool shr_dec_add(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b);
[[nodiscard]] bool shr_dec_subtract(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b);
[[nodiscard]] bool shr_dec_multiply(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b);
[[nodiscard]] bool shr_dec_divide(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b);
[[nodiscard]] bool shr_dec_mod(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b); // sign of a
// Places as for a quotient, without zeros beyond the base's scale. A whole exponent is computed with 37
// digits: up to exponents of some thousands the result is as exact as it can be written. Any other exponent
// gives 17 digits, and needs a base that isn't negative. 0 to the power 0 is 1.
[[nodiscard]] bool shr_dec_power(ShrDecimal* out, const ShrDecimal& base, const ShrDecimal& exponent);
ShrDecimal shr_dec_negate(const ShrDecimal& value);
ShrDecimal shr_dec_abs(const ShrDecimal& value);
bool shr_dec_is_zero(const ShrDecimal& value);

ShrDecimal shr_dec_from_longlong(int64_t value);
ShrDecimal shr_dec_from_ulonglong(uint64_t value);
// The shortest decimal that reads back as the same real; 0 for one that is no number or out of range.
ShrDecimal shr_dec_from_float(float value);
ShrDecimal shr_dec_from_double(double value);

// Integers cut the places off; one out of range gives its low bits.
int64_t shr_dec_to_longlong(const ShrDecimal& value);
float shr_dec_to_float(const ShrDecimal& value);
double shr_dec_to_double(const ShrDecimal& value); // the nearest one

// An optional sign, digits with one '.', and an exponent; blanks around it are passed over.
[[nodiscard]] bool shr_dec_from_text(ShrDecimal* out, const char16_t* text);
std::u16string shr_dec_to_text(const ShrDecimal& value); // all its places, '.' as decimal point
