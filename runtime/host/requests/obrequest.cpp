/*
 * Passes work between sessions through their request queues. A synchronous exchange posts the
 * request to the target's queue, waits on the sender's thread, and takes its result from a reply
 * with the same sequence number, which is put into the sender's queue. The free functions manage
 * the one queue that a context holds, from its creation to its end, and cope with a context that
 * has none.
 */
#include "host/requests/obrequest.h"

#include "distrib/obsession.h"
#include "host/requests/obexchange.h"
#include "shr/services/shr_process.h"
#include "shr/text/shr_text.h"

#include <cstdio>

OB_REQUEST::OB_REQUEST(Kind kind) : kind(kind), sequence_number(shr_next_unique_id()) {}

bool OB_REQUEST::setIdFromText(std::u16string_view text) {
    const std::string bytes = shr_to_utf8(text);
    KX_GUID read;
    uint8_t* tail = read.data4.data();
    int length = 0;
    std::sscanf(bytes.c_str(), "{%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx}%n", &read.data1,
                &read.data2, &read.data3, tail, tail + 1, tail + 2, tail + 3, tail + 4, tail + 5, tail + 6,
                tail + 7, &length);
    // The length stays 0 unless the closing brace has matched, as %n stands behind it. 38 is two
    // braces, four hyphens and 32 digits; the second test refuses text after the brace. On failure
    // id keeps its old value.
    const bool is_id = length == 38 && bytes.size() == 38;
    if (is_id)
        id = read;
    return is_id;
}

// --- Synchronous ones --------------------------------------------------------------------------------------

OB_LOCAL_REQUEST::OB_LOCAL_REQUEST() : OB_REQUEST(SYNCHRONOUS) {}

OB_LOCAL_REQUEST::~OB_LOCAL_REQUEST() = default;

int32_t OB_LOCAL_REQUEST::exchange(COB_THIS* sender, OB_REQUEST_QUEUE& target) {
    // Set before posting, because the target's thread may call reply() as soon as the request is
    // queued.
    sender_ = sender->request_queue;
    const auto post = [&] {
        return target.add(this);
    };
    return ob_exchange(sender, *this, post, [&](int32_t status, OB_REQUEST* reply) {
        return status < 0 ? status : reply->execute(sender);
    });
}

int32_t OB_LOCAL_REQUEST::reply(int32_t result) {
    sender_->add(new OB_REPLY_REQUEST(sequence_number, result));
    return result;
}

// --- A session's queue -------------------------------------------------------------------------------------

int32_t ob_add_request(COB_THIS* ctx, OB_REQUEST* request) {
    // Frees the request on return if no queue has kept a reference to it.
    const Counted<OB_REQUEST> held(request);
    return ctx->request_queue ? ctx->request_queue->add(request) : KX_FAIL;
}

int32_t ob_get_queue_id(COB_THIS* ctx, KX_GUID* out) {
    if (!ctx->request_queue)
        return KX_FAIL;
    *out = ctx->request_queue->currentId();
    return KX_OK;
}

int32_t ob_set_external_message_loop(COB_THIS* ctx, uint32_t flag) {
    if (!ctx->request_queue)
        return KX_FAIL;
    return !flag || ctx->request_queue->createNotifyWindow() ? KX_OK : KX_FAIL;
}

void ob_provide_request_queue(COB_THIS* ctx) {
    if (ctx->request_queue)
        return;
    ctx->request_queue = new OB_REQUEST_QUEUE(ctx);
    // The context's plain pointer owns this reference; ob_end_request_queue() gives it back.
    ctx->request_queue->AddRef();
}

void ob_end_request_queue(COB_THIS* ctx) {
    if (!ctx->request_queue)
        return;
    // The destructors that still come can call no other session.
    if (OB_LOCAL_SESSION* session = ob_find_local_session(ctx)) {
        session->withdrawObjects();
        session->releaseObjects();
    }
    // The pointer goes first, so that ob_add_request() fails for this session while the queue
    // closes.
    OB_REQUEST_QUEUE* queue = std::exchange(ctx->request_queue, nullptr);
    queue->close();
    queue->Release();
    ob_detach_local_session(ctx);
}

void ob_cancel_requests(COB_THIS* ctx) {
    if (ctx->request_queue)
        ctx->request_queue->cancelAll();
}

void ob_mark_pending_requests(COB_THIS* ctx) {
    if (ctx->request_queue)
        ctx->request_queue->markPending();
}
