// What the kernel needs of reflection and of the native interface.
#pragma once

#include "kx_context.h"

struct KXIClassDef;

// The group's classes are about to change or to leave, so the session lets go of its definitions of them.
void ob_drop_reflection(COB_THIS* ctx, uint16_t group);
// The run ends, and with it every definition that was read during it and every level object that is left.
void ob_free_typeinfo_sessions(COB_THIS* ctx);
// The context's memory is about to go, so the values that outside code still has must no longer touch it.
void ob_end_reflection(COB_THIS* ctx);

// The result is null for a definition whose runtime has ended, and for one that isn't the engine's.
COB_THIS* kx_runtime_of(KXIClassDef* definition);
