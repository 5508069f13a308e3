#include "shr/values/shr_decimal.h"

#include "shr/values/shr_small_decimal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>
#include <type_traits>

namespace {

// --- Integers of 128 and 256 bits, as far as decimals need them --------------------------------------------

__extension__ typedef unsigned __int128 U128;

struct U256 {
    U128 high;
    U128 low;
    auto operator<=>(const U256&) const = default;
};

U256 operator+(const U256& a, const U256& b) {
    const U128 low = a.low + b.low;
    return {a.high + b.high + (low < a.low), low};
}

U256 operator-(const U256& a, const U256& b) {
    return {a.high - b.high - (a.low < b.low), a.low - b.low};
}

uint64_t high_half(U128 value) {
    return static_cast<uint64_t>(value >> 64);
}

uint64_t low_half(U128 value) {
    return static_cast<uint64_t>(value);
}

int bit_width(U128 value) {
    return high_half(value) ? 64 + std::bit_width(high_half(value)) : std::bit_width(low_half(value));
}

int bit_width(const U256& value) {
    return value.high ? 128 + bit_width(value.high) : bit_width(value.low);
}

U256 shifted(U128 value, int left) {
    if (left >= 128)
        return {value << (left - 128), 0};
    return {left ? value >> (128 - left) : 0, value << left};
}

U256 product(U128 a, U128 b) {
    const U128 low = U128(low_half(a)) * low_half(b);
    if ((high_half(a) | high_half(b)) == 0)
        return {0, low};
    const U128 cross = U128(high_half(a)) * low_half(b) + high_half(low);
    const U128 middle = U128(low_half(a)) * high_half(b) + low_half(cross);
    return {U128(high_half(a)) * high_half(b) + high_half(cross) + high_half(middle),
            middle << 64 | low_half(low)};
}

struct Division {
    U128 quotient;
    U128 remainder;
};

// Long division with digits of 64 bits. The dividend's upper half must be below the divisor: then the
// quotient fits.
Division divide(const U256& dividend, U128 divisor) {
    if (dividend.high == 0) {
        const U128 quotient = dividend.low / divisor;
        return {quotient, dividend.low - quotient * divisor};
    }

    if (high_half(divisor) == 0) {
        const U128 upper = dividend.high << 64 | high_half(dividend.low);
        const uint64_t first = low_half(upper / low_half(divisor));
        const U128 lower = U128(low_half(upper) - first * low_half(divisor)) << 64 | low_half(dividend.low);
        const uint64_t second = low_half(lower / low_half(divisor));
        return {U128(first) << 64 | second, low_half(lower) - second * low_half(divisor)};
    }

    const int shift = 128 - bit_width(divisor);
    divisor <<= shift;
    const U256 low = shifted(dividend.low, shift);
    U128 rest = dividend.high << shift | low.high;
    U128 quotient = 0;
    for (const uint64_t next : {high_half(low.low), low_half(low.low)}) {
        U128 digit = rest / high_half(divisor); // right, or a little too large
        U128 over = rest - digit * high_half(divisor);
        while (high_half(digit) || digit * low_half(divisor) > (over << 64 | next)) {
            --digit;
            over += high_half(divisor);
            if (high_half(over))
                break;
        }
        rest = (rest << 64 | next) - digit * divisor;
        quotient = quotient << 64 | digit;
    }
    return {quotient, rest >> shift};
}

constexpr int MAX_POWER = 38;
constexpr auto POWERS_OF_TEN = [] {
    std::array<U128, MAX_POWER + 1> powers{1};
    for (int i = 1; i <= MAX_POWER; ++i)
        powers[i] = powers[i - 1] * 10;
    return powers;
}();

// value * 10^places, which must fit.
U256 scaled(U128 value, int places) {
    if (places > MAX_POWER)
        return product(value * POWERS_OF_TEN[places - MAX_POWER], POWERS_OF_TEN[MAX_POWER]);
    return product(value, POWERS_OF_TEN[places]);
}

// --- Decimals taken apart ----------------------------------------------------------------------------------

// magnitude * 10^-scale. What stands in a decimal has at most 112 bits and a scale of 0 to 30; a number still
// being computed may have more of both, and a negative scale.
struct Number {
    U128 magnitude;
    int scale;
    bool negative;
};

constexpr U128 MAX_MAGNITUDE = (U128(1) << 112) - 1;

// Rounds once, half away from zero, until at most `places` decimal places are left and the magnitude is
// within `limit`. The scale gets negative when digits before the point had to go.
U128 shorten(const U256& magnitude, int* scale, int places, U128 limit) {
    if (magnitude.high == 0 && magnitude.low <= limit && *scale <= places)
        return magnitude.low;

    // The excess in bits times log10(2) gives the fewest digits whose loss can be enough.
    const int excess = bit_width(magnitude) - bit_width(limit) - 1;
    int drop = std::max(*scale - places, excess < 0 ? 0 : excess * 1233 / 4096 + 1);
    for (;; ++drop) {
        U128 result = 0;
        if (drop <= MAX_POWER) {
            const auto [quotient, remainder] = divide(magnitude, POWERS_OF_TEN[drop]);
            result = quotient + (remainder >= POWERS_OF_TEN[drop] - remainder);
        }
        if (result <= limit) {
            *scale -= drop;
            return result;
        }
    }
}

static_assert(std::endian::native == std::endian::little);
using Halves = std::array<uint64_t, 2>;

Number unpack(const ShrDecimal& value) {
    const auto [low, high] = std::bit_cast<Halves>(value);
    Number number = {U128(high & 0xFFFF'FFFF'FFFF) << 64 | low, static_cast<int>(high >> 56), false};
    if (number.scale > SHR_DEC_MAX_SCALE) [[unlikely]]
        number.magnitude = shorten({0, number.magnitude}, &number.scale, SHR_DEC_MAX_SCALE, MAX_MAGNITUDE);
    number.negative = (high >> 48 & 0xFF) != 0 && number.magnitude != 0;
    return number;
}

ShrDecimal pack(U128 magnitude, int scale, bool negative) {
    const uint64_t sign = negative && magnitude != 0;
    return std::bit_cast<ShrDecimal>(
        Halves{low_half(magnitude),
               high_half(magnitude) | sign << 48 | static_cast<uint64_t>(static_cast<uint8_t>(scale)) << 56});
}

// Rounds to what a decimal holds; false when the digits before the point don't fit.
bool store(ShrDecimal* out, const U256& magnitude, int scale, bool negative, int places = SHR_DEC_MAX_SCALE) {
    const U128 shortened = shorten(magnitude, &scale, places, MAX_MAGNITUDE);
    if (scale < 0)
        return false;
    *out = pack(shortened, scale, negative);
    return true;
}

bool store(ShrDecimal* out, U128 magnitude, int scale, bool negative) {
    if (magnitude > MAX_MAGNITUDE || scale > SHR_DEC_MAX_SCALE)
        return store(out, U256{0, magnitude}, scale, negative);
    *out = pack(magnitude, scale, negative);
    return true;
}

bool store(ShrDecimal* out, const Number& number) {
    if (number.scale >= 0 || number.magnitude == 0)
        return store(out, number.magnitude, std::max(number.scale, 0), number.negative);
    return -number.scale <= MAX_POWER &&
           store(out, scaled(number.magnitude, -number.scale), 0, number.negative);
}

// Takes zeros off the end, but none of the first `places` decimal places.
void strip_zeros(ShrDecimal* value, int places) {
    Number number = unpack(*value);
    for (const int step : {16, 8, 4, 2, 1}) {
        const U128 power = POWERS_OF_TEN[step];
        // A multiple of 10^step ends in as many zero bits, which spares most others the division.
        const bool may_end = (low_half(number.magnitude) & ((1u << step) - 1)) == 0;
        if (may_end && number.scale - step >= places && number.magnitude % power == 0) {
            number.magnitude /= power;
            number.scale -= step;
        }
    }
    *value = pack(number.magnitude, number.scale, number.negative);
}

// Calls `use(x, y, scale)` with both magnitudes brought to the larger scale: in 128 bits, where these are
// enough for the sum as well, else in 256.
template <class Use>
auto align(const Number& a, const Number& b, Use use) {
    const int scale = std::max(a.scale, b.scale);
    const auto is_small = [scale](const Number& number) {
        return number.scale == scale || (high_half(number.magnitude) == 0 && scale - number.scale < 20);
    };
    if (is_small(a) && is_small(b))
        return use(a.magnitude * POWERS_OF_TEN[scale - a.scale], b.magnitude * POWERS_OF_TEN[scale - b.scale],
                   scale);
    return use(scaled(a.magnitude, scale - a.scale), scaled(b.magnitude, scale - b.scale), scale);
}

bool add(ShrDecimal* out, const Number& a, const Number& b) {
    return align(a, b, [&](const auto& x, const auto& y, int scale) {
        if (a.negative == b.negative)
            return store(out, x + y, scale, a.negative);
        return x < y ? store(out, y - x, scale, b.negative) : store(out, x - y, scale, a.negative);
    });
}

// a / b, cut off, but with at least one digit more than a decimal has room for, which store rounds away.
Number quotient(const Number& a, const Number& b) {
    const int missing_bits = 113 + bit_width(b.magnitude) - bit_width(a.magnitude);
    const int places =
        std::clamp(SHR_DEC_MAX_SCALE + 1 - a.scale + b.scale, 0, missing_bits * 1234 / 4096 + 2);
    return {divide(scaled(a.magnitude, places), b.magnitude).quotient, a.scale - b.scale + places,
            a.negative != b.negative};
}

// a / b with as many places as a decimal has room for; the scale is negative when that is too few.
Number rounded_quotient(const Number& a, const Number& b) {
    const int missing_bits = 113 + bit_width(b.magnitude) - bit_width(a.magnitude);
    int places = std::min(SHR_DEC_MAX_SCALE - a.scale + b.scale, missing_bits * 1234 / 4096);
    const U256 half = {0, b.magnitude / 2}, limit = shifted(b.magnitude, 112);
    U256 dividend;
    while ((dividend = scaled(a.magnitude, places) + half) >= limit)
        --places;
    return {divide(dividend, b.magnitude).quotient, a.scale - b.scale + places, a.negative != b.negative};
}

// --- Reals and text ----------------------------------------------------------------------------------------

// The real nearest to a number with a scale of 0 to 30.
template <class Real>
Real nearest(const Number& number) {
    // A quotient of 126 or 127 bits rounds like the number itself when its lowest bit tells of a remainder.
    const U128 divisor = POWERS_OF_TEN[number.scale];
    const int shift = 126 + bit_width(divisor) - bit_width(number.magnitude);
    const auto [quotient, remainder] = divide(shifted(number.magnitude, shift), divisor);
    const Real real = std::ldexp(static_cast<Real>(quotient | (remainder != 0)), -shift);
    return number.negative ? -real : real;
}

// Reads up to 37 digits; more can't change what is left of them in a decimal.
template <class Char>
bool read_number(const Char* text, Number* number) {
    const auto skip_blanks = [&text] {
        while (*text == ' ' || (*text >= '\t' && *text <= '\r'))
            ++text;
    };
    const auto is_digit = [](Char c) {
        return c >= '0' && c <= '9';
    };

    skip_blanks();
    const bool negative = *text == '-';
    if (*text == '-' || *text == '+')
        ++text;

    U128 magnitude = 0;
    int64_t scale = 0;
    bool any = false;
    for (bool fraction = false; is_digit(*text) || (*text == '.' && !fraction); ++text) {
        if (*text == '.') {
            fraction = true;
            continue;
        }
        any = true;
        const bool kept = magnitude < POWERS_OF_TEN[MAX_POWER - 1];
        if (kept)
            magnitude = magnitude * 10 + (*text - '0');
        scale += fraction - !kept;
    }
    if (!any)
        return false;

    if (*text == 'e' || *text == 'E') {
        ++text;
        const int sign = *text == '-' ? 1 : -1;
        if (*text == '-' || *text == '+')
            ++text;
        if (!is_digit(*text))
            return false;
        int64_t exponent = 0;
        for (; is_digit(*text); ++text)
            exponent = std::min<int64_t>(exponent * 10 + (*text - '0'), INT64_MAX / 100);
        scale += sign * exponent;
    }
    skip_blanks();
    *number = {magnitude, static_cast<int>(std::clamp<int64_t>(scale, -1000, 1000)), negative};
    return *text == 0;
}

// Amounts and counts. A decimal of up to 15 digits that reads back as the double is the only one of that
// length, and so the shortest, but for zeros at its end.
bool is_short(double value, Number* number) {
    constexpr double EXACT = 1e15;
    const double magnitude = std::abs(value);
    for (const int places : {0, 4, 8}) {
        const auto power = static_cast<double>(low_half(POWERS_OF_TEN[places]));
        const double scaled = magnitude * power;
        if (!(scaled < EXACT))
            return false;
        auto units = static_cast<uint64_t>(scaled + 0.5);
        if (static_cast<double>(units) / power != magnitude)
            continue;
        int scale = places;
        for (; scale > 0 && units % 10 == 0; --scale)
            units /= 10;
        *number = {units, scale, std::signbit(value)};
        return true;
    }
    return false;
}

// The shortest number that reads back as the same real; zero for one that is no number.
template <class Real>
Number shortest(Real value) {
    if (Number number; std::is_same_v<Real, double> && is_short(static_cast<double>(value), &number))
        return number;
    if (!std::isfinite(value))
        return {};
    char text[std::numeric_limits<Real>::max_digits10 + sizeof ".e-4951"]; // such as "1.25e-07"
    const char* const end =
        std::to_chars(text, std::end(text), std::abs(value), std::chars_format::scientific).ptr;
    std::conditional_t<std::is_same_v<Real, long double>, U128, uint64_t> magnitude = 0;
    const char* at = text;
    for (; *at != 'e'; ++at) {
        if (*at != '.')
            magnitude = magnitude * 10 + static_cast<uint32_t>(*at - '0');
    }
    const int places = std::max(0, static_cast<int>(at - text) - 2);
    const bool is_small = *++at == '-';
    int exponent = 0;
    while (++at != end)
        exponent = exponent * 10 + (*at - '0');
    return {magnitude, is_small ? places + exponent : places - exponent, std::signbit(value)};
}

template <class Real>
ShrDecimal from_real(Real value) {
    ShrDecimal result = {};
    store(&result, shortest(value));
    return result;
}

// --- Powers ------------------------------------------------------------------------------------------------

constexpr U128 WORKING_LIMIT = POWERS_OF_TEN[37] - 1; // digits carried along in a power
constexpr U128 ROOT_LIMIT = POWERS_OF_TEN[17] - 1;    // digits that are right once a root is in it

Number multiply(const Number& a, const Number& b) {
    // Far outside what a decimal holds, the scale stands still instead of growing beyond all bounds.
    int scale = std::clamp(a.scale + b.scale, -1000, 1000);
    const U128 magnitude = shorten(product(a.magnitude, b.magnitude), &scale, scale, WORKING_LIMIT);
    return {magnitude, scale, a.negative != b.negative};
}

} // namespace

