// What scripts do with progress bars and track bars.
#include "host/descriptors/fnctlcall.h"
#include "numbers/fields.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"

// The fields of the range aren't written. When one of them is assigned later, follow_range notices
// the difference and starts from the range set here.
uint32_t fnPRSetRange(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t minimum, int16_t maximum) {
        bar.send(PBM_SETRANGE32, minimum, maximum);
        return fn_status(true);
    });
}

uint32_t fnPRStepIt(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar) {
        // A step beyond the maximum starts again from the minimum, so the position has to be asked
        // for and can't be reckoned from the field.
        bar.send(PBM_STEPIT);
        bar.fields().set_integer(fields::hprogressbar::position, bar.send(PBM_GETPOS));
        return fn_status(true);
    });
}

// The field `position` learns of it only with the next step.
uint32_t fnPROffsetPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t offset) {
        bar.send(PBM_DELTAPOS, offset);
        return fn_status(true);
    });
}

// It works because the control is made with TBS_ENABLESELRANGE. Both ends travel in one number, 16
// bits each, and true has the bar painted at once.
uint32_t fnTRSetSelectionRange(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t start, int16_t end) {
        bar.send(TBM_SETSEL, true, ws_pack(start, end));
        return fn_status(true);
    });
}
