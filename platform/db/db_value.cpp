/*
 * Converts a DbValue from one type to another, with text as the common form between types that
 * have no direct way. db_convert lets values that already fit pass and picks a helper by the
 * wanted type; each helper gives an optional, and replace() stores it only when it is there, so a
 * failed conversion leaves the value as it was. db_convert_exactly builds on that, compares the
 * result with a copy of the original and puts the copy back when something was lost.
 */
#include "db/db_value.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

namespace {

constexpr int MICROSECOND_DIGITS = 6;
// A double holds this power of two exactly, but not the largest int64_t, which is one less. Range
// checks therefore ask for less than this.
constexpr double TWO_TO_THE_63 = 0x1p63;

// --- Values as text ----------------------------------------------------------------------------------------

void append_digits(std::u16string& text, uint32_t number, int width) {
    // Fills the zeros from the right, so 7 with a width of 2 becomes 07. Digits beyond the width
    // are dropped.
    text.append(width, u'0');
    for (auto digit = text.rbegin(); width > 0; --width, number /= 10)
        *digit++ = static_cast<char16_t>(u'0' + number % 10);
}

std::u16string digits_of(auto number, auto... format) {
    // Without a precision to_chars writes the shortest digits that read back as the same number,
    // and 32 units hold the longest of them in the formats used here.
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), number, format...).ptr};
}

struct AsText {
    std::u16string operator()(DbNull) const { return {}; }
    std::u16string operator()(const std::u16string& text) const { return text; }
    std::u16string operator()(const ShrDecimal& number) const { return shr_dec_to_text(number); }

    std::u16string operator()(int64_t number) const { return digits_of(number); }

    // Numbers of the usual sizes are written out, though 1e+05 would be shorter than 100000.
    template <std::floating_point Real>
    std::u16string operator()(Real number) const {
        constexpr double LEAST = 1e-7, MOST = 1e15;
        const double size = std::abs(number);
        // Zero is below LEAST, so it is let in by itself and becomes 0 instead of 0e+00.
        return digits_of(number, !size || (size >= LEAST && size < MOST) ? std::chars_format::fixed
                                                                         : std::chars_format::scientific);
    }

    std::u16string operator()(const DbBlob& blob) const {
        constexpr char16_t DIGITS[] = u"0123456789abcdef";
        std::u16string text;
        for (const uint8_t byte : blob)
            text += {DIGITS[byte >> 4], DIGITS[byte & 0xF]};
        return text;
    }

    // Writes the date, the time or both, depending on which is marked as absent.
    std::u16string operator()(const ShrDateTime& moment) const {
        std::u16string text;
        const auto append = [&](char16_t separator, uint32_t number, int width) {
            // A time without a date gets no blank in front, since the text is still empty.
            if (!text.empty())
                text += separator;
            append_digits(text, number, width);
        };
        if (moment.year_from_1900 != DB_NO_YEAR) {
            append_digits(text, moment.year(), 4);
            append(u'-', moment.month(), 2);
            append(u'-', moment.day, 2);
        }
        if (moment.hour != DB_NO_HOUR) {
            append(u' ', moment.hour, 2);
            append(u':', moment.minute, 2);
            append(u':', moment.second, 2);
            if (moment.microsecond)
                append(u'.', moment.microsecond, MICROSECOND_DIGITS);
        }
        return text;
    }
};

// --- Texts as values ---------------------------------------------------------------------------------------

template <class Number>
std::optional<Number> parse_number(std::u16string_view text) {
    // A unit beyond ASCII becomes a question mark, which no number contains. Merely cutting it to
    // a byte would turn U+0130 into the digit 0.
    std::string ascii;
    for (const char16_t unit : text)
        ascii += unit < 0x80 ? static_cast<char>(unit) : '?';
    // A text of blanks alone ends up empty, and from_chars refuses that.
    ascii.erase(ascii.find_last_not_of(' ') + 1);
    ascii.erase(0, ascii.find_first_not_of(' '));
    Number number;
    const char* end = ascii.data() + ascii.size();
    const auto [reached, error] = std::from_chars(ascii.data(), end, number);
    // The whole text has to be used up, so "12a" is no number.
    return error == std::errc{} && reached == end ? std::optional(number) : std::nullopt;
}

// This reads "2024-01-31", "10:20:30.5" or both, with a blank or a T between them. A time alone may name its
// zone, as in "10:20:30+09", and loses it as it does in a conversion by the database.
class MomentReader {
public:
    explicit MomentReader(std::u16string_view text) : rest_(text) {}

