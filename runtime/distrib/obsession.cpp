#include "distrib/obsession.h"

#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/kxthread.h"
#include "core/context/objapi.h"
#include "engine/calls/rthost.h"
#include "h/obremote.h"
#include "host/requests/obdispatch.h"
#include "host/run/fnruntime.h"
#include "host/run/obprocess.h"
#include "shr/services/shr_process.h"

// --- Its life ----------------------------------------------------------------------------------------------

OB_LOCAL_SESSION* ob_get_local_session(COB_THIS* ctx) {
    if (!ctx->session_object && ctx->request_queue) {
        ctx->session_object = new OB_LOCAL_SESSION(ctx);
        ctx->session_object->AddRef();
    }
    return ob_find_local_session(ctx);
}

int32_t ob_create_local_session(OsModule* instance, const OB_SESSION_SETTINGS& settings, COB_THIS* host,
                                Counted<OB_LOCAL_SESSION>* out) {
    std::vector<const char16_t*> libraries;
    for (const std::u16string& library : settings.libraries)
        libraries.push_back(library.c_str());
    ShrHeap* heap = shr_heap_create(host ? 0x4000 : 0);
    COB_THIS* caller = rt_get_current_this();
    uint32_t ok;
    COB_THIS* ctx = FN_RuntimeCreate(
        instance, settings.application.empty() ? nullptr : settings.application.c_str(), libraries.data(),
        static_cast<uint32_t>(libraries.size()), heap, settings.machine_code, host, &ok);
    rt_add_task(caller);
    *out = ctx ? ob_get_local_session(ctx) : nullptr;
    if (!ctx) {
        shr_heap_destroy(heap);
        return KX_FAIL;
    }
    (*out)->own_heap_ = heap;
    return KX_OK;
}

int32_t OB_LOCAL_SESSION::activate() {
    const std::lock_guard guard(lock_);
    if (closed_ || !context_ || ob_activate_session(context_) < 0)
        return KX_FAIL;
    activated_ = true;
    return KX_OK;
}

void OB_LOCAL_SESSION::close() {
    std::unique_lock guard(lock_);
    if (closed_.exchange(true) || !own_heap_)
        return;
    guard.unlock();
    if (activated_) {
        queue_->shutDown(true);
    } else if (COB_THIS* ctx = context_) {
        const ContextScope scope(ctx);
        FN_RuntimeDestroy(ctx);
    }
}

// What others referred to ends with the rest of the session's instances.
void ob_detach_local_session(COB_THIS* ctx) {
    OB_LOCAL_SESSION* session = ob_find_local_session(ctx);
    if (!session)
        return;
    ctx->session_object = nullptr;
    session->context_ = nullptr;
    session->principal_alive_ = false;
    for (auto& [id, object] : session->objects_)
        ob_clear_instance_ref_no_del(ctx, &object);
    session->objects_.clear();
    if (session->own_heap_)
        ob_process_mgr().RemoveSession(session);
    session->Release();
}

OB_LOCAL_SESSION::~OB_LOCAL_SESSION() {
    if (own_heap_)
        shr_heap_destroy(own_heap_);
}

// --- Its objects -------------------------------------------------------------------------------------------

Counted<OB_REMOTE_REFERENCE> OB_LOCAL_SESSION::referenceObject(OB_OBJECT* object) {
    const Counted reference(
        new OB_REMOTE_REFERENCE(this, {context_, ob_get_obinst_class_hndl(context_, object)}));
    ob_insert_instance_ref(context_, object, &(objects_[reference->id] = object));
    return reference;
}

OB_OBJECT* const& OB_LOCAL_SESSION::findObject(uint32_t id) const {
    static OB_OBJECT* const NONE = nullptr;
    const auto found = objects_.find(id);
    return found == objects_.end() ? NONE : found->second;
}

void OB_LOCAL_SESSION::releaseObject(uint32_t id) {
    if (auto entry = objects_.extract(id)) // the holder stays where it is
        ob_clear_instance_ref(context_, &entry.mapped());
    if (principal_ && objects_.empty())
        close();
}

void OB_LOCAL_SESSION::setPrincipal(const OB_REMOTE_REFERENCE& reference) {
    principal_ = reference.id;
    checkPrincipal();
}

void OB_LOCAL_SESSION::checkPrincipal() {
    if (principal_)
        principal_alive_ = findObject(principal_) != nullptr;
}

void OB_LOCAL_SESSION::releaseObjects() {
    while (!proxies_.empty())
        (*proxies_.begin())->destroy(true, true);
}

// --- References --------------------------------------------------------------------------------------------

namespace {

class OB_OREQ_RELEASE final : public OB_REQUEST {
public:
    explicit OB_OREQ_RELEASE(uint32_t object) : OB_REQUEST(REMOTE), object_(object) {}

    int32_t execute(COB_THIS* ctx) override {
        RT_HOST_FRAME frame;
        rt_host_call_begin(ctx, &frame);
        ob_get_local_session(ctx)->releaseObject(object_);
        rt_host_call_end(ctx, &frame);
        return KX_OK;
    }

private:
    const uint32_t object_;
};

} // namespace

OB_REMOTE_REFERENCE::OB_REMOTE_REFERENCE(OB_LOCAL_SESSION* session, OB_FOREIGN_CLASS type)
    : session(session), id(shr_next_unique_id()), type(std::move(type)) {}

OB_REMOTE_REFERENCE::~OB_REMOTE_REFERENCE() {
    session->queue().add(new OB_OREQ_RELEASE(id));
}

// --- Classes -----------------------------------------------------------------------------------------------

OB_FOREIGN_CLASS::OB_FOREIGN_CLASS(COB_THIS* ctx, OB_CLASS_KEY key) : key_(key), loader_(ctx->group_loader) {
    const char16_t* name = *this ? ob_class_name(ctx, ob_key_group(key), ob_key_type(key)) : nullptr;
    name_ = name ? name : u"";
}

OB_CLASS_KEY OB_FOREIGN_CLASS::find(COB_THIS* ctx) const {
    if (ob_handle_kind(ob_key_type(key_)) == OB_HANDLE_SYSTEM)
        return ob_class_key(ctx->sys_group_id, ob_key_type(key_));
    return !*this || ctx->group_loader == loader_ ? key_ : ob_class_by_name(ctx, name_.c_str());
}

COB_THIS* ob_session_context(OB_ISESSION* session) {
    return session->getOwningContext();
}
