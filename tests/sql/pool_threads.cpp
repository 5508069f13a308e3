// The transaction pool, shared by child runtimes on threads of their own.
#include "api/kxmodules.h"
#include "core/context/obcontext.h"
#include "db/db_driver.h"
#include "engine/calls/rthost.h"
#include "h/rtdb.h"
#include "host/run/fnruntime.h"
#include "rowboard/sql/rtdb_pool.h"
#include "support/default_transaction.h"
#include "support/eventually.h"
#include "support/running_session.h"
#include "support/test_database.h"

#include <thread>

namespace {

// Runs the transaction pool from several threads against a counting driver, and checks how many
// connections are open at once and who has to wait for whom. A CountedSession raises
// open_connections when it is made and lowers it at its end; the two flags let a test and a slow
// session wait for each other. The counters are not reset between tests, so a connection left open
// would show in the counts of a later one. The Pool fixture registers the driver before it starts
// the application, and logins reach it by the dbms name "counted".
std::atomic<int> open_connections, most_connections;
std::atomic<bool> slow_server_is_left, others_are_served;

// It is a database in memory that counts its connections, and knows one password. To a "slow" client it
// answers the end of his connection only when another one has been served.
class CountedSession final : public DbSession {
public:
    explicit CountedSession(const DBI_LOGIN& login) {
        // Thrown before anything is counted: the destructor of a half-made object doesn't run, so
        // a count raised earlier would never come down again.
        if (login.dbpass == u"wrong")
            throw DbError(u"refused");
        is_slow_ = login.dbpass == u"slow";
        const int now = ++open_connections;
        // Raises the maximum to `now` unless another thread has stored as much already. A failed
        // exchange loads the stored value into `most`, so the comparison is made afresh each time.
        for (int most = most_connections; now > most && !most_connections.compare_exchange_weak(most, now);) {
        }
        DBI_LOGIN memory;
        memory.database = u":memory:";
        inner_ = db_open_sqlite(memory, {});
    }
    ~CountedSession() override {
        if (is_slow_) {
            // Tells the test that the closing has begun, then holds the closing thread here. The
            // connection still counts as open meanwhile.
            slow_server_is_left = true;
            EXPECT_TRUE(eventually([] { return others_are_served.load(); }));
        }
        --open_connections;
    }

private:
    DbStatementPtr prepare(std::u16string_view text) override { return inner_->prepare(text); }
    DbStatementPtr prepare_procedure(std::u16string_view, std::u16string_view) override { return nullptr; }
    void call(std::u16string_view, DBI_PARAMS&, DBI_COLUMN*) override {}
    void begin() override { inner_->begin(); }
    void commit() override { inner_->commit(); }
    void rollback() override { inner_->rollback(); }
    void set_timeout(std::optional<uint32_t>) override {}
    bool is_lost() noexcept override { return false; }
    uintptr_t handle(uint32_t) noexcept override { return 0; }

    std::unique_ptr<DbSession> inner_;
    bool is_slow_ = false;
};

class Pool : public testing::Test, public RunningSession {
protected:
    Pool() {
        db_register_driver(u"counted", [](const DBI_LOGIN& login, const DbOptions&) {
            return std::unique_ptr<DbSession>(std::make_unique<CountedSession>(login));
        });
        start_application();
    }

    static DBI_LOGIN login(const char16_t* password) {
        DBI_LOGIN made;
        made.dbms = u"counted";
        made.dbpass = DbSecret(password);
        return made;
    }

    static bool succeeded(COB_THIS* session, OB_OBJECT* transaction) {
        return ob_get_long_field(session, transaction, fields::transaction::sqlcode) == 0;
    }

    // Its last round leaves the connection to the end of the run.
    void work_as_child(const char16_t* password) {
        constexpr int ROUNDS = 30;
        COB_THIS* child = nullptr;
        OB_OBJECT* made = nullptr;
        // Held while the child and its instance are made and again while they go, but not during
        // the rounds, or the children would use the pool one after another.
        std::unique_lock lock(shared_groups_);
        ASSERT_EQ(ob_create_child_runtime(ctx, &child), KX_OK);
        rt_create_obinst(child, u"transaction", &made);
        RootHolder transaction = made;
        rtdb_set_text_field(child, made, fields::transaction::dbms, u"counted");
        rtdb_set_text_field(child, made, fields::transaction::dbpass, password);
        lock.unlock();
        for (int round = 1; round <= ROUNDS; ++round) {
            rtdb_start(child, made);
            rtdb_executeimmed(child, u"select 1", made);
            EXPECT_EQ(succeeded(child, made), std::u16string_view(password) != u"wrong");
            if (round < ROUNDS)
                rtdb_stop(child, made);
        }
        lock.lock();
        transaction.release(child);
        FN_RuntimeDestroy(child);
    }

    std::mutex shared_groups_; // Child runtimes list their instances in the groups that they share.
};

TEST_F(Pool, NeverHasMoreThanItsMaximumAndLosesNoPlace) {
    const auto pool = rtdb_session(ctx).pool =
        std::make_shared<RTDB_TRANS_POOL>(1, 2, std::chrono::minutes(2));
    {
        std::vector<std::jthread> children;
        // The password is captured by value because the loop variable changes while the threads
        // run. They are joined at the end of the block, so the counts below are read when no child
        // is running.
        for (const char16_t* password : {u"a", u"a", u"b", u"wrong"})
            children.emplace_back([=, this] { work_as_child(password); });
    }
    EXPECT_LE(most_connections, 2);
    EXPECT_LE(open_connections, 1);

    // Two connections at once are the maximum, so both logins succeed only if the failed logins of
    // the "wrong" child gave their places back.
    auto first = pool->rtdb_pool_take(login(u"c"), connect_to);
    EXPECT_TRUE(first && pool->rtdb_pool_take(login(u"d"), connect_to));
    rtdb_disconnect_all(ctx);
    EXPECT_EQ(open_connections, 1) << "the end of the pool leaves a connection in use alone";
    first.reset();
    EXPECT_EQ(open_connections, 0);
}

TEST_F(Pool, LetsNobodyWaitForTheEndOfAnothersConnection) {
    for (const bool is_evicted : {false, true}) { // or else it is given back to a pool that is too large
        slow_server_is_left = others_are_served = false;
        // The first number is what the pool may keep, the second its maximum. With 2 and 2, the
        // slow connection is kept idle until the login "b" needs its place; with 1 and 2, giving
        // it back while the other is open is one too many, and it is closed at once.
        const auto pool = std::make_shared<RTDB_TRANS_POOL>(is_evicted ? 2 : 1, 2, std::chrono::minutes(2));
        auto slow = pool->rtdb_pool_take(login(u"slow"), connect_to);
        auto other = pool->rtdb_pool_take(login(u"a"), connect_to);
        if (is_evicted)
            slow.reset();
        const std::jthread leaving([&] {
            if (is_evicted)
                pool->rtdb_pool_take(login(u"b"), connect_to);
            slow.reset();
        });
        EXPECT_TRUE(eventually([] { return slow_server_is_left.load(); }));
        // The slow connection is still closing in the other thread here. If the pool held its lock
        // during that, this thread would wait for the slow session while that one waits for
        // others_are_served.
        other.reset();
        EXPECT_TRUE(pool->rtdb_pool_take(login(u"a"), connect_to));
        others_are_served = true;
    }
}

} // namespace
