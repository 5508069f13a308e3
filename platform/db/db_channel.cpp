#include "db/db_channel.h"

#include "db/db_sqltext.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <utility>

namespace {

using Text = std::u16string_view;

// --- Reading statements ------------------------------------------------------------------------------------

bool is_any(const DbToken& token, std::initializer_list<Text> words) {
    return std::ranges::any_of(words, [&](Text word) { return token.is(word); });
}

// Drivers would cut such a text short, or store something else.
void check_text(Text text) {
    constexpr char16_t SURROGATE_MASK = 0xFC00, HIGH = 0xD800, LOW = 0xDC00, BEHIND_LOW = 0xE000;
    char16_t suspects = 0; // Without a way out of the loop the compiler takes many units in one step.
    for (const char16_t unit : text)
        suspects |= static_cast<char16_t>(unit - HIGH) < BEHIND_LOW - HIGH || unit == 0 ? 1 : 0;
    if (!suspects)
        return;
    for (size_t i = 0; i < text.size(); ++i) {
        const int half = text[i] & SURROGATE_MASK;
        if (half == HIGH && i + 1 < text.size() && (text[i + 1] & SURROGATE_MASK) == LOW)
            ++i;
        else if (half == HIGH || half == LOW || text[i] == 0)
            throw DbError(shr_text(ShrText::DbBadCharacter));
    }
}

bool is_small(const DBI_PARAM& parameter) {
    constexpr size_t MOST_UNITS = 256;
    const auto* text = std::get_if<std::u16string>(&parameter.value);
    return (!text || text->capacity() <= MOST_UNITS) && !std::holds_alternative<DbBlob>(parameter.value) &&
           parameter.items.empty();
}

// Gives the last part of the name at the start, without its quotes.
std::u16string table_at(DbTokens tokens) {
    const size_t length = db_name_length(tokens);
    if (length == 0)
        return {};
    return std::u16string(db_bare_name(tokens[length - 1]));
}

bool calls_aggregate(DbTokens list) {
    for (size_t i = 0; i + 1 < list.size(); ++i) {
        if (list[i + 1].is(u"(") &&
            is_any(list[i], {u"count", u"sum", u"total", u"avg", u"min", u"max", u"group_concat",
                             u"json_group_array", u"json_group_object"}))
            return true;
    }
    return false;
}

// Gives the index of the FROM of a query whose rows are those of one table.
std::optional<size_t> from_of_plain_query(DbTokens tokens) {
    const std::optional<size_t> from = db_find(tokens, u"from");
    if (!from || !tokens[0].is(u"select") || calls_aggregate(tokens.first(*from)))
        return std::nullopt;
    for (const Text word :
         {u"distinct", u"group", u"having", u"union", u"intersect", u"except", u"join", u";"}) {
        if (db_find(tokens, word))
            return std::nullopt;
    }
    DbTokens rest = tokens.subspan(*from + 1);
    if (db_name_length(rest) == 0)
        return std::nullopt;
    for (const DbToken& token : rest.subspan(db_name_length(rest))) {
        if (is_any(token, {u"where", u"order", u"limit", u"offset", u"fetch", u"for"}))
            break;
        if (!token.is_name())
            return std::nullopt;
    }
    return from;
}

bool is_positioned(DbTokens tokens) {
    constexpr size_t CONDITION_LENGTH = 4;
    if (tokens.size() < CONDITION_LENGTH + 2 || !is_any(tokens[0], {u"update", u"delete"}))
        return false;
    const DbTokens end = tokens.last(CONDITION_LENGTH);
    return end[0].is(u"where") && end[1].is(u"current") && end[2].is(u"of") && end[3].is_name();
}

std::u16string changed_table(DbTokens tokens) {
    const size_t verb_length = tokens[1].is(u"from") ? 2 : tokens[1].is(u"or") ? 3 : 1;
    return table_at(tokens.subspan(verb_length));
}

std::u16string joined(const std::vector<std::u16string>& names, Text suffix, Text separator) {
    std::u16string list;
    for (const std::u16string& name : names)
        list.append(list.empty() ? Text() : separator).append(name).append(suffix);
    return list;
}

// --- Preparing ---------------------------------------------------------------------------------------------

// The address goes behind the client's columns, so that "order by 1" keeps its meaning. A database that
// refuses it, as it may for a view, gets the query as it is.
bool prepare_with_address(DbSession& session, DbPrepared& prepared, DbTokens tokens,
                          const DBI_PARAMS& parameters) {
    const std::vector<std::u16string>& address = session.traits().row_address;
    const std::optional<size_t> from = from_of_plain_query(tokens);
    if (address.empty() || !from)
        return false;
    std::u16string text = prepared.text;
    text.insert(tokens[*from].begin, u", " + joined(address, u"", u", ") + u" ");
    try {
        prepared.statement = session.prepare(text);
        prepared.statement->bind(parameters);
        prepared.statement->columns();
    } catch (const DbError& error) {
        if (error.ends_connection || session.is_lost())
            throw;
        return false;
    }
    prepared.address_columns = address.size();
    prepared.table = table_at(tokens.subspan(*from + 1));
    return true;
}

DbPreparedPtr prepare_anew(DbSession& session, Text text, DbTokens tokens, const DBI_PARAMS& parameters,
                           DbUse use) {
    check_text(text);
    auto prepared = std::make_unique<DbPrepared>();
    prepared->text = text;
    if (tokens.size() > 1 && is_any(tokens[0], {u"execute", u"exec"})) {
        const DbTokens name = tokens.subspan(1, db_name_length(tokens.subspan(1)));
        if (name.empty())
            throw DbError(shr_text(ShrText::DbNoProcedureName));
        DbTokens arguments = tokens.subspan(1 + name.size());
        if (db_call_length(tokens.subspan(1)) == tokens.size() - 1)
            arguments = arguments.subspan(1, arguments.size() - 2);
        prepared->statement = session.prepare_procedure(db_text_of(name), db_text_of(arguments));
        return prepared;
    }
    prepared->use = use;
    prepared->reusable =
        !tokens.empty() && !db_find(tokens, u";") &&
        is_any(tokens[0], {u"select", u"insert", u"update", u"delete", u"with", u"values"}) &&
        !(use != DbUse::Statement && session.traits().named_cursors);
    if (use != DbUse::Cursor || !prepare_with_address(session, *prepared, tokens, parameters))
        prepared->statement = session.prepare(text);
    return prepared;
}

} // namespace

