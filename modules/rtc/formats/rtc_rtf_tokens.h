// RTF, cut into its smallest parts.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace rtc {

struct RtfToken {
    enum Kind { Open, Close, Word, Byte, Binary } kind;
    std::string_view text = {};         // a word's name, which may be one sign; or binary data
    std::optional<int32_t> number = {}; // that follows a word; or the byte
};

// Takes one from the front. There is none at the end, nor where the bytes break off inside one.
std::optional<RtfToken> take_rtf_token(std::string_view& bytes);

} // namespace rtc
