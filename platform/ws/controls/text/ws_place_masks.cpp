// The masks whose entries have a fixed length: those of texts, and those of dates and times.
#include "ws/controls/text/ws_mask.h"

#include "shr/text/shr_names.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_display.h"
#include "shr/values/shr_scan.h"

#include <array>

namespace {

// Marks a position that isn't a place. It can't clash with a symbol of PLACE_SYMBOLS, and a
// u16string holds zeros like other units.
constexpr char16_t LITERAL = 0;
constexpr char16_t DIGIT = u'#';
constexpr std::u16string_view PLACE_SYMBOLS = u"#aAxX!^";

bool is_letter(char16_t unit) {
    // Kana and Chinese characters have no case, so the test for two cases misses them and their
    // ranges are named.
    return shr_lower_unit(unit) != shr_upper_unit(unit) || (unit >= u'ぁ' && unit <= u'\u9FFF') ||
           (unit >= u'ｦ' && unit <= u'ﾟ');
}

// What a place holds when that is typed into it.
std::optional<char16_t> as_placed(char16_t symbol, char16_t typed) {
    // A place holds one UTF-16 unit, so half of a surrogate pair is refused, and so are control
    // characters.
    if (typed < u' ' || ws_is_high_surrogate(typed) || ws_is_low_surrogate(typed))
        return std::nullopt;
    switch (symbol) {
    case DIGIT:
        typed = shr_plain_figure(typed);
        return shr_is_digit(typed) ? std::optional(typed) : std::nullopt;
    case u'a': return is_letter(typed) ? std::optional(typed) : std::nullopt;
    case u'!': return shr_upper_unit(typed);
    case u'^': return shr_lower_unit(typed);
    default: return typed;
    }
}

bool is_same_sign(char16_t literal, char16_t typed) {
    return literal == typed || literal == shr_plain_figure(typed);
}

// Entry, symbols_ and empty_ share their length and positions: a position is either a literal or a
// place, and edits overwrite without moving what follows. DateMask builds on this and adds the
// meaning of its digits.
class PlaceMask : public WsMask {
public:
    void add(char16_t symbol, char16_t when_empty) {
        symbols_ += symbol;
        empty_ += when_empty;
    }

    // Takes both a text with its literals and a bare value. When the text has the mask's shape,
    // its literals are passed by position. Otherwise a unit goes into the next place that takes
    // it, a blank leaves a place empty, and a literal jumps behind its position: under "###-##",
    // "1-2" becomes "1  -2 ". Other units are dropped.
    std::u16string entry_for(std::u16string_view value) const override {
        std::u16string entry = empty_;
        const bool has_literals = has_shape(value);
        size_t place = 0;
        for (const char16_t unit : value) {
            // Under "0###" the bare "012" must fill the places and give "0012", so its 0 isn't
            // spent on the literal.
            if (place < size() && symbols_[place] == LITERAL &&
                (has_literals || (unit == empty_[place] && !fits_next(place, unit)))) {
                place++;
                continue;
            }
            const size_t next = next_place(place);
            // The places are used up, and the rest of the value is left out.
            if (next == size())
                break;
            const std::optional<char16_t> placed = as_placed(symbols_[next], unit);
            // The search starts at the current position if the unit matches the literal there, and
            // else behind the next place, which finds the literal that ends the current run of
            // places.
            const size_t literal = symbols_.find(LITERAL, is_same_sign(empty_[place], unit) ? place : next);
            if (placed || unit == u' ') {
                entry[next] = placed.value_or(empty_[next]);
                place = next + 1;
            } else if (literal != symbols_.npos && is_same_sign(empty_[literal], unit)) {
                place = literal + 1;
            }
        }
        return entry;
    }

    std::optional<WsMaskValue> value(const std::u16string& entry) const override {
        std::u16string text;
        for (size_t place = next_place(0); place < size(); place = next_place(place + 1))
            text += entry[place];
        // Blanks inside stay, so that entry_for can put the later characters back into their
        // places. When there are just blanks, npos + 1 is 0 and the text becomes empty.
        return text.erase(text.find_last_not_of(u' ') + 1);
    }

