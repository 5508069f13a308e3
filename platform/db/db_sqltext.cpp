/*
 * Cuts SQL into tokens in one pass and answers questions about a statement from their list.
 * db_scan skips blanks and comments, lets token_at measure what comes next and notes how deep in
 * parentheses it stands; the other functions walk over spans of these tokens, and use that depth
 * to tell a statement's own words from those of its subqueries. Tokens are views into the scanned
 * text, which has to outlive them.
 */
#include "db/db_sqltext.h"

#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

using Text = std::u16string_view;

// The length of the closer is added only when it was found: npos plus 2 would wrap round to 1.
size_t length_through(Text text, size_t from, Text closer) {
    const size_t found = text.find(closer, from);
    return found == Text::npos ? Text::npos : found + closer.size();
}

// Gives the index behind the closing quote. In 'it''s' the pair in the middle is stepped over as
// one, and the answer is 7; for '' it is 2, as no third quote makes a pair.
size_t length_to_quote(Text text, size_t opening, bool backslash_escapes) {
    const char16_t quote = text[opening];
    for (size_t i = opening + 1; i < text.size(); ++i) {
        const bool doubled = text[i] == quote && i + 1 < text.size() && text[i + 1] == quote;
        if (doubled || (backslash_escapes && text[i] == u'\\'))
            ++i;
        else if (text[i] == quote)
            return i + 1;
    }
    return Text::npos;
}

size_t word_length(Text text) {
    return std::ranges::find_if_not(text, db_is_word_unit) - text.begin();
}

size_t nested_comment_length(Text text) {
    size_t depth = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        const Text sign = text.substr(at, 2);
        if (sign != u"/*" && sign != u"*/")
            continue;
        depth += sign == u"/*" ? 1 : -1;
        ++at;
        if (depth == 0)
            return at + 1;
    }
    return text.size();
}

// Reads text[0], so the text must not be empty. A run of blanks is taken one unit at a time by
// db_scan's loop.
size_t blank_length(Text text, const DbSyntax& syntax) {
    if (text.starts_with(u"--"))
        return std::min(length_through(text, 2, u"\n"), text.size());
    if (text.starts_with(u"/*"))
        return syntax.nested_comments ? nested_comment_length(text)
                                      : std::min(length_through(text, 2, u"*/"), text.size());
    return text[0] <= u' ' ? 1 : 0;
}

// The tables of this name in the list after a FROM or JOIN, with their schemas. The database has changed the
// case of what stands outside quotes, for the schema as for the table.
std::vector<std::u16string> tables_named(DbTokens query, size_t at, Text table) {
    // The case of the table's name shows how the database changes names: ENTRY means upper case. A
    // name without letters equals both forms and counts as lower.
    const bool is_upper = std::ranges::equal(table, table, {}, {}, shr_upper_unit) &&
                          !std::ranges::equal(table, table, {}, {}, shr_lower_unit);
    std::vector<std::u16string> found;
    // `at` stands on the FROM or JOIN first and on a comma in later rounds. With no FROM it is the
    // query's size; then the rest is empty and nothing is found.
    do {
        const DbTokens rest = query.subspan(std::min(at + 1, query.size()));
        const DbTokens name = rest.first(db_name_length(rest));
        if (!name.empty() && shr_names_equal(db_bare_name(name.back()), table)) {
            std::u16string qualified;
            for (const DbToken& part : name.first(name.size() - 1)) {
                // The points between the parts are copied here as well, so Books.Entry gives
                // "books." before the table is appended.
                std::u16string text(db_bare_name(part));
                if (part.kind == DbToken::Word)
                    std::ranges::transform(text, text.begin(), is_upper ? shr_upper_unit : shr_lower_unit);
                qualified += text;
            }
            found.push_back(qualified.append(table));
        }
        at += 1 + name.size();
        at += at < query.size() && query[at].is(u"as");
        // A keyword such as WHERE is taken for an alias too. No comma follows it, so the list ends
        // there.
        at += at < query.size() && query[at].is_name(); // the alias
    } while (at < query.size() && query[at].is(u","));
    return found;
}

