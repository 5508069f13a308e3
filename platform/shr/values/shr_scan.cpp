/*
 * Turns text into numbers, dates and times, and wide Japanese characters into ASCII. A Scanner
 * moves along the text and takes only what it recognises, and the readers that accept or refuse a
 * whole text then ask ends() whether anything is left over. The three public date readers go
 * through parse with different Readings, so strict and lenient texts share one path: take_date and
 * take_time collect the fields first and judge them afterwards. The two number conversions skip
 * the test for leftovers and use what take_numeral found.
 */
#include "shr/values/shr_scan.h"

#include "shr/text/shr_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

using Text = std::u16string_view;

// What is left of a text. Taking something that isn't there leaves it as it is.
class Scanner {
public:
    explicit Scanner(Text text) : rest_(text) {}

    // One of the units, which is given; else 0.
    char16_t take(Text units) {
        // The 0 for nothing taken lets callers use the result as a condition.
        if (rest_.empty() || units.find(rest_.front()) == Text::npos)
            return 0;
        return cut(1).front();
    }
    void take_blanks() {
        take_while([](char16_t unit) { return unit == u' ' || (unit >= u'\t' && unit <= u'\r'); });
    }
    Text take_digits() {
        return take_while([](char16_t unit) { return unit >= u'0' && unit <= u'9'; });
    }
    Text take_letters() {
        return take_while([](char16_t unit) { return (unit | 32) >= u'a' && (unit | 32) <= u'z'; });
    }
    // Blanks are skipped even when the answer is no, so the next take starts behind them.
    bool ends() {
        take_blanks();
        return rest_.empty();
    }

private:
    Text cut(size_t length) {
        const Text head = rest_.substr(0, length);
        rest_.remove_prefix(length);
        return head;
    }
    Text take_while(bool (*test)(char16_t)) {
        return cut(static_cast<size_t>(std::ranges::find_if_not(rest_, test) - rest_.begin()));
    }

    Text rest_;
};

// The digits' value, or the limit when that is less.
uint64_t value_of(Text digits, uint64_t limit) {
    // The value stops at the limit and stays there, however many digits follow. The test against a
    // tenth of the limit comes before the multiplication, so that can't wrap as long as the limit
    // lies at least 9 below the top of 64 bits, as those passed here do.
    uint64_t value = 0;
    for (const char16_t digit : digits)
        value = value > limit / 10 ? limit : std::min<uint64_t>(value * 10 + (digit - u'0'), limit);
    return value;
}

// --- Numbers -----------------------------------------------------------------------------------------------

struct Numeral {
    bool negative = false;
    Text whole;
    Text fraction;
    int64_t exponent = 0;

    bool has_digits() const { return !whole.empty() || !fraction.empty(); }
};

Numeral take_numeral(Scanner& in) {
    Numeral numeral;
    in.take_blanks();
    numeral.negative = in.take(u"+-") == u'-';
    numeral.whole = in.take_digits();
    if (in.take(u"."))
        numeral.fraction = in.take_digits();

    // The exponent is tried on a copy, which replaces the scanner only if digits follow. Of "5e"
    // or "5e+" the letter therefore stays untaken, and ends() reports it.
    Scanner ahead = in;
    if (!ahead.take(u"eE"))
        return numeral;
    const int64_t sign = ahead.take(u"+-") == u'-' ? -1 : 1;
    if (const Text digits = ahead.take_digits(); !digits.empty()) {
        // The cap keeps later sums with the exponent far inside 64 bits.
        numeral.exponent = sign * static_cast<int64_t>(value_of(digits, UINT32_MAX));
        in = ahead;
    }
    return numeral;
}

// --- Dates and times ---------------------------------------------------------------------------------------

// A number or a month's name.
struct Field {
    // A month's name has a value from 1 to 12 but no digits. With both at 0 nothing was found, and
    // date_of refuses such a field.
    uint32_t value = 0;
    size_t digits = 0;

    bool is_name() const { return value && !digits; }
    bool is_short() const { return digits == 1 || digits == 2; }
    bool is_year() const { return digits == 4; }
};

