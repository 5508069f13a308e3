// What the engine does for the process as a whole.
#pragma once

#include "kx_export.h"

#include <cstdint>

struct OsModule;

// The window system comes first, then the OLE registry; detaching goes the other way. Called when the module
// is loaded and unloaded; a second call does nothing.
void kx_attach();
void kx_detach();

KX_API OsModule* vmGetInstance(); // the engine's module, for resources; null while detached
KX_API void WEP(uint32_t reason); // does nothing; some programs look for it

// Extension modules have one too; above 65535 it says that their texts are UTF-16.
KX_API uint32_t KXX_GetVersion();
