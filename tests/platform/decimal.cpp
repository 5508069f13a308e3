/*
 * Checks decimals of up to 112 bits and 30 places against slow arithmetic on strings of digits,
 * tables of known results and the number conversions of the standard library. The paper arithmetic
 * keeps exact results in Exact, and one function then rounds them as the tested operations must.
 * Most comparisons are made on text, so that the number of places counts as well as the value.
 */
#include "shr/values/shr_decimal.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <optional>
#include <random>

namespace {

// Unreadable text is reported, but the test goes on with whatever value is there.
ShrDecimal dec(const char* text) {
    ShrDecimal value = {};
    EXPECT_TRUE(shr_dec_from_text(&value, std::u16string(text, text + std::strlen(text)).c_str())) << text;
    return value;
}

std::string text(const ShrDecimal& value) {
    const std::u16string wide = shr_dec_to_text(value);
    return {wide.begin(), wide.end()};
}

// No number is written like this, so a failure can stand in the same column as a result.
constexpr const char* FAILS = "fails";

using Operation = bool (*)(ShrDecimal*, const ShrDecimal&, const ShrDecimal&);

// The result starts with a value that shows whether a failing operation has written to it.
std::string compute(Operation operation, const ShrDecimal& a, const ShrDecimal& b) {
    ShrDecimal result = dec("-7.7");
    if (operation(&result, a, b))
        return text(result);
    EXPECT_EQ(text(result), "-7.7") << "a failure changed the result";
    return FAILS;
}

// --- The same arithmetic as done on paper: magnitudes are strings of digits, without leading zeros
// ----------

using Digits = std::string;

// Zero becomes the empty string, which the other helpers rely on. If no other digit is found, the
// position is the largest size_t and the minimum turns it into the length.
Digits trimmed(const Digits& digits) {
    return digits.substr(std::min(digits.find_first_not_of('0'), digits.size()));
}

// Without leading zeros the longer number is the larger one, and equal lengths compare as text: 99
// is less than 100 by length alone.
bool less(const Digits& a, const Digits& b) {
    return a.size() != b.size() ? a.size() < b.size() : a < b;
}

// One place more than the longer number leaves room for the last carry: 099 + 001 = 100.
Digits sum(Digits a, Digits b) {
    const size_t size = std::max(a.size(), b.size()) + 1;
    a.insert(0, size - a.size(), '0');
    b.insert(0, size - b.size(), '0');
    for (size_t i = size, carry = 0; i-- > 0;) {
        const size_t digit = a[i] - '0' + b[i] - '0' + carry;
        a[i] = static_cast<char>('0' + digit % 10);
        carry = digit / 10;
    }
    return trimmed(a);
}

// The first must be at least as large as the second. With fewer digits, the number of zeros to
// insert would wrap round.
Digits difference(Digits a, Digits b) { // of a larger and a smaller one
    b.insert(0, a.size() - b.size(), '0');
    for (size_t i = a.size(), borrow = 0; i-- > 0;) {
        const int digit = a[i] - b[i] - static_cast<int>(borrow);
        borrow = digit < 0;
        a[i] = static_cast<char>('0' + digit + (digit < 0 ? 10 : 0));
    }
    return trimmed(a);
}

// Goes through b from its first digit, each time multiplying by ten and adding a as often as the
// digit says: 12 times 34 is 36, then 360 + 48 = 408.
Digits product(const Digits& a, const Digits& b) {
    Digits result;
    for (const char digit : b) {
        result = trimmed(result + '0');
        for (char i = '0'; i < digit; ++i)
            result = sum(result, a);
    }
    return result;
}

// Long division: 100 by 8 takes 1, 10 and 20 in turn, giving 012 and a remainder of 4. The divisor
// must not be zero, as the inner loop would never end.
std::pair<Digits, Digits> divided(const Digits& a, const Digits& b) { // quotient and remainder
    Digits quotient, rest;
    for (const char digit : a) {
        // The rest was below b, so with one more digit it is below ten times b, and the quotient
        // digit can't pass 9.
        rest = trimmed(rest + digit);
        quotient += '0';
        for (; !less(rest, b); ++quotient.back())
            rest = difference(rest, b);
    }
    return {trimmed(quotient), rest};
}

// The value is digits divided by 10^scale, with no limit on either.
struct Exact {
    Digits digits;
    size_t scale;
    bool negative;

