// Script values written as text, so that tests can be tables of cases: 5, 2.50 (a decimal), "text", 'c',
// null, and arrays of these as {1 2 3}.
#pragma once

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "shr/text/shr_text.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

// Turns text into script values and back, so that a test can compare what it wrote with what it
// got. make_value chooses the type by the first character; for an array it calls make_array, which
// cuts the text with split_values and calls make_value again for each piece. show goes the other
// way and chooses by the value's own type, with nested arrays shown by recursion.
constexpr OB_CLASS_KEY built_in(uint16_t type) {
    return ob_class_key(OB_NO_GROUP, type);
}

// The values between the braces of an array.
inline std::vector<std::string> split_values(const std::string& array) {
    std::vector<std::string> values;
    std::string value;
    int depth = 0;
    bool quoted = false;
    // The added blank ends the last value. {1 {2 3}} gives "1" and "{2 3}", since the blank in the
    // inner braces lies at depth 1.
    for (const char c : array.substr(1, array.size() - 2) + ' ') {
        quoted ^= c == '"' || c == '\'';
        depth += c == '{' ? 1 : c == '}' ? -1 : 0;
        if (c != ' ' || quoted || depth > 0)
            value += c;
        else if (!value.empty())
            values.push_back(std::exchange(value, {}));
    }
    return values;
}

// Declared ahead because make_array and make_value call each other.
OBDATA make_value(COB_THIS* ctx, const std::string& text);

// A bounded array has the bounds 1 and the number of its values.
inline OB_NARRAY* make_array(COB_THIS* ctx, uint16_t type, const std::string& text, bool bounded = false) {
    const std::vector<std::string> values = split_values(text);
    const auto count = static_cast<uint32_t>(values.size());
    // An empty array gets the bounds 1 and 0.
    const OB_BOUNDS bounds = {1, static_cast<int32_t>(count)};
    OB_NARRAY* array = bounded ? ot_array_create_bounded(ctx, count, built_in(type), 0, 1, &bounds)
                               : ot_array_create_unbounded(ctx, built_in(type), 0);
    for (uint32_t i = 0; array && i < count; i++) {
        OBDATA value = make_value(ctx, values[i]);
        EXPECT_TRUE(ot_set_lvalue(ctx, OB_NO_GROUP, ot_array_index(ctx, array, i), &value, false));
    }
    return array;
}

inline OBDATA make_value(COB_THIS* ctx, const std::string& text) {
    const std::u16string wide = shr_from_utf8(text);
    // Must come before the tests of the first character, or the word would be read as a number.
    if (text == "null")
        return ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_LONG);
    if (text[0] == '{')
        return ob_node(make_array(ctx, OB_ANY, text), OB_NEW_ARRAY, OB_ANY);
    if (text[0] == '"')
        return ob_node(ob_dup_string(ctx, wide.substr(1, wide.size() - 2).c_str()), OB_NEW_POINTER,
                       OB_STRING);
    // Takes one UTF-16 unit, so a character that needs a surrogate pair doesn't fit.
    if (text[0] == '\'')
        return ob_node(wide[1], OB_NEW_WORD, OB_CHAR);
    ShrDecimal number;
    EXPECT_TRUE(shr_dec_from_text(&number, wide.c_str())) << text;
    if (text.find('.') != std::string::npos)
        return ob_node(ob_dup_dec(ctx, &number), ob_with_subkind(OB_NEW_POINTER, OB_DEC_NO_SCALE), OB_DEC);
    // The cast keeps the low 32 bits: -1 becomes 0xFFFFFFFF, the same bits as a signed long.
    return ob_node(static_cast<uint32_t>(shr_dec_to_longlong(number)), OB_NEW_LONG, OB_LONG);
}

std::string show(COB_THIS* ctx, const OBDATA& value);

inline std::string show(COB_THIS* ctx, const OB_NARRAY* array) {
    if (!array)
        return "none";
    std::string text;
    for (uint32_t i = 0; i < array->used(); i++)
        text += (i ? " " : "") + show(ctx, *ob_narray_cell(array, i));
    return "{" + text + "}";
}

inline std::string show(COB_THIS* ctx, const OBDATA& value) {
    if (value.is_array())
        return show(ctx, value.array);
    if (value.is_null())
        return "null";
    switch (value.type) {
    case OB_STRING: return '"' + shr_to_utf8(value.text) + '"';
    case OB_CHAR: return '\'' + shr_to_utf8({reinterpret_cast<const char16_t*>(&value.value), 1}) + '\'';
    case OB_DEC: return shr_to_utf8(shr_dec_to_text(*value.decimal));
    case OB_FLOAT:
    // The stream writes six significant digits: 1234567 is shown as 1.23457e+06.
    case OB_DOUBLE: return (std::ostringstream() << ot_get_double_value(ctx, &value)).str();
    default: return std::to_string(ot_get_longlong_value(ctx, &value));
    }
}
