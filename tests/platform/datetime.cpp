/*
 * Checks dates and times of day against a calendar counted out month by month, fixed byte patterns
 * and the system clock. Date functions and time functions each look at their own half of a value,
 * so an interval needs both. Besides ordinary values the tests use limits and random bytes, for
 * which the functions must still give consistent answers.
 */
#include "shr/values/shr_datetime.h"

#include "shr/values/shr_local_time.h"
#include "support/eventually.h"
#include "support/time_zone.h"

#include <array>
#include <chrono>
#include <cstring>
#include <ctime>
#include <gtest/gtest.h>
#include <random>

namespace {

// Midnight throughout, so two values for the same day can be compared byte by byte.
ShrDateTime date(int32_t year, uint32_t month, uint32_t day) {
    return shr_datetime_set(year, month, day, 0, 0, 0, 0);
}

} // namespace

TEST(Dates, CountAsTheCalendarDoes) {
    const ShrDateTime first = date(1, 1, 1); // a Monday
    // Days from 1 January of year 1 to the start of the month at hand.
    int32_t count = 0;
    for (int32_t year = 1; year <= 9999; ++year) {
        // 1900 is not a leap year, 2000 and 2024 are.
        const bool leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
        const uint32_t lengths[] = {31, leap ? 29u : 28u, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
        for (uint32_t month = 1; month <= 12; ++month) {
            const uint32_t length = lengths[month - 1];
            ASSERT_TRUE(shr_date_is_valid(year, month, length));
            ASSERT_FALSE(shr_date_is_valid(year, month, length + 1));
            for (const uint32_t day : {1u, length}) {
                const ShrDateTime here = date(year, month, day);
                // For 1 March of year 1, count is 31 + 28 = 59 and so is the result.
                const int32_t days = count + static_cast<int32_t>(day) - 1;
                ASSERT_EQ(shr_date_days_between(here, first), days);
                // Sunday is 0. Day 0 of the count is a Monday, hence the 1 added.
                ASSERT_EQ(shr_date_day_of_week(here), (days + 1) % 7);
                ShrDateTime reached = {};
                // Moving by the distance must lead back to the same date. The comparison covers
                // the whole value, including bytes that are not part of the date.
                ASSERT_TRUE(shr_date_relative(&reached, first, days));
                ASSERT_EQ(std::memcmp(&reached, &here, sizeof(here)), 0)
                    << year << '-' << month << '-' << day;
            }
            count += static_cast<int32_t>(length);
        }
    }
}

TEST(Dates, KeepToTheirRange) {
    ShrDateTime value = shr_datetime_set(2024, 2, 28, 23, 59, 58, 999'999);
    // Passes over 29 February and keeps the time. Source and result may be the same object.
    ASSERT_TRUE(shr_date_relative(&value, value, 2));
    const ShrDateTime march = shr_datetime_set(2024, 3, 1, 23, 59, 58, 999'999);
    EXPECT_EQ(std::memcmp(&value, &march, sizeof(value)), 0);

    // 1 March 2024 is 738,945 days after the first date, so -739'000 ends before year 1, and
    // 3'000'000 ends after 9999. The extremes would overflow a plain 32-bit addition. A refused
    // move must leave the value as it was.
    for (const int32_t days : {INT32_MIN, -739'000, 3'000'000, INT32_MAX}) {
        EXPECT_FALSE(shr_date_relative(&value, value, days)) << days;
        EXPECT_EQ(std::memcmp(&value, &march, sizeof(value)), 0);
    }
    // 257 is 1 in its lowest byte, so a check made after narrowing to a byte would accept it.
    for (const auto& [year, month, day] : {std::array{0, 1, 1},
                                           {10000, 1, 1},
                                           {-1, 1, 1},
                                           {2024, 0, 1},
                                           {2024, 13, 1},
                                           {2024, 257, 1},
                                           {2024, 1, 0},
                                           {2024, 1, 257}})
        EXPECT_FALSE(shr_date_is_valid(year, static_cast<uint32_t>(month), static_cast<uint32_t>(day)));
}

// The dates are a year apart and have no influence. Fractions are dropped too: the times differ by
// 2 microseconds but count as one second.
TEST(Times, CountWholeSeconds) {
    const ShrDateTime late = shr_datetime_set(2024, 1, 1, 10, 0, 0, 1),
                      early = shr_datetime_set(2025, 1, 1, 9, 59, 59, 999'999);
    EXPECT_EQ(shr_time_seconds_between(late, early), 1);
    EXPECT_EQ(shr_time_seconds_between(early, late), -1);
    // Compares the microseconds alone, 1 with 999'999, so the later time comes out smaller.
    EXPECT_EQ(shr_time_compare_fraction(late, early), -1);
    EXPECT_EQ(shr_time_compare_fraction(early, late), 1);
    EXPECT_EQ(shr_time_compare_fraction(early, early), 0);
    EXPECT_TRUE(shr_time_is_valid(23, 59, 59, 999'999));
    EXPECT_FALSE(shr_time_is_valid(24, 0, 0, 0));
    EXPECT_FALSE(shr_time_is_valid(0, 60, 0, 0));
    EXPECT_FALSE(shr_time_is_valid(0, 0, 60, 0));
    EXPECT_FALSE(shr_time_is_valid(0, 0, 0, 1'000'000));
}

TEST(Dates, TakeAnyBytes) {
    std::mt19937_64 random(12);
    const auto any = [&random] {
        const uint64_t bytes[] = {random(), random()};
        ShrDateTime value;
        std::memcpy(&value, bytes, sizeof(value));
        return value;
    };
    for (int i = 0; i < 100'000; ++i) {
        const ShrDateTime a = any(), b = any();
        ASSERT_EQ(shr_date_days_between(a, b), -shr_date_days_between(b, a));
        ASSERT_EQ(shr_time_seconds_between(a, b), -shr_time_seconds_between(b, a));
        ASSERT_LT(shr_date_day_of_week(a), 7u);
        ShrDateTime moved;
        // Moves of up to 7,999,999 days exceed the whole range of about 3.65 million, so many are
        // refused. One that succeeds must give a valid date, whatever it started from.
        if (shr_date_relative(&moved, a, static_cast<int32_t>(random() % 8'000'000))) {
            ASSERT_TRUE(shr_date_is_valid(moved.year(), moved.month(), moved.day));
        }
    }
    ShrDateTime before = date(1900, 1, 1);
    // Day 0 counts as the day before the first.
    before.day = 0;
    EXPECT_EQ(shr_date_days_between(date(1900, 1, 1), before), 1);
}

TEST(Dates, HaveTheBytesThatModulesRead) {
    // Numbers are stored lowest byte first: 999'999 is 0x0F423F. The year counts from 1900 and the
    // month from 0, so February 2024 is 124 and 1. A time without a date has zeros there, not year
    // -1900.
    const uint8_t moment[] = {0x3F, 0x42, 0x0F, 0, 124, 0, 1, 29, 23, 59, 58, 0},
                  time[] = {1, 0, 0, 0, 0, 0, 0, 0, 7, 8, 9, 0};
    const ShrDateTime values[] = {shr_datetime_set(2024, 2, 29, 23, 59, 58, 999'999),
                                  shr_datetime_set(0, 0, 0, 7, 8, 9, 1)};
    EXPECT_EQ(std::memcmp(&values[0], moment, sizeof(moment)), 0);
    EXPECT_EQ(std::memcmp(&values[1], time, sizeof(time)), 0);
}

TEST(Dates, NowIsNow) {
    // Taken before the other clock is read, so the difference can't be negative.
    const ShrDateTime now = shr_datetime_now();
    EXPECT_TRUE(shr_date_is_valid(now.year(), now.month(), now.day));
    EXPECT_TRUE(shr_time_is_valid(now.hour, now.minute, now.second, now.microsecond));
    // That of time() may be a moment behind.
    const time_t clock = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
    const tm* local = localtime(&clock);
    const ShrDateTime expected = shr_datetime_set(local->tm_year + 1900, local->tm_mon + 1, local->tm_mday,
                                                  local->tm_hour, local->tm_min, local->tm_sec, 0);
    // Adding days and seconds works across midnight: from 23:59:59 to 0:00:00 is 86400 - 86399 =
    // 1.
    const int64_t passed =
        int64_t{86400} * shr_date_days_between(expected, now) + shr_time_seconds_between(expected, now);
    EXPECT_GE(passed, 0);
    EXPECT_LE(passed, 60);
}

// A program that runs for weeks goes with its computer into another one.
TEST(Dates, FollowTheTimeZone) {
    const TimeZone start("UTC0");
    EXPECT_EQ(shr_datetime_local(0).hour, 0);
    // In this notation the sign is reversed: JST-9 is nine hours ahead of UTC, which makes
    // midnight 9 o'clock.
    setenv("TZ", "JST-9", true); // Nobody tells the process when the computer's zone changes.
    EXPECT_TRUE(eventually([] { return shr_datetime_local(0).hour == 9; }));
}
