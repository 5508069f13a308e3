// ODBC: the login, transactions and procedure calls.
#include "db/drivers/db_odbc.h"

#include "os/os_locale.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <langinfo.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>

namespace {

using Text = std::u16string_view;

constexpr Text MARIADB = u"MariaDB", POSTGRESQL = u"PostgreSQL";

// PostgreSQL's driver asks `setlocale` for the encoding with each login. Its answer is lost as soon as
// another thread logs in. With this variable the driver doesn't ask.
void tell_encoding() {
    constexpr int KEEP = 0; // what the user has set
    if (os_take_users_letters() && std::string_view(nl_langinfo(CODESET)) == "UTF-8")
        setenv("PGCLIENTENCODING", "UTF8", KEEP);
}

// The process has one, which is never freed: other threads may be using it when the process ends.
const OdbcHandle& environment() {
    static const OdbcHandle* const made = [] {
        tell_encoding();
        auto handle = std::make_unique<OdbcHandle>(SQL_HANDLE_ENV, nullptr);
        handle->check(odbc().SQLSetEnvAttr(*handle, SQL_ATTR_ODBC_VERSION, odbc_number(SQL_OV_ODBC3), 0));
        return handle.release();
    }();
    return *made;
}

// Finds a name among the installed drivers or the data sources, and gives what the list says of it. The
// driver manager loses memory with each step through a list, so what was found is kept for the next logins.
std::optional<std::u16string> look_up(decltype(&SQLDriversW) list, Text wanted) {
    struct Found {
        decltype(list) where;
        std::u16string name, details;
    };
    static auto& found = *new std::vector<Found>; // Other threads may log in when the process ends.
    static std::mutex one_walk_at_a_time;
    const std::lock_guard lock(one_walk_at_a_time);
    for (const Found& known : found) {
        if (known.where == list && known.name == wanted)
            return known.details;
    }
    char16_t name[ODBC_NAME_ROOM] = {}, details[ODBC_NAME_ROOM] = {};
    SQLSMALLINT length;
    for (SQLUSMALLINT where = SQL_FETCH_FIRST;
         SQL_SUCCEEDED(list(environment(), where, odbc_text(name), ODBC_NAME_ROOM - 1, &length,
                            odbc_text(details), ODBC_NAME_ROOM - 1, &length));
         where = SQL_FETCH_NEXT) {
        if (shr_names_equal(name, wanted))
            return found.emplace_back(list, std::u16string(wanted), details).details;
    }
    return std::nullopt;
}

// --- The connection string ---------------------------------------------------------------------------------

// Keys that are the login's, or would make the driver manager read or write a file.
constexpr Text RESERVED_KEYS[] = {u"dsn", u"filedsn", u"savefile", u"server",   u"servername", u"database",
                                  u"uid", u"user",    u"username", u"password", u"pwd",        u"pqopt"};

// Drivers don't agree on how a value is quoted, and of two equal keys the later may win. So nothing but the
// password may hold a character that means something in the string.
void add(DbSecret& text, Text key, Text value) {
    const auto is_special = [](char16_t unit) {
        return unit < u' ' || Text(u";{}\x7F").find(unit) != Text::npos;
    };
    if (std::ranges::any_of(key, is_special))
        throw DbError(shr_text(ShrText::DbParmWord));
    if (std::ranges::any_of(value, is_special))
        throw DbError(shr_text(ShrText::DbLoginCharacter, {key}));
    if (!value.empty())
        text.append(key).append(u"=").append(value).append(u";");
}

void add_password(DbSecret& text, Text password) {
    if (password.empty())
        return;
    text += u"PWD={";
    for (const char16_t unit : password)
        text.append(unit == u'}' ? 2 : 1, unit);
    text += u"};";
}

// Gives the name of the driver that the connection will use.
std::u16string add_source(DbSecret& text, const DBI_LOGIN& login, const DbOptions& options) {
    if (options.driver.empty()) {
        if (login.servername.empty())
            throw DbError(shr_text(ShrText::DbNoSource));
        add(text, u"DSN", login.servername);
        return look_up(odbc().SQLDataSourcesW, login.servername).value_or(u"");
    }
    // Any name that isn't an installed driver's would be loaded as a file.
    if (options.driver.find_first_of(u";{}") != Text::npos || !look_up(odbc().SQLDriversW, options.driver))
        throw DbError(shr_text(ShrText::DbNoDriver, {options.driver}));
    text.append(u"Driver={").append(options.driver).append(u"};");
    add(text, u"Server", login.servername);
    return options.driver;
}

const DbSecret* option(const DbOptions& options, Text word) {
    const auto found =
        std::ranges::find(options.others, word, [](const auto& each) { return Text(each.first); });
    return found == options.others.end() ? nullptr : &found->second;
}

std::optional<int64_t> number_for(const DbOptions& options, Text word) {
    const DbSecret* const given = option(options, word);
    if (!given)
        return std::nullopt;
    DbValue value = std::u16string(*given);
    return db_convert(value, DBI_LONGLONG) ? std::optional(std::get<int64_t>(value)) : std::nullopt;
}

// Keepalive packets go only while nothing that was sent waits for its receipt. A statement that is sent when
// the network has gone would hang for a quarter of an hour: so it gets the time after which the packets give
// up.
void limit_unanswered_time(DbSecret& text, const DbOptions& options) {
    constexpr int64_t USUAL_INTERVAL = 75, PROBES = 9; // as the system has them
    constexpr int64_t LONGEST = INT32_MAX / 1000;      // The library counts in milliseconds.
    const int64_t idle = number_for(options, u"keepalivetime").value_or(0);
    const int64_t interval = number_for(options, u"keepaliveinterval").value_or(USUAL_INTERVAL);
    if (idle <= 0 || interval <= 0 || idle > LONGEST || interval > (LONGEST - idle) / PROBES)
        return;
    const std::string milliseconds = std::to_string((idle + PROBES * interval) * 1000);
    text.append(u"PQOpt={tcp_user_timeout=").append(milliseconds.begin(), milliseconds.end()).append(u"};");
}

DbSecret connection_string(const DBI_LOGIN& login, const DbOptions& options) {
    constexpr size_t ROOM = 2048; // Growing would leave a copy of the password behind.
    DbSecret text;
    text.reserve(ROOM);
    const std::u16string driver = add_source(text, login, options);
    for (const auto& [key, value] : options.others) {
        if (std::ranges::find(RESERVED_KEYS, key) != std::end(RESERVED_KEYS))
            throw DbError(shr_text(ShrText::DbParmReserved, {key}));
        add(text, key, value);
    }
    // With these a failed statement takes back only itself, and booleans are described as what they are.
    if (driver.find(POSTGRESQL) != Text::npos || driver.find(u"psqlodbc") != Text::npos) {
        text += u"Protocol=7.4-2;BoolsAsChar=0;";
        // A data source may have other such settings, which this one would replace.
        if (!options.driver.empty() && !option(options, u"pqopt"))
            limit_unanswered_time(text, options);
    }
    add(text, u"Database", login.database);
    add(text, u"UID", login.logid.empty() ? login.userid : login.logid);
    add_password(text, login.logid.empty() ? login.dbpass : login.logpass);
    return text;
}

std::optional<SQLUINTEGER> isolation_of(Text lock) {
    constexpr std::pair<Text, SQLUINTEGER> LEVELS[] = {{u"read uncommitted", SQL_TXN_READ_UNCOMMITTED},
                                                       {u"read committed", SQL_TXN_READ_COMMITTED},
                                                       {u"repeatable read", SQL_TXN_REPEATABLE_READ},
                                                       {u"serializable", SQL_TXN_SERIALIZABLE}};
    if (lock.empty())
        return std::nullopt;
    for (const auto& [name, level] : LEVELS) {
        if (shr_names_equal(lock, name))
            return level;
    }
    throw DbError(shr_text(ShrText::DbNoIsolation, {lock}));
}

} // namespace

