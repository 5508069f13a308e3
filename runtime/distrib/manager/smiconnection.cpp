/*
 * Carries messages between a transport driver and the services registered by id. Sends go from
 * sendMessage through transmit to the driver. What arrives comes through the link's MessageHandler
 * to processMessage, which gives replies to the reply handler and requests to a service, and
 * answers a failed request with an error. A link is ended by whichever thread takes it first,
 * through endLink or connectionLost. Drivers, services and reply handlers are called on counted
 * copies without lock_ being taken here, since they may call back. waitReply belongs after a
 * synchronous send, which has begun the wait.
 */
#include "distrib/manager/smiconnection.h"

#include "distrib/manager/smilistener.h"
#include "distrib/manager/smimanager.h"
#include "distrib/manager/smireplies.h"
#include "engine/errors/rterror.h"
#include "os/os_thread.h"

constexpr int32_t UNREADABLE_HEADER = 525; // the number with which the text of that error ends
// Stands in the journal line of a message whose header couldn't be read, in place of its number.
constexpr uint32_t NO_SEQUENCE_NUMBER = 0xFFFFFFFF;

// The connection is held for the time of each call, so its destructor may run on the driver's thread.
class SMI_CONNECTION::MessageHandler final : public KX_COUNTED<SMI_IMESSAGE_HANDLER> {
public:
    // Without a listener the peer counts as admitted and nothing is limited. With one he starts as
    // a stranger under the login limits: by default 64 * 1024 = 65536 bytes and 10 seconds, where
    // LoginTime sets both login_ms and taking_ms. The properties are read here only, so a later
    // change affects the next link, not this one.
    MessageHandler(SMI_CONNECTION& owner, SMI_LISTENER* listener) : owner(owner) {
        if (!listener)
            return;
        constexpr uint32_t LOGIN_MS = 10'000;
        constexpr uint32_t LOGIN_SIZE = 64 * 1024;
        constexpr uint32_t MESSAGE_SIZE = 256 * 1024 * 1024;
        peer = SMI_PEER::Stranger;
        before_admission_.message_size = listener->getPositiveProperty(u"LoginSize").value_or(LOGIN_SIZE);
        before_admission_.login_ms = before_admission_.taking_ms =
            listener->getPositiveProperty(u"LoginTime").value_or(LOGIN_MS);
        admitted_.message_size = listener->getPositiveProperty(u"MessageSize").value_or(MESSAGE_SIZE);
        admitted_.pause_ms = listener->getIdleTimeout();
    }

    SMI_PEER_LIMITS limits() override {
        // Read once, so that the limits and the peer given with them belong together even if
        // setPeer() comes in between.
        const SMI_PEER now = peer;
        SMI_PEER_LIMITS limits = now == SMI_PEER::Admitted ? admitted_ : before_admission_;
        limits.peer = now;
        return limits;
    }

    // The temporary from hold() keeps the connection alive until the result has its own reference.
    Counted<SMI_ICONTEXT> holdOwner() override { return owner.hold().get(); }

    Counted<SMI_MESSAGE> createMessage(size_t initial_size) override {
        const Counted<SMI_CONNECTION> connection = owner.hold();
        // A driver that is still reading when the owner has gone gets a plain message to read
        // into; processMessage() then drops it.
        return connection ? connection->createMessage(initial_size) : new SMI_MESSAGE;
    }

    int32_t processMessage(SMI_MESSAGE& message) override {
        const Counted<SMI_CONNECTION> connection = owner.hold();
        return connection ? connection->processMessage(message) : KX_OK;
    }

    void connectionLost(SMI_LINK_END how) override {
        const Counted<SMI_CONNECTION> connection = owner.hold();
        // waitForDisconnect() ends the link itself, so a loss during its wait is expected and
        // isn't told to the services.
        if (!connection || is_end_awaited)
            return;
        // News from a link that has already been replaced or taken stops here.
        if (const Link link = connection->currentLink(); link.handler.get() == this)
            connection->connectionLost(link, how);
    }