Field take_number(Scanner& in) {
    in.take_blanks();
    const Text digits = in.take_digits();
    // Leading zeros count as digits, so "0024" passes for a year of four digits while "024" is
    // neither a year nor short.
    return {static_cast<uint32_t>(value_of(digits, UINT32_MAX)), digits.size()};
}

// Three letters or more of its name stand for a month.
Field take_number_or_month(Scanner& in) {
    if (const Field number = take_number(in); number.digits)
        return number;
    const Text name = in.take_letters();
    for (uint32_t month = 0; month < std::size(SHR_MONTH_NAMES) && name.size() >= 3; ++month) {
        // The name is compared with as much of the month as it is long: "Sept" fits September. For
        // a longer one, such as "Mayo", substr gives the whole month, which differs.
        if (shr_names_equal(name, SHR_MONTH_NAMES[month].substr(0, name.size())))
            return {month + 1, 0};
    }
    return {};
}

std::optional<ShrDateTime> date_of(Field year, Field month, Field day) {
    // A year of one or three digits is refused here, as is a missing field. Two digits go through
    // shr_full_year, so 49 becomes 2049 and 50 becomes 1950.
    if (!(year.is_year() || year.digits == 2) || !(month.is_short() || month.is_name()) || !day.is_short())
        return {};
    const auto value = static_cast<int32_t>(year.value);
    const int32_t full_year = year.is_year() ? value : shr_full_year(value);
    if (!shr_date_is_valid(full_year, month.value, day.value))
        return {};
    return shr_datetime_set(full_year, month.value, day.value, 0, 0, 0, 0);
}

std::optional<ShrDateTime> typed_date(const Field (&numbers)[3], char16_t separator, ShrDateStart shown) {
    const auto& [first, second, third] = numbers;
    if (first.is_year())
        return date_of(first, second, third);
    // The year shown first is only a default. Then 31.1.2024 is read from the day and 1/31/2024
    // from the month. With DashedYear, 31.1.24 also begins with the day, 24-1-31 with the year,
    // and 02/03/24 gives nothing.
    const bool begins_with_year = shown == ShrDateStart::Year || shown == ShrDateStart::DashedYear;
    if (begins_with_year && third.is_year())
        shown = separator == u'.' ? ShrDateStart::Day : ShrDateStart::Month;
    else if (shown == ShrDateStart::DashedYear && separator == u'.')
        shown = ShrDateStart::Day;
    else if (shown == ShrDateStart::DashedYear && separator != u'-')
        return {};
    switch (shown) {
    case ShrDateStart::Year:
    case ShrDateStart::DashedYear: return date_of(first, second, third);
    case ShrDateStart::Month: return date_of(third, first, second);
    case ShrDateStart::Day: return date_of(third, second, first);
    }
    return {};
}

// Strict, lenient, or lenient and typed by people, who see dates that begin so.
struct Reading {
    bool lenient = false;
    std::optional<ShrDateStart> shown = {};
};

std::optional<ShrDateTime> take_date(Scanner& in, Reading reading) {
    const bool lenient = reading.lenient;
    const Field first = take_number_or_month(in);
    // A missing separator is 0 and no error yet, because "January 31, 2024" and "2024 Jan 31" have
    // blanks there, which the next field skips.
    const char16_t separator = in.take(u"-/.年");
    const Field second = take_number_or_month(in);
    const char16_t next_separator = in.take(u"-/.,月");
    const Field third = take_number(in);

    if (separator == u'年')
        return lenient && next_separator == u'月' && in.take(u"日") ? date_of(first, second, third)
                                                                    : std::nullopt;
    if (first.is_name())
        return lenient ? date_of(third, first, second) : std::nullopt;
    if (second.is_name() && !lenient)
        return {};
    if (second.is_name())
        return first.is_year() ? date_of(first, second, third) : date_of(third, second, first);
    // Dates of numbers alone need the same separator twice, so 2024-01/31 is refused. Those with a
    // month's name have returned before this and may mix them.
    if (!separator || separator != next_separator)
        return {};
    if (!lenient && !first.is_year() && !third.is_year())
        return {};
    return typed_date({first, second, third}, separator, reading.shown.value_or(ShrDateStart::Year));
}