    // Byte 0 of the magnitude is the lowest, so the bytes are read from the top: 1 followed by 2
    // is 2 * 256 + 1 = 513.
    explicit Exact(const ShrDecimal& value) : scale(value.scale), negative(value.negative) {
        for (int i = 13; i >= 0; --i)
            digits = sum(product(digits, "256"), trimmed(std::to_string(value.magnitude[i])));
    }

    // The value stays the same: 1.5 with two more places is 1500 at scale 3.
    void scale_up(size_t places) {
        digits = trimmed(digits + std::string(places, '0'));
        scale += places;
    }
};

const Digits LARGEST = "5192296858534827628530496329220095"; // 2^112 - 1

std::string written(const Digits& digits, size_t scale, bool negative) {
    std::string result = digits;
    // Keeps at least one digit before the point: 5 at scale 2 becomes 005, then 0.05. Zero at
    // scale 2 becomes 0.00, and never gets a minus sign.
    if (result.size() < scale + 1)
        result.insert(0, scale + 1 - result.size(), '0');
    if (scale)
        result.insert(result.size() - scale, ".");
    return negative && !digits.empty() ? "-" + result : result;
}

// What becomes of an exact result; `keep` places are never stripped of zeros.
std::string rounded(const Exact& exact, std::optional<size_t> keep = {}) {
    // First drops what exceeds 30 places, then one place more on each try until the number fits.
    // Each try rounds the exact digits again, because rounding a rounded number could go wrong:
    // 0.446 would become 0.45 and then 0.5. If the number is too large even without places, it
    // fails.
    for (size_t drop = exact.scale > 30 ? exact.scale - 30 : 0; drop <= exact.scale; ++drop) {
        const size_t left = exact.digits.size() > drop ? exact.digits.size() - drop : 0;
        Digits result = exact.digits.substr(0, left);
        // The first dropped digit decides, so a half goes away from zero. When all digits are
        // dropped that is the leading one, and when more are dropped the result is zero.
        if (drop > 0 && drop <= exact.digits.size() && exact.digits[left] >= '5')
            result = sum(result, "1");
        if (less(LARGEST, result))
            continue;
        size_t scale = exact.scale - drop;
        // Removes trailing zeros down to the places to keep. A zero has no digits to shorten and
        // only loses places.
        for (; keep && scale > *keep && (result.empty() || result.back() == '0'); --scale)
            result = result.substr(0, result.empty() ? 0 : result.size() - 1);
        return written(result, scale, exact.negative);
    }
    return FAILS;
}

// Fills 0 to 14 bytes from the lowest up, which gives zeros and values of all sizes. About one
// byte in eight is forced to 0xFF to provoke carries. A zero may come out negative.
ShrDecimal random_decimal(std::mt19937_64& random) {
    ShrDecimal value = {};
    for (uint64_t i = 0, bytes = random() % 15; i < bytes; ++i)
        value.magnitude[i] = static_cast<uint8_t>(random() % 8 ? random() : 0xFF);
    value.scale = static_cast<uint8_t>(random() % 31);
    value.negative = random() % 2;
    return value;
}

} // namespace

