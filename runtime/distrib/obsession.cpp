/*
 * Gives a runtime its session and keeps what that session shares with others: the objects they
 * refer to, the links in both directions and the classes as both sides know them. An object that
 * is handed out gets an id and an entry that holds it. When its last reference goes, on whatever
 * thread, the entry is only marked, and a request has the session's own thread release the object.
 * A session with a principal closes once no entries are left. The locks cover what other threads
 * reach, and are let go before requests are queued or objects released.
 */
#include "distrib/obsession.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/kxthread.h"
#include "distrib/obproxy.h"
#include "distrib/obremotesession.h"
#include "engine/calls/rthost.h"
#include "h/obremote.h"
#include "host/requests/obdispatch.h"
#include "host/run/fnruntime.h"
#include "host/run/obprocess.h"
#include "native/reflection/kxfind.h"
#include "native/reflection/kxtypedef.h"
#include "shr/services/shr_process.h"
#include "shr/text/shr_text.h"

constexpr char16_t BESIDE = u'`'; // stands between a class and what its source declares beside it

// --- Its life ----------------------------------------------------------------------------------------------

OB_LOCAL_SESSION::OB_LOCAL_SESSION(COB_THIS* ctx)
    : id_(shr_next_unique_id()), queue_(ctx->request_queue), context_(ctx) {}

