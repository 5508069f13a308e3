/*
 * Writes numbers, dates and texts along the items of a compiled format. A number of any kind first
 * becomes one string of decimal digits and the place of its point. Its sign picks the section,
 * which is then read twice: once to count what the mask asks for, which scales and rounds the
 * digits, and once to write them. Rounding has to come first, since a carry can add a digit before
 * the point or raise the exponent. Dates and texts take their first section, nulls the text of
 * their own. A format needs at least one section, which compiling provides.
 */
#include "shr/values/shr_display.h"

#include "shr/values/shr_scan.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

using Text = std::u16string_view;

void append_number(std::u16string& out, int64_t number, size_t least_digits) {
    char digits[24];
    char* end = std::to_chars(digits, std::end(digits), std::abs(number)).ptr;
    if (number < 0)
        out += u'-';
    out.append(least_digits - std::min<size_t>(least_digits, end - digits), u'0');
    out.append(digits, end);
}

// What a null shows: the plain text of its section.
std::u16string show_null(const std::vector<ShrFormatSection>& sections, size_t index) {
    std::u16string out;
    if (index < sections.size()) {
        // Only keywords are left out. Mask characters have no value to stand for and come out as
        // typed: a null section -0- shows -0-.
        for (const ShrFormatItem& item : sections[index])
            out += item.symbol == u'[' ? u"" : item.text;
    }
    return out;
}

// --- Numbers -----------------------------------------------------------------------------------------------

// A number as decimal digits, so that no kind of number loses any on its way through a mask.
class Digits {
public:
    // An optional minus and digits with an optional point, times 10 to the `exponent`.
    template <class Unit>
    explicit Digits(std::basic_string_view<Unit> text, int exponent = 0) : negative(text.starts_with('-')) {
        text.remove_prefix(negative);
        const size_t point = std::min(text.find('.'), text.size());
        // The value is 0.digits times 10 to the `whole`. Each leading zero lowers `whole` by one,
        // on either side of the point: 12.50 ends as 125 with `whole` 2, and 0.05 as 5 with -1.
        whole = static_cast<int>(point) + exponent;
        for (const Unit unit : text) {
            if (unit == '0' && digits_.empty())
                --whole;
            else if (unit != '.')
                digits_ += static_cast<char>(unit);
        }
        drop_zeros();
    }

    bool is_zero() const { return digits_.empty(); }
    int places() const { return std::max(static_cast<int>(digits_.size()) - whole, 0); }
    void shift(int powers) { whole += is_zero() ? 0 : powers; }

    // The digit that counts 10 to the `power`.
    char16_t at(int power) const {
        // Powers above the first digit give a negative index, which wraps to one beyond any size,
        // so both ends read as 0. In 123.4 power 2 is index 0 and power -1 index 3.
        const auto index = static_cast<size_t>(whole - 1 - power);
        return index < digits_.size() ? digits_[index] : u'0';
    }

    // Negative `places` round before the point: -2 makes 12345 into 12300. The sign plays no part,
    // so halves go away from zero.
    void round(int places) {
        const bool up = at(-places - 1) >= u'5';
        digits_.resize(std::clamp(whole + places, 0, static_cast<int>(digits_.size())));
        if (up) {
            // Nines at the end would become zeros, so they are dropped and the digit before them
            // is raised. If none is left, a new 1 leads: 99.95 to one place is cut to 999, then to
            // nothing, and ends as 1 with `whole` 3, which is 100.
            digits_.erase(digits_.find_last_not_of('9') + 1);
            if (digits_.empty()) {
                digits_ = "0";
                ++whole;
            }
            ++digits_.back();
        }
        drop_zeros();
    }

    bool negative;
    int whole; // digits before the point; below 0: zeros behind it

private:
    // Follows each change of the digits, so that zero has a single form: no digits and `whole` 0.
    // `negative` stays as it was.
    void drop_zeros() {
        digits_.erase(digits_.find_last_not_of('0') + 1);
        if (digits_.empty())
            whole = 0;
    }

    std::string digits_; // without zeros at either end
};

// A double can carry 15 decimal digits faithfully, so 0.1 + 0.2 shows as 0.3. [GENERAL] also
// writes up to this many digits before the point without an exponent.
constexpr int DOUBLE_DIGITS = 15;

// How [GENERAL] shows a kind of number.
struct General {
    int places = 0; // at least
    bool may_use_exponent = false;
};

// The mask is the item as typed, so the letter keeps its case and the zeros give the least digits:
// 5 is E+05 with E+00 and E05 with E-00.
void append_exponent(std::u16string& out, Text mask, int exponent) {
    out += mask[0];
    if (exponent >= 0 && mask[1] == u'+')
        out += u'+';
    append_number(out, exponent, std::ranges::count(mask, u'0'));
}

