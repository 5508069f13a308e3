// The clipboard, which holds a text or a picture. Lines end with CR LF here, whatever the desktop uses.
// Without a display the clipboard is the process's own.
#pragma once

#include <string>
#include <string_view>

class WsSurface;

std::u16string ws_clipboard_text(); // It is empty when there is no text.
void ws_set_clipboard_text(std::u16string_view text);
void ws_set_clipboard_picture(const WsSurface& picture); // It is for other programs: nothing here reads one.