// What isn't closed reaches to the end of the text.
std::pair<DbToken::Kind, size_t> token_at(Text text, const DbSyntax& syntax) {
    // Quotes are tried before words, because E'..' and $tag$ begin with units that a word may
    // have. Any other unit is a sign of length 1, so the scan moves on each time.
    if (const size_t length = db_quoted_length(text, syntax))
        return {text[0] == u'"' || text[0] == u'`' ? DbToken::QuotedName : DbToken::Literal,
                std::min(length, text.size())};
    const size_t word = word_length(text);
    return word ? std::pair(DbToken::Word, word) : std::pair(DbToken::Sign, size_t{1});
}

} // namespace

size_t db_quoted_length(Text text, const DbSyntax& syntax) {
    if (text.starts_with(u'\'') || text.starts_with(u'"') || text.starts_with(u'`'))
        return length_to_quote(text, 0, text[0] != u'`' && syntax.backslash_escapes);
    if (text.starts_with(u"e'") || text.starts_with(u"E'"))
        return length_to_quote(text, 1, true);
    // In $tag$it's$tag$ the word reaches to "it", and its second $ ends the tag. The search for
    // the same tag starts behind that, which gives 14. A parameter such as $1 has no second $, and
    // gives 0.
    const Text word = text.substr(0, word_length(text));
    const size_t second = word.starts_with(u'$') ? word.find(u'$', 1) : Text::npos;
    return second == Text::npos ? 0 : length_through(text, second + 1, word.substr(0, second + 1));
}

bool DbToken::is(Text word_or_sign) const {
    return shr_names_equal(text, word_or_sign);
}

std::vector<DbToken> db_scan(Text text, const DbSyntax& syntax) {
    std::vector<DbToken> tokens;
    uint32_t depth = 0;
    for (size_t at = 0; at < text.size();) {
        const Text rest = text.substr(at);
        if (const size_t blanks = blank_length(rest, syntax)) {
            at += blanks;
            continue;
        }
        // Depth falls before a closing parenthesis is stored and rises after an opening one, so
        // f(a) has the depths 0, 0, 1, 0. A closing one too many leaves it at 0.
        const auto [kind, length] = token_at(rest, syntax);
        if (rest[0] == u')' && depth > 0)
            --depth;
        tokens.push_back({kind, depth, at, rest.substr(0, length)});
        if (rest[0] == u'(')
            ++depth;
        at += length;
    }
    if (!tokens.empty() && tokens.back().is(u";"))
        tokens.pop_back();
    return tokens;
}

// Depth counts from the start of the scanned text, so nothing is found in a span cut from inside
// parentheses.
std::optional<size_t> db_find(DbTokens tokens, Text word, size_t from) {
    for (size_t i = from; i < tokens.size(); ++i) {
        if (tokens[i].depth == 0 && tokens[i].is(word))
            return i;
    }
    return std::nullopt;
}

size_t db_name_length(DbTokens tokens) {
    if (tokens.empty() || !tokens[0].is_name())
        return 0;
    size_t length = 1;
    // A point counts only with a name behind it: "books.entry" gives 3, "books." gives 1.
    while (length + 1 < tokens.size() && tokens[length].is(u".") && tokens[length + 1].is_name())
        length += 2;
    return length;
}

size_t db_call_length(DbTokens tokens) {
    const size_t name = db_name_length(tokens);
    if (name == 0 || name == tokens.size() || !tokens[name].is(u"("))
        return 0;
    // What lies between the parentheses is deeper, so the first token of equal depth is the
    // closing one. In f(a, g(b)) that is the last, and the answer is 9.
    for (size_t i = name + 1; i < tokens.size(); ++i) {
        if (tokens[i].depth == tokens[name].depth)
            return i + 1;
    }
    return 0;
}

bool db_is_name(Text text) {
    const std::vector<DbToken> tokens = db_scan(text);
    // Comparing the texts refuses what the scan has dropped, such as a blank in front or a
    // semicolon at the end.
    return !tokens.empty() && db_name_length(tokens) == tokens.size() && db_text_of(tokens) == text;
}

