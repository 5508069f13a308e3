/*
 * Gives weak answers of false and 0, for nothing erased and no window found, which strong
 * definitions replace.
 */
#include "host/windows/fnbackground.h"
#include "host/windows/fnrelatives.h"
#include "kx_trace.h"

KX_NOT_BUILT_SILENT("the backgrounds and tooltips of windows");

[[gnu::weak]] bool FN_WndEraseBkgnd(FN_CTLDATA&, WsDc) {
    return false;
}
[[gnu::weak]] WsWindow FN_FindFrameWindow(WsWindow) {
    return 0;
}
[[gnu::weak]] WsWindow FN_GetTooltipWindow(WsWindow) {
    return 0;
}
