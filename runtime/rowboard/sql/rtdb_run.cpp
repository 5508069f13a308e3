#include "rowboard/sql/rtdb_run.h"

#include "numbers/fields.h"
#include "shr/text/shr_text.h"

namespace {

using Text = std::u16string_view;
using enums::sqlfunction;

bool changes_rows(sqlfunction kind) {
    return kind == sqlfunction::sqldbinsert || kind == sqlfunction::sqldbupdate ||
           kind == sqlfunction::sqldbdelete;
}

auto find_among(std::vector<std::shared_ptr<RTDB_STMT>>& statements, const RTDB_DECLARATION& declaration) {
    return std::ranges::find_if(statements, [&](const std::shared_ptr<RTDB_STMT>& known) {
        return known->identity == declaration.identity && rtdb_are_same(known->name, declaration.name);
    });
}

} // namespace

std::optional<RTDB_RUN> RTDB_RUN::on_transaction(COB_THIS* ctx, OB_OBJECT* transaction) {
    std::shared_ptr<RTDB_TRANS> trans = rtdb_resolve_shared(ctx, transaction);
    return trans ? std::optional(RTDB_RUN(ctx, std::move(trans))) : std::nullopt;
}

std::optional<RTDB_RUN> RTDB_RUN::on_staging_area(COB_THIS* ctx, OB_OBJECT* staging) {
    OB_OBJECT* transaction =
        staging ? ob_get_inst_field(ctx, staging, fields::dynamicstagingarea::currenttrans) : nullptr;
    if (transaction)
        return on_transaction(ctx, transaction);
    rt_error(ctx, staging ? errors::database_command_failed : errors::null_object);
    return std::nullopt;
}

std::optional<RTDB_RUN> RTDB_RUN::on_source(COB_THIS* ctx, OB_OBJECT* source,
                                            const RTDB_DECLARATION& declaration) {
    return declaration.dynamic ? on_staging_area(ctx, source) : on_transaction(ctx, source);
}

// --- Telling the script ------------------------------------------------------------------------------------

void RTDB_RUN::succeed() {
    report(DBI_STATUS{});
}

bool RTDB_RUN::fail(uint32_t message) {
    rtdb_set_status(ctx_, trans_->object.get(), DBI_FAILED, message, syntax_text());
    return false;
}

bool RTDB_RUN::report(DBI_CONNECTION* from) {
    return report(from->status, shr_dbi_row_count(from));
}

bool RTDB_RUN::report(const DBI_STATUS& status, int64_t rows) {
    const bool succeeded = status.succeeded();
    rtdb_report(ctx_, trans_->object.get(), status, rows, syntax_text());
    return succeeded;
}

bool RTDB_RUN::preview(sqlfunction kind, RTDB_SYNTAX text) {
    syntax = std::move(text);
    const DBI_CALLBACK callback = connection()->callback;
    const DBI_EVENT_ARGUMENTS arguments = {
        static_cast<int32_t>(kind), rtdb_without_leading_blanks(*syntax), {}};
    const bool is_refused = callback && callback(connection(), arguments, DBI_EVENT::Preview) != 0;
    if (is_refused || !rtdb_result(ctx_)) // A script that fails or halts hasn't consented.
        return report({DBI_CANCELLED, DBI_FAILED, rt_format_message(errors::cancelled_by_preview, {})});
    if (!trans_->is_connected)
        return fail(errors::transaction_not_connected);
    if (statement_ && !statement_->is_open)
        return fail(is_procedure() ? errors::procedure_not_executed : errors::cursor_not_open);
    return true;
}

// --- Executing ---------------------------------------------------------------------------------------------

// Writes the text with its values, previews it and runs it; a success is left to the caller to report. Where
// the driver wants it, a statement that isn't `direct` is prepared first and run by a command of its own,
// also when it has no values.
bool RTDB_RUN::send(DBI_CONNECTION* to, RTDB_TEXT& source, DBI_PARAMS&& values, bool direct) {
    const DBI_BIND_STYLE style = is_procedure()
                                     ? DBI_BIND_STYLE(shr_dbi_dispatch(to, DBI_ASK_PROCEDURE_BIND_STYLE))
                                     : traits().bind_style;
    RTDB_SYNTAX text = values.empty()          ? source.as_written()
                       : style == DBI_LITERALS ? rtdb_with_literals(to, source, values)
                                               : source.with_markers(style);
    if (!text) {
        syntax = source.as_written();
        return report(to);
    }
    if (!preview(source.kind, std::move(text)))
        return false;

    const bool binds = style != DBI_LITERALS && !values.empty();
    const bool prepares = binds || (!direct && traits().execute_on_open);
    if (binds)
        shr_dbi_prepare_with(to, *syntax, std::move(values));
    else if (prepares)
        shr_dbi_prepare(to, *syntax);
    else
        shr_dbi_execute(to, is_procedure(), *syntax);
    if (prepares && to->status.succeeded())
        shr_dbi_dispatch(to, DBI_RUN);
    rtdb_set_text_field(ctx_, trans_->object.get(), fields::transaction::sqlreturndata, to->return_data);
    return to->status.succeeded() || report(to);
}

