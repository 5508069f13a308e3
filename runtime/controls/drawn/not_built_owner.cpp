#include "controls/drawn/fnowner.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_OwnerInit(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the set-up of drawn controls");
}

[[gnu::weak]] void FN_OwnerFree(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the release of drawn controls");
}
