// SELECTBLOB and UPDATEBLOB. The interface takes their column and table apart from the rest of the text, in
// which all values are literals.
#include "db/db_sqltext.h"
#include "h/rtdb.h"
#include "rowboard/sql/rtdb_run.h"
#include "shr/text/shr_texts.h"

namespace {

using Text = std::u16string_view;

// Counted in UTF-16 units; only the text shown in a SELECTBLOB preview is cut, not what the driver
// gets.
constexpr size_t LONGEST_PREVIEW = 1024;

// Answers what report gives for the error, so callers can return it directly.
bool refuse_form(RTDB_RUN& run) {
    return run.report({DBI_OWN_ERROR, DBI_FAILED, shr_text(ShrText::DbBlobForm)});
}

std::u16string name_at(DbTokens tokens) {
    // Takes only the tokens at the front that form one name, and leaves whatever follows.
    return std::u16string(db_text_of(tokens.first(db_name_length(tokens))));
}

// Gives nothing after it has told why.
RTDB_SYNTAX with_literals(RTDB_RUN& run, RTDB_TEXT& source, const DBI_PARAMS& values) {
    RTDB_SYNTAX text = rtdb_with_literals(run.connection(), source, values);
    if (!text)
        run.report(run.connection());
    return text;
}

bool select_blob(COB_THIS* ctx, RTDB_RUN& run, RTDB_TEXT& source, const DBI_PARAMS& values,
                 const RTDB_OUTPUTS& outputs) {
    // Set before the first step that can fail, with the text as the script wrote it and not the
    // one with literals.
    run.syntax = source.as_written();
    const RTDB_SYNTAX text = with_literals(run, source, values);
    if (!text)
        return false;
    const std::vector<DbToken> tokens = db_scan(*text);
    // The search starts behind the first word, so FROM is at least the second token and the
    // subtraction below can't wrap.
    const std::optional<size_t> from = db_find(tokens, u"from", 1);
    if (!from)
        return refuse_form(run);
    const DbTokens list = DbTokens(tokens).subspan(1, *from - 1);
    // The column may be a plain name or a call around one; the longer match at the front wins, so
    // a call isn't cut down to its function name.
    const std::u16string column(db_text_of(list.first(std::max(db_call_length(list), db_name_length(list)))));
    const std::u16string table = name_at(DbTokens(tokens).subspan(*from + 1));
    std::u16string rest = *text;
    // In "selectblob photo from staff" the first 17 characters become blanks and "from" stays at
    // offset 17, so positions in the text remain valid.
    std::fill_n(rest.begin(), tokens[*from].begin, u' ');

    // Exactly one blob variable can receive the value; this is checked before the preview and
    // before the database is asked.
    if (outputs.size() != 1 || outputs[0].variable->type != OB_BINARY)
        return run.fail(errors::no_blob_variable);
    const std::u16string preview = u"SELECTBLOB " + column + u" " + rest;
    if (!run.preview(enums::sqlfunction::sqldbselect, preview.substr(0, LONGEST_PREVIEW)))
        return false;
    const DBI_COLUMN blob = {DBI_BLOB, shr_dbi_select_blob(run.connection(), column, table, rest)};
    // The statement is ended before the report, so that it is also ended when the select failed.
    shr_dbi_end_statement(run.connection());
    return run.report(run.connection()) && rtdb_store_columns(ctx, outputs, {&blob, 1});
}

// The source is "updateblob TABLE set COLUMN = :blob where ...", and the values are those behind the blob.
bool update_blob(RTDB_RUN& run, RTDB_TEXT& source, const DBI_PARAMS& values, const FnValue& variable) {
    run.syntax = source.as_written();
    // The first span is the blob's placeholder, so the head is everything written before it.
    const std::vector<DbToken> head = db_scan(Text(source.text).substr(0, source.spans[0].begin));
    const std::optional<size_t> set = db_find(head, u"set", 1);
    // In "updateblob staff set photo =" SET is token 2 and the name is one token long: 2 + 1 + 2 =
    // 5, the number of tokens. A second column or an expression makes the count differ.
    if (!set || !head[0].is(u"updateblob") || !head.back().is(u"=") ||
        *set + db_name_length(DbTokens(head).subspan(*set + 1)) + 2 != head.size())
        return refuse_form(run);
    const std::u16string table = name_at(DbTokens(head).subspan(1));
    const std::u16string column = name_at(DbTokens(head).subspan(*set + 1));

    // What remains is "from TABLE where ...", with everything in its old place.
    constexpr Text FROM = u"from      ";
    std::u16string from(source.text);
    // The check above made sure that the first word is "updateblob", whose ten characters match
    // the padded FROM; nothing behind it moves.
    from.replace(head[0].begin, FROM.size(), FROM);
    // Blanks out SET, the column, the equals sign and the placeholder, but keeps the length,
    // because the remaining spans still hold offsets into the old text.
    std::fill(from.begin() + head[*set].begin, from.begin() + source.spans[0].end, u' ');
    // The blob goes to the driver by itself, so its span is dropped; the spans left then pair up
    // with the values.
    const std::vector<RTDB_SPAN> spans(source.spans.begin() + 1, source.spans.end());
    const RTDB_SYNTAX rest = with_literals(run, *std::make_shared<RTDB_TEXT>(from, spans), values);
    if (!rest)
        return false;

    if (variable.type() != OB_BINARY)
        return run.fail(errors::no_blob_variable);
    DbBlob blob(variable.as<FnBytes>());
    // Null is always refused, an empty blob only when the driver says that it can't take one.
    if (variable.is_null() || (blob.empty() && !shr_dbi_dispatch(run.connection(), DBI_ASK_EMPTY_BLOBS)))
        return run.fail(errors::empty_blob_variable);
    const std::vector<DbToken> tokens = db_scan(*rest);
    // Without a WHERE the span starts at the end of the tokens, and the preview shows no
    // condition.
    const Text where =
        db_text_of(DbTokens(tokens).subspan(db_find(tokens, u"where").value_or(tokens.size())));
    if (!run.preview(enums::sqlfunction::sqldbupdate,
                     (u"UPDATEBLOB " + table + u" set " + column + u" = ? ").append(where)))
        return false;
    // The text was built with literals already, so the blob is the only value that travels
    // separately.
    shr_dbi_update_blob(run.connection(), column, table, *rest, std::move(blob));
    shr_dbi_end_statement(run.connection());
    return run.report(run.connection());
}

} // namespace