bool RTDB_RUN::rtdb_exec_text(DBI_CONNECTION* to, RTDB_TEXT& source, DBI_PARAMS&& values, bool direct) {
    return send(to, source, std::move(values), direct) && report(to);
}

void RTDB_RUN::execute(RTDB_TEXT& source, DBI_PARAMS&& values) {
    rtdb_exec_text(connection(), source, std::move(values), true);
    end_statement();
}

void RTDB_RUN::end_statement() {
    shr_dbi_end_statement(connection());
    take_spent_parameters(connection());
}

void RTDB_RUN::take_spent_parameters(DBI_CONNECTION* from) {
    if (DBI_PARAMS spent = shr_dbi_spent_parameters(from); !spent.empty())
        rtdb_session(ctx_).spent_parameters = std::move(spent);
}

// The statement has ended before the row is stored if a store can run a script.
void RTDB_RUN::select(RTDB_TEXT& source, DBI_PARAMS&& values, RTDB_INTO& into) {
    DBI_CONNECTION* main = connection();
    if (!send(main, source, std::move(values), false))
        return;
    if (shr_dbi_column_count(main) != into.outputs.size()) {
        end_statement();
        fail(errors::column_count_differs);
        return;
    }
    shr_dbi_bind_columns(main, into.row);
    shr_dbi_fetch_next(main);
    const bool found = main->status.succeeded();
    bool stored = found && into.runs_no_script && rtdb_store_columns(ctx_, into.outputs, into.row);
    if (found)
        shr_dbi_fetch_next(main);
    end_statement();

    const DBI_STATUS last = main->status;
    if (found) {
        report(DBI_STATUS{}, 1);
        if (!into.runs_no_script)
            stored = rtdb_store_columns(ctx_, into.outputs, into.row);
        if (!stored)
            return;
    }
    if (!found || last.failed())
        report(last);
    else if (last.succeeded())
        fail(errors::more_than_one_row);
}

// --- Cursors and procedures --------------------------------------------------------------------------------

bool RTDB_RUN::is_closed(const RTDB_DECLARATION& declaration, RTDB_STMT::Kind kind) {
    return find_among(trans_->statements, declaration) == trans_->statements.end() ||
           fail(kind == RTDB_STMT::Cursor ? errors::cursor_already_open
                                          : errors::procedure_already_executing);
}

bool RTDB_RUN::find_open(const RTDB_DECLARATION& declaration, uint32_t message) {
    const auto found = find_among(trans_->statements, declaration);
    if (found == trans_->statements.end())
        return fail(message);
    statement_ = *found;
    return true;
}

void RTDB_RUN::remember(RTDB_INTO& into) const {
    for (RTDB_OUTPUT& output : into.outputs) {
        output.kept = *output.variable;
        output.variable = &output.kept;
    }
    into.locals = rtdb_locals(ctx_);
    into.trans = trans_;
    into.cursor = statement_;
}

// Where there are no columns, the types stay those of the last set of rows.
void RTDB_RUN::rtdb_describe_and_bind() {
    const size_t count = shr_dbi_column_count(statement_->own.get());
    statement_->has_columns = count > 0;
    if (!statement_->has_columns)
        return;
    statement_->column_count = count;
    if (statement_->takes_descriptions)
        shr_dbi_column_types(statement_->own.get(), statement_->types);
}

