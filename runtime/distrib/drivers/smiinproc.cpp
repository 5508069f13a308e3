// The in-process driver joins two connections of one process. Each end has a queue and a thread that empties
// it, so a sender never waits for the receiver. The process has one listener of this kind, whatever the
// names.
#include "distrib/drivers/smidrivers.h"

#include "numbers/texts.h"
#include "os/os_thread.h"
#include "shr/services/shr_process.h"

#include <condition_variable>
#include <deque>

namespace {

// The messages on their way to one end.
class Inbox {
public:
    // Gives false once the inbox is sealed, and the message is dropped. The lock is released
    // before the notification, so the woken thread needn't wait for it.
    bool post(Counted<SMI_MESSAGE> message) {
        std::unique_lock guard(lock_);
        if (end_)
            return false;
        messages_.push_back(std::move(message));
        guard.unlock();
        changed_.notify_one();
        return true;
    }

    // Waits for the next message; null when the inbox is sealed and empty.
    Counted<SMI_MESSAGE> take() {
        std::unique_lock guard(lock_);
        // The predicate guards against false wakeups and against a post or seal that came before
        // the wait.
        changed_.wait(guard, [&] { return end_ || !messages_.empty(); });
        // Messages go first even after sealing, so what was posted before it is still handed out.
        if (messages_.empty())
            return nullptr;
        Counted<SMI_MESSAGE> message = std::move(messages_.front());
        messages_.pop_front();
        return message;
    }

    // Nothing is posted afterwards. The first reason given is the one that stays, and is given back.
    SMI_LINK_END seal(SMI_LINK_END how) {
        const std::lock_guard guard(lock_);
        // With ClosedByPeer stored, a later Broken changes nothing, and its caller gets
        // ClosedByPeer back.
        end_ = end_.value_or(how);
        changed_.notify_one();
        return *end_;
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<Counted<SMI_MESSAGE>> messages_;
    std::optional<SMI_LINK_END> end_;
};

class SMI_INPROC_LISTENER final : public KX_COUNTED<SMI_IDRIVER_LISTENER> {
public:
    static SMI_INPROC_LISTENER& instance() {
        // The detached reference is never released, so the listener lives until the process ends.
        static SMI_INPROC_LISTENER& listener = *Counted(new SMI_INPROC_LISTENER).detach();
        return listener;
    }

    void setConnectionHandler(SMI_ICONNECTION_HANDLER& handler) override {
        const std::lock_guard guard(lock_);
        handler_ = &handler;
    }
    int32_t listen(const SMI_CONNECT_INFO&) override { return setListening(true); }
    int32_t stopListening() override { return setListening(false); }

    Counted<SMI_ICONNECTION_HANDLER> listeningHandler() {
        const std::lock_guard guard(lock_);
        return is_listening_ ? handler_ : nullptr;
    }

private:
    int32_t setListening(bool is_listening) {
        const std::lock_guard guard(lock_);
        is_listening_ = is_listening;
        return KX_OK;
    }

    std::mutex lock_;
    Counted<SMI_ICONNECTION_HANDLER> handler_;
    bool is_listening_ = false;
};

// One end of a link. A client's end starts unconnected with two fresh queues; connect makes the
// server's end over the same two. The receiving thread uses handler_ unchecked, so it must be set
// before start.
class SMI_INPROC_CONNECTION final : public KX_COUNTED<SMI_IDRIVER_CONNECTION> {
public:
    explicit SMI_INPROC_CONNECTION(SMI_ICONTEXT* client) : owner_(client) {}
    SMI_INPROC_CONNECTION(std::shared_ptr<Inbox> inbox, std::shared_ptr<Inbox> outbox)
        : inbox_(std::move(inbox)), outbox_(std::move(outbox)), is_connected_(true) {}

    void setOwner(SMI_ICONTEXT& owner) override { owner_ = &owner; }
    void setMessageHandler(SMI_IMESSAGE_HANDLER& handler) override { handler_ = &handler; }
    int32_t connect(const SMI_CONNECT_INFO&) override;
    int32_t send(SMI_MESSAGE& message) override;
    int32_t disconnect() override;
    void waitForDisconnect() override {}

private:
    bool start();
    void receive();
    void deliver(SMI_MESSAGE& message);
    SMI_LINK_END seal(SMI_LINK_END how);

