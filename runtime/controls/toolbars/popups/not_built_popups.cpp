#include "controls/toolbars/popups/fntoolpopups.h"
#include "kx_trace.h"

[[gnu::weak]] void FN_ToolItemDropDown(fn_toolbar&, const FN_TOOLGROUPREF&, const FN_TOOLITEMREF&) {
    KX_NOT_BUILT_SILENT("the drop-down of a toolbar item");
}

[[gnu::weak]] void FN_ToolBarCloseDropDown(fn_toolbar&) {
    KX_NOT_BUILT_SILENT("closing the drop-down of a toolbar item");
}

[[gnu::weak]] bool FN_ToolBarUserControl(const fn_toolbar&) {
    KX_NOT_BUILT_SILENT("locking toolbars");
    return true;
}

[[gnu::weak]] void FN_ToolBarForward(const WsMessage&) {
    KX_NOT_BUILT_SILENT("forwarding a bar's messages");
}

[[gnu::weak]] void FN_ToolBarTipNotify(WsWindow, const WsNotify&) {
    KX_NOT_BUILT_SILENT("the microhelp of toolbar tips");
}

[[gnu::weak]] void FN_ToolBarContextMenu(fn_toolbar&, const WsMessage&, uint16_t) {
    KX_NOT_BUILT_SILENT("the context menu of toolbars");
}

[[gnu::weak]] void FN_ToolBarMenuCommand(WsWindow, uint16_t) {
    KX_NOT_BUILT_SILENT("the context menu of toolbars");
}

[[gnu::weak]] void FN_ToolBarMenuSelect(WsWindow, uint16_t) {
    KX_NOT_BUILT_SILENT("the context menu of toolbars");
}