[[gnu::weak]] uint32_t rtdb_selectblob(COB_THIS* ctx, uint32_t statement, uint32_t input_count,
                                       uint32_t into_count, OB_VALUE_SLOT* inputs, OB_VALUE_SLOT* variables,
                                       OB_OBJECT* transaction) {
    const RTDB_INTO_PTR into = rtdb_read_into(ctx, statement, {variables, into_count});
    // When the INTO part can't be read its query isn't touched, and the null text leads to the
    // return below.
    const RTDB_TEXT_PTR text = into ? rtdb_read_text(ctx, into->query, input_count) : nullptr;
    const std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, {inputs, input_count});
    if (!text || !values)
        return 0;
    // The answer of select_blob is dropped on purpose: the outcome is read from the context, which
    // also covers the case that no run was made.
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction))
        select_blob(ctx, *run, *text, *values, into->outputs);
    return rtdb_result(ctx);
}

[[gnu::weak]] uint32_t rtdb_updateblob(COB_THIS* ctx, uint32_t statement, uint32_t count, uint32_t,
                                       OB_VALUE_SLOT* variables, OB_OBJECT* transaction, const OBDATA* blob) {
    // The text has one placeholder more than there are variables, since the blob arrives as an
    // argument of its own.
    const RTDB_TEXT_PTR text = rtdb_read_text(ctx, statement, count + 1);
    const std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, {variables, count});
    if (!text || !values)
        return 0;
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction))
        update_blob(*run, *text, *values, FnValue(ctx, blob));
    return rtdb_result(ctx);
}
