// Texts on their way between the engine and native code of either width. Null stays null.
#pragma once

#include "shr/text/shr_text.h"

// It is a module's text in UTF-16, for as long as the object lives.
class KXWide {
public:
    explicit KXWide(const char16_t* text) : text_(text) {}
    explicit KXWide(const char* bytes)
        : copy_(bytes ? shr_to_wide(bytes, shr_code_page()) : u""), text_(bytes ? copy_.c_str() : nullptr) {}
    KXWide(const KXWide&) = delete;
    KXWide& operator=(const KXWide&) = delete;

    const char16_t* text() const { return text_; }

private:
    std::u16string copy_;
    const char16_t* text_;
};

// It is a name in the width that a module wants. The entries are declared with UTF-16 for both kinds.
class KXModuleText {
public:
    KXModuleText(const char16_t* name, bool is_unicode)
        : bytes_(is_unicode ? "" : shr_to_bytes(name, shr_code_page())),
          text_(is_unicode ? static_cast<const void*>(name) : bytes_.c_str()) {}
    KXModuleText(const KXModuleText&) = delete;
    KXModuleText& operator=(const KXModuleText&) = delete;

    const char16_t* text() const { return static_cast<const char16_t*>(text_); }

private:
    std::string bytes_;
    const void* text_;
};