    SMI_BACK_POINTER<SMI_CONNECTION> owner;
    std::atomic<bool> is_end_awaited = false;
    std::atomic<bool> has_refused = false; // to send, since the link is lost
    std::atomic<SMI_PEER> peer = SMI_PEER::Admitted;

private:
    // Both sets are written only in the constructor, so the driver's threads can read them without
    // a lock.
    SMI_PEER_LIMITS before_admission_;
    SMI_PEER_LIMITS admitted_;
};

SMI_CONNECTION::SMI_CONNECTION(SMI_SERVICE_MANAGER& manager)
    : SMI_COMMON(u"SMI_CONNECTION", texts::journal_connection_error), manager_(manager),
      last_activity_(manager.getTickCount()), reply_handler_(new SMI_DEFAULT_REPLY_HANDLER) {}

SMI_CONNECTION::~SMI_CONNECTION() {
    // Must come first: it ends the link and so cuts the handler's back pointer while the members
    // are still whole.
    close();
    if (listener_)
        listener_->removeConnection(this);
    manager_.removeConnection(this);
}

int32_t SMI_CONNECTION::QueryInterface(const KX_GUID& interface, void** out) {
    if (interface != IID_SMI_ICONNECTION)
        return SMI_COMMON::QueryInterface(interface, out);
    *out = Counted<SMI_ICONNECTION>(this).detach();
    return KX_OK;
}

// --- The link ----------------------------------------------------------------------------------------------

// The news of an old link's loss must not reach the waits and services of the new one.
int32_t SMI_CONNECTION::connect() {
    std::unique_lock guard(lock_);
    // With no loss being told, value_or gives this thread's own id and the wait is over at once.
    // The telling thread passes too, so a service can connect anew from its connectionLost();
    // otherwise it would wait for itself forever.
    changed_.wait(guard, [&] { return telling_loss_.value_or(os_thread_id()) == os_thread_id(); });
    guard.unlock();

    const SMI_ADDRESS address(*this);
    address.journal(*this, texts::journal_connect, SMI_BEGUN, 0);
    properties_->printProperties(getJournal());

    Counted<SMI_IDRIVER_CONNECTION> driver;
    int32_t result = manager_.createDriverConnection(address.driver, *this, &driver);
    if (result >= 0) {
        // The handler is in place before the driver connects, so nothing that arrives early is
        // missed and another thread can already end the link. An older link is ended here; if no
        // driver could be created, it stays.
        const Link link = beginLink(*driver);
        result = driver->connect(address.info());
        // The result of endLink is dropped, so that the caller gets the reason why connecting
        // failed.
        if (result < 0)
            endLink(link);
    }
    address.journal(*this, texts::journal_connect, smi_outcome(result), result);
    return result;
}

void SMI_CONNECTION::attachDriverConnection(SMI_IDRIVER_CONNECTION& driver, SMI_LISTENER* listener) {
    if (listener) {
        // Comes before the link, so that the link's own lines go to the listener's journal.
        // listener_ too is set first, because connectionLost() tells by it which end this is.
        setJournal(listener->getJournal());
        const std::lock_guard guard(lock_);
        listener_ = listener;
    }
    driver.setOwner(*this);
    beginLink(driver, listener);
}

// The copy counts both parts, so a driver can be called without the lock and lives through the
// call even if another thread takes the link meanwhile.
SMI_CONNECTION::Link SMI_CONNECTION::currentLink() {
    const std::lock_guard guard(lock_);
    return link_;
}

SMI_CONNECTION::Link SMI_CONNECTION::beginLink(SMI_IDRIVER_CONNECTION& driver, SMI_LISTENER* listener) {
    endLink(currentLink());
    const Link link = {&driver, new MessageHandler(*this, listener)};
    driver.setMessageHandler(*link.handler);
    const std::lock_guard guard(lock_);
    link_ = link;
    // Undoes an earlier markLinkDown(), after which serve() had refused all requests.
    is_link_up_ = true;
    last_activity_ = manager_.getTickCount();
    return link;
}

