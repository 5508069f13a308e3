// Which text is written from right to left.
#pragma once

// Whether the unit lies in one of the blocks of Hebrew and Arabic, their presentation forms included.
constexpr bool shr_bidi_text_test(char16_t unit) {
    const auto within = [unit](char16_t first, char16_t last) {
        return unit >= first && unit <= last;
    };
    return within(0x0590, 0x06FF) || within(0x0750, 0x077F) || within(0x08A0, 0x08FF) ||
           within(0xFB1D, 0xFDFF) || within(0xFE70, 0xFEFC);
}