    // The order of the attempts matters: a separator just passed, then the place itself, then a
    // digit or letter that repeats a passed literal, and last a literal further on, which ends the
    // current run of places.
    bool type(WsMaskEntry& entry, char16_t typed) const override {
        const size_t place = next_place(entry.caret);
        // The caret passes literals by itself, and people type them all the same. So a separator isn't meant
        // for a place behind it that would take any character.
        const auto passes_literal = [&] {
            // Goes back over the literals directly in front of the place, whether the caret stands
            // before or behind them.
            for (size_t before = place; before > 0 && symbols_[before - 1] == LITERAL; before--) {
                if (is_same_sign(empty_[before - 1], typed))
                    return true;
            }
            return false;
        };
        if (!shr_is_digit(shr_plain_figure(typed)) && !is_letter(typed) && passes_literal()) {
            entry.caret = place;
            return true;
        }
        // The caret moves on past the literals, so it stands at the next place or at the end.
        if (const auto placed = place < size() ? as_placed(symbols_[place], typed) : std::nullopt) {
            entry.text[place] = *placed;
            entry.caret = next_place(place + 1);
            return true;
        }
        if (passes_literal()) {
            entry.caret = place;
            return true;
        }
        // With the caret behind the last place nothing is found and the character is refused.
        const size_t literal = symbols_.find(LITERAL, place);
        if (literal == symbols_.npos || !is_same_sign(empty_[literal], typed))
            return false;
        // This must come before the caret moves, since it needs the position where typing stopped.
        cut_short(entry.text, place, literal);
        entry.caret = next_place(literal);
        return true;
    }

    // What was copied from such a field has the digits that stand between the places too.
    std::optional<WsMaskEntry> paste(WsMaskEntry entry, std::u16string_view pasted) const override {
        const bool has_literals = symbols_.find(LITERAL) != symbols_.npos;
        // Text of the mask's shape replaces the whole entry, which is right just from the first
        // place on. In other cases the characters are typed one after another.
        if (!has_literals || entry.caret > next_place(0) || !has_shape(pasted))
            return WsMask::paste(std::move(entry), pasted);
        const std::u16string whole = PlaceMask::entry_for(pasted);
        size_t end = size(); // of what is filled, where typing goes on
        // Trailing positions that look empty, literals among them, are cut off, so the caret lands
        // behind the last character that was filled. If nothing was filled, the paste is refused.
        while (end > 0 && whole[end - 1] == empty_[end - 1])
            end--;
        return end == 0 ? std::nullopt : std::optional(WsMaskEntry{whole, next_place(end)});
    }

    WsMaskEntry clear(const std::u16string& entry, WsTextRange range) const override {
        // Copying from empty_ at the same positions restores the literals within the range and
        // keeps the length.
        return {std::u16string(entry).replace(range.from, range.length(), empty_, range.from, range.length()),
                range.from};
    }

    bool is_literal(const std::u16string&, size_t position) const override {
        return symbols_[position] == LITERAL;
    }
    bool is_complete(const WsMaskEntry& entry) const override { return next_place(entry.caret) == size(); }
    bool takes_letters() const override {
        return std::ranges::any_of(symbols_,
                                   [](char16_t symbol) { return symbol != LITERAL && symbol != DIGIT; });
    }

protected:
    size_t size() const { return symbols_.size(); }
    const std::u16string& empty_entry() const { return empty_; }

    // Whether the text has every literal where the mask has it.
    bool has_shape(std::u16string_view text) const {
        // The size is tested within the loop condition, so text[place] isn't read beyond the end.
        for (size_t place = 0; place < size() && text.size() == size(); place++) {
            if (symbols_[place] == LITERAL && !is_same_sign(empty_[place], text[place]))
                return false;
        }
        return text.size() == size();
    }

    // The literal at `end` has been typed at the place `caret`.
    virtual void cut_short(std::u16string& /*entry*/, size_t /*caret*/, size_t /*end*/) const {}

private:
    size_t next_place(size_t from) const {
        // Gives size() when no place follows, which callers compare with or use as the caret at
        // the end.
        return std::min(symbols_.find_first_not_of(LITERAL, from), size());
    }

