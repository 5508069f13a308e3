// How the objects of the native interface stand to the runtime in which their data lives.
#pragma once

#include "engine/calls/rthost.h"
#include "native/values/kxiobject.h"

#include <memory>
#include <optional>
#include <vector>

class KXICall;
class TalvicLevelObject;

// The native interface has this for each context that it has met. It ends with the context.
struct KX_REFLECTION_STATE {
    KXISession* owner = nullptr; // It is the session that will destroy the runtime, if there is one.
    KXICall* call = nullptr;     // It is the innermost one.
    std::shared_ptr<struct KXTypeInformation> type_information;
    std::vector<std::shared_ptr<TalvicLevelObject>> level_objects; // Instances have adopted these.
    // Those who may outlive the context watch this.
    const std::shared_ptr<void> life = std::make_shared<bool>();
};
KX_REFLECTION_STATE& kxi_state(COB_THIS* ctx);

// A reference on a session, together with its runtime. A runtime can end before its session does: the session
// may only have borrowed it, or was told to destroy it. The link then has no context any more.
class KXIRuntimeLink {
public:
    // A link to a null session, or to one that can't make its runtime, has no context.
    explicit KXIRuntimeLink(KXISession* session);

    COB_THIS* context() const { return life_.expired() ? nullptr : context_; }
    KXISession* session() const { return session_.get(); }

private:
    Counted<KXISession> session_;
    COB_THIS* context_ = nullptr;
    std::weak_ptr<void> life_;
};

// Work that outside code has the runtime do, and that may run scripts or raise errors.
class KXICall {
public:
    // The work runs on a level of its own, with the thread bound to the context. The result is the last
    // run-time error that it met, of which neither the application nor a script further out hears.
    static std::optional<RT_ERROR_STRUCT> run(COB_THIS* ctx, const auto& work) {
        KXICall call;
        call.begin(ctx);
        work();
        call.end(ctx);
        return std::move(call.error_);
    }

    // This is the error callback of a runtime that a session owns. It keeps an error that a script signals
    // for the call in progress, and lets the runtime go on.
    static void recordError(const RT_ERROR_STRUCT* error, uint32_t* result, uint32_t* action);

private:
    void begin(COB_THIS* ctx);
    void end(COB_THIS* ctx);

    RT_HOST_FRAME frame_;
    KXICall* outer_ = nullptr;
    std::optional<RT_ERROR_STRUCT> error_;
};

constexpr uint32_t KXI_HEAP_SIZE_HINT = 0x10000;

// Runs work that makes a runtime, which rebinds the thread, and restores the thread's binding.
void kxi_keeping_binding(const auto& work) {
    const ContextScope unbound(nullptr);
    work();
    rt_clear_thread();
}

// Destroys a runtime with its heap. The thread keeps its binding, unless it was bound to this runtime.
void kxi_destroy_runtime(COB_THIS* runtime);

// A cell that outside code owns. The collector can't see it, so it is a root holder of every instance in it,
// also of those in its array. Its slot role names the group in which its class is read.
class KXICell {
public:
    // The cell starts as one that owns nothing.
    KXICell(const KXIRuntimeLink& link, const OBDATA& empty) : link_(link), node_(empty) {}
    ~KXICell() { drop(); }
    KXICell(const KXICell&) = delete;
    KXICell& operator=(const KXICell&) = delete;

    const KXIRuntimeLink& link() const { return link_; }
    // The result is null when the runtime has ended, and the data with it.
    OBDATA* get() { return link_.context() ? &node_ : nullptr; }

    // The cell becomes a copy of the source, whose class is read in the group, or of the variable that a
    // packet leads to. After a failure it is as it was.
    [[nodiscard]] bool assign(const OBDATA& source, uint16_t group = OB_NO_GROUP);
    // The cell takes the data over; it must not be an instance.
    void adopt(const OBDATA& value);
    // Frees what the cell owns, and leaves its value word 0.
    void drop();
    // The engine registers traced holders when it stores into the cell; this makes root holders of them.
    static void makeRoots(OBDATA& node);

private:
    const KXIRuntimeLink link_;
    OBDATA node_;
};

// Whether nothing but the type tells the class: of a null reference, and of a value of a script's
// enumeration.
bool kxi_is_told_by_type(const OBDATA& node);
// The cell of a value that is to be used in the context. A value of another runtime has one only if it is
// plain data, and with `shared` none at all.
OBDATA* kxi_cell_of(KXIValue* value, COB_THIS* ctx, bool shared = false);
// Hands out a value that is a copy of the cell, whose class is read in the group.
KXRESULT kxi_give_value(KXIValue** out, const OBDATA& cell, uint16_t group, const KXIRuntimeLink& link);
// The result is the built-in type of the kinds from Char to Blob, and OB_VOID for all others.
OB_VALUE_TYPE kxi_scalar_type(KXIValueKind kind);
