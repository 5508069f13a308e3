// Connections, their commands and their transactions.
#include "db/db_channel.h"
#include "kx_settings.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace {

using Text = std::u16string_view;

// --- Drivers -----------------------------------------------------------------------------------------------

struct Drivers {
    // Guards `by_name`: registered_driver and db_register_driver both take it. The empty name is
    // in the map too, so a blank DBMS gives SQLite.
    std::mutex mutex;
    std::map<std::u16string, DbDriver> by_name = {
        {u"", db_open_sqlite}, {u"sqlite", db_open_sqlite}, {u"odbc", db_open_odbc}};
};

// The registry is built at the first call, so a static initializer elsewhere may register a driver
// without regard to the order of initialization.
Drivers& drivers() {
    static Drivers all;
    return all;
}

std::u16string first_word(Text text) {
    // A blank text gives npos here, and removing more than the size is undefined, hence the min. "
    // ODBC x" becomes "odbc".
    text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
    std::u16string word(text.substr(0, text.find(u' ')));
    std::ranges::transform(word, word.begin(), shr_lower_ascii);
    return word;
}

DbDriver registered_driver(const std::u16string& name) {
    const std::lock_guard lock(drivers().mutex);
    const auto found = drivers().by_name.find(name);
    return found == drivers().by_name.end() ? nullptr : found->second;
}

// A registered name wins over a setting. Otherwise the setting under the lower-case first word may
// name another driver. That name is looked up only among the registered ones, so settings can't
// form a chain or a loop.
DbDriver driver_for(Text dbms) {
    const std::u16string name = first_word(dbms);
    if (const DbDriver driver = registered_driver(name))
        return driver;
    const std::optional<ShrSetting> setting = shr_settings_get(settings::database_interfaces.place, name);
    // An empty setting must not count, since the empty name would find SQLite.
    const bool is_mapped = setting && setting->type == ShrSettingType::Text && !setting->bytes.empty();
    return is_mapped ? registered_driver(first_word(shr_from_utf8(setting->bytes))) : nullptr;
}

// --- Records -----------------------------------------------------------------------------------------------

void join(DBI_CONNECTION* connection, std::shared_ptr<DbLink> link) {
    // The link keeps a bare pointer while the connection shares ownership of the link, so
    // shr_dbi_free has to take the pointer out again.
    link->connections.push_back(connection);
    connection->link = std::move(link);
}

void read_options(DBI_CONNECTION* connection, Text dbparm) {
    // The options belong to the shared link, so they change for all connections of the login.
    // Reading comes first: if it throws, the old DBParm and commit_on_disconnect stay.
    connection->link->options = DbOptions::read(dbparm);
    connection->login.dbparm = dbparm;
    connection->commit_on_disconnect = !connection->link->options.rollback_on_disconnect;
}

void copy_traits(DBI_CONNECTION* connection) {
    const DbTraits& traits = connection->link->traits();
    connection->no_transaction_end = traits.no_transaction_end;
    connection->dquote_literals = traits.dquote_literals;
}

void end_transaction(DBI_CONNECTION* connection, void (DbLink::*end)()) {
    // The count of the statement before is cleared even when the commit or rollback then fails.
    connection->channel->row_count = 0;
    db_report(connection, [&] { (*connection->link.*end)(); });
}

DBI_BIND_STYLE bind_style(const DbLink& link) {
    // Literals win over everything else. A driver without named markers gets question marks
    // whatever was asked: DBI_COLON_MARKERS turns into DBI_QUESTION_MARKERS.
    if (link.options.disable_bind || link.options.bind_style == DBI_LITERALS)
        return DBI_LITERALS;
    return link.traits().named_markers ? link.options.bind_style : DBI_QUESTION_MARKERS;
}

bool enter_pool(DBI_CONNECTION* connection) {
    // The owner and callback go first, so that nothing found during the clean-up is sent to a
    // client that has let go of this connection.
    connection->owner = nullptr;
    connection->callback = nullptr;
    connection->link->end_statements();
    shr_dbi_rollback(connection);
    bool is_as_new = false;
    // This is the rollback's status. After a failed rollback the session isn't renewed, and the
    // answer stays false, as it does when renew() throws.
    if (connection->status.succeeded())
        db_report(connection, [&] { is_as_new = connection->link->session().renew(); });
    return is_as_new;
}

} // namespace

DbSecret::~DbSecret() {
    // A plain memset of a dying object may be optimized away. The capacity is wiped rather than
    // the size, because the rest of a longer text may still lie behind a shorter one.
    explicit_bzero(data(), capacity() * sizeof(char16_t));
}

