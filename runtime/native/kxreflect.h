// Definition objects, by which scripts and tools look at classes.
#pragma once

#include "kx_context.h"
#include "shr/shr_string_object.h"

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
