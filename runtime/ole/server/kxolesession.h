// The object "Korvex.Application", which also stands unseen behind every object of a registered script class.
//
// It has a runtime of its own, started when the first object is made. Its objects hold it, so the runtime
// ends with the last reference to any of them.
#pragma once

#include "core/context/obowned.h"
#include "distrib/obsession.h"
#include "engine/calls/rthost.h"
#include "ole/server/kxoleserver.h"
#include "ole/values/kxoleut.h"

// A client's call into a runtime, in which a script may be waiting meanwhile.
class KXOLE_CLIENT_CALL {
public:
    // The work runs on a level of its own. An error that it leaves goes to the host's callback; when that is
    // a session's, a result that tells of no failure becomes 0x80040200 plus the error's number.
    static int32_t run(COB_THIS* ctx, const auto& work) {
        KXOLE_CLIENT_CALL call(ctx);
        return call.end(work());
    }

private:
    explicit KXOLE_CLIENT_CALL(COB_THIS* ctx);
    int32_t end(int32_t result);

    COB_THIS* const ctx_;
    RT_HOST_FRAME frame_;
    std::optional<uint16_t> outer_error_;
};

class KXOLEINBOUNDAUTOMATIONOBJECT;

class KXOLEKORVEXSESSION final : public ComDispatchObject<KXOLEKORVEXSESSION, ISupportErrorInfo>,
                                 public KXOLESESSION {
public:
    // A new session, or for a registered class an object of it in a new session. It is null after a failure.
    static Counted<IDispatch> CreateForClass(const KX_GUID& class_id);

    // What follows counts when the runtime starts, and for registration files.
    std::u16string library_list; // with ";" between the names
    bool is_machine_code = false;

    COB_THIS* GetContext() const { return runtime_ ? runtime_->getContext() : nullptr; }

    // A class that isn't there gives no object and S_OK; an error in its scripts gives none and a failure.
    int32_t AddObjectForClass(std::u16string_view class_name, const KX_GUID& class_id,
                              Counted<KXOLEINBOUNDAUTOMATIONOBJECT>* out);
    int32_t CreateObject(std::u16string_view class_name, const KX_GUID& class_id, Counted<IDispatch>* out);
    Counted<IDispatch> WrapInstance(OB_OBJECT* instance) override;

    int32_t GetTypeInfoCount(uint32_t* count) override;
    int32_t GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** out) override;
    int32_t GetIDsOfNames(const KX_GUID& interface, const char16_t* const* names, uint32_t count,
                          uint32_t locale, int32_t* ids) override;
    int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t locale, uint16_t flags, ComCall* call,
                   ComVariant* result, ComException* exception, uint32_t* bad_argument) override;
    int32_t InterfaceSupportsErrorInfo(const KX_GUID&) override { return S_OK; }

private:
    KXOLEKORVEXSESSION();
    ~KXOLEKORVEXSESSION() override;

    [[nodiscard]] bool ConfigureFromRegistry(const KX_GUID& class_id);
    [[nodiscard]] bool StartRuntime();

    const KXOLE_LIVE_OBJECT live_;
    Counted<OB_LOCAL_SESSION> runtime_;
    Counted<ComTypeLibrary> types_;
};

// It describes the session's members. The build saves it as KXAEN126.TLB.
Counted<ComTypeLibrary> KXOLE_SessionTypeLibrary();

// It makes a run-time error the thread's error information, and lets the session go on.
void KXOLE_SessionErrorCallback(const RT_ERROR_STRUCT* error, uint32_t* show, uint32_t* action);