// A sender can learn of the loss before the driver's thread has told it, and may want to connect anew then.
bool SMI_CONNECTION::isLinkUp() {
    // is_link_up_ isn't asked, since it only says whether requests are served.
    const Link link = currentLink();
    return link.driver && !link.handler->has_refused;
}

// Of all who want to end a link, one gets it. No send finds it afterwards.
bool SMI_CONNECTION::takeLink(const Link& link) {
    const std::lock_guard guard(lock_);
    // Handlers are compared because each link has a new one, so a stale copy can't take its
    // successor. If two threads hold copies of the same link, the second finds link_ empty and
    // gets false.
    if (!link.driver || link.handler != link_.handler)
        return false;
    // The caller's copy still holds the driver and the handler, so neither is destroyed under the
    // lock.
    link_ = {};
    changed_.notify_all();
    return true;
}

// Replies may still arrive while the driver closes, so the waits are cancelled after that.
int32_t SMI_CONNECTION::endLink(const Link& link) {
    // Another thread has the link and does the rest, or there was none. Neither is a failure.
    if (!takeLink(link))
        return KX_OK;
    const int32_t result = link.driver->disconnect();
    // Cut only after the driver has closed, so that replies arriving until then still find their
    // way to the waits.
    link.handler->owner.cut();
    getReplyHandler()->cancelAll();
    return result;
}

void SMI_CONNECTION::connectionLost(const Link& link, SMI_LINK_END how) {
    std::unique_lock guard(lock_);
    if (!takeLink(link))
        return;
    markLinkDown();
    const bool is_client = !listener_;
    // Set under the same lock as the taking of the link, so that no connect() can slip in between
    // and have its new services and waits hit by the old loss.
    telling_loss_ = os_thread_id();
    guard.unlock();

    // Unlike in endLink(), the owner is cut off before the driver closes: nothing more is wanted
    // from a lost link.
    link.handler->owner.cut();
    journalCall(texts::journal_disconnect, SMI_BEGUN, 0);
    const int32_t result = link.driver->disconnect();
    journalCall(texts::journal_disconnect, smi_outcome(result), result);
    getReplyHandler()->cancelAll();
    // Goes through a copy, so a service may change the registrations or connect during its call.
    for (const auto& [id, service] : services())
        service->connectionLost(is_client, how);

    guard.lock();
    // Lets those go on who wait in connect().
    telling_loss_.reset();
    changed_.notify_all();
}

void SMI_CONNECTION::breakLink() {
    if (getListener()) // The client has been sent away already.
        setPeer(SMI_PEER::Stranger);
    connectionLost(currentLink(), SMI_LINK_END::Broken);
}

void SMI_CONNECTION::awaitSendOff(std::chrono::steady_clock::time_point limit) {
    std::unique_lock guard(lock_);
    // Wakes when takeLink() has emptied link_, which is before the driver has finished closing.
    // Without a listener it returns at once.
    changed_.wait_until(guard, limit, [&] { return !listener_ || !link_.driver; });
}

int32_t SMI_CONNECTION::disconnect() {
    journalCall(texts::journal_disconnect, SMI_BEGUN, 0);
    const Link link = currentLink();
    // Without a link the last error is kept, so a caller can still read why the link was lost
    // after a needless disconnect().
    if (link.driver)
        error_->clear();
    const int32_t result = endLink(link);
    journalCall(texts::journal_disconnect, smi_outcome(result), result);
    return result;
}

// The link stays in place during the wait, so that another thread can still end it.
int32_t SMI_CONNECTION::waitForDisconnect() {
    journalCall(texts::journal_wait_for_disconnect, SMI_BEGUN, 0);
    const Link link = currentLink();
    if (link.driver) {
        error_->clear();
        // Set before the wait, or the driver's news of the peer's closing would run
        // connectionLost() and the services would hear of a loss. It belongs to the handler, so
        // the next link starts without it.
        link.handler->is_end_awaited = true;
        if (is_link_up_)
            link.driver->waitForDisconnect();
    }
    const int32_t result = endLink(link);
    journalCall(texts::journal_wait_for_disconnect, smi_outcome(result), result);
    return result;
}

