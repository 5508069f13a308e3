// SQLite: a database in a file or in memory, without users and without procedures.
#include "db/db_sqltext.h"
#include "db/drivers/db_library.h"
#include "os/os_application.h"
#include "os/os_locks.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "shr/text/shr_utf8.h"

#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <thread>
#include <utility>

namespace {

using Text = std::u16string_view;

constexpr uint32_t DEFAULT_TIMEOUT = 10; // seconds
constexpr Text IN_MEMORY = u":memory:";

// clang-format off
#define SQLITE_FUNCTIONS(X) \
    X(sqlite3_bind_blob64) X(sqlite3_bind_double) X(sqlite3_bind_int64) X(sqlite3_bind_null) \
    X(sqlite3_bind_parameter_count) X(sqlite3_bind_text64) X(sqlite3_busy_handler) X(sqlite3_changes64) \
    X(sqlite3_close_v2) X(sqlite3_column_count) X(sqlite3_column_decltype) X(sqlite3_column_name) \
    X(sqlite3_column_origin_name) X(sqlite3_column_table_name) X(sqlite3_column_value) X(sqlite3_db_config) \
    X(sqlite3_db_release_memory) X(sqlite3_db_status) X(sqlite3_errmsg) X(sqlite3_exec) \
    X(sqlite3_file_control) X(sqlite3_finalize) X(sqlite3_get_autocommit) X(sqlite3_last_insert_rowid) \
    X(sqlite3_limit) X(sqlite3_open_v2) X(sqlite3_prepare_v2) X(sqlite3_reset) X(sqlite3_set_authorizer) \
    X(sqlite3_sql) X(sqlite3_step) X(sqlite3_stmt_readonly) X(sqlite3_stmt_status) \
    X(sqlite3_table_column_metadata) X(sqlite3_value_blob) X(sqlite3_value_bytes) X(sqlite3_value_double) \
    X(sqlite3_value_int64) X(sqlite3_value_text) X(sqlite3_value_type) X(sqlite3_vfs_find)
// clang-format on

struct Sqlite {
    DbLibrary library{u"libsqlite3.so.0"};
    SQLITE_FUNCTIONS(DB_FUNCTION_POINTER)

    // Its locks survive that scripts look at the files of a database, copy them and ask for their size.
    Sqlite() {
        sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
        files->xSetSystemCall(files, "open", reinterpret_cast<sqlite3_syscall_ptr>(os_open_for_locks));
        files->xSetSystemCall(files, "close", reinterpret_cast<sqlite3_syscall_ptr>(os_close_for_locks));
    }
};

const Sqlite& sqlite() {
    static const Sqlite loaded;
    return loaded;
}

std::u16string wide(const char* text) {
    return shr_from_utf8(text ? text : "");
}

// --- Sessions ----------------------------------------------------------------------------------------------

class SqliteSession final : public DbSession {
public:
    SqliteSession(const DBI_LOGIN& login, const DbOptions& options);

    DbStatementPtr prepare(Text text) override;
    // Any statement that reads the file notices them. Where that is locked, what is known has to do.
    void notice_changed_tables() override {
        api_.sqlite3_exec(db(), "select 1 from sqlite_master limit 0", nullptr, nullptr, nullptr);
    }
    DbStatementPtr prepare_procedure(Text, Text) override { refuse_procedures(); }
    void call(Text, DBI_PARAMS&, DBI_COLUMN*) override { refuse_procedures(); }

    // The database hears of a transaction with its first statement, which may have to wait for the lock.
    void begin() override { wants_transaction_ = true; }
    void commit() override;
    void rollback() override;
    bool has_work() const override { return in_transaction(); }
    bool was_taken_back() const override { return taken_back_; }

    void set_timeout(std::optional<uint32_t> seconds) override {
        timeout_ = std::chrono::seconds(seconds.value_or(DEFAULT_TIMEOUT));
        api_.sqlite3_busy_handler(db(), wait_for_lock, this);
    }
    bool is_lost() noexcept override { return damaged_; }
    void check_server() override { require_same_file(); }
    // Opening the file anew costs less than finding out what has to be taken back.
    void note_settings() override { check(api_.sqlite3_set_authorizer(db(), note_action, this)); }
    bool renew() override { return !is_altered_; }
    uintptr_t handle(uint32_t kind) noexcept override {
        return kind == DBI_CONNECTION_HANDLE ? reinterpret_cast<uintptr_t>(db()) : 0;
    }

