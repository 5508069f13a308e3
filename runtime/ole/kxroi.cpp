// No thread registers an OLE application yet, so the registry is empty.
#include "ole/kxroi.h"

uint32_t KXROI_ProcessAttach(OsModule*) {
    return 1;
}

void KXROI_ProcessDetach(OsModule*) {}
