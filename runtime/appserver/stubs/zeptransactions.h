// The standard's transaction service. A transaction lives in the server, and belongs to the calling thread.
#pragma once

#include "appserver/zepcorba.h"

namespace CosTransactions {

// A status travels as its position in this list, 0 to 9, so the order must stay: NoTransaction
// goes as 6. What comes from a stream is cast without a range check, so a switch over it needs a
// default.
enum class Status : uint32_t {
    Active,
    MarkedRollback,
    Prepared,
    Committed,
    RolledBack,
    Unknown,
    NoTransaction,
    Preparing,
    Committing,
    RollingBack
};

using SubtransactionsUnavailable = ZepUserException<"CosTransactions::SubtransactionsUnavailable">;
using NoTransaction = ZepUserException<"CosTransactions::NoTransaction">;
using HeuristicMixed = ZepUserException<"CosTransactions::HeuristicMixed">;
using HeuristicHazard = ZepUserException<"CosTransactions::HeuristicHazard">;
using InvalidControl = ZepUserException<"CosTransactions::InvalidControl">;
using Unavailable = ZepUserException<"CosTransactions::Unavailable">;
using Inactive = ZepUserException<"CosTransactions::Inactive">;
using NotSubtransaction = ZepUserException<"CosTransactions::NotSubtransaction">;
using NotPrepared = ZepUserException<"CosTransactions::NotPrepared">;

// Methods here pass __func__ as the operation's name, so renaming one changes what the server is
// asked for. The types that follow the result in the call are the user exceptions that can be
// thrown as themselves.
struct RecoveryCoordinator : ZepProxy<RecoveryCoordinator, "CosTransactions::RecoveryCoordinator"> {
    Status replay_completion(const CORBA_Object& resource) const {
        return call<Status, NotPrepared>(__func__, resource);
    }
};

// No proxy here states a number of attempts, so ZEP_ONCE holds: a commit that fails with TRANSIENT
// throws and isn't sent again.
struct Terminator : ZepProxy<Terminator, "CosTransactions::Terminator"> {
    void commit(bool report_heuristics) const {
        return call<void, HeuristicMixed, HeuristicHazard>(__func__, report_heuristics);
    }
    // It declares no user exception, so if the server raises one, the caller gets CORBA_UNKNOWN.
    void rollback() const { return call<void>(__func__); }
};

// Coordinator and Control name each other, so one of them has to be declared ahead.
struct Control;

struct Coordinator : ZepProxy<Coordinator, "CosTransactions::Coordinator"> {
    Status get_status() const { return call<Status>(__func__); }
    Status get_parent_status() const { return call<Status>(__func__); }
    Status get_top_level_status() const { return call<Status>(__func__); }
    bool is_same_transaction(const Coordinator& other) const { return call<bool>(__func__, other); }
    bool is_related_transaction(const Coordinator& other) const { return call<bool>(__func__, other); }
    bool is_ancestor_transaction(const Coordinator& other) const { return call<bool>(__func__, other); }
    bool is_descendant_transaction(const Coordinator& other) const { return call<bool>(__func__, other); }
    bool is_top_level_transaction() const { return call<bool>(__func__); }
    // Two transactions may share a number, so equal hashes still need is_same_transaction to
    // decide.
    uint32_t hash_transaction() const { return call<uint32_t>(__func__); }
    uint32_t hash_top_level_tran() const { return call<uint32_t>(__func__); }
    // The result owns its reference, which is released with the last proxy that holds it.
    RecoveryCoordinator register_resource(const CORBA_Object& resource) const {
        return call<RecoveryCoordinator, Inactive>(__func__, resource);
    }
    void register_subtran_aware(const CORBA_Object& resource) const {
        return call<void, Inactive, NotSubtransaction>(__func__, resource);
    }
    void rollback_only() const { return call<void, Inactive>(__func__); }
    ZepString get_transaction_name() const { return call<ZepString>(__func__); }
    Control create_subtransaction() const;
};

struct Control : ZepProxy<Control, "CosTransactions::Control"> {
    Terminator get_terminator() const { return call<Terminator, Unavailable>(__func__); }
    Coordinator get_coordinator() const { return call<Coordinator, Unavailable>(__func__); }
};

// It stands below Control because the call creates one by value, which needs the complete type.
inline Control Coordinator::create_subtransaction() const {
    return call<Control, SubtransactionsUnavailable, Inactive>(__func__);
}

// No operation but resume names a transaction: the others work on that of the calling thread, so
// begin and commit belong on the same thread.
struct Current : ZepProxy<Current, "CosTransactions::Current"> {
    void begin() const { return call<void, SubtransactionsUnavailable>(__func__); }
    void commit(bool report_heuristics) const {
        return call<void, NoTransaction, HeuristicMixed, HeuristicHazard>(__func__, report_heuristics);
    }
    void rollback() const { return call<void, NoTransaction>(__func__); }
    // The transaction stays with the thread, and still has to be ended by commit or rollback.
    void rollback_only() const { return call<void, NoTransaction>(__func__); }
    Status get_status() const { return call<Status>(__func__); }
    ZepString get_transaction_name() const { return call<ZepString>(__func__); }
    void set_timeout(uint32_t seconds) const { return call<void>(__func__, seconds); }
    Control get_control() const { return call<Control>(__func__); }
    // Keep the result: it is what resume takes to bring the transaction back to a thread.
    Control suspend() const { return call<Control>(__func__); }
    void resume(const Control& which) const { return call<void, InvalidControl>(__func__, which); }
};

} // namespace CosTransactions