DBI_CONNECTION::DBI_CONNECTION() : channel(std::make_unique<DbChannel>(*this)) {}
// It is defined here because the header only declares DbChannel, and unique_ptr needs the whole
// type to delete it.
DBI_CONNECTION::~DBI_CONNECTION() = default;

// Replaces a driver of the same name for later connections. Lookups use a lower-case first word,
// so a name with capitals or spaces would never be found.
void db_register_driver(Text name, DbDriver driver) {
    const std::lock_guard lock(drivers().mutex);
    drivers().by_name[std::u16string(name)] = driver;
}

// --- Connections -------------------------------------------------------------------------------------------

DbiConnectionPtr shr_dbi_connect(Text dbms, Text servername, Text logid, Text logpass, Text dbparm,
                                 uint32_t flags) {
    DbiConnectionPtr connection(new DBI_CONNECTION);
    DBI_LOGIN& login = connection->login;
    login.dbms = dbms;
    login.servername = servername;
    login.logid = logid;
    login.logpass = logpass;
    login.flags = flags;
    const DbDriver driver = driver_for(dbms);
    if (!driver) {
        db_report_error(connection.get(), DbError(shr_text(ShrText::DbUnknownDbms, {login.dbms})));
        // This record has no link, which is why many functions below test for one.
        return connection;
    }
    // The link must be there before the options are read, as they are stored in it.
    join(connection.get(), std::make_shared<DbLink>(driver));
    db_report(connection.get(), [&] { read_options(connection.get(), dbparm); });
    return connection;
}

DbiConnectionPtr shr_dbi_attach(Text, Text, uintptr_t, uint32_t) {
    DbiConnectionPtr connection(new DBI_CONNECTION);
    db_report_error(connection.get(), DbError(shr_text(ShrText::DbNoAdo)));
    return connection;
}

void shr_dbi_log_in(DBI_CONNECTION* connection, Text database, Text userid, Text dbpass, Text lock) {
    DBI_LOGIN& login = connection->login;
    login.database = database;
    login.userid = userid;
    login.dbpass = dbpass;
    login.lock = lock;
    db_report(connection, [&] {
        // If opening throws, `connected` isn't set, and DbiRelease then frees a new record without
        // closing the link.
        connection->link->open(login);
        connection->connected = true;
        copy_traits(connection);
    });
}

void shr_dbi_set_dbparm(DBI_CONNECTION* connection, Text dbparm) {
    db_report(connection, [&] {
        read_options(connection, dbparm);
        connection->link->session().set_timeout(connection->link->options.timeout);
    });
}

DbiConnectionPtr shr_dbi_open_statement(DBI_CONNECTION* connection) {
    DbiConnectionPtr child(new DBI_CONNECTION);
    // Parents never nest: a statement opened from another statement gets the main connection as
    // its parent. shr_dbi_release relies on this to tell the two kinds apart.
    child->parent = connection->parent ? connection->parent : connection;
    if (connection->link)
        join(child.get(), connection->link);
    // Needs the parent and the link, so it comes after both are set.
    shr_dbi_renew_statement(child.get());
    return child;
}

void shr_dbi_renew_statement(DBI_CONNECTION* statement) {
    // The parent must still be there; releasing the main connection sets it to null.
    const DBI_CONNECTION& main = *statement->parent;
    statement->connected = main.connected;
    statement->owner = main.owner;
    statement->callback = main.callback;
    statement->return_data.clear();
    if (statement->link)
        copy_traits(statement);
}

// Ends the statements of the whole login, even when called for a statement connection. `connected`
// stays as it was, so a later DbiRelease still closes the link.
void shr_dbi_disconnect(DBI_CONNECTION* connection) {
    connection->return_data.clear();
    if (connection->link)
        connection->link->end_statements();
}

void shr_dbi_release(DBI_CONNECTION* connection) {
    if (connection->link && !connection->parent) {
        connection->link->close();
        // Statement connections may outlive the main one, and their shares keep the link alive.
        // Their pointer to it would dangle, so it is cleared. `connected` must be cleared as well:
        // with no parent, such a connection would pass for a main one in shr_dbi_release and close
        // the link again.
        for (DBI_CONNECTION* child : connection->link->connections) {
            child->connected = false;
            child->parent = nullptr;
            child->callback = nullptr;
        }
    }
    shr_dbi_free(connection);
}

