// A session as other sessions, servers and tools hold it.
#pragma once

#include "kx_context.h"

class OB_ISESSION : public KX_UNKNOWN {
public:
    virtual COB_THIS* getOwningContext() = 0;

protected:
    ~OB_ISESSION() = default;
};
