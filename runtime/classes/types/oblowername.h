// A type's name as the type tables have it: in lower case. Most names are so already, and then nothing is
// copied.
#pragma once

#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>

class LowerName {
public:
    explicit LowerName(const char16_t* name) : name_(name) {
        const std::u16string_view text = name;
        if (std::ranges::any_of(text, [](char16_t unit) { return unit != shr_lower_ascii(unit); })) {
            copy_ = text;
            std::ranges::transform(copy_, copy_.begin(), shr_lower_ascii);
            name_ = copy_.c_str();
        }
    }
    LowerName(const LowerName&) = delete;
    LowerName& operator=(const LowerName&) = delete;

    const char16_t* text() const { return name_; }

private:
    const char16_t* name_;
    std::u16string copy_;
};
