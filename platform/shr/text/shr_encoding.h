// The four encodings in which applications keep text in files and blobs.
#pragma once

#include <cstdint>
#include <string>

class ShrEncoding {
public:
    enum Kind : uint16_t { ANSI, UTF16LE, UTF8, UTF16BE }; // ANSI is the current code page

    ShrEncoding(Kind kind) : kind_(kind) {}
    static ShrEncoding marked_in(std::string_view bytes); // ANSI unless they begin with a byte-order mark
    static constexpr size_t LONGEST_MARK = 3;
    static constexpr size_t LONGEST_CHARACTER = 4;

    Kind kind() const { return kind_; }
    bool is_known() const { return kind_ <= UTF16BE; }
    size_t unit_size() const { return kind_ == UTF16LE || kind_ == UTF16BE ? 2 : 1; }
    std::string_view mark() const;
    std::string_view without_mark(std::string_view bytes) const;

    // As shr_to_bytes and shr_to_wide; marks are neither added nor removed, and half a unit is dropped.
    std::string encode(std::u16string_view text) const;
    std::u16string decode(std::string_view bytes) const;

    // As many whole characters from the start as keep within both limits. Units are those of decoded text.
    std::string_view prefix(std::string_view bytes, size_t most_bytes, size_t most_units = SIZE_MAX) const;

    // CR, LF or both. Without one it has no size, and stands where the search can go on when there are more
    // bytes.
    struct LineEnd {
        size_t offset;
        size_t size;
        bool may_grow; // more bytes could bring one, or an LF for its CR
    };
    LineEnd find_line_end(std::string_view bytes, size_t from = 0) const;

private:
    char16_t unit_at(std::string_view bytes, size_t offset) const;
    size_t character_size(std::string_view bytes) const;

    Kind kind_;
};

// Bytes for which `is_special` holds, and "%", as "%" and two hexadecimal digits; and the way back.
std::string shr_percent_encode(std::string_view bytes, bool (*is_special)(uint8_t byte));
std::string shr_percent_decode(std::string_view text);
