// Japanese text, and the encoded words of headers. GMime loses the rest of a text behind a word whose data
// are padded, writes words of any length, and doesn't know the characters that code page 932 adds to the
// standards, such as circled digits.
#include "mail/module/mail_parts.h"
#include "shr/text/shr_text.h"

#include <gmime/gmime.h>

namespace {

constexpr uint32_t CODE_PAGE = 932;
constexpr std::string_view NAMES_OF_CODE_PAGE[] = {"shift_jis", "x-sjis", "sjis", "windows-31j", "cp932"};
constexpr std::string_view BLANKS = " \t\r\n";

// ISO-2022-JP with its two-byte characters where code page 932 has them.
std::string to_code_page(std::string_view bytes) {
    constexpr char ESCAPE = 0x1B;
    constexpr size_t MARK_SIZE = 3; // An escape and two letters begin another set of characters.
    enum { Single, Kana, Double } set = Single;
    std::string out;
    while (!bytes.empty()) {
        const uint8_t first = bytes[0];
        const uint8_t second = bytes.size() > 1 ? bytes[1] : 0;
        if (first == ESCAPE && bytes.size() >= MARK_SIZE) {
            set = second == '$' ? Double : bytes[2] == 'I' ? Kana : Single;
            bytes.remove_prefix(MARK_SIZE);
        } else if (set == Double && first > ' ' && second > ' ') {
            // Two rows of 94 characters share a lead byte, and the trail bytes leave out 0x7F.
            out += static_cast<char>((first - 1) / 2 + (first < 0x5F ? 0x71 : 0xB1));
            out += static_cast<char>(first % 2 == 0 ? second + 0x7E : second + (second < 0x60 ? 0x1F : 0x20));
            bytes.remove_prefix(2);
        } else {
            out += static_cast<char>(set == Kana && first > ' ' ? first | 0x80 : first);
            bytes.remove_prefix(1);
        }
    }
    return out;
}

struct Word {
    std::string charset;
    std::string bytes;
    size_t length = 0; // in the header; 0 when there is no word
};

std::string decoded(std::string data, GMimeContentEncoding encoding) {
    if (encoding == GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE)
        std::ranges::replace(data, '_', ' ');
    GMimeEncoding state;
    g_mime_encoding_init_decode(&state, encoding);
    std::string bytes(g_mime_encoding_outlen(&state, data.size()), '\0');
    bytes.resize(g_mime_encoding_step(&state, data.data(), data.size(), bytes.data()));
    return bytes;
}

// The word with which the text begins: "=?charset?B?data?=", or the same with a Q.
Word word_at(std::string_view text) {
    constexpr std::string_view BEGINNING = "=?", END = "?=";
    constexpr size_t ENCODING_SIZE = 3;
    const size_t charset_end = text.find('?', BEGINNING.size());
    if (!text.starts_with(BEGINNING) || charset_end == text.npos)
        return {};
    const std::string_view encoding = text.substr(charset_end, ENCODING_SIZE);
    const bool is_quoted = encoding == "?Q?" || encoding == "?q?";
    const size_t data = charset_end + ENCODING_SIZE;
    const size_t data_end = text.find('?', data);
    if (!(is_quoted || encoding == "?B?" || encoding == "?b?") || data_end == text.npos ||
        !text.substr(data_end).starts_with(END))
        return {};
    return {std::string(text.substr(BEGINNING.size(), charset_end - BEGINNING.size())),
            decoded(std::string(text.substr(data, data_end - data)),
                    is_quoted ? GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE : GMIME_CONTENT_ENCODING_BASE64),
            data_end + END.size()};
}

std::string encoded(const Word& word) {
    const std::optional<std::u16string> text = japanese_text(word.bytes, word.charset);
    std::string out = "=?" + (text ? "utf-8" : word.charset) + "?Q?";
    for (const char byte : text ? shr_to_utf8(*text) : word.bytes) {
        constexpr char DIGITS[] = "0123456789ABCDEF";
        out += {'=', DIGITS[static_cast<uint8_t>(byte) >> 4], DIGITS[byte & 0xF]};
    }
    return out + "?=";
}

} // namespace

std::optional<std::u16string> japanese_text(std::string_view bytes, std::string_view charset) {
    constexpr std::string_view RARE_SET = "\x1B$("; // JIS X 0212, which the code page lacks
    const Owned<char, g_free> name(g_ascii_strdown(charset.data(), charset.size()));
    if (std::ranges::find(NAMES_OF_CODE_PAGE, name.get()) != std::end(NAMES_OF_CODE_PAGE))
        return shr_to_wide(bytes, CODE_PAGE);
    if (name.get() == std::string_view("iso-2022-jp") && bytes.find(RARE_SET) == bytes.npos)
        return shr_to_wide(to_code_page(bytes), CODE_PAGE);
    return std::nullopt;
}

std::string with_plain_words(std::string_view header) {
    std::string out;
    while (!header.empty()) {
        Word word = word_at(header);
        if (word.length == 0) {
            const size_t next = std::min(header.find("=?", 1), header.size());
            out += header.substr(0, next);
            header.remove_prefix(next);
            continue;
        }
        header.remove_prefix(word.length);
        // A character may begin in one word and end in the next, and the blanks between them don't count.
        for (;;) {
            const size_t blanks = std::min(header.find_first_not_of(BLANKS), header.size());
            const Word next = word_at(header.substr(blanks));
            if (next.length == 0 || next.charset != word.charset)
                break;
            word.bytes += next.bytes;
            header.remove_prefix(blanks + next.length);
        }
        out += encoded(word);
    }
    return out;
}

// The words of one text are parted by blanks that don't count. Each has whole characters.
std::string with_short_words(std::string_view header, std::string_view line_end) {
    constexpr size_t LONGEST = 75;
    constexpr size_t BYTES = 39; // They fit behind the name of a header too.
    const auto is_within_character = [](char byte) {
        return (byte & 0xC0) == 0x80;
    };
    std::string out;
    while (!header.empty()) {
        const Word word = word_at(header);
        const size_t next = word.length ? word.length : std::min(header.find("=?", 1), header.size());
        if (word.length <= LONGEST) {
            out += header.substr(0, next);
        } else {
            for (size_t start = 0, end; start < word.bytes.size(); start = end) {
                end = std::min(start + BYTES, word.bytes.size());
                size_t whole = end;
                while (whole > start && whole < word.bytes.size() && is_within_character(word.bytes[whole]))
                    --whole;
                if (whole > start) // People may have typed a word that holds no text.
                    end = whole;
                const Owned<char, g_free> data(
                    g_base64_encode(reinterpret_cast<const guchar*>(&word.bytes[start]), end - start));
                out += start > 0 ? std::string(line_end) + ' ' : "";
                out += "=?" + word.charset + "?B?" + data.get() + "?=";
            }
        }
        header.remove_prefix(next);
    }
    return out;
}
