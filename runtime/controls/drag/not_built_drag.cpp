#include "controls/drag/fndrag.h"
#include "kx_trace.h"

[[gnu::weak]] bool FN_DragCleanup(WsWindow) {
    KX_NOT_BUILT_SILENT("ending a drag");
    return false;
}