uint32_t microseconds_of(Text fraction) {
    // Missing places count as zeros and those beyond the sixth are cut off, not rounded: "25"
    // gives 250000 and "1234569" gives 123456.
    uint32_t microseconds = 0;
    for (size_t place = 0; place < 6; ++place)
        microseconds = microseconds * 10 + (place < fraction.size() ? fraction[place] - u'0' : 0);
    return microseconds;
}

std::optional<ShrDateTime> take_time(Scanner& in, bool lenient) {
    // The parts that may be left out start as if one digit 0 had been typed, so they pass the
    // tests at the end. A part that is begun but lacks digits, as in "13:" or "13:05:09.",
    // overwrites that and fails.
    Field hour = take_number(in), minute = {0, 1}, second = {0, 1};
    Text fraction = u"0";
    bool marked = true; // as a time: a number alone is none
    if (in.take(u":")) {
        minute = take_number(in);
        if (in.take(u":")) {
            second = take_number(in);
            if (in.take(u".:"))
                fraction = in.take_digits();
        }
    } else if (lenient && in.take(u"時")) {
        // The units have to come in this order, and the text may end before either: "13時" and
        // "13時5分" are times, but "13時9秒" isn't, since the 9 must be followed by 分.
        for (const auto& [field, unit] : {std::pair{&minute, u"分"}, {&second, u"秒"}}) {
            if (in.ends())
                break;
            *field = take_number(in);
            if (!in.take(unit))
                return {};
        }
    } else {
        marked = false;
    }

    in.take_blanks();
    if (const Text half = in.take_letters(); !half.empty()) {
        const bool afternoon = shr_names_equal(half, u"pm");
        if (hour.value > 12 || !(afternoon || shr_names_equal(half, u"am")))
            return {};
        // 12 AM becomes 0, 12 PM stays 12 and 1 PM becomes 13.
        hour.value = hour.value % 12 + (afternoon ? 12 : 0);
        // Only the lenient reading takes "1 PM", where the half of the day alone marks a time.
        marked |= lenient;
    }
    if (!marked || !hour.is_short() || !minute.is_short() || !second.is_short() || fraction.empty() ||
        !shr_time_is_valid(hour.value, minute.value, second.value, 0))
        return {};
    return shr_datetime_set(0, 0, 0, hour.value, minute.value, second.value, microseconds_of(fraction));
}

std::optional<ShrDateTime> parse(Text text, ShrMomentKind kind, Reading reading) {
    const bool lenient = reading.lenient;
    if (kind == SHR_TIME) {
        // This scanner is used up by the attempt. The lenient reading starts again below with a
        // fresh one, to take the time out of a date-time.
        Scanner in(text);
        if (const auto time = take_time(in, lenient); time && in.ends())
            return time;
        if (!lenient)
            return {};
    }

    Scanner in(text);
    const auto date = take_date(in, reading);
    if (!date)
        return {};
    if (in.ends())
        return kind == SHR_TIME ? std::nullopt : date;
    if (kind == SHR_DATE && !lenient)
        return {};

    // The blanks before it were skipped by ends(). What follows must be a sound time even if only
    // the date is wanted: "2024-01-31 25:00" gives nothing.
    in.take(u"T");
    auto moment = take_time(in, lenient);
    if (!moment || !in.ends())
        return {};
    if (kind == SHR_DATETIME) {
        moment->year_from_1900 = date->year_from_1900;
        moment->month_from_0 = date->month_from_0;
        moment->day = date->day;
    }
    return kind == SHR_DATE ? date : moment;
}

} // namespace

char16_t shr_plain_figure(char16_t unit) {
    // The wide forms stand in the same order as ASCII, so one distance converts them all: '５' is
    // as far from '！' as '5' is from '!'. Each unit gives one unit, and positions in the text stay
    // the same.
    constexpr char16_t FIRST_WIDE = u'！', LAST_WIDE = u'～';
    if (unit >= FIRST_WIDE && unit <= LAST_WIDE)
        return static_cast<char16_t>(unit - FIRST_WIDE + u'!');
    switch (unit) {
    case u'\u3000': return u' ';
    case u'\u2212': // the minus sign
    case u'ー': return u'-';
    case u'・': return u'/';
    case u'、': return u',';
    case u'。': return u'.';
    default: return unit;
    }
}

