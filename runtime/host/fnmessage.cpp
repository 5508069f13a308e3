/*
 * Answers message boxes without a display: both texts go to standard error, and the reply is the
 * button that the style marks as preferred.
 */
#include "host/fnmessage.h"

#include "shr/shr_text.h"

#include <cstdio>

std::span<const FN_BUTTON> FN_BoxButtons(uint32_t style) {
    static constexpr struct {
        size_t count;
        FN_BUTTON buttons[3];
    } SETS[] = {
        {1, {FN_BOX_OK}},
        {2, {FN_BOX_OK, FN_BOX_CANCEL}},
        {3, {FN_BOX_ABORT, FN_BOX_RETRY, FN_BOX_IGNORE}},
        {3, {FN_BOX_YES, FN_BOX_NO, FN_BOX_CANCEL}},
        {2, {FN_BOX_YES, FN_BOX_NO}},
        {2, {FN_BOX_RETRY, FN_BOX_CANCEL}},
    };
    const uint32_t index = style & 0xF;
    const auto& set = SETS[index < std::size(SETS) ? index : FN_BOX_OK_ONLY];
    return {set.buttons, set.count};
}

FN_BUTTON FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style) {
    std::fprintf(stderr, "%s\n%s\n", shr_to_bytes(caption, SHR_UTF8).c_str(),
                 shr_to_bytes(text, SHR_UTF8).c_str());
    const std::span<const FN_BUTTON> buttons = FN_BoxButtons(style);
    // Style 0x104 asks for set 4, Yes and No, with position 1 preferred, so the answer is
    // FN_BOX_NO. A position beyond the set falls back to its first button.
    const uint32_t preferred = style >> 8 & 0xF;
    return buttons[preferred < buttons.size() ? preferred : 0];
}
