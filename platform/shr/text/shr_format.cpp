#include "shr/text/shr_format.h"

#include "shr/services/shr_log.h"
#include "shr/text/shr_format_arguments.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <string_view>

namespace {

constexpr uint32_t MAX_FIELD = 1'000'000; // width and precision
constexpr int MAX_REAL_PRECISION = 1100;  // no double has more digits behind the point

struct Directive {
    bool left = false;
    bool plus = false;
    bool blank = false;
    bool alternate = false;
    bool zeros = false;
    uint32_t width = 0;
    int32_t precision = -1;
    uint32_t bytes = 4;
    char16_t conversion = 0;
};

class Formatter {
public:
    Formatter(const char16_t* format, std::span<const ShrValue> values) : rest_(format), values_(values) {}
    Formatter(const char16_t* format, va_list* arguments) : rest_(format), arguments_(arguments) {}

    std::u16string run() {
        while (!rest_.empty()) {
            if (skip(u"%")) {
                read_directive();
            } else {
                const size_t length = std::min(rest_.find(u'%'), rest_.size());
                text_ += rest_.substr(0, length);
                rest_.remove_prefix(length);
            }
        }
        return std::move(text_);
    }

private:
    std::u16string_view rest_; // of the template
    std::span<const ShrValue> values_;
    va_list* arguments_ = nullptr; // in place of values that carry their types
    std::u16string text_;

    bool skip(std::u16string_view word);
    char16_t skip_one_of(std::u16string_view units);
    std::optional<ShrValue> next_value(char16_t conversion, uint32_t bytes);
    ShrValue next_argument(char16_t conversion, uint32_t bytes);
    int32_t read_number();
    void read_directive();
    uint32_t read_size();

