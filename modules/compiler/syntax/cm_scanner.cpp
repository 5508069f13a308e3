/*
 * Cuts script text into tokens, one per call, and takes a whole embedded SQL statement as a single
 * token. next() passes over blanks, comments and joined lines, then lets the first unit choose the
 * reader that fills the token. The readers share the cursor at_ and the line counters, so whatever
 * may cross a line end has to go through advance(). Bad text stops nothing: spoil() turns the
 * token into a message and scanning goes on behind it. at_statement_ carries over from one call to
 * the next whether a statement may begin, which SQL needs.
 */
#include "compiler/syntax/cm_scanner.h"

#include "db/db_sqltext.h"
#include "shr/text/shr_names.h"

#include <algorithm>

namespace cm {
namespace {

constexpr size_t MAX_NAME = 64; // The longest one of the system classes has 42.

// clang-format off
constexpr TextView RESERVED[] = {
    u"and", u"call", u"case", u"catch", u"choose", u"constant", u"continue", u"create", u"destroy", u"do",
    u"dynamic", u"else", u"elseif", u"end", u"event", u"exit", u"false", u"finally", u"for", u"forward", u"from",
    u"function", u"global", u"goto", u"halt", u"if", u"indirect", u"is", u"loop", u"next", u"not", u"null", u"on",
    u"or", u"parent", u"private", u"privateread", u"privatewrite", u"protected", u"protectedread",
    u"protectedwrite", u"prototypes", u"public", u"readonly", u"ref", u"return", u"shared", u"static", u"step",
    u"subroutine", u"super", u"systemread", u"systemwrite", u"then", u"this", u"throw", u"throws", u"to", u"true",
    u"try", u"type", u"until", u"using", u"variables", u"while", u"within",
};
// clang-format on
static_assert(std::ranges::is_sorted(RESERVED));

// None of these begins another, so their order is free. "++" and "--" are absent and come out as
// two tokens.
constexpr TextView LONG_SYMBOLS[] = {u"...", u"::", u"<>", u"<=", u">=", u"+=", u"-=", u"*=", u"/=", u"^="};
constexpr TextView SHORT_SYMBOLS = u"+-*/^=<>()[]{},.:;`";

// What other languages write, and what stands here for it.
constexpr std::pair<TextView, TextView> FOREIGN_SYMBOLS[] = {{u"==", u"'=' for 'is equal'"},
                                                             {u"!=", u"'<>' for 'is not equal'"},
                                                             {u"&&", u"'and'"},
                                                             {u"||", u"'or'"},
                                                             {u"!", u"'not'"}};

constexpr std::pair<TextView, TextView> FOREIGN_WORDS[] = {
    {u"#", u"; comments begin with '//'"},
    {u"%", u"; 'Mod(a, b)' is a remainder"},
    {u"bool", u"; is 'boolean' meant?"},
    {u"break", u"; 'exit' leaves a loop"},
    {u"elif", u"; is 'elseif' meant?"},
    {u"endif", u"; is 'end if' meant?"},
    {u"except", u"; is 'catch' meant?"},
    {u"float", u"; is 'double' meant?"},
    {u"new", u"; is 'create' meant?"},
    {u"none", u"; is 'null' meant?"},
    {u"self", u"; is 'this' meant?"},
    {u"str", u"; is 'string' meant?"},
    {u"super", u"; 'super::f()' calls an ancestor's function"},
    {u"switch", u"; is 'choose case' meant?"},
    {u"while", u"; is 'do while' meant?"},
};

constexpr TextView SQL_WORDS[] = {u"close",    u"commit",     u"connect",  u"declare", u"delete",
                                  u"describe", u"disconnect", u"execute",  u"fetch",   u"insert",
                                  u"open",     u"prepare",    u"rollback", u"select",  u"selectblob",
                                  u"update",   u"updateblob"};

// Leaves the position and the cursor alone, so the message points at the token's start.
void spoil(Token& token, Text why) {
    token.kind = Token::Bad;
    token.text = std::move(why);
}

} // namespace

size_t word_length(TextView text) {
    return std::ranges::find_if_not(text, shr_is_script_name_unit) - text.begin();
}

bool Token::is_any(std::initializer_list<TextView> spellings) const {
    return std::ranges::any_of(spellings, [this](TextView spelling) { return is(spelling); });
}

// The binary search needs RESERVED sorted, which the assertion above enforces.
bool is_reserved(TextView word) {
    return std::ranges::binary_search(RESERVED, word);
}

TextView foreign_word_hint(TextView word) {
    const auto found = std::ranges::find(FOREIGN_WORDS, word, &std::pair<TextView, TextView>::first);
    return found != std::end(FOREIGN_WORDS) ? found->second : TextView();
}

Text lower_case(TextView text) {
    Text lower(text);
    std::ranges::transform(lower, lower.begin(), shr_lower_ascii);
    return lower;
}

size_t sql_comment_length(TextView sql) {
    if (sql.starts_with(u"--") || sql.starts_with(u"//"))
        return std::min(sql.find(u'\n'), sql.size());
    return sql.starts_with(u"/*") ? std::min(sql.find(u"*/", 2), sql.size() - 2) + 2 : 0;
}

// Turns npos into 0, so that sql() can take the maximum of several lengths.
size_t sql_quote_length(TextView sql) {
    const size_t length = db_quoted_length(sql);
    return length == TextView::npos ? 0 : length;
}

Token Scanner::next() {
    Token token;
    do {
        skip_blanks();
        token.at = position();
        // The cursor is then at the end of the text, so the next call gives End.
        if (match("/*") && !skip_block_comment()) {
            spoil(token, u"expected '*/' to end this comment");
            return token;
        }
    } while (token.at.line != line_ || token.at.column != position().column || skip_line_joint());

    const size_t start = at_;
    const char16_t first = peek();
    // Compares the cursor, not the unit, because peek() gives zero past the end and a zero may
    // also stand in the text.
    if (at_ == text_.size()) {
        token.kind = Token::End;
    } else if (first == u'\n') {
        token.kind = Token::LineEnd;
        advance();
    } else if (shr_begins_script_name(first)) {
        word(token);
        if (mode_ == Script && at_statement_ && token.kind == Token::Word && begins_sql(token.text))
            sql(token);
    } else if (shr_is_digit(first) || match(".9")) {
        number(token);
    } else if (first == u'"' || first == u'\'') {
        string(token);
    } else {
        symbol(token);
    }
    token.spelling = text_.substr(start, at_ - start);
    // A statement may also follow on the same line: in "if ok then commit;" the word "commit"
    // begins SQL.
    at_statement_ = token.ends_statement() || token.is_any({u"then", u"else", u":"});
    return token;
}

void Scanner::advance() {
    if (text_[at_++] == u'\n') {
        ++line_;
        line_start_ = at_;
    }
}

// The comment that ends a line is passed over too.
void Scanner::skip_blanks() {
    while (shr_is_blank(peek()) || (mode_ == InsideSql && peek() == u'\n'))
        advance();
    // Stops before the line end, which must still end the statement or complete a joint such as "a
    // + & // note".
    if (match("//"))
        at_ = std::min(text_.find(u'\n', at_), text_.size());
}

bool Scanner::skip_block_comment() {
    const size_t close = text_.find(u"*/", at_ + 2);
    const size_t end = close == text_.npos ? text_.size() : close + 2;
    // Goes unit by unit so that the lines inside the comment are counted.
    while (at_ < end)
        advance();
    return close != text_.npos;
}

bool Scanner::skip_line_joint() {
    if (peek() != u'&')
        return false;
    // The whole scanner is saved, since a comment behind the '&' may span lines and move the line
    // counters as well. Without a line end after it the '&' is no joint, and symbol() gets it.
    const Scanner before = *this;
    ++at_;
    // Line ends are blanks in this mode, so dropping the '&' is enough.
    if (mode_ == InsideSql)
        return true;
    skip_blanks();
    while (match("/*") && skip_block_comment())
        skip_blanks();
    if (peek() != u'\n') {
        *this = before;
        return false;
    }
    advance();
    return true;
}

// The length of the pattern when the text goes on like it, '9' standing for any digit; else 0.
size_t Scanner::match(std::string_view pattern) const {
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] == '9' ? !shr_is_digit(peek(i)) : peek(i) != pattern[i])
            return 0;
    }
    return pattern.size();
}

