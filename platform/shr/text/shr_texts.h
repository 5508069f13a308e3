// The engine's own texts for people: dialogs, menus, complaints. They come in the user's language, as LC_ALL,
// LC_MESSAGES or LANG names it: Japanese for "ja" and where no language is set ("C" or nothing), English for
// all others. It doesn't change while a program runs.
//
// A new text gets a row in shr_texts.inc. Run-time errors are no such texts: scripts read them, so they are
// those of include/kx_messages.inc in every locale. What a programmer is told of his own sources is in
// English.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

enum class ShrText : uint16_t {
#define SHR_TEXT(name, japanese, english) name,
#include "shr/text/shr_texts.inc"
#undef SHR_TEXT
};

bool shr_user_reads_japanese();
const char16_t* shr_text(ShrText text);

// Puts the parts into their places.
std::u16string shr_text(ShrText text, std::initializer_list<std::u16string_view> parts);
