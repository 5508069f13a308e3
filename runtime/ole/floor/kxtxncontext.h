// The context services of a session that runs inside a server: keywords, and information that tells the kind
// of host.
#pragma once

#include "h/obhost.h"
#include "kx_counted.h"

class KXTXN_CONTEXT final : public KX_COUNTED<OB_ICONTEXT> {
public:
    int32_t GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT* caller, OB_OBJECT** out) override;
};