int shr_dec_compare(const ShrDecimal& a, const ShrDecimal& b) {
    ShrSmallDecimal small, other;
    int order;
    if (small.load(&a) && other.load(&b) && small.compare(other, &order)) [[likely]]
        return order;
    const Number x = unpack(a), y = unpack(b);
    if (x.negative != y.negative)
        return x.negative ? -1 : 1;
    const int sign = align(x, y, [](const auto& u, const auto& v, int) { return (u > v) - (u < v); });
    return x.negative ? -sign : sign;
}

void shr_dec_round(ShrDecimal* value, uint32_t places) {
    const Number number = unpack(*value);
    const int wanted = static_cast<int>(std::min<uint32_t>(places, SHR_DEC_MAX_SCALE));
    const int drop = number.scale - wanted;
    if (drop >= 0 && drop < 19 && number.magnitude >> 63 == 0) { // as most amounts are
        const uint64_t power = low_half(POWERS_OF_TEN[drop]);
        *value = pack((low_half(number.magnitude) + power / 2) / power, wanted, number.negative);
        return;
    }
    const int scale = std::max(number.scale, wanted);
    store(value, scaled(number.magnitude, scale - number.scale), scale, number.negative, wanted);
}

void shr_dec_truncate(ShrDecimal* value, uint32_t places) {
    const Number number = unpack(*value);
    if (places >= static_cast<uint32_t>(number.scale))
        return shr_dec_round(value, places);
    const int wanted = static_cast<int>(places);
    *value = pack(number.magnitude / POWERS_OF_TEN[number.scale - wanted], wanted, number.negative);
}

