#include "controls/toolbars/fntoolbar.h"

#include "kx_trace.h"

[[gnu::weak]] bool FN_ToolBarIsLayingOut(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("toolbars");
    return false;
}

[[gnu::weak]] void FN_ToolBarCommand(WsWindow, uint16_t, uintptr_t) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] WsPoint FN_ToolBarClientOffset(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("toolbars");
    return {};
}

[[gnu::weak]] bool FN_ToolBarIsFrameBar(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("toolbars");
    return false;
}

[[gnu::weak]] WsRect FN_ToolBarDockThickness(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("toolbars");
    return {};
}
