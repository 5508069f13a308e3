// Message boxes.
#pragma once

#include "ws/dialogs/ws_message_box.h"

// As ws_message_box, and owned by the active window.
WsAnswer FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style);