    SMI_ICONTEXT* owner_ = nullptr;
    Counted<SMI_IMESSAGE_HANDLER> handler_;
    const std::shared_ptr<Inbox> inbox_ = std::make_shared<Inbox>();
    const std::shared_ptr<Inbox> outbox_ = std::make_shared<Inbox>(); // the peer's inbox
    std::atomic<bool> is_connected_ = false;
    std::atomic<bool> is_closed_ = false; // by this end
};

int32_t SMI_INPROC_CONNECTION::connect(const SMI_CONNECT_INFO&) {
    if (is_connected_)
        return report(*owner_, SMI_DRIVER_NUMBERS, SMI_ALREADY_CONNECTED);
    const Counted<SMI_ICONNECTION_HANDLER> listener = SMI_INPROC_LISTENER::instance().listeningHandler();
    if (!listener)
        return report(*owner_, SMI_DRIVER_NOT_FOUND, u"Inproc");

    // Crossed: what this end posts to its outbox is what the server's end takes from its inbox.
    const Counted server = new SMI_INPROC_CONNECTION(outbox_, inbox_);
    if (!listener->openConnection(*server))
        return report(*owner_, SMI_DRIVER_NUMBERS, KX_FAIL);
    // Set before this end's thread starts, so that a handler which answers its first message at
    // once can already send.
    is_connected_ = true;
    // The server's end starts first. If it can't, its handler has already accepted the connection,
    // so it is told here of the loss that its thread would have reported.
    if (!server->start())
        server->handler_->connectionLost(seal(SMI_LINK_END::Broken));
    else if (start())
        return KX_OK;
    return report(*owner_, SMI_DRIVER_NUMBERS, KX_OUT_OF_MEMORY);
}

// The peer gets a copy, so the sender may change his message as soon as this returns.
int32_t SMI_INPROC_CONNECTION::send(SMI_MESSAGE& message) {
    const std::span<const uint8_t> bytes = message.getBuffer();
    Counted<SMI_MESSAGE> copy = new SMI_MESSAGE;
    copy->clear();
    std::copy_n(bytes.data(), bytes.size(), copy->getWritePointer(bytes.size()));
    copy->setPosition(bytes.size());
    // A sealed outbox refuses the post, so a link that has ended reports the same as one never
    // made.
    if (!is_connected_ || !outbox_->post(std::move(copy)))
        return report(*owner_, SMI_DRIVER_NUMBERS, SMI_NOT_CONNECTED);

    // The copy has been moved away, but bytes still views the sender's message.
    const auto length = static_cast<uint32_t>(bytes.size());
    owner_->getJournal().printMessage(SMI_JOURNAL_SEND_COUNT, texts::journal_block_sent, length,
                                      os_thread_id());
    SMI_STATISTICS& statistics = owner_->getStatistics();
    statistics.add(SMI_STATISTICS::SENDS);
    statistics.add(SMI_STATISTICS::MESSAGES_SENT);
    statistics.add(SMI_STATISTICS::BYTES_SENT, length);
    return KX_OK;
}

// The peer still gets what has been sent to it, and this end gets nothing more.
int32_t SMI_INPROC_CONNECTION::disconnect() {
    // This comes before sealing, because sealing wakes the receiving thread, which must find the
    // flag set to stay silent about the loss.
    is_closed_ = true;
    seal(SMI_LINK_END::ClosedByPeer);
    return KX_OK;
}

// Both queues get the reason, so both receiving threads wake, and senders at either end are
// refused.
SMI_LINK_END SMI_INPROC_CONNECTION::seal(SMI_LINK_END how) {
    outbox_->seal(how);
    return inbox_->seal(how);
}

bool SMI_INPROC_CONNECTION::start() {
    // The thread's own reference keeps this end alive until receive returns, even if the others
    // let go.
    return os_thread_start([self = Counted(this)] { self->receive(); }) != OS_NO_THREAD;
}

void SMI_INPROC_CONNECTION::receive() {
    try {
        while (const Counted<SMI_MESSAGE> message = inbox_->take()) {
            // After disconnect the messages left in the queue are dropped.
            if (is_closed_)
                break;
            deliver(*message);
        }
    } catch (...) {
        shr_report_exception("receiving a message");
    }
    // Runs after an exception too, so the peer learns that nobody reads any more. If the peer had
    // disconnected, its ClosedByPeer was first and is what comes back.
    const SMI_LINK_END how = seal(SMI_LINK_END::Broken);
    if (!is_closed_)
        handler_->connectionLost(how);
}

void SMI_INPROC_CONNECTION::deliver(SMI_MESSAGE& message) {
    // The owner may be gone already; then the counting is left out and the message is still
    // processed.
    if (const Counted<SMI_ICONTEXT> owner = handler_->holdOwner()) {
        const auto length = static_cast<uint32_t>(message.getLength());
        owner->getJournal().printMessage(SMI_JOURNAL_RECEIVE_COUNT, texts::journal_block_received, length,
                                         os_thread_id());
        SMI_STATISTICS& statistics = owner->getStatistics();
        statistics.add(SMI_STATISTICS::RECEIVES);
        statistics.add(SMI_STATISTICS::MESSAGES_RECEIVED);
        statistics.add(SMI_STATISTICS::BYTES_RECEIVED, length);
    }
    handler_->processMessage(message);
}

} // namespace

SMI_IDRIVER_CONNECTION* smi_inproc_get_connection(SMI_ICONTEXT* owner) {
    return Counted(new SMI_INPROC_CONNECTION(owner)).detach();
}

SMI_IDRIVER_LISTENER* smi_inproc_get_listener(SMI_ICONTEXT*) {
    return Counted(&SMI_INPROC_LISTENER::instance()).detach();
}