DBI_DESCRIPTIONS db_describe(DbSession& session, Text text) {
    const std::vector<DbToken> tokens = db_scan(text);
    if (is_positioned(tokens))
        return {};
    session.notice_changed_tables();
    return prepare_anew(session, text, tokens, {}, DbUse::Statement)->statement->columns_with_origins();
}

void db_check_parameters(const DBI_PARAMS& parameters) {
    const auto check = [](const DbValue& value) {
        if (const auto* text = std::get_if<std::u16string>(&value))
            check_text(*text);
    };
    for (const DBI_PARAM& parameter : parameters) {
        check(parameter.value);
        std::ranges::for_each(parameter.items, check);
    }
}

void db_refuse_column(const DbValue& value, Text name) {
    constexpr size_t MOST_SHOWN = 60;
    throw DbError(shr_text(ShrText::DbNotConvertible, {name, Text(db_to_text(value)).substr(0, MOST_SHOWN)}));
}

void db_convert_column(DbValue& value, DBI_TYPE type, Text name, bool exactly) {
    if (!(exactly ? db_convert_exactly(value, type) : db_convert(value, type)))
        db_refuse_column(value, name);
}

// --- Running -----------------------------------------------------------------------------------------------

void DbChannel::prepare(Text text, DBI_PARAMS&& parameters, bool may_be_cursor) {
    row_count = 0;
    positioned_.reset();
    DbSession& session = link().session();
    const bool is_cursor_now = may_be_cursor && connection_.parent && !connection_.statement_name.empty();
    const DbUse use = !is_cursor_now          ? DbUse::Statement
                      : connection_.only_read ? DbUse::ReadCursor
                                              : DbUse::Cursor;
    if (!is_cursor())
        end();
    db_check_parameters(parameters);

    DbPreparedPtr prepared = link().take_kept(text, use);
    if (!prepared) {
        const std::vector<DbToken> tokens = db_scan(text);
        if (is_positioned(tokens)) {
            positioned_ = {std::u16string(db_text_of(tokens)), changed_table(tokens),
                           std::u16string(tokens.back().text), tokens.end()[-3].begin - tokens[0].begin,
                           std::move(parameters)};
            return;
        }
        end();
        if (ending_ = db_ending(tokens); ending_ != DbEnding::None)
            return;
        prepared = prepare_anew(session, text, tokens, parameters, use);
    }
    end();
    parameters_ = std::move(parameters);
    prepared->statement->bind(parameters_);
    if (prepared->use != DbUse::Statement && link().traits().named_cursors)
        prepared->statement->name_cursor(connection_.statement_name);
    prepared_ = std::move(prepared);
    state_ = State::Prepared;
}