    sqlite3* db() const { return db_.get(); }
    void before_statement();
    // A statement that ends the transaction on purpose must not pass for an error that has taken it back.
    // With AutoCommit one can begin another, and then nobody asks for the last any more.
    void after_statement() {
        if (!std::exchange(has_begun_, in_transaction()) && has_begun_)
            forgotten_rollbacks_ += std::exchange(taken_back_, false);
    }
    void check(int result);
    void enlarge_cache();
    void limit_idle_cache(); // It does nothing during a transaction.

private:
    void require_same_file();
    static int wait_for_lock(void* session, int rounds);
    [[noreturn]] static void refuse_procedures() { throw DbError(shr_text(ShrText::DbNoProcedures)); }
    static int note_action(void* session, int action, const char* first, const char* second, const char*,
                           const char*);
    bool in_transaction() const { return !api_.sqlite3_get_autocommit(db()); }
    void execute(const char* text) { check(api_.sqlite3_exec(db(), text, nullptr, nullptr, nullptr)); }

    const Sqlite& api_ = sqlite();
    std::unique_ptr<sqlite3, int (*)(sqlite3*)> db_{nullptr, api_.sqlite3_close_v2};
    const char* begin_text_;
    std::chrono::seconds timeout_{0};
    std::chrono::steady_clock::time_point waits_since_;
    bool wants_transaction_ = false;
    bool has_begun_ = false;
    bool has_large_cache_ = false;
    bool taken_back_ = false; // An error has made the database roll the whole transaction back.
    bool damaged_ = false;
    bool is_altered_ = false; // A statement may have left something that isn't in the file.
};

std::string file_of(const DBI_LOGIN& login) {
    if (login.database == IN_MEMORY)
        return shr_to_utf8(IN_MEMORY);
    if (login.database.empty())
        throw DbError(shr_text(ShrText::DbNoFileGiven));
    if (login.flags & DBI_NO_FILES)
        throw DbError(shr_text(ShrText::DbFilesForbidden));
    const std::string name = shr_to_utf8(login.database);
    const std::string folder = login.servername.empty() ? "" : shr_to_utf8(login.servername) + "/";
    const std::string path = os_is_rooted(name) ? name : folder + name;
    if (const std::string found = os_application_file(path); !found.empty())
        return found;
    // A new file without a folder is made beside the program.
    const bool is_bare = folder.empty() && !os_is_rooted(name);
    const std::string file = is_bare
                                 ? os_path_in(std::filesystem::path(os_program_file()).parent_path(), name)
                                 : os_full_path(path);
    if (file.empty())
        throw DbError(shr_text(ShrText::DbFilePlace, {login.database}));
    return file;
}

const char* begin_text_for(Text lock) {
    if (shr_names_equal(lock, u"immediate"))
        return "begin immediate";
    return shr_names_equal(lock, u"exclusive") ? "begin exclusive" : "begin";
}

SqliteSession::SqliteSession(const DBI_LOGIN& login, const DbOptions& options)
    : begin_text_(begin_text_for(login.lock)) {
    traits_.dialect = DbDialect::Sqlite;
    traits_.row_address = {u"_rowid_"};
    traits_.named_markers = traits_.decimals_as_doubles = traits_.returning = true;

    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE |
                      (options.create ? SQLITE_OPEN_CREATE : 0);
    sqlite3* opened = nullptr;
    const std::string file = file_of(login);
    const int result = api_.sqlite3_open_v2(file.c_str(), &opened, flags, nullptr);
    db_.reset(opened);
    if (static_cast<uint8_t>(result) == SQLITE_CANTOPEN)
        throw DbError(wide(api_.sqlite3_errmsg(db())) + u": " + shr_from_utf8(file), result);
    check(result);
    for (const int feature :
         {SQLITE_DBCONFIG_DQS_DML, SQLITE_DBCONFIG_DQS_DDL, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION})
        check(api_.sqlite3_db_config(db(), feature, 0, nullptr));
    check(api_.sqlite3_db_config(db(), SQLITE_DBCONFIG_ENABLE_FKEY, 1, nullptr));
    if (login.flags & DBI_NO_FILES)
        api_.sqlite3_limit(db(), SQLITE_LIMIT_ATTACHED, 0);

    // A change too large for the cache would otherwise lock the file long before COMMIT: no one else could
    // read then, and while someone reads each further page would wait for the timeout.
    execute("pragma cache_spill = off");
    enlarge_cache();

    // A file that is no database shows at once. One that another connection has locked is taken on trust.
    const int read = api_.sqlite3_exec(db(), "pragma schema_version", nullptr, nullptr, nullptr);
    if (static_cast<uint8_t>(read) != SQLITE_BUSY)
        check(read);
}

// Once changed pages fill the usual 2 MB, each statement reads all others from the file again. The library
// looks into the file for this, so while another connection has locked that, it has to wait for the next
// transaction. Nobody waits for it.
void SqliteSession::enlarge_cache() {
    constexpr char SIZE_IN_KB[] = "pragma cache_size = -200000"; // Numbers above 0 would count pages.
    api_.sqlite3_busy_handler(db(), nullptr, nullptr);
    has_large_cache_ = api_.sqlite3_exec(db(), SIZE_IN_KB, nullptr, nullptr, nullptr) == SQLITE_OK;
    api_.sqlite3_busy_handler(db(), wait_for_lock, this);
}

// Between the transactions of a busy program the file is free for a fraction of a millisecond. Who looks less
// and less often, as the library's own handler does, meets no such moment, and gives up while others go on.
int SqliteSession::wait_for_lock(void* session, int rounds) {
    constexpr int GIVE_UP = 0, TRY_AGAIN = 1;
    constexpr std::chrono::milliseconds PAUSE(3);
    auto& self = *static_cast<SqliteSession*>(session);
    const auto now = std::chrono::steady_clock::now();
    if (rounds == 0)
        self.waits_since_ = now;
    if (now - self.waits_since_ >= self.timeout_)
        return GIVE_UP;
    std::this_thread::sleep_for(PAUSE);
    return TRY_AGAIN;
}

// The database tells each action of a statement that is being prepared. All are allowed.
int SqliteSession::note_action(void* session, int action, const char* first, const char* second, const char*,
                               const char*) {
    const auto only_tells = [](std::string_view pragma) {
        return pragma.starts_with("table_") || pragma.starts_with("index_") ||
               pragma.starts_with("foreign_key_");
    };
    switch (action) {
    case SQLITE_ATTACH:
    case SQLITE_CREATE_TEMP_TABLE:
    case SQLITE_CREATE_TEMP_TRIGGER:
    case SQLITE_CREATE_TEMP_VIEW: static_cast<SqliteSession*>(session)->is_altered_ = true; break;
    case SQLITE_PRAGMA:
        if (second && !only_tells(first))
            static_cast<SqliteSession*>(session)->is_altered_ = true;
        break;
    default: break;
    }
    return SQLITE_OK;
}

void SqliteSession::check(int result) {
    if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE)
        return;
    const uint8_t kind = static_cast<uint8_t>(result);
    if (kind == SQLITE_CORRUPT || kind == SQLITE_NOTADB || kind == SQLITE_IOERR)
        damaged_ = true;
    if (has_begun_ && !in_transaction()) {
        taken_back_ = true;
        has_begun_ = false;
    }
    throw DbError(wide(api_.sqlite3_errmsg(db())), result);
}

