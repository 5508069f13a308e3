// Numbers, dates and times read from text, in the same way whatever the host's locale. Blanks may stand
// around each of them.
#pragma once

#include "shr/values/shr_datetime.h"

#include <optional>
#include <string>
#include <string_view>

// Digits and signs as Japanese input methods write them, in ASCII: "１２．５", "604ー8001",
// "２０２６・１２・３０". That is for what people type as a number, a date or a time; in other texts these
// are characters of their own.
char16_t shr_plain_figure(char16_t unit);
std::u16string shr_plain_figures(std::u16string_view text);

// --- Numbers -----------------------------------------------------------------------------------------------
// An optional sign, digits with at most one '.' among them, and an optional exponent: "-12", ".5", "1.e+3".
// That is what shr_dec_from_text reads too, so a text that passes the test needs no rewriting.

bool shr_is_number_text(std::u16string_view text);
// Most are short and have nothing but digits; nothing for any other text.
std::optional<int32_t> shr_small_whole(std::u16string_view text);

// As much is read as is a number, and nothing gives 0. A double out of range is infinite or 0; an
// integer ends before a point or an exponent, and stays at the end of its range.
double shr_text_to_double(std::u16string_view text);
int64_t shr_text_to_longlong(std::u16string_view text);

// --- Dates and times ---------------------------------------------------------------------------------------

inline constexpr std::u16string_view SHR_MONTH_NAMES[] = {
    u"January", u"February", u"March",     u"April",   u"May",      u"June",
    u"July",    u"August",   u"September", u"October", u"November", u"December"};

// The year that people mean by its last two digits: 1950 to 2049.
constexpr int32_t shr_full_year(int32_t last_digits) {
    return last_digits + (last_digits < 50 ? 2000 : 1900);
}

// Group marks part the digits before the decimal sign in threes, and none stands behind a leading 0. So a
// mistaken decimal sign isn't taken for one. A number without marks is sound.
[[nodiscard]] bool shr_has_sound_groups(std::u16string_view number, char16_t mark);

enum ShrMomentKind : uint32_t { SHR_DATETIME = 1, SHR_DATE = 2, SHR_TIME = 3 };

// Nothing for other text, or for a day or time that doesn't exist. Blanks may stand before any number.
//   date       2024-01-31 or 1/31/2024, with '-', '/' or '.' between the numbers; 31.1.2024 has the day first
//   time       13:05, 13:05:09 or 13:05:09.25, or the like with AM or PM; six places of the fraction count
//   date-time  a date, alone or followed by a blank or 'T' and a time
[[nodiscard]] std::optional<ShrDateTime> shr_datetime_parse(std::u16string_view text, ShrMomentKind kind);

// The lenient reading: all of the above, and
//   date       24/1/31 (years from 1950 to 2049), January 31, 2024, 31-Jan-2024, 2024 Jan 31, 2024年1月31日
//   time       1 PM, 13時5分9秒
// A date or a time is also taken out of a date-time.
[[nodiscard]] std::optional<ShrDateTime> shr_datetime_parse_ex(std::u16string_view text, ShrMomentKind kind);

// The lenient reading of what people type where dates are shown with this number first, as in 24-1-31,
// 1/31/24 and 31.1.24. A year of four digits may always come first. Where the year is shown first but typed
// last, a date with dots begins with the day, and any other with the month. Short years come first only
// where they are typed as dates are shown: beside dates like 2024-01-31, 02/03/24 could be any of three.
enum class ShrDateStart : uint8_t { Year, DashedYear, Month, Day };
constexpr ShrDateStart shr_year_start(char16_t separator) {
    return separator == u'-' ? ShrDateStart::DashedYear : ShrDateStart::Year;
}
[[nodiscard]] std::optional<ShrDateTime> shr_datetime_parse_typed(std::u16string_view text,
                                                                  ShrMomentKind kind, ShrDateStart shown);

// What IsDate and IsTime say: whether the lenient reading, which is also that of Date and Time, gives a
// value.
[[nodiscard]] inline bool shr_is_moment_text(std::u16string_view text, ShrMomentKind kind) {
    return shr_datetime_parse_ex(text, kind).has_value();
}
