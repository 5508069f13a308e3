/*
 * Weak fallbacks for dragging, which give way at link time to ordinary definitions of the same
 * functions. Their answers amount to there being no drag: false where a bool is returned, null for
 * the source.
 */
#include "controls/drag/fndrag.h"
#include "kx_trace.h"

[[gnu::weak]] void FN_DragIconChanged(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("drag and drop");
}

[[gnu::weak]] bool FN_DragCleanup(WsWindow) {
    KX_NOT_BUILT_SILENT("ending a drag");
    return false;
}

[[gnu::weak]] bool FN_CtlDragAuto(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("dragging controls");
    return false;
}

// This one hands the control's context to the trace; the others use the silent macro, which gets
// only the feature's name.
[[gnu::weak]] void FN_DragBegin(const FN_CTLDATA& ctl, WsPoint) {
    KX_NOT_BUILT(ctl.context, "dragging controls", false);
}

[[gnu::weak]] bool FN_DragMove(const FN_CTLDATA&, WsPoint) {
    KX_NOT_BUILT_SILENT("dragging controls");
    return false;
}

[[gnu::weak]] void FN_DragEnd(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("dragging controls");
}

[[gnu::weak]] void FN_DragAbort(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("dragging controls");
}

[[gnu::weak]] void FN_DragCheckCapture(const FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("dragging controls");
}

[[gnu::weak]] FN_CTLREF FN_DragSource(COB_THIS*) {
    KX_NOT_BUILT_SILENT("dragging controls");
    return nullptr;
}
