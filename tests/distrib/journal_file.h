// The text of a log file of the distributed objects, in UTF-8.
#pragma once

#include "shr/text/shr_text.h"

#include <fstream>

inline std::string journal_file(const char* path) {
    std::ifstream file(path, std::ios::binary);
    std::u16string text;
    for (char16_t unit; file.read(reinterpret_cast<char*>(&unit), sizeof unit);)
        text += unit;
    return shr_to_utf8(text);
}
