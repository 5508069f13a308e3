// What a component server offers to the engine that runs inside it.
#pragma once

#include <cstdint>

enum ShrServiceKind : uint32_t { SHR_SERVICE_STATE = 1, SHR_SERVICE_ERROR_LOG = 2, SHR_SERVICE_KINDS };

class ShrComponentService {
public:
    // The server's state; of the error log, above 0 when errors are to be shown.
    virtual int32_t state() = 0;

protected:
    ~ShrComponentService() = default;
};

ShrComponentService* shr_get_component_service(ShrServiceKind kind);               // null outside a server
void shr_set_component_service(ShrServiceKind kind, ShrComponentService* service); // it stays the server's
