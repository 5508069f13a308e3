// Changing a variant's type. All but objects and the texts of dates go by way of a number.
#include "com/com_dispatch.h"
#include "com/values/com_place.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <variant>

namespace {

using Number = std::variant<int64_t, double, ShrDecimal>;

constexpr uint32_t WHOLE_SECONDS = 1'000'000;

// --- To numbers --------------------------------------------------------------------------------------------

std::optional<Number> number_in(std::u16string_view text) {
    const size_t first = text.find_first_not_of(u" \t");
    if (first == text.npos || text.find(u'\0') != text.npos)
        return std::nullopt;
    const std::u16string word(text.substr(first, text.find_last_not_of(u" \t") + 1 - first));
    if (ShrDecimal exact; word.find_first_of(u"eE") == word.npos && shr_dec_from_text(&exact, word.c_str()))
        return exact;
    const std::string bytes = shr_to_utf8(word);
    const char* end = bytes.data() + bytes.size();
    double real = 0;
    const auto [stop, error] = std::from_chars(bytes.data() + bytes.starts_with('+'), end, real);
    if (stop != end || error == std::errc::invalid_argument || !std::isfinite(real))
        return std::nullopt;
    const bool is_too_large = error == std::errc::result_out_of_range && !strcasestr(bytes.c_str(), "e-");
    return is_too_large ? HUGE_VAL : real;
}

std::optional<Number> number_of(const ComVariant& value) {
    switch (value.type) {
    case VT_EMPTY: return int64_t{0};
    case VT_I1: return int64_t{value.i1};
    case VT_UI1: return int64_t{value.ui1};
    case VT_BOOL: return int64_t{value.i2 ? COM_TRUE : 0};
    case VT_I2: return int64_t{value.i2};
    case VT_UI2: return int64_t{value.ui2};
    case VT_INT:
    case VT_I4: return int64_t{value.i4};
    case VT_UINT:
    case VT_UI4: return int64_t{value.ui4};
    case VT_I8: return value.i8;
    case VT_UI8: return shr_dec_from_ulonglong(value.ui8);
    case VT_R4: return double{value.r4};
    case VT_DATE:
    case VT_R8: return value.r8;
    case VT_DECIMAL: return com_decimal_of(value);
    case VT_BSTR: return number_in(com_text_view(value.text));
    case VT_CY: {
        ShrDecimal amount = shr_dec_from_longlong(value.i8);
        amount.scale = COM_CURRENCY_PLACES;
        return amount;
    }
    default: return std::nullopt;
    }
}

// --- From numbers ------------------------------------------------------------------------------------------
// Each gives nothing for a number that is out of range.

double to_real(const Number& number) {
    if (const auto* whole = std::get_if<int64_t>(&number))
        return static_cast<double>(*whole);
    const auto* exact = std::get_if<ShrDecimal>(&number);
    return exact ? shr_dec_to_double(*exact) : std::get<double>(number);
}

std::optional<ShrDecimal> to_exact(const Number& number) {
    constexpr double BEYOND_DECIMALS = 1e30;
    if (const auto* whole = std::get_if<int64_t>(&number))
        return shr_dec_from_longlong(*whole);
    if (const auto* real = std::get_if<double>(&number))
        return std::abs(*real) < BEYOND_DECIMALS ? std::optional(shr_dec_from_double(*real)) : std::nullopt;
    return std::get<ShrDecimal>(number);
}

ShrDecimal round_half_even(const ShrDecimal& value) {
    constexpr ShrDecimal HALF = {{5}, 0, 1};
    ShrDecimal toward_zero = value, away = value, rest;
    shr_dec_truncate(&toward_zero, 0);
    shr_dec_round(&away, 0);
    const bool is_tie =
        shr_dec_subtract(&rest, value, toward_zero) && shr_dec_compare(shr_dec_abs(rest), HALF) == 0;
    return is_tie && away.magnitude[0] % 2 ? toward_zero : away;
}

template <class Integer>
std::optional<ComVariant> to_integer(const Number& number, uint16_t type) {
    using Limits = std::numeric_limits<Integer>;
    Integer value;
    if (const auto* whole = std::get_if<int64_t>(&number)) {
        if (!std::in_range<Integer>(*whole))
            return std::nullopt;
        value = static_cast<Integer>(*whole);
    } else if (const auto* real = std::get_if<double>(&number)) {
        const double rounded = std::nearbyint(*real);
        if (!(rounded >= static_cast<double>(Limits::min()) && rounded < std::ldexp(1.0, Limits::digits)))
            return std::nullopt;
        value = static_cast<Integer>(rounded);
    } else {
        const ShrDecimal rounded = round_half_even(std::get<ShrDecimal>(number));
        if (shr_dec_compare(rounded, shr_dec_from_longlong(Limits::min())) < 0 ||
            shr_dec_compare(rounded, shr_dec_from_ulonglong(Limits::max())) > 0)
            return std::nullopt;
        value = static_cast<Integer>(shr_dec_to_longlong(rounded));
    }
    return ComVariant{.type = type, .ui8 = static_cast<std::make_unsigned_t<Integer>>(value)};
}

std::optional<ComVariant> from_number(const Number& number, uint16_t type) {
    switch (type) {
    case VT_I1: return to_integer<int8_t>(number, type);
    case VT_UI1: return to_integer<uint8_t>(number, type);
    case VT_I2: return to_integer<int16_t>(number, type);
    case VT_UI2: return to_integer<uint16_t>(number, type);
    case VT_INT:
    case VT_I4: return to_integer<int32_t>(number, type);
    case VT_UINT:
    case VT_UI4: return to_integer<uint32_t>(number, type);
    case VT_I8: return to_integer<int64_t>(number, type);
    case VT_UI8: return to_integer<uint64_t>(number, type);
    case VT_BOOL: return com_variant_bool(to_real(number) != 0);
    case VT_DECIMAL: {
        const std::optional<ShrDecimal> exact = to_exact(number);
        return exact ? com_variant_decimal(*exact) : std::nullopt;
    }
    case VT_CY: {
        constexpr int64_t PARTS = 10'000;
        std::optional<ShrDecimal> exact = to_exact(number);
        if (!exact || !shr_dec_multiply(&*exact, *exact, shr_dec_from_longlong(PARTS)))
            return std::nullopt;
        return to_integer<int64_t>(*exact, type);
    }
    }
    const double real = to_real(number);
    if (std::abs(real) > (type == VT_R4 ? FLT_MAX : DBL_MAX) ||
        (type == VT_DATE && !com_date_to_moment(real)))
        return std::nullopt;
    if (type == VT_R4)
        return ComVariant{.type = type, .r4 = static_cast<float>(real)};
    return ComVariant{.type = type, .r8 = real};
}

// --- Texts -------------------------------------------------------------------------------------------------

std::u16string shortest(auto real) {
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), real).ptr};
}

