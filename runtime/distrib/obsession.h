// A session as other sessions, servers and tools hold it; and the references by which they name its objects.
#pragma once

#include "core/context/obowned.h"
#include "host/requests/obqueue.h"
#include "host/run/fnruntime.h"

#include <map>
#include <unordered_map>

struct OsModule;
class OB_IMARSHALING;
class OB_LOCAL_SESSION;
class OB_REMOTE_REFERENCE;
class OB_REMOTE_SESSION;

constexpr uint32_t OB_NO_SESSION = 0xFFFFFFFF; // in place of an id

// What every session offers, whether it lives in this process or behind a connection.
class OB_ISESSION : public KX_UNKNOWN {
public:
    virtual uint32_t getSessionId() = 0; // names it to peers

    // An instance that nobody holds yet; a proxy, unless the session is the caller's own.
    virtual int32_t createInstance(const char16_t* class_name, OB_OBJECT** out) = 0;

    // For one operation on one of its objects (obmarshaling.h); null when it can't be reached any more.
    virtual Counted<OB_IMARSHALING> createMarshaler(OB_LOCAL_SESSION& caller) = 0;
    virtual int32_t postRequest(OB_REQUEST& request) = 0;
    // Follows every posting of a synchronous request, whatever has come of it, before its reply is read.
    virtual void callCompleted() {}

    virtual void releaseObjects() = 0; // ends proxies, and leaves their objects alone

protected:
    ~OB_ISESSION() = default;
};

// A session of this process.
class OB_ILOCAL_SESSION : public OB_ISESSION {
public:
    virtual COB_THIS* getContext() = 0; // null once its run has ended

protected:
    ~OB_ILOCAL_SESSION() = default;
};

struct OB_SESSION_SETTINGS {
    std::u16string application; // empty: the default one
    std::vector<std::u16string> libraries;
    uint32_t machine_code = 0;
    FN_WORKS_FOR works_for = FN_WORKS_FOR::Application;
};

// A further runtime (FN_CreateRuntime) with its session, which is to be closed. The calling thread stays
// bound as it was.
KX_API int32_t ob_create_local_session(OsModule* instance, const OB_SESSION_SETTINGS& settings,
                                       COB_THIS* host, Counted<OB_LOCAL_SESSION>* out);

// A class, structure or enumeration as one session tells it to another: shared objects, connections and
// components all name and find them through this. Sessions with one loader have the same keys. Between others
// the full name goes over: "tools::n_box", or "tools::n_box`s_lid" for what the source of n_box declares
// beside it.
class OB_FOREIGN_CLASS {
public:
    OB_FOREIGN_CLASS() = default;
    OB_FOREIGN_CLASS(COB_THIS* ctx, OB_CLASS_KEY key);                         // or a value type
    explicit OB_FOREIGN_CLASS(std::u16string name) : name_(std::move(name)) {} // as another process tells it

    explicit operator bool() const { return ob_names_class(ob_key_type(key_)) || !name_.empty(); }
    const char16_t* name() const { return name_.c_str(); }
    OB_CLASS_KEY find(COB_THIS* ctx) const; // with OB_NO_CLASS when the session doesn't have it
    // The same for a class of objects that have proxies, so no structure or enumeration, whatever a peer
    // says.
    OB_CLASS_KEY findForProxy(COB_THIS* ctx) const;

    // Whether both are declared beside a class, and have the same own name. A peer's class may have another
    // name than the one that stands for it here, and so have the types that it declares for itself.
    bool isCounterpartOf(COB_THIS* ctx, OB_CLASS_KEY own) const;
    bool isNamedLike(COB_THIS* ctx, OB_CLASS_KEY own) const; // so it is that class, or another version of it

private:
    OB_CLASS_KEY key_ = ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
    const OB_GroupLoader* loader_ = nullptr;
    std::u16string name_;
};

// The face of one context of this process. It can be held beyond the end of the context's run; then it has no
// context, and its queue refuses all.
class OB_LOCAL_SESSION final : public KX_COUNTED<OB_ILOCAL_SESSION> {
public:
    explicit OB_LOCAL_SESSION(COB_THIS* ctx);

    // --- For any thread ---

    uint32_t getSessionId() override { return id_; }
    COB_THIS* getContext() override { return context_; }
    OB_REQUEST_QUEUE& queue() const { return *queue_; } // which also keeps its waits for replies
    Counted<OB_IMARSHALING> createMarshaler(OB_LOCAL_SESSION& caller) override;
    int32_t postRequest(OB_REQUEST& request) override { return queue_->add(&request); }
    Counted<OB_REMOTE_REFERENCE> findReference(uint32_t id); // null when nobody holds it any more
    // Another session has opened its way to this one, or has dropped it.
    void addInboundSession(OB_LOCAL_SESSION& other);
    void removeInboundSession(OB_LOCAL_SESSION& other);

