/*
 * Sends object requests over a link, counts the synchronous ones that await a reply, and records
 * or raises failures. A synchronous request is counted and gets its wait in the link's reply
 * handler before anything is sent; `replyDone` takes it off the count. A failure goes to the
 * link's error and journal, and becomes a runtime error when the operation has a place for its
 * result.
 */
#include "distrib/connections/dkxconn.h"

#include "distrib/protocol/dkxmarshaling.h"
#include "distrib/protocol/dkxsession.h"

constexpr int32_t NOT_IMPLEMENTED = static_cast<int32_t>(0x80004001);

DKX_Connection::DKX_Connection(OB_LOCAL_SESSION& session, Counted<SMI_ICONNECTION> link)
    : DKX_CONTEXT(u"DKX_Connection", std::move(link)), session(&session) {}

DKX_Connection::~DKX_Connection() {
    // The remote session is cut while the link is still open. The context is cleared before
    // `close`, so that closing can't lead back to an object that is half destroyed.
    if (remote_)
        remote_->cut();
    link->setContext(nullptr);
    link->close();
}

DKX_ConnectionServer::DKX_ConnectionServer(OB_LOCAL_SESSION& session, SMI_ICONNECTION& link,
                                           uint32_t client_session_id)
    : DKX_Connection(session, &link) {
    remote_ = new DKX_REMOTE_SESSION(*this, client_session_id);
}

int32_t DKX_Connection::createInstance(const char16_t*, const char16_t*, OB_OBJECT** out) {
    *out = nullptr;
    return KX_FAIL;
}

int32_t DKX_Connection::lookup(const char16_t*, const char16_t*, OB_OBJECT** out) {
    *out = nullptr;
    return NOT_IMPLEMENTED;
}

void DKX_Connection::beginCall() {
    // If a second call begins before the first is done, the count runs 1, 2, 1, 0, and the link is
    // told at the first step and the last.
    if (++calls_in_flight_ == 1)
        link->awaitReplies(true);
}

void DKX_Connection::replyDone() {
    if (--calls_in_flight_ == 0)
        link->awaitReplies(false);
}

// The service has installed that reply handler together with the session.
int32_t DKX_Connection::sendObjectRequest(DKX_MARSHALING& request) {
    if (request.is_synchronous) {
        beginCall();
        auto& waits = static_cast<DKX_SESSION_REPLY_HANDLER&>(*link->getReplyHandler());
        // The wait has to exist before the request leaves, or a quick reply would find nobody.
        // Without one nothing is sent.
        if (!waits.adoptWait(request.sequence_number))
            return SMI_NOT_CONNECTED;
    }
    const int32_t status = request.sendRequest();
    if (status < 0 && request.is_synchronous)
        link->getReplyHandler()->forgetWait(request.sequence_number);
    return status;
}

void DKX_Connection::record(const SMI_ERROR& error) {
    link->getError() = error;
    dkx_journal_error(link->getJournal(), id, error);
}

void DKX_Connection::raise(const SMI_ERROR& error) {
    RT_ERROR_STRUCT raised;
    raised.context = session->getContext();
    raised.text = error.getErrorText();
    raised.number = static_cast<int16_t>(error.getErrorNumber());
    rt_error_using_struct(raised.context, &raised, nullptr);
}

int32_t DKX_Connection::handleError(int32_t failure, const SMI_ERROR& error, OB_MARSHALED* result) {
    record(error);
    // Without a place for a result, the caller learns of the failure from the returned code alone.
    if (result)
        raise(error);
    return failure;
}
