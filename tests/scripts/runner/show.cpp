/*
 * Writes values as the text that outcomes are compared with, so a change of format here changes
 * what tables must expect. show_value first sorts out nulls, arrays, objects and enumerated
 * values, and then goes by the simple type. Small values are read from the node itself, the others
 * through its pointer in out_of_line. Arrays come back to show_value for each element.
 */
#include "show.h"

#include "classes/types/obenum.h"
#include "core/arrays/obarray.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <charconv>

namespace {

template <class Number>
std::string number(Number value) {
    // to_chars writes the shortest text that reads back as the same number, whatever the locale: a
    // double 0.1 is "0.1". The longest double takes 24 characters, so 32 are enough and the result
    // isn't checked.
    char text[32];
    return {text, std::to_chars(text, std::end(text), value).ptr};
}

template <class... Values>
std::string formatted(const char16_t* format, Values... values) {
    return shr_to_utf8(shr_format(format, values...));
}

std::string in_quotes(std::u16string_view text, char16_t quote) {
    // The two strings go in step: a tab is at index 2 here and "t" at index 2 of LETTERS, so it is
    // written as ~t. An addition to one needs its partner at the same place in the other.
    constexpr std::u16string_view SPECIAL = u"\"~\t\r\n\b\v\f";
    constexpr std::u16string_view LETTERS = u"\"~trnbvf";
    std::u16string result(1, quote);
    for (const char16_t unit : text) {
        const size_t special = SPECIAL.find(unit);
        result += special == SPECIAL.npos ? std::u16string{unit} : std::u16string{u'~', LETTERS[special]};
    }
    return shr_to_utf8(result + quote);
}

std::string date(const ShrDateTime& at) {
    return formatted(u"%04d-%02d-%02d", at.year(), at.month(), uint32_t{at.day});
}

std::string time(const ShrDateTime& at) {
    // The fraction appears only if it isn't zero, and then with all six digits: 250 microseconds
    // end in ".000250".
    return formatted(u"%02d:%02d:%02d", uint32_t{at.hour}, uint32_t{at.minute}, uint32_t{at.second}) +
           (at.microsecond ? formatted(u".%06ld", at.microsecond) : "");
}

std::string blob(const OB_BLOB* blob) {
    std::string text = "<";
    // A missing blob shows as "<>", just like an empty one. The bytes 10 and 255 give "<0aff>".
    for (uint32_t i = 0; blob && i < blob->size; ++i)
        text += formatted(u"%02x", uint32_t{blob->bytes()[i]});
    return text + '>';
}

std::string elements(COB_THIS* ctx, const OB_NARRAY* array) {
    std::string text;
    // Elements are read in the group of the array's element type, not in the group of the value
    // that holds the array. No array at all shows as "{}".
    for (uint32_t i = 0; array && i < array->used(); ++i)
        text +=
            (i ? ", " : "") + show_value(ctx, *ob_narray_cell(array, i), ob_key_group(array->element_type));
    return '{' + text + '}';
}

std::string enumerated(COB_THIS* ctx, const OBDATA& value, uint16_t group) {
    const OB_CLASS_KEY type = ob_enum_class(value, group);
    // The handle's kind decides where the enumeration is looked up: in the system group or in the
    // group that its class key names.
    OB_GROUP* owner = ob_handle_kind(value.type) == OB_HANDLE_SYSTEM ? ctx->sys_group
                                                                     : ob_group_data(ctx, ob_key_group(type));
    const char16_t* name =
        ob_get_enum_value_name(ctx, owner, ob_key_type(type), static_cast<uint16_t>(value.value));
    // A value without a name is shown as a signed number, such as "7!", so it still reads as
    // enumerated.
    return (name ? shr_to_utf8(name) : number(static_cast<int16_t>(value.value))) + '!';
}

std::string out_of_line(const OBDATA& value) {
    // Binary values come before the test for data, so that one without a blob shows as "<>" and
    // not as "(no data)". The pointers below are followed only once that test has passed.
    if (value.type == OB_BINARY)
        return blob(value.storage() == OB_KIND_POINTER ? value.blob : nullptr);
    if (!value.data)
        return value.type == OB_STRING ? "\"\"" : "(no data)";
    switch (value.type) {
    case OB_STRING: return in_quotes(value.text, u'"');
    case OB_DOUBLE: return number(*value.number);
    case OB_LONGLONG: return number(*value.longlong);
    case OB_DEC: return shr_to_utf8(shr_dec_to_text(*value.decimal));
    case OB_DATE: return date(*value.datetime);
    case OB_TIME: return time(*value.datetime);
    case OB_DATETIME: return date(*value.datetime) + ' ' + time(*value.datetime);
    default: return "(type " + number(value.type) + ')';
    }
}

} // namespace

std::string show_value(COB_THIS* ctx, const OBDATA& value, uint16_t group) {
    // The order matters: null, array and object are states that the type alone doesn't tell, so
    // they are settled before the switch looks at the type.
    if (value.is_null())
        return "null";
    if (value.is_array())
        return elements(ctx, value.array);
    if (value.is_object())
        return value.instance ? show_class(value.instance) : "invalid";
    if (ob_is_class_type(value.type))
        return enumerated(ctx, value, group);
    // Such a value refers to a pool that isn't at hand here, so it must not be followed as a
    // pointer.
    if (value.storage() == OB_KIND_CONSTANT)
        return "(a reference into a constant pool)";

    // The small types use the low 16 bits alone. With all of these set, an OB_INT is -1, an
    // OB_UINT 65535 and an OB_BYTE 255.
    const auto word = static_cast<uint16_t>(value.value);
    switch (value.type) {
    case OB_VOID:
    case OB_ANY: return "(nothing)";
    case OB_INT: return number(static_cast<int16_t>(word));
    case OB_UINT: return number(word);
    case OB_BYTE: return number(static_cast<uint8_t>(word));
    case OB_LONG: return number(static_cast<int32_t>(value.value));
    case OB_ULONG: return number(static_cast<uint32_t>(value.value));
    case OB_HANDLE: return number(static_cast<int64_t>(value.value));
    case OB_FLOAT: return number(value.real());
    case OB_BOOL: return word ? "true" : "false";
    // The character 0 shows as a pair of quotes with nothing between.
    case OB_CHAR: return in_quotes(std::u16string(word ? 1 : 0, word), u'\'');
    default: return out_of_line(value);
    }
}

std::string show_type(COB_THIS* ctx, const OBDATA& value, uint16_t group) {
    // Only a type of the group kind is looked up in the given group. All others, the simple types
    // among them, are named by the system group.
    OB_GROUP* owner =
        ob_handle_kind(value.type) == OB_HANDLE_GROUP ? ob_group_data(ctx, group) : ctx->sys_group;
    return shr_to_utf8(ot_get_class_name(ctx, owner, value.type));
}

std::string show_class(OB_OBJECT* instance) {
    const char16_t* name = nullptr;
    // A failed call and a missing name are treated alike.
    return instance->getClassName(&name) >= 0 && name ? shr_to_utf8(name) : "(no class)";
}
