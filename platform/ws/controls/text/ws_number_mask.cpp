/*
 * Turns a number format into rules for typing, and moves numbers between the entry being edited,
 * the plain decimal value and the formatted text at rest. Ordinary typing works on a copy without
 * sign and group marks, which are then put back, with the caret moved along. A comma typed at the
 * end stays open until three digits follow it, and the calls that read the entry's value first
 * settle an open one. Pasted text and the bounds of spinning go through a reader that takes many
 * ways of writing. The mask holds just the format and its limits, so the caller keeps the entry.
 */
#include "ws/controls/text/ws_mask.h"

#include "shr/text/shr_names.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_display.h"
#include "shr/values/shr_scan.h"

namespace {

constexpr size_t MOST_DIGITS = 18; // before the point, where the mask doesn't say
// The limit for exponents and for keywords other than currency.
constexpr size_t MOST_PLACES = 15;
// A percent entry holds the fraction itself: 12.5% is edited as 0.125, which needs two places more
// than the mask shows.
constexpr size_t PERCENT_PLACES = 2;
constexpr size_t GROUP_SIZE = 3;
constexpr char16_t GROUP_MARK = u',';

// The place of the point, or where it would stand.
size_t point_of(const std::u16string& number) {
    // npos is greater than any size, so a number without a point gives its end.
    return std::min(number.find(u'.'), number.size());
}

WsMaskEntry without_marks(WsMaskEntry entry) {
    // The marks before the caret must be counted while they are still there: caret 5 in "1,234"
    // becomes 4 in "1234".
    entry.caret -= std::ranges::count(entry.text.substr(0, entry.caret), GROUP_MARK);
    std::erase(entry.text, GROUP_MARK);
    return entry;
}

// The place of a typed mark that doesn't have its three digits yet, or npos.
size_t open_mark(const std::u16string& entry) {
    const size_t mark = entry.rfind(GROUP_MARK);
    // The distance includes the mark itself. "1,23" gives 3 and is open, "1,234" gives 4 and is
    // closed. A point also rules out an open mark.
    return mark != entry.npos && entry.size() - mark <= GROUP_SIZE && point_of(entry) == entry.size()
               ? mark
               : entry.npos;
}

// Expects a number without marks, with or without a sign. It works leftwards from the point, so an
// insertion doesn't shift the places still to come: "-1234567" becomes "-1234,567" and then
// "-1,234,567".
WsMaskEntry grouped(WsMaskEntry number) {
    const size_t first = number.text.starts_with(u'-');
    for (size_t at = point_of(number.text); at > first + GROUP_SIZE;) {
        at -= GROUP_SIZE;
        number.text.insert(at, 1, GROUP_MARK);
        // A caret right at the new mark stays in front of it.
        number.caret += number.caret > at;
    }
    return number;
}

// It also reads what a format has made of a number: currency signs, groups, percent and brackets.
std::optional<ShrDecimal> read_number(std::u16string_view text) {
    ShrDecimal number;
    if (shr_dec_from_text(&number, std::u16string(text).c_str()))
        return number;
    // A minus or an opening bracket anywhere makes the number negative, and then just digits and
    // points are copied. This drops so much that entry_for checks the result against the text it
    // came from.
    std::u16string plain = text.find_first_of(u"-(") != text.npos ? u"-" : u"";
    std::ranges::copy_if(text, std::back_inserter(plain),
                         [](char16_t unit) { return unit == u'.' || shr_is_digit(unit); });
    // "12.5%" is read as "12.5e-2", which is 0.125.
    if (text.find(u'%') != text.npos)
        plain += u"e-2";
    return shr_dec_from_text(&number, plain.c_str()) ? std::optional(number) : std::nullopt;
}

constexpr std::u16string_view DIGITS = u"0123456789";
constexpr std::u16string_view GROUP_MARKS = u",' \u00A0\u2009\u202F";

// The number without its group marks, or nothing when they stand elsewhere than between groups.
std::optional<std::u16string> without_groups(std::u16string number) {
    const size_t first = std::min(number.find_first_not_of(DIGITS), number.size());
    // The first unit that is no digit decides which mark the number uses. A second kind of mark
    // stays in the text and fails the test below.
    if (first < number.size() && GROUP_MARKS.find(number[first]) != GROUP_MARKS.npos) {
        const char16_t mark = number[first];
        if (!shr_has_sound_groups(number, mark))
            return std::nullopt;
        std::erase(number, mark);
    }
    // A point may account for one unit that is no digit. "1.234.567" has two and "1/2" has one
    // without a point, so both are refused.
    const bool is_plain =
        std::ranges::count_if(number, std::not_fn(shr_is_digit)) == (point_of(number) < number.size());
    return is_plain ? std::optional(number) : std::nullopt;
}

// A number as people write it: "-1,234.5", "1 234.50 EUR", "(12)", "5 %", "7,5". Nothing for what says
// something else, as "1/2" and "1.234.567".
std::optional<ShrDecimal> written_number(std::u16string_view text) {
    ShrDecimal number;
    if (shr_dec_from_text(&number, std::u16string(text).c_str()))
        return number;
    size_t first = text.find_first_of(DIGITS);
    if (first == text.npos)
        return std::nullopt;
    const size_t end = text.find_last_of(DIGITS) + 1;
    // A letter is known here by having two cases, and it is looked for two units before the first
    // digit, in front of a possible point.
    const bool is_abbreviated =
        first > 1 && shr_lower_unit(text[first - 2]) != shr_upper_unit(text[first - 2]);
    // Subtracting the truth value takes a leading point or comma into the number, so "$.5" is read
    // as ".5".
    if (first > 0 && !is_abbreviated) // "Fr.12" is no fraction.
        first -= text[first - 1] == u'.' || text[first - 1] == u',';
    std::u16string digits(text.substr(first, end - first));
    std::optional<std::u16string> plain = without_groups(digits);
    // Grouping is tried first, so a lone comma counts as the point just when it can't be a group
    // mark: "7,5" becomes "7.5".
    if (!plain && std::ranges::count(digits, u',') == 1 && digits.find(u'.') == digits.npos) {
        std::ranges::replace(digits, u',', u'.');
        plain = without_groups(digits);
    }
    if (!plain)
        return std::nullopt;
    // The sign and the percent are looked for outside the digits. A hyphen between digits has
    // already made the text unreadable.
    const std::u16string around = std::u16string(text.substr(0, first)) += text.substr(end);
    if (around.find_first_of(u"-(\u2212") != around.npos)
        plain->insert(0, 1, u'-');
    if (around.find(u'%') != around.npos)
        *plain += u"e-2";
    return shr_dec_from_text(&number, plain->c_str()) ? std::optional(number) : std::nullopt;
}

// The limits are fixed by the constructor. In the entry the text may have group marks and one open
// mark, while type_point and type_digit work on a number without either.
class NumberMask : public WsMask {
public:
    explicit NumberMask(ShrNumberFormat format) : format_(std::move(format)) {
        bool behind_point = false;
        // The first section alone sets the limits, and ws_number_mask makes sure that there is
        // one.
        for (const auto& [symbol, text] : format_.sections.front()) {
            if (symbol == u'0' || symbol == u'#')
                (behind_point ? places_ : digits_) += text.size();
            // The last 0 behind the point sets the least number of places: "0.0#" has two places,
            // of which one is required.
            if (symbol == u'0' && behind_point)
                least_places_ = places_;
            behind_point |= symbol == u'.';
            grouped_ |= symbol == GROUP_MARK;
            if (symbol == u'%') {
                places_ += PERCENT_PLACES;
                is_percent_ = true;
            }
            // A keyword or an exponent doesn't say how many digits there are. The general limits
            // replace what was counted so far, and the rest of the section is passed over.
            if (symbol == u'[' || symbol == u'e') {
                grouped_ = shr_names_equal(text, u"currency");
                digits_ = MOST_DIGITS;
                places_ = grouped_ ? 0 : MOST_PLACES;
                break;
            }
        }
        // Masks such as ".00" still take one digit before the point. type_digit relies on this
        // when it replaces a lone 0.
        digits_ = std::max<size_t>(digits_, 1);
    }

