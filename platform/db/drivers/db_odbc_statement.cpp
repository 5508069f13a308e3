// ODBC: statements and their values.
//
// The driver is never asked to convert a value that it reads, since drivers wrap numbers that don't fit and
// call that success. All comes as text or bytes.
#include "db/db_sqltext.h"
#include "db/drivers/db_odbc.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace {

using Text = std::u16string_view;

constexpr size_t LONGEST_SHORT_TEXT = 4000; // Servers take longer ones only as a type of their own.
constexpr size_t OUTPUT_ROOM = 65534;       // A procedure can give back this many bytes more than it got.
constexpr SQLULEN TIMESTAMP_LENGTH = 26, DATE_LENGTH = 10, NUMERIC_PRECISION = 38;
constexpr SQLSMALLINT FRACTION_DIGITS = 6;

template <class T>
std::string bytes_of(const T& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

std::string bytes_of_text(Text text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

SQL_TIMESTAMP_STRUCT timestamp_of(const ShrDateTime& moment) {
    return {static_cast<SQLSMALLINT>(moment.year()),
            static_cast<SQLUSMALLINT>(moment.month()),
            moment.day,
            moment.hour,
            moment.minute,
            moment.second,
            moment.microsecond * 1000};
}

// Numbers that aren't integers go as their text: so all digits arrive, and they can be compared with any
// numeric column.
SQLSMALLINT sql_type_of(const DBI_PARAM& parameter, SQLSMALLINT boolean_type) {
    switch (parameter.type) {
    case DBI_INTEGER: return parameter.boolean ? boolean_type : SQL_INTEGER;
    case DBI_BOOLEAN: return boolean_type;
    case DBI_BYTE:
    case DBI_UINT:
    case DBI_PROCEDURE_LONG:
    case DBI_LONG: return SQL_INTEGER;
    case DBI_ULONG:
    case DBI_LONGLONG: return SQL_BIGINT;
    case DBI_REAL:
    case DBI_FLOAT:
    case DBI_DOUBLE:
    case DBI_MONEY:
    case DBI_DECIMAL: return parameter.out ? SQL_WVARCHAR : SQL_NUMERIC; // The answer has its own scale.
    case DBI_DATE: return SQL_TYPE_DATE;
    case DBI_DATETIME: return SQL_TYPE_TIMESTAMP;
    case DBI_BLOB: return SQL_LONGVARBINARY;
    default: return SQL_WVARCHAR;
    }
}

DBI_TYPE type_of_column(SQLSMALLINT sql_type) {
    switch (sql_type) {
    case SQL_TINYINT:
    case SQL_SMALLINT: return DBI_INTEGER;
    case SQL_INTEGER: return DBI_LONG;
    case SQL_BIGINT: return DBI_LONGLONG;
    case SQL_DECIMAL:
    case SQL_NUMERIC: return DBI_DECIMAL;
    case SQL_REAL:
    case SQL_FLOAT:
    case SQL_DOUBLE: return DBI_DOUBLE;
    case SQL_BIT: return DBI_BOOLEAN;
    case SQL_TYPE_DATE: return DBI_DATE;
    case SQL_TYPE_TIME: return DBI_TIME;
    case SQL_TYPE_TIMESTAMP: return DBI_DATETIME;
    case SQL_BINARY:
    case SQL_VARBINARY:
    case SQL_LONGVARBINARY: return DBI_BLOB;
    default: return DBI_CHAR;
    }
}

// Numbers of 64 bits have no such type.
DBI_TYPE unsigned_type(DBI_TYPE type) {
    return type == DBI_INTEGER ? DBI_UINT : type == DBI_LONG ? DBI_ULONG : type;
}

// Gives the digits behind the point of a number's text, which may have an exponent.
SQLSMALLINT scale_of(Text number) {
    ShrDecimal decimal;
    return shr_dec_from_text(&decimal, std::u16string(number).c_str()) ? decimal.scale : 0;
}

bool begins_with_any(Text text, std::initializer_list<Text> words) {
    const Text start = text.substr(std::min(text.find_first_not_of(u" \t\r\n"), text.size()));
    return std::ranges::any_of(
        words, [&](Text word) { return shr_names_equal(start.substr(0, word.size()), word); });
}

bool changes_rows(Text text) {
    return begins_with_any(text, {u"insert", u"update", u"delete"});
}

bool controls_transaction(Text text) {
    return begins_with_any(text, {u"begin", u"start", u"savepoint", u"release", u"commit", u"end",
                                  u"rollback", u"abort", u"set transaction"});
}

// There is no text that takes such changes back on every server.
bool alters_session(Text text) {
    return begins_with_any(text, {u"set", u"use", u"create", u"alter", u"lock"});
}

// A script may end its transaction with a text such as "commit and chain". Of the plain ones, which
// `db_ending` knows, only the session's own come here. "rollback to" ends none.
bool ends_transaction(Text text) {
    if (!begins_with_any(text, {u"commit", u"end", u"rollback", u"abort"}))
        return false;
    const std::vector<DbToken> tokens = db_scan(text);
    return std::ranges::none_of(tokens, [](const DbToken& token) { return token.is(u"to"); });
}

DbValue integer_or_text(const std::string& ascii) {
    int64_t integer;
    const char* end = ascii.data() + ascii.size();
    const auto [reached, error] = std::from_chars(ascii.data(), end, integer);
    if (error == std::errc{} && reached == end)
        return integer;
    return std::u16string(ascii.begin(), ascii.end());
}

} // namespace

OdbcStatement::OdbcStatement(OdbcSession& session, Text text)
    : session_(session), handle_(SQL_HANDLE_STMT, &session.connection()), text_(text) {
    // A last comment would take in what the driver adds to the text.
    if (text.find(u"--") != text.npos || session.misses_ends())
        text_ += u'\n';
}

// --- Values in ---------------------------------------------------------------------------------------------

OdbcStatement::Bound OdbcStatement::bound_form(const DBI_PARAM& parameter) const {
    const DbValue& value = parameter.value;
    const SQLSMALLINT sql_type = sql_type_of(parameter, session_.boolean_type());
    Bound bound{SQL_C_WCHAR, sql_type, parameter.type == DBI_REAL, 1, 0, {}, 0};
    const auto* integer = std::get_if<int64_t>(&value);
    const auto* moment = std::get_if<ShrDateTime>(&value);
    if (bound.sql_type == SQL_LONGVARBINARY) {
        bound.c_type = SQL_C_BINARY;
        if (const auto* blob = std::get_if<DbBlob>(&value))
            bound.bytes = *blob;
        bound.size = std::max<size_t>(bound.bytes.size(), 1);
    } else if (integer && bound.sql_type != SQL_WVARCHAR && !parameter.out) {
        bound.c_type = SQL_C_SBIGINT;
        bound.bytes = bytes_of(*integer);
    } else if (moment && bound.sql_type == SQL_TYPE_TIMESTAMP && !parameter.out) {
        bound.c_type = SQL_C_TYPE_TIMESTAMP;
        bound.bytes = bytes_of(timestamp_of(*moment));
    } else {
        const std::u16string text = db_to_text(value);
        // The answer comes as text in bytes, whatever was asked for.
        if (session_.passes_utf8() && (bound.sql_type == SQL_WVARCHAR || parameter.out))
            bound.c_type = SQL_C_CHAR;
        bound.bytes = bound.c_type == SQL_C_CHAR ? shr_to_utf8(text) : bytes_of_text(text);
        bound.size = std::max(text.size(), LONGEST_SHORT_TEXT);
        if (bound.sql_type == SQL_WVARCHAR && text.size() > LONGEST_SHORT_TEXT)
            bound.size = 0;
        if (bound.sql_type == SQL_NUMERIC)
            bound.scale = scale_of(text);
    }

    if (bound.sql_type == SQL_NUMERIC)
        bound.size = NUMERIC_PRECISION;
    if (bound.sql_type == SQL_TYPE_DATE)
        bound.size = DATE_LENGTH;
    if (bound.sql_type == SQL_TYPE_TIMESTAMP) {
        bound.size = TIMESTAMP_LENGTH;
        bound.scale = FRACTION_DIGITS;
    }
    bound.length = db_is_null(value) ? SQL_NULL_DATA : static_cast<SQLLEN>(bound.bytes.size());
    if (parameter.out)
        bound.bytes.resize(bound.bytes.size() + OUTPUT_ROOM + sizeof(char16_t));
    return bound;
}

void OdbcStatement::bind_for_call(std::span<const DBI_PARAM> parameters, bool first_is_result) {
    if (parameters.size() > session_.most_values())
        throw DbError(shr_text(ShrText::DbManyValues, {db_to_text(int64_t{session_.most_values()})}));
    if (parameters.size() != bound_.size()) {
        handle_.check(api_.SQLFreeStmt(handle_, SQL_RESET_PARAMS));
        bound_.assign(parameters.size(), {});
    }
    // PostgreSQL's driver makes its list anew for each value beyond its end, so the last one comes first.
    for (size_t i = parameters.size(); i-- > 0;) {
        Bound& bound = bound_[i];
        const SQLSMALLINT prepared_type = bound.sql_type;
        const bool was_real = bound.is_real;
        bound = bound_form(parameters[i]);
        if (bound.sql_type != prepared_type || bound.is_real != was_real) {
            prepared_ = false;
            columns_.reset();
        }
        const SQLSMALLINT way = first_is_result && i == 0 ? SQL_PARAM_OUTPUT
                                : parameters[i].out       ? SQL_PARAM_INPUT_OUTPUT
                                                          : SQL_PARAM_INPUT;
        handle_.check(api_.SQLBindParameter(handle_, i + 1, way, bound.c_type, bound.sql_type, bound.size,
                                            bound.scale, bound.bytes.data(), bound.bytes.size(),
                                            &bound.length));
    }
}

bool OdbcStatement::next_row() try {
    session_.note_row();
    return !has_found_nothing_ && handle_.check(api_.SQLFetch(handle_));
} catch (const DbError& error) {
    session_.after_failure(error);
    throw;
}

DbValue OdbcStatement::output(size_t parameter) const {
    const Bound& bound = bound_[parameter];
    if (bound.length == SQL_NULL_DATA)
        return {};
    if (bound.length < 0 || static_cast<size_t>(bound.length) + sizeof(char16_t) > bound.bytes.size())
        throw DbError(shr_text(ShrText::DbValueTooLong));
    if (bound.c_type == SQL_C_BINARY)
        return bound.bytes.substr(0, bound.length);
    if (bound.c_type == SQL_C_CHAR)
        return shr_from_utf8(bound.bytes.substr(0, bound.length));
    std::u16string text(bound.length / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bound.bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

// --- Running -----------------------------------------------------------------------------------------------

std::u16string OdbcStatement::typed_text() const {
    const std::vector<bool> real_places =
        std::ranges::any_of(bound_, &Bound::is_real) ? session_.real_places(text_) : std::vector<bool>();
    std::u16string text;
    size_t reached = 0, marker = 0;
    for (const DbToken& token : db_scan(text_)) {
        if (!token.is(u"?") || marker == bound_.size())
            continue;
        const Bound& bound = bound_[marker];
        const bool is_real = bound.is_real && marker < real_places.size() && real_places[marker];
        text.append(text_, reached, token.begin - reached)
            .append(session_.marker(is_real ? SQL_REAL : bound.sql_type));
        reached = token.end();
        ++marker;
    }
    return text.append(text_, reached);
}

void OdbcStatement::prepare() {
    if (prepared_)
        return;
    const std::u16string text = typed_text();
    handle_.check(api_.SQLPrepareW(handle_, odbc_text(text.c_str()), SQL_NTS));
    prepared_ = true;
}

void OdbcStatement::name_cursor(Text name) {
    handle_.check(api_.SQLSetCursorNameW(handle_, odbc_text(name.data()), name.size()));
}

// A text without values is prepared only when it comes a second time: most never do. One that controls the
// transaction never is, since PostgreSQL's driver then loses count of its own savepoints.
void OdbcStatement::run() try {
    // Behind the driver's savepoint this mode would end with the statement itself.
    if (!session_.runs_texts_directly() && begins_with_any(text_, {u"set transaction read only"}))
        throw DbError(shr_text(ShrText::DbReadOnlyLate));
    session_.before_run(begins_with_any(text_, {u"savepoint"}));
    if (timeout_ != session_.timeout())
        handle_.check(
            api_.SQLSetStmtAttrW(handle_, SQL_ATTR_QUERY_TIMEOUT, odbc_number(session_.timeout()), 0));
    timeout_ = session_.timeout();
    changed_rows_ = 0;
    if (alters_session(text_))
        session_.note_alteration();
    const bool is_new = !std::exchange(has_run_, true) && session_.runs_texts_directly();
    const bool direct = !prepared_ && bound_.empty() && (is_new || controls_transaction(text_));
    if (direct || !prepared_ || has_several_sets_)
        columns_.reset();
    if (direct) {
        has_found_nothing_ = !handle_.check(api_.SQLExecDirectW(handle_, odbc_text(text_.c_str()), SQL_NTS));
    } else {
        prepare();
        if (!session_.runs_texts_directly() && !changes_rows(text_))
            columns(); // The server then finds mistakes before a cursor is declared in the same message.
        has_found_nothing_ = !handle_.check(api_.SQLExecute(handle_));
    }
    if (has_found_nothing_)
        describe_nothing();
    else
        find_rows();
    session_.note_work(begins_with_any(text_, {u"begin", u"start"}), ends_transaction(text_));
} catch (const DbError& error) {
    // MariaDB's driver would wait for ever for the rest of the answer when the same one ran again.
    prepared_ = false;
    session_.after_failure(error);
    throw;
}

// Passes over the results that only count rows, and answers whether one with columns has come. A change with
// RETURNING has both.
bool OdbcStatement::find_rows() {
    const bool is_definition = begins_with_any(text_, {u"create"}) && session_.has_one_result(text_);
    for (;;) {
        SQLSMALLINT count = 0;
        handle_.check(api_.SQLNumResultCols(handle_, &count));
        if (!columns_ || columns_->size() != static_cast<size_t>(count))
            describe();
        SQLLEN changed = 0;
        if ((count == 0 || changes_rows(text_)) && SQL_SUCCEEDED(api_.SQLRowCount(handle_, &changed)))
            changed_rows_ = std::max<SQLLEN>(changed, 0);
        if (count > 0)
            return true;
        if (is_definition || !handle_.check(api_.SQLMoreResults(handle_)))
            return false;
        has_several_sets_ = true;
    }
}

bool OdbcStatement::next_set() {
    if (has_found_nothing_ || columns().empty() || !handle_.check(api_.SQLMoreResults(handle_)))
        return false;
    has_several_sets_ = true;
    columns_.reset();
    return find_rows();
}

void OdbcStatement::finish() noexcept {
    api_.SQLFreeStmt(handle_, SQL_CLOSE);
    for (Bound& bound : bound_)
        std::string().swap(bound.bytes);
}

// --- Values out --------------------------------------------------------------------------------------------

void OdbcStatement::describe() {
    SQLSMALLINT count = 0;
    handle_.check(api_.SQLNumResultCols(handle_, &count));
    DBI_DESCRIPTIONS columns(count);
    std::vector<bool> is_lowered;
    for (SQLUSMALLINT number = 1; DBI_DESCRIPTION & column : columns) {
        char16_t name[ODBC_NAME_ROOM] = {};
        SQLSMALLINT length, type, scale, nullable;
        SQLULEN size;
        handle_.check(api_.SQLDescribeColW(handle_, number++, odbc_text(name), ODBC_NAME_ROOM - 1, &length,
                                           &type, &size, &scale, &nullable));
        column.name = name;
        column.type = type_of_column(type);
        const DBI_TYPE without_sign = unsigned_type(column.type);
        if (without_sign != column.type && is_unsigned(&column - columns.data()))
            column.type = without_sign;
        // PostgreSQL writes such a number with its currency, and so it's a text.
        if (type == SQL_FLOAT && shr_names_equal(type_name(&column - columns.data()), u"money"))
            column.type = DBI_CHAR;
        is_lowered.push_back(type == SQL_GUID && session_.lowers_guids());
        if (column.type == DBI_DECIMAL && session_.limits_places(size, scale))
            column.scale = std::clamp<SQLSMALLINT>(scale, 0, SHR_DEC_MAX_SCALE);
    }
    columns_ = std::move(columns);
    is_lowered_ = std::move(is_lowered);
}

// A change that has found no row can be described only by preparing it anew.
void OdbcStatement::describe_nothing() {
    SQLSMALLINT count = 0;
    handle_.check(api_.SQLNumResultCols(handle_, &count));
    if (count == 0) {
        columns_.emplace();
    } else if (!columns_) {
        handle_.check(api_.SQLFreeStmt(handle_, SQL_CLOSE));
        prepared_ = false;
        columns();
    }
}

const DBI_DESCRIPTIONS& OdbcStatement::columns() {
    if (!columns_) {
        prepare();
        describe();
    }
    return *columns_;
}

std::u16string OdbcStatement::attribute(size_t column, SQLUSMALLINT field) {
    char16_t text[ODBC_NAME_ROOM] = {};
    SQLSMALLINT length;
    handle_.check(api_.SQLColAttributeW(handle_, column + 1, field, text, sizeof text - sizeof(char16_t),
                                        &length, nullptr));
    return text;
}

// Drivers give different answers for all but numbers.
bool OdbcStatement::is_unsigned(size_t column) const {
    SQLLEN answer = SQL_FALSE;
    handle_.check(
        api_.SQLColAttributeW(handle_, column + 1, SQL_DESC_UNSIGNED, nullptr, 0, nullptr, &answer));
    return answer == SQL_TRUE;
}

DBI_DESCRIPTIONS OdbcStatement::columns_with_origins() {
    DBI_DESCRIPTIONS described = columns();
    for (size_t i = 0; i < described.size(); ++i) {
        described[i].table = attribute(i, SQL_DESC_BASE_TABLE_NAME);
        if (!described[i].table.empty())
            described[i].origin = attribute(i, SQL_DESC_BASE_COLUMN_NAME);
    }
    return described;
}

// Reads a value piece by piece; the size that its column is described with is no limit.
template <class Units>
std::optional<Units> OdbcStatement::read(size_t column, SQLSMALLINT c_type) {
    using Unit = typename Units::value_type;
    constexpr size_t PIECE = 8192 / sizeof(Unit);
    const size_t piece_length = c_type == SQL_C_BINARY ? PIECE : PIECE - 1; // A text has its terminator.
    Unit piece[PIECE];
    Units whole;
    for (SQLLEN bytes_left;
         handle_.check(api_.SQLGetData(handle_, column + 1, c_type, piece, sizeof piece, &bytes_left));) {
        if (bytes_left == SQL_NULL_DATA)
            return std::nullopt;
        const size_t left = bytes_left == SQL_NO_TOTAL ? SIZE_MAX : bytes_left / sizeof(Unit);
        whole.append(piece, std::min(left, piece_length));
        if (left <= piece_length)
            break;
    }
    return whole;
}

DbValue OdbcStatement::value(size_t column) {
    const DBI_TYPE type = (*columns_)[column].type;
    if (type == DBI_CHAR && !session_.passes_utf8()) {
        std::optional<std::u16string> text = read<std::u16string>(column, SQL_C_WCHAR);
        if (text && is_lowered_[column])
            std::ranges::transform(*text, text->begin(), shr_lower_ascii);
        return text ? DbValue(std::move(*text)) : DbValue();
    }
    std::optional<std::string> bytes =
        read<std::string>(column, type == DBI_BLOB ? SQL_C_BINARY : SQL_C_CHAR);
    if (!bytes)
        return {};
    if (type == DBI_CHAR)
        return shr_from_utf8(*bytes);
    // MariaDB gives a bit itself, and not its digit.
    if (type == DBI_BOOLEAN && (*bytes == std::string(1, '\0') || *bytes == "\1"))
        return int64_t{bytes->front()};
    return type == DBI_BLOB ? DbValue(std::move(*bytes)) : integer_or_text(*bytes);
}