TEST(Decimals, ComputeAsOnPaper) {
    std::mt19937_64 random(112);
    for (int i = 0; i < 2000; ++i) {
        const ShrDecimal a = random_decimal(random), b = random_decimal(random);
        Exact x(a), y(b);
        SCOPED_TRACE(text(a) + " and " + text(b));
        ASSERT_EQ(text(a), written(x.digits, x.scale, x.negative));

        Exact result = x;
        // Multiplying adds the scales, up to 60, so this often has to be cut to 30 places.
        result.digits = product(x.digits, y.digits);
        result.scale = x.scale + y.scale;
        result.negative = x.negative != y.negative;
        ASSERT_EQ(compute(shr_dec_multiply, a, b), rounded(result));

        const size_t scale = std::max(x.scale, y.scale);
        if (y.digits.empty()) {
            ASSERT_EQ(compute(shr_dec_divide, a, b), FAILS);
            ASSERT_EQ(compute(shr_dec_mod, a, b), FAILS);
        } else {
            Exact dividend = x;
            // Gives the quotient 40 places more than a has. The digit that decides the rounding is
            // therefore exact, although the quotient itself is cut off.
            dividend.scale_up(y.scale + 40);
            // The sign is still that of the product, which follows the same rule.
            result.digits = divided(dividend.digits, y.digits).first;
            result.scale = dividend.scale - y.scale;
            // Zeros are stripped only down to the larger scale of the two operands: 10.00 / 4 is
            // 2.50.
            ASSERT_EQ(compute(shr_dec_divide, a, b), rounded(result, scale));
        }

        // Brings both to one scale, so that their digits can be compared, added and divided
        // directly. The division above needed the original scales and had to come first.
        x.scale_up(scale - x.scale);
        y.scale_up(scale - y.scale);
        if (!y.digits.empty()) {
            // The remainder has the sign of the dividend.
            result = x;
            result.digits = divided(x.digits, y.digits).second;
            ASSERT_EQ(compute(shr_dec_mod, a, b), rounded(result));
        }

        // Equal signs add the magnitudes. Different signs take the smaller from the larger, and
        // the larger gives the sign.
        const bool a_smaller = less(x.digits, y.digits);
        const Digits apart = a_smaller ? difference(y.digits, x.digits) : difference(x.digits, y.digits);
        const Digits together = sum(x.digits, y.digits);
        result = x;
        result.digits = x.negative == y.negative ? together : apart;
        result.negative = a_smaller ? y.negative : x.negative;
        ASSERT_EQ(compute(shr_dec_add, a, b), rounded(result));
        // Subtracting is adding b with its sign reversed, so the two cases change places: 2 - 5 is
        // 3 apart and negative, -2 - 5 is 7 together and negative.
        result.digits = x.negative == y.negative ? apart : together;
        result.negative = a_smaller ? !y.negative : x.negative;
        ASSERT_EQ(compute(shr_dec_subtract, a, b), rounded(result));
        // Uses the exact difference before rounding, so values that differ by less than a result
        // can show are still unequal.
        ASSERT_EQ(shr_dec_compare(a, b), result.digits.empty() ? 0 : result.negative ? -1 : 1);
    }
}

// Powers with a whole exponent are exact as far as the places allow, and 2^112 is the first power
// of two that doesn't fit. Fractional exponents give about 16 digits. A negative base takes only
// whole exponents, and zero takes no negative ones.
TEST(Decimals, PlacesOfResults) {
    // Sums keep the larger scale and products add the scales. A product of 5e-31 rounds up to the
    // last of 30 places. 20000 / 3 gets only 29, since with 30 its digits would make 6.67e33,
    // above the limit of about 5.19e33.
    const struct {
        Operation operation;
        const char *a, *b, *result;
    } cases[] = {
        {shr_dec_add, "1.50", "-1.5", "0.00"},
        {shr_dec_multiply, "1.50", "2.0", "3.000"},
        {shr_dec_multiply, "1e-20", "5e-11", "0.000000000000000000000000000001"},
        {shr_dec_multiply, "1e17", "1e17", FAILS},
        {shr_dec_divide, "10.00", "4", "2.50"},
        {shr_dec_divide, "1", "8", "0.125"},
        {shr_dec_divide, "2", "-3", "-0.666666666666666666666666666667"},
        {shr_dec_divide, "20000", "3", "6666.66666666666666666666666666667"},
        {shr_dec_divide, "0", "0.30", "0.00"},
        {shr_dec_mod, "-7.5", "2", "-1.5"},
        {shr_dec_power, "1.10", "2", "1.21"},
        {shr_dec_power, "2.00", "10", "1024.00"},
        {shr_dec_power, "-2", "3", "-8"},
        {shr_dec_power, "-2", "-3", "-0.125"},
        {shr_dec_power, "0.00003", "-7", "45724737082761774119798811156835.85"},
        {shr_dec_power, "2", "111", "2596148429267413814265248164610048"},
        {shr_dec_power, "2", "112", FAILS},
        {shr_dec_power, "10", "5000000000000000000000000000000000", FAILS},
        {shr_dec_power, "10", "-5000000000000000000000000000000000", "0"},
        {shr_dec_power, "0.5", "5000000000000000000000000000000000", "0.0"},
        {shr_dec_power, "-1", "5000000000000000000000000000000001", "-1"},
        {shr_dec_power, "1.004", "360", "4.208589925512081303084215718552"},
        {shr_dec_power, "9", "0.5", "3"},
        {shr_dec_power, "4", "-1.5", "0.125"},
        {shr_dec_power, "2", "0.5", "1.414213562373095"},
        {shr_dec_power, "-2", "0.5", FAILS},
        {shr_dec_power, "0", "0", "1"},
        {shr_dec_power, "0", "0.5", "0"},
        {shr_dec_power, "0", "-1", FAILS},
    };
    for (const auto& row : cases)
        EXPECT_EQ(compute(row.operation, dec(row.a), dec(row.b)), row.result) << row.a << " and " << row.b;
}

