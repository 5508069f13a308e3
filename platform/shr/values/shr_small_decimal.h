// Decimals with up to 18 digits, taken apart: nearly all amounts are such. They are computed in 64 bits, with
// the results and scales that shr_decimal.h gives. Where that isn't certain an operation is false, and the
// number isn't good for anything.
#pragma once

#include "shr/values/shr_decimal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

class ShrSmallDecimal {
public:
    constexpr ShrSmallDecimal() = default;
    constexpr explicit ShrSmallDecimal(int32_t whole) : units_(whole) {}

    // The halves are read and written one by one: the processor waits before it reads in one piece what it
    // has just stored in two.
    [[gnu::always_inline]] bool load(const void* decimal) {
        constexpr uint64_t SIGN = uint64_t{0xFF} << NEGATIVE_BIT;
        const uint64_t low = half(decimal, 0), high = half(decimal, 1);
        const uint64_t upper_digits_and_scale = std::rotl(high & ~SIGN, 64 - SCALE_BIT);
        scale_ = static_cast<uint32_t>(upper_digits_and_scale);
        units_ = static_cast<int64_t>(high & SIGN ? 0 - low : low);
        return upper_digits_and_scale <= SHR_DEC_MAX_SCALE && low < LIMIT;
    }
    [[gnu::always_inline]] void store(void* decimal) const {
        const uint64_t high = static_cast<uint64_t>(scale_) << SCALE_BIT | static_cast<uint64_t>(units_ < 0)
                                                                               << NEGATIVE_BIT;
        const uint64_t low = magnitude();
        std::memcpy(decimal, &low, sizeof low);
        std::memcpy(static_cast<uint8_t*>(decimal) + sizeof low, &high, sizeof high);
    }

    [[gnu::always_inline]] bool add(ShrSmallDecimal other) {
        return align(&other) && set(units_ + other.units_, scale_);
    }
    [[gnu::always_inline]] bool subtract(ShrSmallDecimal other) {
        return align(&other) && set(units_ - other.units_, scale_);
    }
    [[gnu::always_inline]] bool multiply(ShrSmallDecimal other) {
        int64_t product;
        const uint32_t scale = scale_ + other.scale_;
        return !__builtin_mul_overflow(units_, other.units_, &product) && scale <= SHR_DEC_MAX_SCALE &&
               set(product, scale);
    }
    // The second power, which has no zeros at its end beyond the places of the base.
    bool square() {
        const uint32_t places = units_ ? scale_ : 0;
        if (!multiply(*this))
            return false;
        for (; scale_ > places && units_ % 10 == 0; --scale_)
            units_ /= 10;
        return true;
    }
    // The quotient rounded to so many places. With a divisor so small, no quotient lies so close to the
    // middle of two results that rounding it to a decimal's places first would make a difference.
    bool divide(ShrSmallDecimal other, uint32_t places) {
        constexpr int64_t MAX_DIVISOR = 1'000'000'000;
        constexpr uint32_t MAX_PLACES = 5;
        if (places > MAX_PLACES || other.units_ <= 0 || other.units_ > MAX_DIVISOR ||
            scale_ > places + other.scale_ || !extend(places + other.scale_))
            return false;
        const int64_t half = units_ < 0 ? -other.units_ : other.units_;
        return set((2 * units_ + half) / (2 * other.units_), places);
    }
    // False unless the quotient ends within a few places, as that by 100 or 8 does.
    bool divide(ShrSmallDecimal other) {
        constexpr uint32_t MORE_PLACES = 6;
        const uint32_t places = std::max(scale_, other.scale_);
        if (!other.units_ || !extend(places + other.scale_))
            return false;
        uint32_t more = 0;
        if (units_ % other.units_) {
            more = MORE_PLACES;
            if (!extend(scale_ + more) || units_ % other.units_)
                return false;
        }
        units_ /= other.units_;
        for (; more && units_ % 10 == 0; --more)
            units_ /= 10;
        scale_ = places + more;
        return scale_ <= SHR_DEC_MAX_SCALE;
    }
    // Of the division by the other one, with the sign of this one.
    bool take_remainder(ShrSmallDecimal other) {
        return other.units_ && align(&other) && set(units_ % other.units_, scale_);
    }
    // The sign of the difference, if the scales can be made the same.
    [[gnu::always_inline]] bool compare(ShrSmallDecimal other, int* sign) const {
        ShrSmallDecimal self = *this;
        if (!self.align(&other))
            return false;
        *sign = (self.units_ > other.units_) - (self.units_ < other.units_);
        return true;
    }

