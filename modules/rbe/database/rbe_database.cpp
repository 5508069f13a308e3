/*
 * Builds the SQL for single rows and carries one database call of an object from connecting to
 * commit. A `Shape` says what a row's statement does with its fields; `where_clause` and
 * `values_for` both walk it in order, so the markers and the parameters match. `Work` gives the
 * object a fresh `CallState`, after which `connect`, `preview`, `run` and `fetch` follow in that
 * order, and `fail` reports what goes wrong. The `op` functions set the connection or login that
 * `connect` uses, and let the events of a call read and change the same state.
 */
#include "rbe/database/rbe_database.h"

#include "db/db_schema.h"
#include "db/db_sqltext.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace rbe {

// --- Statements --------------------------------------------------------------------------------------------

// Gives a parameter that has its value the form in which the database gets it.
static void fit(DBI_PARAM& parameter, RbType type, bool is_boolean) {
    parameter.type = is_boolean ? DBI_INTEGER : database_type(type);
    parameter.boolean = is_boolean;
    // A boolean goes out as 0 or 1, so -1 becomes 1. A null stays null.
    if (is_boolean && !is_null(parameter.value))
        parameter.value = int64_t{compare(parameter.value, int64_t{0}) != 0};
}

// The marker and its parameter are added together, which keeps the nth `?` with the nth value. The
// value has to be in place before `fit`, which may rewrite it.
void Statement::add(Value value, RbType type, bool is_boolean) {
    text += u'?';
    parameters.emplace_back().value = std::move(value);
    fit(parameters.back(), type, is_boolean);
}

DBI_COLUMN item_for(const Item& field) {
    const bool is_whole = field.type == RbType::Long || field.type == RbType::ULong;
    return {.type = database_type(field.type), .value = {}, .exact = is_whole};
}

// A whole number is written as one, so that it suits integer columns too.
static Text digits_of(const Value& number) {
    Value whole = number;
    // A successful conversion isn't enough, as the result must also equal the original: 5.0 is
    // written as the integer 5, while 2.5 equals no integer and keeps its own digits.
    const bool is_whole = db_convert(whole, DBI_LONGLONG) && compare(whole, number) == 0;
    return db_to_text(is_whole ? whole : number);
}

// A decimal that a number can't hold is compared by its digits, and a key by its index.
static Mention::Role condition_on(const Column& column, Slot slot, bool is_key, bool may_be_text) {
    // A null needs a role of its own, because `= ?` with a null is never true in SQL.
    if (column.is_null(slot, true))
        return Mention::WasNull;
    Value value;
    // The value is read only where it can decide the role. Otherwise `value` stays empty, and the
    // answer is `WasValue`.
    if (may_be_text && !is_key)
        column.read(slot, true, value);
    const auto* decimal = std::get_if<ShrDecimal>(&value);
    return decimal && db_fits_double(*decimal) ? Mention::WasNumber : Mention::WasValue;
}

// The conditions are appended to what the shape already says, in the order of the fields. Key
// fields are included whatever `check` is: with field 1 as the key and only field 3 changed, `Key`
// gives field 1, `Changed` gives 1 and 3, and `All` gives every stored field.
void add_conditions(Shape& shape, DBI_CONNECTION* connection, const Definition& definition, const Rows& rows,
                    Slot slot, Check check) {
    const bool keeps_texts = db_keeps_decimals_as_texts(connection);
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        const Column& column = rows.column(number);
        const bool is_checked = check == Check::All || (check == Check::Changed && column.is_changed(slot));
        const Item& field = definition.item(number);
        const bool is_key = std::ranges::count(definition.key, number) > 0;
        if (!field.stored.empty() && (is_checked || is_key))
            shape.push_back(
                {condition_on(column, slot, is_key, keeps_texts && field.type == RbType::Decimal), number});
    }
}

