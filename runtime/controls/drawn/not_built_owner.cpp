/*
 * Gives weak versions of the set-up and release of drawn controls and of their item messages. The
 * item functions answer false, and a strong definition of a function replaces it at link time.
 */
#include "controls/drawn/fnowner.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_OwnerInit(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the set-up of drawn controls");
}

[[gnu::weak]] void FN_OwnerFree(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the release of drawn controls");
}

[[gnu::weak]] bool FN_WindowDrawItem(WsWindow, const WsDrawItem&) {
    KX_NOT_BUILT_SILENT("drawing items");
    return false;
}

[[gnu::weak]] bool FN_WindowMeasureItem(WsWindow, WsMeasureItem&) {
    KX_NOT_BUILT_SILENT("measuring items");
    return false;
}

[[gnu::weak]] bool FN_WindowDeleteItem(WsWindow, const WsDeleteItem&) {
    KX_NOT_BUILT_SILENT("deleting items");
    return false;
}
