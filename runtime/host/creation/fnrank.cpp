// The rank of controls among their siblings. A window hides what lies beneath it, and a group box is as large
// as all that it frames.
#include "host/creation/fncontrol.h"
#include "numbers/classes.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_position.h"

#include <algorithm>

namespace {

// Controls that are being created aren't in the registry yet, so the window is asked.
bool is_group_box(WsWindow window) {
    return (ws_style(window) & BS_TYPEMASK) == BS_GROUPBOX && ws_is_of_class(window, WS_BUTTON_CLASS);
}

bool frames(WsWindow box, WsWindow other) {
    const WsRect outer = ws_rect_in_parent(box);
    const WsRect inner = ws_rect_in_parent(other);
    return outer != inner && outer.contains(inner);
}

// The sibling behind which a control goes that is to lie behind another one, or at the bottom. The border
// lies behind the last sibling that isn't a box; for a box the smaller ones that it frames count too.
WsWindow within_border(const FN_CTLDATA& ctl, WsWindow behind) {
    const bool is_box = ctl.is(classes::groupbox);
    std::vector<WsWindow> upwards = ws_children(ws_parent(ctl.hwnd));
    std::ranges::reverse(upwards);
    const auto last = std::ranges::find_if(upwards, [&](WsWindow other) {
        return other != ctl.hwnd && (!is_group_box(other) || (is_box && frames(ctl.hwnd, other)));
    });
    const WsWindow border = last == upwards.end() ? WS_TO_TOP : *last;
    const auto wanted = std::ranges::find(upwards, behind);
    const bool is_sibling = wanted != upwards.end();
    return behind == WS_TO_BOTTOM || (is_sibling && is_box != (wanted < last)) ? border : behind;
}

} // namespace

bool FN_CtlRank(FN_CTLDATA& ctl, WsWindow behind) {
    if (behind != WS_TO_TOP && ws_style(ctl.hwnd) & WS_CHILD)
        behind = within_border(ctl, behind);
    return ws_set_window_pos(ctl.hwnd, behind, {}, SWP_NOSIZE | SWP_NOMOVE);
}

void FN_CtlComeForward(FN_CTLDATA& ctl) {
    if (!ctl.is(classes::groupbox))
        FN_CtlRank(ctl, WS_TO_TOP);
}
