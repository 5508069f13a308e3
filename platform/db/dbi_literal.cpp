// Values written into the text of a statement. No value may become more than a value there.
#include "db/db_link.h"
#include "db/db_sqltext.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace {

using Text = std::u16string_view;

// The connection's setting picks the quote, so texts, dates, quoted booleans and quoted decimals
// all follow it. Blobs don't pass through here and keep single quotes.
std::u16string quoted(const DBI_CONNECTION* connection, Text text) {
    return db_quote(text, connection->dquote_literals ? u'"' : u'\'');
}

std::u16string number_literal(DBI_CONNECTION* connection, const DbValue& value) {
    std::u16string text = db_to_text(value);
    if (std::holds_alternative<float>(value) || std::holds_alternative<double>(value)) {
        if (text.find(u'n') != Text::npos) // The texts "inf" and "nan" would be names.
            throw DbError(shr_text(ShrText::DbInfinite));
        if (text.find_first_of(u".e") == Text::npos) // It must not be divided as an integer.
            text += u".0";
    }
    // This must come before the test for a minus: a decimal quoted here begins with its quote, so
    // it gets no parentheses. A plain -5 becomes (-5).
    if (std::holds_alternative<ShrDecimal>(value) && shr_dbi_dispatch(connection, DBI_ASK_DECIMAL_ADJUSTMENT))
        shr_dbi_quote_decimal(connection, text);
    // Behind another minus its sign would begin a comment.
    return text.starts_with(u'-') ? u"(" + text + u")" : text;
}

std::u16string literal(DBI_CONNECTION* connection, const DBI_PARAM& parameter) {
    const DbTraits& traits = connection->link->traits();
    const DbValue& value = parameter.value;
    if (db_is_null(value))
        return u"null";
    if (const auto* text = std::get_if<std::u16string>(&value)) {
        // Where a backslash escapes, one at the end of the text would take the closing quote into
        // the value, and the literal would run on into the statement. Such a text is refused, not
        // rewritten.
        if (traits.backslash_escapes && text->find(u'\\') != Text::npos)
            throw DbError(shr_text(ShrText::DbBackslash));
        return quoted(connection, *text);
    }
    if (const auto* moment = std::get_if<ShrDateTime>(&value))
        return shr_dbi_datetime_literal(connection, *moment);
    if (std::holds_alternative<DbBlob>(value))
        return (traits.blobs_as_texts ? u"'\\x" : u"x'") + db_to_text(value) + u"'";
    // The parameter's flag decides here, not the type of its value. Without quoted_booleans the
    // value goes on to number_literal.
    if (parameter.boolean && traits.quoted_booleans)
        return quoted(connection, db_to_text(value));
    return number_literal(connection, value);
}

} // namespace

std::optional<std::u16string> shr_dbi_literal(DBI_CONNECTION* connection, const DBI_PARAM& parameter) {
    // Stays empty when literal throws. A null value is no failure and gives the text "null".
    std::optional<std::u16string> text;
    db_report(connection, [&] { text = literal(connection, parameter); });
    return text;
}

std::vector<bool> shr_dbi_real_places(DBI_CONNECTION* connection, Text text) {
    std::vector<bool> places;
    db_report(connection, [&] { places = connection->link->session().real_places(text); });
    return places;
}

// A place can take a literal if a token begins exactly there in every reading tried below. One
// reading that puts it in the middle of a token is enough to refuse the text.
bool shr_dbi_takes_literals(DBI_CONNECTION* connection, Text text, std::span<const size_t> places) {
    const bool may_nest = text.find(u"/*") != Text::npos;
    const bool may_escape = connection->link->traits().backslash_escapes && text.find(u'\\') != Text::npos;
    for (const DbSyntax syntax : {DbSyntax{false, false}, {true, false}, {false, true}, {true, true}}) {
        if ((syntax.nested_comments && !may_nest) || (syntax.backslash_escapes && !may_escape))
            continue;
        const std::vector<DbToken> tokens = db_scan(text, syntax);
        const auto is_free = [&](size_t place) {
            return std::ranges::binary_search(tokens, place, {}, &DbToken::begin);
        };
        if (!std::ranges::all_of(places, is_free)) {
            connection->status = {DBI_OWN_ERROR, DBI_FAILED, shr_text(ShrText::DbMarkerInText)};
            return false;
        }
    }
    return true;
}

std::u16string shr_dbi_datetime_literal(DBI_CONNECTION* connection, const ShrDateTime& marked) {
    return quoted(connection, db_to_text(marked));
}

void shr_dbi_quote_decimal(DBI_CONNECTION* connection, std::u16string& decimal) {
    ShrDecimal number;
    // A text that doesn't parse, or whose number fits a double, stays as it is. The parse must
    // come first, since it fills the number that is then tested.
    if (shr_dec_from_text(&number, decimal.c_str()) && !db_fits_double(number))
        decimal = quoted(connection, decimal);
}
