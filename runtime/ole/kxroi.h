// The process-wide registry of OLE applications, as the module's loading and unloading call it.
#pragma once

#include <cstdint>

struct OsModule;

uint32_t KXROI_ProcessAttach(OsModule* module);
void KXROI_ProcessDetach(OsModule* module);

// The calling thread may use OLE between these two, which nest. Ending what it never began does nothing.
void KXROI_Init();
void KXROI_Term();

class OleThreadScope {
public:
    OleThreadScope() { KXROI_Init(); }
    ~OleThreadScope() { KXROI_Term(); }
    OleThreadScope(const OleThreadScope&) = delete;
    OleThreadScope& operator=(const OleThreadScope&) = delete;

    static bool entered();
};
