/*
 * Creates objects in other sessions of the process and ends the proxies of a remote session. A
 * creation travels as a request to the target's queue, where the object is made and referenced;
 * the reference comes back in the request, and a proxy is built from it on the asking side. The
 * link between two sessions holds both of them and is entered with the target as inbound while it
 * exists.
 */
#include "distrib/obremotesession.h"

#include "classes/instances/obcreate.h"
#include "distrib/obmarshaling.h"
#include "distrib/oborequest.h"
#include "distrib/obproxy.h"
#include "shr/services/shr_process.h"

void OB_IREMOTE_SESSION::releaseObjects() {
    const Counted held(this);
    // A proxy leaves the set when it ends, which is what brings the loop to its end. The second
    // argument forces that even when the other session can't be told.
    while (!proxies_.empty())
        (*proxies_.begin())->destroy(true, true);
}

// --- Within the process ------------------------------------------------------------------------------------

namespace {

class OB_SHAREDCREATE_REQUEST final : public OB_LOCAL_REQUEST {
public:
    OB_SHAREDCREATE_REQUEST(std::u16string class_name, OB_CREATED_AS role)
        : class_name_(std::move(class_name)), role_(role) {}

    Counted<OB_REMOTE_REFERENCE> result;

private:
    // What the constructor leaves uncaught is no error of this session's application: the caller learns that
    // he has got no object.
    int32_t serve(COB_THIS* ctx) override {
        ob_work_for(ctx, OB_CALLER::InProcess, [&] {
            OB_OBJECT* object = ob_create_by_name(ctx, class_name_.c_str());
            if (!object)
                return;
            result = ob_get_local_session(ctx)->referenceObject(object);
            if (role_ == OB_CREATED_AS::Principal)
                result->session->setPrincipal(*result);
        });
        return result ? KX_OK : KX_FAIL;
    }

    const std::u16string class_name_;
    const OB_CREATED_AS role_;
};

} // namespace

Counted<OB_REMOTE_REFERENCE> ob_create_in_session(COB_THIS* ctx, OB_LOCAL_SESSION& session,
                                                  std::u16string class_name, OB_CREATED_AS role) {
    const Counted request(new OB_SHAREDCREATE_REQUEST(std::move(class_name), role));
    return request->exchange(ctx, session.queue()) >= 0 ? std::move(request->result) : nullptr;
}

OB_REMOTE_SESSION::OB_REMOTE_SESSION(OB_LOCAL_SESSION& own, OB_LOCAL_SESSION& target)
    : id_(shr_next_unique_id()), own_(&own), target_(&target) {
    target_->addInboundSession(*own_);
}

OB_REMOTE_SESSION::~OB_REMOTE_SESSION() {
    target_->removeInboundSession(*own_);
    // The list has plain pointers, so this one must be gone before the memory is.
    std::erase(own_->remote_sessions_, this);
}

int32_t OB_REMOTE_SESSION::createInstance(const char16_t* class_name, OB_OBJECT** out) {
    *out = nullptr;
    COB_THIS* ctx = own_->getContext();
    // Held until the proxy exists, so that the target doesn't release the new object in between.
    const Counted<OB_REMOTE_REFERENCE> object =
        ob_create_in_session(ctx, *target_, class_name, OB_CREATED_AS::Ordinary);
    return object ? OB_OBJECT_REMOTE::create(ctx, *object, out) : KX_FAIL;
}

Counted<OB_IMARSHALING> OB_REMOTE_SESSION::createMarshaler(OB_LOCAL_SESSION& caller) {
    return target_->createMarshaler(caller);
}
