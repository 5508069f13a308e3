/*
 * Weak fallbacks for two docking calls; a strong definition replaces them when linking.
 */
#include "uis/uis_dock.h"

#include "kx_trace.h"

[[gnu::weak]] bool uis_dock_op_10(WsWindow) {
    KX_NOT_BUILT_SILENT("docking controls");
    return false;
}

[[gnu::weak]] void uis_dock_op_11(WsWindow, WsWindow, WsPoint) {
    KX_NOT_BUILT_SILENT("docking controls");
}
