// The script functions that arrange the sheets of a frame, and walk them.
#include "host/descriptors/fnctlcall.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "uis/uis_dock.h"
#include "ws/ws_mdi.h"
#include "ws/ws_position.h"

namespace {

using enum FN_WNDKIND;
using Window = FnObject<classes::window>;

// A sheet of that kind stands for its frame.
WsWindow frame_for(FN_CTLDATA& window, FN_WNDKIND kind) {
    const FN_CTLREF frame = FN_IsOfKind(window.hwnd, kind) ? FN_SheetFrame(window) : nullptr;
    return frame ? frame->hwnd : window.hwnd;
}

Window object_of(WsWindow sheet) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(sheet);
    return {ctl ? ctl->instance.get() : nullptr};
}

void layer(WsWindow client) {
    bool has_icons = false;
    for (const WsWindow sheet : ws_children(client)) {
        if (ws_is_minimized(sheet)) {
            has_icons = true;
            continue;
        }
        if (ws_is_maximized(sheet))
            ws_send(client, WM_MDIRESTORE, sheet);
        ws_move_window(sheet, ws_client_rect(client));
    }
    if (has_icons)
        ws_send(client, WM_MDIICONARRANGE);
}

int16_t arrange_sheets(FN_CTLDATA& window, enums::arrangetypes arrangement) {
    const WsWindow frame = frame_for(window, Sheet);
    if (!FN_IsOfKind(frame, Frame))
        return fn_status(false);
    const WsWindow client = FN_FrameClient(frame);
    switch (arrangement) {
    case enums::arrangetypes::layer: layer(client); break;
    case enums::arrangetypes::cascade: ws_send(client, WM_MDICASCADE, MDITILE_SKIPDISABLED); break;
    case enums::arrangetypes::icons: ws_send(client, WM_MDIICONARRANGE); break;
    case enums::arrangetypes::tilehorizontal:
        ws_send(client, WM_MDITILE, MDITILE_HORIZONTAL | MDITILE_SKIPDISABLED);
        break;
    default: ws_send(client, WM_MDITILE, MDITILE_VERTICAL | MDITILE_SKIPDISABLED); break;
    }
    return fn_status(true);
}

Window first_sheet(FN_CTLDATA& window) {
    if (const WsWindow frame = frame_for(window, Sheet); FN_IsOfKind(frame, Frame))
        return object_of(ws_first_child(FN_FrameClient(frame)));
    return object_of(uis_dock_first_sheet(frame_for(window, DockableSheet)));
}

Window next_sheet(FN_CTLDATA& window, OB_OBJECT* object) {
    const FN_CTLREF sheet = FN_ActObjFromInstance(window.context, object);
    if (!sheet)
        return {};
    if (FN_IsOfKind(sheet->hwnd, Sheet) && FN_IsOfKind(frame_for(window, Sheet), Frame))
        return object_of(ws_next_sibling(sheet->hwnd));
    return object_of(uis_dock_next_sheet(sheet->hwnd));
}

} // namespace

uint32_t fnArrangeSheets(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, arrange_sheets);
}

uint32_t fnGetActiveSheet(COB_THIS* ctx, uint32_t) {
    return fn_call_control(
        ctx, [](FN_CTLDATA& window) { return object_of(FN_ActiveSheet(frame_for(window, Sheet))); });
}

uint32_t fnGetFirstSheet(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, first_sheet);
}

uint32_t fnGetNextSheet(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, next_sheet);
}