    // A digit of a bare value is not taken for a literal that happens to be the same.
    bool fits_next(size_t place, char16_t unit) const {
        return shr_is_digit(unit) && next_place(place) < size() &&
               as_placed(symbols_[next_place(place)], unit);
    }

    // One symbol for each position, in small letters, or LITERAL.
    std::u16string symbols_;
    // The entry with nothing typed: the literals, and a blank or 0 at the places.
    std::u16string empty_;
};

// --- Dates and times ---------------------------------------------------------------------------------------

enum Part { YEAR, MONTH, DAY, HOUR, MINUTE, SECOND, FRACTION, PARTS };
using Parts = std::array<int32_t, PARTS>;

constexpr Parts LEAST = {1, 1, 1, 0, 0, 0, 0};
// The fraction counts microseconds, whatever number of digits the mask shows.
constexpr Parts MOST = {9999, 12, 31, 23, 59, 59, 999999};
constexpr size_t FRACTION_DIGITS = 6;
constexpr int32_t HALF_DAY = 12;       // hours
constexpr int32_t UNNAMED_YEAR = 2000; // It is a leap year, so that a mask without a year takes every day.

Parts parts_of(const ShrDateTime& value) {
    return {value.year(), static_cast<int32_t>(value.month()),    value.day, value.hour, value.minute,
            value.second, static_cast<int32_t>(value.microsecond)};
}

std::u16string_view general_format(WsMaskKind kind) {
    return kind == WS_MASK_DATE ? u"yyyy/mm/dd" : kind == WS_MASK_TIME ? u"hh:mm:ss" : u"yyyy/mm/dd hh:mm:ss";
}

// The places are digits grouped into fields, one for each part shown. read and write convert
// between the entry and Parts, and moment decides whether the Parts make a real date or time. An
// entry may well hold none, such as month 00, while it is being edited.
class DateMask : public PlaceMask {
public:
    DateMask(ShrDateFormat format, WsMaskKind kind) : format_(std::move(format)), kind_(kind) {
        // kind_ is set by now, which add_keyword needs for "general".
        add_items(format_.sections.front());
    }

    bool has_fields() const { return !fields_.empty(); }

    // Typing the text through the mask comes first and is trusted if it gives the text itself or
    // what the mask shows at rest. Only then is it read freely as a date. If that fails too, typed
    // text in which nothing was refused is kept, and else the entry is empty.
    std::u16string entry_for(std::u16string_view value) const override {
        WsMaskEntry typed = {empty_entry()};
        const bool fits = type_all(typed, value);
        typed.text = completed_part(typed, {std::u16string(value), {}});
        if (typed.text == value || at_rest(typed.text) == value)
            return typed.text;
        const std::optional<ShrDateTime> moment = written(value);
        if (moment)
            return write(parts_of(*moment));
        return fits || kind_ == WS_MASK_TIME ? typed.text : empty_entry(); // An empty time is midnight.
    }

    std::optional<WsMaskEntry> paste(WsMaskEntry entry, std::u16string_view pasted) const override {
        const bool anew = entry.caret == 0;
        // At the start a readable date replaces the whole entry. Further in, the text is typed at
        // the caret and must be accepted.
        if (const auto moment = anew ? written(pasted) : std::nullopt)
            return WsMaskEntry{write(parts_of(*moment)), size()};
        if (!type_all(entry, pasted))
            return std::nullopt;
        return WsMaskEntry{anew ? completed_part(entry, {std::u16string(pasted), {}}) : entry.text,
                           entry.caret};
    }

