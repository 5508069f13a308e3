#include "controls/richtext/fnrichtext.h"
#include "os/os_module.h"

#include <atomic>

static std::atomic<OsModule*> loaded;

void FN_RtcLoad() {
    if (loaded)
        return;
    OsModule* module = os_module_load_placed(u"kxrtc126.dll");
    if (OsModule* none = nullptr; !loaded.compare_exchange_strong(none, module))
        os_module_release(module); // Another session has been quicker.
}

void FN_RtcUnload() {
    os_module_release(loaded.exchange(nullptr));
}

OsModule* FN_RtcModule() {
    return loaded;
}

void FN_RTCRBSetInstHandle(OsModule* module) {
    if (module)
        loaded = module;
}
