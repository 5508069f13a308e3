#include "controls/toolbars/fntoolbar.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "kx_trace.h"
#include "ws/ws_position.h"

[[gnu::weak]] void FN_ToolBarAttach(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the toolbar record of a window");
}

[[gnu::weak]] void FN_ToolBarBuild(FN_CTLDATA& window) {
    KX_NOT_BUILT_SILENT("building toolbars");
    FN_ToolBarLayOut(window);
}

[[gnu::weak]] bool FN_ToolBarLayOut(FN_CTLDATA& window) {
    KX_NOT_BUILT_SILENT("laying out toolbars");
    if (window.children.size() == 1) {
        WsRect room = ws_client_rect(window.hwnd);
        room.bottom -= FN_FrameBottomReserve(window);
        ws_move_window(FN_FrameClient(window.hwnd), room);
    }
    return false;
}

[[gnu::weak]] void FN_WindowToolBarActivate(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("activating toolbars");
}

[[gnu::weak]] void FN_ToolBarFollowSheet(FN_CTLDATA&, FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the toolbars of sheets");
}

[[gnu::weak]] void FN_ToolBarClosePopup(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the pop-up of a toolbar");
}

[[gnu::weak]] void FN_ToolBarRefreshColors(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the colours of toolbars");
}

[[gnu::weak]] void FN_ToolBarDestroyWindowGroups(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("destroying toolbars");
}

[[gnu::weak]] void FN_ToolBarDetach(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("freeing the toolbar record");
}
