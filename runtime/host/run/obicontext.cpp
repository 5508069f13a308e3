#include "host/run/obicontext.h"

#include "kx_trace.h"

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

int32_t OB_CONTEXT::GetService(COB_THIS* ctx, const char16_t*, OB_OBJECT*, OB_OBJECT** out) {
    *out = nullptr;
    return KX_NOT_BUILT(ctx, "context services", KX_FAIL);
}

OB_ICONTEXT* ob_create_default_context() {
    return new (std::nothrow) OB_CONTEXT;
}

uint32_t ob_set_session_icontext(COB_THIS* ctx, OB_ICONTEXT* provider) {
    const uint32_t references = provider ? provider->AddRef() : 0;
    if (ctx->host_context)
        ctx->host_context->Release();
    ctx->host_context = provider;
    return references;
}