Text where_clause(const Shape& shape, const Definition& definition) {
    Text text;
    for (const auto& [role, field] : shape) {
        // This relies on the order of `Role`: `Written` and `Generated` stand before `WasNull` and
        // are no conditions. If none is left, the result is empty, without a bare `where`.
        if (role < Mention::WasNull)
            continue;
        text.append(text.empty() ? u" where " : u" and ")
            .append(db_quote_name(definition.item(field).stored));
        // Adding 0 makes a stored text such as '1.50' compare as the number 1.5.
        text += role == Mention::WasNull ? u" is null" : role == Mention::WasNumber ? u" + 0 = ?" : u" = ?";
    }
    return text;
}

DBI_PARAMS values_for(const Shape& shape, DBI_CONNECTION* connection, const Definition& definition,
                      const Rows& rows, Slot slot) {
    const bool texts_are_typed = db_types_texts_by_column(connection);
    DBI_PARAMS parameters = shr_dbi_spent_parameters(connection);
    size_t count = 0;
    for (const auto& [role, number] : shape) {
        // These two roles have no marker in the text, so a parameter for one would shift all that
        // follow.
        if (role == Mention::Generated || role == Mention::WasNull)
            continue;
        const Item& field = definition.item(number);
        DBI_PARAM& parameter = count < parameters.size() ? parameters[count] : parameters.emplace_back();
        ++count;
        // A condition takes the value as it was retrieved, and a written field its present one. A
        // field changed from 5 to 7 thus gives 7 for `Written` and 5 for `WasValue`.
        const bool is_condition = role > Mention::WasNull;
        rows.column(number).read(slot, is_condition, parameter.value);
        // As a text it takes the column's type: so a real is found again, and an integer by its index.
        const bool may_differ =
            field.type == RbType::Number || field.type == RbType::Real || field.type == RbType::Decimal;
        const bool is_text = may_differ && texts_are_typed && is_condition;
        if (is_text)
            parameter.value = digits_of(parameter.value);
        // A reused parameter still has the type and flag of its last use, so both are set again.
        // The boolean flag is dropped for a text, or `fit` would turn the digits back into 0 or 1.
        fit(parameter, is_text ? RbType::String : field.type, field.is_boolean && !is_text);
    }
    // If five parameters were reused and this row needs three, the last two must not be sent.
    parameters.resize(count);
    return parameters;
}

// The select list, `fields` and `items` grow in step: the nth selected column is fetched into the
// nth item and belongs to the nth field.
StoredRow::StoredRow(DBI_CONNECTION* connection, const Definition& definition, const Rows& rows, Slot slot) {
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        const Item& field = definition.item(number);
        if (field.stored.empty())
            continue;
        select.text += (fields.empty() ? u"" : u", ") + db_quote_name(field.stored);
        fields.push_back(number);
        items.push_back(item_for(field));
    }
    Shape key;
    add_conditions(key, connection, definition, rows, slot, Check::Key);
    select.text += u" from " + db_quote_table(definition.table) + where_clause(key, definition);
    select.parameters = values_for(key, connection, definition, rows, slot);
}

// --- One call's work ---------------------------------------------------------------------------------------

// A child that has no database of its own works with its parent's.
static const DatabaseState& lender(Object& object) {
    // Only one step up is taken. Without a parent the object's own empty state is returned, and
    // `connect` reports that.
    const DatabaseState& own = object.database();
    return own.connection || own.login || !object.parent() ? own : object.parent()->database();
}

Work::Work(Object& object, Purpose purpose)
    : object_(object), state_(object.database()), purpose_(purpose), outer_(state_) {
    // Only the `CallState` part is cleared, after `outer_` has copied it. The connection, the
    // login and `was_retrieved` outlast the call.
    static_cast<CallState&>(state_) = {};
    state_.is_busy = true;
    state_.is_writing = outer_.is_writing;
}

Work::~Work() {
    // An inner ReselectRow gives the Update its error, preview and row back.
    if (outer_.is_busy) {
        static_cast<CallState&>(state_) = outer_;
        return;
    }
    // The error and the preview stay after the outermost call, so they can still be asked for.
    // `tell_failure_of` depends on that.
    state_.is_busy = state_.is_writing = false;
    at_row(0, RbBuffer::Current);
}