std::optional<std::u16string> db_table_in(DbTokens query, Text table) {
    const auto names_table = [&](const DbToken& token) {
        return shr_names_equal(db_bare_name(token), table);
    };
    // Names outside parentheses before the SELECT are those that a WITH defines. For "with entry
    // as (select * from books.entry) select * from entry" the outer name is no table, so the
    // search goes on below and finds "books.entry".
    const size_t select = db_find(query, u"select").value_or(0);
    const bool is_defined_here = std::ranges::any_of(
        query.first(select), [&](const DbToken& token) { return token.depth == 0 && names_table(token); });

    const size_t from = db_find(query, u"from").value_or(query.size());
    const std::vector<std::u16string> named = tables_named(query, from, table);
    const auto in_schema =
        std::ranges::find_if(named, [&](const std::u16string& name) { return name != table; });
    if (in_schema != named.end())
        return *in_schema;
    if (!named.empty() && !is_defined_here)
        return std::u16string(table);
    std::vector<std::u16string> below;
    for (size_t i = 0; i < query.size(); ++i) {
        if (query[i].depth > 0 && (query[i].is(u"from") || query[i].is(u"join")))
            std::ranges::copy(tables_named(query, i, table), std::back_inserter(below));
    }
    if (below.empty())
        return std::u16string(table);
    // Subqueries that disagree, such as on a.entry and b.entry, give no answer.
    return std::ranges::count(below, below[0]) == std::ssize(below) ? std::optional(below[0]) : std::nullopt;
}

Text db_bare_name(const DbToken& name) {
    return name.kind == DbToken::QuotedName ? name.text.substr(1, name.text.size() - 2) : name.text;
}

DbEnding db_ending(DbTokens tokens) {
    constexpr size_t LONGEST = 2;
    if (!tokens.empty() && tokens.back().is(u";"))
        tokens = tokens.first(tokens.size() - 1);
    // An empty list isn't plain, which keeps tokens[0] from being read there.
    const bool is_plain = tokens.size() == 1 || (tokens.size() == LONGEST &&
                                                 (tokens[1].is(u"work") || tokens[1].is(u"transaction")));
    if (is_plain && (tokens[0].is(u"commit") || tokens[0].is(u"end")))
        return DbEnding::Commit;
    return is_plain && (tokens[0].is(u"rollback") || tokens[0].is(u"abort")) ? DbEnding::Rollback
                                                                             : DbEnding::None;
}

// Tokens must come from one scan, as their offsets are subtracted. Blanks and comments between
// them are included.
Text db_text_of(DbTokens tokens) {
    return tokens.empty() ? Text() : Text(tokens[0].text.data(), tokens.back().end() - tokens[0].begin);
}

void db_replace_parameters(std::u16string_view query, std::u16string& out,
                           const std::function<bool(const std::u16string&)>& replace) {
    const std::vector<DbToken> tokens = db_scan(query);
    size_t copied = 0;
    for (size_t index = 1; index < tokens.size(); ++index) {
        const DbToken &colon = tokens[index - 1], &word = tokens[index];
        // The second colon of x::text has a word right behind it, as a parameter has; the colon
        // before it tells them apart.
        const bool is_cast = colon.begin > 0 && query[colon.begin - 1] == u':';
        // A word that starts with a digit is no name, which leaves the slice [1:3] alone.
        if (!colon.is(u":") || is_cast || word.kind != DbToken::Word || word.begin != colon.end() ||
            word.text[0] <= u'9')
            continue;
        out += query.substr(copied, colon.begin - copied);
        copied = word.end();
        std::u16string name(word.text);
        std::ranges::transform(name, name.begin(), shr_lower_ascii);
        // On false the rest of the query isn't appended: `out` ends with whatever `replace` put
        // there.
        if (!replace(name))
            return;
    }
    out += query.substr(copied);
}

std::u16string db_quote(Text text, char16_t quote) {
    std::u16string quoted(1, quote);
    for (const char16_t unit : text)
        quoted.append(unit == quote ? 2 : 1, unit);
    return quoted + quote;
}
