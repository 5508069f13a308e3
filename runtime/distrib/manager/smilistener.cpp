#include "distrib/manager/smilistener.h"

#include "distrib/manager/smiconnection.h"
#include "distrib/manager/smimanager.h"
#include "host/run/obprocess.h"
#include "os/os_thread.h"

#include <condition_variable>
#include <thread>

constexpr uint32_t SHORTEST_IDLE_WAIT_MS = 10'000;
constexpr uint32_t MOST_LOGINS = 1000;
constexpr uint32_t LOGIN_MS_WHEN_FULL = 2000;
constexpr auto ROOM_PAUSE = std::chrono::milliseconds(10);

// The time from one start of listening to its stop. The driver's thread and the idle thread hold this in
// place of the listener, so nobody has to wait for them, and either may be the one that stops or ends the
// listener.
class SMI_LISTENER::Shift final : public KX_COUNTED<SMI_ICONNECTION_HANDLER> {
public:
    explicit Shift(SMI_LISTENER& owner) : owner_(owner), manager_(owner.manager_) {}

    Counted<SMI_ICONTEXT> holdOwner() override { return owner_.hold().get(); }

    // While the server is full of strangers, the next one waits in the driver.
    bool openConnection(SMI_IDRIVER_CONNECTION& driver) override {
        for (;; std::this_thread::sleep_for(ROOM_PAUSE)) {
            const Counted<SMI_LISTENER> listener = owner_.hold();
            if (!listener || listener->hasRoomForStranger())
                return listener && listener->openConnection(driver, *this);
        }
    }

    bool startIdleThread(uint32_t timeout_ms) {
        return os_thread_start([self = Counted(this), timeout_ms, start = manager_.getTickCount()] {
                   self->watchIdleConnections(timeout_ms, start);
               }) != OS_NO_THREAD;
    }

    void wake() {
        const std::lock_guard guard(lock_);
        changed_.notify_all();
    }

    void end() {
        owner_.cut();
        is_over_ = true;
        wake();
    }

private:
    void watchIdleConnections(uint32_t timeout_ms, uint32_t since) {
        for (uint32_t wait_ms = timeout_ms; sleep(since, std::max(wait_ms, SHORTEST_IDLE_WAIT_MS));) {
            since = manager_.getTickCount();
            if (const Counted<SMI_LISTENER> listener = owner_.hold())
                wait_ms = listener->shutDownIdleConnections(timeout_ms);
        }
    }

    // Goes by the manager's clock, and gives false when the shift is over.
    bool sleep(uint32_t since, uint32_t ms) {
        std::unique_lock guard(lock_);
        while (!is_over_) {
            const uint32_t passed = manager_.getTickCount() - since;
            if (passed >= ms)
                return true;
            changed_.wait_for(guard, std::chrono::milliseconds(ms - passed));
        }
        return false;
    }

    SMI_BACK_POINTER<SMI_LISTENER> owner_;
    SMI_SERVICE_MANAGER& manager_;
    std::atomic<bool> is_over_ = false;
    std::mutex lock_;
    std::condition_variable changed_;
};

SMI_LISTENER::SMI_LISTENER(SMI_SERVICE_MANAGER& manager)
    : SMI_COMMON(u"SMI_LISTENER", texts::journal_listener_error), manager_(manager) {}

// No connection is left by now, since each would hold the listener.
SMI_LISTENER::~SMI_LISTENER() {
    stopListening();
    manager_.removeListener(this);
}

// --- Listening ---------------------------------------------------------------------------------------------

int32_t SMI_LISTENER::startListening(uint32_t idle_timeout_ms) {
    const SMI_ADDRESS address(*this);
    address.journal(*this, texts::journal_start_listening, SMI_BEGUN, 0);
    properties_->printProperties(getJournal());
    const int32_t result = listen(address, idle_timeout_ms);
    address.journal(*this, texts::journal_start_listening, smi_outcome(result), result);
    return result;
}

// The lock keeps the first client, and whoever wants to stop, waiting until all is in place.
int32_t SMI_LISTENER::listen(const SMI_ADDRESS& address, uint32_t idle_timeout_ms) {
    Counted<SMI_IDRIVER_LISTENER> driver;
    if (const int32_t result = manager_.createDriverListener(address.driver, *this, &driver); result < 0)
        return result;

    const std::lock_guard guard(lock_);
    if (driver_)
        return setErrorV(SMI_ALREADY_LISTENING, SMI_ALREADY_LISTENING);
    idle_timeout_ms_ = idle_timeout_ms ? idle_timeout_ms : OS_FOREVER;
    const Counted<Shift> shift = new Shift(*this);
    driver->setConnectionHandler(*shift);
    const int32_t result = idle_timeout_ms && !shift->startIdleThread(idle_timeout_ms)
                               ? setErrorV(KX_OUT_OF_MEMORY)
                               : driver->listen(address.info());
    if (result < 0) {
        shift->end();
        return result;
    }
    driver_ = driver;
    shift_ = shift;
    return KX_OK;
}