// The exponent form begins at 1E+15, where `whole` is 16, and below 0.0000001, where it is under
// -6.
void append_general(std::u16string& out, Digits number, General general) {
    const bool with_exponent =
        general.may_use_exponent && (number.whole > DOUBLE_DIGITS || number.whole < -6);
    const int exponent = with_exponent ? number.whole - 1 : 0;
    number.shift(-exponent);
    // Starting no lower than power 0 puts the 0 into 0.5. Going on to `general.places` restores
    // zeros the digits don't hold: 1.50 is kept as 15.
    for (int power = std::max(number.whole, 1) - 1; power >= -std::max(number.places(), general.places);
         --power) {
        if (power == -1)
            out += u'.';
        out += number.at(power);
    }
    if (with_exponent)
        append_exponent(out, u"E+00", exponent);
}

// What a section asks of the digits.
struct Mask {
    int whole = 0, least_whole = 0;
    int places = 0, least_places = 0;
    int percents = 0;
    bool grouped = false, scientific = false, general = false;

    explicit Mask(const ShrFormatSection& section) {
        bool behind_point = false, behind_comma = false;
        for (const ShrFormatItem& item : section) {
            const bool is_digit = item.symbol == u'0' || item.symbol == u'#';
            if (is_digit && behind_point) {
                ++places;
                least_places = item.symbol == u'0' ? places : least_places;
            } else if (is_digit) {
                ++whole;
                // From the first 0 on, each digit before the point is obligatory: #,##0 asks for
                // at least 1 of its 4, 0## for 3.
                least_whole += least_whole || item.symbol == u'0';
                grouped |= behind_comma;
            }
            // Grouping needs a digit somewhere before the comma and one right behind it; an item
            // in between clears this.
            behind_comma = item.symbol == u',' && whole;
            behind_point |= item.symbol == u'.';
            percents += item.symbol == u'%';
            scientific |= item.symbol == u'e';
            general |= item.symbol == u'[';
        }
    }

    // Scales and rounds the number, and gives the exponent.
    int fit(Digits& number) const {
        // Has to precede the rounding, so that 0.126 as 0% gives 13%.
        number.shift(2 * percents);
        if (general || whole + places == 0)
            return 0;
        if (!scientific || number.is_zero()) {
            number.round(places);
            return 0;
        }
        // Keeps as many significant digits as the mask has in all. 9999 with 0.00E+00 is rounded
        // to 3 - 4 = -1 places, giving 10000; the exponent is taken after that, 5 - 1 = 4, so it
        // shows 1.00E+04.
        number.round(whole + places - number.whole);
        const int exponent = number.whole - whole;
        number.shift(-exponent);
        return exponent;
    }
};

std::u16string show_section(const ShrFormatSection& section, Digits number, General general, bool with_sign) {
    const Mask mask(section);
    const int exponent = mask.fit(number);
    const int shown_whole = std::max(number.whole, mask.least_whole);
    const int shown_places = std::max(number.places(), mask.least_places);

    // Tested after rounding, so -0.001 as 0.00 shows no minus.
    std::u16string out = with_sign && number.negative && !number.is_zero() ? u"-" : u"";
    int unwritten = shown_whole;
    // The first digit of the mask also writes those the mask has no room for: with #,##0 it writes
    // 1,234 and a comma of 1234567, and the other three write a digit each. Commas follow from the
    // digits still to come, not from where the mask has its own.
    const auto write_whole_down_to = [&](int power) {
        while (unwritten > power) {
            out += number.at(--unwritten);
            if (mask.grouped && unwritten && unwritten % 3 == 0)
                out += u',';
        }
    };
    int power = mask.whole; // of the last digit of the mask that was passed
    for (const ShrFormatItem& item : section) {
        switch (item.symbol) {
        case u'0':
        case u'#':
            write_whole_down_to(std::max(--power, 0));
            if (power < 0 && -power <= shown_places)
                out += number.at(power);
            break;
        case u'.':
            // A mask such as .00 has no digit before the point, so the whole digits are still
            // unwritten here: 12.5 gives 12.50.
            if (mask.places && !mask.general)
                write_whole_down_to(0);
            out += u'.';
            break;
        case u',':
            if (power == mask.whole || power <= 0) // not among the digits
                out += u',';
            break;
        case u'e': append_exponent(out, item.text, exponent); break;
        case u'[': append_general(out, number, general); break;
        default: out += item.text;
        }
    }
    return out;
}

enum NumberSection : size_t { POSITIVE, NEGATIVE, ZERO, NULL_NUMBER };

std::u16string show_number(const ShrNumberFormat& format, const Digits& number, General general) {
    // Decided before rounding: -0.001 takes the negative section even if that shows 0.00. An empty
    // section counts as missing, so with 0;;- the number -5 takes the first one and a minus.
    const size_t own = number.is_zero() ? ZERO : number.negative ? NEGATIVE : POSITIVE;
    const bool has_own = own < format.sections.size() && !format.sections[own].empty();
    return show_section(format.sections[has_own ? own : POSITIVE], number, general, !has_own);
}

// --- Dates and times ---------------------------------------------------------------------------------------

constexpr Text DAYS[] = {u"Sunday", u"Monday", u"Tuesday", u"Wednesday", u"Thursday", u"Friday", u"Saturday"};