    std::u16string entry_for(std::u16string_view value) const override {
        // The careful reader goes first. What it refuses is accepted from read_number just when
        // formatting the result gives the same text again, so the mask's own display can be read
        // back.
        std::optional<ShrDecimal> number = written(value);
        if (!number) {
            number = read_number(value);
            if (!number || shr_format_apply_decimal(format_, number) != value)
                return {};
        }
        shr_dec_round(&*number,
                      static_cast<uint32_t>(std::clamp<size_t>(number->scale, least_places_, places_)));
        return with_marks({shr_dec_to_text(*number)}).text;
    }

    std::u16string at_rest(const std::u16string& entry) const override {
        // An empty entry gives no number, and the format decides what is shown for that.
        const std::optional<ShrDecimal> number = read_number(settled({entry}).text);
        return shr_format_apply_decimal(format_, number);
    }

    std::optional<WsMaskValue> value(const std::u16string& entry) const override {
        // An empty or unreadable entry counts as zero here, so this mask has a value for every
        // entry.
        return shr_dec_to_text(read_number(settled({entry}).text).value_or(ShrDecimal{}));
    }

    bool type(WsMaskEntry& entry, char16_t typed) const override {
        // First it is decided whether a point or comma means a mark or the point. Marks, and
        // digits behind an open mark, then go to type_behind_mark, since settling the entry would
        // end the group too early. The rest is typed into a copy, so a refusal leaves the entry
        // alone.
        const bool is_at_end = entry.caret == entry.text.size();
        if (typed == u'.' && places_ == 0)
            typed = GROUP_MARK;
        // At the end a comma is a mark if a group still has room. Further in it is the point where
        // the mask has no groups, and is refused where it has them.
        if (typed == GROUP_MARK && places_ > 0 && (is_at_end ? !takes_group(entry) : !grouped_))
            typed = u'.';
        if (typed == GROUP_MARK ||
            (shr_is_digit(typed) && is_at_end && open_mark(entry.text) != entry.text.npos))
            return is_at_end && type_behind_mark(entry, typed);
        WsMaskEntry plain = without_marks(settled(entry));
        const bool negative = plain.text.starts_with(u'-');
        if (negative) {
            plain.text.erase(0, 1);
            // A caret in front of the sign stays at 0, so a digit typed there lands behind the
            // sign.
            plain.caret -= plain.caret > 0;
        }
        const bool is_sign = typed == u'-' || typed == u'+';
        if (!is_sign && !(typed == u'.' ? type_point(plain) : type_digit(plain, typed)))
            return false;
        // A minus turns "5" into "-5" and back, a plus takes the minus away, and other characters
        // keep the sign that was there.
        if (is_sign ? typed == u'-' && !negative : negative) {
            plain.text.insert(0, 1, u'-');
            plain.caret++;
        }
        entry = with_marks(plain);
        return true;
    }