bool shr_dec_add(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b) {
    return add(out, unpack(a), unpack(b));
}

bool shr_dec_subtract(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b) {
    Number subtrahend = unpack(b);
    subtrahend.negative = !subtrahend.negative;
    return add(out, unpack(a), subtrahend);
}

bool shr_dec_multiply(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b) {
    const Number x = unpack(a), y = unpack(b);
    if ((high_half(x.magnitude) | high_half(y.magnitude)) == 0)
        return store(out, x.magnitude * y.magnitude, x.scale + y.scale, x.negative != y.negative);
    return store(out, product(x.magnitude, y.magnitude), x.scale + y.scale, x.negative != y.negative);
}

bool shr_dec_divide(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b) {
    const Number x = unpack(a), y = unpack(b);
    if (y.magnitude == 0)
        return false;
    const int scale = std::max(x.scale, y.scale);
    const int places = scale - x.scale + y.scale;
    if (x.magnitude == 0)
        return store(out, x.magnitude, scale, false);
    if ((high_half(x.magnitude) | high_half(y.magnitude)) == 0 && places < 20) {
        const U128 dividend = x.magnitude * POWERS_OF_TEN[places];
        const U128 exact = dividend / y.magnitude;
        if (exact * y.magnitude == dividend)
            return store(out, exact, scale, x.negative != y.negative);
    }
    const Number rounded = rounded_quotient(x, y);
    if (rounded.scale < 0)
        return false;
    *out = pack(rounded.magnitude, rounded.scale, rounded.negative);
    strip_zeros(out, scale);
    return true;
}

