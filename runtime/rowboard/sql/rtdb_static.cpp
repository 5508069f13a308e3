// The statements that scripts have in full, and those that cursors of both kinds share.
#include "h/rtdb.h"
#include "rowboard/sql/rtdb_run.h"

namespace {

using Slots = std::span<OB_VALUE_SLOT>;

// Reads text and inputs before it asks for a run, so a statement that can't be read does nothing
// to the connection. Sharing the text keeps it alive even if a script that runs meanwhile makes
// the session drop its own.
uint32_t rtdb_exec_dml(COB_THIS* ctx, uint32_t statement, Slots variables, OB_OBJECT* transaction) {
    const RTDB_TEXT_PTR text = rtdb_read_text(ctx, statement, variables.size());
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, variables);
    if (!text || !values)
        return 0;
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction))
        run->execute(*text, std::move(*values));
    // Is 0 only for a pending exception or a stopping run. A database failure that is merely
    // reported in the status fields still answers 1.
    return rtdb_result(ctx);
}

// Two records take part: the cursor's declaration, which finds the open statement, and the
// statement's own text with its inputs.
uint32_t rtdb_exec_positioned(COB_THIS* ctx, uint32_t statement, Slots variables, OB_OBJECT* source,
                              const OB_STATEMENT& cursor) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, cursor);
    const RTDB_TEXT_PTR text = rtdb_read_text(ctx, statement, variables.size());
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, variables);
    if (!declaration || !text || !values)
        return 0;
    auto run = RTDB_RUN::on_source(ctx, source, *declaration);
    // Asked before the cursor is looked for, so a driver without positioned statements gives this
    // message whether or not the cursor is open.
    if (run && !run->traits().positioned_ok)
        run->fail(errors::no_positioned_statements);
    else if (run && run->find_open(*declaration, errors::cursor_not_open))
        run->execute_positioned(*text, std::move(*values));
    return rtdb_result(ctx);
}

// Here the text belongs to the declaration itself, so one record gives name, text and markers. The
// kind keeps cursors and procedures apart.
uint32_t rtdb_stmt_open(COB_THIS* ctx, Slots variables, OB_OBJECT* transaction, const OB_STATEMENT& declared,
                        RTDB_STMT::Kind kind) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, declared);
    const RTDB_TEXT_PTR text = rtdb_read_text(ctx, declared, variables.size());
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, variables);
    if (!declaration || !text || !values)
        return 0;
    // A declaration that is already open must not be opened again, so is_closed has to agree
    // first.
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction); run && run->is_closed(*declaration, kind))
        run->open(*declaration, kind, *text, std::move(*values));
    return rtdb_result(ctx);
}

} // namespace

// --- Single statements -------------------------------------------------------------------------------------

[[gnu::weak]] uint32_t rtdb_insert(COB_THIS* ctx, uint32_t statement, uint32_t count,
                                   OB_VALUE_SLOT* variables, OB_OBJECT* transaction) {
    // Insert, update and delete take the same path. What kind of statement it is gets read later
    // from the first word of the text.
    return rtdb_exec_dml(ctx, statement, {variables, count}, transaction);
}

[[gnu::weak]] uint32_t rtdb_update(COB_THIS* ctx, uint32_t statement, uint32_t count,
                                   OB_VALUE_SLOT* variables, OB_OBJECT* transaction) {
    return rtdb_exec_dml(ctx, statement, {variables, count}, transaction);
}

[[gnu::weak]] uint32_t rtdb_delete(COB_THIS* ctx, uint32_t statement, uint32_t count,
                                   OB_VALUE_SLOT* variables, OB_OBJECT* transaction) {
    return rtdb_exec_dml(ctx, statement, {variables, count}, transaction);
}

[[gnu::weak]] uint32_t rtdb_select(COB_THIS* ctx, uint32_t statement, uint32_t input_count,
                                   uint32_t into_count, OB_VALUE_SLOT* inputs, OB_VALUE_SLOT* variables,
                                   OB_OBJECT* transaction) {
    // The statement's record describes the INTO list, and the query is a record of its own, named
    // by into->query.
    const RTDB_INTO_PTR into = rtdb_read_into(ctx, statement, {variables, into_count});
    // The text stays with the list, so a later run of the same instruction that gets this list
    // back skips the search. Finding the places anew clears it.
    if (into && !into->text)
        into->text = rtdb_read_text(ctx, into->query, input_count);
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, {inputs, input_count});
    if (!into || !into->text || !values)
        return 0;
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction))
        run->select(*into->text, std::move(*values), *into);
    return rtdb_result(ctx);
}