const Odbc& odbc() {
    static const Odbc loaded;
    return loaded;
}

// --- Handles -----------------------------------------------------------------------------------------------

OdbcHandle::OdbcHandle(SQLSMALLINT type, const OdbcHandle* parent) : type_(type) {
    const SQLRETURN result =
        odbc().SQLAllocHandle(type, parent ? parent->handle_ : SQL_NULL_HANDLE, &handle_);
    if (parent)
        parent->check(result);
    else if (!SQL_SUCCEEDED(result))
        throw DbError(shr_text(ShrText::DbNoOdbc));
}

// PostgreSQL's driver loses the description of a statement that was only prepared, unless that is closed.
OdbcHandle::~OdbcHandle() {
    if (type_ == SQL_HANDLE_STMT)
        odbc().SQLFreeStmt(handle_, SQL_CLOSE);
    odbc().SQLFreeHandle(type_, handle_);
}

DbError OdbcHandle::error() const {
    constexpr SQLSMALLINT MESSAGE_ROOM = 2048;
    constexpr Text CHANGED_RESULT_TYPE = u"0A000";
    constexpr Text ROLLBACKS = u"40";                       // the class of states that tell of one
    constexpr Text ENDS[] = {u"08S01", u"57P01", u"57P02"}; // of the link, by an order, by a crash
    char16_t state[SQL_SQLSTATE_SIZE + 1] = {}, message[MESSAGE_ROOM] = {};
    SQLINTEGER native = 0;
    SQLSMALLINT length;
    if (!SQL_SUCCEEDED(odbc().SQLGetDiagRecW(type_, handle_, 1, odbc_text(state), &native, odbc_text(message),
                                             MESSAGE_ROOM - 1, &length)))
        return DbError(shr_text(ShrText::DbOdbcSilent));
    DbError error(std::u16string(state) + u" " + message, native);
    error.stale = state == CHANGED_RESULT_TYPE;
    error.ends_connection = std::ranges::count(ENDS, Text(state)) > 0;
    error.ends_transaction = Text(state).starts_with(ROLLBACKS);
    return error;
}

