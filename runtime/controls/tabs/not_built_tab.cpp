#include "controls/tabs/fntab.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_TabInsertPage(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("tab pages");
}

[[gnu::weak]] void FN_TabResize(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("placing tab pages");
}
