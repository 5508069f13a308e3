// UTF-8 for those who convert many texts one after the other: the result replaces what the string held, and
// uses its room. The rules are those of shr_to_utf8 and shr_from_utf8 (shr_text.h).
#pragma once

#include <string>
#include <string_view>

void shr_encode_utf8(std::u16string_view text, std::string& bytes);
// The answer is false when the bytes are damaged, and the text then has U+FFFD in those places.
bool shr_decode_utf8(std::string_view bytes, std::u16string& text);
// Does the same in memory that has room for as many units as there are bytes, and moves `end` behind the
// text.
bool shr_decode_utf8(std::string_view bytes, char16_t*& end);