void Scanner::skip_digits() {
    while (shr_is_digit(peek()))
        ++at_;
}

// A name may have a '-' inside, but those of "n--" and "n-=1" are operators. After a '_' it may be the last,
// as in the name "m_-" of a menu's line.
void Scanner::word(Token& token) {
    const size_t start = at_;
    // So "a-b" is one name, while "a - b" is three tokens.
    const auto has_sign = [&] {
        return peek() == u'-' && (shr_is_script_name_unit(peek(1)) ||
                                  (at_ > start && text_[at_ - 1] == u'_' && peek(1) != u'-'));
    };
    while (shr_is_script_name_unit(peek()) || has_sign())
        ++at_;
    token.kind = Token::Word;
    token.text = lower_case(text_.substr(start, at_ - start));
    if (peek() == u'!') {
        token.kind = Token::EnumValue;
        ++at_;
    }
    // The cursor is already past the whole name, so its tail isn't read as another token.
    if (token.text.size() > MAX_NAME)
        spoil(token, join(u"expected a name of at most ", MAX_NAME, u" characters"));
}

void Scanner::number(Token& token) {
    const size_t start = at_;
    // Tried before the plain number, which would stop at the first '-'. Only the shape counts
    // here, not whether such a day exists.
    if (const size_t date = match("9999-99-99")) {
        token.kind = Token::Date;
        at_ += date;
    } else {
        const size_t time = match("99:99:99");
        token.kind = time ? Token::Time : Token::Number;
        at_ += time;
        skip_digits();
        // A '.' before another one is left, so "1..." gives the number 1 and the symbol "...".
        if (peek() == u'.' && !match("..")) {
            ++at_;
            skip_digits();
        }
        // In "1e-3" the sign adds one unit to skip. Without a digit behind it, as in "2e", the 'e'
        // is left for the next token.
        const size_t sign = peek(1) == u'+' || peek(1) == u'-';
        if (!time && shr_lower_ascii(peek()) == u'e' && shr_is_digit(peek(1 + sign))) {
            at_ += 1 + sign;
            skip_digits();
        }
    }
    token.text = lower_case(text_.substr(start, at_ - start));
}

