/*
 * Runs tables of texts through the readers for numbers, dates and times and compares the results
 * with the expected values. Each number goes through four functions, so that they agree on what
 * counts as a number. Dates and times go through a strict and a lenient reader, and typed dates
 * through one that also takes the order in which a date is shown. Moments are turned into text
 * first, so a single comparison covers all their fields as well as failure.
 */
#include "shr/values/shr_scan.h"

#include "shr/text/shr_text.h"
#include "shr/values/shr_decimal.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

// A dash stands for text that could not be read. Fields are printed without padding and the last
// one counts microseconds, so 10:20:30.4 ends in 30.400000, whereas 30.4 here would mean four
// microseconds.
std::string tell(const std::optional<ShrDateTime>& moment) {
    if (!moment)
        return "-";
    char text[64];
    std::snprintf(text, sizeof text, "%d/%u/%u %u:%u:%u.%u", moment->year(), moment->month(), moment->day,
                  moment->hour, moment->minute, moment->second, moment->microsecond);
    return text;
}

} // namespace

// The first function judges the whole text, while the conversions take what they can from its
// beginning: "12e" is no number but gives 12. The integer stops at the point or exponent, so
// "1.e+3" is 1000 as a double and 1 as an integer. Integers out of range end at the nearest limit,
// and doubles become infinite.
TEST(Scan, NumbersAreReadAsFarAsTheyGo) {
    const struct {
        const char16_t* text;
        bool is_number;
        double real;
        int64_t integer;
    } cases[] = {
        {u" -12.9\t", true, -12.9, -12},
        {u"+.5", true, 0.5, 0},
        {u"1.e+3", true, 1000, 1},
        {u"0.000125E3", true, 0.125, 0},
        {u"000", true, 0, 0},
        {u"9223372036854775807", true, 0x1p63, INT64_MAX},
        {u"-9223372036854775808", true, -0x1p63, INT64_MIN},
        {u"99999999999999999999", true, 1e20, INT64_MAX},
        {u"-1e99999999999999999999", true, -HUGE_VAL, -1},
        {u"1000e-999", true, 0, 1000},
        {u"", false, 0, 0},
        {u" . ", false, 0, 0},
        {u"- 1", false, 0, 0},
        {u"e5", false, 0, 0},
        {u"12e", false, 12, 12},
        {u"1,000", false, 1, 1},
        {u"1.2.3", false, 1.2, 1},
        {u"0x10", false, 0, 0},
        {u"nan", false, 0, 0},
        {u"１２", false, 0, 0},
    };
    for (const auto& [text, is_number, real, integer] : cases) {
        SCOPED_TRACE(shr_to_utf8(text));
        EXPECT_EQ(shr_is_number_text(text), is_number);
        // Compared exactly. 9223372036854775807 has no double of its own, and the nearest one is
        // 2^63.
        EXPECT_EQ(shr_text_to_double(text), real);
        EXPECT_EQ(shr_text_to_longlong(text), integer);
        ShrDecimal decimal;
        // A decimal can hold 1e20 but no infinite value, so the text that overflows a double has
        // to fail here although it is a number.
        EXPECT_EQ(shr_dec_from_text(&decimal, text), is_number && std::isfinite(real));
    }
}