bool shr_dec_mod(ShrDecimal* out, const ShrDecimal& a, const ShrDecimal& b) {
    ShrSmallDecimal small, other;
    if (small.load(&a) && other.load(&b) && small.take_remainder(other)) [[likely]] {
        small.store(out);
        return true;
    }
    const Number x = unpack(a), y = unpack(b);
    if (y.magnitude == 0)
        return false;
    const int scale = std::max(x.scale, y.scale);
    U256 dividend = scaled(x.magnitude, scale - x.scale);
    const U256 divisor = scaled(y.magnitude, scale - y.scale);
    if (divisor.high == 0) {
        dividend.high %= divisor.low;
        dividend = {0, divide(dividend, divisor.low).remainder};
    } // else the dividend was not scaled up, and is the smaller one
    *out = pack(dividend.low, scale, x.negative);
    return true;
}

bool shr_dec_power(ShrDecimal* out, const ShrDecimal& base, const ShrDecimal& exponent) {
    const Number x = unpack(base), y = unpack(exponent);
    U128 whole = y.magnitude / POWERS_OF_TEN[y.scale];
    const U128 fraction = y.magnitude % POWERS_OF_TEN[y.scale];
    if (x.magnitude == 0) {
        if (!y.negative)
            *out = pack(y.magnitude == 0, 0, false);
        return !y.negative;
    }
    if (x.negative && fraction != 0)
        return false;

    Number power = {1, 0, false};
    for (Number square = x; whole != 0; whole >>= 1, square = multiply(square, square)) {
        if (whole & 1)
            power = multiply(power, square);
    }
    if (fraction != 0)
        power = multiply(power, shortest(std::pow(nearest<long double>(x),
                                                  nearest<long double>({fraction, y.scale, false}))));
    if (y.negative)
        power = quotient({1, 0, false}, power);
    if (fraction != 0)
        power.magnitude = shorten({0, power.magnitude}, &power.scale, power.scale, ROOT_LIMIT);

    if (!store(out, power))
        return false;
    strip_zeros(out, x.scale);
    return true;
}

