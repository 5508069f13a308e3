// Message boxes.
#pragma once

#include "ws/dialogs/ws_message_box.h"

// As ws_message_box, and owned by the active window.
WsAnswer FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style);

// A wish to quit, which would take the box down at once, waits until the user has answered.
WsAnswer FN_MessageBoxOwnedBy(WsWindow owner, std::u16string_view text, std::u16string_view caption,
                              uint32_t style);
