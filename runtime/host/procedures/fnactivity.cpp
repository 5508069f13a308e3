#include "host/procedures/fnactivity.h"

#include "host/descriptors/fntask.h"
#include "ws/ws_position.h"

static bool is_real_move(const WsMessage& move, WsPoint on_screen, std::optional<WsPoint>* last) {
    if (!move.window || (move.number != WM_MOUSEMOVE && move.number != WM_NCMOUSEMOVE))
        return false;
    const bool something_is_held = move.number == WM_MOUSEMOVE && move.wparam;
    return something_is_held || std::exchange(*last, on_screen) != on_screen;
}

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move) {
    return is_real_move(move, move.point, &ctx->taskinfo->last_mouse_move);
}

bool FN_IsRealCtlMouseMove(COB_THIS* ctx, const WsMessage& move) {
    const WsWindow origin = move.number == WM_MOUSEMOVE ? move.window : 0;
    return is_real_move(move, ws_client_to_screen(origin, ws_unpack_point(move.lparam)),
                        &ctx->taskinfo->last_control_move);
}

void FN_RecordActivityTime(COB_THIS* ctx) {
    if (FN_TASKINFO& task = *ctx->taskinfo; task.idle_timer)
        task.last_activity = ws_tick_ms();
}
