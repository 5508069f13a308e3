#include "shr/text/shr_texts.h"

#include "kx_settings.h"

#include <cstdlib>

namespace {

struct BothTexts {
    const char16_t* japanese;
    const char16_t* english;
};

constexpr BothTexts OWN_TEXTS[] = {
#define SHR_TEXT(name, japanese, english) {japanese, english},
#include "shr/text/shr_texts.inc"
#undef SHR_TEXT
};

bool locale_is_japanese() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", settings::language}) {
        const char* value = std::getenv(name);
        const std::string_view locale = value ? value : "";
        if (const std::string_view language = locale.substr(0, locale.find_first_of("_.@")); !locale.empty())
            return language.starts_with("ja") || language == "C" || language == "POSIX";
    }
    return true;
}

} // namespace

bool shr_user_reads_japanese() {
    static const bool japanese = locale_is_japanese();
    return japanese;
}

const char16_t* shr_text(ShrText text) {
    const BothTexts& row = OWN_TEXTS[static_cast<size_t>(text)];
    return shr_user_reads_japanese() ? row.japanese : row.english;
}

std::u16string shr_text(ShrText text, std::initializer_list<std::u16string_view> parts) {
    std::u16string out;
    for (const char16_t* unit = shr_text(text); *unit; ++unit) {
        const size_t part = unit[0] == u'{' && unit[1] ? unit[1] - u'1' : parts.size();
        if (part >= parts.size()) {
            out += *unit;
            continue;
        }
        out += parts.begin()[part];
        unit += 2; // the number and the closing brace
    }
    return out;
}
