/*
 * Makes display text out of values, for scripts through fnString and for other code through
 * FN_FormatData. Both lead to format_value, which sends a value to the number, moment or text
 * formatter by its type. Blobs and OLE objects are dealt with in to_text before that point.
 * Formats are compiled through fn_compiled, and one that doesn't compile gives an empty text. A
 * null travels as an empty optional, so that the format can decide how it looks.
 */
#include "builtins/values/fnformat.h"

#include "builtins/values/fnblob.h"
#include "builtins/values/fnstring.h"
#include "numbers/classes.h"
#include "ole/floor/kxoleservices.h"
#include "os/os_memory.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_display.h"

#include <charconv>

namespace {

// This cuts numbers and moments written with a compiled format; texts are not cut.
constexpr size_t LONGEST_NUMBER_OR_DATE = 511;
constexpr size_t LONGEST_AT_ADDRESS = 32767;

// The value is read only if it isn't null, so a null can't turn into a zero or an empty text on
// the way to the format.
template <class T>
std::optional<T> unless_null(const FnValue& value) {
    return value.is_null() ? std::nullopt : std::optional(value.as<T>());
}

// External code hands such addresses to scripts. The text ends early where the process has no memory.
std::u16string text_at(uintptr_t address) {
    // The buffer is filled with zeros first, so wherever the reading stops, a zero ends the text.
    // Only the part before the first zero is returned.
    std::u16string text(LONGEST_AT_ADDRESS, u'\0');
    os_memory_peek(address, text.data(), text.size() * sizeof(char16_t));
    return text.c_str();
}

std::u16string apply_to_number(const ShrNumberFormat& format, const FnValue& value) {
    // Decimals and whole numbers have ways of their own because a double would round long ones; an
    // int64_t can hold more digits than a double keeps.
    switch (value.type()) {
    case OB_DEC: return shr_format_apply_decimal(format, unless_null<ShrDecimal>(value));
    case OB_FLOAT:
    case OB_DOUBLE: return shr_format_apply_double(format, unless_null<double>(value));
    default: return shr_format_apply_longlong(format, unless_null<int64_t>(value));
    }
}

std::u16string format_number(const FnValue& value, FnText format) {
    // Compiled once, at the first call, and used for all numbers without a format.
    static const ShrNumberFormat general = *shr_format_compile_number(u"[GENERAL]");
    if (format.empty())
        return apply_to_number(general, value);
    // This must come before compiling, as the word is no number format here but asks for the text
    // at the address that the number holds.
    if (value.type() != OB_DEC && shr_names_equal(format, u"address"))
        return text_at(static_cast<uintptr_t>(value.as<FnLongPtr>()));
    const std::optional<ShrNumberFormat>& compiled = fn_compiled<shr_format_compile_number>(format);
    return compiled ? apply_to_number(*compiled, value).substr(0, LONGEST_NUMBER_OR_DATE) : u"";
}

// Any 12 bytes can be a date, and a time has no day.
ShrDateTime repaired(ShrDateTime moment) {
    // Years count from 1900 and months from 0, so three zeros mean day 0 of January 1900, as in a
    // plain time. Day 1 makes that a real date.
    if (!moment.year_from_1900 && !moment.month_from_0 && !moment.day)
        moment.day = 1;
    // One bad part resets the whole clock to midnight, while the date is kept.
    if (!shr_time_is_valid(moment.hour, moment.minute, moment.second, moment.microsecond))
        moment.microsecond = moment.hour = moment.minute = moment.second = 0;
    return moment;
}

std::u16string format_moment(const FnValue& value, FnText format) {
    // A time shows no date and a date shows no time; a date-time shows both.
    if (format.empty())
        format = shr_own_format(value.type() != OB_TIME, value.type() != OB_DATE);
    const std::optional<ShrDateFormat>& compiled = fn_compiled<shr_format_compile_date>(format);
    const auto moment = value.is_null() ? std::nullopt : std::optional(repaired(value.as<ShrDateTime>()));
    return compiled ? shr_format_apply_date(*compiled, moment).substr(0, LONGEST_NUMBER_OR_DATE) : u"";
}

std::u16string format_text(const FnValue& value, FnText format) {
    std::optional<FnText> text = unless_null<FnText>(value);
    // The test for text comes first, so a null bool stays null and doesn't become "false".
    if (text && value.type() == OB_BOOL)
        text = value.as<bool>() ? u"true" : u"false";
    if (format.empty())
        return std::u16string(text.value_or(u""));
    const std::optional<ShrTextFormat>& compiled = fn_compiled<shr_format_compile_text>(format);
    return compiled ? shr_format_apply_text(*compiled, text) : u"";
}

// Nothing for a type without a display form. An empty format is the type's own.
std::optional<std::u16string> format_value(const FnValue& value, FnText format) {
    if (value.is_number())
        return format_number(value, format);
    if (value.is_moment())
        return format_moment(value, format);
    // Only a null is still a character when it has been read as an argument.
    if (value.type() == OB_STRING || value.type() == OB_BOOL || value.type() == OB_CHAR)
        return format_text(value, format);
    // No text at all differs from an empty one: FN_FormatData reports it as a failure, while
    // to_text turns it into an empty text.
    return std::nullopt;
}

std::u16string format_ole_object(COB_THIS* ctx, const FnValue& value, FnText format) {
    // Only a null object uses the format. For others the text is the object's default value, or
    // empty if it has none.
    if (value.is_null())
        return format_text(value, format);
    return KXOLE_GetDefaultValueString(ctx, value.as<OB_OBJECT*>()).value_or(u"");
}

// The second argument is a format, or for a blob its encoding.
std::optional<std::u16string> to_text(COB_THIS* ctx, FnNullable<FnValue> given, std::optional<FnValue> how) {
    const FnValue& value = given.value;
    // A null gives null, except when a format is passed along, since a format can have a form for
    // null. A null blob has no such way out.
    if (given.null && (!how || value.type() == OB_BINARY))
        return std::nullopt;
    if (value.type() == OB_BINARY) {
        // A text as the second argument of a blob is no encoding, and the blob is then read as
        // UTF-16LE.
        const bool is_encoding = how && how->type() != OB_STRING;
        return fn_decode_blob(value.as<FnBytes>(), is_encoding ? how->as<OT_ENCODING>() : OT_UTF16LE);
    }
    const FnText format = how ? how->as<FnText>() : u"";
    if (value.type() == classes::oleobject)
        return format_ole_object(ctx, value, format);
    return format_value(value, format).value_or(u"");
}

} // namespace

