/*
 * Weak fallbacks for in-place activation, each replaced at link time by an ordinary definition of
 * the same name. Both deactivations answer true and the hit test answers false, so callers go on
 * as if no object were active.
 */
#include "kx_trace.h"
#include "ole/fninplace.h"

[[gnu::weak]] bool FN_OleDeactivateInPlace(COB_THIS*, WsWindow, uint32_t) {
    KX_NOT_BUILT_SILENT("deactivating an OLE control");
    return true;
}

[[gnu::weak]] bool FN_RowboardOleDeactivate(COB_THIS*, WsWindow) {
    KX_NOT_BUILT_SILENT("deactivating an OLE object in a Rowboard");
    return true;
}

[[gnu::weak]] bool FN_OleInPlaceContains(COB_THIS*, WsPoint) {
    KX_NOT_BUILT_SILENT("the window of an active OLE object");
    return false;
}

[[gnu::weak]] void FN_OleWindowActivated(COB_THIS*, WsWindow, FN_OLE_HOST, bool) {
    KX_NOT_BUILT_SILENT("telling an OLE object of activation");
}

[[gnu::weak]] void FN_OleResizeBorder(COB_THIS*, FN_OLE_HOST) {
    KX_NOT_BUILT_SILENT("telling an OLE object of its border");
}
