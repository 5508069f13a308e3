/*
 * Weak definitions that give way at link time to strong ones of the same functions.
 */
#include "builtins/dde/fndde.h"
#include "kx_trace.h"

[[gnu::weak]] void FN_DdeOnMessage(FN_CTLDATA&, const WsMessage&) {
    KX_NOT_BUILT_SILENT("the messages of data exchange");
}

[[gnu::weak]] void FN_DdeTerminateAll(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("ending conversations");
}