bool Work::connect() {
    const DatabaseState& source = lender(object_);
    lent_ = source.connection;
    if (!lent_ && !source.login) {
        fail(shr_text(ShrText::NoTransObject));
        return false;
    }
    if (!lent_) {
        const DBI_LOGIN& login = *source.login;
        own_ = shr_dbi_connect(login.dbms, login.servername, login.logid, login.logpass, login.dbparm,
                               login.flags);
        // Each step runs only if the one before succeeded, so the status still tells the first
        // failure.
        if (own_->status.succeeded())
            shr_dbi_log_in(own_.get(), login.database, login.userid, login.dbpass, login.lock);
        if (own_->status.succeeded())
            shr_dbi_dispatch(own_.get(), DBI_CONNECTED);
        if (own_->status.succeeded())
            shr_dbi_begin_transaction(own_.get());
        if (!own_->status.succeeded()) {
            fail(own_->status);
            return false;
        }
    }
    // Until this is set, `can_go_on` doesn't compare connections, so a failed login can be
    // reported too.
    statement_ = shr_dbi_open_statement(lent_ ? lent_.get() : own_.get());
    return true;
}

bool Work::commit() {
    if (!own_)
        return true;
    at_row(0, RbBuffer::Current);
    shr_dbi_end_statement(connection());
    shr_dbi_commit(own_.get());
    // A failed commit makes the result false, even if `dberror` asks to go on.
    if (own_->status.failed())
        fail(own_->status);
    return !own_->status.failed();
}

bool Work::can_go_on() const {
    // With a login `lent_` is null, so a script that sets a connection during the call ends it as
    // well, as does one that drops the lent connection.
    return object_.can_go_on() && (!statement_ || lender(object_).connection == lent_) &&
           (!rollbacks_ || *rollbacks_ == shr_dbi_rollback_count(connection()));
}

void Work::note_written() {
    // Only the first call takes the count. If it was 2 then and is 3 some rows later, `can_go_on`
    // turns false.
    if (!rollbacks_)
        rollbacks_ = shr_dbi_rollback_count(connection());
}

void Work::at_row(int32_t row, RbBuffer buffer) {
    state_.row = row;
    state_.buffer = buffer;
}

Work::Outcome Work::preview(Statement& statement) {
    constexpr int32_t STOP = 1, SKIP = 2;
    state_.preview = statement.text;
    state_.is_previewing = true;
    state_.was_changed = false;
    const int32_t answer = object_.notify(
        RbEvent::SqlPreview, {purpose_, statement.kind, statement.text, state_.buffer, state_.row});
    state_.is_previewing = false;
    if (answer == STOP || !can_go_on())
        return Outcome::Stopped;
    if (state_.was_changed) { // The script's text gets as many of the values as it has markers.
        // Five parameters and three markers leave the first three values; with more markers than
        // values, all five stay.
        const size_t markers = std::ranges::count(db_scan(state_.preview), u"?", &DbToken::text);
        statement.parameters.resize(std::min(markers, statement.parameters.size()));
    }
    return answer == SKIP ? Outcome::Skipped : Outcome::Done;
}

Work::Outcome Work::run(Statement& statement) {
    // What is sent is `state_.preview`, not `statement.text`, so `preview` must have been called
    // for this statement first.
    return ask(state_.preview, std::move(statement.parameters)) ? Outcome::Done : fail(connection()->status);
}

bool Work::ask(const Text& text, DBI_PARAMS parameters) {
    shr_dbi_prepare_with(connection(), text, std::move(parameters));
    if (!connection()->status.failed())
        shr_dbi_dispatch(connection(), DBI_RUN);
    return !connection()->status.failed();
}

bool Work::fetch(std::span<DBI_COLUMN> row) {
    shr_dbi_bind_columns(connection(), row);
    shr_dbi_fetch_next(connection());
    // At the end of the rows the status neither succeeded nor failed, which is how callers tell
    // the end from an error.
    return connection()->status.succeeded();
}