    // What has no place in the mask, as a long year in "yy", counts once the whole is read. One digit too
    // many is a slip; more of them would leave another date than the one that was meant.
    std::u16string finished(const WsMaskEntry& typed, const WsTyping& typing) const override {
        constexpr ptrdiff_t SLIPS = 1;
        const std::u16string& keys = typing.keys;
        WsMaskEntry again = {empty_entry()};
        // Typing that began behind the start, or that fits a fresh entry, needs no second reading.
        // Under "yy/mm/dd" the keys "2024/03/05" fill the places with "20/24/03" and are refused
        // at the second "/", so they are read as a whole and give "24/03/05".
        if (typing.replaced.from > 0 || type_all(again, keys) || kind_ == WS_MASK_TIME)
            return completed_part(typed, typing);
        if (const std::optional<ShrDateTime> moment = written(keys))
            return write(parts_of(*moment));
        // type_all stopped at the first refusal and has left its traces in the entry, so the count
        // starts from a new one and goes through to the end.
        again = {empty_entry()};
        const auto refused = std::ranges::count_if(
            keys, [&](char16_t unit) { return !type(again, unit) && shr_is_digit(unit); });
        return refused > SLIPS ? empty_entry() : completed_part(typed, typing);
    }

    std::u16string at_rest(const std::u16string& entry) const override {
        const std::optional<ShrDateTime> value = moment(read(entry));
        // What isn't a real date or time is shown as it was typed.
        return value ? shr_format_apply_date(format_, value) : entry;
    }

    std::optional<WsMaskValue> value(const std::u16string& entry) const override {
        return moment(read(entry));
    }

    // The entry counts the hours to 23, but people type what the mask shows.
    bool type(WsMaskEntry& entry, char16_t typed) const override {
        // The places and separators go first, so an "a", "p" or "m" that is a literal of the mask
        // is passed as one.
        if (PlaceMask::type(entry, typed) || type_separator(entry, typed))
            return true;
        const char16_t letter = shr_lower_ascii(typed);
        if (!has_hours_ || (letter != u'a' && letter != u'p' && letter != u'm'))
            return false;
        Parts parts = read(entry.text);
        // The remainder makes 12 with "a" into 0 and 3 with "p" into 15. An "m" is accepted
        // without effect, so that "pm" can be typed in full.
        if (letter != u'm')
            parts[HOUR] = parts[HOUR] % HALF_DAY + (letter == u'p' ? HALF_DAY : 0);
        entry.text = write(parts);
        return true;
    }

    // Steps one part without carrying into the next, then keeps the result within the bounds. An
    // entry that is no real date is completed from the present instead of being stepped.
    WsMaskEntry spin(const WsMaskEntry& entry, double increment, const WsMaskRange& range) const override {
        const auto whole = static_cast<int32_t>(std::clamp<double>(increment, -INT32_MAX, INT32_MAX));
        const int32_t by = whole ? whole : increment < 0 ? -1 : 1;
        const auto at_caret =
            std::ranges::find_if(fields_, [&](const Field& field) { return entry.caret <= field.place.to; });
        const Field& field = at_caret == fields_.end() ? fields_.back() : *at_caret;
        Parts parts = read(entry.text);
        if (moment(parts)) {
            const int32_t count = MOST[field.part] - LEAST[field.part] + 1;
            // The step is counted from the part's least value in 64 bits and wrapped round: month
            // 12 goes up to 1, and month 1 goes down through -1 to 12.
            const int64_t stepped = parts[field.part] - LEAST[field.part] + int64_t{by} * field.unit;
            parts[field.part] = LEAST[field.part] + static_cast<int32_t>((stepped % count + count) % count);
            // January 31 with the month stepped up goes back to the last day of February. A day
            // stepped up beyond the month's end starts again at 1, and one stepped down from 1
            // wraps to 31 and falls to the last day there is.
            while (!moment(parts) && parts[DAY] > 1)
                parts[DAY] = field.part == DAY && by > 0 ? 1 : parts[DAY] - 1;
        } else {
            parts = completed(entry.text);
        }
        // An empty bound is tested by itself, because its entry would be midnight for times and
        // pass as a real value. A bound that is no real date is passed over, and if the two cross
        // the upper one wins.
        if (const Parts least = read(entry_for(range.least)); !range.least.empty() && moment(least))
            parts = std::max(parts, least);
        if (const Parts most = read(entry_for(range.most)); !range.most.empty() && moment(most))
            parts = std::min(parts, most);
        return {write(parts), entry.caret};
    }

private:
    struct Field {
        Part part;
        WsTextRange place;
        int32_t unit = 1; // what its last digit counts
    };