[[gnu::weak]] uint32_t rtdb_executeimmed(COB_THIS* ctx, const char16_t* text, OB_OBJECT* transaction) {
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction))
        run->execute(*std::make_shared<RTDB_TEXT>(text ? text : u"", std::vector<RTDB_SPAN>()), {});
    // A null text runs as the empty one. The list of spans is empty, so a question mark in the
    // text isn't taken as the place of an input. The text lives until execute returns, and isn't
    // kept for a later run.
    return rtdb_result(ctx);
}

// --- Cursors and procedures --------------------------------------------------------------------------------

[[gnu::weak]] uint32_t rtdb_open(COB_THIS* ctx, uint32_t count, OB_VALUE_SLOT* variables,
                                 OB_OBJECT* transaction, OB_STATEMENT* cursor) {
    return rtdb_stmt_open(ctx, {variables, count}, transaction, *cursor, RTDB_STMT::Cursor);
}

[[gnu::weak]] uint32_t rtdb_execute(COB_THIS* ctx, uint32_t count, OB_VALUE_SLOT* variables,
                                    OB_OBJECT* transaction, OB_STATEMENT* procedure) {
    return rtdb_stmt_open(ctx, {variables, count}, transaction, *procedure, RTDB_STMT::Procedure);
}

// The variables here are all outputs, with indicators among them. The source is resolved with the
// declaration's help, then direction and open cursor are checked before a row is read.
[[gnu::weak]] uint32_t rtdb_fetch(COB_THIS* ctx, uint32_t statement, uint32_t count, OB_VALUE_SLOT* variables,
                                  OB_OBJECT* source, OB_STATEMENT* cursor) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, *cursor);
    const RTDB_INTO_PTR into = rtdb_read_into(ctx, statement, {variables, count});
    if (!declaration || !into)
        return 0;
    auto run = RTDB_RUN::on_source(ctx, source, *declaration);
    if (run && run->can_fetch(into->direction) && run->find_open(*declaration, errors::cursor_not_open)) {
        // Outputs match the slots in number only if there are no indicators: two variables and one
        // indicator fill three slots but make two outputs, so that list isn't remembered. A
        // dynamic cursor or an output that runs a script rules it out too.
        if (!declaration->dynamic && into->runs_no_script && into->outputs.size() == count)
            run->remember(*into);
        run->fetch(*into);
    }
    return rtdb_result(ctx);
}

// The short way for a fetch that rtdb_fetch has remembered. False means that nothing was fetched
// and the instruction must go the full way. True means that it is done, even if the direction was
// refused.
bool rtdb_fetch_again(COB_THIS* ctx, const OBDATA& transaction) {
    const RTDB_INTO_PTR into = rtdb_same_into(ctx);
    if (!into)
        return false;
    // Declared after the list it refers to, so the run ends before the list is given back.
    RTDB_RUN run(ctx, *into);
    if (!run.can_go_on(transaction))
        return false;
    if (run.can_fetch(into->direction))
        run.fetch(*into);
    return true;
}

[[gnu::weak]] uint32_t rtdb_updatewithcurs(COB_THIS* ctx, uint32_t statement, uint32_t count,
                                           OB_VALUE_SLOT* variables, OB_OBJECT* source,
                                           OB_STATEMENT* cursor) {
    // Differs from the delete below in name alone. The text carries the verb.
    return rtdb_exec_positioned(ctx, statement, {variables, count}, source, *cursor);
}

[[gnu::weak]] uint32_t rtdb_deletewithcurs(COB_THIS* ctx, uint32_t statement, uint32_t count,
                                           OB_VALUE_SLOT* variables, OB_OBJECT* source,
                                           OB_STATEMENT* cursor) {
    return rtdb_exec_positioned(ctx, statement, {variables, count}, source, *cursor);
}

[[gnu::weak]] uint32_t rtdb_close(COB_THIS* ctx, OB_OBJECT* source, OB_STATEMENT* cursor) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, *cursor);
    if (!declaration)
        return 0;
    auto run = RTDB_RUN::on_source(ctx, source, *declaration);
    // Cursors and procedures both close here, and share the one message for something that isn't
    // open.
    if (run && run->find_open(*declaration, errors::procedure_not_executed))
        run->close();
    return rtdb_result(ctx);
}
