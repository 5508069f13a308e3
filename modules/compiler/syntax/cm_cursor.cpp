// The parser's place among the tokens.
#include "compiler/syntax/cm_parser.h"

namespace cm {

constexpr uint32_t MAX_NESTING = 100;

static Text describe(const Token& token) {
    constexpr size_t SHOWN = 40;
    switch (token.kind) {
    case Token::LineEnd: return u"the end of the line";
    case Token::End: return u"nothing more";
    case Token::String: return u"a text";
    case Token::Sql: return u"an SQL statement";
    case Token::EnumValue: return join(u"'", token.text, u"!'");
    default: return join(u"'", TextView(token.text).substr(0, SHOWN), u"'");
    }
}

Cursor::Cursor(TextView text, Position start, Errors& errors, Scanner::Mode mode) : errors(errors) {
    Scanner scanner(text, start, mode);
    // The list always ends with one End token, which take() never passes, so there is a current
    // token even after the last one.
    do {
        tokens_.push_back(scanner.next());
    } while (tokens_.back().kind != Token::End);
    if (tokens_.size() > 1 && mode == Scanner::Script) // what is missing there is missing on the last line
        tokens_.back().at = tokens_[tokens_.size() - 2].at;
}

const Token& Cursor::take() {
    const Token& token = peek();
    // Adds nothing at the End token: a loop that takes tokens must test for it, or it won't
    // finish.
    at_ += token.kind != Token::End;
    return token;
}

size_t Cursor::length_of_name() const {
    if (!is_name())
        return 0;
    size_t length = 1;
    // Counts the separators too: "a::b" is 3, and "a::" without a name behind it is 1.
    while (peek(length).is_any({u"::", u"`"}) && is_name(length + 1))
        length += 2;
    return length;
}

bool Cursor::accept(TextView spelling) {
    const bool found = peek().is(spelling);
    at_ += found;
    return found;
}

bool Cursor::accept(TextView first, TextView second) {
    // The second word is looked at first, so that nothing is taken unless both are there; lines()
    // relies on this to find "end" still in place before a wrong word.
    return peek(1).is(second) && accept(first) && accept(second);
}

void Cursor::expect(TextView spelling) {
    if (!accept(spelling))
        expected(join(u"'", spelling, u"'"));
}

void Cursor::expected(TextView what) const {
    // Every path ends in a failure, so callers may take the token right after the call. The order
    // matters: a bad token brings its own message, and a misused word has been told already.
    if (peek().kind == Token::Bad)
        fail(Fault::Syntax, position(), peek().text);
    if (peek().kind == Token::Word && errors.is_misused(peek().text))
        fail_silently();
    const Token before = at_ > 0 ? tokens_[at_ - 1] : Token();
    TextView hint = peek().kind == Token::Word ? foreign_word_hint(peek().text) : u"";
    // In "say \"hi" the backslash doesn't keep the quote from closing the text, so the word behind
    // it turns up where none is expected.
    if (before.kind == Token::String && TextView(before.text).ends_with(u'\\'))
        hint = u"; a quote within a text is written '~\"'";
    else if (before.is(u"new"))
        hint = foreign_word_hint(before.text);
    fail(Fault::Syntax, position(), u"expected ", what, u", found ", describe(peek()), hint);
}

Text Cursor::word(TextView what) {
    if (peek().kind != Token::Word)
        expected(what);
    return take().text;
}

// A reserved word is told and taken all the same, so that what it was to name is known from then on.
Text Cursor::name(TextView what) {
    if (peek().kind != Token::Word)
        expected(what);
    const Token& word = take();
    if (is_reserved(word.text) && errors.misuse(word.text))
        errors.report(Fault::Syntax, word.at, u"expected ", what, u", but '", word.text,
                      u"' is a word of the language");
    return word.text;
}

Text Cursor::qualified_name(TextView what) {
    // Measured before name() takes the first token: for "a::b" it is 3, and the loop adds the
    // other two.
    const size_t length = length_of_name();
    Text qualified = name(what);
    for (size_t i = 1; i < length; ++i)
        qualified += take().text;
    return qualified;
}

Text Cursor::string(TextView what) {
    if (peek().kind != Token::String)
        expected(what);
    return take().text;
}

void Cursor::expect_statement_end() const {
    if (!peek().ends_statement())
        expected(u"the end of the line");
}

void Cursor::skip_statement() {
    while (!peek().ends_statement())
        take();
}

bool Cursor::next_statement() {
    // Passes empty statements but not the rest of an unfinished one, which skip_statement is for.
    while (peek().kind != Token::End && peek().ends_statement())
        take();
    return peek().kind != Token::End;
}

Cursor::Nesting::Nesting(Cursor& cursor) : depth_(cursor.depth_) {
    // Tested before it counts: the hundredth level passes, the next one fails and leaves depth_ as
    // it was.
    if (depth_ == MAX_NESTING)
        fail(Fault::Limit, cursor.position(), u"expected at most ", MAX_NESTING, u" levels of nesting");
    ++depth_;
}

} // namespace cm
