// Windows drawn into a DC that isn't theirs. Neither the update region nor the state of redrawing counts.
#include "ws/core/ws_core.h"

namespace {

constexpr uint32_t WHOLE_WINDOW = PRF_NONCLIENT | PRF_CLIENT | PRF_ERASEBKGND | PRF_CHILDREN;

// Where the client area begins, from the window's corner.
WsPoint client_offset(WsWindow window) {
    return ws_with(window, &WsWindowRecord::client).origin();
}

// What a window's parent lets be seen of it, on the screen.
WsRect seen_part(const WsWindowRecord& window) {
    const WsRect whole = ws_screen_rect(window);
    return window.parent ? whole.intersected(ws_screen_room(window)) : whole;
}

// Prints other windows, from the bottom up, where they lie as seen from a window's client area.
void print_others(WsWindow window, std::span<const WsWindow> others, WsDc dc, uint32_t flags) {
    for (auto other = others.rbegin(); other != others.rend(); ++other) {
        const WsPoint origin = ws_client_screen_rect(window).origin();
        const WsRect seen = ws_with(*other, seen_part).moved(-origin);
        if (!(ws_style(*other) & WS_VISIBLE) || !ws_rect_visible(dc, seen))
            continue;
        const WsSavedDc saved(dc);
        ws_intersect_clip(dc, seen);
        ws_offset_viewport_origin(dc, ws_window_rect(*other).origin() - origin);
        ws_print_window(*other, dc, WHOLE_WINDOW | (flags & PRF_WITHOUT_TEXT));
    }
}

} // namespace

void ws_print_window(WsWindow window, WsDc dc, uint32_t flags) {
    ws_send(window, WM_PRINT, dc, flags);
}

void ws_print_children(WsWindow window, WsDc dc, uint32_t flags) {
    if (!ws_is_window(window))
        return;
    const WsSavedDc saved(dc);
    if (!(flags & PRF_NONCLIENT))
        ws_intersect_clip(dc, ws_client_rect(window)); // Its edges go with its frame.
    print_others(window, ws_children(window), dc, flags);
}

void ws_print_parts(WsWindow window, WsDc dc, uint32_t flags, const std::function<void()>& print_client) {
    if (flags & PRF_CHECKVISIBLE && !ws_is_visible(window))
        return;
    if (flags & PRF_NONCLIENT) {
        const WsSavedDc saved(dc);
        ws_exclude_clip(dc, ws_client_rect(window));
        ws_offset_viewport_origin(dc, -client_offset(window));
        ws_paint_frame(window, dc);
    }
    {
        const WsSavedDc saved(dc);
        ws_intersect_clip(dc, ws_client_rect(window));
        if (flags & PRF_ERASEBKGND)
            ws_send(window, WM_ERASEBKGND, dc);
        if (flags & PRF_CLIENT && print_client)
            print_client();
    }
    if (flags & PRF_CHILDREN)
        ws_print_children(window, dc, flags);
    if (flags & PRF_OWNED) {
        std::vector<WsWindow> owned = ws_children(0);
        std::erase_if(owned, [=](WsWindow other) { return ws_owner(other) != window; });
        print_others(window, owned, dc, flags);
    }
}

void ws_default_print(WsWindow window, WsDc dc, uint32_t flags) {
    const WsSavedDc saved(dc);
    if (flags & PRF_NONCLIENT)
        ws_offset_viewport_origin(dc, client_offset(window));
    ws_print_parts(window, dc, flags,
                   [=] { ws_send(window, WM_PRINTCLIENT, dc, PRF_CLIENT | (flags & PRF_WITHOUT_TEXT)); });
}
