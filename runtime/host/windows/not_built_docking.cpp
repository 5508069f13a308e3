#include "kx_trace.h"
#include "uis/uis_dock.h"

[[gnu::weak]] WsWindow uis_dock_op_1(const WsCreation&, const UisAppearance&) {
    KX_NOT_BUILT_SILENT("docking frames");
    return 0;
}

[[gnu::weak]] WsWindow uis_dock_op_3(WsWindow) {
    KX_NOT_BUILT_SILENT("docking frames");
    return 0;
}
