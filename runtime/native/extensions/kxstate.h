// What a session keeps for native code: its modules, the calls into them that are in progress, and all that
// they hold. The two session interfaces are faces of this one record.
#pragma once

#include "core/context/kxthread.h"
#include "core/context/obowned.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obcollect.h"
#include "kx_counted.h"
#include "native/extensions/kxvalue.h"
#include "native/extensions/kxvexa.h"
#include "os/os_guard.h"

#include <map>
#include <unordered_map>

class OB_LOCAL_SESSION;

// Runs foreign code, which must own nothing of ours. It gives false after a fault, which it has reported.
bool kx_run_guarded(const char16_t* operation, const auto& body) {
    const std::optional<OsFault> fault = os_run_guarded([&] { body(); });
    if (fault)
        shr_report_exception(*fault, operation);
    return !fault;
}

// It counts the holds of instances. Letting go can run scripts.
class KXReferenceTable {
public:
    void hold(OB_OBJECT* instance);
    void release(COB_THIS* ctx, OB_OBJECT* instance); // One that isn't held is ignored.
    void clear(COB_THIS* ctx);

private:
    struct Entry {
        RootHolder holder;
        uint32_t count = 0;
    };
    std::map<OB_OBJECT*, Entry> entries_;
};

// One visit to native code, which is the session's current one until it is finished. It owns the frames and
// the local holds made meanwhile. At the bottom lies one that serves hosts, and lasts as long as the session.
class OBNativeMethod {
public:
    OBNativeMethod(COB_THIS* ctx, bool unicode);
    OBNativeMethod(const OBNativeMethod&) = delete;
    OBNativeMethod& operator=(const OBNativeMethod&) = delete;

    // Gives the body the session in the module's width, on a call level of its own. After a fault the result
    // is false, and the context is as it was before.
    bool run(const char16_t* operation, const auto& body) {
        const ContextScope scope(ctx_); // The windows that it makes are this session's.
        const Checkpoint before(*this);
        ++ctx_->call_depth;
        const bool returned = kx_run_guarded(operation, [&] { body(session()); });
        before.restore(*this, returned);
        return returned;
    }
    // The same on the caller's level: an error of a script that the body calls isn't left to the body.
    bool run_on_same_level(const char16_t* operation, const auto& body) {
        const Checkpoint before(*this);
        const bool returned = kx_run_guarded(operation, body);
        if (!returned)
            before.restore(*this, returned);
        return returned;
    }
    void finish(); // It can run scripts.

    void open_frame();
    void close_frame();
    void empty_frame();
    void close_open_frames(); // Native code has left them.

    OBNativeMethod* const outer;
    bool is_unicode;
    KXReferenceTable references;
    const OB_GROUP* group = nullptr;    // The collector leaves it loaded.
    IKX_NativeObject* object = nullptr; // It is being called.
    bool ends_object = false;           // Its instance was destroyed meanwhile.

private:
    struct Checkpoint {
        explicit Checkpoint(const OBNativeMethod& method);
        void restore(OBNativeMethod& method, bool returned) const;

        uint32_t call_depth;
        uint32_t stack_depth;
        uint32_t gc_running;
        uint32_t level_marks;
        size_t frames;
        OB_GROUP* group;
        const ShrListNode* last_group;
        const OB_ROUTINE_FRAME* frame;
        const OB_VALUE_SLOT* return_value;
        RT_RUN* run;
        RT_ARGUMENTS arguments;
    };

    IKX_Session* session() const;
    void free_values_from(size_t first);

    COB_THIS* const ctx_;
    KX_EXTENSION_STATE& state_;
    const size_t first_value_;   // among the session's `framed`
    std::vector<size_t> frames_; // Each further frame begins at one of these.
};

// The base of the two session interfaces, for their owner.
struct KXSessionFace {
    virtual ~KXSessionFace() = default;
};

// By which what may outlive a session finds it. The state is null when that has ended.
struct KXSessionLink final : KX_COUNTED<> {
    explicit KXSessionLink(KX_EXTENSION_STATE* session) : state(session) {}
    KX_EXTENSION_STATE* state;
};

struct KX_EXTENSION_STATE {
    explicit KX_EXTENSION_STATE(COB_THIS* context);
    ~KX_EXTENSION_STATE();

    // New values lie in the current frame.
    CKX_DataValue& new_value();
    CKX_Value* new_value_over(const KXPlace& place);
    OB_OBJECT* keep(OB_OBJECT* instance);

    CKX_Arguments& open_list(CKX_Arguments::Use use);
    void close_list(CKX_Arguments& list); // It can run scripts.

    // A group stays loaded once native code has seen it or one of its classes. Null gives null.
    OB_GROUP* hand_out(OB_GROUP* group);
    OB_RUNTIME_CLASS* hand_out(OB_RUNTIME_CLASS* type);
    OB_RUNTIME_CLASS* hand_out(OB_CLASS_KEY key);

    // Work that runs scripts for native code, which may be a host whose thread works for no context.
    void nested(const auto& work) {
        const ContextScope scope(ctx);
        rt_nested(ctx, work);
    }

    COB_THIS* const ctx;
    const Counted<KXSessionLink> link{new KXSessionLink(this)};
    ObVexaMgr modules;
    OBNativeMethod* method = nullptr; // the current one
    std::optional<OBNativeMethod> bottom;
    KXReferenceTable global_references;
    std::vector<std::unique_ptr<CKX_Value>> framed; // of all frames, the innermost last
    std::unordered_map<IKX_Value*, std::unique_ptr<CKX_DataValue>> taken;
    std::vector<std::unique_ptr<CKX_Arguments>> lists;
    std::vector<CKX_Arguments*> unused_lists;
    std::map<uint16_t, KeptGroup> kept_groups;
    std::map<std::u16string, void*> properties;
    Counted<OB_LOCAL_SESSION> hosted; // A host has made the runtime, and ends it by releasing the session.

    std::unique_ptr<KXSessionFace> faces[2];
    IKX_Session* session = nullptr;
    IKX_SessionA* ansi_session = nullptr;
};

void kx_make_sessions(KX_EXTENSION_STATE& state);

// Ends a native object of the group, whose instance has gone. It gives false after a fault.
bool kx_end_native_object(COB_THIS* ctx, const OB_GROUP* group, IKX_NativeObject* object);

// The record is made on first use.
inline KX_EXTENSION_STATE& kx_extension_state(COB_THIS* ctx) {
    return ctx->extensions ? *ctx->extensions : *new KX_EXTENSION_STATE(ctx);
}
inline IKX_Session* ob_get_extension_session(COB_THIS* ctx) {
    return kx_extension_state(ctx).session;
}
inline IKX_SessionA* ob_get_ansi_session(COB_THIS* ctx) {
    return kx_extension_state(ctx).ansi_session;
}
