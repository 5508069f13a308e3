#include "distrib/manager/smimanager.h"

#include "distrib/drivers/smidrivers.h"
#include "distrib/manager/smiconnection.h"
#include "distrib/manager/smilistener.h"
#include "os/os_assert.h"
#include "os/os_module.h"
#include "os/os_thread.h"
#include "shr/text/shr_text.h"

namespace {

// The numbers with which the texts of the errors end.
constexpr int32_t UNKNOWN_CONNECTION_DRIVER = 2217;
constexpr int32_t UNNAMED_CONNECTION_DRIVER = 2223;
constexpr int32_t UNKNOWN_LISTENER_DRIVER = 2256;
constexpr int32_t UNNAMED_LISTENER_DRIVER = 2262;

constexpr auto SEND_OFF_TIME = std::chrono::seconds(1); // for all clients, when the run ends

std::atomic<bool> is_manager_made = false;

template <class Entry>
Entry exported(OsModule* module, const std::u16string& name) {
    return reinterpret_cast<Entry>(os_module_symbol(module, shr_to_utf8(name).c_str()));
}

// An entry that gives nothing may have reported why.
template <class Object>
int32_t call_entry(Object* (*entry)(SMI_ICONTEXT*), SMI_ICOMMON& owner, Counted<Object>* out) {
    owner.getError().clear();
    *out = Counted<Object>::adopt(entry(&owner));
    if (*out)
        return KX_OK;
    const int32_t reported = owner.getErrorCode();
    return reported < 0 ? reported : owner.setError(KX_FAIL);
}

} // namespace

SMI_SERVICE_MANAGER::SMI_SERVICE_MANAGER()
    : drivers_{{u"Local", smi_local_get_connection, nullptr},
               {u"Winsock", shr_socket_get_connection, shr_socket_get_listener},
               {u"NamedPipes", GetConnection_NPdriv, smi_pipe_get_listener},
               {u"Loopback", smi_inproc_get_connection, smi_inproc_get_listener},
               {u"Inproc", smi_inproc_get_connection, smi_inproc_get_listener}} {
    AddRef(); // never released, since threads may outlive the process's statics
    is_manager_made = true;
}

SMI_SERVICE_MANAGER::~SMI_SERVICE_MANAGER() = default;

SMI_SERVICE_MANAGER& SMI_SERVICE_MANAGER::instance() {
    static SMI_SERVICE_MANAGER& manager = *new SMI_SERVICE_MANAGER;
    return manager;
}

SMI_ISERVICE_MANAGER& smi_service_manager() {
    return SMI_SERVICE_MANAGER::instance();
}

// --- Drivers -----------------------------------------------------------------------------------------------

int32_t SMI_SERVICE_MANAGER::registerDriver(const char16_t* name, SMI_CONNECTION_ENTRY connection,
                                            SMI_LISTENER_ENTRY listener) {
    return add({name, connection, listener});
}

int32_t SMI_SERVICE_MANAGER::registerDriverModule(const char16_t* name, const char16_t* module) {
    return add({.name = name, .module_name = module ? module : u""});
}

int32_t SMI_SERVICE_MANAGER::add(Driver driver) {
    const std::lock_guard guard(lock_);
    if (Driver* known = find(driver.name)) {
        *known = std::move(driver);
        return SMI_DRIVER_REPLACED;
    }
    drivers_.push_back(std::move(driver));
    return KX_OK;
}

SMI_SERVICE_MANAGER::Driver* SMI_SERVICE_MANAGER::find(const std::u16string& name) {
    for (Driver& driver : drivers_) {
        if (shr_compare_lowered(driver.name.c_str(), name.c_str()) == 0)
            return &driver;
    }
    return nullptr;
}

// The entries that can't be had are null. A module is never unloaded, since its links may still be open.
SMI_SERVICE_MANAGER::Driver SMI_SERVICE_MANAGER::resolve(std::u16string name) {
    const std::lock_guard guard(lock_);
    if (const size_t at = name.find(u'@'); at != name.npos && !find(name)) {
        add({.name = name.substr(0, at), .module_name = name.substr(at + 1)});
        name.resize(at);
    }
    const Driver* known = find(name);
    if (!known)
        return {};

    Driver driver = *known;
    if (OsModule* module = os_module_load_placed(driver.module_name.c_str())) {
        driver = {driver.name, exported<SMI_CONNECTION_ENTRY>(module, u"GetConnection_" + driver.name),
                  exported<SMI_LISTENER_ENTRY>(module, u"GetListener_" + driver.name)};
        add(driver);
    }
    return driver;
}

int32_t SMI_SERVICE_MANAGER::createDriverConnection(const std::optional<std::u16string>& name,
                                                    SMI_ICOMMON& owner,
                                                    Counted<SMI_IDRIVER_CONNECTION>* out) {
    if (!name)
        return owner.setErrorV(SMI_NO_CONNECTION_DRIVER, u"", UNNAMED_CONNECTION_DRIVER);
    if (const SMI_CONNECTION_ENTRY entry = resolve(*name).connection)
        return call_entry(entry, owner, out);
    return owner.setErrorV(SMI_NO_CONNECTION_DRIVER, name->c_str(), UNKNOWN_CONNECTION_DRIVER);
}

