#include "appserver/server/transactions.h"

#include "appserver/server/server.h"

using namespace CosTransactions;

namespace zepd {

Status Transactions::status_of(const Transaction* transaction) const {
    if (!transaction || transaction->has_ended)
        return Status::NoTransaction;
    if (Clock::now() + skipped_ >= transaction->deadline)
        return Status::RolledBack;
    return transaction->is_doomed ? Status::MarkedRollback : Status::Active;
}

void Transactions::end(Transaction& transaction, bool commits) {
    transaction.has_ended = true;
    outcomes_.push_back(transaction.name + (commits ? " committed" : " rolled back"));
}

// A Control serves only to resume its transaction.
CORBA_Object Transactions::control_of(Server& server, const ZepCall& call, Transaction* transaction) {
    if (!transaction)
        return {};
    const CORBA_ORB orb = CORBA_ORB_init();
    if (transaction->control_text.empty()) {
        const CORBA_Object control = server.publish(call, {Control::repository_id()}, [](ZepCall& its_call) {
            zep_write_exception(its_call.stream, Unavailable());
        });
        transaction->control_text = orb.object_to_string(control).view();
    }
    return orb.resolve_initial_references(transaction->control_text.c_str());
}

Transactions::Transaction* Transactions::controlled_by(const CORBA_Object& control) {
    const ZepString text = CORBA_ORB_init().object_to_string(control);
    for (auto& [number, transaction] : all_) {
        if (transaction.control_text == text.view() && !transaction.has_ended)
            return &transaction;
    }
    return nullptr;
}

void Transactions::serve(Server& server, ZepCall& call) {
    const std::scoped_lock lock(lock_);
    ZepStream* stream = call.stream;
    const std::string& operation = call.operation;
    Thread& thread = threads_[call.control];
    const Status status = status_of(thread.current);
    if (status == Status::NoTransaction)
        thread.current = nullptr;

    if (operation == "begin") {
        if (thread.current)
            return zep_write_exception(stream, SubtransactionsUnavailable());
        const size_t number = all_.size() + 1;
        const auto deadline =
            thread.timeout.count() ? Clock::now() + skipped_ + thread.timeout : Clock::time_point::max();
        thread.current = &(all_[number] = {'T' + std::to_string(number), call.client, deadline});
    } else if (operation == "get_status") {
        zep_write(stream, status);
    } else if (operation == "get_transaction_name") {
        zep_write(stream, thread.current ? thread.current->name.c_str() : "");
    } else if (operation == "set_timeout") {
        thread.timeout = std::chrono::seconds(zep_read<uint32_t>(stream));
    } else if (operation == "get_control") {
        zep_write(stream, control_of(server, call, thread.current));
    } else if (operation == "suspend") {
        zep_write(stream, control_of(server, call, std::exchange(thread.current, nullptr)));
    } else if (operation == "resume") {
        const auto control = zep_read<CORBA_Object>(stream);
        if (!control.is_nil() && !controlled_by(control))
            return zep_write_exception(stream, InvalidControl());
        thread.current = controlled_by(control);
    } else if (operation != "commit" && operation != "rollback" && operation != "rollback_only") {
        throw CORBA_BAD_OPERATION();
    } else if (!thread.current) {
        zep_write_exception(stream, NoTransaction());
    } else if (operation == "rollback_only") {
        thread.current->is_doomed = true;
    } else {
        end(*thread.current, operation == "commit" && status == Status::Active);
        if (operation == "commit" && status != Status::Active)
            throw CORBA_TRANSACTION_ROLLEDBACK();
    }
}

void Transactions::client_gone(uint64_t client) {
    const std::scoped_lock lock(lock_);
    for (auto& [number, transaction] : all_) {
        if (transaction.client == client && !transaction.has_ended)
            end(transaction, false);
    }
}

Status Transactions::status(uint64_t control) {
    const std::scoped_lock lock(lock_);
    return status_of(threads_[control].current);
}

bool Transactions::doom(uint64_t control) {
    const std::scoped_lock lock(lock_);
    Transaction* current = threads_[control].current;
    if (status_of(current) == Status::NoTransaction)
        return false;
    current->is_doomed = true;
    return true;
}

void Transactions::let_time_pass(std::chrono::seconds time) {
    const std::scoped_lock lock(lock_);
    skipped_ += time;
}

std::vector<std::string> Transactions::outcomes() {
    const std::scoped_lock lock(lock_);
    return outcomes_;
}

} // namespace zepd
