// Which text is written from right to left.
#pragma once

#include <string_view>

// Whether the unit lies in one of the blocks of Hebrew and Arabic, their presentation forms included.
constexpr bool shr_bidi_text_test(char16_t unit) {
    const auto within = [unit](char16_t first, char16_t last) {
        return unit >= first && unit <= last;
    };
    return within(0x0590, 0x06FF) || within(0x0750, 0x077F) || within(0x08A0, 0x08FF) ||
           within(0xFB1D, 0xFDFF) || within(0xFE70, 0xFEFC);
}

// Whether a text as a whole is read from right to left, as its first letter is.
constexpr bool shr_begins_right_to_left(std::u16string_view text) {
    const auto is_letter = [](char16_t unit) {
        const bool is_sign = (unit >= 0x2000 && unit < 0x2C00) || (unit >= 0x3000 && unit < 0x3040) ||
                             (unit >= 0xD800 && unit < 0xE000) || (unit >= 0xFE00 && unit < 0xFE10);
        const char16_t lower = unit | 0x20;
        return (lower >= u'a' && lower <= u'z') || (unit >= 0xC0 && !is_sign);
    };
    for (const char16_t unit : text) {
        if (is_letter(unit))
            return shr_bidi_text_test(unit);
    }
    return false;
}