TEST(Decimals, RoundHalfAwayFromZero) {
    // Places are limited twice, to 30 and to what the magnitude can hold. A number of 30 digits
    // has room for four more, so asking for 9 gives 4. A negative value that rounds to zero loses
    // its sign.
    const struct {
        const char* value;
        uint32_t places;
        const char *rounded, *truncated;
    } cases[] = {
        {"2.345", 2, "2.35", "2.34"},
        {"-2.345", 2, "-2.35", "-2.34"},
        {"-0.4", 0, "0", "0"},
        {"9.99", 1, "10.0", "9.9"},
        {"5", 2, "5.00", "5.00"},
        {"1.5", 100, "1.500000000000000000000000000000", "1.500000000000000000000000000000"},
        {"123456789012345678901234567890", 9, "123456789012345678901234567890.0000",
         "123456789012345678901234567890.0000"},
    };
    for (const auto& row : cases) {
        // Two copies, because both functions change their argument.
        ShrDecimal rounded = dec(row.value), truncated = rounded;
        shr_dec_round(&rounded, row.places);
        shr_dec_truncate(&truncated, row.places);
        EXPECT_EQ(text(rounded), row.rounded) << row.value;
        EXPECT_EQ(text(truncated), row.truncated) << row.value;
    }
}

TEST(Decimals, ReadText) {
    // The limit applies after rounding: the largest number with .4 behind it still fits, with .5
    // it rounds up to 2^112 and fails. A huge exponent fails too, unless the digits are zero.
    // Spaces are accepted around the number but not within it.
    const struct {
        const char *input, *value;
    } cases[] = {
        {" \t-12.50 ", "-12.50"},
        {"+.5", "0.5"},
        {"5.", "5"},
        {"-0.00", "0.00"},
        {"1.25e2", "125"},
        {"1.25E+1", "12.5"},
        {"3e-31", "0.000000000000000000000000000000"},
        {"5192296858534827628530496329220095.4", "5192296858534827628530496329220095"},
        {"5192296858534827628530496329220095.5", FAILS},
        {"0.12345678901234567890123456789050000000000000000000000000000001",
         "0.123456789012345678901234567891"},
        {"123456789012345678901234567890123456789012345e-20", "1234567890123456789012345.678901235"},
        {"1e99999999999999999999", FAILS},
        {"0e99999999999999999999", "0"},
        {"", FAILS},
        {".", FAILS},
        {"1e", FAILS},
        {"1.2.3", FAILS},
        {"1,5", FAILS},
        {"- 5", FAILS},
        {"12 3", FAILS},
        {"0x10", FAILS},
        {"inf", FAILS},
    };
    for (const auto& row : cases) {
        ShrDecimal value = {};
        const std::u16string input(row.input, row.input + std::strlen(row.input));
        EXPECT_EQ(shr_dec_from_text(&value, input.c_str()) ? text(value) : FAILS, row.value) << row.input;
    }
}

