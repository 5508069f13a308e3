#include "h/kxmethod.h"

#include "kx_errors.h"
#include "kx_trace.h"

int32_t ob_call_native_method(COB_THIS* ctx, OB_RUNTIME_CLASS*, OB_PROTO_ENTRY*, uint32_t, OB_OBJECT*,
                              OBDATA*, uint32_t) {
    return KX_NOT_BUILT(ctx, "methods of extension modules", KX_FAIL);
}

int32_t ob_create_native_object(COB_THIS* ctx, OB_RUNTIME_CLASS*, OB_OBJECT*) {
    return KX_NOT_BUILT(ctx, "objects of extension modules", KX_FAIL);
}

void ob_gc_extension_session(COB_THIS* ctx) {
    KX_NOT_BUILT(ctx, "references of extension modules");
}
