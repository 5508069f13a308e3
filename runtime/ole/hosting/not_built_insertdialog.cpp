#include "kx_trace.h"
#include "ole/hosting/kxroirequests.h"

[[gnu::weak]] int32_t KXOLE_InsertObjectDialog(WsWindow, KXROI_INSERTCHOICE*) {
    constexpr int32_t DIALOG_FAILED = -6004;
    KX_NOT_BUILT_SILENT("the dialog Insert Object");
    return DIALOG_FAILED;
}
