// Source text cut into tokens. Comments and joined line ends vanish here; what can't be read becomes a token
// too, which the parser reports when it comes to it.
#pragma once

#include "compiler/cm_errors.h"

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
        Sql, // a whole statement but for its ";"
        Bad, // the text tells why
        LineEnd,
        End,
    };
    Kind kind = End;
    Position at;
    Text text;
    TextView spelling; // as it stands in the source

    bool is(TextView spelling) const { return (kind == Word || kind == Symbol) && text == spelling; }
    bool is_any(std::initializer_list<TextView> spellings) const;
    bool ends_statement() const { return kind == LineEnd || kind == End || is(u";"); }
};

bool is_reserved(TextView word); // in lower case
// What to tell who writes a word of another language: "; ...", or nothing for all other words.
TextView foreign_word_hint(TextView word);
Text lower_case(TextView text);

size_t word_length(TextView text); // as names of scripts have letters and digits

// The length of the comment or of the quoted text with which this piece of SQL begins; 0 when it is something
// else.
size_t sql_comment_length(TextView sql);
size_t sql_quote_length(TextView sql);

class Scanner {
public:
    enum Mode : uint8_t {
        Script,
        InsideSql, // line ends are blanks
    };

    Scanner(TextView text, Position start, Mode mode = Script)
        : text_(text), mode_(mode), line_(start.line), line_start_(size_t{1} - start.column) {}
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
    bool begins_sql(TextView word) const;
    void sql(Token& token);

    TextView text_;
    Mode mode_;
    bool at_statement_ = true;
    size_t at_ = 0;
    uint32_t line_;
    size_t line_start_;
};

} // namespace cm
