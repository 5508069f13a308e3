/*
 * Tells real mouse moves from repeated ones, by the last point kept in the task info.
 */
#include "host/run/fntask.h"
#include "host/windows/fnactobj.h"
#include "kx_trace.h"

#include <utility>

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move) {
    constexpr uintptr_t BUTTONS = 0x13; // left, right, middle
    // The new point is stored in either case, before the buttons are looked at.
    return std::exchange(ctx->taskinfo->last_mouse_move, move.point) != move.point || move.wparam & BUTTONS;
}

bool FN_TranslateMessage(COB_THIS*, const WsMessage&) {
    KX_NOT_BUILT_SILENT("accelerators, and the characters of keys");
    return false;
}