    std::optional<ShrDateTime> read(DBI_TYPE type) {
        // Only a date has a hyphen as its fifth unit: "2024-01-31" against "10:20:30".
        const bool dated = rest_.size() > 4 && rest_[4] == u'-';
        if (dated && !read_date())
            return std::nullopt;
        const bool timed = !dated || skip(u' ') || skip(u'T');
        // A zone is passed over only when there is no date. Behind a date and time it stays in
        // rest_, and the text is refused, as is anything else left over.
        if ((timed && !read_time()) || (!dated && !pass_zone()) || !rest_.empty() ||
            (type == DBI_DATE && !dated))
            return std::nullopt;
        if (type == DBI_DATE)
            return shr_datetime_set(year_, month_, day_, 0, 0, 0, 0);
        if (type == DBI_TIME)
            return shr_datetime_set(0, 0, 0, hour_, minute_, second_, microsecond_);
        // What the text doesn't name keeps the members' first values: "10:20" becomes that time on
        // 1900-01-01, and a date alone becomes its midnight.
        return shr_datetime_set(year_, month_, day_, hour_, minute_, second_, microsecond_);
    }

private:
    bool read_date() {
        return number(4, year_) && skip(u'-') && number(2, month_) && skip(u'-') && number(2, day_) &&
               shr_date_is_valid(year_, month_, day_);
    }

    bool read_time() {
        // Seconds may be missing, but a second colon must have two digits behind it.
        if (!number(2, hour_) || !skip(u':') || !number(2, minute_) || (skip(u':') && !number(2, second_)))
            return false;
        if (skip(u'.')) {
            // The first digit is worth 100,000 microseconds, so ".5" gives 500,000. From the
            // seventh digit on the worth is 0: they are read and dropped.
            for (uint32_t worth = 100000, digit; number(1, digit); worth /= 10)
                microsecond_ += digit * worth;
        }
        return shr_time_is_valid(hour_, minute_, second_, microsecond_);
    }

    bool pass_zone() {
        if (!skip(u'+') && !skip(u'-'))
            return true;
        uint32_t part;
        // Takes pairs of digits with colons between, as in +09 or +09:30. Their range isn't looked
        // at, as the zone is lost anyway.
        do {
            if (!number(2, part))
                return false;
        } while (skip(u':'));
        return true;
    }

    // Digits read before a failure stay taken, so a reader that fails here can't try another form
    // on the same text.
    bool number(int digits, uint32_t& result) {
        for (result = 0; digits > 0; --digits, rest_.remove_prefix(1)) {
            if (rest_.empty() || rest_[0] < u'0' || rest_[0] > u'9')
                return false;
            result = result * 10 + (rest_[0] - u'0');
        }
        return true;
    }

    bool skip(char16_t unit) {
        const bool found = rest_.starts_with(unit);
        rest_.remove_prefix(found);
        return found;
    }

    std::u16string_view rest_;
    uint32_t year_ = 1900, month_ = 1, day_ = 1, hour_ = 0, minute_ = 0, second_ = 0, microsecond_ = 0;
};

// --- Conversions -------------------------------------------------------------------------------------------

std::optional<ShrDecimal> to_decimal(const DbValue& value) {
    if (const auto* decimal = std::get_if<ShrDecimal>(&value))
        return *decimal;
    if (const auto* integer = std::get_if<int64_t>(&value))
        return shr_dec_from_longlong(*integer);
    // Larger doubles, and NaN, for which the comparison is false, go on to the way through text.
    // So does a float, which keeps 0.1 from gaining digits.
    if (const auto* real = std::get_if<double>(&value); real && std::abs(*real) < TWO_TO_THE_63)
        return shr_dec_from_double(*real);
    ShrDecimal decimal;
    // Blobs are turned away before the text is made: the byte 0x12 would read as the number 12.
    if (std::holds_alternative<DbBlob>(value) || !shr_dec_from_text(&decimal, db_to_text(value).c_str()))
        return std::nullopt;
    return decimal;
}

std::optional<double> to_double(const DbValue& value) {
    if (const auto* real = std::get_if<double>(&value))
        return *real;
    if (const auto* integer = std::get_if<int64_t>(&value))
        return static_cast<double>(*integer);
    if (const auto* decimal = std::get_if<ShrDecimal>(&value))
        return shr_dec_to_double(*decimal);
    if (std::holds_alternative<float>(value)) // By way of its text 0.1 stays 0.1.
        return parse_number<double>(db_to_text(value));
    const auto* text = std::get_if<std::u16string>(&value);
    return text ? parse_number<double>(*text) : std::nullopt;
}

std::optional<float> to_float(const DbValue& value) {
    const std::optional<double> real = to_double(value);
    // A finite number that a float can only show as infinity, such as 1e39, has overflowed. An
    // infinity that was there before passes.
    if (!real || (std::isfinite(*real) && std::isinf(static_cast<float>(*real))))
        return std::nullopt;
    return static_cast<float>(*real);
}

std::optional<int64_t> to_longlong(const DbValue& value) {
    if (const auto* integer = std::get_if<int64_t>(&value))
        return *integer;
    if (const auto* real = std::get_if<double>(&value)) {
        // The check comes first because casting a double that is out of range is undefined. NaN
        // fails both comparisons. The cast cuts the fraction, so 2.9 gives 2.
        const bool fits = *real >= -TWO_TO_THE_63 && *real < TWO_TO_THE_63;
        return fits ? std::optional(static_cast<int64_t>(*real)) : std::nullopt;
    }
    std::optional<ShrDecimal> decimal = to_decimal(value);
    if (!decimal)
        return std::nullopt;
    shr_dec_truncate(&*decimal, 0);
    // A decimal too large for 64 bits comes back as another number, so comparing the way back with
    // the original finds the overflow.
    const int64_t low_bits = shr_dec_to_longlong(*decimal);
    const bool fits = shr_dec_compare(*decimal, shr_dec_from_longlong(low_bits)) == 0;
    return fits ? std::optional(low_bits) : std::nullopt;
}