    // A point stays where its going would make the number too long.
    WsMaskEntry clear(const std::u16string& entry, WsTextRange range) const override {
        const WsMaskEntry left = {std::u16string(entry).erase(range.from, range.length()), range.from};
        // Deleting from "1,23" leaves "1,2" with its mark still open, where regrouping would lose
        // the mark.
        if (open_mark(entry) != entry.npos)
            return left;
        WsMaskEntry plain = without_marks(left);
        // With one digit allowed, deleting the point of "1.25" would leave "125". The point is put
        // back and the caret stays in front of it.
        const size_t point = entry.find(u'.');
        if (point >= range.from && point < range.to &&
            plain.text.size() - plain.text.starts_with(u'-') > digits_)
            plain.text.insert(plain.caret, 1, u'.');
        return with_marks(plain);
    }

    bool is_literal(const std::u16string& entry, size_t position) const override {
        // An open mark still counts as something typed, while a closed one comes from the
        // grouping.
        return entry[position] == GROUP_MARK && position != open_mark(entry);
    }

    bool is_complete(const WsMaskEntry& entry) const override {
        const auto [text, caret] = without_marks(entry);
        // With two places "1.25" is complete at caret 4, as 4 > 1 + 2. Without places the digits
        // before the point must be used up.
        return caret == text.size() &&
               (places_ > 0 ? caret > point_of(text) + places_ : caret - text.starts_with(u'-') >= digits_);
    }

