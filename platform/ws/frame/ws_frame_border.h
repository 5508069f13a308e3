// The border between the core of the window layer and the code of frames, scroll bars and menus. Nothing
// outside the layer includes it. No lock is held in any of these calls.
#pragma once

#include "ws/ws_position.h"

#include <memory>
#include <typeindex>

// --- What the core asks of the frame -----------------------------------------------------------------------

// Default processing offers every message here first, and goes on by itself when there is no answer. The
// frame's are: WM_NCCALCSIZE, WM_NCHITTEST, WM_NCPAINT, WM_NCACTIVATE, the WM_NC... messages of the mouse,
// WM_SYSCOMMAND, the keys that open menus or close the window, and WM_SETCURSOR over a sizing edge. It may
// look at others, as at WM_NCCREATE for the menu. The core sends WM_NCCALCSIZE only to a window that has a
// size, and WM_NCPAINT when the frame is invalid; a new text, icon or focus makes it so.
std::optional<intptr_t> ws_frame_default(const WsMessage& message);

// Draws all that is not the client area, for WM_PRINT. The DC counts from the window's corner.
void ws_paint_frame(WsWindow window, WsDc dc);

// The pointer, last reported over this frame, is no longer there.
void ws_frame_pointer_left(WsWindow window);

// The user has clicked, turned the wheel or pressed what isn't reported, or another window has become active.
// If he holds Alt or F10, its release won't open the menu.
void ws_frame_forget_menu_key();

// --- What the core gives the frame -------------------------------------------------------------------------

// A window keeps one object of each type for the parts of the layer. It goes after WM_NCDESTROY or with the
// thread, so its destructor sends nothing. The core doesn't guard its members. Null for a dead window, and
// without `make` for one that has none.
std::shared_ptr<void> ws_attachment(WsWindow window, std::type_index type, std::shared_ptr<void> (*make)());

template <typename State>
std::shared_ptr<State> ws_attached(WsWindow window) {
    const auto make = []() -> std::shared_ptr<void> {
        return std::make_shared<State>();
    };
    return std::static_pointer_cast<State>(ws_attachment(window, typeid(State), make));
}

template <typename State>
std::shared_ptr<State> ws_attached_if_any(WsWindow window) {
    return std::static_pointer_cast<State>(ws_attachment(window, typeid(State), nullptr));
}

void ws_set_style_bits(WsWindow window, uint32_t bits, bool on); // It sends no WM_STYLECHANGED.

WsMinMax ws_min_max(WsWindow window); // The usual limits, as WM_GETMINMAXINFO leaves them.

// A minimised child has this size. The core finds it a free place along the bottom of its parent.
constexpr WsSize WS_MINIMIZED_SIZE = {160, 26};

WsIcon ws_caption_icon(WsWindow window); // the small one, else the big one, else that of the class

// Sends WM_CANCELMODE to the window that has the capture, and takes the capture away.
void ws_cancel_capture();

// Hands the drag of a top-level window's caption or edge to the desktop, and counts the left button as
// released. With false the caller runs a loop of his own, under the capture. While a thread has the capture,
// the mouse is reported to it from all over the screen.
bool ws_begin_desktop_drag(WsWindow window, WsHit part);