ShrDecimal shr_dec_negate(const ShrDecimal& value) {
    const Number number = unpack(value);
    return pack(number.magnitude, number.scale, !number.negative);
}

ShrDecimal shr_dec_abs(const ShrDecimal& value) {
    const Number number = unpack(value);
    return pack(number.magnitude, number.scale, false);
}

bool shr_dec_is_zero(const ShrDecimal& value) {
    return unpack(value).magnitude == 0;
}

ShrDecimal shr_dec_from_longlong(int64_t value) {
    const auto bits = static_cast<uint64_t>(value);
    return pack(value < 0 ? 0 - bits : bits, 0, value < 0);
}

ShrDecimal shr_dec_from_ulonglong(uint64_t value) {
    return pack(value, 0, false);
}

ShrDecimal shr_dec_from_float(float value) {
    return from_real(value);
}

ShrDecimal shr_dec_from_double(double value) {
    // Most amounts have up to 15 digits with up to 4 places. No other number as short reads back as the same
    // real, so that this one is the shortest.
    const double magnitude = std::abs(value);
    if (magnitude < 1e11) {
        auto units = static_cast<uint64_t>(magnitude * 1e4 + 0.5);
        if (static_cast<double>(units) / 1e4 == magnitude) {
            int scale = 4;
            for (; scale > 0 && units % 10 == 0; --scale)
                units /= 10;
            return pack(units, scale, value < 0);
        }
    }
    return from_real(value);
}