// When a copy has been put back in the file's place, all that is written to the old one would be lost, and
// what is read there is out of date.
void SqliteSession::require_same_file() {
    int has_moved = 0;
    api_.sqlite3_file_control(db(), "main", SQLITE_FCNTL_HAS_MOVED, &has_moved);
    if (!has_moved)
        return;
    damaged_ = true;
    throw DbError(shr_text(ShrText::DbFileReplaced), SQLITE_READONLY_DBMOVED);
}

void SqliteSession::before_statement() {
    if (in_transaction())
        return;
    require_same_file();
    if (!wants_transaction_)
        return;
    has_begun_ = false;
    if (!has_large_cache_)
        enlarge_cache();
    execute(begin_text_);
    has_begun_ = true;
}

void SqliteSession::commit() {
    if (taken_back_) {
        rollback();
        throw DbError(shr_text(ShrText::DbRolledBack), SQLITE_ABORT_ROLLBACK);
    }
    if (in_transaction())
        require_same_file();
    has_begun_ = false;
    if (in_transaction())
        execute("commit");
    wants_transaction_ = false;
    limit_idle_cache();
}

void SqliteSession::rollback() {
    has_begun_ = taken_back_ = false;
    if (in_transaction())
        execute("rollback");
    wants_transaction_ = false;
    limit_idle_cache();
}