    void add_field(Part part, size_t digits) {
        // The place is recorded before the digits are added, while size() is still its start.
        fields_.push_back({part, {size(), size() + digits}});
        // With two digits the unit becomes 10000 microseconds.
        for (size_t missing = digits; part == FRACTION && missing < FRACTION_DIGITS; missing++)
            fields_.back().unit *= 10;
        for (size_t digit = 0; digit < digits; digit++)
            add(DIGIT, u'0');
    }

    void add_keyword(std::u16string_view keyword) {
        const WsMaskKind kind = shr_names_equal(keyword, u"general") ? kind_
                                : shr_names_equal(keyword, u"time")  ? WS_MASK_TIME
                                                                     : WS_MASK_DATE;
        // The formats of general_format have no keywords, so this doesn't recurse further. The
        // compiled format is a temporary that lasts until add_items returns.
        add_items(shr_format_compile_date(general_format(kind))->sections.front());
    }

    void add_items(const ShrFormatSection& items) {
        for (size_t index = 0; index < items.size(); index++) {
            const ShrFormatItem& item = items[index];
            const size_t letters = item.text.size();
            switch (item.symbol) {
            // Fields are added in the mask's order, so they are sorted by place, which spin relies
            // on.
            case u'y': add_field(YEAR, letters > 2 ? 4 : 2); break;
            case u'm': add_field(shr_format_is_minute(items, index) ? MINUTE : MONTH, 2); break;
            // Names of days get no place, since they follow from the date. Months have two digits
            // even where the mask shows a name.
            case u'd':
                if (letters <= 2)
                    add_field(DAY, 2);
                break;
            case u'h':
                add_field(HOUR, 2);
                has_hours_ = true;
                break;
            case u's': add_field(SECOND, 2); break;
            case u'f': add_field(FRACTION, std::min(letters, FRACTION_DIGITS)); break;
            case u'[': add_keyword(item.text); break;
            case 0:
                for (const char16_t unit : item.text)
                    add(LITERAL, unit);
                break;
            }
        }
    }

    // Moves the digits typed so far to the end of their field and fills up with zeros in front:
    // "5" in a field of two becomes "05". The length stays the same. A fraction is left alone,
    // because its digits count from the left.
    void cut_short(std::u16string& entry, size_t caret, size_t end) const override {
        for (const Field& field : fields_) {
            if (field.place.from <= caret && field.place.to == end && field.part != FRACTION) {
                entry.erase(caret, end - caret);
                entry.insert(field.place.from, end - caret, u'0');
                const size_t digits = caret - field.place.from;
                // Two digits in a place for four are completed, so "24" becomes "2024" by way of
                // "0024".
                if (field.part == YEAR && digits == 2 && field.place.length() == 4)
                    complete_year(entry, end);
                else if (field.part == YEAR && digits == 1)
                    entry[end - 1] = u'0'; // That is no year.
            }
        }
    }

    static void complete_year(std::u16string& entry, size_t end) {
        const auto short_year = static_cast<int32_t>(shr_text_to_longlong(entry.substr(end - 2, 2)));
        const std::string year = std::to_string(shr_full_year(short_year));
        // Replaces the four digits that end at `end`, so the field must have four places.
        entry.replace(end - year.size(), year.size(), std::u16string(year.begin(), year.end()));
    }

    // False when something was refused that counts: a time may have words around it.
    bool type_all(WsMaskEntry& entry, std::u16string_view text) const {
        // Stops at the first refusal that counts, and the entry keeps what was typed until then.
        return std::ranges::all_of(text, [&](char16_t unit) {
            return type(entry, unit) || (kind_ == WS_MASK_TIME && !shr_is_digit(unit));
        });
    }

