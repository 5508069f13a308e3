// The parser: recursive descent over the tokens of one block. After a mistake it goes on with the next
// statement or declaration, and keeps of the spoilt one what spares later messages.
#pragma once

#include "compiler/syntax/cm_scanner.h"
#include "compiler/syntax/cm_syntax.h"

namespace cm {

class Cursor {
public:
    Cursor(TextView text, Position start, Errors& errors, Scanner::Mode mode = Scanner::Script);

    const Token& peek(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }
    const Token& take();
    Position position() const { return peek().at; }
    bool is_name(size_t ahead = 0) const {
        return peek(ahead).kind == Token::Word && !is_reserved(peek(ahead).text);
    }
    size_t length_of_name() const; // in tokens, of the qualified name that follows; 0 when none does

    bool accept(TextView spelling);
    bool accept(TextView first, TextView second);
    void expect(TextView spelling);
    [[noreturn]] void expected(TextView what) const;
    Text word(TextView what); // reserved or not
    Text name(TextView what);
    Text qualified_name(TextView what); // with "::" and '`'
    Text string(TextView what);

    void expect_statement_end() const;
    void skip_statement();
    bool next_statement(); // passes over empty ones; false at the end of the block

    // Parses up to the end of a statement, or reports a mistake and goes there.
    template <class Parse>
    bool statement(Parse parse) {
        const bool parsed = errors.attempt([&] {
            parse();
            expect_statement_end();
        });
        skip_statement();
        return parsed;
    }

    // One more level of brackets or of statements inside statements.
    class Nesting {
    public:
        explicit Nesting(Cursor& cursor);
        ~Nesting() { --depth_; }
        Nesting(const Nesting&) = delete;
        Nesting& operator=(const Nesting&) = delete;

    private:
        uint32_t& depth_;
    };

    Errors& errors;

private:
    std::vector<Token> tokens_;
    size_t at_ = 0;
    uint32_t depth_ = 0;
};

Expression parse_expression(Cursor& in);
Expression parse_operand(Cursor& in); // with no operator but '.', subscripts and calls

TypeName parse_type(Cursor& in);
void parse_bounds(Cursor& in, Variable& variable);
// "type name [bounds] [= value], ...", each beginning as the model.
void parse_variables(Cursor& in, Variable model, std::vector<Variable>& variables);
Body parse_script(Cursor& in);                  // up to the line that ends the routine
Sql parse_sql(TextView statement, Position at); // which the result borrows

// Adds the block to the source, which borrows its text.
void parse_block(Source& source, OB_BLOCK_KIND kind, TextView text, uint32_t first_line, Errors& errors);

} // namespace cm
