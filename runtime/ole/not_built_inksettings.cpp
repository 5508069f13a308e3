/*
 * Weak fallback that answers with a null Ink host unless an ordinary definition is linked.
 */
#include "ole/fninksettings.h"

#include "kx_trace.h"

[[gnu::weak]] CKXInkBase* FN_InkHostOf(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the components of Ink controls");
    return {};
}
