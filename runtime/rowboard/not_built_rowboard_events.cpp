/*
 * Weak definitions for the event side of the row engine, each giving way to a strong one at link
 * time. They report silently, change no argument and answer null or 0.
 */
#include "rowboard/fnrowboard.h"

#include "kx_trace.h"

[[gnu::weak]] const intptr_t* FN_RowboardEventRecord(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
    // Null is the header's sign that no event is being reported, so callers must test it before
    // reading arguments.
    return nullptr;
}

[[gnu::weak]] void FN_RowboardSetActionCode(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] int32_t FN_RowboardGetPointerRowObject(FN_CTLDATA&, RootHolder*) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
    // The holder that the caller passed isn't written, so it keeps what it held before the call.
    return 0;
}

[[gnu::weak]] void FN_RowboardReleaseObject(COB_THIS*, RootHolder) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetBkColor(FN_CTLDATA&, FN_COLOR) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}
