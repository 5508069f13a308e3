// Another window or program can take the focus from who is typing, as an alarm or a message box does. When it
// comes back, a field that reads what is typed as a whole lets him go on where he was.
#pragma once

#include "ws/ws_window.h"

// Whether the focus goes there, or comes from there, by such an interruption. 0 stands for another program.
inline bool ws_is_interruption(WsWindow field, WsWindow other) {
    return ws_top_level(other) != ws_top_level(field);
}
