// The test server's transactions. They change nothing: all that remains of one is how it ended. Each control
// id, which is a client's thread with the calls that it causes, has at most one current transaction.
#pragma once

#include "appserver/stubs/zeptransactions.h"
#include "orb/zpserver.h"

#include <chrono>
#include <map>
#include <mutex>
#include <vector>

namespace zepd {

class Server;

class Transactions {
public:
    void serve(Server& server, ZepCall& call); // This is "TransactionCurrent".
    void client_gone(uint64_t client);         // What it has begun is rolled back.

    CosTransactions::Status status(uint64_t control);
    bool doom(uint64_t control); // Afterwards the current transaction can only roll back. False without one.

    void let_time_pass(std::chrono::seconds time);
    std::vector<std::string> outcomes(); // They read "T1 committed" or "T2 rolled back", in their order.

private:
    using Clock = std::chrono::steady_clock;
    struct Transaction {
        std::string name;
        uint64_t client;
        Clock::time_point deadline;
        bool is_doomed = false, has_ended = false;
        std::string control_text = {}; // This is the reference of its Control, once it has one.
    };
    struct Thread {
        Transaction* current = nullptr;
        std::chrono::seconds timeout{0};
    };

    CosTransactions::Status status_of(const Transaction* transaction) const;
    void end(Transaction& transaction, bool commits);
    CORBA_Object control_of(Server& server, const ZepCall& call, Transaction* transaction);
    Transaction* controlled_by(const CORBA_Object& control);

    std::mutex lock_;
    std::map<size_t, Transaction> all_;
    std::map<uint64_t, Thread> threads_;
    std::vector<std::string> outcomes_;
    Clock::duration skipped_{};
};

} // namespace zepd