Work::Outcome Work::fail(const DBI_STATUS& status) {
    constexpr int32_t SKIP = 2;
    state_.error = status;
    log_failure(object_.ctx, status.text);
    if (outer_.is_busy)
        return Outcome::Stopped; // The script that runs gets the result, and no second event.
    state_.may_reselect = purpose_ == Update;
    const int32_t answer = object_.notify(
        RbEvent::DbError, {status.db_code, status.text, state_.preview, state_.buffer, state_.row});
    state_.may_reselect = false;
    // The wish to go on counts only if the script has left the object and its connection usable.
    return answer == SKIP && can_go_on() ? Outcome::Tolerated : Outcome::Stopped;
}

// --- Connections -------------------------------------------------------------------------------------------

void hear_disconnect(Object& object, const DBI_CONNECTION* connection) {
    std::shared_ptr<DBI_CONNECTION>& own = object.database().connection;
    // `set_connection` stores a statement opened on the script's connection, so it is the parent
    // that is compared.
    if (own && own->parent == connection)
        own.reset();
    for (const auto& [field, child] : object.children()) {
        if (child)
            hear_disconnect(*child, connection);
    }
}

int32_t op::forget_connection(Object& object) {
    object.database().connection.reset();
    object.database().login.reset();
    return 1;
}

int32_t op::set_connection(Object& object, DBI_CONNECTION* connection) {
    // A null is refused before anything is forgotten, so the former connection or login stays.
    if (!connection)
        return RB_FAILED;
    forget_connection(object);
    object.database().connection = shr_dbi_open_statement(connection);
    return 1;
}

int32_t op::set_login(Object& object, const DBI_LOGIN* login, uintptr_t ado_handle) {
    if (ado_handle)
        return RB_FAILED;
    forget_connection(object);
    // Nothing connects yet. A wrong login shows only in `Work::connect` of the next call.
    object.database().login = *login;
    return 1;
}

namespace {

template <class Setting>
TextView setting(const Object& object, Setting DBI_LOGIN::*member) {
    const std::optional<DBI_LOGIN>& login = object.database().login;
    // The view points into the object's login and holds only until that is replaced. Without a
    // login it is empty.
    return login ? TextView(*login.*member) : TextView();
}

} // namespace

#define SETTING(name)                                                                                        \
    int32_t op::name##_length(Object& object) {                                                              \
        return static_cast<int32_t>(setting(object, &DBI_LOGIN::name).size());                               \
    }                                                                                                        \
    int32_t op::name(Object& object, char16_t* text, uint32_t size) {                                        \
        return hand_over(setting(object, &DBI_LOGIN::name), text, size);                                     \
    }
SETTING(dbms)
SETTING(logid)
SETTING(logpass)
SETTING(servername)
SETTING(database)
SETTING(userid)
SETTING(dbpass)
SETTING(dbparm)
#undef SETTING

// --- What the events of a call may ask and do --------------------------------------------------------------

int32_t op::db_error_length(Object& object) {
    return static_cast<int32_t>(object.database().error.text.size());
}

int32_t op::db_error(Object& object, char16_t* text, uint32_t size) {
    hand_over(object.database().error.text, text, size);
    return object.database().error.db_code;
}

const char16_t* op::preview(Object& object) {
    return object.database().preview.c_str();
}

int32_t op::set_preview(Object& object, const char16_t* sql) {
    DatabaseState& state = object.database();
    if (state.is_previewing) {
        state.preview = sql;
        // This is set even if the text is the same, and makes `preview` fit the number of
        // parameters to the markers.
        state.was_changed = true;
    }
    return outcome(state.is_previewing);
}

void op::updating(Object& object, int32_t* row, int32_t* buffer) {
    *row = object.database().row;
    *buffer = static_cast<int32_t>(object.database().buffer);
}

int32_t op::cancel(Object& object) {
    // The fetch loops look at this before each row. The rows that came so far are kept, and the
    // Retrieve still ends as a success. A new `Work` clears it.
    object.database().is_cancelled = true;
    return 1;
}

} // namespace rbe
