// The server's own interfaces: sessions, names, the repository, management and the writer of result sets.
#include "appserver/server/server.h"

#include "appserver/stubs/zepmanagement.h"
#include "appserver/stubs/zepsessions.h"
#include "shr/text/shr_text.h"

namespace zepd {

namespace {

// The configuration is UTF-8, and so are the names that are looked for in it.
std::string read_text(ZepCall& call) {
    const auto text = zep_read<ZepString>(call.stream);
    CORBA_raise_system_exception(call.stream->code);
    return shr_to_utf8(text.wide());
}

// The part of a name has a text and a kind, just as a property has a name and a value.
struct MissingName {
    uint32_t why = 0;
    Zephra_Properties rest;

    static auto members(auto& self) { return std::tie(self.why, self.rest); }
};
using NotFound = ZepUserException<"CosNaming::NamingContext::NotFound", MissingName>;

} // namespace

void Server::publish_services() {
    publish("SessionManager", {SessionManager::Manager::repository_id()},
            std::bind_front(&Server::serve_manager, this));
    publish("NameService", {zep_repository_id("CosNaming::NamingContext")},
            std::bind_front(&Server::serve_names, this));
    publish("Zephra/TDS", {TDS::Writer::repository_id()}, std::bind_front(&Server::serve_writer, this));
    publish("TransactionCurrent", {CosTransactions::Current::repository_id()},
            [this](ZepCall& call) { transactions.serve(*this, call); });
}

void Server::serve_manager(ZepCall& call) {
    if (call.operation == "ping")
        return;
    if (call.operation != "createSession")
        throw CORBA_BAD_OPERATION();
    const auto found = configuration.users.find(read_text(call));
    const std::string password = read_text(call);
    if (found == configuration.users.end() ||
        (!redeem_ticket(found->second, password) &&
         hash_password(found->second.salt, password) != found->second.hash))
        throw CORBA_NO_PERMISSION();
    zep_write(call.stream,
              publish(call, {SessionManager::Session::repository_id()},
                      [this, &user = found->second](ZepCall& next) { serve_session(next, user); }));
}

const Component& Server::component_named(const std::string& name) const {
    if (!configuration.components.contains(name))
        throw CORBA_OBJECT_NOT_EXIST();
    return configuration.components.at(name);
}

CORBA_Object Server::create(const ZepCall& call, const std::string& name, const User& user) {
    if (name == "Zephra/Repository")
        return publish(call, {Zephra_Repository::repository_id()},
                       std::bind_front(&Server::serve_repository, this));
    if (name == "Zephra/Management") {
        return publish(call, {Zephra_Management::repository_id()}, [this](ZepCall& next) {
            if (next.operation != "getServerVersion")
                throw CORBA_NO_IMPLEMENT();
            zep_write(next.stream, configuration.version.c_str());
        });
    }
    const Component& component = component_named(name);
    return add(call, {{zep_repository_id(name), component.property("interface")},
                      kinds_.at(component.kind)(*this, component, user),
                      client_behind(call),
                      component.kind == "fault"});
}

void Server::serve_session(ZepCall& call, const User& user) {
    if (call.operation == "create")
        return zep_write(call.stream, create(call, read_text(call), user));
    if (call.operation != "lookup")
        throw CORBA_BAD_OPERATION();
    const Component& component = component_named(read_text(call));
    const auto factory = [this, &component, &user](ZepCall& next) {
        if (next.operation != "create" && !next.operation.starts_with("create__"))
            throw CORBA_BAD_OPERATION();
        zep_write(next.stream, create(next, component.name, user));
    };
    zep_write(call.stream,
              publish(call, {SessionManager::Factory::repository_id(), component.property("home")}, factory));
}

void Server::serve_names(ZepCall& call) {
    if (call.operation != "resolve")
        throw CORBA_NO_IMPLEMENT();
    const auto parts = zep_read<Zephra_Properties>(call.stream);
    std::string key;
    for (const Zephra_Property& part : parts)
        key += (key.empty() ? "" : "/") + std::string(part.name.view());
    const std::shared_ptr<Object> object = find(key);
    if (!object || object->client)
        return zep_write_exception(call.stream, NotFound({0, parts}));
    zep_write(call.stream, reference_to(call.location, key, object->type_ids.front()));
}

void Server::serve_repository(ZepCall& call) {
    if (call.operation != "lookup" && call.operation != "exists")
        throw CORBA_NO_IMPLEMENT();
    const std::string type = read_text(call), name = read_text(call);
    const bool exists = type == "component" && configuration.components.contains(name);
    if (call.operation == "exists")
        return zep_write(call.stream, exists);
    if (!exists)
        return zep_write_exception(call.stream, Zephra_LookupError({("There is no " + name).c_str()}));
    const auto& properties = component_named(name).properties;
    zep_write(call.stream, static_cast<uint32_t>(properties.size()));
    for (const auto& [key, value] : properties)
        zep_write(call.stream, Zephra_Property{key.c_str(), value.c_str()});
}

void Server::serve_writer(ZepCall& call) {
    TabularResults::ResultSets given;
    if (call.operation == "write__ResultSet") {
        given.set_length(1);
        zep_read(call.stream, given[0]);
    } else if (call.operation == "write__ResultSets") {
        zep_read(call.stream, given);
    } else {
        throw CORBA_BAD_OPERATION();
    }
    CORBA_raise_system_exception(call.stream->code);
    const std::scoped_lock lock(lock_);
    TabularResults::ResultSets& kept = result_sets_[call.control];
    kept.set_length(kept.length() + given.length());
    std::ranges::move(given, kept.end() - given.length());
}

} // namespace zepd
