// Where a caret may stand in a text, and where its words are. Positions are UTF-16 units.
#pragma once

#include <cstddef>

struct WsTextRange {
    size_t from = 0;
    size_t to = 0;

    bool operator==(const WsTextRange&) const = default;
    size_t length() const { return to - from; }
    bool empty() const { return from == to; }
};

class WsTextPlaces {
public:
    virtual size_t length() const = 0;
    virtual char16_t unit_at(size_t position) const = 0; // 0 from the end on
    virtual size_t next(size_t position) const = 0;
    virtual size_t previous(size_t position) const = 0;
    virtual WsTextRange line_around(size_t position) const = 0; // as it is shown, without its line end

    size_t snap(size_t position) const; // It is cut to the text, and out of a surrogate pair or a CR LF.
    size_t end_of_line(size_t position) const; // the last place that still belongs to the same line
    size_t next_word(size_t position) const;
    size_t previous_word(size_t position) const;
    WsTextRange word_at(size_t position) const;
    bool is_inside_word(size_t position) const;

protected:
    ~WsTextPlaces() = default;

    virtual bool concealed() const { return false; } // Then all is one word.

private:
    enum class Kind { Blank, Word, Mark, Hiragana, Katakana, Ideograph };

    Kind kind_at(size_t position) const;
};

constexpr bool ws_is_high_surrogate(char16_t unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}
constexpr bool ws_is_low_surrogate(char16_t unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}