// A server can have hundreds of connections, which mustn't keep all that they have read.
void SqliteSession::limit_idle_cache() {
    constexpr int MOST_BYTES = 8'000'000;
    if (in_transaction())
        return;
    int used = 0, highest;
    api_.sqlite3_db_status(db(), SQLITE_DBSTATUS_CACHE_USED, &used, &highest, false);
    if (used > MOST_BYTES)
        api_.sqlite3_db_release_memory(db());
}

// --- Types of columns --------------------------------------------------------------------------------------

struct DeclaredType {
    std::string_view word;
    DBI_TYPE type;
};

// The first word that a declaration contains decides. Any other is a text.
constexpr DeclaredType DECLARED_TYPES[] = {
    {"decimal", DBI_DECIMAL},  {"numeric", DBI_DECIMAL},   {"bigint", DBI_LONGLONG},
    {"smallint", DBI_INTEGER}, {"tinyint", DBI_INTEGER},   {"int", DBI_LONG},
    {"bool", DBI_BOOLEAN},     {"datetime", DBI_DATETIME}, {"timestamp", DBI_DATETIME},
    {"date", DBI_DATE},        {"time", DBI_TIME},         {"real", DBI_DOUBLE},
    {"doub", DBI_DOUBLE},      {"floa", DBI_DOUBLE},       {"blob", DBI_BLOB},
    {"binary", DBI_BLOB},      {"bytea", DBI_BLOB},
};

// What a column's declaration leaves to its first value.
enum class Openness : uint8_t { Settled, IntegerWidth, Anything };

Openness read_declaration(const char* declaration, DBI_DESCRIPTION& column) {
    std::string lowered = declaration ? declaration : "";
    std::ranges::transform(lowered, lowered.begin(), [](uint8_t byte) { return shr_lower_ascii(byte); });
    const auto* found = std::ranges::find_if(
        DECLARED_TYPES, [&](const DeclaredType& known) { return lowered.find(known.word) != lowered.npos; });
    column.type = found == std::end(DECLARED_TYPES) ? DBI_CHAR : found->type;
    if (const size_t comma = lowered.find(','); column.type == DBI_DECIMAL && comma != lowered.npos)
        column.scale = std::clamp<long>(std::strtol(&lowered[comma + 1], nullptr, 10), 0, SHR_DEC_MAX_SCALE);
    constexpr std::string_view WORDS_OF_TEXTS[] = {"blob", "text", "char", "clob"};
    column.keeps_doubles =
        column.type == DBI_DECIMAL && std::ranges::none_of(WORDS_OF_TEXTS, [&](std::string_view word) {
            return lowered.find(word) != lowered.npos;
        });
    if (lowered.empty())
        return Openness::Anything;
    return column.type == DBI_LONG ? Openness::IntegerWidth : Openness::Settled;
}

// The type of a total is known by its function. The database tells none for what a query computes.
std::optional<DBI_TYPE> type_of_total(DbTokens expression) {
    const size_t call = db_call_length(expression);
    const DbTokens alias = expression.subspan(call);
    if (call == 0 || !(alias.size() <= 1 || alias[0].is(u"as")))
        return std::nullopt;
    if (expression[0].is(u"count"))
        return DBI_LONGLONG;
    const bool is_sum = expression[0].is(u"sum") || expression[0].is(u"avg") || expression[0].is(u"total");
    return is_sum ? std::optional(DBI_DOUBLE) : std::nullopt;
}

void describe_totals(DbTokens query, DBI_DESCRIPTIONS& columns) {
    const size_t from = db_find(query, u"from").value_or(query.size());
    std::vector<DbTokens> expressions;
    for (size_t at = 1; at < from;) {
        const size_t end = std::min(db_find(query, u",", at).value_or(from), from);
        expressions.push_back(query.subspan(at, end - at));
        at = end + 1;
    }
    if (!query[0].is(u"select") || expressions.size() != columns.size())
        return;
    for (size_t i = 0; i < columns.size(); ++i)
        columns[i].type = type_of_total(expressions[i]).value_or(columns[i].type);
}

// --- Statements --------------------------------------------------------------------------------------------

