// An instance of a hosted component: a script object in a runtime of its own, which belongs to no thread.
#pragma once

#include "appserver/connections/zepsession.h"
#include "appserver/host/zepcomponent.h"
#include "appserver/marshaling/zeptypes.h"
#include "distrib/obmarshaling.h"
#include "ole/kxroi.h"

#include <functional>

class CKX_Object final : public IKX_Object {
public:
    explicit CKX_Object(CKX_Component& component) : component_(&component) {}

    void invoke(ZepStream* stream, const char16_t* operation) override;
    void activate(ZepStream* stream) override;
    void deactivate(ZepStream* stream) override;
    int32_t canReuse(ZepStream* stream) override;
    void destroy(ZepStream* stream) override;
    int32_t Initialize() override;
    uint32_t attachThread() override;
    uint32_t detachThread() override;

    // Does all that zepInstanceDispatch does, but for the destruction.
    void dispatch(ZepStream* stream, const std::u16string& operation, uint32_t code);

private:
    struct Occasion;

    ~CKX_Object() = default;

    COB_THIS* context() const { return session_ ? session_->getContext() : nullptr; }
    OB_OBJECT* instance() const { return reference_ ? reference_->getObject() : nullptr; }
    void log(const char16_t* format) const; // The line has the package and the component.
    void log_outcome(const char16_t* operation, bool succeeded) const;

    void guarded(const Occasion& occasion, ZepStream* stream, const std::function<void()>& body);
    bool run_scripts(const std::function<void()>& work);
    void debugged(const std::function<void()>& work);

    bool start_runtime();
    bool is_ready(ZepStream* stream);
    void end();

    std::optional<int32_t> fire(uint32_t event, int32_t unscripted);
    void fire_notice(ZepStream* stream, uint32_t event, const char16_t* operation);
    std::optional<ZEP_SIGNATURE> describe(OB_REQUEST_KIND kind, const ZEP_CALL_RECORD& record) const;
    void doInvoke(ZepStream* stream, const std::u16string& operation);

    const Counted<CKX_Component> component_;
    Counted<OB_LOCAL_SESSION> session_;
    Counted<ZEP_RemoteSessionServer> remote_;
    Counted<OB_REMOTE_REFERENCE> reference_;      // It is the script object's only holder.
    KXROIAPPLICATION* ole_application_ = nullptr; // It is kept here between the calls.
    KXROIAPPLICATION* waiting_application_ = nullptr;
    bool is_attached_ = false;
    uint32_t dispatch_code_ = ZEP_DISPATCH_CALL;
};
