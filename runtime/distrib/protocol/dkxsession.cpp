/*
 * Passes calls from this side to the connection behind a remote session, and brings the peer's
 * replies, or word that none will come, into the local session's queue. Calls hold the connection
 * for their own length and give SMI_NOT_CONNECTED or do nothing once it is gone. A wait starts in
 * beginWait or adoptWait, which enter its number in a set. Whoever takes the number out, be it
 * deliverReply, forgetWait or cancelAll, settles that wait, so it isn't answered twice.
 */
#include "distrib/protocol/dkxsession.h"

#include "distrib/oborequest.h"
#include "distrib/protocol/dkxmarshaling.h"
#include "host/requests/obdispatch.h"

int32_t DKX_REMOTE_SESSION::createInstance(const char16_t* class_name, OB_OBJECT** out) {
    *out = nullptr;
    const Counted<DKX_Connection> connection = connection_.hold();
    return connection ? connection->createInstance(class_name, nullptr, out) : SMI_NOT_CONNECTED;
}

Counted<OB_IMARSHALING> DKX_REMOTE_SESSION::createMarshaler(OB_LOCAL_SESSION& caller) {
    const Counted<DKX_Connection> connection = connection_.hold();
    return connection && caller.getContext() ? new DKX_MARSHALING(*connection, *this) : nullptr;
}

// Takes a request only if its marshaler is one that createMarshaler here makes. Any other gets
// KX_NO_INTERFACE, even when there is no connection.
int32_t DKX_REMOTE_SESSION::postRequest(OB_REQUEST& request) {
    const auto* operation = dynamic_cast<OB_OBJECT_REQUEST*>(&request);
    auto* marshaler = operation ? dynamic_cast<DKX_MARSHALING*>(operation->marshaler.get()) : nullptr;
    if (!marshaler)
        return KX_NO_INTERFACE;
    const Counted<DKX_Connection> connection = connection_.hold();
    return connection ? connection->sendObjectRequest(*marshaler) : SMI_NOT_CONNECTED;
}

// A client isn't cut while it counts a call, so what was counted is counted off.
void DKX_REMOTE_SESSION::callCompleted() {
    if (const Counted<DKX_Connection> connection = connection_.hold())
        connection->replyDone();
}

void DKX_REMOTE_SESSION::markUsed() {
    if (const Counted<DKX_Connection> connection = connection_.hold())
        connection->markUsed();
}

void DKX_REMOTE_SESSION::disconnectObjects() {
    // The cut comes first, so that whatever the release of the objects sends through this session
    // finds no connection.
    cut();
    releaseObjects();
}

// --- Replies -----------------------------------------------------------------------------------------------

Counted<SMI_MESSAGE> DKX_REPLY_REQUEST::messageOf(OB_REQUEST* reply) {
    const auto* own = dynamic_cast<DKX_REPLY_REQUEST*>(reply);
    return own ? own->message_ : nullptr;
}

bool DKX_SESSION_REPLY_HANDLER::adoptWait(uint32_t sequence_number) {
    const std::lock_guard guard(lock_);
    if (!is_over_)
        awaited_.insert(sequence_number);
    return !is_over_;
}

void DKX_SESSION_REPLY_HANDLER::endWaits() {
    {
        const std::lock_guard guard(lock_);
        is_over_ = true;
    }
    // The flag is set before the cancelling: a number is either in the set by then and is
    // cancelled, or adoptWait turns it away. The lock is let go first, since cancelAll takes it
    // again and a std::mutex can't be locked twice by one thread.
    cancelAll();
}

bool DKX_SESSION_REPLY_HANDLER::take(uint32_t sequence_number) {
    const std::lock_guard guard(lock_);
    return awaited_.erase(sequence_number);
}

void DKX_SESSION_REPLY_HANDLER::beginWait(uint32_t sequence_number) {
    // The queue is told before the number can be answered. After the end an empty reply is added
    // at once, or the waiter would wait for a peer that is asked nothing.
    session_->queue().expectReply(sequence_number);
    if (!adoptWait(sequence_number))
        session_->queue().add(new DKX_REPLY_REQUEST(sequence_number, nullptr));
}

void DKX_SESSION_REPLY_HANDLER::forgetWait(uint32_t sequence_number) {
    take(sequence_number);
    session_->queue().forgetReply(sequence_number);
}

int32_t DKX_SESSION_REPLY_HANDLER::deliverReply(uint32_t sequence_number, bool, SMI_MESSAGE& reply) {
    return take(sequence_number) ? session_->queue().add(new DKX_REPLY_REQUEST(sequence_number, &reply))
                                 : SMI_REPLY_NOT_AWAITED;
}

int32_t DKX_SESSION_REPLY_HANDLER::waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) {
    Counted<OB_REQUEST> answer;
    COB_THIS* ctx = session_->getContext();
    // A wait that ended without an answer leaves its number behind, so it is withdrawn here, and a
    // late reply then gets SMI_REPLY_NOT_AWAITED.
    if (!ctx || ob_wait_for_reply(ctx, &answer) < 0)
        forgetWait(sequence_number);
    *reply = DKX_REPLY_REQUEST::messageOf(answer.get());
    return *reply ? KX_OK : DKX_NO_REPLY;
}

// Under the lock, so that a request that is sent again over a new link doesn't get the end of the old one.
void DKX_SESSION_REPLY_HANDLER::cancelAll() {
    const std::lock_guard guard(lock_);
    for (const uint32_t sequence_number : std::exchange(awaited_, {}))
        session_->queue().add(new DKX_REPLY_REQUEST(sequence_number, nullptr));
}
