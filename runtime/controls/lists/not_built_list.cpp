/*
 * Fills in for list functions that aren't built: each definition is weak, so a strong one of the
 * same name takes its place when linked, and until then a call only reports what it lacks.
 */
#include "controls/lists/fnlist.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_DropDownSetWidth(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the width of a dropped list");
}

[[gnu::weak]] void FN_ListBoxSetHorizontalExtent(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the width of a list");
}

[[gnu::weak]] int32_t FN_ListBoxHitTestAtCursor(FN_CTLDATA& ctl) {
    return KX_NOT_BUILT(ctl.context, "the item of a list box under the pointer", -1);
}