OdbcConnection::OdbcConnection(const DBI_LOGIN& login, const DbOptions& options)
    : OdbcHandle(SQL_HANDLE_DBC, &environment()) {
    const Odbc& api = odbc();
    if (options.timeout)
        check(api.SQLSetConnectAttrW(*this, SQL_ATTR_LOGIN_TIMEOUT, odbc_number(*options.timeout), 0));
    const DbSecret text = connection_string(login, options);
    if (!check(api.SQLDriverConnectW(*this, nullptr, odbc_text(text.c_str()), SQL_NTS, nullptr, 0, nullptr,
                                     SQL_DRIVER_NOPROMPT)))
        throw DbError(shr_text(ShrText::DbOdbcCancelled));
}

OdbcConnection::~OdbcConnection() {
    odbc().SQLEndTran(SQL_HANDLE_DBC, *this, SQL_ROLLBACK);
    odbc().SQLDisconnect(*this);
}

std::u16string OdbcConnection::dbms_name() const {
    char16_t name[ODBC_NAME_ROOM] = {};
    check(odbc().SQLGetInfoW(*this, SQL_DBMS_NAME, name, sizeof name - sizeof(char16_t), nullptr));
    return name;
}

// --- Sessions ----------------------------------------------------------------------------------------------

OdbcSession::OdbcSession(std::unique_ptr<OdbcConnection> connection) : connection_(std::move(connection)) {
    constexpr SQLUINTEGER BOTH = SQL_PS_POSITIONED_UPDATE | SQL_PS_POSITIONED_DELETE;
    SQLUINTEGER positioned = 0;
    odbc().SQLGetInfoW(*connection_, SQL_POSITIONED_STATEMENTS, &positioned, sizeof positioned, nullptr);
    traits_.named_cursors = (positioned & BOTH) == BOTH;
    traits_.backslash_escapes = true;
    traits_.procedures.emplace().blobs = true;
}

DbStatementPtr OdbcSession::prepare(Text text) {
    return std::make_unique<OdbcStatement>(*this, text);
}

DbStatementPtr OdbcSession::prepare_procedure(Text name, Text arguments) {
    return prepare(std::u16string(u"{call ").append(name).append(u"(").append(arguments).append(u")}"));
}

