// Which characters a name may have: in scripts, definitions and lists of settings.
//
// Letters are those of all languages, so beyond ASCII everything counts as one that isn't blank. What is a
// word for a database is that database's rule (db/db_sqltext.h).
#pragma once

#include "shr/text/shr_text.h"

// Line ends aren't among them.
constexpr bool shr_is_blank(char16_t unit) {
    return std::u16string_view(u" \t\r\f\v\u00A0\u3000\uFEFF").find(unit) != std::u16string_view::npos;
}

constexpr bool shr_is_digit(char16_t unit) {
    return unit >= u'0' && unit <= u'9';
}

constexpr bool shr_is_name_letter(char16_t unit) {
    const char16_t lower = shr_lower_ascii(unit);
    return (lower >= u'a' && lower <= u'z') || unit == u'_' || (unit >= 0x80 && !shr_is_blank(unit));
}

constexpr bool shr_is_name_unit(char16_t unit) {
    return shr_is_name_letter(unit) || shr_is_digit(unit);
}

// Names of scripts have some signs too, and may begin with them. The engine's own names have the character 1.
constexpr bool shr_begins_script_name(char16_t unit) {
    return shr_is_name_letter(unit) || unit == u'#' || unit == u'%' || unit == u'$' || unit == 1;
}

// A '-' is one only inside a name or after a '_': elsewhere it is an operator.
constexpr bool shr_is_script_name_unit(char16_t unit) {
    return shr_begins_script_name(unit) || shr_is_digit(unit);
}
