// CONNECT, COMMIT, ROLLBACK, DISCONNECT, and the other ways in which a transaction changes or ends.
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "engine/errors/rtexcept.h"
#include "h/rtdb.h"
#include "host/descriptors/fnactobj.h"
#include "host/run/fnsession.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rowboard/sql/rtdb_pool.h"
#include "rowboard/sql/rtdb_session.h"
#include "shr/services/shr_service.h"
#include "shr/text/shr_text.h"

namespace {

using field = fields::transaction;
using Connection = std::shared_ptr<DBI_CONNECTION>;

bool is_true(COB_THIS* ctx, OB_OBJECT* object, uint32_t number) {
    return object && FnValue(ctx, ob_get_field_data(ctx, object, number)).as<bool>();
}

// --- Records -----------------------------------------------------------------------------------------------

RTDB_TRAITS traits_of(DBI_CONNECTION* connection) {
    const auto ask = [&](DBI_COMMAND question) {
        return shr_dbi_dispatch(connection, question) != 0;
    };
    return {ask(DBI_ASK_POSITIONED), ask(DBI_ASK_CURSOR_CONNECTION), ask(DBI_ASK_LATE_BINDING),
            ask(DBI_ASK_RUN_ON_OPEN), DBI_BIND_STYLE(shr_dbi_dispatch(connection, DBI_ASK_BIND_STYLE))};
}

void rtdb_trans_register(COB_THIS* ctx, Connection connection, OB_OBJECT* transaction, bool autocommit,
                         bool borrowed) {
    const auto trans = std::make_shared<RTDB_TRANS>();
    trans->object = transaction;
    trans->traits = traits_of(connection.get());
    trans->connection = std::move(connection);
    trans->autocommit = autocommit;
    trans->borrowed = borrowed;
    trans->exceptions_before = rt_exceptions_on_way(ctx);
    rtdb_session(ctx).transactions.push_back(trans);
}

void rtdb_trans_unregister(COB_THIS* ctx, const std::shared_ptr<RTDB_TRANS>& trans) {
    trans->is_connected = false;
    rtdb_close_all_statements(*trans);
    trans->closed.clear();
    std::erase(ctx->sql->transactions, trans);
}

// --- Connecting --------------------------------------------------------------------------------------------

DbiConnectionPtr log_in(const DBI_LOGIN& login) {
    DbiConnectionPtr connection =
        shr_dbi_connect(login.dbms, login.servername, login.logid, login.logpass, login.dbparm, login.flags);
    if (connection->status.succeeded())
        shr_dbi_log_in(connection.get(), login.database, login.userid, login.dbpass, login.lock);
    if (connection->status.succeeded())
        shr_dbi_dispatch(connection.get(), DBI_CONNECTED);
    return connection;
}

// Gives null when the pool has none.
Connection connection_for(COB_THIS* ctx, OB_OBJECT* transaction) {
    const DBI_LOGIN login = rtdb_login_of(ctx, transaction);
    if (const std::shared_ptr<RTDB_TRANS_POOL> pool = rtdb_root_pool(ctx))
        return pool->rtdb_pool_take(login, log_in);
    if (const uintptr_t handle = ob_get_longptr_field(ctx, transaction, field::adoconnectionhandle))
        return shr_dbi_attach(login.dbms, login.dbparm, handle, login.flags);
    return log_in(login);
}

DBI_STATUS connect(COB_THIS* ctx, OB_OBJECT* transaction) {
    const Connection connection = connection_for(ctx, transaction);
    if (!connection)
        return {DBI_OWN_ERROR, DBI_FAILED, rt_format_message(errors::transaction_pool_exhausted, {})};
    const bool autocommit =
        is_true(ctx, transaction, field::autocommit) && !shr_dbi_refuses_autocommit(connection.get());
    if (connection->status.succeeded() && !autocommit)
        shr_dbi_begin_transaction(connection.get());
    if (connection->status.succeeded()) {
        connection->owner = ctx;
        connection->callback = rtdb_db_callback;
        rtdb_trans_register(ctx, connection, transaction, autocommit, false);
        rtdb_set_text_field(ctx, transaction, field::sqlreturndata, connection->return_data);
    }
    return connection->status;
}

// --- Ending ------------------------------------------------------------------------------------------------

// Commits or rolls back. Without AutoCommit the next transaction has begun before a script hears of a
// failure.
DBI_STATUS end_transaction(RTDB_TRANS& trans, void (*end)(DBI_CONNECTION*), bool begins_next) {
    DBI_CONNECTION* connection = trans.connection.get();
    end(connection);
    const DBI_STATUS ended = connection->status;
    rtdb_close_all_statements(trans);
    if (begins_next)
        shr_dbi_begin_transaction(connection);
    return ended.succeeded() ? connection->status : ended;
}

// No script hears of it. A connection that has been lost can't be rolled back, nor need it be. With
// AutoCommit a text may have begun a transaction.
void roll_back_half_done(RTDB_TRANS& trans) {
    if (trans.connection->no_transaction_end)
        return;
    const DBI_CALLBACK callback = std::exchange(trans.connection->callback, nullptr);
    end_transaction(trans, shr_dbi_rollback, !trans.autocommit);
    trans.connection->callback = callback;
}

uint32_t commit_or_roll_back(COB_THIS* ctx, OB_OBJECT* transaction, void (*end)(DBI_CONNECTION*)) {
    if (const std::shared_ptr<RTDB_TRANS> trans = rtdb_resolve_shared(ctx, transaction)) {
        const DBI_STATUS status = end_transaction(*trans, end, !trans->autocommit);
        rtdb_report(ctx, trans->object.get(), status);
    }
    return rtdb_result(ctx);
}

// It disconnects whatever becomes of the last transaction, and gives the status of that.
DBI_STATUS disconnect(COB_THIS* ctx, const std::shared_ptr<RTDB_TRANS>& trans) {
    DBI_CONNECTION* connection = trans->connection.get();
    DBI_STATUS status;
    if (!connection->no_transaction_end) {
        status = end_transaction(*trans, connection->commit_on_disconnect ? shr_dbi_commit : shr_dbi_rollback,
                                 trans->borrowed && !trans->autocommit);
    }
    rtdb_trans_unregister(ctx, trans);
    if (ctx->taskinfo) {
        for (const uint16_t receivers : {classes::rowboard, classes::datastore})
            FN_RtBroadcast(ctx, receivers, RTDB_DISCONNECT_NOTICE, 0, reinterpret_cast<intptr_t>(connection));
    }
    if (!trans->borrowed) {
        shr_dbi_disconnect(connection);
        rtdb_set_text_field(ctx, trans->object.get(), field::sqlreturndata, connection->return_data);
    }
    connection->callback = nullptr;
    return status;
}

// The connection has gone before `dberror` runs, which may want to connect again.
void disconnect_and_report(COB_THIS* ctx, std::shared_ptr<RTDB_TRANS> trans) {
    const DBI_STATUS status = disconnect(ctx, trans);
    OB_OBJECT* transaction = trans->object.get();
    trans.reset();
    rtdb_report(ctx, transaction, status);
}

// --- Fields ------------------------------------------------------------------------------------------------

void refuse_autocommit(COB_THIS* ctx, OB_OBJECT* transaction) {
    OBDATA no = ob_node(uint64_t{0}, OB_NEW_WORD, OB_BOOL);
    if (transaction)
        ob_set_field(ctx, transaction, field::autocommit, &no);
}

bool is_in_component_transaction(DBI_CONNECTION* connection) {
    ShrComponentService* server = shr_get_component_service(SHR_SERVICE_STATE);
    return server && server->state() > 0 && shr_dbi_can_join_transaction(connection) &&
           shr_dbi_has_joined_transaction(connection);
}

void update_dbparm(COB_THIS* ctx, RTDB_TRANS& trans) {
    DBI_CONNECTION* connection = trans.connection.get();
    DbSecret dbparm = rtdb_text_field(ctx, trans.object.get(), field::dbparm);
    shr_dbi_set_dbparm(connection, dbparm);
    const DBI_BIND_STYLE bind_style = std::exchange(trans.traits, traits_of(connection)).bind_style;
    std::ranges::transform(dbparm, dbparm.begin(), shr_lower_ascii);
    if (dbparm.find(u"disablebind") == dbparm.npos)
        trans.traits.bind_style = bind_style;
    if (connection->status.failed())
        rtdb_report(ctx, trans.object.get(), connection->status);
}

} // namespace

