// Source text cut into tokens. Comments and joined line ends vanish here; what can't be read becomes a token
// too, which the parser reports when it comes to it.
#pragma once

#include "cmp/cm_errors.h"

namespace cm {

struct Token {
    enum Kind : uint8_t {
        Word,      // in lower case
        EnumValue, // without its "!"
        Symbol,
        Number,
        String, // its characters, escapes resolved
        Date,
        Time,
        Bad, // the text tells why
        LineEnd,
        End,
    };
    Kind kind = End;
    Position at;
    Text text;

    bool is(TextView spelling) const { return (kind == Word || kind == Symbol) && text == spelling; }
    bool is_any(std::initializer_list<TextView> spellings) const;
    bool ends_statement() const { return kind == LineEnd || kind == End || is(u";"); }
};

bool is_reserved(TextView word); // in lower case
Text lower_case(TextView text);

class Scanner {
public:
    Scanner(TextView text, uint32_t first_line) : text_(text), line_(first_line) {}
    Token next();

private:
    char16_t peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : u'\0'; }
    Position position() const { return {line_, static_cast<uint32_t>(at_ - line_start_ + 1)}; }
    void advance();
    void skip_blanks();
    bool skip_block_comment();
    bool skip_line_joint();
    size_t match(std::string_view pattern) const;
    void skip_digits();

    void word(Token& token);
    void number(Token& token);
    void string(Token& token);
    char16_t escape();
    void symbol(Token& token);

    TextView text_;
    size_t at_ = 0;
    uint32_t line_;
    size_t line_start_ = 0;
};

} // namespace cm
