#include "controls/tabs/fntab.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_TabUpdatePage(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("tab pages");
}

[[gnu::weak]] void FN_TabCreateAllPages(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("tab pages");
}

[[gnu::weak]] void FN_TabInsertPage(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("tab pages");
}

[[gnu::weak]] void FN_TabResize(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("placing tab pages");
}

[[gnu::weak]] int32_t FN_TabHitTestAtCursor(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("tab pages");
    return -1;
}

[[gnu::weak]] void FN_TabSelChange(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("tab pages");
}

[[gnu::weak]] bool FN_TabSetCurSel(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("tab pages");
    return false;
}
