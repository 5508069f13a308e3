// SQL text, read just far enough to tell its words from what stands in quotes, comments and parentheses.
#pragma once

#include "shr/text/shr_text.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct DbToken {
    enum Kind : uint8_t { Word, QuotedName, Literal, Sign }; // A number is a word, and a sign is one unit.

    Kind kind;
    uint32_t depth; // A parenthesis has the depth of what surrounds it.
    size_t begin;
    std::u16string_view text; // This lies in the scanned text.

    size_t end() const { return begin + text.size(); }
    bool is(std::u16string_view word_or_sign) const; // Case is ignored.
    bool is_name() const { return kind == Word || kind == QuotedName; }
};
using DbTokens = std::span<const DbToken>;

// How databases differ in what ends a comment or a literal.
struct DbSyntax {
    bool nested_comments = false;   // A comment inside a comment has an end of its own.
    bool backslash_escapes = false; // 'it\'s' is one literal.
};

// Gives the length of the text or name in quotes that begins here: 'text', "name", `name`, and as servers
// know them E'with \' escapes' and $tag$anything$tag$. It is 0 when none does, and npos when the closing
// quote is missing.
size_t db_quoted_length(std::u16string_view text, const DbSyntax& syntax = {});

// Blanks and comments make no tokens, and neither does a semicolon at the end.
std::vector<DbToken> db_scan(std::u16string_view text, const DbSyntax& syntax = {});

// Gives the index of the first such word or sign outside parentheses.
std::optional<size_t> db_find(DbTokens tokens, std::u16string_view word, size_t from = 0);

// Both count the tokens at the start that make up the thing, and give 0 when it doesn't stand there. A name
// may be qualified, as in `books."Entry"`; a call is a name with its arguments in parentheses.
size_t db_name_length(DbTokens tokens);
size_t db_call_length(DbTokens tokens);

// Gives the name without its quotes; those inside it stay doubled.
std::u16string_view db_bare_name(const DbToken& name);

// What the text does, where it does just that: "rollback to", "commit and chain" and others are no such
// texts.
enum class DbEnding : uint8_t { None, Commit, Rollback };
DbEnding db_ending(DbTokens tokens);

bool db_is_name(std::u16string_view text);
constexpr bool db_is_word_unit(char16_t unit) {
    const char16_t letter = shr_lower_ascii(unit);
    return (letter >= u'a' && letter <= u'z') || (unit >= u'0' && unit <= u'9') || unit == u'_' ||
           unit == u'$' || unit >= 0x80;
}

// Gives the text from the first of the tokens to the last.
std::u16string_view db_text_of(DbTokens tokens);

// Gives the table, which the database names without its schema, with the schema that the query's FROM names.
// Where that reads a subquery, theirs count. Nothing tells the table when these name several.
std::optional<std::u16string> db_table_in(DbTokens query, std::u16string_view table);

// Appends the query to `out`. In the place of each ":name" it calls `replace`, which appends what is to stand
// there, and gets the name in lower case. It stops when that answers false.
void db_replace_parameters(std::u16string_view query, std::u16string& out,
                           const std::function<bool(const std::u16string& name)>& replace);

// Puts the text between two such quotes, and doubles those inside it.
std::u16string db_quote(std::u16string_view text, char16_t quote);