// One that was open before is taken again, unless the run that it was closed in still goes on.
std::shared_ptr<RTDB_STMT> RTDB_RUN::new_statement(const RTDB_DECLARATION& declaration,
                                                   RTDB_STMT::Kind kind) {
    std::shared_ptr<RTDB_STMT> statement;
    if (const auto closed = find_among(trans_->closed, declaration); closed != trans_->closed.end()) {
        statement = std::move(*closed);
        trans_->closed.erase(closed);
    }
    if (statement && statement.use_count() == 1 && statement->kind == kind) {
        shr_dbi_renew_statement(statement->own.get());
        statement->syntax = nullptr;
        statement->has_columns = false;
        statement->column_count = 0;
        statement->types.clear();
        statement->is_open = true;
        return statement;
    }
    statement = std::make_shared<RTDB_STMT>();
    statement->kind = kind;
    statement->name = declaration.name;
    statement->identity = declaration.identity;
    statement->takes_descriptions = declaration.dynamic;
    statement->own = shr_dbi_open_statement(connection());
    if (kind == RTDB_STMT::Cursor) {
        statement->own->statement_name = declaration.name;
        statement->own->only_read = declaration.only_read;
    }
    return statement;
}

void RTDB_RUN::open(const RTDB_DECLARATION& declaration, RTDB_STMT::Kind kind, RTDB_TEXT& source,
                    DBI_PARAMS&& values) {
    if (kind == RTDB_STMT::Cursor && !declaration.dynamic && !connection()->callback)
        connection()->callback = rtdb_db_callback;
    statement_ = new_statement(declaration, kind);
    trans_->statements.push_back(statement_);

    if (!rtdb_exec_text(statement_->own.get(), source, std::move(values), false))
        return rtdb_stmt_close(*trans_, *statement_);
    statement_->syntax = std::move(syntax);
    rtdb_describe_and_bind();
    const bool is_change = declaration.dynamic && changes_rows(source.kind); // which has rows after RETURNING
    if (statement_->has_columns || is_change || (traits().late_binding && !is_procedure()))
        return;
    rtdb_stmt_close(*trans_, *statement_);
    if (is_procedure())
        rtdb_set_status(ctx_, trans_->object.get(), DBI_NO_MORE_ROWS, RTDB_NO_MESSAGE);
}

bool RTDB_RUN::can_scroll(RT_FETCH_DIRECTION direction) {
    const auto supports = [&](DBI_COMMAND question) {
        return shr_dbi_dispatch(connection(), question) || fail(errors::no_fetch_direction);
    };
    switch (direction) {
    case RT_FETCH_FIRST: return supports(DBI_ASK_FETCH_FIRST);
    case RT_FETCH_LAST: return supports(DBI_ASK_FETCH_LAST);
    case RT_FETCH_PRIOR: return supports(DBI_ASK_FETCH_PRIOR);
    default: return true;
    }
}

bool RTDB_RUN::rtdb_fetch_row(RT_FETCH_DIRECTION direction, std::span<DBI_COLUMN> row) {
    DBI_CONNECTION* own = statement_->own.get();
    shr_dbi_bind_columns(own, row);
    switch (direction) {
    case RT_FETCH_FIRST: shr_dbi_fetch_first(own); break;
    case RT_FETCH_LAST: shr_dbi_fetch_last(own); break;
    case RT_FETCH_PRIOR: shr_dbi_fetch_prior(own); break;
    default: shr_dbi_fetch_next(own);
    }
    if (own->status.failed())
        syntax = statement_->syntax;
    if (own->status.sql_code == DBI_NO_MORE_ROWS && (is_procedure() || own->more_results))
        rtdb_describe_and_bind();
    return report(own);
}

void RTDB_RUN::fetch(RTDB_INTO& into) {
    if (!statement_->has_columns && traits().late_binding) {
        statement_->column_count = into.outputs.size();
        statement_->types.assign(into.outputs.size(), DBI_CHAR);
        statement_->has_columns = !into.outputs.empty();
    }
    if (statement_->column_count != into.outputs.size()) {
        syntax = statement_->syntax;
        fail(errors::column_count_differs);
        return;
    }
    if (!statement_->has_columns)
        return rtdb_set_status(ctx_, trans_->object.get(), DBI_NO_MORE_ROWS, RTDB_NO_MESSAGE);
    if (rtdb_fetch_row(into.direction, into.row))
        rtdb_store_columns(ctx_, into.outputs, into.row);
}

void RTDB_RUN::execute_positioned(RTDB_TEXT& source, DBI_PARAMS&& values) {
    const DbiConnectionPtr beside =
        traits().cursor_connection_ok ? nullptr : shr_dbi_open_statement(connection());
    rtdb_exec_text(beside ? beside.get() : statement_->own.get(), source, std::move(values), true);
}

void RTDB_RUN::close() {
    rtdb_stmt_close(*trans_, *statement_);
    take_spent_parameters(statement_->own.get());
    succeed();
}