    // The part in which the caret stands ends there if it was begun anew: "9:5" is "09:05", but "104" over
    // "10:30" is "10:40". Of a year two digits do anyway.
    std::u16string completed_part(const WsMaskEntry& typed, const WsTyping& typing) const {
        const std::u16string& keys = typing.keys;
        // The run of digits at the end of the keys. If it is as long as what stands in the field,
        // a separator led into the field.
        const size_t last_digits =
            std::ranges::find_if_not(keys.rbegin(), keys.rend(), shr_is_digit) - keys.rbegin();
        std::u16string text = typed.text;
        for (const Field& field : fields_) {
            const auto [from, to] = field.place;
            // The caret must stand within the field. One at either edge has nothing unfinished.
            if (from >= typed.caret || typed.caret >= to)
                continue;
            const bool is_first = &field == &fields_.front();
            // Begun anew means that the replaced range covered the field, that typing led into it
            // from an earlier one, or that it is the first field and nothing follows the caret
            // yet.
            const bool was_cleared = typing.replaced.from <= from && typing.replaced.to >= to;
            const bool is_led_to = typing.replaced.from < from && (last_digits == typed.caret - from ||
                                                                   (field.part == YEAR && to - from == 4));
            if (was_cleared || is_led_to ||
                (is_first && text.substr(typed.caret) == empty_entry().substr(typed.caret)))
                cut_short(text, typed.caret, to);
        }
        return text;
    }

    // "3.4." does for "03/04/", as people write dates and times in many ways. But "29." is no year.
    bool type_separator(WsMaskEntry& entry, char16_t typed) const {
        // Strictly within a year a foreign separator is refused. Before or behind it, it does no
        // harm.
        const bool in_year = std::ranges::any_of(fields_, [&](const Field& field) {
            return field.part == YEAR && field.place.from < entry.caret && entry.caret < field.place.to;
        });
        if (entry.caret == 0 || in_year ||
            std::u16string_view(u"-/.:, ").find(typed) == std::u16string_view::npos)
            return false;
        // The search starts one position back, so that a literal the caret has just passed is
        // found and typing the separator moves nothing. From the middle of a part it finds the
        // literal behind it.
        size_t literal = entry.caret - 1;
        while (literal < size() && !is_literal(entry.text, literal))
            literal++;
        // The mask's own literal is typed in place of the separator, which completes the part
        // through cut_short.
        return literal < size() && PlaceMask::type(entry, empty_entry()[literal]);
    }

    // What people write is read in the mask's own order, and only then in the usual one. A year that the mask
    // can't show makes it nothing.
    std::optional<ShrDateTime> written(std::u16string_view text) const {
        const ShrMomentKind kind = kind_ == WS_MASK_DATE   ? SHR_DATE
                                   : kind_ == WS_MASK_TIME ? SHR_TIME
                                                           : SHR_DATETIME;
        // The first field tells the order of day, month and year. place.to may be the end of the
        // entry, where a string gives a zero unit.
        const auto& [first, place, unit] = fields_.front();
        std::optional<ShrDateTime> moment =
            shr_datetime_parse_typed(text, kind,
                                     first == DAY     ? ShrDateStart::Day
                                     : first == MONTH ? ShrDateStart::Month
                                                      : shr_year_start(empty_entry()[place.to]));
        if (!moment)
            moment = shr_datetime_parse(text, kind);
        const bool has_year = std::ranges::find(fields_, YEAR, &Field::part) != fields_.end();
        // Writing and reading the year back shows whether the mask can hold it: 1875 in "yy"
        // becomes "75", comes back as 1975 and is refused.
        if (moment && has_year && read(write(parts_of(*moment)))[YEAR] != moment->year())
            return std::nullopt;
        return moment;
    }

    // Parts without a field get their least value, and the year UNNAMED_YEAR. Nothing is checked
    // here, so a month may be 0 until moment or completed looks at it.
    Parts read(const std::u16string& entry) const {
        Parts parts = LEAST;
        parts[YEAR] = UNNAMED_YEAR;
        for (const auto& [part, place, unit] : fields_) {
            parts[part] =
                static_cast<int32_t>(shr_text_to_longlong(entry.substr(place.from, place.length()))) * unit;
            if (part == YEAR && place.length() == 2)
                parts[YEAR] = shr_full_year(parts[YEAR]);
        }
        return parts;
    }

    // Digits are written from the last to the first, and what doesn't fit is dropped at the front:
    // 2024 gives "24" in two places.
    std::u16string write(const Parts& parts) const {
        std::u16string entry = empty_entry();
        for (const auto& [part, place, unit] : fields_) {
            int32_t number = parts[part] / unit;
            for (size_t digit = place.to; digit > place.from; number /= 10)
                entry[--digit] = static_cast<char16_t>(u'0' + number % 10);
        }
        return entry;
    }

