// UTF-16, as the engine has its text, and UTF-8, as the libraries have theirs. What is ill formed becomes
// U+FFFD.
#pragma once

#include <string>
#include <string_view>

// Takes the first character off a text that isn't empty.
char32_t take_character(std::u16string_view& text);
void append_utf8(std::string& bytes, char32_t character);

std::string to_utf8(std::u16string_view text);
std::u16string from_utf8(std::string_view bytes);
