/*
 * Reads definitions in two stages: lines_after cuts a whole text into numbered lines and checks
 * the heading, then a Clauses walks a single line. Its readers share the view rest_: next_piece
 * trims it and only looks at what comes next, while skip, word and quoted shorten it from the
 * front. The view points into the line's text, so that text must outlive the Clauses.
 */
#include "clauses/clauses.h"

#include "db/db_sqltext.h"
#include "db/db_value.h"
#include "shr/text/shr_names.h"
#include "shr/values/shr_scan.h"

#include <algorithm>
#include <utility>

namespace clauses {

// --- Texts -------------------------------------------------------------------------------------------------

Text number_text(int64_t number) {
    return db_to_text(number);
}

Text lowered(TextView text) {
    Text result(text);
    std::ranges::transform(result, result.begin(), shr_lower_ascii);
    return result;
}

TextView trimmed(TextView text) {
    const auto is_blank = [](char16_t unit) {
        return shr_is_blank(unit) || unit == u'\n';
    };
    text.remove_prefix(std::ranges::find_if_not(text, is_blank) - text.begin());
    while (!text.empty() && is_blank(text.back()))
        text.remove_suffix(1);
    return text;
}

Text in_quotes(TextView text) {
    return db_quote(text, u'"');
}

// --- Clauses -----------------------------------------------------------------------------------------------

TextView Clauses::next_piece() {
    // A piece is a run of name units and dots, or else one single sign. The minimum of 1 makes
    // that sign a piece; on an empty rest substr still gives an empty view, which at_end relies
    // on.
    rest_ = trimmed(rest_);
    const auto end =
        std::ranges::find_if(rest_, [](char16_t unit) { return !shr_is_name_unit(unit) && unit != u'.'; });
    return rest_.substr(0, std::max<size_t>(end - rest_.begin(), 1));
}

bool Clauses::at_end() {
    return next_piece().empty();
}

bool Clauses::at_word() {
    return !at_end() && shr_is_name_unit(rest_[0]);
}

bool Clauses::skip(TextView wanted) {
    const bool found = shr_names_equal(next_piece(), wanted);
    rest_.remove_prefix(found ? wanted.size() : 0);
    return found;
}

void Clauses::expect(TextView wanted) {
    if (!skip(wanted))
        throw Mistake{u"expected '" + Text(wanted) + u"'"};
}

void Clauses::expect_end() {
    if (!at_end())
        throw Mistake{u"unexpected '" + Text(next_piece()) + u"'"};
}

Text Clauses::word() {
    if (!at_word())
        throw Mistake{u"expected a word"};
    const TextView piece = next_piece();
    rest_.remove_prefix(piece.size());
    return lowered(piece);
}

Text Clauses::name() {
    const Text found = word();
    if (found.find(u'.') != Text::npos || found[0] <= u'9')
        throw Mistake{u"'" + found + u"' is no name"};
    return found;
}

Text Clauses::quoted() {
    if (!skip(u"\""))
        throw Mistake{u"expected a text in quotes"};
    Text text;
    for (;;) {
        const size_t end = rest_.find(u'"');
        if (end == TextView::npos)
            throw Mistake{u"a text has no end"};
        text += rest_.substr(0, end);
        rest_.remove_prefix(end + 1);
        // A doubled quote stands for one quote inside the text: "a""b" adds a, then a quote, then
        // b, and ends at the last quote.
        if (!rest_.starts_with(u'"'))
            return text;
        text += u'"';
        rest_.remove_prefix(1);
    }
}

Text Clauses::word_or_quoted() {
    return at_word() ? word() : quoted();
}

int32_t Clauses::number(int32_t least, int32_t most) {
    const Text digits = at_word() ? word() : Text();
    const int64_t value = shr_text_to_longlong(digits);
    // A sign is no digit, so negative numbers are refused whatever the range; so is 1.5, which
    // word() takes as one piece.
    if (digits.empty() || digits.find_first_not_of(u"0123456789") != Text::npos || value < least ||
        value > most)
        throw Mistake{u"expected a number from " + number_text(least) + u" to " + number_text(most)};
    return static_cast<int32_t>(value);
}

TextView Clauses::up_to(char16_t sign) {
    size_t length = 0;
    // Looking for a comma in `a "x,y" , b` gives `a "x,y"` and leaves `, b`. Without the sign, the
    // whole rest is taken.
    for (bool is_quoted = false; length < rest_.size() && (is_quoted || rest_[length] != sign); ++length)
        is_quoted ^= rest_[length] == u'"';
    return trimmed(std::exchange(rest_, rest_.substr(length)).substr(0, length));
}

// --- Lines -------------------------------------------------------------------------------------------------

static std::vector<SourceLine> lines_of(TextView text) {
    constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;
    text.remove_prefix(text.starts_with(BYTE_ORDER_MARK));
    std::vector<SourceLine> lines = {{1, {}}};
    uint32_t number = 1;
    bool is_quoted = false, is_comment = false;
    for (const char16_t unit : text) {
        number += unit == u'\n';
        if (unit == u'\n' && !is_quoted) {
            is_comment = false;
            lines.push_back({number, {}});
            continue;
        }
        is_comment |= unit == u'#' && !is_quoted;
        if (is_comment)
            continue;
        is_quoted ^= unit == u'"';
        lines.back().text += unit;
    }
    std::erase_if(lines, [](const SourceLine& line) { return trimmed(line.text).empty(); });
    return lines;
}

std::vector<SourceLine> lines_after(TextView heading, TextView text) {
    std::vector<SourceLine> lines = lines_of(text);
    read_line(lines.empty() ? SourceLine{1, {}} : lines.front(), [&](Clauses& in) {
        in.expect(heading);
        in.expect(u"1");
        in.expect_end();
    });
    lines.erase(lines.begin());
    return lines;
}

} // namespace clauses