// SQLite locks the whole file, and doesn't know the clause that locks a cursor's rows.
Text without_for_update(Text text, DbTokens tokens) {
    const std::optional<size_t> clause = db_find(tokens, u"for");
    const bool found =
        clause && tokens[0].is(u"select") && db_find(tokens, u"update", *clause) == *clause + 1;
    return found ? text.substr(0, tokens[*clause].begin) : text;
}

class SqliteStatement final : public DbStatement {
public:
    SqliteStatement(SqliteSession& session, Text text);

    void bind(std::span<const DBI_PARAM> parameters) override;
    void run() override;
    void finish() noexcept override;

    const DBI_DESCRIPTIONS& columns() override { return columns_; }
    DBI_DESCRIPTIONS columns_with_origins() override;
    void settle_types() override;
    bool next_row() override;
    DbValue value(size_t column) override;
    void read_row(std::span<DBI_COLUMN> items) override;

    int64_t changed_rows() override {
        return verb_ == Verb::Other ? 0 : counts_ ? counted_ : api_.sqlite3_changes64(session_.db());
    }
    std::optional<int64_t> new_row_id() override;
    bool is_unfinished() override { return !api_.sqlite3_stmt_readonly(handle()); }

private:
    sqlite3_stmt* handle() const { return handle_.get(); }
    [[gnu::always_inline]] void read_column(size_t column, DBI_COLUMN& item);
    int bind_value(int number, const DbValue& value);
    int bind_text(int number, Text text);
    bool step();
    void describe();
    bool changes_view(DbTokens tokens) const;

    const Sqlite& api_ = sqlite();
    SqliteSession& session_;
    std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> handle_{nullptr, api_.sqlite3_finalize};
    enum class Verb { Insert, Change, Other } verb_ = Verb::Other;
    bool counts_ = false; // It changes a view, and its result is counted here.
    int64_t counted_ = 0;
    bool is_outdated_ = false;             // The table has become a view.
    std::vector<std::string> bound_texts_; // There is one for each marker.
    DBI_DESCRIPTIONS columns_;
    std::vector<Openness> openness_;
    enum class Rows { FirstWaiting, More, None } rows_ = Rows::None;
};

SqliteStatement::SqliteStatement(SqliteSession& session, Text text) : session_(session) {
    const std::vector<DbToken> tokens = db_scan(text);
    const std::string bytes = shr_to_utf8(without_for_update(text, tokens));
    sqlite3_stmt* prepared = nullptr;
    const char* rest = nullptr;
    session_.check(api_.sqlite3_prepare_v2(session_.db(), bytes.c_str(), -1, &prepared, &rest));
    handle_.reset(prepared);
    if (!prepared)
        throw DbError(shr_text(ShrText::DbNoStatement));
    if (!db_scan(wide(rest)).empty())
        throw DbError(shr_text(ShrText::DbSeveralStatements));

    const size_t verb = tokens[0].is(u"with") ? db_find(tokens, u"insert").value_or(0) : 0;
    if (tokens[verb].is(u"insert") || tokens[verb].is(u"replace"))
        verb_ = Verb::Insert;
    else if (tokens[0].is(u"update") || tokens[0].is(u"delete") || (tokens[0].is(u"with") && is_unfinished()))
        verb_ = Verb::Change;
    if (changes_view(tokens)) { // It is asked to give a row for each that it finds.
        const std::string counting = shr_to_utf8(db_text_of(tokens)) + " returning 1";
        counts_ =
            api_.sqlite3_prepare_v2(session_.db(), counting.c_str(), -1, &prepared, nullptr) == SQLITE_OK;
        if (counts_)
            handle_.reset(prepared);
    }
    bound_texts_.resize(api_.sqlite3_bind_parameter_count(handle()));
    describe();
}

// Tells whether triggers do the statement's work. The database doesn't count the rows of a view.
bool SqliteStatement::changes_view(DbTokens tokens) const {
    if (verb_ == Verb::Other || tokens[0].is(u"with") || db_find(tokens, u"returning"))
        return false;
    DbTokens rest = tokens.subspan(tokens[1].is(u"or") ? 3 : 1); // "or" and what to do about a conflict
    rest = rest.subspan(rest[0].is(u"into") || rest[0].is(u"from") ? 1 : 0);
    const DbTokens name = rest.first(db_name_length(rest));
    if (name.empty())
        return false;
    const std::string table = shr_to_utf8(db_bare_name(name.back()));
    const std::string schema = shr_to_utf8(db_bare_name(name.front()));
    return api_.sqlite3_table_column_metadata(session_.db(), name.size() > 1 ? schema.c_str() : nullptr,
                                              table.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                              nullptr) != SQLITE_OK;
}

