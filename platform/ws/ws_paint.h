// Painting. Every top-level window has one surface, on which it and all its descendants draw. A window has an
// update region, and gets WM_PAINT from the queue until that is empty: parents first, then their children
// from the bottom up. What was drawn reaches the screen when the thread has nothing more to paint.
//
// Rectangles and regions here are in the client area, counted from its top left corner.
#pragma once

#include "ws/draw/ws_dc.h"
#include "ws/ws_window.h"

// --- The update region -------------------------------------------------------------------------------------

constexpr uint32_t RDW_INVALIDATE = 0x0001;
constexpr uint32_t RDW_ERASE = 0x0004;
constexpr uint32_t RDW_VALIDATE = 0x0008;
constexpr uint32_t RDW_NOCHILDREN = 0x0040;
constexpr uint32_t RDW_ALLCHILDREN = 0x0080; // Without either, children count unless WS_CLIPCHILDREN is set.
constexpr uint32_t RDW_UPDATENOW = 0x0100;
constexpr uint32_t RDW_FRAME = 0x0400;

// Without a region it is the whole window.
bool ws_redraw_window(WsWindow window, uint32_t flags);
bool ws_redraw_window(WsWindow window, const WsRegion& region, uint32_t flags);

enum class WsErase { No, Yes };
bool ws_invalidate(WsWindow window, WsErase erase = WsErase::Yes);
bool ws_invalidate(WsWindow window, const WsRegion& region, WsErase erase = WsErase::Yes);
bool ws_invalidate_frame(WsWindow window); // only what is not the client area

WsRect ws_update_rect(WsWindow window); // the bounds of the update region

// Paints now what is invalid of the window and its descendants, and shows it.
bool ws_update_window(WsWindow window);

// What default processing does with WM_SETREDRAW. While it is off, nothing of the window and its descendants
// becomes invalid or is painted; when it comes on again, all of it is invalid.
void ws_set_redraw(WsWindow window, bool on);
bool ws_redraw_is_on(WsWindow window);

// Moves what is shown in an area, and makes invalid what that uncovers. The first form takes the whole client
// area and moves the children along, which get WM_MOVE.
bool ws_scroll_window(WsWindow window, WsPoint by);
bool ws_scroll_area(WsWindow window, const WsRect& area, WsPoint by);

// --- Device contexts ---------------------------------------------------------------------------------------
// They are clipped to what is visible of the window at the moment when they are made.

// The answer to WM_PAINT, for as long as it lives. It empties the update region, has the frame painted and
// the background erased where that is due, and gives a DC that is clipped to what the region was.
class WsPaint {
public:
    explicit WsPaint(WsWindow window);

    WsDc dc() const { return dc_; }
    const WsRect& rect() const { return rect_; } // It is empty when there is nothing to paint.

private:
    WsOwned dc_;
    WsRect rect_;
};

// For drawing at any other time, and for measuring. The first is for the client area; the second is for the
// whole window and counts from its corner. A hidden window, or 0, gives a DC that draws nothing.
WsOwned ws_client_dc(WsWindow window);
WsOwned ws_window_dc(WsWindow window);

// Shows at once what the calling thread has drawn. Retrieving messages does so too.
void ws_flush();

// --- Printing ----------------------------------------------------------------------------------------------

// Has the window draw itself into a DC by WM_PRINT, as the PRF_... flags say. With PRF_NONCLIENT the window's
// corner lies at the viewport origin, else that of its client area. WM_PRINTCLIENT always counts from the
// latter.
void ws_print_window(WsWindow window, WsDc dc, uint32_t flags);

// The same for the visible children, from the bottom up, with the origin at the window's client area.
void ws_print_children(WsWindow window, WsDc dc, uint32_t flags);
