// Display formats: how numbers, dates and texts are shown to people, the same whatever the host's locale.
//
// A format has sections, parted by ';'. In each the mask's own characters stand for parts of the value; all
// others are shown as they are, and so is whatever stands in '...', in "..." or behind a '\'. Case matters
// only where it is shown. Keywords stand in brackets; colours, as [RED] or [255], are passed over.
//
// Numbers: positive;negative;zero;null. Without its own section a negative number has the first, behind a
// minus. Digits are rounded half away from zero; a double has 15 of them.
//   0  #         a digit; one that is shown only when it counts. Digits before the point are never cut off
//   .  ,         the point; among the digits before it: groups of three
//   %  E+00      times 100; an exponent, with E-00 without its plus
//   [GENERAL]    all digits; for very large and small doubles with an exponent
//   [CURRENCY]   as ¥#,##0
//
// Dates and times: value;null.
//   yy yyyy   m mm mmm mmmm   d dd ddd dddd     three or four letters: the English name, short or whole
//   h hh   m mm   s ss   f to ffffff            m is the minute behind h or before s
//   AM/PM  A/P                                  the hours then count to 12
//   [SHORTDATE] or [DATE], [LONGDATE], [TIME]   yyyy/mm/dd, yyyy年m月d日, hh:mm:ss
//   [GENERAL]                                   as [DATE] [TIME]
//
// Texts: value;null.
//   @            the next character
//   [GENERAL]    the whole text
//
// A null without a section shows nothing. A format doesn't compile with too many sections, an open quote or
// bracket, or a keyword that its kind lacks.
#pragma once

#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <optional>
#include <string_view>
#include <vector>

struct ShrFormatItem {
    char16_t symbol;     // a mask character in lower case, '[' for a keyword, 0 for plain text
    std::u16string text; // as it was written, without quotes and brackets
};
using ShrFormatSection = std::vector<ShrFormatItem>;

struct ShrNumberFormat {
    std::vector<ShrFormatSection> sections;
};
struct ShrDateFormat {
    std::vector<ShrFormatSection> sections;
};
struct ShrTextFormat {
    std::vector<ShrFormatSection> sections;
};

[[nodiscard]] std::optional<ShrNumberFormat> shr_format_compile_number(std::u16string_view format);
[[nodiscard]] std::optional<ShrDateFormat> shr_format_compile_date(std::u16string_view format);
[[nodiscard]] std::optional<ShrTextFormat> shr_format_compile_text(std::u16string_view format);

// What shows a date, a time or both where no format is given.
constexpr std::u16string_view shr_own_format(bool has_date, bool has_time) {
    return !has_time ? u"[SHORTDATE]" : has_date ? u"[SHORTDATE] [TIME]" : u"[TIME]";
}

// Whether that item of a date format, whose symbol is 'm', is the minute and not the month.
bool shr_format_is_minute(const ShrFormatSection& section, size_t index);

// No value is a null.
std::u16string shr_format_apply_double(const ShrNumberFormat& format, std::optional<double> value);
std::u16string shr_format_apply_longlong(const ShrNumberFormat& format, std::optional<int64_t> value);
std::u16string shr_format_apply_decimal(const ShrNumberFormat& format, std::optional<ShrDecimal> value);
std::u16string shr_format_apply_date(const ShrDateFormat& format, std::optional<ShrDateTime> value);
std::u16string shr_format_apply_text(const ShrTextFormat& format, std::optional<std::u16string_view> value);
