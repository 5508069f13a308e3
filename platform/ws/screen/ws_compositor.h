// The layer's side of the border to the display: it keeps the display up to date with the top-level windows,
// and turns what the display reports into input. For the folders core and screen alone.
#pragma once

#include "ws/core/ws_state.h"

// Not under the lock. The first call opens the desktop, or else the screen in memory.
void ws_open_display();

// The rest of this group needs the lock.
WsDisplay* ws_display(); // null until it is open
// Whether there is anybody to see the windows: a user or a test. For others nothing is drawn, but all
// messages come as ever.
bool ws_is_seen();
WsScale ws_display_scale();                   // what makes pixels of its dots, and dots of pixels
void ws_tell_display(WsWindowRecord& window); // of whatever has changed; nothing for a child
void ws_fit_picture(WsWindowRecord& window);  // The desktop may show more or fewer dots of the same pixels.
void ws_tell_display_order(WsWindow raised = 0, bool desktop_knows = false);
void ws_tell_display_icon(const WsWindowRecord& window);
void ws_note_lost_display(); // From now on there is no user.

// While a test's display stands in, it has all the windows. Null ends that.
void ws_substitute_display(std::shared_ptr<WsDisplay> display);

WsDisplayEvents& ws_display_events();
void ws_forget_click(); // The next click is a first one.

// What becomes of a modal loop that has nothing to do.
enum class WsIdleLoop { Waits, GoesOn, GivesUp };
WsIdleLoop ws_idle_loop();