    // A whole number is rounded as a value is. Without places a fraction is refused, and so is what is too
    // long.
    std::optional<WsMaskEntry> paste(WsMaskEntry entry, std::u16string_view pasted) const override {
        std::u16string units(pasted);
        // Into an empty entry the text goes as a whole number that has been read and rounded.
        // Otherwise its characters are typed as they are, and a single refusal refuses the paste.
        if (entry.text.empty()) {
            const std::optional<ShrDecimal> number = written(pasted);
            if (!number)
                return std::nullopt;
            ShrDecimal rounded = *number;
            shr_dec_round(&rounded, static_cast<uint32_t>(std::min<size_t>(number->scale, places_)));
            if (places_ == 0 && shr_dec_compare(rounded, *number) != 0)
                return std::nullopt;
            units = shr_dec_to_text(rounded);
        }
        const bool fits = std::ranges::all_of(units, [&](char16_t unit) { return type(entry, unit); });
        return fits ? std::optional(entry) : std::nullopt;
    }

    WsMaskEntry spin(const WsMaskEntry& entry, double increment, const WsMaskRange& range) const override {
        ShrDecimal by = shr_dec_from_double(increment);
        shr_dec_truncate(&by, static_cast<uint32_t>(places_));
        // An increment of 0.05 under a mask with one place is cut to zero and steps by 1 instead,
        // with its sign kept.
        if (shr_dec_is_zero(by))
            by = shr_dec_from_longlong(increment < 0 ? -1 : 1);
        ShrDecimal number = read_number(settled(entry).text).value_or(ShrDecimal{});
        if (!shr_dec_add(&number, ShrDecimal(number), by))
            return entry;
        // A bound that can't be read gives way to the number itself. The upper bound comes last,
        // so it wins if the two cross.
        number = shr_dec_max(number, written(range.least).value_or(number));
        number = shr_dec_min(number, written(range.most).value_or(number));
        // A result with too many digits before the point leaves the entry unchanged.
        if (point_of(shr_dec_to_text(shr_dec_abs(number))) > digits_)
            return entry;
        const std::u16string text = entry_for(shr_dec_to_text(number));
        return {text, text.size()};
    }

private:
    // Elsewhere "5%" may be meant as 5 or as 0.05.
    std::optional<ShrDecimal> written(std::u16string_view text) const {
        return is_percent_ || text.find(u'%') == text.npos ? written_number(text) : std::nullopt;
    }

    // A comma behind nothing or a leading 0 can only be meant as a point.
    bool takes_group(const WsMaskEntry& entry) const {
        std::u16string number = without_marks(entry).text;
        number.erase(0, number.starts_with(u'-'));
        // With four digits allowed, "1" has room for a group as 1 + 3 fits, but "12" hasn't, so
        // its comma is the point.
        return !number.empty() && !number.starts_with(u'0') && point_of(number) + GROUP_SIZE <= digits_;
    }

