// What a component server offers to the engine that runs inside it. The server sets its services on each
// thread for as long as that works for it, so other threads of the process see none.
#pragma once

#include <cstdint>

class KX_UNKNOWN;
class OB_OBJECT;

// The first is the transaction service, which also tells what kind of server it is.
enum ShrServiceKind : uint32_t {
    SHR_SERVICE_STATE = 1,
    SHR_SERVICE_SECURITY,
    SHR_SERVICE_ERROR_LOG,
    SHR_SERVICE_KINDS
};

constexpr int32_t SHR_HOST_APPLICATION_SERVER = 1, SHR_HOST_AUTOMATION_SERVER = 2;

// A server that has no more to offer derives from this alone.
class ShrComponentService {
public:
    // It is the kind of server. For the error log it is above 0 when errors are to be shown.
    virtual int32_t state() = 0;
    // Through this a transaction server has the objects made that its component asks for. It is only lent.
    virtual KX_UNKNOWN* object_context() { return nullptr; }

protected:
    ~ShrComponentService() = default;
};

// The four votes tell whether they were taken.
class ShrTransactionService : public ShrComponentService {
public:
    static constexpr ShrServiceKind KIND = SHR_SERVICE_STATE;

    virtual bool set_complete() = 0;
    virtual bool set_abort() = 0;
    virtual bool enable_commit() = 0;
    virtual bool disable_commit() = 0;
    virtual bool is_in_transaction() = 0;
    virtual bool is_transaction_aborted() = 0;
    virtual void roll_back() = 0; // The engine asks for it after an error.
};

class ShrSecurityService : public ShrComponentService {
public:
    static constexpr ShrServiceKind KIND = SHR_SERVICE_SECURITY;

    virtual bool is_caller_in_role(const char16_t* role) = 0;
    virtual int32_t impersonate_client() = 0;
    virtual int32_t revert_to_self() = 0;
    virtual bool is_impersonating() = 0;
    virtual bool is_security_enabled() = 0;
    // Only servers of other kinds than the two above are asked these. The session is that of extension
    // modules, and may be null.
    virtual int32_t create_instance(void* /*session*/, OB_OBJECT** /*out*/, const char16_t* /*component*/) {
        return -1;
    }
    virtual int32_t lookup(void* /*session*/, OB_OBJECT** /*out*/, const char16_t* /*class_name*/) {
        return -1;
    }
};

class ShrErrorLog : public ShrComponentService {
public:
    static constexpr ShrServiceKind KIND = SHR_SERVICE_ERROR_LOG;

    virtual void write(const char16_t* text) = 0;
};

ShrComponentService* shr_get_component_service(ShrServiceKind kind);               // null outside a server
void shr_set_component_service(ShrServiceKind kind, ShrComponentService* service); // it stays the server's

template <class Service>
Service* shr_get_component_service() {
    return dynamic_cast<Service*>(shr_get_component_service(Service::KIND));
}

// It is 0 outside a server.
inline int32_t shr_get_host_kind() {
    ShrComponentService* service = shr_get_component_service(SHR_SERVICE_STATE);
    return service ? service->state() : 0;
}