void DbChannel::run() {
    row_count = 0;
    connection_.return_data.clear();
    link().session();
    if (positioned_)
        return run_positioned(*std::exchange(positioned_, std::nullopt));
    if (ending_ != DbEnding::None)
        return link().end_by_text(ending_);
    if (state_ != State::Prepared)
        throw DbError(shr_text(ShrText::DbNotPrepared));
    try {
        run_prepared();
    } catch (const DbError& error) {
        if (!error.stale || !prepared_->was_used) {
            end();
            throw;
        }
        const DbPreparedPtr failed = std::move(prepared_);
        prepare(failed->text, DBI_PARAMS(std::move(parameters_)), failed->use != DbUse::Statement);
        run();
    }
}

void DbChannel::run_prepared() {
    statement().run();
    state_ = State::BeforeRows;
    scrolls_ = link().options.scroll && connection_.parent;
    if (!statement().columns().empty() && (scrolls_ || statement().is_unfinished())) {
        settle_types();
        keep_remaining_rows();
    }
    row_count = statement().changed_rows();
    if (const std::optional<int64_t> id = statement().new_row_id())
        connection_.return_data = db_to_text(*id);
}

void DbChannel::end_last() noexcept {
    if (prepared_)
        link().keep(std::move(prepared_));
    spent_parameters = std::ranges::all_of(parameters_, is_small) ? std::move(parameters_) : DBI_PARAMS();
    parameters_.clear();
    positioned_.reset();
    ending_ = DbEnding::None;
    kept_.reset();
    state_ = State::Ended;
}

// --- At a cursor's row -------------------------------------------------------------------------------------

DbChannel& DbChannel::cursor_named(Text name) {
    const auto has_it = [&](const DBI_CONNECTION* connection) {
        return connection->channel->is_cursor() && shr_names_equal(connection->statement_name, name);
    };
    if (has_it(&connection_))
        return *this;
    const auto found = std::ranges::find_if(link().connections, has_it);
    if (found == link().connections.end())
        throw DbError(shr_text(ShrText::DbCursorClosed, {name}));
    return *(*found)->channel;
}

// The rows still to come are read now, so that the cursor can't meet a changed row a second time.
std::span<DbValue> DbChannel::row_address() {
    const size_t count = prepared_->address_columns;
    if (count == 0)
        throw DbError(shr_text(ShrText::DbCursorReadOnly));
    if (state_ != State::OnRow)
        throw DbError(shr_text(ShrText::DbCursorNoRow));
    if (!kept_) {
        DbRow current(statement().columns().size());
        for (size_t i = current.size() - count; i < current.size(); ++i)
            current[i] = statement().value(i);
        keep_remaining_rows();
        kept_->push_front(std::move(current));
        position_ = 1;
    }
    return std::span((*kept_)[position_ - 1]).last(count);
}