template <class Integer>
std::optional<int64_t> to_integer(const DbValue& value) {
    const std::optional<int64_t> integer = to_longlong(value);
    // The range is that of Integer, but the result stays an int64_t, the one integer type that a
    // DbValue holds here. 300 is refused for a uint8_t.
    return integer && std::in_range<Integer>(*integer) ? integer : std::nullopt;
}

std::optional<ShrDateTime> to_moment(const DbValue& value, DBI_TYPE type) {
    const auto* text = std::get_if<std::u16string>(&value);
    return text ? MomentReader(*text).read(type) : std::nullopt;
}

// A text becomes the bytes of its UTF-16 form, as it does in scripts.
DbBlob to_blob(const DbValue& value) {
    const std::u16string text = db_to_text(value);
    // Each unit gives two bytes in the machine's own order, with no terminator.
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

template <class T>
bool replace(DbValue& value, const std::optional<T>& converted) {
    if (converted)
        value = *converted;
    return converted.has_value();
}

} // namespace

std::u16string db_to_text(const DbValue& value) {
    return std::visit(AsText{}, value);
}

bool db_convert(DbValue& value, DBI_TYPE type) {
    // Null stays null for any type and counts as converted.
    if (db_is_null(value) || db_needs_no_conversion(value, type))
        return true;
    switch (type) {
    // A boolean shares the range of a 16-bit integer, so 2 stays 2.
    case DBI_BOOLEAN:
    case DBI_INTEGER: return replace(value, to_integer<int16_t>(value));
    case DBI_PROCEDURE_LONG:
    case DBI_LONG: return replace(value, to_integer<int32_t>(value));
    case DBI_LONGLONG: return replace(value, to_longlong(value));
    case DBI_BYTE: return replace(value, to_integer<uint8_t>(value));
    case DBI_UINT: return replace(value, to_integer<uint16_t>(value));
    case DBI_ULONG: return replace(value, to_integer<uint32_t>(value));
    case DBI_REAL: return replace(value, to_float(value));
    case DBI_FLOAT:
    case DBI_DOUBLE: return replace(value, to_double(value));
    case DBI_MONEY:
    case DBI_DECIMAL: return replace(value, to_decimal(value));
    case DBI_DATE:
    case DBI_TIME:
    case DBI_DATETIME: return replace(value, to_moment(value, type));
    case DBI_BLOB:
        // Without this check a blob would be replaced by the bytes of its hexadecimal text.
        if (!std::holds_alternative<DbBlob>(value))
            value = to_blob(value);
        return true;
    case DBI_CHAR:
    case DBI_VARCHAR: value = db_to_text(value); return true;
    }
    return false;
}

bool db_convert_exactly(DbValue& value, DBI_TYPE type) {
    if (db_is_null(value))
        return true;
    // The hexadecimal text keeps every byte, so a blob may become a text. No other value may
    // become a blob here.
    if (std::holds_alternative<DbBlob>(value))
        return type == DBI_BLOB || type == DBI_CHAR || type == DBI_VARCHAR;
    if (type == DBI_BLOB)
        return false;
    const DbValue whole = value;
    if (!db_convert(value, type))
        return false;
    // A text read as a date loses its time. Reading it again as a full moment shows that:
    // "2024-01-31 10:20" differs and is refused, while midnight is equal.
    bool is_whole =
        type != DBI_DATE || db_to_text(value) == db_to_text(to_moment(whole, DBI_DATETIME).value());
    // The check goes by the result, and so covers each type that is stored as an integer. "7.0"
    // equals 7 and passes; 2.5 became 2 and doesn't.
    if (const auto* integer = std::get_if<int64_t>(&value)) {
        const std::optional<ShrDecimal> number = to_decimal(whole);
        is_whole = number && shr_dec_compare(*number, shr_dec_from_longlong(*integer)) == 0;
    }
    if (!is_whole)
        value = whole;
    return is_whole;
}

bool db_fits_double(const ShrDecimal& value) {
    // A double gives back any 15 digits, and no more of them are sure to survive the way through a text.
    std::u16string digits = shr_dec_to_text(value);
    // A whole number within int64_t passes, however many digits it has.
    if (value.scale == 0 && to_longlong(value))
        return true;
    // Zeros at the end count only in a whole number. They go while the point is still there to
    // stop the search: 100.00 leaves "100.", not "1".
    if (value.scale != 0)
        digits.erase(digits.find_last_not_of(u'0') + 1);
    std::erase(digits, u'.');
    // The sign and leading zeros are no digits that a double must keep: -0.0012 leaves "12", which
    // is two. Zero leaves nothing, and fits.
    digits.erase(0, digits.find_first_not_of(u"-0"));
    return digits.size() <= std::numeric_limits<double>::digits10;
}
