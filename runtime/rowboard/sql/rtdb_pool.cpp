#include "rowboard/sql/rtdb_pool.h"

#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "rowboard/sql/rtdb_session.h"
#include "shr/text/shr_text.h"

namespace {

// Users and passwords must be the very same, or one person would get another's login.
bool is_same_login(const DBI_LOGIN& a, const DBI_LOGIN& b) {
    return a.logid == b.logid && a.logpass == b.logpass && a.userid == b.userid && a.dbpass == b.dbpass &&
           a.flags == b.flags && shr_names_equal(a.dbms, b.dbms) &&
           shr_names_equal(a.servername, b.servername) && shr_names_equal(a.database, b.database) &&
           shr_names_equal(a.dbparm, b.dbparm) && shr_names_equal(a.lock, b.lock);
}

} // namespace

std::shared_ptr<DBI_CONNECTION> RTDB_TRANS_POOL::rtdb_pool_take(const DBI_LOGIN& login, Connect connect) {
    if (!units_.take(timeout_))
        return nullptr;
    DbiConnectionPtr connection = take_idle_or_make_room(login);
    if (connection) {
        shr_dbi_dispatch(connection.get(), DBI_LEAVE_POOL);
        if (connection->status.failed()) // Its server has gone, and may be back.
            connection.reset();
    }
    if (!connection) {
        connection = connect(login);
        if (connection->status.succeeded())
            shr_dbi_dispatch(connection.get(), DBI_JOIN_POOL);
    }
    // With another DBParm a connection would pass for a login that it didn't make.
    const DbSecret dbparm = connection->login.dbparm;
    return {connection.release(), [pool = shared_from_this(), dbparm](DBI_CONNECTION* used) {
                pool->rtdb_pool_give_back(DbiConnectionPtr(used), used->login.dbparm == dbparm);
            }};
}

// The caller has a unit, so a full pool has an idle connection.
DbiConnectionPtr RTDB_TRANS_POOL::take_idle_or_make_room(const DBI_LOGIN& login) {
    DbiConnectionPtr evicted; // It closes when the others have the pool again.
    const std::lock_guard lock(mutex_);
    const auto match = std::ranges::find_if(
        idle_, [&](const DbiConnectionPtr& idle) { return is_same_login(idle->login, login); });
    DbiConnectionPtr found;
    if (match != idle_.end()) {
        found = std::move(*match);
        idle_.erase(match);
    } else if (size_ == maximum_) {
        evicted = std::move(idle_.front());
        idle_.erase(idle_.begin());
    } else {
        ++size_;
    }
    return found;
}

void RTDB_TRANS_POOL::rtdb_pool_give_back(DbiConnectionPtr connection, bool is_as_made) {
    const bool is_reusable = is_as_made && shr_dbi_dispatch(connection.get(), DBI_ENTER_POOL);
    std::unique_lock lock(mutex_);
    if (is_reusable && size_ <= minimum_) {
        idle_.push_back(std::move(connection));
    } else {
        lock.unlock(); // Its server may be slow to answer, or never do.
        connection.reset();
        lock.lock();
        --size_;
    }
    units_.give_back();
}

void RTDB_TRANS_POOL::close() {
    std::vector<DbiConnectionPtr> released;
    const std::lock_guard lock(mutex_);
    size_ -= idle_.size();
    released.swap(idle_);
    minimum_ = 0;
}

bool RTDB_TRANS_POOL::is_full() {
    const std::lock_guard lock(mutex_);
    return size_ == maximum_;
}

uint32_t rtdb_set_trans_pool(COB_THIS* ctx, uint32_t count) {
    return fn_call(ctx,
                   [&](FnNullable<int16_t> minimum, FnNullable<int16_t> maximum,
                       FnNullable<int16_t> seconds) -> int16_t {
                       constexpr uint32_t ARGUMENTS = 3;
                       RTDB_SESSION& session = rtdb_session(ctx);
                       if (count != ARGUMENTS || minimum.value < 1 || maximum.value < minimum.value ||
                           ctx->parent || session.pool || !session.transactions.empty())
                           return -1;
                       const SessionLock lock(ctx);
                       session.pool = std::make_shared<RTDB_TRANS_POOL>(minimum.value, maximum.value,
                                                                        std::chrono::seconds(seconds.value));
                       return 1;
                   });
}