// The services may hold the last references to the connection, so nothing of it is touched after they go.
void SMI_CONNECTION::close() {
    removeAllObjects();
    if (currentLink().driver)
        disconnect();
    // Declared before the guard and so destroyed after it: the lock is free again when the
    // services go.
    Services released;
    const std::lock_guard guard(lock_);
    released.swap(services_);
}

bool SMI_CONNECTION::checkIdle(uint32_t timeout_ms, uint32_t* remaining) {
    const uint32_t last_activity = last_activity_; // read before the clock, so that it never lies ahead
    // Unsigned subtraction survives a wrap of the counter: from 0xFFFFFFF0 to 0x10 gives 0x20,
    // which is 32.
    const uint32_t idle = manager_.getTickCount() - last_activity;
    *remaining = timeout_ms - std::min(idle, timeout_ms);
    // With a time-out of 1000, an idle time of 400 leaves 600. At exactly 1000 nothing is left,
    // but the connection isn't idle yet. is_serving_ covers a request that runs longer than the
    // time-out.
    return idle > timeout_ms && !is_serving_ && std::ranges::all_of(services(), [&](const auto& entry) {
               return entry.second->canCloseIdle(timeout_ms);
           });
}

// --- Sending -----------------------------------------------------------------------------------------------

Counted<SMI_MESSAGE> SMI_CONNECTION::createMessage(size_t initial_size) {
    const Counted<SMI_MESSAGE> message = new SMI_MESSAGE;
    message->prepare(initial_size);
    journalCall(texts::journal_create_message, message->id, initial_size);
    return message;
}

int32_t SMI_CONNECTION::sendMessage(SMI_MESSAGE& message, SMI_SEND how) {
    // Cleared here and not in transmit(), so that refuse() can send its answer without wiping out
    // the recorded error.
    error_->clear();
    return transmit(message, how);
}

// The wait begins before the link is looked at: a link that ends later cancels it, and one that has ended
// already fails the send.
int32_t SMI_CONNECTION::transmit(SMI_MESSAGE& message, SMI_SEND how) {
    const uint32_t sequence_number = message.getSequenceNumber();
    const char16_t* kind = message.getFlags().is_reply ? u"Reply " : u"";
    const bool is_synchronous = how == SMI_SEND::Synchronous;
    const auto journal = [&](const char16_t* outcome, int32_t result) {
        journalCall(texts::journal_send_message, kind, message.id, sequence_number,
                    is_synchronous ? u"Synchronous" : u"Asynchronous", outcome, result);
    };
    journal(SMI_BEGUN, 0);

    // Kept for the whole send, so that forgetWait() reaches the handler that began the wait even
    // if setReplyHandler() comes in between. The reply itself may arrive before send() returns.
    const Counted<SMI_IREPLY_HANDLER> replies = is_synchronous ? getReplyHandler() : nullptr;
    if (replies)
        replies->beginWait(sequence_number);
    const Link link = currentLink();
    // A driver's result above KX_OK is brought down to KX_OK; failures pass unchanged.
    const int32_t result =
        link.driver ? std::min(link.driver->send(message), KX_OK) : setErrorV(SMI_NOT_CONNECTED);
    // Makes isLinkUp() false at once, before the driver's thread reports the loss.
    if (link.driver && (result == SMI_NOT_CONNECTED || result == SMI_REQUEST_ABORTED))
        link.handler->has_refused = true;
    if (replies && result < 0)
        replies->forgetWait(sequence_number);

    last_activity_ = manager_.getTickCount();
    journal(smi_outcome(result), result);
    return result;
}

int32_t SMI_CONNECTION::waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) {
    journalCall(texts::journal_waiting_for_reply, sequence_number);
    // The temporary reference keeps the reply handler alive for the whole wait, and no lock is
    // held that would keep the reply from being delivered.
    const int32_t result = getReplyHandler()->waitReply(sequence_number, reply);
    journalCall(texts::journal_received_reply, *reply ? (*reply)->id : 0, sequence_number,
                smi_outcome(result), result);
    return result;
}

