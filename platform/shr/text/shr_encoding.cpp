#include "shr/text/shr_encoding.h"

#include "shr/text/shr_text.h"

#include <algorithm>
#include <bit>
#include <charconv>

ShrEncoding ShrEncoding::marked_in(std::string_view bytes) {
    for (const ShrEncoding encoding : {UTF16LE, UTF8, UTF16BE}) {
        if (bytes.starts_with(encoding.mark()))
            return encoding;
    }
    return ANSI;
}

std::string_view ShrEncoding::mark() const {
    switch (kind_) {
    case UTF16LE: return "\xFF\xFE";
    case UTF8: return "\xEF\xBB\xBF";
    case UTF16BE: return "\xFE\xFF";
    default: return "";
    }
}

std::string_view ShrEncoding::without_mark(std::string_view bytes) const {
    return bytes.substr(bytes.starts_with(mark()) ? mark().size() : 0);
}

char16_t ShrEncoding::unit_at(std::string_view bytes, size_t offset) const {
    const auto* at = reinterpret_cast<const uint8_t*>(bytes.data()) + offset;
    return static_cast<char16_t>(kind_ == UTF16LE   ? at[1] << 8 | at[0]
                                 : kind_ == UTF16BE ? at[0] << 8 | at[1]
                                                    : at[0]);
}

std::string ShrEncoding::encode(std::u16string_view text) const {
    if (unit_size() == 1)
        return shr_to_bytes(text, kind_ == UTF8 ? SHR_UTF8 : shr_code_page());
    const size_t high = kind_ == UTF16LE;
    std::string bytes(2 * text.size(), '\0');
    for (size_t i = 0; i < text.size(); ++i) {
        bytes[2 * i + high] = static_cast<char>(text[i] >> 8);
        bytes[2 * i + 1 - high] = static_cast<char>(text[i]);
    }
    return bytes;
}

std::u16string ShrEncoding::decode(std::string_view bytes) const {
    if (unit_size() == 1)
        return shr_to_wide(bytes, kind_ == UTF8 ? SHR_UTF8 : shr_code_page());
    std::u16string text(bytes.size() / 2, u'\0');
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = unit_at(bytes, 2 * i);
    return text;
}

// Of the first one, as far as it is there.
size_t ShrEncoding::character_size(std::string_view bytes) const {
    if (unit_size() == 2) {
        const bool is_pair =
            bytes.size() >= 4 && unit_at(bytes, 0) >> 10 == 0x36 && unit_at(bytes, 2) >> 10 == 0x37;
        return is_pair ? 4 : std::min<size_t>(2, bytes.size());
    }
    const auto first = static_cast<uint8_t>(bytes[0]);
    if (first < 0x80)
        return 1;
    if (kind_ != UTF8 && shr_code_page() != SHR_UTF8)
        return bytes.size() > 1 && shr_is_lead_byte(first) ? 2 : 1;
    const size_t most =
        std::min({static_cast<size_t>(std::countl_one(first)), LONGEST_CHARACTER, bytes.size()});
    size_t size = 1;
    while (size < most && (bytes[size] & 0xC0) == 0x80)
        ++size;
    return size;
}

std::string_view ShrEncoding::prefix(std::string_view bytes, size_t most_bytes, size_t most_units) const {
    if (bytes.size() <= std::min(most_bytes, most_units))
        return bytes;
    size_t taken = 0;
    for (size_t units = 0; taken < bytes.size();) {
        const size_t size = character_size(bytes.substr(taken));
        units += size == LONGEST_CHARACTER ? 2 : 1;
        if (taken + size > most_bytes || units > most_units)
            break;
        taken += size;
    }
    return bytes.substr(0, taken);
}

ShrEncoding::LineEnd ShrEncoding::find_line_end(std::string_view bytes, size_t from) const {
    const size_t step = unit_size();
    for (; from + step <= bytes.size(); from += step) {
        const char16_t unit = unit_at(bytes, from);
        if (unit == u'\n')
            return {from, step, false};
        if (unit == u'\r') {
            const bool is_last = from + 2 * step > bytes.size();
            return {from, !is_last && unit_at(bytes, from + step) == u'\n' ? 2 * step : step, is_last};
        }
    }
    return {from, 0, true};
}

// --- Escapes -----------------------------------------------------------------------------------------------

std::string shr_percent_encode(std::string_view bytes, bool (*is_special)(uint8_t)) {
    constexpr char DIGITS[] = "0123456789ABCDEF";
    std::string text;
    for (const char c : bytes) {
        const auto byte = static_cast<uint8_t>(c);
        if (c == '%' || is_special(byte))
            text += {'%', DIGITS[byte >> 4], DIGITS[byte & 0xF]};
        else
            text += c;
    }
    return text;
}

std::string shr_percent_decode(std::string_view text) {
    std::string bytes;
    while (!text.empty()) {
        auto byte = static_cast<uint8_t>(text[0]);
        const char* at = text.data();
        const bool is_escape =
            byte == '%' && text.size() >= 3 && std::from_chars(at + 1, at + 3, byte, 16).ptr == at + 3;
        bytes += is_escape ? static_cast<char>(byte) : text[0];
        text.remove_prefix(is_escape ? 3 : 1);
    }
    return bytes;
}