    // What has been typed of a date or time stays, and the present gives the rest.
    Parts completed(const std::u16string& entry) const {
        // The trip through write and read gives the parts that the mask doesn't show the same
        // values as in other entries, so they compare equal with bounds.
        const Parts now = read(write(parts_of(shr_datetime_now())));
        if (entry == empty_entry())
            return now;
        Parts parts = read(entry);
        for (size_t part = 0; part < PARTS; part++) {
            // A month or day of 0 counts as not typed and is filled in, but an hour of 0 is valid
            // and stays.
            if (parts[part] < LEAST[part] || parts[part] > MOST[part])
                parts[part] = now[part];
        }
        // A day that the completed month doesn't have goes back to its last one, as 31 in April to
        // 30.
        while (!moment(parts) && parts[DAY] > 1)
            parts[DAY]--;
        return parts;
    }

    // Parts beyond the mask's kind are set to 0 in the copy: a date has no time of day, and a time
    // has no date, so its date isn't checked.
    std::optional<ShrDateTime> moment(Parts parts) const {
        if (kind_ == WS_MASK_DATE)
            std::fill(parts.begin() + HOUR, parts.end(), 0);
        if (kind_ == WS_MASK_TIME)
            std::fill(parts.begin(), parts.begin() + HOUR, 0);
        else if (!shr_date_is_valid(parts[YEAR], parts[MONTH], parts[DAY]))
            return std::nullopt;
        if (!shr_time_is_valid(parts[HOUR], parts[MINUTE], parts[SECOND], parts[FRACTION]))
            return std::nullopt;
        return shr_datetime_set(parts[YEAR], parts[MONTH], parts[DAY], parts[HOUR], parts[MINUTE],
                                parts[SECOND], parts[FRACTION]);
    }

    const ShrDateFormat format_;
    const WsMaskKind kind_;
    std::vector<Field> fields_;
    bool has_hours_ = false;
};

} // namespace

std::optional<WsMaskEntry> WsMask::paste(WsMaskEntry entry, std::u16string_view pasted) const {
    bool taken = false;
    // Without a short cut each character is tried, and those refused are dropped. One that is
    // taken is enough, which is more lenient than the pastes of numbers and dates.
    for (const char16_t unit : pasted)
        taken |= type(entry, unit);
    return taken ? std::optional(entry) : std::nullopt;
}

std::unique_ptr<WsMask> ws_text_mask(std::u16string_view mask) {
    auto made = std::make_unique<PlaceMask>();
    for (size_t at = 0; at < mask.size(); at++) {
        if (PLACE_SYMBOLS.find(mask[at]) != PLACE_SYMBOLS.npos)
            made->add(shr_lower_ascii(mask[at]), u' ');
        else if (mask[at] != u'\\' || ++at < mask.size())
            made->add(LITERAL, mask[at]);
        else
            return nullptr;
    }
    return made;
}

std::unique_ptr<WsMask> ws_date_mask(std::u16string_view mask, WsMaskKind kind) {
    const bool general = mask.empty() || shr_names_equal(mask, u"[general]");
    std::optional<ShrDateFormat> format = shr_format_compile_date(general ? general_format(kind) : mask);
    if (!format || format->sections.empty())
        return nullptr;
    auto made = std::make_unique<DateMask>(std::move(*format), kind);
    // A mask with literals or day names alone is refused, because spin and written take the first
    // or last field without asking.
    return made->has_fields() ? std::move(made) : nullptr;
}

std::u16string ws_mask_value_text(const WsMaskValue& value, WsMaskKind kind) {
    if (const auto* text = std::get_if<std::u16string>(&value))
        return *text;
    // The fraction keeps the text from looking like the entry of a mask with another order.
    const auto format =
        shr_format_compile_date(kind == WS_MASK_TIME ? u"hh:mm:ss.ffffff" : u"yyyy-mm-dd hh:mm:ss.ffffff");
    return shr_format_apply_date(*format, std::get<ShrDateTime>(value));
}
