// The functions on text that count bytes of the code page. None but ReplaceA ever splits a character. A text
// that has no such form is cut as if it were empty.
#include "builtins/values/fnstring.h"
#include "shr/files/shr_cut.h"
#include "shr/text/shr_text.h"

// Nothing comes back when the text has no form in the code page. The callers choose what that
// means: fnLenA and fnPosA answer -1, the others go on as with an empty text.
static std::optional<std::string> byte_form(FnText text) {
    return shr_wide_to_bytes(text, shr_code_page());
}

static std::u16string text_of(FnBytes bytes) {
    return shr_to_wide(bytes, shr_code_page());
}

// The whole characters among `count` bytes, from a character's beginning on.
static std::u16string characters_in(FnBytes bytes, size_t offset, size_t count) {
    // The end is rounded down to a character's beginning, so a character that the count cuts in
    // two is left out. With two characters of two bytes each, offset 0 and count 3, the end moves
    // from 3 to 2 and one character remains. The offset must be a boundary within the bytes, as
    // substr throws beyond the end.
    return text_of(bytes.substr(0, shr_boundary_at_or_before(bytes, offset + count)).substr(offset));
}

// --- Characters and lengths --------------------------------------------------------------------------------

static std::optional<uint8_t> first_byte(char16_t character) {
    const std::optional<std::string> bytes = byte_form({&character, 1});
    return bytes && !bytes->empty() ? std::optional<uint8_t>(bytes->front()) : std::nullopt;
}

static std::optional<char16_t> character_of_byte(uint8_t byte) {
    const auto text = shr_bytes_to_wide(std::string(1, static_cast<char>(byte)), shr_code_page());
    return text && !text->empty() ? std::optional(text->front()) : std::nullopt;
}

uint32_t fnAscA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](char16_t first) -> int16_t {
        // A character of two bytes gives its first byte only. The result is an int16_t so that -1
        // stands apart from the bytes 0 to 255.
        const std::optional<uint8_t> byte = first_byte(first);
        return byte ? *byte : -1;
    });
}

uint32_t fnCharA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnValue value) -> char16_t {
        const char16_t unit = fn_character_of(value);
        const auto low = static_cast<uint8_t>(unit);
        // A number up to 255 is a byte of the code page, and stays as it is if that byte alone is
        // no character. Of a larger one the low byte is kept and its sign extended: 0x0141 gives
        // 0x0041, but 0x01E9 gives 0xFFE9.
        if (value.is_number())
            return unit == low ? character_of_byte(low).value_or(unit) : static_cast<int8_t>(low);
        if (value.type() != OB_STRING)
            return unit;
        // A text goes through the first byte of its first character, so one of two bytes doesn't
        // come back whole.
        return character_of_byte(first_byte(unit).value_or(0)).value_or(0);
    });
}

uint32_t fnLenA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnValue value) {
        if (!fn_has_length(ctx, value))
            return 0;
        if (value.type() == OB_BINARY)
            return static_cast<int32_t>(value.as<FnBytes>().size());
        const std::optional<std::string> bytes = byte_form(value.as<FnText>());
        return bytes ? static_cast<int32_t>(bytes->size()) : -1;
    });
}

uint32_t fnFillA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnText text, int32_t count) {
        const std::string bytes = byte_form(text).value_or("");
        // This also keeps the divisions by bytes.size() below from dividing by zero.
        if (bytes.empty())
            return fn_new_text(ctx, 0);
        const std::u16string whole = text_of(bytes);
        const size_t rest = characters_in(bytes, 0, fn_count(count) % bytes.size()).size();
        // The length is counted in characters here, though the caller gave bytes. For 7 bytes of a
        // text with 4 bytes and 2 characters, one full round gives 2 characters, and the 3 bytes
        // left over hold 1 more, 3 in all.
        return fn_repeat(ctx, whole, fn_count(count) / bytes.size() * whole.size() + rest);
    });
}

// --- Cutting -----------------------------------------------------------------------------------------------

uint32_t fnLeftA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, int32_t count) {
        const std::optional<std::string> bytes = byte_form(text);
        // A text that fits is returned as it came, without the way through the code page and back.
        if (bytes && fn_count(count) >= bytes->size())
            return std::u16string(text);
        return bytes ? characters_in(*bytes, 0, fn_count(count)) : u"";
    });
}

uint32_t fnRightA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, int32_t count) {
        const std::string bytes = byte_form(text).value_or("");
        // The count is limited to the size, or the subtraction would wrap round. The start is then
        // rounded up, so a character cut by it is left out: 3 bytes of two double-byte characters
        // give offset 1, boundary 2 and one character.
        const size_t offset = bytes.size() - std::min(fn_count(count), bytes.size());
        return text_of(FnBytes(bytes).substr(shr_boundary_at_or_after(bytes, offset)));
    });
}

uint32_t fnMidA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, int32_t start, std::optional<int32_t> length) {
        const std::string bytes = byte_form(text).value_or("");
        // A start inside a character moves back to its beginning, and the length counts from
        // there, not from the start that was asked for. Without a length the rest of the text is
        // taken.
        return characters_in(bytes, shr_boundary_at_or_before(bytes, fn_offset(start)),
                             fn_count(length.value_or(INT32_MAX)));
    });
}

uint32_t fnReplaceA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, int32_t start, int32_t count, FnText replacement) {
        std::optional<std::string> bytes = byte_form(text);
        if (!bytes)
            return std::u16string();
        // std::string::replace throws for a start beyond the end, so the start is limited to the
        // size and the replacement is then appended. A count that is too large is cut by replace
        // itself.
        return text_of(bytes->replace(std::min(fn_offset(start), bytes->size()), fn_count(count),
                                      shr_to_bytes(replacement, shr_code_page())));
    });
}

// --- Searching ---------------------------------------------------------------------------------------------
// The second byte of a character can look like a character of its own, and is no occurrence of that.

static bool begins_character(FnBytes bytes, size_t offset) {
    return shr_boundary_at_or_before(bytes, offset) == offset;
}

uint32_t fnPosA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, FnText search, std::optional<int32_t> start) {
        const std::optional<std::string> bytes = byte_form(text);
        const std::string wanted = byte_form(search).value_or("");
        // The start is checked before the text, so a start below 1 gives 0 even for a text without
        // a byte form.
        if (start.value_or(1) < 1)
            return 0;
        if (!bytes)
            return -1;
        // An empty text to search for is kept from find, which would report it at the start
        // position.
        size_t found = wanted.empty() ? FnBytes::npos : bytes->find(wanted, fn_offset(start.value_or(1)));
        // After a false hit the search moves on by one byte, not by the length of the wanted text,
        // since a true occurrence can overlap the false one.
        while (found != FnBytes::npos && !begins_character(*bytes, found))
            found = bytes->find(wanted, found + 1);
        return fn_position(found);
    });
}

uint32_t fnLastPosA(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText text, FnText search, std::optional<int32_t> end) {
        const std::string bytes = byte_form(text).value_or(""), wanted = byte_form(search).value_or("");
        // An occurrence must end within the first `end` bytes, not just begin there.
        const FnBytes searched = FnBytes(bytes).substr(0, fn_count(end.value_or(INT32_MAX)));
        size_t found = wanted.empty() ? FnBytes::npos : searched.rfind(wanted);
        // Offset 0 begins a character, so found is above 0 inside the loop and found - 1 can't
        // wrap round. The offsets hold for both views, as both start at the first byte.
        while (found != FnBytes::npos && !begins_character(bytes, found))
            found = searched.rfind(wanted, found - 1);
        return fn_position(found);
    });
}