void DbChannel::run_positioned(Positioned positioned) {
    DbChannel& cursor = cursor_named(positioned.cursor);
    const DbTraits& traits = link().traits();
    if (traits.named_cursors) {
        check_text(positioned.text);
        const DbStatementPtr change = link().session().prepare(positioned.text);
        change->bind(positioned.parameters);
        change->run();
        row_count = change->changed_rows();
        return;
    }

    const std::span<DbValue> address = cursor.row_address();
    if (!shr_names_equal(positioned.table, cursor.prepared_->table))
        throw DbError(shr_text(ShrText::DbCursorTable, {positioned.cursor, positioned.table}));
    for (const DbValue& part : address)
        positioned.parameters.emplace_back().value = db_is_null(part) ? part : db_to_text(part);
    positioned.text.resize(positioned.condition);
    positioned.text += joined(traits.row_address, u" = ?", u" and ") + u" returning " +
                       joined(traits.row_address, u"", u", ");

    const DbiConnectionPtr beside = shr_dbi_open_statement(&connection_);
    DbChannel& change = *beside->channel;
    change.prepare(positioned.text, std::move(positioned.parameters), false);
    change.run();
    if (!change.step(DbDirection::Next))
        throw DbError(shr_text(ShrText::DbCursorRowGone));
    const bool deleted = db_scan(positioned.text)[0].is(u"delete");
    DbRow moved_to = change.kept_ ? change.kept_->front() : change.read_row();
    for (size_t i = 0; i < address.size(); ++i)
        address[i] = deleted ? DbValue() : std::move(moved_to[i]);
    row_count = 1;
}

// --- Rows --------------------------------------------------------------------------------------------------

std::span<const DBI_DESCRIPTION> DbChannel::columns() {
    if (state_ == State::Ended)
        return {};
    const std::span<const DBI_DESCRIPTION> all = statement().columns();
    return all.first(all.size() - prepared_->address_columns);
}

void DbChannel::settle_types() {
    if (state_ == State::BeforeRows)
        statement().settle_types();
}

DbRow DbChannel::read_row() {
    DbRow row(statement().columns().size());
    for (size_t i = 0; i < row.size(); ++i)
        row[i] = statement().value(i);
    return row;
}

void DbChannel::keep_remaining_rows() {
    std::deque<DbRow> rows;
    while (statement().next_row())
        rows.push_back(read_row());
    kept_ = std::move(rows);
    position_ = 0;
}

// After a failure the database would call the next row the end, or take the whole transaction for failed.
bool DbChannel::read_next() {
    try {
        return statement().next_row();
    } catch (const DbError&) {
        end();
        throw;
    }
}

bool DbChannel::step(DbDirection direction) {
    if (direction != DbDirection::Next && !scrolls_)
        throw DbError(shr_text(ShrText::DbCursorForward));
    if (!kept_)
        return read_next();
    if (!scrolls_ && position_ == 1 && !kept_->empty()) {
        kept_->pop_front();
        position_ = 0;
    }
    switch (direction) {
    case DbDirection::Next: position_ = std::min(position_, kept_->size()) + 1; break;
    case DbDirection::Prior: position_ = std::max<size_t>(position_, 1) - 1; break;
    case DbDirection::First: position_ = 1; break;
    case DbDirection::Last: position_ = kept_->size(); break;
    }
    return position_ >= 1 && position_ <= kept_->size();
}

// A cursor that scrolls stays in its last set, so that it can come back from the end.
void DbChannel::leave_set() {
    connection_.more_results = statement().next_set();
    if (!connection_.more_results) {
        if (!scrolls_)
            state_ = State::Ended;
        return;
    }
    kept_.reset();
    if (scrolls_)
        keep_remaining_rows();
}

bool DbChannel::fetch(DbDirection direction, std::span<DBI_COLUMN> items) {
    row_count = 0;
    connection_.more_results = false;
    link().session();
    if (!prepared_ || state_ == State::Prepared)
        throw DbError(shr_text(ShrText::DbNotRun));
    const std::span<const DBI_DESCRIPTION> described = columns();
    if (described.empty())
        return false;
    if (!items.empty() && items.size() != described.size())
        throw DbError(shr_text(ShrText::DbColumnsDiffer));

    state_ = State::BeforeRows;
    if (!step(direction)) {
        if (direction == DbDirection::Next)
            leave_set();
        return false;
    }
    state_ = State::OnRow;
    if (!kept_)
        statement().read_row(items);
    for (size_t i = 0; kept_ && i < items.size(); ++i)
        db_set_item(items[i], (*kept_)[position_ - 1][i], described[i]);
    row_count = 1;
    return true;
}
