// Parts of texts, found without copying anything.
#pragma once

#include <string_view>

// The first `count` units, or all when there are fewer; what lies beyond them isn't read.
std::u16string_view shr_str_prefix(const char16_t* text, size_t count);
// The first occurrence, or null; an empty text occurs nowhere.
const char16_t* shr_str_find(const char16_t* text, std::u16string_view wanted);

// Without the blanks at the ends; with `all_spaces` also without tabs, line ends and the spaces of all
// scripts.
std::u16string_view shr_str_trim_left(std::u16string_view text, bool all_spaces);
std::u16string_view shr_str_trim_right(std::u16string_view text, bool all_spaces);
std::u16string_view shr_str_trim(std::u16string_view text, bool all_spaces);

// In byte text of the current code page: the nearest offset at which a character begins or the text ends.
size_t shr_boundary_at_or_before(std::string_view bytes, size_t offset);
size_t shr_boundary_at_or_after(std::string_view bytes, size_t offset);