std::u16string show_moment(const ShrFormatSection& section, const ShrDateTime& moment) {
    const bool in_halves = std::ranges::count(section, u'a', &ShrFormatItem::symbol);
    std::u16string out;
    for (size_t i = 0; i < section.size(); ++i) {
        const Text text = section[i].text;
        const size_t width = text.size();
        const auto number = [&](int64_t value) {
            append_number(out, value, std::min<size_t>(width, 2));
        };
        const auto name = [&](Text whole) {
            out += width == 3 ? whole.substr(0, 3) : whole;
        };
        switch (section[i].symbol) {
        case u'y':
            append_number(out, width > 2 ? moment.year() : moment.year() % 100, width > 2 ? 4 : 2);
            break;
        case u'm':
            width > 2 ? name(SHR_MONTH_NAMES[moment.month_from_0 % 12])
                      : number(shr_format_is_minute(section, i) ? moment.minute : moment.month());
            break;
        case u'd': width > 2 ? name(DAYS[shr_date_day_of_week(moment)]) : number(moment.day); break;
        // On the 12-hour clock 0 and 12 both give 12, and 13 gives 1.
        case u'h': number(in_halves ? (moment.hour + 11) % 12 + 1 : moment.hour); break;
        case u's': number(moment.second); break;
        case u'f':
            // The remainder holds this to exactly six digits, which the resizing relies on to
            // touch only the fraction: 4500 is written as 004500, and fff leaves 004.
            append_number(out, moment.microsecond % 1000000, 6);
            out.resize(out.size() - 6 + width, u'0');
            break;
        // Splits the text as typed at its slash: AM/PM has width 5, so 2 letters or what follows
        // from 3.
        case u'a': out += moment.hour < 12 ? text.substr(0, width / 2) : text.substr(width / 2 + 1); break;
        default: out += text;
        }
    }
    return out;
}

} // namespace

std::u16string shr_format_apply_double(const ShrNumberFormat& format, std::optional<double> value) {
    if (!value)
        return show_null(format.sections, NULL_NUMBER);
    if (!std::isfinite(*value))
        return std::isnan(*value) ? u"NaN" : *value < 0 ? u"-Infinity" : u"Infinity";
    char text[32];
    // Masks round these 15 digits and not the binary value: 2.675 is stored as slightly less, yet
    // gives 2.68 with 0.00.
    char* end =
        std::to_chars(text, std::end(text), *value, std::chars_format::scientific, DOUBLE_DIGITS - 1).ptr;
    char* mark = std::find(text, end, 'e');
    int exponent = 0;
    // `from_chars` accepts a minus but no plus, so the plus is stepped over.
    std::from_chars(mark + 1 + (mark[1] == '+'), end, exponent);
    return show_number(format, Digits(std::string_view(text, mark), exponent), {.may_use_exponent = true});
}

std::u16string shr_format_apply_longlong(const ShrNumberFormat& format, std::optional<int64_t> value) {
    if (!value)
        return show_null(format.sections, NULL_NUMBER);
    char text[24];
    return show_number(format,
                       Digits(std::string_view(text, std::to_chars(text, std::end(text), *value).ptr)), {});
}

std::u16string shr_format_apply_decimal(const ShrNumberFormat& format, std::optional<ShrDecimal> value) {
    if (!value)
        return show_null(format.sections, NULL_NUMBER);
    // The digits lose their trailing zeros, so the scale goes along for [GENERAL] to show 1.50 in
    // full.
    return show_number(format, Digits(Text(shr_dec_to_text(*value))),
                       {.places = std::min(value->scale, SHR_DEC_MAX_SCALE)});
}

std::u16string shr_format_apply_date(const ShrDateFormat& format, std::optional<ShrDateTime> value) {
    return value ? show_moment(format.sections[0], *value) : show_null(format.sections, 1);
}

std::u16string shr_format_apply_text(const ShrTextFormat& format, std::optional<std::u16string_view> value) {
    if (!value)
        return show_null(format.sections, 1);
    std::u16string out;
    Text rest = *value;
    for (const ShrFormatItem& item : format.sections[0]) {
        if (item.symbol == u'@') {
            // A high surrogate and the unit behind it are one character, which two @ must not
            // split.
            const bool is_pair = rest.size() > 1 && (rest[0] & 0xFC00) == 0xD800;
            const Text character = rest.substr(0, 1 + is_pair);
            out += character;
            rest.remove_prefix(character.size());
        } else {
            out += item.symbol ? *value : item.text;
        }
    }
    return out;
}

// Plain text is skipped: mm finds h in hh:mm and s in mm:ss, but y and d in yyyy/mm/dd, where it
// is the month.
bool shr_format_is_minute(const ShrFormatSection& section, size_t index) {
    const auto neighbour = [&](int step) {
        // A step back from index 0 wraps to a huge index, which ends the search just as the
        // section's end does.
        size_t i = index + step;
        while (i < section.size() && !section[i].symbol)
            i += step;
        return i < section.size() ? section[i].symbol : u'\0';
    };
    return section[index].text.size() <= 2 && (neighbour(-1) == u'h' || neighbour(1) == u's');
}
