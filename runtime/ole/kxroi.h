// The process-wide registry of OLE applications, as the module's loading and unloading call it.
#pragma once

#include <cstdint>

struct OsModule;

uint32_t KXROI_ProcessAttach(OsModule* module);
void KXROI_ProcessDetach(OsModule* module);