// Runtimes that descend from the context ask for it on their own threads.
OB_LOCAL_SESSION* ob_get_local_session(COB_THIS* ctx) {
    if (!ob_find_local_session(ctx) && ctx->request_queue) {
        const Counted made(new OB_LOCAL_SESSION(ctx));
        OB_ISESSION* none = nullptr;
        // Several threads may get here at once, and one exchange succeeds. A loser's session ends
        // with its holder, while the winner's gets a count for the context, which
        // ob_detach_local_session gives back.
        if (std::atomic_ref(ctx->session_object).compare_exchange_strong(none, made.get()))
            made->AddRef();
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
    COB_THIS* ctx = FN_CreateRuntime(
        {.instance = instance,
         .application = settings.application.empty() ? nullptr : settings.application.c_str(),
         .libraries = libraries,
         .heap = heap,
         .machine_code = settings.machine_code,
         .sharing = host,
         .works_for = settings.works_for});
    // The caller's runtime becomes the current one again, whether or not the creation succeeded.
    rt_add_task(caller);
    *out = ctx ? ob_get_local_session(ctx) : nullptr;
    if (!ctx) {
        // No session has taken the heap over yet. After a success it belongs to the session, whose
        // destructor destroys it, so it lasts as long as anybody holds the session.
        shr_heap_destroy(heap);
        return KX_FAIL;
    }
    (*out)->own_heap_ = heap;
    (*out)->works_for_ = settings.works_for;
    return KX_OK;
}

int32_t OB_LOCAL_SESSION::activate() {
    // The same lock as in close(), so that a session isn't activated once it is marked as closed.
    // close() goes by activated_ to choose how the runtime ends.
    const std::lock_guard guard(lock_);
    if (closed_ || !context_ || ob_activate_session(context_) < 0)
        return KX_FAIL;
    activated_ = true;
    return KX_OK;
}

void OB_LOCAL_SESSION::close() {
    std::unique_lock guard(lock_);
    // The exchange lets the first call through and turns later ones away. A session without a heap
    // of its own was not made by ob_create_local_session: it is marked, but its runtime is left
    // running.
    if (closed_.exchange(true) || !own_heap_)
        return;
    guard.unlock();
    if (activated_) {
        // An activated session is ended through its queue; one that was never activated is
        // destroyed right here, on the caller's thread, with its context made current for that.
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
    {
        // Other threads may be in findReference or unlistReference. References that outlive the
        // session find no entry afterwards, and so queue nothing.
        const std::lock_guard guard(session->exports_lock_);
        session->exports_.clear();
    }
    if (session->own_heap_)
        ob_process_mgr().RemoveSession(session);
    // This may be the last count, so the session must not be touched after it.
    session->Release();
}

OB_LOCAL_SESSION::~OB_LOCAL_SESSION() {
    if (own_heap_)
        shr_heap_destroy(own_heap_);
}

bool OB_LOCAL_SESSION::isUnattached() {
    const std::lock_guard guard(inbound_lock_);
    // An object whose last reference is gone still counts until releaseUnreferenced has removed
    // its entry.
    return exports_.empty() && remote_sessions_.empty() && inbound_sessions_.empty();
}

COB_THIS* ob_session_context(OB_ISESSION* session) {
    auto* local = dynamic_cast<OB_ILOCAL_SESSION*>(session);
    return local ? local->getContext() : nullptr;
}

// --- Its objects -------------------------------------------------------------------------------------------

// Scripts can't name a class that another one's source declares, but a peer's variable can be of it.
int32_t OB_LOCAL_SESSION::createInstance(const char16_t* class_name, OB_OBJECT** out) {
    COB_THIS* ctx = context_;
    if (std::u16string_view(class_name).find(BESIDE) == std::u16string_view::npos) {
        OBDATA made;
        const int32_t result = ob_create_object_using(ctx, &made, nullptr, class_name);
        *out = made.instance;
        // A creation that reports success but leaves no instance is a failure for the caller.
        return result >= 0 && !made.instance ? KX_FAIL : result;
    }
    const OB_CLASS_KEY type = OB_FOREIGN_CLASS(class_name).findForProxy(ctx);
    *out = ob_names_class(ob_key_type(type)) ? ob_create_obinst(ctx, type) : nullptr;
    // An error that the creation has already raised is kept rather than covered by this one.
    if (!*out && !ctx->pending_exception)
        _rt_formatted_error(ctx, errors::no_such_type, class_name);
    return *out ? KX_OK : KX_FAIL;
}

OB_LOCAL_SESSION::Identity OB_LOCAL_SESSION::identify(OB_OBJECT* object) {
    const auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
    // All proxies of one object share its home session and id, and so are one identity. An object
    // of this session goes by its address, with 0 for the id.
    return proxy ? Identity(&proxy->getSession(), proxy->getObjectId()) : Identity(object, 0);
}

// An object that was destroyed may have left its address to another, and two proxies of one object can be of
// different classes.
Counted<OB_REMOTE_REFERENCE> OB_LOCAL_SESSION::referenceObject(OB_OBJECT* object) {
    const Identity identity = identify(object);
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(context_, object);
    uint32_t& id = ids_[identity];
    // Suppose address A was listed as 7, its object was destroyed, and a new one now lies at A.
    // Entry 7 no longer yields that object, so the new one gets a reference of its own, say 8, and
    // ids_ leads from A to 8. Entry 7 stays until its reference ends.
    if (OB_OBJECT* before = findObject(id);
        ob_is_same_object(before, object) && ob_get_obinst_class_hndl(context_, before) == type) {
        // The object can still be listed when its reference has already gone. It then gets a
        // second entry under a new id, and the old one is released on its own.
        if (Counted<OB_REMOTE_REFERENCE> known = findReference(id))
            return known;
    }
    const Counted reference(new OB_REMOTE_REFERENCE(this, {context_, type}));
    id = reference->id;
    const std::lock_guard guard(exports_lock_);
    exports_[id] = {reference.get(), identity, object};
    return reference;
}

Counted<OB_REMOTE_REFERENCE> OB_LOCAL_SESSION::findReference(uint32_t id) {
    // Keeps unlistReference from clearing the pointer between the lookup and the hold.
    const std::lock_guard guard(exports_lock_);
    const auto found = exports_.find(id);
    return Counted<OB_REMOTE_REFERENCE>::tryHold(found == exports_.end() ? nullptr : found->second.reference);
}

OB_OBJECT* OB_LOCAL_SESSION::findObject(uint32_t id) const {
    // Read without the lock, so this belongs on the thread that adds and removes entries.
    // unlistReference changes only the reference in an entry, which isn't looked at here.
    const auto found = exports_.find(id);
    return found == exports_.end() ? nullptr : found->second.object.get();
}

namespace {

class ReleaseUnreferenced final : public OB_REQUEST {
public:
    ReleaseUnreferenced() : OB_REQUEST(RELEASE) {}

    int32_t execute(COB_THIS* ctx) override {
        RT_HOST_FRAME frame;
        rt_host_call_begin(ctx, &frame);
        ob_get_local_session(ctx)->releaseUnreferenced();
        rt_host_call_end(ctx, &frame);
        return KX_OK;
    }
};

// Not during a wait, which belongs to a script that is still at work.
class CloseUnattached final : public OB_REQUEST {
public:
    CloseUnattached() : OB_REQUEST(REMOTE) {}

    int32_t execute(COB_THIS* ctx) override {
        ob_get_local_session(ctx)->closeUnattached();
        return KX_OK;
    }
};

} // namespace

void OB_LOCAL_SESSION::unlistReference(uint32_t id) {
    std::unique_lock guard(exports_lock_);
    const auto found = exports_.find(id);
    if (found == exports_.end())
        return;
    // The entry stays, and with it the hold on the object, until the session's thread gets to
    // releaseUnreferenced.
    found->second.reference = nullptr;
    unreferenced_.push_back(id);
    guard.unlock();
    queue_->add(new ReleaseUnreferenced);
}

void OB_LOCAL_SESSION::releaseUnreferenced() {
    std::unique_lock guard(exports_lock_);
    // The whole list is taken at once. Ids that are added while the lock is open go to a new list,
    // for which their own requests come.
    for (const uint32_t id : std::exchange(unreferenced_, {})) {
        auto entry = exports_.extract(id);
        if (!entry)
            continue;
        // The end of an object may lead back to code that takes this lock.
        guard.unlock();
        // The identity may lead to a later entry by now. In the example of referenceObject,
        // releasing 7 finds 8 under A and must leave it there.
        if (const auto known = ids_.find(entry.mapped().identity); known != ids_.end() && known->second == id)
            ids_.erase(known);
        entry.mapped().object.release(context_);
        guard.lock();
    }
    guard.unlock();
    if (principal_ && exports_.empty())
        queue_->add(new CloseUnattached);
}

void OB_LOCAL_SESSION::closeUnattached() {
    // Asked again, because an object may have been referenced since the request was queued.
    if (exports_.empty())
        close();
}

void OB_LOCAL_SESSION::setPrincipal(const OB_REMOTE_REFERENCE& reference) {
    principal_ = reference.id;
    checkPrincipal();
}

void OB_LOCAL_SESSION::checkPrincipal() {
    // Without a principal the flag stays as it is. A principal whose entry has been released
    // counts as gone, as does one that was destroyed.
    if (principal_)
        principal_alive_ = findObject(principal_) != nullptr;
}

OB_REMOTE_REFERENCE::OB_REMOTE_REFERENCE(OB_LOCAL_SESSION* session, OB_FOREIGN_CLASS type)
    : session(session), id(shr_next_unique_id()), type(std::move(type)) {}

// --- Other sessions ----------------------------------------------------------------------------------------

Counted<OB_REMOTE_SESSION> OB_LOCAL_SESSION::getRemoteSession(OB_LOCAL_SESSION& target) {
    for (OB_REMOTE_SESSION* known : remote_sessions_) {
        if (&known->getTarget() == &target)
            return known;
    }
    // The list doesn't hold the new session; the returned holder and later its proxies do. Its
    // destructor takes it off the list.
    return remote_sessions_.emplace_back(new OB_REMOTE_SESSION(*this, target));
}

void OB_LOCAL_SESSION::releaseObjects() {
    // Ending the last proxy may end its remote session, which then erases itself from
    // remote_sessions_. The held copy keeps both the sessions and the loop intact.
    const std::vector<Counted<OB_REMOTE_SESSION>> held(remote_sessions_.begin(), remote_sessions_.end());
    for (const Counted<OB_REMOTE_SESSION>& session : held)
        session->releaseObjects();
}

void OB_LOCAL_SESSION::addInboundSession(OB_LOCAL_SESSION& other) {
    const std::lock_guard guard(inbound_lock_);
    inbound_sessions_.emplace_back(&other);
}

// The caller holds the other one.
void OB_LOCAL_SESSION::removeInboundSession(OB_LOCAL_SESSION& other) {
    const std::lock_guard guard(inbound_lock_);
    std::erase(inbound_sessions_, Counted(&other));
}

namespace {

// It comes in the order of the releases, also while its session waits for a reply.
class ObjectsWithdrawn final : public OB_REQUEST {
public:
    explicit ObjectsWithdrawn(OB_LOCAL_SESSION& ended) : OB_REQUEST(RELEASE), ended_(&ended) {}

    int32_t execute(COB_THIS* ctx) override {
        // If the link has gone by now, a new one is made, which has no proxies and ends with this
        // statement.
        ob_get_local_session(ctx)->getRemoteSession(*ended_)->releaseObjects();
        return KX_OK;
    }

private:
    const Counted<OB_LOCAL_SESSION> ended_;
};

} // namespace

void OB_LOCAL_SESSION::withdrawObjects() {
    std::unique_lock guard(inbound_lock_);
    // Set under the lock that also covers the copy: another session is either among those told, or
    // joins when the flag is already set.
    has_withdrawn_objects_ = true;
    const std::vector<Counted<OB_LOCAL_SESSION>> others = inbound_sessions_;
    guard.unlock();
    for (const Counted<OB_LOCAL_SESSION>& other : others)
        other->queue().add(new ObjectsWithdrawn(*this));
}

// --- Classes -----------------------------------------------------------------------------------------------

static std::u16string full_name(COB_THIS* ctx, OB_CLASS_KEY key) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    if (!type.group)
        return u"";
    std::u16string name = kx_qualified_class_name(ctx, type);
    const std::u16string_view entry = type.group->entry_name ? type.group->entry_name : u"";
    // The entry name gives the part up to its last colon: "app:menu" puts "app:" in front. Without
    // a colon rfind gives npos, which plus 1 is 0, so nothing is added.
    return name.insert(0, entry.substr(0, entry.rfind(u':') + 1));
}

OB_FOREIGN_CLASS::OB_FOREIGN_CLASS(COB_THIS* ctx, OB_CLASS_KEY key)
    : key_(key), loader_(ctx->group_loader),
      name_(ob_names_class(ob_key_type(key)) ? full_name(ctx, key) : u"") {}

OB_CLASS_KEY OB_FOREIGN_CLASS::find(COB_THIS* ctx) const {
    // A system class keeps its type but takes the group id that the asking context has for system
    // classes.
    if (ob_handle_kind(ob_key_type(key_)) == OB_HANDLE_SYSTEM)
        return ob_class_key(ctx->sys_group_id, ob_key_type(key_));
    // A key holds good only under the loader it came from. Elsewhere the class is looked up by the
    // name that was noted on construction.
    return !*this || (loader_ && ctx->group_loader == loader_) ? key_ : kx_find_named_type(ctx, name_);
}

OB_CLASS_KEY OB_FOREIGN_CLASS::findForProxy(COB_THIS* ctx) const {
    const OB_CLASS_KEY key = find(ctx);
    // Enumerations and autoinstantiated classes can't stand behind a proxy, even when the name is
    // found.
    const bool fits = ob_names_class(ob_key_type(key)) && !ob_is_class_enum(ctx, key) &&
                      !obIsClassAutoinstantiate(ctx, key);
    return fits ? key : OB_NO_CLASS_KEY;
}

bool OB_FOREIGN_CLASS::isCounterpartOf(COB_THIS* ctx, OB_CLASS_KEY own) const {
    const size_t mark = name_.find(BESIDE);
    if (mark == name_.npos || !ob_names_class(ob_key_type(own)))
        return false;
    const std::u16string own_name = full_name(ctx, own);
    const size_t own_mark = own_name.find(BESIDE);
    // Only the part from the first mark on is compared, so "w_a`cb_ok" is the counterpart of
    // "w_b`cb_ok", whatever the classes that declare them are called.
    return own_mark != own_name.npos && shr_names_equal(name_.substr(mark), own_name.substr(own_mark));
}

bool OB_FOREIGN_CLASS::isNamedLike(COB_THIS* ctx, OB_CLASS_KEY own) const {
    // The whole name has to match here, with its prefix. An empty one, as an unresolved class has,
    // is like no other.
    return !name_.empty() && ob_names_class(ob_key_type(own)) && shr_names_equal(name_, full_name(ctx, own));
}
