/*
 * Weak fallbacks for Ink controls, which give way at link time to ordinary definitions of the same
 * functions.
 */
#include "ole/fninkdraw.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_InkInit(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the set-up of an Ink control");
}

[[gnu::weak]] bool FN_InkDraw(FN_CTLDATA&, const WsDrawItem&) {
    KX_NOT_BUILT_SILENT("drawing an Ink control");
    return false;
}
