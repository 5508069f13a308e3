// The clipboard, which holds a text or a picture. Lines end with CR LF here, whatever the desktop uses. A
// text may come with the RTF of its formatting, and whoever pastes takes the form that he can read. Without a
// display the clipboard is the process's own.
#pragma once

#include <string>
#include <string_view>

class WsSurface;

std::u16string ws_clipboard_text(); // A text that isn't there is empty.
std::string ws_clipboard_rtf();
std::string ws_clipboard_picture(); // a PNG file
void ws_set_clipboard_text(std::u16string_view text, std::string rtf = {});
void ws_set_clipboard_picture(const WsSurface& picture);