void shr_dbi_free(DBI_CONNECTION* connection) {
    // The statement ends while the link is still held. The connection then leaves the link's list
    // before it is deleted, or the list would keep a dangling pointer.
    connection->channel->end();
    if (connection->link)
        std::erase(connection->link->connections, connection);
    delete connection;
}

void DbiRelease::operator()(DBI_CONNECTION* connection) const {
    if (connection->connected)
        shr_dbi_release(connection);
    else
        shr_dbi_free(connection);
}

bool shr_dbi_refuses_autocommit(DBI_CONNECTION* connection) {
    return connection->link && connection->link->traits().refuses_autocommit;
}

// The transactions that a driver doesn't end itself are those of the component that it runs in.
bool shr_dbi_can_join_transaction(DBI_CONNECTION* connection) {
    return connection->no_transaction_end;
}

bool shr_dbi_has_joined_transaction(DBI_CONNECTION* connection) {
    // The two answers differ for a statement connection that outlives its main one: it keeps the
    // copied trait but is no longer connected.
    return connection->no_transaction_end && connection->connected;
}

uintptr_t shr_db_handle(DBI_CONNECTION* connection, uint32_t kind) {
    // Nothing here reports an error, so the link is asked whether it is usable before its session
    // is touched.
    return connection->link && connection->link->is_usable() ? connection->link->session().handle(kind) : 0;
}

int32_t shr_dbi_dispatch(DBI_CONNECTION* connection, DBI_COMMAND command) {
    // The four commands up to DBI_JOIN_POOL return 0 whether they succeed or fail; the outcome is
    // in the status.
    if (command == DBI_RUN) {
        db_report(connection, [&] { connection->channel->run(); });
        return 0;
    }
    if (command == DBI_CONNECTED) {
        // The session itself isn't used: the call is made for the error that it may raise.
        db_report(connection, [&] { connection->link->session(); });
        return 0;
    }
    if (command == DBI_LEAVE_POOL) {
        db_report(connection, [&] { connection->link->session().check_server(); });
        return 0;
    }
    if (command == DBI_JOIN_POOL) {
        db_report(connection, [&] { connection->link->session().note_settings(); });
        return 0;
    }
    // Without a driver every question is answered with 0, which means no, or DBI_LITERALS for a
    // bind style.
    if (!connection->link)
        return 0;
    const DbLink& link = *connection->link;
    const DbTraits& traits = link.traits();
    switch (command) {
    case DBI_ASK_POSITIONED:
        // Either way of finding the row is enough, unless the options forbid positioned
        // statements.
        return !link.options.no_positioned && (traits.named_cursors || !traits.row_address.empty());
    case DBI_ASK_CURSOR_CONNECTION: return !traits.named_cursors;
    case DBI_ASK_LATE_BINDING: return link.options.late_binding;
    case DBI_ASK_RUN_ON_OPEN: return link.options.run_on_open;
    case DBI_ASK_FETCH_FIRST:
    case DBI_ASK_FETCH_LAST:
    case DBI_ASK_FETCH_PRIOR: return link.options.scroll;
    case DBI_ASK_DESCRIBE:
    case DBI_ASK_EMPTY_BLOBS: return true;
    case DBI_ASK_DECIMAL_ADJUSTMENT: return traits.decimals_as_doubles;
    case DBI_ASK_BIND_STYLE:
    case DBI_ASK_PROCEDURE_BIND_STYLE: return bind_style(link);
    case DBI_ASK_PROCEDURES:
        // Written even when the driver has no procedures, so that no earlier capabilities remain.
        connection->capabilities = traits.procedures.value_or(DBI_CAPABILITIES{});
        return traits.procedures.has_value();
    case DBI_ASK_USABLE: return link.is_usable();
    // Unlike the questions around it, this changes the connection and sets the status.
    case DBI_ENTER_POOL: return enter_pool(connection);
    default: return 0;
    }
}

// --- Transactions ------------------------------------------------------------------------------------------

void shr_dbi_begin_transaction(DBI_CONNECTION* connection) {
    db_report(connection, [&] { connection->link->begin(); });
}

void shr_dbi_commit(DBI_CONNECTION* connection) {
    end_transaction(connection, &DbLink::commit);
}

void shr_dbi_rollback(DBI_CONNECTION* connection) {
    end_transaction(connection, &DbLink::rollback);
}

uint32_t shr_dbi_rollback_count(const DBI_CONNECTION* connection) {
    // The count is the link's, so a statement connection sees the same number as its main one.
    return connection->link ? connection->link->rollbacks() : 0;
}