// --- Statements --------------------------------------------------------------------------------------------

[[gnu::weak]] uint32_t rtdb_start(COB_THIS* ctx, OB_OBJECT* transaction) {
    if (!transaction)
        rt_error(ctx, errors::null_object);
    else if (rtdb_transaction_find(ctx, transaction))
        rtdb_set_status(ctx, transaction, DBI_FAILED, errors::already_connected);
    else
        rtdb_report(ctx, transaction, connect(ctx, transaction));
    return rtdb_result(ctx);
}

[[gnu::weak]] uint32_t rtdb_commit(COB_THIS* ctx, OB_OBJECT* transaction) {
    return commit_or_roll_back(ctx, transaction, shr_dbi_commit);
}

[[gnu::weak]] uint32_t rtdb_rollback(COB_THIS* ctx, OB_OBJECT* transaction) {
    return commit_or_roll_back(ctx, transaction, shr_dbi_rollback);
}

[[gnu::weak]] uint32_t rtdb_stop(COB_THIS* ctx, OB_OBJECT* transaction) {
    if (std::shared_ptr<RTDB_TRANS> trans = rtdb_resolve_shared(ctx, transaction))
        disconnect_and_report(ctx, std::move(trans));
    return rtdb_result(ctx);
}

// --- For the engine ----------------------------------------------------------------------------------------

