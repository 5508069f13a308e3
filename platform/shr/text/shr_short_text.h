// Texts of up to seven units, which the processor handles in one piece, with nothing to guess, and of up to
// fifteen, which take two. Most texts that scripts compare and pass around are so short.
//
// Such a read may pass the text's end, but not into the next page. The sanitizers would object: there nothing
// is short. The blocks of the heaps have room for one, however little was asked for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#if defined(__SSE2__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define SHR_HAS_SHORT_TEXTS
#include <emmintrin.h>
#endif

#ifdef SHR_HAS_SHORT_TEXTS

inline bool shr_can_read_ahead(const char16_t* text) {
    constexpr uintptr_t PAGE = 4096;
    return reinterpret_cast<uintptr_t>(text) % PAGE <= PAGE - sizeof(__m128i);
}
inline __m128i shr_read_ahead(const char16_t* text) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(text));
}
// A bit for each byte of the units that are the same in both.
inline uint32_t shr_same_bytes(__m128i a, __m128i b) {
    return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi16(a, b)));
}

#endif

// Whether both have the same units.
inline bool shr_same_text(const char16_t* a, const char16_t* b) {
#ifdef SHR_HAS_SHORT_TEXTS
    for (; shr_can_read_ahead(a) && shr_can_read_ahead(b); a += 8, b += 8) {
        const __m128i units = shr_read_ahead(a);
        const uint32_t same = shr_same_bytes(units, shr_read_ahead(b));
        const uint32_t stops = (same ^ 0xFFFF) | shr_same_bytes(units, _mm_setzero_si128());
        if (stops)
            return same & stops & -stops;
    }
#endif
    for (; *a == *b && *a; ++a)
        ++b;
    return *a == *b;
}

// SIZE_MAX for a text that isn't short.
inline size_t shr_short_length([[maybe_unused]] const char16_t* text) {
#ifdef SHR_HAS_SHORT_TEXTS
    for (size_t offset = 0; offset < 16 && shr_can_read_ahead(text + offset); offset += 8) {
        if (const uint32_t ends = shr_same_bytes(shr_read_ahead(text + offset), _mm_setzero_si128()))
            return offset + static_cast<size_t>(__builtin_ctz(ends)) / sizeof *text;
    }
#endif
    return SIZE_MAX;
}

// Copies so many units to where there is room for eight at least. All eight may be overwritten.
inline void shr_copy_units(char16_t* to, const char16_t* from, size_t count) {
#ifdef SHR_HAS_SHORT_TEXTS
    if (count <= 8 && shr_can_read_ahead(from))
        return _mm_storeu_si128(reinterpret_cast<__m128i*>(to), shr_read_ahead(from));
#endif
    std::memcpy(to, from, count * sizeof *to);
}

// How many units the texts have in common at their beginnings, or some fewer.
inline size_t shr_common_units([[maybe_unused]] const char16_t* a, [[maybe_unused]] const char16_t* b) {
    size_t count = 0;
#ifdef SHR_HAS_SHORT_TEXTS
    for (; shr_can_read_ahead(a + count) && shr_can_read_ahead(b + count); count += 8) {
        const __m128i units = shr_read_ahead(a + count);
        const uint32_t same = shr_same_bytes(units, shr_read_ahead(b + count));
        const uint32_t stops = (same ^ 0xFFFF) | shr_same_bytes(units, _mm_setzero_si128());
        if (stops)
            return count + static_cast<size_t>(__builtin_ctz(stops)) / sizeof *a;
    }
#endif
    return count;
}

// Copies a short text into a block of the heaps, which has room for it and is aligned as they all are. The
// result is its size in bytes with the terminator; 0, with no change, for a text that isn't short or needs
// more than `room`.
inline size_t shr_copy_short_text([[maybe_unused]] char16_t* block, [[maybe_unused]] size_t room,
                                  [[maybe_unused]] const char16_t* text) {
#ifdef SHR_HAS_SHORT_TEXTS
    if (shr_can_read_ahead(text)) {
        const __m128i units = shr_read_ahead(text);
        const uint32_t ends = shr_same_bytes(units, _mm_setzero_si128());
        const size_t size = static_cast<size_t>(__builtin_ctz(ends | 0x10000)) + sizeof *text;
        if (size <= sizeof units && size <= room) {
            _mm_store_si128(reinterpret_cast<__m128i*>(block), units);
            return size;
        }
        if (!ends && shr_can_read_ahead(text + 8)) {
            const uint32_t later_ends = shr_same_bytes(shr_read_ahead(text + 8), _mm_setzero_si128());
            const size_t whole =
                sizeof units + static_cast<size_t>(__builtin_ctz(later_ends | 0x10000)) + sizeof *text;
            if (later_ends && whole <= room) { // The second piece overlaps the first, and ends with the text.
                const size_t rest = whole / sizeof *text - 8;
                const __m128i last = shr_read_ahead(text + rest);
                _mm_store_si128(reinterpret_cast<__m128i*>(block), units);
                _mm_storeu_si128(reinterpret_cast<__m128i*>(block + rest), last);
                return whole;
            }
        }
    }
#endif
    return 0;
}
