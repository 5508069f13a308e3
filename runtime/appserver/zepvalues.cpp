/*
 * Converts texts between UTF-16 and the current code page, and manages the client library's memory
 * behind ZepString.
 */
#include "appserver/zepvalues.h"

#include "shr/text/shr_text.h"

std::string zep_to_bytes(std::u16string_view text) {
    std::optional<std::string> bytes = shr_wide_to_bytes(text, shr_code_page());
    if (bytes)
        return std::move(*bytes);
    std::u16string_view character;
    do {
        // A surrogate pair counts as one character: 0xD83D & 0xFC00 is 0xD800, so two units are
        // tested together.
        const bool is_pair = (text[0] & 0xFC00) == 0xD800 && text.size() > 1;
        character = text.substr(0, is_pair ? 2 : 1);
        text.remove_prefix(character.size());
    } while (!text.empty() && shr_wide_to_bytes(character, shr_code_page()));
    throw ZepMissingCharacter(character);
}

ZepString::ZepString(const char* text) : text_(text ? zep_library().ZepString_dup(text) : nullptr) {
    if (text && !text_)
        throw CORBA_NO_MEMORY();
}

ZepString ZepString::message(std::u16string_view text) {
    return shr_to_bytes(text, shr_code_page()).c_str();
}

// Takes the block over without a copy. It must come from the client library, whose ZepMemory__free
// later gets it.
ZepString ZepString::adopt(char* block) {
    ZepString string;
    string.text_ = block;
    return string;
}

ZepString::~ZepString() {
    if (text_)
        zep_library().ZepMemory__free(text_, 1);
}

std::u16string ZepString::wide() const {
    return shr_to_wide(view(), shr_code_page());
}

// The old text is freed first, because read_string is given the pointer itself to fill.
void ZepString::read_from(ZepStream* stream) {
    *this = {};
    stream->ops->read_string(stream, &text_, nullptr);
}
