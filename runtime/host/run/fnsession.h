// The window system of a process and of its sessions. What the kernel calls of it stands in h/obhost.h.
#pragma once

#include "h/obhost.h"

uint32_t FN_DllAttach(OsModule* module);
uint32_t FN_DllDetach(OsModule* module);
KX_API uint32_t FN_MinimumVersion(OsModule* executable); // 1: every system that loads the engine will do

KX_API void FN_Uninit(COB_THIS* ctx); // ends what FN_Init has made

// A session without window state can be asked too.
KX_API OB_OBJECT* FN_GetApplicationObInst(COB_THIS* ctx);
KX_API uint32_t FN_RtActive(COB_THIS* ctx); // 1 while the application object is there
