#include "host/windows/fnmessage.h"

#include "h/obhost.h"
#include "ws/ws_input.h"

WsAnswer FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style) {
    return ws_message_box(ws_active_window(), text, caption, style);
}

// A message loop that is told to quit would take the box down at once.
uint32_t rt_show_message(const char16_t* text, const char16_t* caption, bool system_modal) {
    WsMessage quit;
    const bool quits = ws_peek(&quit, WsPeek::Remove, {0, WM_QUIT, WM_QUIT});
    FN_MessageBox(text, caption, system_modal ? MB_SYSTEMMODAL : MB_TASKMODAL | MB_ICONSTOP);
    if (quits)
        ws_post_quit(static_cast<int32_t>(quit.wparam));
    return 1;
}