    // Half away from zero.
    [[gnu::always_inline]] bool round(uint32_t places) {
        if (places == scale_) [[likely]]
            return true;
        if (places > scale_) {
            ShrSmallDecimal goal;
            goal.scale_ = places;
            return places <= SHR_DEC_MAX_SCALE && align(&goal);
        }
        const uint32_t drop = scale_ - places;
        if (drop >= POWERS_OF_TEN.size())
            return false;
        const uint64_t rounded =
            shortened(magnitude() + static_cast<uint64_t>(POWERS_OF_TEN[drop]) / 2, drop);
        return set(units_ < 0 ? -static_cast<int64_t>(rounded) : static_cast<int64_t>(rounded), places);
    }

    bool truncate(uint32_t places) {
        if (places >= scale_)
            return round(places);
        const uint32_t drop = scale_ - places;
        if (drop >= POWERS_OF_TEN.size())
            return false;
        return set(units_ / POWERS_OF_TEN[drop], places);
    }

    // The double's shortest decimal, rounded to so many places. That decimal lies nearer to the double than
    // the next double does, so that it rounds alike unless the double is close to the middle of two results.
    bool round_double(double value, uint32_t places) {
        constexpr double EXACT = 1e12, CLOSE = 1e-3; // units of the last place
        if (places >= POWERS_OF_TEN.size())
            return false;
        const double scaled = std::fabs(value) * static_cast<double>(POWERS_OF_TEN[places]);
        if (!(scaled < EXACT))
            return false;
        const auto whole = static_cast<int64_t>(scaled);
        const double rest = scaled - static_cast<double>(whole);
        if (std::fabs(rest - 0.5) < CLOSE)
            return false;
        const int64_t rounded = whole + (rest > 0.5);
        return set(value < 0 ? -rounded : rounded, places);
    }

    int64_t whole() const { return scale_ < POWERS_OF_TEN.size() ? units_ / POWERS_OF_TEN[scale_] : 0; }

    // The nearest one: both are exact as doubles, so that one division rounds right.
    bool read_as_double(double* real) const {
        constexpr uint64_t MOST_EXACT = uint64_t{1} << 53;
        if (magnitude() > MOST_EXACT || scale_ >= POWERS_OF_TEN.size())
            return false;
        *real = static_cast<double>(units_) / static_cast<double>(POWERS_OF_TEN[scale_]);
        return true;
    }

private:
    static constexpr uint64_t LIMIT = 1'000'000'000'000'000'000; // of the magnitude: two can be added
    static constexpr int NEGATIVE_BIT = 48, SCALE_BIT = 56;      // in the upper half
    static constexpr std::array<int64_t, 18> POWERS_OF_TEN = [] {
        std::array<int64_t, 18> powers{1};
        for (size_t i = 1; i < powers.size(); ++i)
            powers[i] = powers[i - 1] * 10;
        return powers;
    }();

    static uint64_t half(const void* decimal, size_t index) {
        uint64_t bits;
        std::memcpy(&bits, static_cast<const uint8_t*>(decimal) + index * sizeof bits, sizeof bits);
        return bits;
    }
    uint64_t magnitude() const { return static_cast<uint64_t>(units_ < 0 ? -units_ : units_); }

    [[gnu::always_inline]] bool set(int64_t units, uint32_t scale) {
        if (static_cast<uint64_t>(units) + (LIMIT - 1) > 2 * (LIMIT - 1)) [[unlikely]]
            return false;
        units_ = units;
        scale_ = scale;
        return true;
    }
    [[gnu::always_inline]] bool extend(uint32_t scale) {
        int64_t units;
        const uint32_t places = scale - scale_;
        return places < POWERS_OF_TEN.size() &&
               !__builtin_mul_overflow(units_, POWERS_OF_TEN[places], &units) && set(units, scale);
    }
    [[gnu::always_inline]] bool align(ShrSmallDecimal* other) {
        if (scale_ == other->scale_) [[likely]]
            return true;
        return scale_ < other->scale_ ? extend(other->scale_) : other->extend(scale_);
    }

    // Dividing by a constant is several times as fast.
    [[gnu::noinline]] static uint64_t shortened(uint64_t value, uint32_t digits) {
        switch (digits) {
        case 1: return value / 10;
        case 2: return value / 100;
        case 3: return value / 1'000;
        case 4: return value / 10'000;
        default: return value / static_cast<uint64_t>(POWERS_OF_TEN[digits]);
        }
    }

    int64_t units_ = 0;
    uint32_t scale_ = 0;
};