    void put(Directive directive, const ShrValue& value);
    void put_text(const Directive& directive, const char16_t* text);
    void put_integer(const Directive& directive, uint64_t number);
    void put_real(const Directive& directive, double value);
    void put_field(const Directive& directive, std::u16string_view prefix, std::u16string_view body,
                   bool zeros);
};

bool is_one_of(char16_t unit, std::u16string_view units) {
    return unit && units.find(unit) != units.npos;
}

std::u16string widen(std::string_view digits, bool is_upper) {
    std::u16string wide(digits.begin(), digits.end());
    for (char16_t& unit : wide) {
        if (is_upper && unit >= u'a' && unit <= u'z')
            unit -= u'a' - u'A';
    }
    return wide;
}

std::u16string_view sign_of(const Directive& directive, bool is_negative) {
    return is_negative ? u"-" : directive.plus ? u"+" : directive.blank ? u" " : u"";
}

std::optional<ShrValue> Formatter::next_value(char16_t conversion, uint32_t bytes) {
    if (arguments_)
        return next_argument(conversion, bytes);
    if (values_.empty())
        return std::nullopt;
    const ShrValue value = values_.front();
    values_ = values_.subspan(1);
    return value;
}

ShrValue Formatter::next_argument(char16_t conversion, uint32_t bytes) {
    if (is_one_of(conversion, u"fFeEgG"))
        return va_arg(*arguments_, double);
    if (conversion == u's')
        return va_arg(*arguments_, const char16_t*);
    if (bytes == sizeof(int64_t))
        return va_arg(*arguments_, int64_t);
    return va_arg(*arguments_, int32_t);
}

bool Formatter::skip(std::u16string_view word) {
    if (!rest_.starts_with(word))
        return false;
    rest_.remove_prefix(word.size());
    return true;
}

// The unit that was skipped, or 0.
char16_t Formatter::skip_one_of(std::u16string_view units) {
    if (rest_.empty() || !is_one_of(rest_.front(), units))
        return 0;
    const char16_t unit = rest_.front();
    rest_.remove_prefix(1);
    return unit;
}

// Digits, or "*" for the next value. Only a value can be negative.
int32_t Formatter::read_number() {
    constexpr int64_t limit = MAX_FIELD;
    if (skip(u"*")) {
        const std::optional<ShrValue> value = next_value(u'd', sizeof(int32_t));
        const bool is_number = value && value->kind <= ShrValue::Kind::Unsigned;
        return is_number ? static_cast<int32_t>(std::clamp(value->number, -limit, limit)) : 0;
    }
    int64_t number = 0;
    while (const char16_t digit = skip_one_of(u"0123456789"))
        number = std::min(10 * number + (digit - u'0'), limit);
    return static_cast<int32_t>(number);
}

// The width of a number in bytes.
uint32_t Formatter::read_size() {
    if (skip(u"I64") || skip(u"ll"))
        return 8;
    if (skip(u"I32") || skip(u"l"))
        return 4;
    if (skip(u"hh"))
        return 1;
    return skip(u"h") ? 2 : 4;
}

void Formatter::read_directive() {
    const std::u16string_view start = rest_;
    Directive directive;
    while (const char16_t flag = skip_one_of(u"-+ #0")) {
        directive.left |= flag == u'-';
        directive.plus |= flag == u'+';
        directive.blank |= flag == u' ';
        directive.alternate |= flag == u'#';
        directive.zeros |= flag == u'0';
    }
    const int32_t width = read_number();
    directive.left |= width < 0;
    directive.width = static_cast<uint32_t>(std::abs(width));
    if (skip(u"."))
        directive.precision = read_number(); // a negative one counts as none
    directive.bytes = read_size();
    directive.conversion = skip_one_of(u"diuxXocsfFeEgG");

    if (directive.conversion) {
        if (const auto value = next_value(directive.conversion, directive.bytes))
            put(directive, *value);
        else
            text_ += u'?';
    } else if (skip(u"I")) {
        text_ += shr_log_indentation();
    } else if (skip(u"%")) {
        text_ += u'%';
    } else {
        text_ += u'%';
        text_ += start.substr(0, start.size() - rest_.size());
    }
}

// A value that the conversion doesn't suit is written in its own plain form.
void Formatter::put(Directive directive, const ShrValue& value) {
    const char16_t conversion = directive.conversion;
    const bool for_real = is_one_of(conversion, u"fFeEgG");
    const auto make_plain = [&](char16_t own_conversion) {
        directive = {
            .left = directive.left, .width = directive.width, .bytes = 8, .conversion = own_conversion};
    };
    switch (value.kind) {
    case ShrValue::Kind::Text:
        if (conversion != u's')
            make_plain(u's');
        return put_text(directive, value.text ? value.text : u"(null)");
    case ShrValue::Kind::Address:
        if (for_real || is_one_of(conversion, u"cs"))
            make_plain(u'X');
        directive.bytes = sizeof(void*);
        return put_integer(directive, reinterpret_cast<uintptr_t>(value.address));
    case ShrValue::Kind::Real:
        if (!for_real)
            make_plain(u'g');
        return put_real(directive, value.real);
    case ShrValue::Kind::Signed:
    case ShrValue::Kind::Unsigned:
        const bool is_signed = value.kind == ShrValue::Kind::Signed;
        const auto number = static_cast<uint64_t>(value.number);
        if (for_real)
            return put_real(directive,
                            is_signed ? static_cast<double>(value.number) : static_cast<double>(number));
        if (conversion == u'c') {
            const char16_t text[] = {static_cast<char16_t>(number), 0};
            return put_text(directive, text);
        }
        if (conversion == u's')
            make_plain(is_signed ? u'd' : u'u');
        return put_integer(directive, number);
    }
}

void Formatter::put_text(const Directive& directive, const char16_t* text) {
    const size_t limit = directive.precision < 0 ? SIZE_MAX : static_cast<size_t>(directive.precision);
    size_t length = 0;
    while (length < limit && text[length])
        ++length;
    put_field(directive, u"", {text, length}, false);
}

void Formatter::put_integer(const Directive& directive, uint64_t number) {
    const char16_t conversion = directive.conversion;
    const bool is_signed = is_one_of(conversion, u"di");
    const bool is_hex = is_one_of(conversion, u"xX");
    const uint32_t unused_bits = 64 - 8 * directive.bytes;
    number = number << unused_bits >> unused_bits;
    const bool is_negative = is_signed && number >> (63 - unused_bits);
    if (is_negative)
        number = (0 - number) << unused_bits >> unused_bits;

    char buffer[64];
    const int base = is_hex ? 16 : conversion == u'o' ? 8 : 10;
    const char* end = std::to_chars(std::begin(buffer), std::end(buffer), number, base).ptr;
    std::u16string digits = widen({buffer, end}, conversion == u'X');
    if (number == 0 && directive.precision == 0)
        digits.clear();
    if (directive.precision > static_cast<int32_t>(digits.size()))
        digits.insert(0, static_cast<size_t>(directive.precision) - digits.size(), u'0');

    std::u16string_view prefix;
    if (is_signed)
        prefix = sign_of(directive, is_negative);
    else if (directive.alternate && is_hex && number)
        prefix = conversion == u'X' ? u"0X" : u"0x";
    else if (directive.alternate && conversion == u'o' && !digits.starts_with(u'0'))
        prefix = u"0";
    put_field(directive, prefix, digits, directive.zeros && directive.precision < 0);
}

void Formatter::put_real(const Directive& directive, double value) {
    const bool is_upper = is_one_of(directive.conversion, u"FEG");
    const auto form = is_one_of(directive.conversion, u"fF")   ? std::chars_format::fixed
                      : is_one_of(directive.conversion, u"eE") ? std::chars_format::scientific
                                                               : std::chars_format::general;
    const int precision = directive.precision < 0 ? 6 : std::min(directive.precision, MAX_REAL_PRECISION);
    char buffer[MAX_REAL_PRECISION + 400];
    const char* end =
        std::to_chars(std::begin(buffer), std::end(buffer), std::fabs(value), form, precision).ptr;
    put_field(directive, sign_of(directive, std::signbit(value)), widen({buffer, end}, is_upper),
              directive.zeros && std::isfinite(value));
}

// `zeros`: they fill the field between prefix and body.
void Formatter::put_field(const Directive& directive, std::u16string_view prefix, std::u16string_view body,
                          bool zeros) {
    const size_t size = prefix.size() + body.size();
    const size_t padding = directive.width > size ? directive.width - size : 0;
    if (!directive.left && !zeros)
        text_.append(padding, u' ');
    text_ += prefix;
    if (!directive.left && zeros)
        text_.append(padding, u'0');
    text_ += body;
    if (directive.left)
        text_.append(padding, u' ');
}

} // namespace

std::u16string shr_format_arguments(const char16_t* format, va_list arguments) {
    va_list own;
    va_copy(own, arguments);
    std::u16string text = Formatter(format, &own).run();
    va_end(own);
    return text;
}

std::u16string shr_format_values(const char16_t* format, std::span<const ShrValue> values) {
    return Formatter(format, values).run();
}
