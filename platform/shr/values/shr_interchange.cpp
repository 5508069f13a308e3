/*
 * Turns decimals into bytes and dates into day counts, and back. Decimals go through their text
 * both ways; the bytes are a sign, the number of places, then two decimal digits each. Dates and
 * times of day are separate doubles, the days from 30 December 1899 and the fraction of a day in
 * steps of a microsecond, and can be joined again on reading. Input that can't be read gives no
 * value.
 */
#include "shr/values/shr_interchange.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr size_t SIGN_AT = 0, PLACES_AT = 1, DIGITS_AT = 2;

constexpr ShrDateTime DAY_ZERO = shr_datetime_set(1899, 12, 30, 0, 0, 0, 0);
constexpr int64_t SECOND = 1'000'000, MINUTE = 60 * SECOND, HOUR = 60 * MINUTE, DAY = 24 * HOUR;

} // namespace

std::vector<uint8_t> shr_dec_to_bytes(const ShrDecimal& value) {
    std::u16string digits = shr_dec_to_text(value);
    const size_t point = digits.find(u'.');
    const auto places = static_cast<uint8_t>(point == digits.npos ? 0 : digits.size() - point - 1);
    std::erase_if(digits, [](char16_t unit) { return unit == u'.' || unit == u'-'; });
    // Leaves one digit for zero. 0.05 has 2 places and the digits 005, which shrink to 5 and, made
    // even, give the byte 05.
    digits.erase(0, std::min(digits.find_first_not_of(u'0'), digits.size() - 1));
    digits.insert(0, digits.size() % 2, u'0');

    std::vector<uint8_t> bytes = {value.negative && !shr_dec_is_zero(value), places};
    for (size_t at = 0; at < digits.size(); at += 2)
        bytes.push_back(static_cast<uint8_t>((digits[at] - u'0') << 4 | (digits[at + 1] - u'0')));
    return bytes;
}

std::optional<ShrDecimal> shr_dec_from_bytes(std::span<const uint8_t> bytes) {
    if (bytes.size() <= DIGITS_AT || bytes.size() > SHR_DEC_MOST_BYTES || bytes[SIGN_AT] > 1)
        return std::nullopt;
    const size_t places = bytes[PLACES_AT];
    // Zeros for all the places go in front, so the point has enough digits behind it: 3 places and
    // the byte 05 make 00005, then 00.005.
    std::u16string text(places, u'0');
    for (const uint8_t pair : bytes.subspan(DIGITS_AT)) {
        for (const int digit : {pair >> 4, pair & 0xF}) {
            if (digit > 9)
                return std::nullopt;
            text += static_cast<char16_t>(u'0' + digit);
        }
    }
    text.insert(text.size() - places, places ? u"." : u"");
    text.insert(0, bytes[SIGN_AT] ? u"-" : u"");
    ShrDecimal value;
    return shr_dec_from_text(&value, text.c_str()) ? std::optional(value) : std::nullopt;
}

double shr_date_to_ole(const ShrDateTime& date) {
    return shr_date_days_between(date, DAY_ZERO);
}

double shr_time_to_ole(const ShrDateTime& time) {
    return static_cast<double>(time.hour * HOUR + time.minute * MINUTE + time.second * SECOND +
                               time.microsecond) /
           DAY;
}

std::optional<ShrDateTime> shr_date_from_ole(double days) {
    ShrDateTime date;
    // NaN fails this comparison too. It must come before the cast, which is undefined for numbers
    // out of range; the cast cuts towards zero, so -1.25 is day -1.
    if (!(std::abs(days) < INT32_MAX) || !shr_date_relative(&date, DAY_ZERO, static_cast<int32_t>(days)))
        return std::nullopt;
    return date;
}

std::optional<ShrDateTime> shr_time_from_ole(double fraction) {
    if (!std::isfinite(fraction))
        return std::nullopt;
    // The sign belongs to the days alone, so -1.25 is 6:00. Rounding can reach a full day, which
    // the remainders below would turn into 0:00 of the same day; hence the limit.
    const int64_t since = std::min<int64_t>(std::llround(std::fmod(std::abs(fraction), 1) * DAY), DAY - 1);
    const auto count = [&](int64_t unit, int64_t larger) {
        return static_cast<uint32_t>(since % larger / unit);
    };
    return shr_datetime_set(0, 0, 0, count(HOUR, DAY), count(MINUTE, HOUR), count(SECOND, MINUTE),
                            count(1, SECOND));
}

std::optional<ShrDateTime> shr_datetime_from_ole(double days, double fraction) {
    const std::optional<ShrDateTime> date = shr_date_from_ole(days), time = shr_time_from_ole(fraction);
    if (!date || !time)
        return std::nullopt;
    return shr_datetime_set(date->year(), date->month(), date->day, time->hour, time->minute, time->second,
                            time->microsecond);
}
