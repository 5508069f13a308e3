// What neither real driver ever answers, with a stand-in; and what scripts can't reach.
#include "db/drivers/db_odbc.h"
#include "h/rtdb.h"
#include "rowboard/sql/rtdb_text.h"
#include "shr/services/shr_service.h"
#include "support/default_transaction.h"
#include "support/script_caller.h"
#include "support/test_database.h"
#include "support/working_folder.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>

#ifdef __SANITIZE_ADDRESS__
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

// A session copies these when it is constructed, so a test must set them before its script
// connects.
DbTraits stand_in_traits;
std::string heard; // This lists what the stand-in was asked to do.

// Accepts whatever it is given and yields neither columns nor rows, so a script runs through
// without a server.
class IdleStatement final : public DbStatement {
    void bind(std::span<const DBI_PARAM>) override {}
    void run() override {}
    void finish() noexcept override {}
    const DBI_DESCRIPTIONS& columns() override { return none_; }
    bool next_row() override { return false; }
    DbValue value(size_t) override { return {}; }
    // More than a 32-bit long can hold. A script must see the largest long, 2147483647, and not
    // the 705032704 that cutting off the upper bits would leave.
    int64_t changed_rows() override { return 5'000'000'000; }

    DBI_DESCRIPTIONS none_;
};

class StandIn final : public DbSession {
public:
    StandIn() { traits_ = stand_in_traits; }

private:
    DbStatementPtr prepare(std::u16string_view text) override {
        heard += shr_to_utf8(text) + "; ";
        return std::make_unique<IdleStatement>();
    }
    DbStatementPtr prepare_procedure(std::u16string_view name, std::u16string_view) override {
        return prepare(name);
    }
    // The statement is dropped at once; prepare is called for the name it adds to heard.
    void call(std::u16string_view name, DBI_PARAMS&, DBI_COLUMN*) override { prepare(name); }
    void begin() override { heard += "begin; "; }
    void commit() override { heard += "commit; "; }
    void rollback() override { heard += "rollback; "; }
    void set_timeout(std::optional<uint32_t>) override {}
    bool is_lost() noexcept override { return false; }
    // The value needs more than 32 bits: kind 1 gives 4294967297, which would shrink to 1 if a
    // script's DBHandle lost the upper half.
    uintptr_t handle(uint32_t kind) noexcept override { return 0x1'0000'0000 + kind; }
};

class Drivers : public ScriptCaller {
protected:
    Drivers() {
        ctx->gc_interval = UINT32_MAX; // Timed collections would blur the count of blocks.
        stand_in_traits = {};
        db_register_driver(u"standin", [](const DBI_LOGIN&, const DbOptions&) -> std::unique_ptr<DbSession> {
            return std::make_unique<StandIn>();
        });
        // PostgreSQL has a session of its own, but can be reached like any other server too.
        db_register_driver(
            u"plain", [](const DBI_LOGIN& login, const DbOptions& options) -> std::unique_ptr<DbSession> {
                return std::make_unique<OdbcSession>(std::make_unique<OdbcConnection>(login, options));
            });
    }

    // Each script has the connected object `t`.
    void compile_connected(std::vector<std::string> scripts) {
        // Autocommit is on before the connection is made, so a session that allows it hears no
        // begin.
        for (std::string& script : scripts)
            script = "n_calls t\nt = create n_calls\nt.dbms = 'StandIn 1.0'\nt.autocommit = true\n"
                     "connect using t;\n" +
                     script;
        compile_scripts(scripts, {{u"n_calls.udo", "global type n_calls from transaction\nend type\n"
                                                   "type prototypes\n"
                                                   "subroutine of_blob (blob b) rpcfunc\n"
                                                   "subroutine of_array (long a[]) rpcfunc\n"
                                                   "end prototypes\n"}});
    }

    // A call runs its script twice.
    std::string heard_from(size_t script) {
        heard.clear();
        call(script);
        // This keeps the first run's share, which is right as long as both runs write equally
        // much: "begin; begin; " has 14 characters and gives "begin; ". Something written in one
        // run only would shift the cut and fail the comparison.
        return heard.substr(0, heard.size() / 2);
    }