void SqliteStatement::describe() {
    columns_.assign(counts_ ? 0 : api_.sqlite3_column_count(handle()), {});
    openness_.clear();
    for (int i = 0; DBI_DESCRIPTION & column : columns_) {
        column.name = wide(api_.sqlite3_column_name(handle(), i));
        openness_.push_back(read_declaration(api_.sqlite3_column_decltype(handle(), i++), column));
    }
}

void SqliteStatement::settle_types() {
    if (rows_ != Rows::FirstWaiting)
        return;
    for (size_t i = 0; i < columns_.size(); ++i) {
        if (openness_[i] == Openness::Settled)
            continue;
        sqlite3_value* first = api_.sqlite3_column_value(handle(), static_cast<int>(i));
        const int kind = api_.sqlite3_value_type(first);
        if (openness_[i] == Openness::IntegerWidth) {
            const bool wide =
                kind == SQLITE_INTEGER && !std::in_range<int32_t>(api_.sqlite3_value_int64(first));
            columns_[i].type = wide ? DBI_LONGLONG : DBI_LONG;
        } else {
            columns_[i].type = kind == SQLITE_INTEGER ? DBI_LONGLONG
                               : kind == SQLITE_FLOAT ? DBI_DOUBLE
                               : kind == SQLITE_BLOB  ? DBI_BLOB
                                                      : DBI_CHAR;
        }
    }
}

DBI_DESCRIPTIONS SqliteStatement::columns_with_origins() {
    DBI_DESCRIPTIONS columns = columns_;
    const std::u16string text = wide(api_.sqlite3_sql(handle()));
    describe_totals(db_scan(text), columns);
    for (int i = 0; DBI_DESCRIPTION & column : columns) {
        column.table = wide(api_.sqlite3_column_table_name(handle(), i));
        column.origin = wide(api_.sqlite3_column_origin_name(handle(), i++));
    }
    return columns;
}

int SqliteStatement::bind_text(int number, Text text) {
    std::string& bytes = bound_texts_[number - 1];
    shr_encode_utf8(text, bytes);
    return api_.sqlite3_bind_text64(handle(), number, bytes.data(), bytes.size(), SQLITE_STATIC, SQLITE_UTF8);
}

// A decimal is a number where that loses nothing: as a text it would be greater than every computed number.
int SqliteStatement::bind_value(int number, const DbValue& value) {
    if (const auto* integer = std::get_if<int64_t>(&value))
        return api_.sqlite3_bind_int64(handle(), number, *integer);
    if (const auto* text = std::get_if<std::u16string>(&value))
        return bind_text(number, *text);
    if (const auto* real = std::get_if<double>(&value)) {
        if (std::isnan(*real)) // SQLite would store a null.
            throw DbError(shr_text(ShrText::ValueUnfit), SQLITE_MISMATCH);
        return api_.sqlite3_bind_double(handle(), number, *real);
    }
    if (std::holds_alternative<float>(value)) { // By way of its text 0.1 stays 0.1.
        if (DbValue widened = db_to_text(value); db_convert(widened, DBI_DOUBLE))
            return bind_value(number, widened);
    }
    if (const auto* blob = std::get_if<DbBlob>(&value))
        return api_.sqlite3_bind_blob64(handle(), number, blob->data(), blob->size(), SQLITE_STATIC);
    if (const auto* decimal = std::get_if<ShrDecimal>(&value); decimal && db_fits_double(*decimal)) {
        return decimal->scale == 0 ? api_.sqlite3_bind_int64(handle(), number, shr_dec_to_longlong(*decimal))
                                   : api_.sqlite3_bind_double(handle(), number, shr_dec_to_double(*decimal));
    }
    return db_is_null(value) ? api_.sqlite3_bind_null(handle(), number)
                             : bind_text(number, db_to_text(value));
}

void SqliteStatement::bind(std::span<const DBI_PARAM> parameters) {
    if (parameters.size() != bound_texts_.size())
        throw DbError(shr_text(ShrText::DbMarkersDiffer), SQLITE_RANGE);
    for (int number = 1; const DBI_PARAM& parameter : parameters)
        session_.check(bind_value(number++, parameter.value));
}

