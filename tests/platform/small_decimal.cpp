// Whatever a small decimal can do must be what the decimals of full length give, scale included.
#include "shr/values/shr_small_decimal.h"

#include <gtest/gtest.h>
#include <random>

namespace {

class SmallDecimals : public testing::Test {
protected:
    // The fixed seed gives the same numbers in every run, so a failure can be repeated.
    std::mt19937_64 random{11};
    // A small decimal may decline an operation. These count the attempts and the ones it answered.
    int certain = 0, tried = 0;

    // Of up to 19 digits, many of which end in zeros or are small.
    ShrDecimal number() {
        // Shifting by 0 to 63 bits spreads the numbers over all lengths: a shift of 60 leaves 0 to
        // 15.
        uint64_t digits = random() >> random() % 64;
        if (random() % 3 == 0)
            digits = digits / 1000 * 1000;
        ShrDecimal made = shr_dec_from_ulonglong(digits);
        // Three times in four the scale is 0 to 6, otherwise 0 to 30.
        made.scale = static_cast<uint8_t>(random() % (random() % 4 ? 7 : 31));
        return random() % 2 ? made : shr_dec_negate(made);
    }

    // Declining is no error, but an answer must be right, and it may not be given where the
    // full-length operation fails. The small decimal comes by reference, so it is seen after the
    // operation in the first argument has changed it.
    void compare(bool is_certain, const ShrSmallDecimal& small, bool fits, const ShrDecimal& expected) {
        ++tried;
        if (!is_certain)
            return;
        ++certain;
        ShrDecimal result;
        small.store(&result);
        ASSERT_TRUE(fits);
        ASSERT_EQ(shr_dec_to_text(result), shr_dec_to_text(expected));
        // Equal text is not enough, since every byte of the stored form has to match. The text is
        // compared first because it makes a readable failure.
        ASSERT_EQ(std::memcmp(&result, &expected, sizeof result), 0);
    }

    // Else nothing would have been tested.
    void TearDown() override { EXPECT_GT(certain, tried / 4); }
};

TEST_F(SmallDecimals, ComputeAsLongOnesDo) {
    // A fatal failure in compare ends only that function, so the loop has to look for it.
    for (int i = 0; i < 200'000 && !HasFatalFailure(); ++i) {
        const ShrDecimal a = number(), b = number();
        ShrSmallDecimal x, y;
        // Numbers that do not fit a small decimal are skipped and do not count as tried.
        if (!x.load(&a) || !y.load(&b))
            continue;
        ShrDecimal result = {};
        // The operations change their object in place, so each gets its own copy of the first
        // operand.
        ShrSmallDecimal sum = x, difference = x, product = x;
        bool fits = shr_dec_add(&result, a, b);
        compare(sum.add(y), sum, fits, result);
        fits = shr_dec_subtract(&result, a, b);
        compare(difference.subtract(y), difference, fits, result);
        fits = shr_dec_multiply(&result, a, b);
        compare(product.multiply(y), product, fits, result);
        ShrSmallDecimal quotient = x;
        // The divisor can be zero. Claiming a quotient then would fail in compare, because the
        // long division has no result.
        if (quotient.divide(y)) {
            fits = shr_dec_divide(&result, a, b);
            compare(true, quotient, fits, result);
        }
        ShrSmallDecimal square = x;
        fits = shr_dec_power(&result, a, shr_dec_from_longlong(2));
        compare(square.square(), square, fits, result);
        int sign;
        if (x.compare(y, &sign)) {
            ASSERT_EQ(sign, shr_dec_compare(a, b));
        }
    }
}

TEST_F(SmallDecimals, RoundAsLongOnesDo) {
    for (int i = 0; i < 200'000 && !HasFatalFailure(); ++i) {
        const ShrDecimal value = number(), divisor = number();
        const auto places = static_cast<uint32_t>(random() % 8);
        ShrSmallDecimal rounded, cut, quotient, other;
        if (!rounded.load(&value))
            continue;
        // Copied before the rounding below changes the original.
        cut = quotient = rounded;
        ShrDecimal expected = value;
        shr_dec_round(&expected, places);
        compare(rounded.round(places), rounded, true, expected);
        expected = value;
        shr_dec_truncate(&expected, places);
        compare(cut.truncate(places), cut, true, expected);
        // Dividing to a number of places must give what the long quotient gives when rounded
        // afterwards: 2 / 3 to two places is 0.67.
        if (other.load(&divisor) && quotient.divide(other, places)) {
            ASSERT_TRUE(shr_dec_divide(&expected, value, divisor));
            shr_dec_round(&expected, places);
            compare(true, quotient, true, expected);
        }
    }
}

TEST_F(SmallDecimals, BecomeOtherNumbersAsLongOnesDo) {
    for (int i = 0; i < 200'000 && !HasFatalFailure(); ++i) {
        const ShrDecimal value = number();
        ShrSmallDecimal small;
        double real;
        // Counted by hand, as compare is not used here, and before loading, so numbers that do not
        // fit count as tried too.
        ++tried;
        if (!small.load(&value))
            continue;
        // Unlike the conversion to double, this has no way to decline, so it must be right for
        // whatever was loaded.
        ASSERT_EQ(small.whole(), shr_dec_to_longlong(value));
        if (small.read_as_double(&real)) {
            ++certain;
            ASSERT_EQ(real, shr_dec_to_double(value));
        }
    }
}

// Many of them close to the middle of two results, or written with few digits.
TEST_F(SmallDecimals, RoundDoublesByTheirShortestDecimal) {
    for (int i = 0; i < 200'000 && !HasFatalFailure(); ++i) {
        double value = static_cast<double>(random() >> 20) / static_cast<double>(random() >> 25);
        // Every other value has at most three decimals, so many lie exactly between two results,
        // as 0.125 does for two places.
        if (i % 2)
            value = static_cast<double>(random() % 10'000'000) / 1000;
        // Every third value moves to a neighbouring double, towards zero or away from it, and
        // changes sign. This puts it a hair's breadth beside such a middle.
        if (i % 3 == 0)
            value = -std::nextafter(value, i % 2 ? 0 : 1e300);
        const auto places = static_cast<uint32_t>(random() % 6);
        ShrDecimal expected = shr_dec_from_double(value);
        shr_dec_round(&expected, places);
        ShrSmallDecimal rounded;
        // Rounding a double in one step has to match converting it to a decimal and rounding that.
        compare(rounded.round_double(value, places), rounded, true, expected);
    }
}

} // namespace
