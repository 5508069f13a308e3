#include "engine/rtexternal.h"

#include "kx_trace.h"

void* ot_bind_dll_function(COB_THIS* ctx, OB_GROUP*, OB_PROTO_ENTRY*, const char16_t*) {
    return KX_NOT_BUILT(ctx, "binding built-in functions"), nullptr;
}

uint32_t ot_run_dllfunccall(COB_THIS* ctx, OB_GROUP*, uint16_t, const char16_t*, OBDATA*, uint32_t,
                            OB_PROTO_ENTRY*) {
    return KX_NOT_BUILT(ctx, "external functions"), 0;
}