    // A typed mark that three digits don't follow was meant as a point.
    WsMaskEntry settled(WsMaskEntry entry) const {
        const size_t mark = open_mark(entry.text);
        if (mark == entry.text.npos)
            return entry;
        // "7,5" becomes "7.5", or "7" under a mask without places.
        if (places_ > 0)
            entry.text[mark] = u'.';
        else
            entry.text.resize(mark);
        return {entry.text, std::min(entry.caret, entry.text.size())};
    }

    // What is typed at the end stays as it is until the group is complete.
    bool type_behind_mark(WsMaskEntry& entry, char16_t typed) const {
        const bool is_mark = typed == GROUP_MARK;
        const bool is_open = open_mark(entry.text) != entry.text.npos;
        const WsMaskEntry plain = without_marks(entry);
        const size_t sign = plain.text.starts_with(u'-');
        const size_t digits = plain.text.size() - sign;
        if (point_of(entry.text) < entry.text.size() || (is_mark ? is_open : digits >= digits_))
            return false;
        // A digit comes here just with an open mark, so the sum can't start from npos. In "1,23"
        // the next digit ends the group, as 1 + 3 is the size.
        const bool ends_group = !is_mark && open_mark(entry.text) + GROUP_SIZE == entry.text.size();
        // "0,50" and ",50" can't become groups, so their third digit is refused.
        if (ends_group && (entry.text[sign] == u'0' || entry.text[sign] == GROUP_MARK))
            return false;
        entry.text += typed;
        entry.caret++;
        // The mark is now closed, and the mask's own grouping takes over: without groups "1,234"
        // turns into "1234".
        if (open_mark(entry.text) == entry.text.npos)
            entry = with_marks(without_marks(entry));
        return true;
    }

    // The points and digits that one types go into a number without sign and marks.

    bool type_point(WsMaskEntry& number) const {
        if (places_ == 0)
            return false;
        const size_t point = point_of(number.text);
        // Among the fraction's digits a point is refused. Before them or right at the point it
        // moves the caret behind the point, and a missing point is added at the number's end,
        // wherever the caret is.
        if (number.caret > point + 1)
            return false;
        if (point == number.text.size())
            number.text += u'.';
        number.caret = point + 1;
        return true;
    }

    // Behind the point a digit overwrites when there is no more room.
    bool type_digit(WsMaskEntry& number, char16_t typed) const {
        auto& [text, caret] = number;
        if (typed < u'0' || typed > u'9')
            return false;
        if (caret > point_of(text)) {
            const bool full = text.size() > point_of(text) + places_;
            if (full && caret == text.size())
                return false;
            // The truth value is the count of digits replaced: with two places, a 7 at caret 2
            // turns "1.25" into "1.75", while "1.2" becomes "1.72".
            text.replace(caret++, full, 1, typed);
            return true;
        }
        // A lone 0 gives way to the digit, so a 5 typed at "0.50" makes "5.50".
        if (point_of(text) == 1 && text[0] == u'0') {
            text.erase(0, 1);
            caret = 0;
        }
        if (point_of(text) >= digits_)
            return false;
        text.insert(caret++, 1, typed);
        return true;
    }

    WsMaskEntry with_marks(const WsMaskEntry& number) const { return grouped_ ? grouped(number) : number; }

    const ShrNumberFormat format_;
    size_t digits_ = 0; // before the point
    size_t places_ = 0;
    // Values are rounded to at least this many places in entry_for.
    size_t least_places_ = 0;
    bool grouped_ = false;
    bool is_percent_ = false;
};

} // namespace

std::unique_ptr<WsMask> ws_number_mask(std::u16string_view mask) {
    std::optional<ShrNumberFormat> format = shr_format_compile_number(mask.empty() ? u"[general]" : mask);
    // The check for sections comes before the constructor, which reads the first one.
    return format && !format->sections.empty() ? std::make_unique<NumberMask>(std::move(*format)) : nullptr;
}
