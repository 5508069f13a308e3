// UTF-16 text: copies, comparisons, code pages, patterns. Text ends with a zero unit; null is allowed only
// where it is said.
#pragma once

#include "shr/memory/shr_memory.h"

#include <optional>
#include <string>
#include <string_view>

size_t shr_str_length(const char16_t* text);

char16_t* shr_str_dup(ShrHeap* heap, const char16_t* text, ShrSubpool subpool);
char16_t* shr_str_dup_plain(const char16_t* text); // ended with shr_mem_delete

// --- Comparisons: the sign of a - b ------------------------------------------------------------------------

int shr_compare_units(const char16_t* a, const char16_t* b);        // by code unit: names in stored tables
int shr_compare_names(const char16_t* a, const char16_t* b);        // the same with ASCII letters lowered
int shr_compare_lowered(const char16_t* a, const char16_t* b);      // both lowered unit by unit, all scripts
bool shr_names_equal(std::u16string_view a, std::u16string_view b); // ASCII letters folded

// The order in which people expect to find words: case decides only between words alike but for it (small
// letters first), punctuation stands before digits, digits before letters. 0 only for equal text. Null stands
// before all text and equals null.
int shr_collate(const char16_t* a, const char16_t* b);

char16_t shr_lower_unit(char16_t unit); // simple lower case; surrogates stay as they are
char16_t shr_upper_unit(char16_t unit);
constexpr char16_t shr_lower_ascii(char16_t unit) {
    return unit >= u'A' && unit <= u'Z' ? static_cast<char16_t>(unit + 32) : unit;
}

// --- Byte text ---------------------------------------------------------------------------------------------

// The code page of byte text in the language, 932 unless set; false for one that isn't known here. Set it
// before threads run.
constexpr uint32_t SHR_UTF8 = 65001;
[[nodiscard]] bool shr_set_code_page(uint32_t code_page);
uint32_t shr_code_page();

// Nothing when a character has no form in the code page, or the bytes are no text of it.
[[nodiscard]] std::optional<std::string> shr_wide_to_bytes(std::u16string_view text, uint32_t code_page);
[[nodiscard]] std::optional<std::u16string> shr_bytes_to_wide(std::string_view bytes, uint32_t code_page);

// Conversion never fails: what has no counterpart becomes "?" (bytes) or U+FFFD. A lone surrogate survives
// the way to UTF-8 and back as its three-byte form.
std::string shr_to_bytes(std::u16string_view text, uint32_t code_page);
std::u16string shr_to_wide(std::string_view bytes, uint32_t code_page);

bool shr_is_lead_byte(uint8_t byte); // the first byte of a double-byte character of the code page

// Scripts can cut a text within a character. What is left of it becomes U+FFFD, since others refuse a whole
// file for one such half.
void shr_replace_halves(std::u16string& text);

inline std::string shr_to_utf8(std::u16string_view text) {
    return shr_to_bytes(text, SHR_UTF8);
}
inline std::u16string shr_from_utf8(std::string_view bytes) {
    return shr_to_wide(bytes, SHR_UTF8);
}

// --- Patterns ----------------------------------------------------------------------------------------------

// Whether the pattern occurs anywhere in the text, ASCII case ignored: '.' any unit, '*' and '+' repeat what
// stands before them, '^' and '$' tie it to the start and the end, '\' takes the next unit as it is. A
// pattern that repeats nothing or ends in a lone '\' is found nowhere.
bool shr_pattern_found(const char16_t* pattern, const char16_t* text);