void OdbcSession::call(Text name, DBI_PARAMS& parameters, DBI_COLUMN* result) {
    std::u16string text = result ? u"{? = call " : u"{call ";
    text.append(name).append(u"(");
    for (size_t i = 0; i < parameters.size(); ++i)
        text += i == 0 ? u"?" : u", ?";
    text += u")}";

    DBI_PARAMS all = parameters;
    if (result) {
        DBI_PARAM& returned = *all.emplace(all.begin());
        returned.type = result->type;
        returned.out = true;
    }
    OdbcStatement statement(*this, text);
    statement.bind_for_call(all, result != nullptr);
    statement.run();
    while (statement.next_set()) {
    }
    size_t number = 0;
    if (result)
        result->value = statement.output(number++);
    for (DBI_PARAM& parameter : parameters) {
        if (parameter.out)
            parameter.value = statement.output(number);
        ++number;
    }
}

void OdbcSession::set_autocommit(bool on) {
    if (on == autocommit_)
        return;
    const SQLPOINTER mode = odbc_number(on ? SQL_AUTOCOMMIT_ON : SQL_AUTOCOMMIT_OFF);
    connection_->check(odbc().SQLSetConnectAttrW(*connection_, SQL_ATTR_AUTOCOMMIT, mode, 0));
    autocommit_ = on;
    has_worked_ = false;
}

// A server that has taken the transaction back begins another with the next statement. Without a word COMMIT
// would keep just what came after the failure.
void OdbcSession::commit() {
    if (taken_back_) {
        rollback();
        throw DbError(shr_text(ShrText::DbRolledBack));
    }
    end_transaction(SQL_COMMIT);
}

void OdbcSession::rollback() {
    taken_back_ = false;
    end_transaction(SQL_ROLLBACK);
}

// A driver that commits by itself would pass over a transaction that a statement began. One whose server has
// gone may report success.
void OdbcSession::end_transaction(SQLSMALLINT how) {
    const bool was_autocommit = autocommit_;
    set_autocommit(false);
    try {
        connection_->check(odbc().SQLEndTran(SQL_HANDLE_DBC, *connection_, how));
    } catch (const DbError&) {
        if (was_autocommit && SQL_SUCCEEDED(odbc().SQLEndTran(SQL_HANDLE_DBC, *connection_, SQL_ROLLBACK)))
            set_autocommit(true);
        throw;
    }
    if (is_lost())
        throw DbError(shr_text(ShrText::DbConnectionLost));
    set_autocommit(true);
}

bool OdbcSession::is_lost() noexcept {
    SQLUINTEGER dead = SQL_CD_FALSE;
    odbc().SQLGetConnectAttrW(*connection_, SQL_ATTR_CONNECTION_DEAD, &dead, sizeof dead, nullptr);
    return dead == SQL_CD_TRUE;
}

// A server that doesn't know this query answers too.
void OdbcSession::check_server() {
    try {
        OdbcStatement(*this, u"select 1").run();
    } catch (const DbError& error) {
        if (error.ends_connection || is_lost())
            throw;
    }
}

uintptr_t OdbcSession::handle(uint32_t kind) noexcept {
    if (kind != DBI_CONNECTION_HANDLE && kind != DBI_ENVIRONMENT_HANDLE)
        return 0;
    return reinterpret_cast<uintptr_t>(
        SQLHANDLE(kind == DBI_CONNECTION_HANDLE ? connection() : environment()));
}

std::unique_ptr<DbSession> db_open_odbc(const DBI_LOGIN& login, const DbOptions& options) {
    const std::optional<SQLUINTEGER> level = isolation_of(login.lock);
    auto connection = std::make_unique<OdbcConnection>(login, options);
    if (level) // MariaDB's driver forgets one that it is told before it has connected.
        connection->check(
            odbc().SQLSetConnectAttrW(*connection, SQL_ATTR_TXN_ISOLATION, odbc_number(*level), 0));
    const auto reads_in_parts = [](const auto& option) {
        return option.first == u"usedeclarefetch";
    };
    // The server lists no settings whose names an application has made up, as "shop.user".
    const auto has_unlisted_settings = [](const auto& option) {
        return option.first == u"connsettings" && option.second.find(u'.') != Text::npos;
    };
    const std::u16string server = connection->dbms_name();
    if (server == MARIADB)
        return db_mariadb_session(std::move(connection));
    if (server == POSTGRESQL)
        return db_postgres_session(std::move(connection), std::ranges::any_of(options.others, reads_in_parts),
                                   std::ranges::any_of(options.others, has_unlisted_settings));
    return std::make_unique<OdbcSession>(std::move(connection));
}
