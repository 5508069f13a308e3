// Tests of values, and other small functions that need nothing but their arguments.
#include "engine/calls/fncall.h"
#include "shr/text/shr_bidi.h"
#include "shr/values/shr_scan.h"

#include <algorithm>

uint32_t fnIsNull(COB_THIS* ctx, uint32_t) {
    // FnNullable brings the null flag along with the value, and only the flag is used.
    return fn_call(ctx, [](FnNullable<FnValue> value) { return value.null; });
}

uint32_t fnIsNumber(COB_THIS* ctx, uint32_t) {
    // The argument is taken as text, so what counts is how it is written.
    return fn_call(ctx, [](FnText text) { return shr_is_number_text(text); });
}

uint32_t fnIsDate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text) { return shr_is_moment_text(text, SHR_DATE); });
}

uint32_t fnIsTime(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text) { return shr_is_moment_text(text, SHR_TIME); });
}

uint32_t fnRgb(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int16_t red, int16_t green, int16_t blue) -> int32_t {
        // Red is the lowest byte: 255, 128, 0 gives 255 + 128 * 256 = 33023. The masks keep a
        // colour out of its neighbours' bits, so 256 counts as 0 and -1 as 255.
        return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16;
    });
}

// --- Text that runs from right to left ---------------------------------------------------------------------
// The functions for Arabic and for Hebrew don't tell the two apart.

// A character of two units stays whole.
static std::u16string reversed(FnText text) {
    // Reversing unit by unit turns surrogate pairs around as well; the loop below puts them right.
    // Combining marks aren't looked after and end up before their letter.
    std::u16string result(text.rbegin(), text.rend());
    for (size_t i = 1; i < result.size(); ++i) {
        // A low surrogate followed by a high one is a pair turned around: 0xDE00 0xD83D goes back
        // to 0xD83D 0xDE00.
        if ((result[i - 1] & 0xFC00) == 0xDC00 && (result[i] & 0xFC00) == 0xD800) {
            std::swap(result[i - 1], result[i]);
            // Steps over the mended pair, or a stray high surrogate after it would be swapped into
            // it.
            ++i;
        }
    }
    return result;
}

uint32_t fnReverse(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, reversed);
}

static bool begins_right_to_left(const char16_t* text) {
    // Only the first unit decides; in an empty text that is the terminator.
    return shr_bidi_text_test(*text);
}

static bool is_all_right_to_left(FnText text) {
    // An empty text passes, as all_of finds nothing against it.
    return std::ranges::all_of(text, shr_bidi_text_test);
}

static bool is_right_to_left_and_digits(FnText text) {
    // Digits alone are enough, so "123" passes without any letter, and so does an empty text.
    return std::ranges::all_of(
        text, [](char16_t unit) { return shr_bidi_text_test(unit) || (unit >= u'0' && unit <= u'9'); });
}

static bool has_right_to_left(FnText text) {
    // One such unit anywhere is enough; an empty text has none and gives false.
    return std::ranges::any_of(text, shr_bidi_text_test);
}

uint32_t fnIsArabic(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, begins_right_to_left);
}

uint32_t fnIsHebrew(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, begins_right_to_left);
}

uint32_t fnIsAllArabic(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, is_all_right_to_left);
}

uint32_t fnIsAllHebrew(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, is_all_right_to_left);
}

uint32_t fnIsArabicAndNumbers(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, is_right_to_left_and_digits);
}

uint32_t fnIsHebrewAndNumbers(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, is_right_to_left_and_digits);
}

uint32_t fnAnyArabic(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, has_right_to_left);
}

uint32_t fnAnyHebrew(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, has_right_to_left);
}