void Scanner::string(Token& token) {
    const char16_t quote = text_[at_++];
    token.kind = Token::String;
    // The line end isn't taken, so an unclosed text spoils only its own line and LineEnd still
    // follows.
    while (at_ < text_.size() && peek() != u'\n') {
        const char16_t unit = text_[at_++];
        if (unit == quote)
            return;
        // A '~' that is last on its line stands for itself; escape() would otherwise swallow the
        // line end.
        token.text += unit == u'~' && peek() && peek() != u'\n' ? escape() : unit;
    }
    spoil(token, join(u"expected ", TextView(&quote, 1), u" to end this text"));
}

// The '~' has been taken. A letter follows it, three decimal digits, 'h' and two hexadecimal ones, or 'o' and
// three octal ones.
char16_t Scanner::escape() {
    // Moves the cursor only when all digits fit the base. "~065", "~h41" and "~o101" all give 65,
    // an 'A'. Failure is -1 because 0 is a valid code.
    const auto code = [this](size_t skipped, size_t digits, size_t base) -> int {
        size_t value = 0;
        for (size_t i = 0; i < digits; ++i) {
            const size_t digit = TextView(u"0123456789abcdef").find(shr_lower_ascii(peek(skipped + i)));
            if (digit >= base)
                return -1;
            value = value * base + digit;
        }
        at_ += skipped + digits;
        return static_cast<int>(value);
    };
    const char16_t letter = shr_lower_ascii(peek());
    const int coded = letter == u'h' ? code(1, 2, 16) : letter == u'o' ? code(1, 3, 8) : code(0, 3, 10);
    if (coded >= 0)
        return static_cast<char16_t>(coded);
    // Without a full code, "~n" is a line feed, "~~" a '~', and "~12" gives '1' and leaves the '2'
    // as ordinary text.
    const size_t control = TextView(u"btnvfr").find(letter);
    const char16_t itself = text_[at_++];
    return control == TextView::npos ? itself : u"\b\t\n\v\f\r"[control];
}

