#include "shr/text/shr_text.h"

#include <algorithm>
#include <bit>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace {

char16_t same_unit(char16_t unit) {
    return unit;
}

// The sign of the first difference between the images of both texts.
template <char16_t (*IMAGE)(char16_t)>
int compare(const char16_t* a, const char16_t* b) {
    for (;; ++a, ++b) {
        if (*a != *b) {
            const char16_t image_a = IMAGE(*a);
            const char16_t image_b = IMAGE(*b);
            if (image_a != image_b) {
                return image_a < image_b ? -1 : 1;
            }
        } else if (*a == 0) {
            return 0;
        }
    }
}

} // namespace

// Eight units at a time. An aligned read stays within the page of its first byte, so it may pass the text's
// ends; the sanitizers would object, and get the plain loop, which they can check.
size_t shr_str_length(const char16_t* text) {
#if defined(__SSE2__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    if (const auto start = reinterpret_cast<uintptr_t>(text); start % sizeof *text == 0) {
        constexpr uintptr_t SIZE = 16, LINE = 4 * SIZE;
        const auto compare = [](uintptr_t address) {
            const __m128i units = _mm_load_si128(reinterpret_cast<const __m128i*>(address));
            return _mm_cmpeq_epi16(units, _mm_setzero_si128());
        };
        const auto bits = [](__m128i zeros) {
            return static_cast<uint32_t>(_mm_movemask_epi8(zeros));
        };
        uintptr_t block = start - start % SIZE;
        uint32_t zeros = bits(compare(block)) & ~0u << start % SIZE;
        while (!zeros && (block + SIZE) % LINE)
            zeros = bits(compare(block += SIZE));
        if (!zeros) { // A long text goes by whole lines.
            block += SIZE;
            while (!bits(_mm_or_si128(_mm_or_si128(compare(block), compare(block + SIZE)),
                                      _mm_or_si128(compare(block + 2 * SIZE), compare(block + 3 * SIZE)))))
                block += LINE;
            while (!(zeros = bits(compare(block))))
                block += SIZE;
        }
        return (block + static_cast<uint32_t>(std::countr_zero(zeros)) - start) / sizeof *text;
    }
#endif
    return std::char_traits<char16_t>::length(text);
}

char16_t* shr_str_dup(ShrHeap* heap, const char16_t* text, ShrSubpool subpool) {
    const size_t bytes = (shr_str_length(text) + 1) * sizeof(char16_t);
    void* copy = shr_subpool_alloc(heap, bytes, subpool);
    return copy ? static_cast<char16_t*>(std::memcpy(copy, text, bytes)) : nullptr;
}

char16_t* shr_str_dup_plain(const char16_t* text) {
    const size_t bytes = (shr_str_length(text) + 1) * sizeof(char16_t);
    void* copy = shr_mem_new(bytes);
    return copy ? static_cast<char16_t*>(std::memcpy(copy, text, bytes)) : nullptr;
}

int shr_compare_units(const char16_t* a, const char16_t* b) {
    return compare<same_unit>(a, b);
}

int shr_compare_names(const char16_t* a, const char16_t* b) {
    return compare<shr_lower_ascii>(a, b);
}

int shr_compare_lowered(const char16_t* a, const char16_t* b) {
    return compare<shr_lower_unit>(a, b);
}

bool shr_names_equal(std::u16string_view a, std::u16string_view b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), [](char16_t x, char16_t y) {
               return shr_lower_ascii(x) == shr_lower_ascii(y);
           });
}
