// No thread registers an OLE application yet, so the registry is empty.
#include "ole/kxroi.h"

#include "kx_trace.h"

uint32_t KXROI_ProcessAttach(OsModule*) {
    KX_NOT_BUILT_SILENT("making the registry of OLE applications");
    return 1;
}

void KXROI_ProcessDetach(OsModule*) {
    KX_NOT_BUILT_SILENT("ending the registry of OLE applications");
}

static thread_local uint32_t uses = 0;

void KXROI_Init() {
    ++uses;
}

void KXROI_Term() {
    if (uses)
        --uses;
}

bool OleThreadScope::entered() {
    return uses;
}
