// An edit that lies over a part of a control for a while: an item's label, or the text of a date picker.
// Enter, Tab and the loss of the focus accept what it holds, and Escape cancels. Tab and the letters of other
// controls lead on from the control.
#pragma once

#include "ws/ws_control.h"

#include <functional>

// It is a member of the control.
class WsInlineEditor {
public:
    using Done = std::function<void(const char16_t* text)>; // The text is null when the user has cancelled.

    // It gives the edit, which has the focus and all its text selected. The place is as the control paints.
    // `done` is called once, when the edit has gone, unless the control goes first.
    WsWindow open(const WsControl& control, const WsRect& place, std::u16string_view text, uint32_t style,
                  Done done);
    void close(bool accept);
    WsWindow window() const { return edit_; }

private:
    static intptr_t procedure(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam);

    WsWindow edit_ = 0;
    Done done_;
};
