// The test server, which stands in for the application server. It serves on threads of its own from its
// construction to its end, at free ports of the loopback address.
//
// Whatever a client has made lives until it is sent "remove", or until that client's last connection closes.
// What a component makes while it serves a client counts as that client's, who may get it. The name service
// knows "TransactionCurrent" and "Zephra/TDS". A session creates "Zephra/Repository", "Zephra/Management" and
// the components of the configuration, and looks their factories up.
#pragma once

#include "appserver/server/configuration.h"
#include "appserver/server/faults.h"
#include "appserver/server/transactions.h"
#include "appserver/stubs/zeptables.h"
#include "os/os_module.h"

#include <deque>

#define ZEP_SERVER_ENTRY(name)                                                                               \
    reinterpret_cast<decltype(&name)>(os_module_symbol(zep_library().module, #name))

namespace zepd {

// It may be called on several threads at once. A system exception that it throws is the call's outcome.
using Servant = std::function<void(ZepCall&)>;

// A kind makes an instance of a component for a user. The kinds "witness", "fault", "script" and "journal"
// are always there.
using Kind = std::function<Servant(Server&, const Component&, const User&)>;
Servant new_witness(Server& server, const Component& component, const User& user);

class Server : ZepService {
public:
    explicit Server(const std::string& configuration_text, std::map<std::string, Kind> kinds = {});
    ~Server();

    std::string location() const;
    std::string secure_location() const;

    // The object gets a key that can't be guessed. The first of its repository ids stands in its reference.
    CORBA_Object publish(const ZepCall& for_caller, std::vector<std::string> type_ids, Servant servant);
    // This one belongs to no client.
    void publish(const std::string& key, std::vector<std::string> type_ids, Servant servant);
    size_t client_objects();

    std::string issue_ticket(const User& user); // It is good for one login, in place of his password.

    // A test can see what has happened: each call is noted by its operation, and the witness notes its text.
    void note(std::string line);
    std::vector<std::string> take_notes();
    TabularResults::ResultSets take_result_sets(uint64_t control); // "Zephra/TDS" was given these.

    const Configuration configuration;
    Faults faults;
    Transactions transactions;

private:
    struct Object {
        std::vector<std::string> type_ids;
        Servant servant;
        std::optional<uint64_t> client;
        bool is_spared = false; // No fault hits its calls.
    };

    bool has_object(const std::string& key) override { return find(key) != nullptr; }
    void serve(ZepCall& call) override;
    void client_gone(uint64_t client) override;

    // The calls that are being served, and those from which they come, form chains with one control id each.
    struct Chain {
        uint64_t client; // who began it
        int calls = 0;
    };
    class ChainLink;

    std::shared_ptr<Object> find(const std::string& key);
    CORBA_Object add(const ZepCall& call, Object object);
    uint64_t client_behind(const ZepCall& call);
    void withdraw(const std::string& key);
    bool redeem_ticket(const User& user, const std::string& ticket);

    // These are the server's own interfaces, in services.cpp.
    void publish_services();
    void serve_manager(ZepCall& call);
    void serve_session(ZepCall& call, const User& user);
    void serve_names(ZepCall& call);
    void serve_repository(ZepCall& call);
    void serve_writer(ZepCall& call);
    CORBA_Object create(const ZepCall& call, const std::string& name, const User& user);
    const Component& component_named(const std::string& name) const;

    std::map<std::string, Kind> kinds_;
    std::mutex lock_;
    std::map<std::string, std::shared_ptr<Object>> objects_;
    std::map<std::string, std::string> tickets_; // Each has its user's name.
    std::map<uint64_t, Chain> chains_;
    std::deque<std::string> notes_;
    std::map<uint64_t, TabularResults::ResultSets> result_sets_;
    std::unique_ptr<ZepServer> broker_;
};

CORBA_Object reference_to(const std::string& location, const std::string& key, const std::string& type_id,
                          CORBA_ORB orb = CORBA_ORB_init());

} // namespace zepd
