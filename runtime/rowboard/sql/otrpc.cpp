#include "h/rtdb.h"

#include "kx_trace.h"

uint32_t ot_run_rpcfunccall(COB_THIS* ctx, OB_OBJECT*, OB_GROUP*, uint16_t, const char16_t*, OBDATA*,
                            uint32_t, OB_PROTO_ENTRY*, const char16_t*) {
    return KX_NOT_BUILT(ctx, "remote procedures", 0);
}