uint32_t fnString(COB_THIS* ctx, uint32_t count) {
    // One plain whole number needs no format and takes a short way. Nulls, arrays and packets must
    // go the general way, as their cell doesn't hold the number itself.
    const OBDATA* only = count == 1 && ctx->args.first ? rt_argument(ctx->args, 0) : nullptr;
    if (only && !only->is_null() && !only->is_array() && !only->is_packet() &&
        (only->type == OB_LONG || only->type == OB_INT)) {
        // digits10 is 9 for int32_t, so this makes 11 places, just enough for "-2147483648". No
        // terminator is needed, because the text is passed on with its length.
        char digits[std::numeric_limits<int32_t>::digits10 + 2];
        char16_t units[std::size(digits)];
        char* const end = std::to_chars(digits, std::end(digits), FnValue(ctx, only).as<int32_t>()).ptr;
        return fn_return(ctx, FnText(units, std::copy(digits, end, units)));
    }
    return fn_call(ctx, to_text);
}

uint32_t FN_FormatData(COB_THIS* ctx, const OBDATA* cell, char16_t* out, uint32_t capacity) {
    const FnValue value(ctx, cell);
    std::optional<std::u16string> text;
    if (value.is_null())
        text = u"null";
    else if (value.type() == OB_CHAR)
        text = std::u16string(1, static_cast<char16_t>(value.cell().value));
    else
        text = format_value(value, u"");
    // One place is kept for the final zero, so "12345" with a capacity of 4 becomes "123". Without
    // a text, or with a capacity above INT32_MAX, only the zero is written; with capacity 0 the
    // buffer isn't touched.
    if (capacity)
        out[text && capacity <= INT32_MAX ? text->copy(out, capacity - 1) : 0] = 0;
    // The answer tells whether the value has a display form, not whether the text fitted.
    return text.has_value();
}
