// What the kernel needs of extension modules.
#pragma once

#include "kx_class.h"
#include "kx_export.h"

struct RT_ROUTINE;

// Runs a routine of kind OB_ROUTINE_NATIVE, for all who call routines. The create event makes the instance's
// native object when it has none and then runs the ancestor's create event; the destroy event runs the
// ancestor's first and then ends the object. The result is one of an invocation: a method that fails leaves
// an exception pending, and answers 0.
int32_t ob_call_native_method(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                              const RT_ARGUMENTS& arguments);
// The same for groups compiled to machine code, with the context's instance and arguments; 0 or KX_FAIL.
KX_API int32_t obVexaNormalBody(COB_THIS* ctx, uint32_t count, OB_GROUP* group, uint16_t handle,
                                uint32_t unused, uint32_t prototype);

// Gives a copied instance a native object of its own.
int32_t ob_create_native_object(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance);

// Marks the instances that the session's extension objects and method calls refer to.
void ob_gc_extension_session(COB_THIS* ctx);

// Tells the session's modules of its end and lets go of them. The instances have ended before.
void ob_free_extension_sessions(COB_THIS* ctx);