TEST(Scan, DatesAndTimesAreReadStrictlyOrLeniently) {
    enum Reading { STRICT, LENIENT };
    const struct {
        ShrMomentKind kind;
        const char16_t* text;
        const char* value;
        // Rows that leave this out must be read by both functions. LENIENT marks those that the
        // strict one has to refuse.
        Reading needed = STRICT;
    } cases[] = {
        {SHR_DATE, u"2024-02-29", "2024/2/29 0:0:0.0"},
        {SHR_DATE, u" 0099/ 1/ 5 ", "99/1/5 0:0:0.0"},
        {SHR_DATE, u"1-2-2024", "2024/1/2 0:0:0.0"},
        {SHR_DATE, u"1.2.2024", "2024/2/1 0:0:0.0"},
        {SHR_DATE, u"1.31.2024", "-"},
        {SHR_DATE, u"49/1/31", "2049/1/31 0:0:0.0", LENIENT},
        {SHR_DATE, u"50/1/31", "1950/1/31 0:0:0.0", LENIENT},
        {SHR_DATE, u"September 3, 2024", "2024/9/3 0:0:0.0", LENIENT},
        {SHR_DATE, u"31-JAN-24", "2024/1/31 0:0:0.0", LENIENT},
        {SHR_DATE, u"2024 may 7", "2024/5/7 0:0:0.0", LENIENT},
        {SHR_DATE, u"2024年1月31日", "2024/1/31 0:0:0.0", LENIENT},
        {SHR_DATE, u"2024-01-31 10:00", "2024/1/31 0:0:0.0", LENIENT},
        {SHR_DATE, u"2023-02-29", "-"},
        {SHR_DATE, u"2024/13/ 1", "-"},
        {SHR_DATE, u"0000/ 1/ 1", "-"},
        {SHR_DATE, u"2024-01/31", "-"},
        {SHR_DATE, u"2024-01-4294967297", "-"},
        {SHR_DATE, u"2024-01-31 25:00", "-"},
        {SHR_DATE, u"ju 3 2024", "-"},
        {SHR_DATE, u"10:00", "-"},
        {SHR_DATE, u"", "-"},
        {SHR_TIME, u"23:59:59.9999999", "1900/1/0 23:59:59.999999"},
        {SHR_TIME, u"1:02:03:25", "1900/1/0 1:2:3.250000"},
        {SHR_TIME, u"12:05 am", "1900/1/0 0:5:0.0"},
        {SHR_TIME, u"12:05PM", "1900/1/0 12:5:0.0"},
        {SHR_TIME, u"1 PM", "1900/1/0 13:0:0.0", LENIENT},
        {SHR_TIME, u"13時5分", "1900/1/0 13:5:0.0", LENIENT},
        {SHR_TIME, u"2024-01-31 10:30", "1900/1/0 10:30:0.0", LENIENT},
        {SHR_TIME, u"24:00", "-"},
        {SHR_TIME, u"13:00 PM", "-"},
        {SHR_TIME, u"10", "-"},
        {SHR_TIME, u"10:", "-"},
        {SHR_TIME, u"10:00:00.", "-"},
        {SHR_TIME, u"2024-01-31", "-"},
        {SHR_DATETIME, u"2024-01-31", "2024/1/31 0:0:0.0"},
        {SHR_DATETIME, u"2024-01-31T10:20:30.4", "2024/1/31 10:20:30.400000"},
        {SHR_DATETIME, u"1/31/2024 1:05 PM", "2024/1/31 13:5:0.0"},
        {SHR_DATETIME, u"2024年1月31日13時5分9秒", "2024/1/31 13:5:9.0", LENIENT},
        {SHR_DATETIME, u"2024-01-31T", "-"},
        {SHR_DATETIME, u"10:00", "-"},
    };
    for (const auto& [kind, text, value, needed] : cases) {
        SCOPED_TRACE(shr_to_utf8(text));
        EXPECT_EQ(tell(shr_datetime_parse(text, kind)), needed == STRICT ? value : "-");
        EXPECT_EQ(tell(shr_datetime_parse_ex(text, kind)), value);
    }
}

// The order shown settles what the text leaves open: 5.1.2027 is the fifth of January where the
// year or the day comes first, but the first of May where the month does. A text with the year in
// front, such as 2027-01-05, is still read where the day is shown first. What does not fit, such
// as 1/31/2027 there, is refused and not swapped.
TEST(Scan, TypedDatesBeginAsTheyAreShown) {
    constexpr ShrDateStart YEAR = ShrDateStart::Year, MONTH = ShrDateStart::Month, DAY = ShrDateStart::Day,
                           DASHES = ShrDateStart::DashedYear;
    const struct {
        ShrDateStart shown;
        std::u16string_view text;
        std::string value;
    } cases[] = {
        {YEAR, u"5.1.2027", "2027/1/5 0:0:0.0"},
        {YEAR, u"5/1/2027", "2027/5/1 0:0:0.0"},
        {YEAR, u"27/01/05", "2027/1/5 0:0:0.0"},
        {DASHES, u"27-01-05", "2027/1/5 0:0:0.0"},
        {DASHES, u"05.01.27", "2027/1/5 0:0:0.0"},
        {DASHES, u"05/01/27", "-"},
        {DASHES, u"5/1/2027", "2027/5/1 0:0:0.0"},
        {MONTH, u"5.1.2027", "2027/5/1 0:0:0.0"},
        {MONTH, u"5/1/27", "2027/5/1 0:0:0.0"},
        {DAY, u"05.01.27", "2027/1/5 0:0:0.0"},
        {DAY, u" 5. 1. 2027", "2027/1/5 0:0:0.0"},
        {DAY, u"2027-01-05", "2027/1/5 0:0:0.0"},
        {DAY, u"1/31/2027", "-"},
        {DAY, u"5 Jan 2027", "2027/1/5 0:0:0.0"},
    };
    for (const auto& [shown, text, value] : cases) {
        // Names the text in a failure message, since all rows share the same check.
        SCOPED_TRACE(shr_to_utf8(text));
        EXPECT_EQ(tell(shr_datetime_parse_typed(text, SHR_DATE, shown)), value);
    }
}
