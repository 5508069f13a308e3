// Where a window is: its place, size and rank among its siblings, whether it is shown, and the mapping of
// points.
//
// A window's own coordinates count from the top left corner of its client area. With WS_EX_LAYOUTRTL they
// count from the top right one, leftwards: that holds for mapped points, mouse messages and the places of
// children, but not for painting.
#pragma once

#include "ws/ws_window.h"

// --- Asking ------------------------------------------------------------------------------------------------

WsRect ws_window_rect(WsWindow window);    // on the screen
WsRect ws_rect_in_parent(WsWindow window); // as it was given; a top-level window's is on the screen
WsRect ws_client_rect(WsWindow window);    // Its origin is 0, 0.
WsRect
ws_client_screen_rect(WsWindow window); // The same on the screen: add its origin to a point of painting.

// The window 0 stands for the screen.
WsPoint ws_client_to_screen(WsWindow window, WsPoint point);
WsPoint ws_screen_to_client(WsWindow window, WsPoint point);
WsPoint ws_map_point(WsWindow from, WsWindow to, WsPoint point);
WsRect ws_map_rect(WsWindow from, WsWindow to, const WsRect& rect); // Its left stays the smaller side.

// The window that a click at this point of the screen would reach; 0 where there is none of this process.
WsWindow ws_window_at(WsPoint point);

// The rectangle that a window with these styles needs round that client area.
WsRect ws_frame_round(const WsRect& client, uint32_t style, uint32_t ex_style, bool has_menu = false);

// --- Moving ------------------------------------------------------------------------------------------------

constexpr uint32_t SWP_NOSIZE = 0x0001;
constexpr uint32_t SWP_NOMOVE = 0x0002;
constexpr uint32_t SWP_NOZORDER = 0x0004;
constexpr uint32_t SWP_NOREDRAW = 0x0008;
constexpr uint32_t SWP_NOACTIVATE = 0x0010;
constexpr uint32_t SWP_FRAMECHANGED = 0x0020;
constexpr uint32_t SWP_SHOWWINDOW = 0x0040; // Neither this nor the next sends WM_SHOWWINDOW.
constexpr uint32_t SWP_HIDEWINDOW = 0x0080;
constexpr uint32_t SWP_NOCOPYBITS = 0x0100;
constexpr uint32_t SWP_NOSENDCHANGING = 0x0400;
constexpr uint32_t SWP_NOCLIENTSIZE = 0x0800; // WM_WINDOWPOSCHANGED tells with this and the next what stayed.
constexpr uint32_t SWP_NOCLIENTMOVE = 0x1000;
constexpr uint32_t SWP_DEFERERASE = 0x2000;
constexpr uint32_t SWP_STATECHANGED = 0x8000; // The window is being minimised, maximised or restored.

// In place of the sibling behind which a window goes one can say:
constexpr WsWindow WS_TO_TOP = 0;
constexpr WsWindow WS_TO_BOTTOM = 1;
constexpr WsWindow WS_TO_TOPMOST = -1;
constexpr WsWindow WS_TO_NOT_TOPMOST = -2;

struct WsWindowPos {
    WsWindow window = 0;
    WsWindow behind = WS_TO_TOP;
    WsRect rect = {}; // in the parent
    uint32_t flags = 0;
};

// The record of WM_GETMINMAXINFO, which windows with a caption or a sizing frame get.
struct WsMinMax {
    WsPoint reserved;
    WsSize max_size; // This and the next are for the maximised window.
    WsPoint max_position;
    WsSize min_track_size; // This and the next bound every other size.
    WsSize max_track_size;
};

// Sends WM_WINDOWPOSCHANGING and, if anything changes, WM_WINDOWPOSCHANGED. Coordinates are cut to 16 bits'
// range, and a negative size is 0.
bool ws_set_window_pos(WsWindow window, WsWindow behind, const WsRect& rect, uint32_t flags);

bool ws_move_window(WsWindow window, const WsRect& rect, bool redraw = true);
bool ws_bring_to_top(WsWindow window); // It also activates a top-level window or a sheet.
bool ws_frame_changed(WsWindow window);

// Puts a window into the middle of its parent's client area, or of the work area.
bool ws_center_window(WsWindow window);

// --- Showing -----------------------------------------------------------------------------------------------

enum WsShowCommand : uint32_t {
    SW_HIDE = 0,
    SW_SHOWNORMAL = 1, // A hidden window with WS_MINIMIZE or WS_MAXIMIZE opens so; a visible one is restored.
    SW_SHOWMINIMIZED = 2,
    SW_SHOWMAXIMIZED = 3,
    SW_MAXIMIZE = 3,
    SW_SHOWNOACTIVATE = 4,
    SW_SHOW = 5,
    SW_MINIMIZE = 6,
    SW_SHOWNA = 8, // as SW_SHOW, but nothing is activated
    SW_RESTORE = 9,
    SW_SHOWDEFAULT = 10,
};

// Sends WM_SHOWWINDOW when the window's own visibility changes. The result tells whether it was visible
// before.
bool ws_show_window(WsWindow window, uint32_t command);

bool ws_is_visible(WsWindow window); // It has WS_VISIBLE, and so have all its ancestors.
bool ws_is_minimized(WsWindow window);
bool ws_is_maximized(WsWindow window);

// The rectangle in the parent that the window has when it is neither minimised nor maximised.
WsRect ws_normal_rect(WsWindow window);
bool ws_set_normal_rect(WsWindow window, const WsRect& rect);

// How much of a top-level window with WS_EX_LAYERED covers what lies behind it.
bool ws_set_window_opacity(WsWindow window, uint8_t opacity);
uint8_t ws_window_opacity(WsWindow window);

// Shows or hides the window at once. The effect is only remembered.
constexpr uint32_t AW_HIDE = 0x10000;
constexpr uint32_t AW_ACTIVATE = 0x20000;
struct WsAnimation {
    uint32_t ms = 0;
    uint32_t flags = 0;
};
bool ws_animate_window(WsWindow window, WsAnimation animation);
WsAnimation ws_last_animation(WsWindow window);
