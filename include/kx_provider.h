// Contexts, through which hosts hand services to scripts.
#pragma once

#include "kx_unknown.h"

class OB_OBJECT;
struct COB_THIS;

// A context knows its services by name.
class OB_ICONTEXT : public KX_UNKNOWN {
public:
    virtual int32_t GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT* caller, OB_OBJECT** out) = 0;

protected:
    ~OB_ICONTEXT() = default;
};