    int32_t activate(); // gives it a thread of its own
    // Ends the runtime that was made with it: at once, or by its own thread when that has served its queue.
    void close();
    bool isClosed() const { return closed_; }
    bool isPrincipalAlive() const { return principal_alive_; }

    // --- For its own thread ---

    int32_t createInstance(const char16_t* class_name, OB_OBJECT** out) override; // raises its failure

    // An object has one reference at a time, and the session holds the object for as long as that is there.
    Counted<OB_REMOTE_REFERENCE> referenceObject(OB_OBJECT* object);
    // Lets go of the objects whose references have gone, which runs scripts. A posted request would do it.
    void releaseUnreferenced();

    // The object that the session is there for: it closes itself once none of its objects is referred to.
    void setPrincipal(const OB_REMOTE_REFERENCE& reference);
    void closeUnattached();
    void checkPrincipal(); // after scripts have run, which may have destroyed it

    // Its way to another session of this process. There is one for each, as long as somebody holds it.
    Counted<OB_REMOTE_SESSION> getRemoteSession(OB_LOCAL_SESSION& target);
    void releaseObjects() override; // of all of those
    // Its end begins: for the other sessions its objects are destroyed. They hear of that before they lose
    // anything else that this one has held of theirs.
    void withdrawObjects();
    bool hasWithdrawnObjects() const { return has_withdrawn_objects_; }
    bool worksForClient() const { return works_for_ == FN_WORKS_FOR::Client; }
    void shareObjectsAgain() { has_withdrawn_objects_ = false; } // The session goes on without the others.

    bool isUnattached(); // it has neither references nor ways to or from other sessions

    bool ends_half_done = false; // Its thread then rolls back what its scripts have left, before it ends it.

    Counted<OB_LOCAL_SESSION> parent; // of the context that this one was made from

private:
    friend int32_t ob_create_local_session(OsModule*, const OB_SESSION_SETTINGS&, COB_THIS*,
                                           Counted<OB_LOCAL_SESSION>*);
    friend void ob_detach_local_session(COB_THIS*);
    friend OB_REMOTE_REFERENCE;
    friend OB_REMOTE_SESSION;

    // The object's address; or for a proxy, of which there may be several, the object's session and its id
    // there.
    using Identity = std::pair<const void*, uint32_t>;
    static Identity identify(OB_OBJECT* object);

    struct Export {
        OB_REMOTE_REFERENCE* reference; // null once it has gone
        Identity identity;              // under which `ids_` has it
        RootHolder object;
    };

    ~OB_LOCAL_SESSION() override;
    OB_OBJECT* findObject(uint32_t id) const;
    void unlistReference(uint32_t id);

    const uint32_t id_;
    const Counted<OB_REQUEST_QUEUE> queue_;
    std::atomic<COB_THIS*> context_;
    ShrHeap* own_heap_ = nullptr; // of a runtime that was made with it
    FN_WORKS_FOR works_for_ = FN_WORKS_FOR::Application;
    std::mutex lock_; // between activating and closing
    bool activated_ = false;
    std::atomic<bool> closed_ = false;

    // Only the session's own thread adds and removes exports, so it reads their objects without the lock.
    std::mutex exports_lock_;
    std::unordered_map<uint32_t, Export> exports_; // by the ids of their references
    std::vector<uint32_t> unreferenced_;
    std::map<Identity, uint32_t> ids_;
    uint32_t principal_ = 0;
    std::atomic<bool> principal_alive_ = false;

    std::vector<OB_REMOTE_SESSION*> remote_sessions_;
    std::atomic<bool> has_withdrawn_objects_ = false;
    std::mutex inbound_lock_;
    std::vector<Counted<OB_LOCAL_SESSION>> inbound_sessions_;
};

// Names an object to other sessions; any thread may hold it. When it goes, the object's session is asked to
// let go of the object.
class OB_REMOTE_REFERENCE final : public KX_COUNTED<> {
public:
    OB_REMOTE_REFERENCE(OB_LOCAL_SESSION* session, OB_FOREIGN_CLASS type);

    // On its session's thread; null once the object is destroyed.
    OB_OBJECT* getObject() const { return session->findObject(id); }

    const Counted<OB_LOCAL_SESSION> session;
    const uint32_t id; // unique in the process
    const OB_FOREIGN_CLASS type;

private:
    ~OB_REMOTE_REFERENCE() override { session->unlistReference(id); }
};

// The context holds it until its run ends. The first one makes it on first use; both are null without a run.
KX_API OB_LOCAL_SESSION* ob_get_local_session(COB_THIS* ctx);
inline OB_LOCAL_SESSION* ob_find_local_session(COB_THIS* ctx) {
    return static_cast<OB_LOCAL_SESSION*>(std::atomic_ref(ctx->session_object).load());
}
void ob_detach_local_session(COB_THIS* ctx);
