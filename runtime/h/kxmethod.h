// What the kernel needs of extension modules.
#pragma once

#include "kx_class.h"
#include "kx_context.h"

// --- The methods of classes that an extension module implements
// ---------------------------------------------

// Runs a routine of kind OB_ROUTINE_NATIVE, for all who call routines. The create event makes the instance's
// native object when it has none and then runs the ancestor's create event; the destroy event runs the
// ancestor's first and then ends the object. The result is one of an invocation.
int32_t ob_call_native_method(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_PROTO_ENTRY* prototype,
                              uint32_t vtable_id, OB_OBJECT* instance, OBDATA* arguments, uint32_t count);

// Gives a copied instance a native object of its own.
int32_t ob_create_native_object(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance);

// Marks the instances that the session's extension objects and method calls refer to.
void ob_gc_extension_session(COB_THIS* ctx);
