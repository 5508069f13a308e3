// The table of objects, and the way of a call to one of them.
#include "appserver/server/server.h"

#include "appserver/server/components.h"
#include "shr/text/shr_text.h"

#include <random>

namespace zepd {

namespace {

constexpr size_t MOST_NOTES = 100; // Older ones are dropped, so that a long test doesn't seem to leak.

// It holds 128 random bits.
std::string new_key() {
    std::random_device source;
    char key[33];
    std::snprintf(key, sizeof key, "%08x%08x%08x%08x", source(), source(), source(), source());
    return key;
}

} // namespace

CORBA_Object reference_to(const std::string& location, const std::string& key, const std::string& type_id,
                          CORBA_ORB orb) {
    int32_t code;
    CORBA_Object object(
        zep_library().new_ZepObjectRef(&code, orb.handle, type_id.c_str(), location.c_str(), key.c_str()));
    CORBA_raise_system_exception(code);
    return object;
}

Server::Server(const std::string& configuration_text, std::map<std::string, Kind> kinds)
    : configuration(configuration_text), kinds_(std::move(kinds)) {
    kinds_["witness"] = new_witness;
    kinds_["script"] = new_script_kind();
    kinds_["journal"] = new_journal;
    kinds_["fault"] = [this](auto&&...) {
        return std::bind_front(&Faults::serve, &faults);
    };
    for (const auto& [name, component] : configuration.components) {
        if (!kinds_.contains(component.kind))
            throw std::runtime_error("there is no kind " + component.kind);
    }
    if (const char* options[] = {"-ORBLogFile", configuration.log_file.c_str()}; *options[1])
        CORBA_ORB_init(options);
    publish_services();
    int32_t code;
    broker_.reset(ZEP_SERVER_ENTRY(new_ZepServer)(&code, this, &configuration.security));
    CORBA_raise_system_exception(code);
}

Server::~Server() {
    faults.release();
    broker_.reset();
    objects_.clear(); // What clients have left goes back to the pools of its kind.
    kinds_.clear();   // The instances in those end while the server can still hear of it.
}

std::string Server::location() const {
    return "iiop://127.0.0.1:" + std::to_string(broker_->port());
}

std::string Server::secure_location() const {
    return "iiops://127.0.0.1:" + std::to_string(broker_->secure_port());
}

// --- Objects -----------------------------------------------------------------------------------------------

CORBA_Object Server::add(const ZepCall& call, Object object) {
    const std::string key = new_key();
    CORBA_Object reference = reference_to(call.location, key, object.type_ids.front());
    const std::scoped_lock lock(lock_);
    objects_[key] = std::make_shared<Object>(std::move(object));
    return reference;
}

CORBA_Object Server::publish(const ZepCall& for_caller, std::vector<std::string> type_ids, Servant servant) {
    return add(for_caller, {std::move(type_ids), std::move(servant), for_caller.client});
}

void Server::publish(const std::string& key, std::vector<std::string> type_ids, Servant servant) {
    const std::scoped_lock lock(lock_);
    objects_[key] = std::make_shared<Object>(Object{std::move(type_ids), std::move(servant), std::nullopt});
}

std::shared_ptr<Server::Object> Server::find(const std::string& key) {
    const std::scoped_lock lock(lock_);
    const auto found = objects_.find(key);
    return found == objects_.end() ? nullptr : found->second;
}

uint64_t Server::client_behind(const ZepCall& call) {
    const std::scoped_lock lock(lock_);
    return chains_.at(call.control).client;
}

// The caller holds the object, which so doesn't end under the lock.
void Server::withdraw(const std::string& key) {
    const std::scoped_lock lock(lock_);
    objects_.erase(key);
}

size_t Server::client_objects() {
    const std::scoped_lock lock(lock_);
    return std::ranges::count_if(objects_,
                                 [](const auto& entry) { return entry.second->client.has_value(); });
}

std::string Server::issue_ticket(const User& user) {
    const std::scoped_lock lock(lock_);
    return tickets_.emplace(new_key(), user.name).first->first;
}

bool Server::redeem_ticket(const User& user, const std::string& ticket) {
    const std::scoped_lock lock(lock_);
    const auto entry = tickets_.extract(ticket);
    return entry && entry.mapped() == user.name;
}

void Server::client_gone(uint64_t client) {
    transactions.client_gone(client);
    std::vector<std::shared_ptr<Object>> ending; // The end of a servant may call the server.
    const std::scoped_lock lock(lock_);
    std::erase_if(objects_, [&](const auto& entry) {
        if (entry.second->client == client)
            ending.push_back(entry.second);
        return entry.second->client == client;
    });
}

// --- Calls -------------------------------------------------------------------------------------------------

class Server::ChainLink {
public:
    ChainLink(Server& server, const ZepCall& call) : server_(server), control_(call.control) {
        const std::scoped_lock lock(server_.lock_);
        ++server_.chains_.try_emplace(control_, Chain{call.client}).first->second.calls;
    }
    ~ChainLink() {
        const std::scoped_lock lock(server_.lock_);
        if (--server_.chains_.at(control_).calls == 0)
            server_.chains_.erase(control_);
    }

private:
    Server& server_;
    const uint64_t control_;
};

void Server::serve(ZepCall& call) try {
    const ChainLink link(*this, call);
    note(call.operation);
    const std::shared_ptr<Object> object = find(call.key);
    if (!object)
        throw CORBA_OBJECT_NOT_EXIST();
    if (!object->is_spared && !faults.strike(call))
        return;
    if (call.operation == "_is_a")
        zep_write(call.stream, std::ranges::count(object->type_ids,
                                                  shr_to_utf8(zep_read<ZepString>(call.stream).wide())) > 0);
    else if (call.operation == "remove" && object->client)
        withdraw(call.key);
    else
        object->servant(call);
} catch (const CORBA_SystemException& exception) {
    call.stream->code = exception.completion_code();
} catch (...) {
    call.stream->code = ZEP_UNKNOWN;
}

void Server::note(std::string line) {
    const std::scoped_lock lock(lock_);
    if (notes_.size() == MOST_NOTES)
        notes_.pop_front();
    notes_.push_back(std::move(line));
}

std::vector<std::string> Server::take_notes() {
    const std::scoped_lock lock(lock_);
    const std::deque<std::string> notes = std::exchange(notes_, {});
    return {notes.begin(), notes.end()};
}

TabularResults::ResultSets Server::take_result_sets(uint64_t control) {
    const std::scoped_lock lock(lock_);
    const auto entry = result_sets_.extract(control);
    return entry ? std::move(entry.mapped()) : TabularResults::ResultSets();
}

} // namespace zepd
