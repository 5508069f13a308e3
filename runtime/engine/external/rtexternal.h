// Functions in modules: those that scripts declare, and the engine's own built-in functions.
//
// The modules that a session has loaded are kept by its root context until the run stops. Prototypes are
// shared by sessions and outlive runs, so each remembers with its function which cache it was found through.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// --- Binding -----------------------------------------------------------------------------------------------

// Names are compared without regard to case. Null, with `status` 0, when the module can't be loaded.
OsModule* ot_get_dll_module(COB_THIS* ctx, const char16_t* library, uint32_t* status);
void rt_free_dll_modules(COB_THIS* ctx); // nothing in a child context

// The name ends at its first ';'. Null after a run-time error.
KX_API void* ot_get_dll_funcptr_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* name);
// The same for a prototype, which then remembers it.
void* ot_bind_dll_function(COB_THIS* ctx, OB_GROUP* group, OB_PROTO_ENTRY* prototype, const char16_t* name);

// For a function that lies in no module of a session's: the engine's own.
void ot_bind_for_good(OB_PROTO_ENTRY* prototype, void* function);

// What the prototype remembers, as long as that is good in this session; else null.
void* ot_bound_dll_function(COB_THIS* ctx, const OB_PROTO_ENTRY* prototype);

// --- Calling -----------------------------------------------------------------------------------------------

// Calls a declared function, with the arguments as C expects them, and stores its result: 1, or 0 after a
// run-time error. The arguments passed by value are freed in any case. Those of a variable list go by their
// own types.
KX_API uint32_t ot_run_dllfunccall(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                                   OBDATA* arguments, uint32_t count, OB_PROTO_ENTRY* prototype);