int64_t shr_dec_to_longlong(const ShrDecimal& value) {
    const Number number = unpack(value);
    const uint64_t bits = low_half(number.magnitude / POWERS_OF_TEN[number.scale]);
    return static_cast<int64_t>(number.negative ? 0 - bits : bits);
}

float shr_dec_to_float(const ShrDecimal& value) {
    return nearest<float>(unpack(value));
}

double shr_dec_to_double(const ShrDecimal& value) {
    const Number number = unpack(value);
    if (number.magnitude >> 53 != 0 || number.scale >= 20)
        return nearest<double>(number);
    // Both are exact as doubles, so that one division rounds right.
    const double real = static_cast<double>(low_half(number.magnitude)) /
                        static_cast<double>(low_half(POWERS_OF_TEN[number.scale]));
    return number.negative ? -real : real;
}

bool shr_dec_from_text(ShrDecimal* out, const char16_t* text) {
    Number number;
    return read_number(text, &number) && store(out, number);
}

std::u16string shr_dec_to_text(const ShrDecimal& value) {
    const Number number = unpack(value);
    std::array<char16_t, 40> text;
    char16_t* first = text.end();
    U128 rest = number.magnitude;
    for (int place = 0; rest != 0 || place <= number.scale; ++place, rest /= 10) {
        if (place != 0 && place == number.scale)
            *--first = u'.';
        *--first = static_cast<char16_t>(u'0' + static_cast<int>(rest % 10));
    }
    if (number.negative)
        *--first = u'-';
    return {first, text.end()};
}
