// Posted messages that carry a text.
#pragma once

#include "ws/ws_message.h"

// As ws_post, with the address of a copy of the text as lparam. Each receiver has a copy of his own, which
// lives until the message has been handled, or else as long as his window.
bool ws_post_text(WsWindow window, uint32_t number, uintptr_t wparam, std::u16string_view text);
