// Statements whose texts scripts make when they run, and keep in a staging area.
#include "h/rtdb.h"
#include "numbers/fields.h"
#include "rowboard/sql/rtdb_description.h"
#include "rowboard/sql/rtdb_run.h"

namespace {

using staging_field = fields::dynamicstagingarea;

bool is_there(COB_THIS* ctx, const OB_OBJECT* area) {
    if (!area)
        rt_error(ctx, errors::null_object);
    return area;
}

RTDB_TEXT_PTR staged_text(COB_THIS* ctx, OB_OBJECT* staging) {
    return rtdb_session(ctx).made_texts.find(rtdb_text_field(ctx, staging, staging_field::command));
}

bool fit_markers(RTDB_RUN& run, const RTDB_TEXT& text, const std::optional<DBI_PARAMS>& values) {
    if (values && values->size() == text.spans.size())
        return true;
    run.syntax = text.as_written();
    return run.fail(errors::marker_count_differs);
}

// There are no values when the description area hasn't got them.
uint32_t rtdb_open_dynamic(COB_THIS* ctx, OB_OBJECT* staging, const OB_STATEMENT& declared,
                           RTDB_STMT::Kind kind, std::optional<DBI_PARAMS> values) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, declared);
    if (!declaration)
        return 0;
    if (auto run = RTDB_RUN::on_staging_area(ctx, staging); run && run->is_closed(*declaration, kind)) {
        const RTDB_TEXT_PTR text = staged_text(ctx, staging);
        if (fit_markers(*run, *text, values))
            run->open(*declaration, kind, *text, std::move(*values));
    }
    return rtdb_result(ctx);
}

uint32_t open_with_variables(COB_THIS* ctx, OB_OBJECT* staging, const OB_STATEMENT& declared,
                             RTDB_STMT::Kind kind, std::span<OB_VALUE_SLOT> variables) {
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, variables);
    return values && rtdb_open_dynamic(ctx, staging, declared, kind, std::move(values));
}

uint32_t open_with_description(COB_THIS* ctx, OB_OBJECT* staging, const OB_STATEMENT& declared,
                               RTDB_STMT::Kind kind, OB_OBJECT* description) {
    return is_there(ctx, description) &&
           rtdb_open_dynamic(ctx, staging, declared, kind, rtdb_inputs_from_description(ctx, description));
}

} // namespace

[[gnu::weak]] uint32_t rtdb_prepare(COB_THIS* ctx, OB_OBJECT* staging, const char16_t* text,
                                    OB_OBJECT* transaction) {
    if (!is_there(ctx, staging))
        return 0;
    if (auto run = RTDB_RUN::on_transaction(ctx, transaction)) {
        const RTDB_TEXT_PTR command = rtdb_session(ctx).made_texts.find(text ? text : u" ");
        ob_set_int_field(ctx, staging, staging_field::numparms, static_cast<int32_t>(command->spans.size()));
        rtdb_set_text_field(ctx, staging, staging_field::command, command->text);
        ob_set_obinst_field(ctx, staging, staging_field::currenttrans, transaction);
        run->succeed();
    }
    return rtdb_result(ctx);
}

[[gnu::weak]] uint32_t rtdb_describe(COB_THIS* ctx, OB_OBJECT* staging, OB_OBJECT* description) {
    auto run = is_there(ctx, description) ? RTDB_RUN::on_staging_area(ctx, staging) : std::nullopt;
    if (!run)
        return rtdb_result(ctx);
    DBI_CONNECTION* connection = run->connection();
    const RTDB_TEXT_PTR text = staged_text(ctx, staging);
    run->syntax = text->as_written();
    rtdb_describe_inputs(ctx, description, text->spans.size());

    const WeakHolder area = description; // `dbnotification` may destroy it.
    DBI_STATUS status;
    if (shr_dbi_dispatch(connection, DBI_ASK_DESCRIBE)) {
        shr_dbi_describe(connection, text->text);
        status = connection->status;
    }
    if (area)
        rtdb_describe_outputs(ctx, description, connection->description);
    shr_dbi_end_description(connection);
    run->report(status);
    return rtdb_result(ctx);
}

// Without values the text goes as it is, whatever markers it has.
[[gnu::weak]] uint32_t rtdb_executedyn(COB_THIS* ctx, uint32_t, uint32_t count, OB_VALUE_SLOT* variables,
                                       OB_OBJECT* staging) {
    std::optional<DBI_PARAMS> values = rtdb_inputs(ctx, {variables, count});
    if (auto run = values ? RTDB_RUN::on_staging_area(ctx, staging) : std::nullopt) {
        const RTDB_TEXT_PTR text = staged_text(ctx, staging);
        if (count == 0 || fit_markers(*run, *text, values))
            run->execute(*text, std::move(*values));
    }
    return rtdb_result(ctx);
}

[[gnu::weak]] uint32_t rtdb_opendyn(COB_THIS* ctx, uint32_t, uint32_t count, OB_VALUE_SLOT* variables,
                                    OB_OBJECT* staging, OB_STATEMENT* cursor) {
    return open_with_variables(ctx, staging, *cursor, RTDB_STMT::Cursor, {variables, count});
}

[[gnu::weak]] uint32_t rtdb_execdynproc(COB_THIS* ctx, uint32_t, uint32_t count, OB_VALUE_SLOT* variables,
                                        OB_OBJECT* staging, OB_STATEMENT* procedure) {
    return open_with_variables(ctx, staging, *procedure, RTDB_STMT::Procedure, {variables, count});
}

[[gnu::weak]] uint32_t rtdb_opendynwithdesc(COB_THIS* ctx, uint32_t, OB_OBJECT* staging,
                                            OB_OBJECT* description, OB_STATEMENT* cursor) {
    return open_with_description(ctx, staging, *cursor, RTDB_STMT::Cursor, description);
}

[[gnu::weak]] uint32_t rtdb_execdynwithdesc(COB_THIS* ctx, uint32_t, OB_OBJECT* staging,
                                            OB_OBJECT* description, OB_STATEMENT* procedure) {
    return open_with_description(ctx, staging, *procedure, RTDB_STMT::Procedure, description);
}

[[gnu::weak]] uint32_t rtdb_fetchwithdesc(COB_THIS* ctx, uint32_t statement, OB_OBJECT* staging,
                                          OB_OBJECT* description, OB_STATEMENT* cursor) {
    const std::optional<RTDB_DECLARATION> declaration = rtdb_read_declaration(ctx, *cursor);
    const RTDB_INTO_PTR into = rtdb_read_into(ctx, statement, {});
    if (!declaration || !into || !is_there(ctx, description))
        return 0;
    auto run = RTDB_RUN::on_staging_area(ctx, staging);
    if (!run || !run->can_fetch(into->direction) || !run->find_open(*declaration, errors::cursor_not_open))
        return rtdb_result(ctx);
    const RTDB_STMT& open = run->statement();
    if (!open.has_columns) {
        run->syntax = staged_text(ctx, staging)->as_written();
        run->fail(errors::descriptor_not_referenced);
        return rtdb_result(ctx);
    }
    DBI_COLUMNS row(open.types.size());
    rtdb_outputs_from_description(ctx, description, open.types, row);
    if (run->rtdb_fetch_row(into->direction, row))
        rtdb_store_in_description(ctx, description, open.types, row);
    return rtdb_result(ctx);
}