void rtdb_roll_back_all(COB_THIS* ctx) {
    if (!ctx->sql)
        return;
    for (const std::shared_ptr<RTDB_TRANS>& trans : ctx->sql->transactions)
        roll_back_half_done(*trans);
}

// No script runs any more, so only the log hears of a last commit that fails.
void rtdb_disconnect_all(COB_THIS* ctx) {
    if (!ctx->sql)
        return;
    while (!ctx->sql->transactions.empty()) {
        const std::shared_ptr<RTDB_TRANS> trans = ctx->sql->transactions.back();
        const DBI_CALLBACK callback = std::exchange(trans->connection->callback, nullptr);
        const DBI_STATUS status = disconnect(ctx, trans);
        if (trans->borrowed)
            trans->connection->callback = callback;
        if (status.failed())
            kx_log(ctx, OB_LOG_ERRORS, u"The last transaction failed: %s\n", status.text.c_str());
    }
    std::shared_ptr<RTDB_TRANS_POOL> pool;
    {
        const SessionLock lock(ctx);
        pool.swap(ctx->sql->pool);
    }
    if (pool)
        pool->close();
}

DBI_LOGIN rtdb_login_of(COB_THIS* ctx, OB_OBJECT* transaction) {
    const auto text = [&](uint32_t number) {
        return rtdb_text_field(ctx, transaction, number);
    };
    DBI_LOGIN login;
    login.dbms = text(field::dbms);
    login.servername = text(field::servername);
    login.logid = text(field::logid);
    login.logpass = text(field::logpass);
    login.dbparm = text(field::dbparm);
    login.database = text(field::database);
    login.userid = text(field::userid);
    login.dbpass = text(field::dbpass);
    login.lock = text(field::lock);
    if (is_true(ctx, ctx->appl_instance, fields::application::freedblibraries))
        login.flags |= DBI_FREE_LIBRARIES;
    if (ctx->service_flags)
        login.flags |= DBI_NO_FILES;
    return login;
}

void rtdb_set_transaction(COB_THIS* ctx, OB_OBJECT* transaction, DBI_CONNECTION* connection,
                          bool autocommit) {
    if (connection)
        rtdb_trans_register(ctx, Connection(connection, [](DBI_CONNECTION*) {}), transaction, autocommit,
                            true);
    else if (const std::shared_ptr<RTDB_TRANS> trans = rtdb_resolve_shared(ctx, transaction))
        rtdb_trans_unregister(ctx, trans);
}

void rtdb_reset_autocommit(COB_THIS* ctx, OB_OBJECT* transaction, bool autocommit) {
    const std::shared_ptr<RTDB_TRANS> trans = rtdb_find_shared(ctx, transaction);
    if (!trans || trans->autocommit == autocommit ||
        (autocommit && shr_dbi_refuses_autocommit(trans->connection.get())))
        return;
    DBI_STATUS status;
    if (autocommit)
        status = end_transaction(*trans, shr_dbi_commit, false);
    trans->autocommit = autocommit && status.succeeded();
    if (!trans->autocommit) {
        shr_dbi_begin_transaction(trans->connection.get());
        refuse_autocommit(ctx, trans->object.get());
    }
    if (status.succeeded())
        status = trans->connection->status;
    if (status.failed())
        rtdb_report(ctx, trans->object.get(), status);
}

int32_t FN_FieldUpdateTransaction(COB_THIS* ctx, OB_OBJECT* transaction, uint32_t number) {
    const std::shared_ptr<RTDB_TRANS> trans = rtdb_find_shared(ctx, transaction);
    if (!trans)
        return 1;
    if (number == field::dbparm) {
        update_dbparm(ctx, *trans);
    } else if (number == field::autocommit) {
        const bool wanted = is_true(ctx, transaction, number);
        if (wanted && is_in_component_transaction(trans->connection.get()))
            refuse_autocommit(ctx, transaction);
        else
            rtdb_reset_autocommit(ctx, transaction, wanted);
    }
    return !ctx->pending_exception;
}

// --- Built-in functions ------------------------------------------------------------------------------------

// An object that ends with the script that failed has nobody else who could complete its work.
uint32_t fnDestroyTrans(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) {
        std::shared_ptr<RTDB_TRANS> trans = rtdb_find_shared(ctx, self.instance);
        if (!trans || !FN_RtActive(ctx))
            return;
        if (rt_exceptions_on_way(ctx) > trans->exceptions_before)
            roll_back_half_done(*trans);
        disconnect_and_report(ctx, std::move(trans));
    });
}

uint32_t fnDBHandle(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, std::optional<uint16_t> kind) {
        const RTDB_TRANS* trans = rtdb_transaction_resolve(ctx, self.instance, true);
        return FnLongPtr(trans ? shr_db_handle(trans->connection.get(), kind.value_or(DBI_CONNECTION_HANDLE))
                               : 0);
    });
}
