/*
 * Searches and trims UTF-16 text and finds character boundaries in byte text, giving views,
 * pointers or offsets into what the caller owns. Prefixes and searches share one scan for a unit
 * or the terminator, which handles 16 bytes at a time where SSE2 is there. The boundary functions
 * move an offset until it is no longer inside a character of the current code page.
 */
#include "shr/files/shr_cut.h"

#include "shr/text/shr_text.h"

#include <algorithm>
#include <bit>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

// The offset of the first `wanted` unit or of the terminator, but at most `limit`. It reads as shr_str_length
// does.
static size_t scan(const char16_t* text, char16_t wanted, size_t limit) {
#if defined(__SSE2__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // Aligned blocks of 16 bytes don't cross a page, so reading a little before the text or past
    // its terminator can't fault. Text at an odd address and a limit of 0 are left to the plain
    // loop below.
    if (const auto start = reinterpret_cast<uintptr_t>(text); limit && start % sizeof *text == 0) {
        const auto ending_bytes = [wanted](uintptr_t address) {
            const __m128i units = _mm_load_si128(reinterpret_cast<const __m128i*>(address));
            return static_cast<uint32_t>(_mm_movemask_epi8(
                _mm_or_si128(_mm_cmpeq_epi16(units, _mm_setzero_si128()),
                             _mm_cmpeq_epi16(units, _mm_set1_epi16(static_cast<short>(wanted))))));
        };
        uintptr_t block = start - start % 16;
        // Drops matches that lie before the text: when it starts 6 bytes into the block, the
        // lowest 6 bits are cleared.
        uint32_t ends = ending_bytes(block) & ~0u << start % 16;
        while (!ends) {
            // Tested before the next load, so that a block wholly beyond the limit isn't read.
            if (((block += 16) - start) / sizeof *text >= limit)
                return limit;
            ends = ending_bytes(block);
        }
        // Both bytes of a matching unit are set, so the lowest bit gives its start. It may still
        // lie beyond the limit, hence the minimum.
        return std::min((block + static_cast<uint32_t>(std::countr_zero(ends)) - start) / sizeof *text,
                        limit);
    }
#endif
    size_t offset = 0;
    while (offset < limit && text[offset] && text[offset] != wanted)
        ++offset;
    return offset;
}

static bool is_space(char16_t unit, bool all_spaces) {
    constexpr std::u16string_view OTHERS = u"\t\n\v\f\r\x85\u00A0\u1680\u2028\u2029\u202F\u205F\u3000\uFEFF";
    return unit == u' ' ||
           (all_spaces && ((unit >= 0x2000 && unit <= 0x200B) || OTHERS.find(unit) != OTHERS.npos));
}

std::u16string_view shr_str_prefix(const char16_t* text, size_t count) {
    return {text, scan(text, 0, count)};
}

const char16_t* shr_str_find(const char16_t* text, std::u16string_view wanted) {
    if (wanted.empty())
        return nullptr;
    // Jumps from one occurrence of the first unit to the next. A comparison near the end stops at
    // the terminator, which differs from any wanted unit but zero.
    for (; *(text += scan(text, wanted[0], SIZE_MAX)); ++text) {
        if (std::mismatch(wanted.begin(), wanted.end(), text).first == wanted.end())
            return text;
    }
    return nullptr;
}

std::u16string_view shr_str_trim_left(std::u16string_view text, bool all_spaces) {
    while (!text.empty() && is_space(text.front(), all_spaces))
        text.remove_prefix(1);
    return text;
}

std::u16string_view shr_str_trim_right(std::u16string_view text, bool all_spaces) {
    while (!text.empty() && is_space(text.back(), all_spaces))
        text.remove_suffix(1);
    return text;
}

std::u16string_view shr_str_trim(std::u16string_view text, bool all_spaces) {
    return shr_str_trim_right(shr_str_trim_left(text, all_spaces), all_spaces);
}

static bool is_inside_character(std::string_view bytes, size_t offset) {
    if (offset >= bytes.size())
        return false;
    if (shr_code_page() == SHR_UTF8)
        return offset > 0 && (bytes[offset] & 0xC0) == 0x80;
    // A second byte may look like a first one, but a byte that doesn't always ends a character.
    size_t run = 0;
    // Counts the bytes before the offset that could be first ones. An odd run means that the last
    // of them begins a character here: with two such bytes from the start of the text, offset 1 is
    // inside and offset 2 is a boundary.
    while (run < offset && shr_is_lead_byte(static_cast<uint8_t>(bytes[offset - run - 1])))
        ++run;
    return run % 2;
}

// Ends at 0 at the latest, which is inside no character; an offset past the end becomes the size.
size_t shr_boundary_at_or_before(std::string_view bytes, size_t offset) {
    while (is_inside_character(bytes, offset))
        --offset;
    return std::min(offset, bytes.size());
}

size_t shr_boundary_at_or_after(std::string_view bytes, size_t offset) {
    while (is_inside_character(bytes, offset))
        ++offset;
    return std::min(offset, bytes.size());
}
