// What a component server offers to the engine that runs inside it.
#pragma once

#include <cstdint>

class KX_UNKNOWN;

enum ShrServiceKind : uint32_t { SHR_SERVICE_STATE = 1, SHR_SERVICE_ERROR_LOG = 2, SHR_SERVICE_KINDS };

class ShrComponentService {
public:
    // The server's state; of the error log, above 0 when errors are to be shown.
    virtual int32_t state() = 0;
    // Through this a transaction server has the objects made that its component asks for. It is only lent.
    virtual KX_UNKNOWN* object_context() { return nullptr; }

protected:
    ~ShrComponentService() = default;
};

ShrComponentService* shr_get_component_service(ShrServiceKind kind);               // null outside a server
void shr_set_component_service(ShrServiceKind kind, ShrComponentService* service); // it stays the server's

// It is the state of the server that hosts the process, and 0 outside one.
constexpr int32_t SHR_HOST_APPLICATION_SERVER = 1;
inline int32_t shr_get_host_kind() {
    ShrComponentService* service = shr_get_component_service(SHR_SERVICE_STATE);
    return service ? service->state() : 0;
}
