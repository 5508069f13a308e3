/*
 * Answers a request for an interface class with KX_FAIL, whatever the arguments are.
 */
#include "groups/obinterface.h"

#include "kx_errors.h"
#include "kx_trace.h"

int32_t ob_create_interface_class(COB_THIS* ctx, OB_CLASS_KEY, const char16_t*, const char16_t*,
                                  const char16_t*, const char16_t*) {
    return KX_NOT_BUILT(ctx, "generating interface classes"), KX_FAIL;
}
