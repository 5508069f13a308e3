// What scripts do with an animation. Frames count from 0.
#include "controls/drawn/fnanimation.h"
#include "host/descriptors/fnctlcall.h"
#include "ws/controls/animation/ws_animate.h"

namespace {

// With -1 it plays to the last frame, and for ever.
int16_t play(FN_CTLDATA& ctl, int32_t from, int32_t to, int32_t repeat) {
    const bool in_range =
        from >= 0 && std::min(to, repeat) >= -1 && std::max({from, to, repeat}) <= UINT16_MAX;
    return fn_status(in_range &&
                     ws_send(ctl.state<FN_ANIMATION_STATE>().player, ACM_PLAY, repeat, ws_pack(from, to)));
}

} // namespace

uint32_t fnPlayAnimation(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, play);
}

uint32_t fnSeekAnimation(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl, int16_t frame) { return play(ctl, frame, frame, 1); });
}

uint32_t fnStopAnimation(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) {
        return fn_status(ws_send(ctl.state<FN_ANIMATION_STATE>().player, ACM_STOP));
    });
}
