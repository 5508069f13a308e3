/*
 * Chooses the side of the anchor for a pop-up and keeps it in the work area.
 */
#include "ws/controls/common/ws_drop_down.h"

#include "ws/ws_position.h"
#include "ws/ws_screen.h"

void ws_drop_down(WsWindow popup, const WsRect& anchor, WsSize size, bool align_right) {
    const WsRect screen = ws_work_area_at(anchor);
    const int32_t below = screen.bottom - anchor.bottom;
    // With 100 pixels below and 300 above, a height of 200 opens upwards; with only 80 above it
    // stays below.
    const bool above = size.height > below && anchor.top - screen.top > below;
    const int32_t left = align_right ? anchor.right - size.width : anchor.left;
    const WsPoint corner = {std::max(screen.left, std::min(left, screen.right - size.width)),
                            above ? std::max(screen.top, anchor.top - size.height) : anchor.bottom};
    ws_set_window_pos(popup, WS_TO_TOPMOST, WsRect::at(corner, size), SWP_NOACTIVATE | SWP_SHOWWINDOW);
}