void Scanner::symbol(Token& token) {
    const TextView rest = text_.substr(at_);
    const auto found =
        std::ranges::find_if(LONG_SYMBOLS, [&](TextView symbol) { return rest.starts_with(symbol); });
    token.kind = Token::Symbol;
    token.text = found != std::end(LONG_SYMBOLS) ? *found : rest.substr(0, 1);
    at_ += token.text.size();
    // Looks at rest, which still begins at the symbol although the cursor has moved. "!=" must
    // stand before "!" in the table, as the first match wins. Of "==" only one '=' is taken; the
    // other becomes the next token.
    const auto foreign = std::ranges::find_if(
        FOREIGN_SYMBOLS, [&](const auto& symbol) { return rest.starts_with(symbol.first); });
    if (foreign != std::end(FOREIGN_SYMBOLS))
        spoil(token, join(u"expected ", foreign->second, u", found '", foreign->first, u"'"));
    else if (SHORT_SYMBOLS.find(token.text[0]) == TextView::npos)
        spoil(token, rest[0] < u' ' ? join(u"the character ", int64_t{rest[0]}, u" has no meaning here")
                                    : join(u"'", token.text, u"' has no meaning here"));
}

// --- Embedded SQL ------------------------------------------------------------------------------------------

// Its words aren't reserved: "open(w)" is a call and "update = true" an assignment.
bool Scanner::begins_sql(TextView word) const {
    if (std::ranges::find(SQL_WORDS, word) == std::end(SQL_WORDS))
        return false;
    size_t ahead = 0;
    while (shr_is_blank(peek(ahead)))
        ++ahead;
    const TextView rest = text_.substr(at_ + ahead);
    // The second unit is looked at too, so "update += 1" is an assignment.
    if (rest.empty() || rest[0] == u'=' || rest.substr(1).starts_with(u'='))
        return false;
    // The blank decides: "select(x)" is a call and "select (x)" a query.
    if (word == u"select" && TextView(u"(:-").find(rest[0]) != TextView::npos)
        return ahead > 0;
    return TextView(u"(.[:+-`").find(rest[0]) == TextView::npos;
}

// Whether the text's first line ends a routine or a part of one, which no SQL goes beyond.
static bool is_closing_line(TextView text) {
    // InsideSql keeps this scanner from starting SQL of its own. A bare "end" doesn't count, since
    // SQL has one in its "case" expressions.
    Scanner line(text.substr(0, text.find(u'\n')), {}, Scanner::InsideSql);
    return line.next().is(u"end") &&
           line.next().is_any(
               {u"function", u"subroutine", u"event", u"on", u"variables", u"if", u"choose", u"try"}) &&
           line.next().kind == Token::End;
}

void Scanner::sql(Token& token) {
    // The texts of these two are script texts, where '~' may escape a quote, so string() has to
    // find their end.
    const bool has_script_texts = token.is_any({u"execute", u"prepare"});
    token.kind = Token::Sql;
    // The ';' is left in place and becomes the next token, which ends the statement.
    while (peek() != u';') {
        // Stopping at the line end keeps the closing line for the parser, so a forgotten ';'
        // doesn't swallow the rest of the block.
        if (at_ == text_.size() || (peek() == u'\n' && is_closing_line(text_.substr(at_ + 1))))
            return spoil(token, u"expected ';' to end this SQL statement");
        const TextView rest = text_.substr(at_);
        const size_t quoted = sql_quote_length(rest);
        if (Token ignored; has_script_texts && quoted && (peek() == u'\'' || peek() == u'"')) {
            string(ignored);
            continue;
        }
        for (size_t length = std::max({sql_comment_length(rest), quoted, word_length(rest), size_t{1}});
             length--;)
            advance();
    }
}

} // namespace cm
