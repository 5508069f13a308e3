/*
 * Splits a text such as "Timeout=5,Scroll=1" into words and values and fills a DbOptions from
 * them. take_word() and take_value() each cut their piece off the front of the same view, so they
 * must alternate, and both leave it trimmed for the other. An error of form or value throws, and
 * no options come back.
 */
#include "db/db_options.h"

#include "db/db_driver.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace {

using Text = std::u16string_view;

// 2147483647 / 1000 gives 2147483, and that many seconds are 2147483000 milliseconds, which still
// fit in a signed 32-bit number.
constexpr int64_t LONGEST_TIMEOUT = INT32_MAX / 1000; // Drivers count it in milliseconds.

constexpr std::pair<Text, bool DbOptions::*> SWITCHES[] = {
    {u"create", &DbOptions::create},         {u"nopos", &DbOptions::no_positioned},
    {u"latebind", &DbOptions::late_binding}, {u"openexec", &DbOptions::run_on_open},
    {u"scroll", &DbOptions::scroll},         {u"disablebind", &DbOptions::disable_bind},
};

Text trimmed(Text text) {
    text.remove_prefix(std::min(text.find_first_not_of(u" \t\r\n"), text.size()));
    return text.substr(0, text.find_last_not_of(u" \t\r\n") + 1);
}

// The messages never show a value, which may be a secret.
[[noreturn]] void refuse_form() {
    throw DbError(shr_text(ShrText::DbParmForm));
}

[[noreturn]] void refuse_value(const std::u16string& word) {
    throw DbError(shr_text(ShrText::DbParmValue, {word}));
}

std::u16string take_word(Text& rest) {
    const size_t end = rest.find_first_of(u"=,");
    // A comma before the equals sign means a word without a value, as in "scroll,timeout=5".
    if (end == Text::npos || rest[end] != u'=' || end == 0)
        refuse_form();
    std::u16string word(trimmed(rest.substr(0, end)));
    std::ranges::transform(word, word.begin(), shr_lower_ascii);
    rest = trimmed(rest.substr(end + 1));
    return word;
}

DbSecret take_quoted(Text& rest) {
    DbSecret value;
    for (;;) {
        const size_t quote = rest.find(u'\'', 1);
        if (quote == Text::npos)
            refuse_form();
        value += rest.substr(1, quote - 1);
        rest.remove_prefix(quote + 1);
        // A doubled quote stands for one: when 'a''b' has given a, the second quote of the pair
        // opens the next piece, and the value becomes a'b.
        if (!rest.starts_with(u'\''))
            return value;
        value += u'\'';
    }
}

DbSecret take_value(Text& rest) {
    const bool quoted = rest.starts_with(u'\'');
    const DbSecret inside = quoted ? take_quoted(rest) : DbSecret();
    // A quoted value is already cut off, so its own commas aren't found here.
    const size_t comma = std::min(rest.find(u','), rest.size());
    const Text bare = trimmed(rest.substr(0, comma));
    if (quoted && !bare.empty())
        refuse_form();
    // Without a comma, comma + 1 would lie beyond the end, and substr would throw.
    rest = trimmed(rest.substr(std::min(comma + 1, rest.size())));
    return quoted ? inside : DbSecret(bare);
}

int64_t number_of(const std::u16string& word, Text text, int64_t lowest, int64_t highest) {
    DbValue value = std::u16string(text);
    if (!db_convert(value, DBI_LONGLONG))
        refuse_value(word);
    const int64_t number = std::get<int64_t>(value);
    if (number < lowest || number > highest)
        refuse_value(word);
    return number;
}

void set(DbOptions& options, const std::u16string& word, const DbSecret& value) {
    const auto* flag = std::ranges::find(SWITCHES, word, [](const auto& entry) { return entry.first; });
    if (flag != std::end(SWITCHES)) {
        options.*flag->second = number_of(word, value, 0, 1);
    } else if (word == u"timeout") {
        options.timeout = number_of(word, value, 0, LONGEST_TIMEOUT);
    } else if (word == u"bindstyle") {
        options.bind_style = DBI_BIND_STYLE(number_of(word, value, DBI_LITERALS, DBI_NAMED_MARKERS));
    } else if (word == u"ondisconnect") {
        options.rollback_on_disconnect = shr_names_equal(value, u"rollback");
        if (!options.rollback_on_disconnect && !shr_names_equal(value, u"commit"))
            refuse_value(word);
    } else if (word == u"driver") {
        options.driver = value;
    } else {
        // An unknown word is no error: it is kept with its value, and twice if it is given twice.
        options.others.emplace_back(word, value);
    }
}

} // namespace

DbOptions DbOptions::read(Text dbparm) {
    DbOptions options;
    for (Text rest = trimmed(dbparm); !rest.empty();) {
        // Taken in a statement of its own, because C++ doesn't fix the order in which arguments
        // are evaluated and the word must be cut off before the value.
        const std::u16string word = take_word(rest);
        set(options, word, take_value(rest));
    }
    return options;
}
