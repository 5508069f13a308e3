// The fields of a date picker's format, and what changing one does to a date and time.
#pragma once

#include "ws/controls/dates/ws_days.h"

#include <vector>

struct WsDateField {
    enum class Kind { Literal, Weekday, Year, Month, Day, Hour, HourOfTwelve, Minute, Second, HalfOfDay };

    Kind kind = Kind::Literal;
    int32_t letters = 0; // with which the format names it
    std::u16string literal = {};

    bool editable() const { return kind != Kind::Literal && kind != Kind::Weekday; }
    std::u16string show(const WsSystemTime& time) const;

    // The numbers that the field can have at that time, and how many digits the user types for one.
    std::pair<int32_t, int32_t> range(const WsSystemTime& time) const;
    int32_t digits() const { return kind == Kind::Year && letters > 2 ? 4 : 2; }
    int32_t most_typed() const; // in any month, and with the hours of a whole day

    // The number that typed digits mean, and its field: "24" is the year 2024, and "13" no hour of twelve.
    std::optional<std::pair<WsDateField, int32_t>> read(const std::string& typed) const;

    // The number must be in the range. A day that the new month lacks becomes its last.
    int32_t number(const WsSystemTime& time) const;
    WsSystemTime with_number(WsSystemTime time, int32_t number) const;
};

std::vector<WsDateField> ws_date_fields(std::u16string_view format);