void SMI_CONNECTION::awaitReplies(bool are_awaited) {
    if (const Link link = currentLink(); link.driver)
        link.driver->awaitReplies(are_awaited);
}

void SMI_CONNECTION::setReplyHandler(SMI_IREPLY_HANDLER& handler) {
    // Leaves with the old handler after the swap and, being declared before the guard, releases it
    // outside the lock. Waits begun there aren't moved to the new one.
    Counted<SMI_IREPLY_HANDLER> other = &handler;
    const std::lock_guard guard(lock_);
    std::swap(reply_handler_, other);
}

Counted<SMI_IREPLY_HANDLER> SMI_CONNECTION::getReplyHandler() {
    const std::lock_guard guard(lock_);
    return reply_handler_;
}

// --- Receiving ---------------------------------------------------------------------------------------------

// A message without a readable header has no number under which it could be answered.
int32_t SMI_CONNECTION::processMessage(SMI_MESSAGE& message) {
    last_activity_ = manager_.getTickCount();
    if (const int32_t fault = message.parseHeader(); fault < 0) {
        setErrorV(SMI_BAD_HEADER, fault, UNREADABLE_HEADER);
        journalCall(texts::journal_process_message, u"request", message.id, SMI_ERROR_SERVICE,
                    NO_SEQUENCE_NUMBER, smi_outcome(SMI_BAD_HEADER), SMI_BAD_HEADER);
        return KX_OK;
    }

    // Another thread may have the message once it has been handed on.
    const SMI_MESSAGE_FLAGS flags = message.getFlags();
    const uint8_t service = message.getServiceId();
    const uint32_t sequence_number = message.getSequenceNumber();
    const auto journal = [&](const char16_t* kind, int32_t result) {
        journalCall(texts::journal_process_message, kind, message.id, service, sequence_number,
                    smi_outcome(result), result);
    };
    if (flags.is_reply) {
        // Replies go only to the waits and never to a service.
        journal(u"reply", getReplyHandler()->deliverReply(sequence_number, flags.more_replies, message));
        return KX_OK;
    }

    SMI_ERROR refusal;
    const int32_t served = serve(message, &refusal);
    const int32_t failure = refusal.getErrorCode();
    // A request refused before any service ran has KX_OK in `served`, so the journal shows the
    // reason from `refusal` instead.
    journal(u"request", served ? served : failure);
    if (failure < 0)
        refuse(sequence_number, refusal);
    // Only after the refusal has been sent, or the client wouldn't learn the reason.
    if (failure == SMI_CHARACTER_SETS_DIFFER)
        disconnect();
    // Idle time counts from the end of the service's work, not from the arrival of the request.
    last_activity_ = manager_.getTickCount();
    return served;
}

// Gives the result of the service, if one has run. `refusal` tells why the request has failed.
int32_t SMI_CONNECTION::serve(SMI_MESSAGE& request, SMI_ERROR* refusal) {
    if (!request.isWideText() || !is_link_up_) {
        refusal->setErrorV(request.isWideText() ? SMI_SERVER_REFUSES : SMI_CHARACTER_SETS_DIFFER, u"");
        record(*refusal, texts::journal_connection_error);
        return KX_OK;
    }

    // The reference keeps the service alive during the request, even if setService() removes it
    // meanwhile.
    const Counted<SMI_ISERVICE> service = getService(request.getServiceId());
    is_serving_ = true;
    const int32_t result = service ? service->processRequest(request) : KX_OK;
    is_serving_ = false;
    if (result < 0) {
        *refusal = *error_;
        // A service may fail without recording an error. If it gives -5 while the recorded code is
        // 0, the client is told -5.
        if (refusal->getErrorCode() >= 0)
            refusal->setError(result);
    }
    return result;
}

