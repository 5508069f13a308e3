// A session as other sessions, servers and tools hold it; and the references by which they name its objects.
#pragma once

#include "host/requests/obqueue.h"
#include "kx_object.h"

#include <unordered_map>
#include <unordered_set>

struct OsModule;
class OB_LOCAL_SESSION;
class OB_REMOTE_REFERENCE;

class OB_ISESSION : public KX_UNKNOWN {
public:
    virtual COB_THIS* getOwningContext() = 0;

protected:
    ~OB_ISESSION() = default;
};

struct OB_SESSION_SETTINGS {
    std::u16string application; // empty: the default one
    std::vector<std::u16string> libraries;
    uint32_t machine_code = 0;
};

// A further runtime (FN_RuntimeCreate) with its session, which is to be closed. The calling thread stays
// bound as it was.
KX_API int32_t ob_create_local_session(OsModule* instance, const OB_SESSION_SETTINGS& settings,
                                       COB_THIS* host, Counted<OB_LOCAL_SESSION>* out);

// A class as one session tells it to another. Sessions with one loader have the same keys for all classes,
// also the nested ones; between others the global ones go by their names.
class OB_FOREIGN_CLASS {
public:
    OB_FOREIGN_CLASS() = default;
    OB_FOREIGN_CLASS(COB_THIS* ctx, OB_CLASS_KEY key);

    explicit operator bool() const { return ob_names_class(ob_key_type(key_)); }
    OB_CLASS_KEY find(COB_THIS* ctx) const; // without a class when the session doesn't have it

private:
    OB_CLASS_KEY key_ = OB_NO_CLASS_KEY;
    const OB_GroupLoader* loader_ = nullptr;
    std::u16string name_;
};

// The face of one context of this process. It can be held beyond the end of the context's run; then it has no
// context, and its queue refuses all.
class OB_LOCAL_SESSION final : public KX_COUNTED<OB_ISESSION> {
public:
    explicit OB_LOCAL_SESSION(COB_THIS* ctx) : queue_(ctx->request_queue), context_(ctx) {}

    // --- For any thread ---

    COB_THIS* getOwningContext() override { return context_; }
    OB_REQUEST_QUEUE& queue() const { return *queue_; }
    int32_t activate(); // gives it a thread of its own
    // Ends the runtime that was made with it: at once, or by its own thread when that has served its queue.
    void close();
    bool isClosed() const { return closed_; }
    bool isPrincipalAlive() const { return principal_alive_; }

    // --- For its own thread ---

    // The session holds the object for as long as the reference is there.
    Counted<OB_REMOTE_REFERENCE> referenceObject(OB_OBJECT* object);
    OB_OBJECT* const& findObject(uint32_t id) const; // its holder: null once it is destroyed
    void releaseObject(uint32_t id);

    // The object that the session is there for: it closes itself once none of its objects is referred to.
    void setPrincipal(const OB_REMOTE_REFERENCE& reference);
    void checkPrincipal(); // after scripts have run, which may have destroyed it

    // Its proxies of the objects of others.
    void addObject(OB_OBJECT* proxy) { proxies_.insert(proxy); }
    void removeObject(OB_OBJECT* proxy) { proxies_.erase(proxy); }
    void releaseObjects();

    Counted<OB_LOCAL_SESSION> parent; // of the context that this one was made from

private:
    friend int32_t ob_create_local_session(OsModule*, const OB_SESSION_SETTINGS&, COB_THIS*,
                                           Counted<OB_LOCAL_SESSION>*);
    friend void ob_detach_local_session(COB_THIS*);
    ~OB_LOCAL_SESSION() override;

    const Counted<OB_REQUEST_QUEUE> queue_;
    std::atomic<COB_THIS*> context_;
    ShrHeap* own_heap_ = nullptr; // of a runtime that was made with it
    std::mutex lock_;             // between activating and closing
    bool activated_ = false;
    std::atomic<bool> closed_ = false;

    std::unordered_map<uint32_t, OB_OBJECT*> objects_; // by the ids of their references; root holders
    std::unordered_set<OB_OBJECT*> proxies_;
    uint32_t principal_ = 0;
    std::atomic<bool> principal_alive_ = false;
};

// Names an object to other sessions; any thread may hold it. When it goes, the object's session is asked to
// let go of the object.
class OB_REMOTE_REFERENCE final : public KX_COUNTED<> {
public:
    OB_REMOTE_REFERENCE(OB_LOCAL_SESSION* session, OB_FOREIGN_CLASS type);

    const Counted<OB_LOCAL_SESSION> session;
    const uint32_t id;
    const OB_FOREIGN_CLASS type;

private:
    ~OB_REMOTE_REFERENCE() override;
};

// The context holds it until its run ends. The first one makes it on first use; both are null without a run.
KX_API OB_LOCAL_SESSION* ob_get_local_session(COB_THIS* ctx);
inline OB_LOCAL_SESSION* ob_find_local_session(COB_THIS* ctx) {
    return static_cast<OB_LOCAL_SESSION*>(ctx->session_object);
}
void ob_detach_local_session(COB_THIS* ctx);
