/*
 * Splits a date format into fields and carries numbers between a field and a date and time.
 * ws_date_fields() makes the list; number() takes a field's value out of a time, and with_number()
 * returns a time with that value changed. read() turns typed digits into a number together with
 * the field to write it with, which can differ from the one typed into. Fields hold no time
 * themselves, so the caller passes one in.
 */
#include "ws/controls/dates/ws_date_fields.h"

#include "shr/values/shr_scan.h"

namespace {

using Kind = WsDateField::Kind;

constexpr int32_t NOON = 12;
constexpr int32_t CENTURY = 100;
constexpr int32_t SHORT_NAME = 3; // So many letters ask for a name, and more for the whole one.

Kind kind_of(char16_t letter, int32_t letters) {
    switch (letter) {
    case u'y': return Kind::Year;
    case u'M': return Kind::Month;
    // "d" and "dd" are the number of the day, "ddd" and longer its name, which can't be edited.
    case u'd': return letters >= SHORT_NAME ? Kind::Weekday : Kind::Day;
    case u'H': return Kind::Hour;
    case u'h': return Kind::HourOfTwelve;
    case u'm': return Kind::Minute;
    case u's': return Kind::Second;
    case u't': return Kind::HalfOfDay;
    }
    return Kind::Literal;
}

} // namespace

std::vector<WsDateField> ws_date_fields(std::u16string_view format) {
    std::vector<WsDateField> fields;
    bool quoted = false;
    while (!format.empty()) {
        const char16_t letter = format.front();
        // If the run goes on to the end, find_first_not_of() gives npos, which min() turns into
        // the length.
        const auto run = static_cast<int32_t>(std::min(format.find_first_not_of(letter), format.size()));
        if (const Kind kind = kind_of(letter, run); kind != Kind::Literal && !quoted) {
            fields.push_back({kind, run});
            format.remove_prefix(run);
            continue;
        }
        // Two quotes give one quote character and leave the quoting as it is: "h 'o''clock'"
        // becomes an hour and the literal " o'clock".
        const bool doubled_quote = format.starts_with(u"''");
        format.remove_prefix(doubled_quote ? 2 : 1);
        if (letter == u'\'' && !doubled_quote) {
            quoted = !quoted;
            continue;
        }
        // Neighbouring literal characters are gathered in one field, also across quotes.
        if (fields.empty() || fields.back().kind != Kind::Literal)
            fields.emplace_back();
        fields.back().literal += letter;
    }
    return fields;
}

std::u16string WsDateField::show(const WsSystemTime& time) const {
    if (kind == Kind::Literal)
        return literal;
    // A single letter shows just "A" or "P".
    if (kind == Kind::HalfOfDay)
        return std::u16string(time.hour < NOON ? u"AM" : u"PM").substr(0, letters);
    if (kind == Kind::Weekday || (kind == Kind::Month && letters >= SHORT_NAME))
        return ws_show_time(
            std::u16string(std::min(letters, SHORT_NAME + 1), kind == Kind::Month ? u'm' : u'd'), time);
    const std::string shown = std::to_string(number(time));
    return (letters > 1 && shown.size() < 2 ? u"0" : u"") + std::u16string(shown.begin(), shown.end());
}

std::pair<int32_t, int32_t> WsDateField::range(const WsSystemTime& time) const {
    switch (kind) {
    case Kind::Year:
        return letters > 2
                   ? std::pair<int32_t, int32_t>{ws_on_day(WS_FIRST_DAY).year, ws_on_day(WS_LAST_DAY).year}
                   : std::pair{0, CENTURY - 1};
    case Kind::Month:
    case Kind::HourOfTwelve: return {1, 12};
    // The upper bound depends on the time's month and year, such as 29 for February 2024.
    case Kind::Day: return {1, ws_day_of_month(ws_month(ws_day(time)) / std::chrono::last)};
    case Kind::Hour: return {0, 23};
    case Kind::HalfOfDay: return {0, 1};
    default: return {0, 59};
    }
}

int32_t WsDateField::most_typed() const {
    switch (kind) {
    // 31 is accepted in any month, and with_number() then shortens it to the month's last day.
    case Kind::Day: return 31;
    case Kind::HourOfTwelve: return 23;
    default: return range({}).second;
    }
}

std::optional<std::pair<WsDateField, int32_t>> WsDateField::read(const std::string& typed) const {
    // A short year comes back with a field of four letters, so that with_number() takes the whole
    // year and doesn't keep the old century.
    constexpr int32_t LONG_YEAR = 4;
    // The text must start with a number, as std::stoi throws otherwise.
    const int32_t number = std::stoi(typed);
    // Where four digits are shown, one alone is no year.
    if (kind == Kind::Year && typed.size() <= 2 && std::ssize(typed) >= digits() / 2)
        return std::pair{WsDateField{kind, LONG_YEAR}, shr_full_year(number)};
    // "15" typed for an hour of twelve is written as an hour of the day, so it also sets the half
    // of the day.
    if (kind == Kind::HourOfTwelve && (number == 0 || number > NOON) && number <= most_typed())
        return std::pair{WsDateField{Kind::Hour}, number};
    const int32_t least = kind == Kind::Day ? 1 : range({}).first;
    return number >= least && number <= most_typed() ? std::optional(std::pair{*this, number}) : std::nullopt;
}

int32_t WsDateField::number(const WsSystemTime& time) const {
    switch (kind) {
    case Kind::Year: return letters > 2 ? time.year : time.year % CENTURY;
    case Kind::Month: return time.month;
    case Kind::Day: return time.day;
    case Kind::Hour: return time.hour;
    // Hour 0 gives 11 % 12 + 1 = 12, and hour 13 gives 24 % 12 + 1 = 1.
    case Kind::HourOfTwelve: return (time.hour + NOON - 1) % NOON + 1;
    case Kind::Minute: return time.minute;
    case Kind::Second: return time.second;
    case Kind::HalfOfDay: return time.hour / NOON;
    default: return 0;
    }
}

WsSystemTime WsDateField::with_number(WsSystemTime time, int32_t number) const {
    switch (kind) {
    // Two digits keep the century: 5 in 1999 gives 1905.
    case Kind::Year: time.year = letters > 2 ? number : time.year / CENTURY * CENTURY + number; break;
    case Kind::Month: time.month = number; break;
    case Kind::Day: time.day = number; break;
    case Kind::Hour: time.hour = number; break;
    // The half of the day is kept, and 12 counts as 0: at 15 hours, 12 gives 12 + 0, which is
    // noon.
    case Kind::HourOfTwelve: time.hour = time.hour / NOON * NOON + number % NOON; break;
    case Kind::Minute: time.minute = number; break;
    case Kind::Second: time.second = number; break;
    case Kind::HalfOfDay: time.hour = number * NOON + time.hour % NOON; break;
    default: break;
    }
    // Going from 31 March to month 4 gives 30 April; the time of day is taken over from time.
    return ws_on_day(ws_day_in(std::chrono::year(time.year) / time.month, time.day), time);
}
