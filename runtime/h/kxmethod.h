// What the kernel needs of extension modules and of reflection.
#pragma once

#include "kx_class.h"
#include "kx_context.h"
#include "shr/text/shr_string_object.h"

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

// --- Definition objects, by which scripts and tools look at classes
// -----------------------------------------

// A class's definition, as far as the generator of interface classes asks.
class KXIClassDef : public KX_UNKNOWN {
public:
    virtual int32_t GetName(ShrString** name) = 0; // the caller releases it

    COB_THIS* const session;

protected:
    explicit KXIClassDef(COB_THIS* owner) : session(owner) {}
    ~KXIClassDef() = default;
};

// The classes' data is about to change: lets go of the session's definitions of one class of the group, or
// with OB_NO_CLASS of all.
void ob_drop_reflection(COB_THIS* ctx, uint16_t group, uint16_t handle);
