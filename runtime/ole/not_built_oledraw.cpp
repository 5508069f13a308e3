/*
 * Weak fallbacks for the life of an OLE control, from creation through showing to destruction; an
 * ordinary definition replaces each.
 */
#include "ole/fnoledraw.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_OleControlCreate(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("creating an OLE control");
}

[[gnu::weak]] void FN_OleControlShow(FN_CTLDATA&, const WsDrawItem&) {
    KX_NOT_BUILT_SILENT("showing an OLE control");
}

[[gnu::weak]] void FN_OleControlDestroy(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("destroying an OLE control");
}
