#include "shr/text/shr_base64.h"

#include <cstdint>

namespace {

constexpr std::string_view DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint32_t DIGIT_BITS = 6, BYTE_BITS = 8;

} // namespace

std::string shr_to_base64(std::string_view bytes) {
    std::string text;
    uint32_t bits = 0, count = 0;
    for (const uint8_t byte : bytes) {
        bits = bits << BYTE_BITS | byte;
        for (count += BYTE_BITS; count >= DIGIT_BITS; count -= DIGIT_BITS)
            text += DIGITS[(bits >> (count - DIGIT_BITS)) % DIGITS.size()];
    }
    if (count)
        text += DIGITS[(bits << (DIGIT_BITS - count)) % DIGITS.size()];
    return text + std::string(-text.size() % 4, '=');
}

std::string shr_from_base64(std::string_view text) {
    std::string bytes;
    uint32_t bits = 0, count = 0;
    for (const char letter : text) {
        const size_t digit = DIGITS.find(letter);
        if (digit == DIGITS.npos)
            continue;
        bits = bits << DIGIT_BITS | digit;
        count += DIGIT_BITS;
        if (count >= BYTE_BITS) {
            count -= BYTE_BITS;
            bytes += char(bits >> count);
        }
    }
    return bytes;
}
