/*
 * Takes UTF-16 apart one character at a time to write UTF-8, and leaves the way back to GLib,
 * which mends the bytes before it converts them.
 */
#include "ws/graphics/graphics_unicode.h"

#include "ws/graphics/graphics_parts.h"

namespace {

constexpr char32_t REPLACEMENT = 0xFFFD;
constexpr char32_t FIRST_HIGH_HALF = 0xD800;
constexpr char32_t FIRST_LOW_HALF = 0xDC00;
constexpr char32_t FIRST_PAIRED = 0x10000;
constexpr int HALF_BITS = 10;

bool is_half(char32_t unit, char32_t first) {
    return unit >> HALF_BITS == first >> HALF_BITS;
}

} // namespace

char32_t take_character(std::u16string_view& text) {
    const char32_t unit = text.front();
    text.remove_prefix(1);
    // A high half without a low half after it takes just itself off the text, so the unit that
    // follows is still read as a character.
    if (!is_half(unit, FIRST_HIGH_HALF) || text.empty() || !is_half(text.front(), FIRST_LOW_HALF))
        return is_half(unit, FIRST_HIGH_HALF) || is_half(unit, FIRST_LOW_HALF) ? REPLACEMENT : unit;
    const char32_t low = text.front();
    text.remove_prefix(1);
    // The units D83D DE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    return FIRST_PAIRED + ((unit - FIRST_HIGH_HALF) << HALF_BITS) + (low - FIRST_LOW_HALF);
}

void append_utf8(std::string& bytes, char32_t character) {
    char room[6];
    bytes.append(room, g_unichar_to_utf8(character, room));
}

std::string to_utf8(std::u16string_view text) {
    std::string bytes;
    while (!text.empty())
        append_utf8(bytes, take_character(text));
    return bytes;
}

std::u16string from_utf8(std::string_view bytes) {
    if (bytes.empty())
        return {};
    // Mending comes first, because g_utf8_to_utf16 gives null for ill formed bytes.
    const Owned<char, g_free> valid(g_utf8_make_valid(bytes.data(), bytes.size()));
    long length = 0;
    const Owned<gunichar2, g_free> units(g_utf8_to_utf16(valid.get(), -1, nullptr, &length, nullptr));
    return std::u16string(units.get(), units.get() + length);
}