    const WorkingFolder folder;
};

TEST_F(Drivers, LimitWhatProceduresAreGiven) {
    compile_connected({"t.of_blob(Blob('abc'))", "t.of_array({1, 2, 3})"});
    DBI_CAPABILITIES& capabilities = stand_in_traits.procedures.emplace();
    EXPECT_NE(call(0).find("サポートされていないデータ型"), std::string::npos);
    EXPECT_NE(call(1).find("of_array の配列"), std::string::npos);
    // The limits are one byte too small. 'abc' becomes a blob of 6 bytes, two for each UTF-16
    // character, and three longs take 12. The next pair of limits, 6 and 12, fits exactly and must
    // pass.
    capabilities = {true, true, 5, 11};
    EXPECT_NE(call(0).find("blob の引数は 5 バイトまでですが、6 バイト"), std::string::npos);
    EXPECT_NE(call(1).find("array の引数は 11 バイトまでですが、12 バイト"), std::string::npos);
    capabilities = {true, true, 6, 12};
    EXPECT_EQ(heard_from(0), "of_blob; commit; ");
    EXPECT_EQ(heard_from(1), "of_array; commit; ");
}

TEST_F(Drivers, MayRefuseAutoCommit) {
    compile_connected({"rollback using t;\nif t.autocommit then commit using t;"});
    stand_in_traits.refuses_autocommit = true;
    // Connecting begins a transaction although autocommit was asked for. The rollback and the
    // commit are each followed by a new begin, and the last commit comes from the end of the
    // connection. The commit in the middle also shows that t.autocommit still reads true.
    EXPECT_EQ(heard_from(0), "begin; rollback; begin; commit; begin; commit; ");
}

TEST_F(Drivers, LeaveAComponentItsTransaction) {
    struct : ShrComponentService {
        int32_t state() override { return 1; }
    } server;
    compile_connected({"t.autocommit = false\nt.autocommit = true\nif t.autocommit then commit using t;"});
    stand_in_traits.no_transaction_end = true;
    shr_set_component_service(SHR_SERVICE_STATE, &server);
    // Only turning autocommit off is heard. Turning it on again, the commit statement and the end
    // of the connection must all leave the transaction open for the component.
    EXPECT_EQ(heard_from(0), "begin; ");
    // The service is a local object registered by its address, so it must be withdrawn before the
    // test returns.
    shr_set_component_service(SHR_SERVICE_STATE, nullptr);
}

TEST_F(Drivers, HaveTheirOwnQuotesAndEscapes) {
    compile_scripts({R"(string s = '~"~''
                        sqlca.dbms = 'standin'
                        sqlca.dbparm = 'disablebind=1'
                        sqlca.autocommit = true
                        connect;
                        prepare sqlsa from 'delete ? "?"';
                        execute sqlsa using :s;
                        s = 'a\'
                        execute sqlsa using :s;
                        s = ' or 1 = 1 or '
                        prepare sqlsa from "delete '\', ?, '";
                        execute sqlsa using :s;
                        disconnect;)"});
    stand_in_traits.dquote_literals = stand_in_traits.backslash_escapes = true;
    // One of three executes gets through. The value "' is put between double quotes with its own
    // double quote doubled, while the ? inside quotes stays as it is. The second value ends in a
    // backslash, which would escape the closing quote. In the third text a backslash stands before
    // a quote, so the literal runs on past the ?. Neither of these may reach the driver.
    EXPECT_EQ(heard_from(0), "delete \"\"\"'\" \"?\"; commit; ");
}

TEST_F(Drivers, PrepareAStatementInALoopOnce) {
    compile_connected({"long i\nfor i = 1 to 3\ndelete from x where a = :i using t;\nnext\n"
                       "return String(t.sqlnrows) + ' ' + String(t.DBHandle(1))"});
    // Three deletes leave one entry, because the text with ? in place of :i stays the same while
    // the bound value changes.
    EXPECT_EQ(heard_from(0), "delete from x where a = ?; commit; ");
    EXPECT_EQ(call(0), "\"2147483647 4294967297\"");
}

TEST_F(Drivers, KeepALentConnectionOpenAndInItsTransaction) {
    compile_scripts({"disconnect;"});
    DBI_LOGIN login;
    login.dbms = u"standin";
    const DbiConnectionPtr connection = connect_to(login);
    rtdb_set_transaction(ctx, default_transaction(ctx), connection.get(), false);
    EXPECT_EQ(rtdb_transaction_reverse_resolve(ctx, connection.get()), default_transaction(ctx));
    // What connecting wrote is dropped here. The text is then compared whole, not halved: the
    // first disconnect commits and begins the next transaction for the lender, and the second
    // run's disconnect must add nothing.
    heard.clear();
    call(0);
    EXPECT_EQ(heard, "commit; begin; ");
    EXPECT_TRUE(shr_dbi_dispatch(connection.get(), DBI_ASK_USABLE));
}

TEST_F(Drivers, ServeAnyServerThatOdbcReaches) {
    // The function gives 2 * 4 = 8 and the cursor 5 + 21 = 26. The error text is appended to the
    // result, so a failure at the end would show in the comparison. "create or replace" lets the
    // second run succeed too.
    compile_scripts({R"(transaction t
                        long n = 21, found
                        string log
                        t = create transaction
                        t.dbms = 'plain'
                        t.servername = sqlca.servername
                        t.database = sqlca.database
                        t.userid = sqlca.userid
                        t.dbpass = sqlca.dbpass
                        t.dbparm = sqlca.dbparm
                        connect using t;
                        execute immediate "create or replace function twice(n integer) returns integer language sql as 'select 2 * n'" using t;
                        declare p procedure for twice 4 using t;
                        execute p;
                        fetch p into :found;
                        close p;
                        log += String(found) + ' '
                        declare c cursor for select 5 + :n using t;
                        open c;
                        fetch c into :found;
                        return log + String(found) + t.sqlerrtext)"});
    set_default_login(ctx, empty_database("server"));
    EXPECT_EQ(call(0), "\"8 26\"");
}

#ifdef __SANITIZE_ADDRESS__
// A program that runs for weeks would feel what the driver or its manager keeps.
TEST_F(Drivers, KeepNothingOfLoginsAndOfWhatWasOnlyDescribed) {
    constexpr size_t ROUNDS = 20;
    const DBI_LOGIN login = empty_database("server");
    const auto log_in_and_describe = [&] {
        const DbiConnectionPtr connection = connect_to(login);
        for (const char16_t* text : {u"select 1 a", u"select 'a' b", u"select 1 where 2 = 3"})
            shr_dbi_describe(connection.get(), text);
        EXPECT_TRUE(connection->status.succeeded());
    };
    // The first rounds let caches and other one-time allocations settle, so that the second count
    // shows only what grows with repetition.
    for (size_t i = 0; i < ROUNDS; ++i)
        log_in_and_describe();
    const size_t before = __sanitizer_get_current_allocated_bytes();
    for (size_t i = 0; i < ROUNDS; ++i)
        log_in_and_describe();
    // A round is one login and three descriptions. Keeping 100 bytes in each would add 2000 and
    // fail.
    EXPECT_LT(__sanitizer_get_current_allocated_bytes(), before + 100 * ROUNDS);
}
#endif

// After a deadlock most servers have taken back the whole transaction. What comes then begins another.
TEST_F(Drivers, TellAtCommitThatTheServerHasTakenTheTransactionBack) {
    // Each round logs the code of its own ending and that of a plain commit. In rounds 1 and 4 an
    // inserted row was lost with the transaction, so committing gives -1, even through execute
    // immediate. Round 2 had nothing to lose, so its commit succeeds and its 10 is the one row
    // counted. Rounds 3 and 5 roll back, which is no failure. The delete at the start clears the
    // row that the first run left for the second.
    compile_scripts({R"~(long n, i
                        string log
                        sqlca.dbms = 'plain'
                        connect;
                        execute immediate "create table t (id integer)";
                        delete from t;
                        commit;
                        for i = 1 to 5
                            if i <> 2 then insert into t values (:i);
                            execute immediate "do $$ begin raise sqlstate '40001'; end $$";
                            insert into t values (10);
                            if i < 3 then commit;
                            if i = 3 then rollback;
                            if i = 4 then execute immediate "commit";
                            if i = 5 then execute immediate "rollback";
                            log += String(sqlca.sqlcode) + ' '
                            commit;
                            log += String(sqlca.sqlcode) + ' '
                        next
                        select count(*) into :n from t;
                        return log + String(n))~"});
    set_default_login(ctx, empty_database("server"));
    EXPECT_EQ(call(0), "\"-1 0 0 0 0 0 -1 0 0 0 1\"");
}

// Keepalive packets don't go while a statement's own packets wait for their receipt.
TEST_F(Drivers, GiveUpAStatementWhenTheNetworkHasGone) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    // Binding to port 0 let the system choose a free port; this reads it back for the login.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    DBI_LOGIN login = empty_database("server keepalivetime=5,keepaliveinterval=2");
    login.servername = u"127.0.0.1";
    login.dbparm += u",port=" + shr_from_utf8(std::to_string(ntohs(address.sin_port)));

    std::thread client([&] {
        EXPECT_FALSE(connect_to(login)->status.succeeded());
        shutdown(listener, SHUT_RDWR); // If nobody came, nobody will.
    });
    const int server = accept(listener, nullptr, nullptr);
    unsigned milliseconds = 0;
    // The driver's socket belongs to this process, so it can be found among the open descriptors
    // as the one whose peer is the listener's port. The accepted socket has the client's port as
    // its peer, and the listener has none. As getpeername overwrites size, it is set anew for each
    // descriptor.
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int descriptor = std::stoi(entry.path().filename());
        sockaddr_in peer = {};
        size = sizeof peer;
        if (getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) == 0 &&
            peer.sin_family == AF_INET && peer.sin_port == address.sin_port) {
            size = sizeof milliseconds;
            getsockopt(descriptor, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, &size);
        }
    }
    // The client still waits for an answer to its login. Closing this end makes the login fail;
    // joining first would leave both sides waiting.
    close(server);
    client.join();
    close(listener);
    EXPECT_EQ(milliseconds, 23'000); // after five seconds nine packets, two seconds apart
}

TEST_F(Drivers, GiveAProtectedSessionNoFile) {
    compile_scripts({"connect;\nreturn sqlca.sqlcode"});
    set_default_login(ctx, empty_database("sqlite"));
    ctx->service_flags = OB_SERVICE_NO_INTERNET;
    // SQLite creates a missing database when it opens one, so the refusal has to come before the
    // driver gets that far.
    EXPECT_EQ(call(0), "-1");
    EXPECT_FALSE(std::filesystem::exists("test.db"));
}

TEST_F(Drivers, NeverSeeADamagedRecord) {
    compile_scripts({"return 0"});
    OB_GROUP* owner = group(u"f0");
    // Builds a statement record by hand and tells whether its text can be read. A refusal must
    // also leave the internal error, and a success none.
    const auto is_read = [&](std::vector<uint16_t> positions, uint32_t inputs, uint32_t text) {
        RT_STATEMENT_RECORD record;
        record.text = text;
        record.positions = ob_add_const_data(ctx, owner->pool, positions.data(), OB_CONST_WORDS,
                                             positions.size(), positions.size() * sizeof(uint16_t));
        OB_STATEMENT declared = {{}, owner->id, 0};
        std::memcpy(declared.record, &record, sizeof record);
        const bool read = rtdb_read_text(ctx, declared, inputs) != nullptr;
        EXPECT_EQ(rt_take_error(ctx), read ? 0 : errors::internal);
        return read;
    };
    const uint32_t text = ob_add_const_text(ctx, owner->pool, u":a :b");
    // Positions are pairs of start and end, the end exclusive: in the five characters of ":a :b",
    // 0 to 2 is :a and 3 to 5 is :b. The cases below break one rule each: an end beyond the text,
    // pairs out of order, an end before its start, more inputs than pairs, and no text.
    EXPECT_TRUE(is_read({0, 2, 3, 5}, 2, text));
    EXPECT_FALSE(is_read({0, 2, 3, 6}, 2, text));
    EXPECT_FALSE(is_read({3, 5, 0, 2}, 2, text));
    EXPECT_FALSE(is_read({2, 0}, 1, text));
    EXPECT_FALSE(is_read({0, 2}, 1000, text));
    EXPECT_FALSE(is_read({0, 2}, 1, OB_NO_CONST));
}

} // namespace
