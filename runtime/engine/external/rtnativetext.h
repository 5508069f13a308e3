// The texts and characters of one call of an external function: UTF-16, or with the qualifier "ansi" bytes of
// the code page.
//
// The function works on a UTF-16 text where it is. Of a text in bytes it gets a copy with as much room as the
// text itself has, which can be taken back into the text afterwards.
#pragma once

#include "kx_context.h"

#include <list>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

std::string rt_char_to_bytes(char16_t character); // one byte at least
// Takes the first character off the bytes; nothing, and one byte, when they begin with none.
std::optional<char16_t> rt_take_char(std::string_view& bytes);

class NativeTexts {
public:
    NativeTexts(COB_THIS* ctx, bool ansi) : ansi(ansi), ctx_(ctx) {}
    ~NativeTexts();
    NativeTexts(const NativeTexts&) = delete;
    NativeTexts& operator=(const NativeTexts&) = delete;

    const bool ansi;

    // What the function gets for a text, which may be null.
    const void* lend(char16_t* text);
    // The same for a text that must stay as it is, which may have zeros within.
    const void* lend_copy(std::u16string text);

    bool is_lent_as(const char16_t* text, const void* address) const;
    // Brings what the function made of its copy into the text, as far as that has room. Bytes that are no
    // character end it, or with `replace` become question marks.
    void take_back(char16_t* text, bool replace = false) const;

    // A text of the function's: empty for a null address, nothing when it can't be read.
    std::optional<std::u16string> read(const void* address) const;

    // Frees the cell's text when the call is over: the function may have put its address elsewhere too.
    void retire(OBDATA* cell);

private:
    struct Loan {
        std::string bytes;
        std::string given;
        size_t capacity; // of the text, in characters
    };

    COB_THIS* ctx_;
    std::unordered_map<const char16_t*, Loan> loans_;
    std::list<std::u16string> copies_;
    std::vector<OBDATA> retired_;
};
