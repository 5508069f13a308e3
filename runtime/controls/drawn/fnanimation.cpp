/*
 * Keeps a child player inside the control's window and loads the clip that the class data names.
 * Initialising first stops and closes the old clip, then reuses the player if its window still
 * exists or creates one, and opens the new clip last.
 */
#include "controls/drawn/fnanimation.h"

#include "host/descriptors/fnclassdata.h"
#include "host/run/fnsession.h"
#include "host/windows/fnrelatives.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/ws_position.h"

namespace {

// The player is always visible, so that it shows whenever the control does.
uint32_t player_style(FN_CTLDATA& ctl) {
    const auto& data = ctl.data<FN_ANIMATION_DATA>();
    return WS_CHILD | WS_VISIBLE | (ws_style(ctl.hwnd) & WS_DISABLED) |
           (data.transparent ? ACS_TRANSPARENT : 0) |
           (data.auto_play && FN_RtActive(ctl.context) ? ACS_AUTOPLAY : 0);
}

void open_clip(FN_CTLDATA& ctl) {
    auto& state = ctl.state<FN_ANIMATION_STATE>();
    // Hence a copy: original_size is still the value that belonged to this clip, whatever the
    // event's script does to the class data.
    const FN_ANIMATION_DATA data = ctl.data<FN_ANIMATION_DATA>(); // A clip that starts fires an event.
    if (ws_send(state.player, ACM_OPEN, 0, ws_address(data.name.c_str())))
        state.size = ws_client_rect(state.player).size();
    if (data.original_size)
        return;
    // From here the player fills the control and centres the clip, so the recorded size is the
    // control's, even when opening failed.
    state.size = ws_window_rect(ctl.hwnd).size();
    ws_set_style(state.player, ws_style(state.player) | ACS_CENTER);
    ws_set_window_pos(state.player, 0, WsRect::of(state.size),
                      SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

} // namespace

void FN_AnimationInit(FN_CTLDATA& ctl) {
    FN_AnimationRelease(ctl);
    WsWindow& player = ctl.state<FN_ANIMATION_STATE>().player;
    if (ws_is_window(player)) {
        // Setting the whole style also drops the ACS_CENTER that an earlier open_clip added.
        ws_set_style(player, player_style(ctl));
    } else {
        player = ws_create_window({.class_name = WS_ANIMATE_CLASS,
                                   .style = player_style(ctl),
                                   .rect = WsRect::of(ws_window_rect(ctl.hwnd).size()),
                                   .parent = ctl.hwnd});
    }
    ctl.state<FN_ANIMATION_STATE>().name = ctl.data<FN_ANIMATION_DATA>().name;
    if (!ctl.data<FN_ANIMATION_DATA>().name.empty())
        open_clip(ctl);
    FN_CtlSetTip(ctl, ctl.data<FN_ANIMATION_DATA>().tip);
}

void FN_AnimationRelease(FN_CTLDATA& ctl) {
    auto& state = ctl.state<FN_ANIMATION_STATE>();
    ws_send(state.player, ACM_STOP);
    // ACM_OPEN without a name closes the clip.
    ws_send(state.player, ACM_OPEN);
    state.size = {};
}
