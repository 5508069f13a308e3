/*
 * Cuts RTF bytes into tokens one at a time, and each call moves the caller's view past what it
 * took. The first byte picks the path: a brace is a token of its own, a backslash leads to a word,
 * a sign or binary data, and other bytes stand for themselves. Text taken from the input is
 * viewed, not copied, so the bytes must outlive the tokens.
 */
#include "rtc/formats/rtc_rtf_tokens.h"

#include <charconv>

namespace rtc {

namespace {

std::string_view take(std::string_view& bytes, size_t count) {
    const std::string_view taken = bytes.substr(0, count);
    bytes.remove_prefix(taken.size());
    return taken;
}

RtfToken byte_token(uint8_t byte) {
    return {RtfToken::Byte, {}, byte};
}

std::optional<RtfToken> take_symbol(std::string_view& bytes) {
    const std::string_view sign = take(bytes, 1);
    if (sign == "\\" || sign == "{" || sign == "}")
        return byte_token(sign.front());
    if (sign == "\r" || sign == "\n")
        return RtfToken{RtfToken::Word, "par"};
    if (sign != "'")
        return sign.empty() ? std::nullopt : std::optional(RtfToken{RtfToken::Word, sign});
    const std::string_view digits = take(bytes, 2);
    uint8_t byte = 0;
    // Both digits must be read: `\'4` at the end, or `\'4g`, stops short of two and gives no
    // token.
    const bool is_whole = std::from_chars(digits.begin(), digits.end(), byte, 16).ptr == digits.begin() + 2;
    return is_whole ? std::optional(byte_token(byte)) : std::nullopt;
}

std::optional<RtfToken> take_word(std::string_view& bytes) {
    constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    RtfToken token = {RtfToken::Word, take(bytes, bytes.find_first_not_of(LETTERS))};
    if (token.text.empty())
        return take_symbol(bytes);
    int32_t number = 0; // One that is too long counts as 0.
    if (const char* end = std::from_chars(bytes.begin(), bytes.end(), number).ptr; end != bytes.begin()) {
        token.number = number;
        take(bytes, end - bytes.begin());
    }
    // Just one blank ends a word and goes with it; a second one is text.
    take(bytes, bytes.starts_with(' '));
    if (token.text != "bin")
        return token;
    // A negative length turns into a huge unsigned one, so it fails here like one that runs past
    // the end.
    if (static_cast<uint32_t>(number) > bytes.size())
        return std::nullopt;
    return RtfToken{RtfToken::Binary, take(bytes, static_cast<uint32_t>(number))};
}

} // namespace

std::optional<RtfToken> take_rtf_token(std::string_view& bytes) {
    take(bytes, bytes.find_first_not_of("\r\n"));
    if (bytes.empty())
        return std::nullopt;
    switch (const char first = take(bytes, 1).front()) {
    case '{': return RtfToken{RtfToken::Open};
    case '}': return RtfToken{RtfToken::Close};
    case '\\': return take_word(bytes);
    default: return byte_token(first);
    }
}

} // namespace rtc