int32_t SMI_LISTENER::stopListening() {
    std::unique_lock guard(lock_);
    const Counted<SMI_IDRIVER_LISTENER> driver = std::move(driver_);
    const Counted<Shift> shift = std::move(shift_);
    guard.unlock();
    if (!driver)
        return KX_OK;

    journalCall(texts::journal_stop_listening, SMI_BEGUN, 0);
    error_->clear();
    shift->end();
    const int32_t result = driver->stopListening();
    journalCall(texts::journal_stop_listening, smi_outcome(result), result);
    return result;
}

// --- Connections -------------------------------------------------------------------------------------------

bool SMI_LISTENER::openConnection(SMI_IDRIVER_CONNECTION& driver, const Shift& shift) {
    const Counted<SMI_CONNECTION> connection = manager_.newConnection();
    connection->attachDriverConnection(driver, this);

    std::unique_lock guard(lock_);
    const bool is_listening = shift_.get() == &shift;
    if (is_listening)
        connections_.push_back(connection.get());
    const uint32_t opened = getStatistics().add(SMI_STATISTICS::CONNECTIONS_OPENED, is_listening ? 1 : 0);
    guard.unlock();

    if (!is_listening)
        connection->close();
    const int32_t result = is_listening ? KX_OK : SMI_NOT_LISTENING;
    journalCall(texts::journal_open_connection, connection->getId(), opened, smi_outcome(result), result);
    return is_listening;
}

// All who haven't been let in take memory together, however little each can send. So when there are too many,
// those who have said nothing for a while make room. The refused count until their sessions have gone.
bool SMI_LISTENER::hasRoomForStranger() {
    const uint32_t most = getPositiveProperty(u"Logins").value_or(MOST_LOGINS);
    std::unique_lock guard(lock_);
    if (connections_.size() < most)
        return true;
    guard.unlock();

    std::vector<Counted<SMI_CONNECTION>> strangers = connections();
    std::erase_if(strangers, [](const auto& connection) { return connection->wasAdmitted(); });
    if (strangers.size() < most)
        return true;
    for (const Counted<SMI_CONNECTION>& connection : strangers) {
        if (uint32_t remaining = 0; connection->checkIdle(LOGIN_MS_WHEN_FULL, &remaining))
            connection->breakLink();
    }
    return false;
}

void SMI_LISTENER::removeConnection(SMI_CONNECTION* connection) {
    const std::lock_guard guard(lock_);
    std::erase(connections_, connection);
}

std::vector<Counted<SMI_CONNECTION>> SMI_LISTENER::connections() {
    const std::lock_guard guard(lock_);
    return smi_hold_all(connections_);
}

SMI_CONNECTION_ITER SMI_LISTENER::createConnectionIterator() {
    SMI_CONNECTION_ITER all;
    for (const Counted<SMI_CONNECTION>& connection : connections())
        all.emplace_back(connection.get());
    return all;
}

Counted<SMI_ICONNECTION> SMI_LISTENER::findConnection(uint32_t id) {
    for (const Counted<SMI_CONNECTION>& connection : connections()) {
        if (connection->getId() == id)
            return connection.get();
    }
    return nullptr;
}

void SMI_LISTENER::closeAllConnections() {
    journalCall(texts::journal_close_all_connections, SMI_BEGUN, 0);
    const std::vector<Counted<SMI_CONNECTION>> all = connections();
    for (const Counted<SMI_CONNECTION>& connection : all)
        connection->markLinkDown();
    for (const Counted<SMI_CONNECTION>& connection : all) {
        journalCall(texts::journal_shutting_down, connection->getId());
        connection->shutdownServices(nullptr);
        removeConnection(connection.get());
    }
    journalCall(texts::journal_close_all_connections, smi_outcome(KX_OK), KX_OK);
}

// Gives the time after which the next of the others can have run out.
uint32_t SMI_LISTENER::shutDownIdleConnections(uint32_t timeout_ms) {
    uint32_t next_ms = timeout_ms;
    for (const Counted<SMI_CONNECTION>& connection : connections()) {
        if (uint32_t remaining = 0; connection->checkIdle(timeout_ms, &remaining))
            connection->shutdownServices(nullptr);
        else
            next_ms = std::min(next_ms, remaining);
    }
    return next_ms;
}

void SMI_LISTENER::clockMoved() {
    const std::lock_guard guard(lock_);
    if (shift_)
        shift_->wake();
}

// --- Sessions ----------------------------------------------------------------------------------------------

int32_t SMI_LISTENER::createSession(Counted<OB_LOCAL_SESSION>* session) {
    *session = nullptr;
    Counted<OB_LOCAL_SESSION> made;
    int32_t result = ob_process_mgr().CreateSessionLikeMain(&made, {}, FN_WORKS_FOR::Client);
    if (result >= 0)
        result = made->activate();
    if (result >= 0)
        *session = made;
    else if (made)
        made->close();
    journalCall(texts::journal_create_session, *session ? (*session)->getSessionId() : OB_NO_SESSION,
                smi_outcome(result), result);
    return result;
}
