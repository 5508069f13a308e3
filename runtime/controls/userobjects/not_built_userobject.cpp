/*
 * A weak definition that reports external user objects as not built; a strong one replaces it at
 * link time.
 */
#include "controls/userobjects/fnuserobject.h"

#include "kx_trace.h"

[[gnu::weak]] uint32_t FN_ExternalObjectClass(FN_CTLDATA& ctl) {
    return KX_NOT_BUILT(ctl.context, "external user objects", ctl.style);
}