void SMI_CONNECTION::refuse(uint32_t sequence_number, const SMI_ERROR& error) {
    const Counted<SMI_MESSAGE> reply = createMessage();
    // The reader must take the code first and then the text. The answer is sent asynchronously, as
    // nothing replies to it.
    reply->initReply(SMI_ERROR_SERVICE, false, sequence_number);
    reply->writeLong(error.getErrorCode());
    reply->writeString(error.getErrorText().c_str());
    transmit(*reply, SMI_SEND::Asynchronous);
}

// --- Services ----------------------------------------------------------------------------------------------

void SMI_CONNECTION::setService(uint8_t id, SMI_ISERVICE* service) {
    // Holds the former service until the guard has gone, so that its destructor never runs under
    // the lock.
    const Counted<SMI_ISERVICE> old = getService(id);
    const std::lock_guard guard(lock_);
    if (service)
        services_[id] = service;
    else
        services_.erase(id);
}

Counted<SMI_ISERVICE> SMI_CONNECTION::getService(uint8_t id) {
    const std::lock_guard guard(lock_);
    const auto found = services_.find(id);
    return found == services_.end() ? nullptr : found->second;
}

// Each service in the copy is counted, so one that is removed during a loop over it may still be
// called, but is not destroyed before the loop ends.
SMI_CONNECTION::Services SMI_CONNECTION::services() {
    const std::lock_guard guard(lock_);
    return services_;
}

void SMI_CONNECTION::shutdownServices(const char16_t* client_id) {
    for (const auto& [id, service] : services())
        service->shutdown(client_id);
}

Counted<SMI_ILISTENER> SMI_CONNECTION::getListener() {
    const std::lock_guard guard(lock_);
    return listener_.get();
}

void SMI_CONNECTION::setPeer(SMI_PEER peer) {
    // Stays set when the peer later becomes a stranger again. His present state lives in the
    // link's handler, so without a link only this is kept.
    if (peer == SMI_PEER::Admitted)
        was_admitted_ = true;
    if (const Link link = currentLink(); link.handler)
        link.handler->peer = peer;
}

// --- What it shares and keeps ------------------------------------------------------------------------------

void SMI_CONNECTION::shareObjects(IOB_ConnectionContext* context, std::shared_ptr<SMI_ERROR> error,
                                  std::shared_ptr<SMI_PROPERTY> properties, SMI_JOURNAL& journal) {
    setContext(context);
    // From here on an error recorded on either side is seen by both, as record() writes into the
    // shared object.
    error_ = std::move(error);
    properties_ = std::move(properties);
    setJournal(journal);
}

void SMI_CONNECTION::setJournal(SMI_JOURNAL& journal) {
    useJournal(journal);
    // Reaches the services registered now; setService() doesn't hand the journal to later ones.
    for (const auto& [id, service] : services())
        service->setJournal(journal);
}

void SMI_CONNECTION::setRuntimeError(const RT_ERROR_STRUCT& record) {
    error_->setRuntimeError(record);
}

RT_ERROR_STRUCT SMI_CONNECTION::getRuntimeError() {
    return error_->getRuntimeError();
}

void SMI_CONNECTION::addObject(KX_UNKNOWN& object) {
    const std::lock_guard guard(lock_);
    // An object added twice has two entries and needs two removals.
    kept_objects_.emplace(&object, &object);
}

void SMI_CONNECTION::removeObject(KX_UNKNOWN& object) {
    // Takes over one entry's reference and drops it after the guard, since the object's destructor
    // may call back. An unknown object changes nothing.
    Counted<KX_UNKNOWN> released;
    const std::lock_guard guard(lock_);
    const auto kept = kept_objects_.find(&object);
    if (kept != kept_objects_.end()) {
        released = std::move(kept->second);
        kept_objects_.erase(kept);
    }
}

void SMI_CONNECTION::removeAllObjects() {
    decltype(kept_objects_) released;
    const std::lock_guard guard(lock_);
    // The map is empty before the first object is released, so a destructor that calls
    // removeObject() finds nothing to do.
    released.swap(kept_objects_);
}

bool SMI_CONNECTION::hasObject(KX_UNKNOWN& object) {
    const std::lock_guard guard(lock_);
    return kept_objects_.contains(&object);
}
