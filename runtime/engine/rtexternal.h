// Functions in modules: those that scripts declare, and the engine's own built-in functions.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The name ends at its first ';'. Null after a run-time error.
KX_API void* ot_get_dll_funcptr_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* name);
// The function behind a prototype, which then remembers it; null when the module or the name isn't found.
void* ot_bind_dll_function(COB_THIS* ctx, OB_GROUP* group, OB_PROTO_ENTRY* prototype, const char16_t* name);
// Calls a declared function, with the arguments as its module expects them: 1, or 0 after a run-time error.
uint32_t ot_run_dllfunccall(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                            OBDATA* arguments, uint32_t count, OB_PROTO_ENTRY* prototype);
