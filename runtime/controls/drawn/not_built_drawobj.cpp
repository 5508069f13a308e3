/*
 * Gives weak, empty versions of painting and scrolling drawing objects, which a strong definition
 * replaces.
 */
#include "controls/drawn/fndrawobj.h"
#include "kx_trace.h"

[[gnu::weak]] void FN_PaintDrawObjects(WsWindow, WsDc) {
    KX_NOT_BUILT_SILENT("painting drawing objects");
}

[[gnu::weak]] void FN_DrawObjScroll(WsWindow, WsPoint) {
    KX_NOT_BUILT_SILENT("scrolling drawing objects");
}