std::u16string number_text(const Number& number, uint16_t type) {
    if (type == VT_R4)
        return shortest(static_cast<float>(to_real(number)));
    if (type == VT_R8)
        return shortest(to_real(number));
    std::u16string text = shr_dec_to_text(*to_exact(number));
    if (text.find(u'.') != text.npos) {
        text.erase(text.find_last_not_of(u'0') + 1);
        text.erase(text.find_last_not_of(u'.') + 1);
    }
    return text;
}

// The day zero and midnight aren't written, but one of them.
std::optional<std::u16string> date_text(double date) {
    const std::optional<ShrDateTime> at = com_date_to_moment(date, WHOLE_SECONDS);
    if (!at)
        return std::nullopt;
    const std::u16string day = shr_format(u"%04d-%02d-%02d", at->year(), at->month(), at->day);
    const std::u16string time = shr_format(u"%02d:%02d:%02d", at->hour, at->minute, at->second);
    return day == u"1899-12-30" ? time : time == u"00:00:00" ? day : day + u' ' + time;
}

std::optional<ShrDateTime> moment_in(std::u16string_view text) {
    const std::string bytes = shr_to_utf8(text);
    uint32_t year = 1899, month = 12, day = 30, hour = 0, minute = 0, second = 0;
    int used = 0, more = 0;
    if (uint32_t y, m, d; std::sscanf(bytes.c_str(), "%4u%*1[-/]%2u%*1[-/]%2u %n", &y, &m, &d, &used) == 3)
        std::tie(year, month, day) = std::tie(y, m, d);
    std::sscanf(bytes.c_str() + used, "%2u:%2u %n:%2u %n", &hour, &minute, &more, &second, &more);
    if (bytes.empty() || used + more != std::ssize(bytes) || !shr_date_is_valid(year, month, day) ||
        !shr_time_is_valid(hour, minute, second, 0))
        return std::nullopt;
    return shr_datetime_set(year, month, day, hour, minute, second, 0);
}

