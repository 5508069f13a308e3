#include "host/run/kxmodule.h"

#include "host/run/fnsession.h"
#include "ole/kxroi.h"
#include "os/os_module.h"

static OsModule* instance = nullptr; // while attached

// Globals with constructors or destructors may not be there yet, or no longer, when these two run.
[[gnu::constructor]] static void load() {
    kx_attach();
}

[[gnu::destructor]] static void unload() {
    kx_detach();
}

void kx_attach() {
    if (instance)
        return;
    instance = os_module_self();
    os_module_release(instance); // a module that holds itself is never unloaded
    if (FN_DllAttach(instance))
        KXROI_ProcessAttach(instance);
}

void kx_detach() {
    if (!instance)
        return;
    KXROI_ProcessDetach(instance);
    FN_DllDetach(instance);
    instance = nullptr;
}

OsModule* vmGetInstance() {
    return instance;
}

void WEP(uint32_t) {}

uint32_t KXX_GetVersion() {
    return 0x10A00;
}