bool SqliteStatement::step() {
    rows_ = Rows::None;
    const int result = api_.sqlite3_step(handle());
    session_.check(result);
    if (result == SQLITE_ROW)
        rows_ = Rows::More;
    return result == SQLITE_ROW;
}

// The first row is read at once, so that errors show now and columns without a type can get one.
void SqliteStatement::run() {
    if (is_outdated_) {
        DbError error(shr_text(ShrText::DbNotPrepared));
        error.stale = true;
        throw error;
    }
    session_.before_statement();
    bool found = step();
    for (counted_ = 0; counts_ && found; found = step())
        ++counted_;
    session_.after_statement();
    if (api_.sqlite3_stmt_status(handle(), SQLITE_STMTSTATUS_REPREPARE, true) > 0) {
        describe();
        is_outdated_ = !counts_ && changes_view(db_scan(wide(api_.sqlite3_sql(handle()))));
    }
    if (found)
        rows_ = Rows::FirstWaiting;
}

void SqliteStatement::finish() noexcept {
    constexpr size_t LONGEST_KEPT_TEXT = 4096;
    api_.sqlite3_reset(handle());
    session_.limit_idle_cache(); // With AutoCommit no transaction's end does it.
    rows_ = Rows::None;
    for (std::string& text : bound_texts_) {
        if (text.capacity() > LONGEST_KEPT_TEXT)
            std::string().swap(text);
    }
}

bool SqliteStatement::next_row() {
    if (rows_ != Rows::FirstWaiting)
        return rows_ == Rows::More && step();
    rows_ = Rows::More;
    return true;
}

// A text stays where it is if the item borrows.
inline void SqliteStatement::read_column(size_t column, DBI_COLUMN& item) {
    const std::optional<uint8_t> scale = columns_[column].scale;
    sqlite3_value* stored = api_.sqlite3_column_value(handle(), static_cast<int>(column));
    item.text = {};
    switch (api_.sqlite3_value_type(stored)) {
    case SQLITE_INTEGER: item.value = int64_t{api_.sqlite3_value_int64(stored)}; break;
    case SQLITE_FLOAT: item.value = api_.sqlite3_value_double(stored); break;
    case SQLITE_TEXT: {
        const auto* bytes = reinterpret_cast<const char*>(api_.sqlite3_value_text(stored));
        if (!bytes)
            throw std::bad_alloc();
        item.text = {bytes, static_cast<size_t>(api_.sqlite3_value_bytes(stored))};
        if (item.borrows && !scale)
            return;
        auto* present = std::get_if<std::u16string>(&item.value);
        const bool is_sound = shr_decode_utf8(std::exchange(item.text, {}),
                                              present ? *present : item.value.emplace<std::u16string>());
        if (!is_sound && item.exact)
            db_refuse_column(item.value, columns_[column].name);
        break;
    }
    case SQLITE_BLOB: {
        const auto* bytes = static_cast<const char*>(api_.sqlite3_value_blob(stored));
        item.value = bytes ? DbBlob(bytes, api_.sqlite3_value_bytes(stored)) : DbBlob();
        break;
    }
    default: item.value = DbNull();
    }
    // A decimal gets the places that its column declares, which SQLite doesn't keep.
    if (scale && !db_is_null(item.value) && db_convert(item.value, DBI_DECIMAL))
        shr_dec_round(&std::get<ShrDecimal>(item.value), *scale);
}

void SqliteStatement::read_row(std::span<DBI_COLUMN> items) {
    for (size_t i = 0; i < items.size(); ++i) {
        read_column(i, items[i]);
        if (!items[i].text.data())
            db_fit_item(items[i], columns_[i]);
    }
}

DbValue SqliteStatement::value(size_t column) {
    DBI_COLUMN item;
    read_column(column, item);
    return std::move(item.value);
}

std::optional<int64_t> SqliteStatement::new_row_id() {
    if (verb_ != Verb::Insert || counts_ || changed_rows() == 0) // The triggers of a view keep theirs.
        return std::nullopt;
    return api_.sqlite3_last_insert_rowid(session_.db());
}

DbStatementPtr SqliteSession::prepare(Text text) {
    return std::make_unique<SqliteStatement>(*this, text);
}

} // namespace

std::unique_ptr<DbSession> db_open_sqlite(const DBI_LOGIN& login, const DbOptions& options) {
    return std::make_unique<SqliteSession>(login, options);
}