TEST(Decimals, Reals) {
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    // A real becomes the shortest decimal that reads back as the same real, which for 0.1 + 0.2
    // takes 17 digits. Values that are too large or not finite give 0.
    const struct {
        double real;
        const char* value;
    } cases[] = {
        {0.1, "0.1"},
        {-1234.56, "-1234.56"},
        {100, "100"},
        {0.1 + 0.2, "0.30000000000000004"},
        {99999999999.9999, "99999999999.9999"},
        {1.0 / 3, "0.3333333333333333"},
        {1e33, "1000000000000000000000000000000000"},
        {1e34, "0"},
        {1e-40, "0.000000000000000000000000000000"},
        {INFINITE, "0"},
        {std::nan(""), "0"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(text(shr_dec_from_double(row.real)), row.value);
    // The shortest digits for a float, not those of the double it widens to, which would begin
    // 0.100000001.
    EXPECT_EQ(text(shr_dec_from_float(0.1f)), "0.1");
    EXPECT_EQ(text(shr_dec_from_float(-16777216.0f)), "-16777216");

    // Halfway between two reals, and just above it.
    EXPECT_EQ(shr_dec_to_double(dec("9007199254740993")), 9007199254740992);
    // 2^53 + 1 lies halfway and goes to the even neighbour below. The slightest excess must send
    // it up, so digits far beyond the precision of a double still count.
    EXPECT_EQ(shr_dec_to_double(dec("9007199254740993.00000000000000001")), 9007199254740994);
    EXPECT_EQ(shr_dec_to_float(dec("16777217")), 16777216.0f);
    // Going through a double would lose the excess, leave an exact half and give 16777216.
    EXPECT_EQ(shr_dec_to_float(dec("16777217.000000000000000001")), 16777218.0f);

    std::mt19937_64 random(53);
    for (int i = 0; i < 20000; ++i) {
        const ShrDecimal value = random_decimal(random);
        ASSERT_EQ(shr_dec_to_double(value), std::strtod(text(value).c_str(), nullptr)) << text(value);
        ASSERT_EQ(shr_dec_to_float(value), std::strtof(text(value).c_str(), nullptr)) << text(value);

        const double real = std::ldexp(static_cast<double>(random()), static_cast<int>(random() % 60) - 60);
        // Smaller reals would not have their 17 digits within 30 places and could not come back
        // unchanged.
        if (real > 1e-10) {
            ASSERT_EQ(shr_dec_to_double(shr_dec_from_double(real)), real);
        }
        const double amount = static_cast<double>(random() % 100'000'000) / 100;
        ASSERT_EQ(shr_dec_to_double(shr_dec_from_double(amount)), amount);

        // Keeps between 4 and 53 bits, so the whole number is exact as a double.
        const auto digits = static_cast<double>(random() >> (11 + random() % 50));
        for (const double number : {digits / std::pow(10, random() % 10), std::ldexp(digits, -10)}) {
            // Without a precision, to_chars writes the shortest digits that read back. It adds no
            // terminator, so a zero is put where it stopped.
            char shortest[64];
            *std::to_chars(shortest, std::end(shortest), number, std::chars_format::fixed).ptr = 0;
            ASSERT_EQ(text(shr_dec_from_double(number)), shortest);
        }
    }
}

TEST(Decimals, Integers) {
    constexpr int64_t LOWEST = std::numeric_limits<int64_t>::min();
    EXPECT_EQ(text(shr_dec_from_longlong(LOWEST)), "-9223372036854775808");
    EXPECT_EQ(text(shr_dec_from_ulonglong(UINT64_MAX)), "18446744073709551615");
    // The magnitude is 2^63, one more than the largest int64_t, so the sign can't simply be
    // applied to a converted positive number.
    EXPECT_EQ(shr_dec_to_longlong(shr_dec_from_longlong(LOWEST)), LOWEST);
    EXPECT_EQ(shr_dec_to_longlong(dec("-2.99")), -2);
    // Places are cut off, and what exceeds 64 bits wraps round.
    EXPECT_EQ(shr_dec_to_longlong(dec("18446744073709551621.5")), 5); // 2^64 + 5
}

TEST(Decimals, TakeAnyBytes) {
    std::mt19937_64 random(16);
    // Gives scales above 30 and sign bytes other than 0 and 1, which no operation produces.
    const auto any = [&random] {
        const uint64_t bytes[] = {random(), random()};
        ShrDecimal value;
        std::memcpy(&value, bytes, sizeof(value));
        return value;
    };
    for (int i = 0; i < 20000; ++i) {
        const ShrDecimal a = any(), b = any();
        ASSERT_EQ(shr_dec_compare(a, b), -shr_dec_compare(b, a));
        for (const Operation operation :
             {shr_dec_add, shr_dec_subtract, shr_dec_multiply, shr_dec_divide, shr_dec_mod, shr_dec_power}) {
            ShrDecimal result = {};
            operation(&result, a, b);
            ASSERT_LE(result.scale, SHR_DEC_MAX_SCALE);
            // A zero result must not be negative, and the sign must be 0 or 1 again.
            ASSERT_LE(result.negative, !shr_dec_is_zero(result));
        }
        ShrDecimal rounded = a;
        // The number of places is a random byte as well, up to 255.
        shr_dec_round(&rounded, b.scale);
        ASSERT_LE(rounded.scale, SHR_DEC_MAX_SCALE);
        ASSERT_EQ(text(shr_dec_negate(shr_dec_negate(a))), text(a));
        ASSERT_GE(shr_dec_to_double(shr_dec_abs(a)), shr_dec_to_double(a));
        // Has no expected value; it only has to return.
        shr_dec_to_longlong(a);
    }
    EXPECT_EQ(shr_dec_compare(SHR_DEC_NULL, ShrDecimal{}), 0);
    // Any sign byte other than zero means negative. 150 at scale 32 is 1.5e-30, and the half
    // rounds away from zero to 2e-30.
    EXPECT_EQ(text({{150}, 7, 32}), "-0.000000000000000000000000000002"); // two places too many
}
