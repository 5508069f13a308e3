#include "host/obrequest.h"

#include "kx_trace.h"

void OB_REQUEST_QUEUE::add(OB_REQUEST* request) {
    const std::lock_guard guard(lock_);
    (last_ ? last_->next_ : first_) = request;
    last_ = request;
}

std::unique_ptr<OB_REQUEST> OB_REQUEST_QUEUE::take() {
    const std::lock_guard guard(lock_);
    OB_REQUEST* request = first_;
    if (request) {
        first_ = request->next_;
        if (!first_)
            last_ = nullptr;
    }
    return std::unique_ptr<OB_REQUEST>(request);
}

bool OB_REQUEST_QUEUE::executeOne() {
    const std::unique_ptr<OB_REQUEST> request = take();
    if (request)
        request->execute(session_);
    return request != nullptr;
}

void OB_REQUEST_QUEUE::cancelAll() {
    while (take()) {
    }
}

void OB_REQUEST_QUEUE::markUsed() {
    const std::lock_guard guard(lock_);
    for (OB_REQUEST* request = first_; request; request = request->next_)
        request->markUsed();
}

int32_t ob_add_request(COB_THIS* ctx, OB_REQUEST* request) {
    if (!ctx->request_queue) {
        delete request;
        return KX_FAIL;
    }
    ctx->request_queue->add(request);
    return KX_OK;
}

int32_t OB_CONTEXT::QueryInterface(const KX_GUID&, void** out) {
    *out = nullptr;
    return KX_NO_INTERFACE;
}

uint32_t OB_CONTEXT::AddRef() {
    return ++references_;
}

uint32_t OB_CONTEXT::Release() {
    if (--references_ == 0)
        delete this;
    return 0;
}

int32_t OB_CONTEXT::createService(COB_THIS* ctx, const char16_t*, OB_OBJECT** out) {
    *out = nullptr;
    return KX_NOT_BUILT(ctx, "context services"), KX_FAIL;
}