std::u16string shr_plain_figures(Text text) {
    std::u16string plain(text);
    std::ranges::transform(plain, plain.begin(), shr_plain_figure);
    return plain;
}

std::optional<int32_t> shr_small_whole(Text text) {
    // Nine digits reach 999,999,999, which fits 32 bits; ten might not.
    constexpr size_t MOST_DIGITS = 9;
    if (text.empty() || text.size() > MOST_DIGITS)
        return std::nullopt;
    int32_t number = 0;
    for (const char16_t unit : text) {
        if (unit < u'0' || unit > u'9')
            return std::nullopt;
        number = number * 10 + (unit - u'0');
    }
    return number;
}

bool shr_is_number_text(Text text) {
    Scanner in(text);
    // The quick test comes first. It is the presence of a number that counts, so "0" passes too.
    return shr_small_whole(text) || (take_numeral(in).has_digits() && in.ends());
}

double shr_text_to_double(Text text) {
    Scanner in(text);
    const Numeral numeral = take_numeral(in);
    // The point is left out and made up for in the exponent: "12.50" becomes "1250e-2".
    std::string digits(numeral.whole.begin(), numeral.whole.end());
    digits.append(numeral.fraction.begin(), numeral.fraction.end());
    // Without leading zeros the count of digits tells the size. If there are only zeros nothing is
    // left, from_chars finds no number, and the value stays 0.
    digits.erase(0, digits.find_first_not_of('0'));
    const int64_t exponent = numeral.exponent - std::ssize(numeral.fraction);
    const bool is_large = std::ssize(digits) + exponent > 0;
    digits += 'e' + std::to_string(exponent);

    double value = 0;
    // Out of range, from_chars leaves the value alone, and is_large decides: "1e400" has 1 + 400 >
    // 0 and becomes infinite, "1e-400" becomes 0.
    if (std::from_chars(digits.data(), digits.data() + digits.size(), value).ec ==
        std::errc::result_out_of_range)
        value = is_large ? HUGE_VAL : 0;
    // "-0" gives a negative zero, but a lone "-" gives plain 0.
    return numeral.negative && numeral.has_digits() ? -value : value;
}

int64_t shr_text_to_longlong(Text text) {
    Scanner in(text);
    const Numeral numeral = take_numeral(in);
    // The negative range reaches one further. Subtracting from 0 without a sign then gives the
    // least value too, which couldn't be negated as a signed number.
    const uint64_t magnitude = value_of(numeral.whole, uint64_t{INT64_MAX} + numeral.negative);
    return static_cast<int64_t>(numeral.negative ? 0 - magnitude : magnitude);
}

std::optional<ShrDateTime> shr_datetime_parse(Text text, ShrMomentKind kind) {
    return parse(text, kind, {});
}

std::optional<ShrDateTime> shr_datetime_parse_ex(Text text, ShrMomentKind kind) {
    return parse(text, kind, {.lenient = true});
}

std::optional<ShrDateTime> shr_datetime_parse_typed(Text text, ShrMomentKind kind, ShrDateStart shown) {
    return parse(text, kind, {.lenient = true, .shown = shown});
}

bool shr_has_sound_groups(std::u16string_view number, char16_t mark) {
    constexpr std::u16string_view DIGITS = u"0123456789";
    constexpr size_t GROUP = 3;
    size_t at = number.find(mark);
    if (at == number.npos)
        return true;
    // Skips a sign. A mark before the first digit, or no digit at all, fails the first test, which
    // also keeps the index below in range.
    const size_t start = number.find_first_of(DIGITS);
    if (start >= at || number[start] == u'0' || at - start > GROUP)
        return false;
    // Each turn needs exactly three digits behind a mark: "1,234,567" passes, "1,23" and "1,2345"
    // don't.
    while (at < number.size() && number[at] == mark) {
        const size_t end = std::min(number.find_first_not_of(DIGITS, at + 1), number.size());
        if (end != at + 1 + GROUP)
            return false;
        at = end;
    }
    // No mark may follow the last group, as one does in "1,234.5,678".
    return number.find(mark, at) == number.npos;
}
