#include "host/windows/fnmessage.h"

#include "h/obhost.h"
#include "shr/text/shr_text.h"
#include "ws/ws_message.h"

#include <cstdio>

std::span<const FN_BUTTON> FN_BoxButtons(uint32_t style) {
    static constexpr struct {
        size_t count;
        FN_BUTTON buttons[3];
    } SETS[] = {
        {1, {FN_BOX_OK}},
        {2, {FN_BOX_OK, FN_BOX_CANCEL}},
        {3, {FN_BOX_ABORT, FN_BOX_RETRY, FN_BOX_IGNORE}},
        {3, {FN_BOX_YES, FN_BOX_NO, FN_BOX_CANCEL}},
        {2, {FN_BOX_YES, FN_BOX_NO}},
        {2, {FN_BOX_RETRY, FN_BOX_CANCEL}},
    };
    const uint32_t index = style & 0xF;
    const auto& set = SETS[index < std::size(SETS) ? index : FN_BOX_OK_ONLY];
    return {set.buttons, set.count};
}

FN_BUTTON FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style) {
    std::fprintf(stderr, "%s\n%s\n", shr_to_bytes(caption, SHR_UTF8).c_str(),
                 shr_to_bytes(text, SHR_UTF8).c_str());
    const std::span<const FN_BUTTON> buttons = FN_BoxButtons(style);
    const uint32_t preferred = style >> 8 & 0xF;
    return buttons[preferred < buttons.size() ? preferred : 0];
}

// A message loop that is told to quit would take the box down at once.
uint32_t rt_show_message(const char16_t* text, const char16_t* caption, bool system_modal) {
    WsMessage quit;
    const bool quits = ws_peek(&quit, WsPeek::Remove, {0, WM_QUIT, WM_QUIT});
    FN_MessageBox(text, caption, system_modal ? FN_BOX_SYSTEM_MODAL : FN_BOX_TASK_MODAL | FN_BOX_STOP_ICON);
    if (quits)
        ws_post_quit(static_cast<int32_t>(quit.wparam));
    return 1;
}