// --- By the type that is wanted ----------------------------------------------------------------------------

int32_t give(const std::optional<ComVariant>& value, ComVariant* out) {
    *out = value.value_or(ComVariant());
    return value ? S_OK : DISP_E_OVERFLOW;
}

int32_t change_to_text(const ComVariant& from, ComVariant* out) {
    const std::optional<Number> number = number_of(from);
    if (!number)
        return DISP_E_TYPEMISMATCH;
    const std::optional<std::u16string> text = from.type == VT_EMPTY  ? u""
                                               : from.type == VT_DATE ? date_text(from.r8)
                                                                      : number_text(*number, from.type);
    if (!text)
        return DISP_E_OVERFLOW;
    *out = com_variant(*text);
    return out->type == VT_BSTR ? S_OK : E_OUTOFMEMORY;
}

int32_t change_to_number(const ComVariant& from, uint16_t type, ComVariant* out) {
    const std::u16string_view text = from.type == VT_BSTR ? com_text_view(from.text) : u"";
    if (from.type == VT_BSTR && type == VT_DATE) {
        const std::optional<ShrDateTime> moment = moment_in(text);
        if (!moment)
            return DISP_E_TYPEMISMATCH;
        const std::optional<double> date = com_date_from_moment(*moment);
        return give(date ? from_number(*date, type) : std::nullopt, out);
    }
    if (type == VT_BOOL && (shr_names_equal(text, u"true") || shr_names_equal(text, u"false")))
        return give(com_variant_bool(shr_names_equal(text, u"true")), out);
    const std::optional<Number> number = number_of(from);
    return number ? give(from_number(*number, type), out) : DISP_E_TYPEMISMATCH;
}

bool is_object(uint16_t type) {
    return type == VT_DISPATCH || type == VT_UNKNOWN;
}

bool is_known(uint16_t type) {
    return type == VT_EMPTY || type == VT_NULL || com_type_size(type);
}

int32_t change_to_object(const ComVariant& from, uint16_t type, ComVariant* out) {
    if (!is_object(from.type))
        return DISP_E_TYPEMISMATCH;
    void* found = nullptr;
    const KX_GUID& interface = type == VT_DISPATCH ? IDispatch::IID : IID_IUnknown;
    if (from.unknown && com_guarded([&] { return from.unknown->QueryInterface(interface, &found); }) < 0)
        return DISP_E_TYPEMISMATCH;
    return give(com_read_place(&found, type), out);
}

// `out` is empty. An object's default property may be an object again, but not without end.
int32_t change(const ComVariant& given, uint16_t type, ComVariant* out, int objects_left = 8) {
    const ComVariant from = com_variant_value(given);
    if (!is_known(from.type) || !is_known(type))
        return DISP_E_BADVARTYPE;
    if (type == from.type || type == VT_VARIANT)
        return com_variant_copy(out, from);
    if (type == VT_EMPTY || (type == VT_NULL && from.type == VT_EMPTY))
        return give(com_read_place(&from, type), out);
    if (is_object(type))
        return change_to_object(from, type, out);
    if (from.type == VT_DISPATCH) {
        ComValue property;
        if (!from.dispatch || !objects_left || com_default_value(from.dispatch, &property) < 0)
            return DISP_E_TYPEMISMATCH;
        return change(property, type, out, objects_left - 1);
    }
    if (type & VT_ARRAY || type == VT_NULL || type == VT_ERROR)
        return DISP_E_TYPEMISMATCH;
    return type == VT_BSTR ? change_to_text(from, out) : change_to_number(from, type, out);
}

} // namespace

int32_t com_variant_change(ComVariant* to, const ComVariant& from, uint16_t type) {
    ComValue changed;
    int32_t result = change(from, type, &changed);
    if (result >= 0)
        result = com_variant_clear(to);
    if (result >= 0)
        *to = changed.release();
    return result;
}
