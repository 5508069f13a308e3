// What scripts do with progress bars and track bars.
#include "controls/fnctlcall.h"
#include "host/descriptors/fnclassdata.h"
#include "numbers/fields.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"

using Bar = fields::hprogressbar;

uint32_t fnPRSetRange(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t minimum, int16_t maximum) {
        auto& range = bar.data<FN_RANGE_DATA>();
        range = {minimum, maximum, range.position};
        bar.send(PBM_SETRANGE, 0, ws_pack(minimum, maximum));
        return fn_status(true);
    });
}

// Past either end the position begins again.
uint32_t fnPRStepIt(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar) {
        bar.send(PBM_STEPIT);
        auto& range = bar.data<FN_RANGE_DATA>();
        range.position += bar.fields().integer(Bar::setstep);
        if (range.position > range.maximum)
            range.position -= range.maximum;
        else if (range.position < range.minimum)
            range.position += range.maximum;
        bar.fields().set_integer(Bar::position, range.position);
        return fn_status(true);
    });
}

// The field `position` learns of it only with the next step.
uint32_t fnPROffsetPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t offset) {
        bar.send(PBM_DELTAPOS, offset);
        int32_t& position = bar.data<FN_RANGE_DATA>().position;
        position = static_cast<int16_t>(position + offset);
        return fn_status(true);
    });
}

uint32_t fnTRSetSelectionRange(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& bar, int16_t start, int16_t end) {
        bar.send(TBM_SETSEL, true, ws_pack(start, end));
        return fn_status(true);
    });
}