int32_t SMI_SERVICE_MANAGER::createDriverListener(const std::optional<std::u16string>& name,
                                                  SMI_ICOMMON& owner, Counted<SMI_IDRIVER_LISTENER>* out) {
    if (!name)
        return owner.setErrorV(SMI_NO_LISTENER_DRIVER, u"", UNNAMED_LISTENER_DRIVER);
    if (const SMI_LISTENER_ENTRY entry = resolve(*name).listener)
        return call_entry(entry, owner, out);
    return owner.setErrorV(SMI_NO_LISTENER_DRIVER, name->c_str(), UNKNOWN_LISTENER_DRIVER);
}

// --- Services and connections ------------------------------------------------------------------------------

void SMI_SERVICE_MANAGER::registerServiceFactory(uint8_t id, SMI_ISERVICE_FACTORY* factory) {
    KX_ASSERT(id != SMI_ERROR_SERVICE);
    const std::lock_guard guard(lock_);
    if (factory)
        factories_[id] = factory;
    else
        factories_.erase(id);
}

Counted<SMI_ISERVICE_FACTORY> SMI_SERVICE_MANAGER::getServiceFactory(uint8_t id) {
    const std::lock_guard guard(lock_);
    const auto found = factories_.find(id);
    return found == factories_.end() ? nullptr : found->second;
}

Counted<SMI_ICONNECTION> SMI_SERVICE_MANAGER::createConnection() {
    return newConnection().get();
}

Counted<SMI_CONNECTION> SMI_SERVICE_MANAGER::newConnection() {
    const Counted<SMI_CONNECTION> connection = new SMI_CONNECTION(*this);
    std::unique_lock guard(lock_);
    connections_.push_back(connection.get());
    const auto factories = factories_;
    guard.unlock();

    for (const auto& [id, factory] : factories)
        connection->setService(id, factory->createService(*connection).get());
    return connection;
}

void SMI_SERVICE_MANAGER::removeConnection(SMI_CONNECTION* connection) {
    const std::lock_guard guard(lock_);
    std::erase(connections_, connection);
}

// --- Listeners ---------------------------------------------------------------------------------------------

SMI_ILISTENER* SMI_SERVICE_MANAGER::createListener() {
    const std::lock_guard guard(lock_);
    return listeners_.emplace_back(lent_listeners_.emplace_back(new SMI_LISTENER(*this)).get());
}

void SMI_SERVICE_MANAGER::releaseListener(SMI_ILISTENER* listener) {
    const auto held = listeners(); // so that it doesn't end under the lock
    const std::lock_guard guard(lock_);
    std::erase_if(lent_listeners_,
                  [&](const Counted<SMI_LISTENER>& known) { return known.get() == listener; });
}

void SMI_SERVICE_MANAGER::removeListener(SMI_LISTENER* listener) {
    const std::lock_guard guard(lock_);
    std::erase(listeners_, listener);
}

std::vector<Counted<SMI_LISTENER>> SMI_SERVICE_MANAGER::listeners() {
    const std::lock_guard guard(lock_);
    return smi_hold_all(listeners_);
}

// --- The clock ---------------------------------------------------------------------------------------------

uint32_t SMI_SERVICE_MANAGER::getTickCount() {
    return os_tick_ms() + clock_offset_;
}

void SMI_SERVICE_MANAGER::advanceClock(uint32_t ms) {
    clock_offset_ += ms;
    for (const Counted<SMI_LISTENER>& listener : listeners())
        listener->clockMoved();
}

// --- The end of a run --------------------------------------------------------------------------------------

// The clients are sent away in order, so that they don't take the server for dead. Those whose services don't
// find the time for it are cut off.
void SMI_SERVICE_MANAGER::sendClientsAway() {
    for (const Counted<SMI_LISTENER>& listener : listeners()) {
        listener->stopListening();
        listener->closeAllConnections();
    }
    const std::vector<Counted<SMI_CONNECTION>> connections = this->connections();
    const auto limit = std::chrono::steady_clock::now() + SEND_OFF_TIME;
    for (const Counted<SMI_CONNECTION>& connection : connections)
        connection->awaitSendOff(limit);
    for (const Counted<SMI_CONNECTION>& connection : connections) {
        if (connection->getListener())
            connection->breakLink();
    }
}

void SMI_SERVICE_MANAGER::endAllLinks() {
    sendClientsAway();
    for (const Counted<SMI_CONNECTION>& connection : connections())
        connection->breakLink();
}

std::vector<Counted<SMI_CONNECTION>> SMI_SERVICE_MANAGER::connections() {
    const std::lock_guard guard(lock_);
    return smi_hold_all(connections_);
}

void smi_send_clients_away() {
    if (is_manager_made)
        SMI_SERVICE_MANAGER::instance().sendClientsAway();
}

void smi_end_all_links() {
    if (is_manager_made)
        SMI_SERVICE_MANAGER::instance().endAllLinks();
}
