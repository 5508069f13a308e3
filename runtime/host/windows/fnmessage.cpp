#include "host/windows/fnmessage.h"

#include "h/obhost.h"
#include "shr/text/shr_text.h"
#include "ws/ws_input.h"
#include "ws/ws_screen.h"

#include <cstdio>

WsAnswer FN_MessageBoxOwnedBy(WsWindow owner, std::u16string_view text, std::u16string_view caption,
                              uint32_t style) {
    WsMessage quit; // It would end the box at once.
    const bool quits = ws_user_is_present() && ws_peek(&quit, WsPeek::Remove, {0, WM_QUIT, WM_QUIT});
    const WsAnswer answer = ws_message_box(owner, text, caption, style);
    if (quits)
        ws_post_quit(static_cast<int32_t>(quit.wparam));
    return answer;
}

WsAnswer FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style) {
    return FN_MessageBoxOwnedBy(ws_active_window(), text, caption, style);
}

// An error always goes to standard error. Where nobody is present, the box writes it there.
uint32_t rt_show_message(const char16_t* text, const char16_t* caption, bool system_modal) {
    if (ws_user_is_present())
        std::fprintf(stderr, "%s\n%s\n", shr_to_utf8(caption).c_str(), shr_to_utf8(text).c_str());
    FN_MessageBox(text, caption, system_modal ? MB_SYSTEMMODAL : MB_TASKMODAL | MB_ICONSTOP);
    return 1;
}
