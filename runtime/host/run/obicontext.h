// The services that a session's context hands out to scripts by name.
#pragma once

#include "h/obhost.h"

class OB_CONTEXT final : public OB_ICONTEXT {
public:
    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override;
    uint32_t Release() override; // the last one ends the object
    int32_t GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT* caller, OB_OBJECT** out) override;

private:
    std::atomic<uint32_t> references_ = 1; // the session's own
};

// Replaces the host's provider, which may be null. The result is that of the new one's AddRef, or 0.
KX_API uint32_t ob_set_session_icontext(COB_THIS* ctx, OB_ICONTEXT* provider);
