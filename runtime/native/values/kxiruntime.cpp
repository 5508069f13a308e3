/*
 * Keeps the interface's objects in step with a runtime that may end before they do. Each context
 * gets one state on first use. Links watch the life token in it, and cells ask their link before
 * they touch the context, so the end of the state cuts them off. Calls form a stack through that
 * state, whose innermost entry collects the errors. Cells copy and free an array or an object
 * inside such a call, and other data directly.
 */
#include "native/values/kxiruntime.h"

#include "core/arrays/obarray.h"
#include "core/values/otassign.h"
#include "h/kxreflect.h"
#include "host/run/fnruntime.h"

#include <utility>

KX_REFLECTION_STATE& kxi_state(COB_THIS* ctx) {
    if (!ctx->reflection)
        ctx->reflection = new KX_REFLECTION_STATE;
    return *ctx->reflection;
}

void ob_end_reflection(COB_THIS* ctx) {
    ob_free_typeinfo_sessions(ctx);
    delete std::exchange(ctx->reflection, nullptr);
}

KXIRuntimeLink::KXIRuntimeLink(KXISession* session) : session_(session) {
    const Counted<KXISessionRuntime> runtime = kxi_query<KXISessionRuntime>(session);
    if (runtime && runtime->GetRuntimeContext(&context_) >= 0 && context_)
        life_ = kxi_state(context_).life;
}

void kxi_destroy_runtime(COB_THIS* runtime) {
    // The heap is read out first, since the context can't be read once it is destroyed.
    ShrHeap* heap = runtime->heap;
    // Otherwise kxi_keeping_binding would bind the thread again to a runtime that is gone.
    if (rt_get_current_this() == runtime)
        rt_clear_thread();
    kxi_keeping_binding([&] { FN_RuntimeDestroy(runtime); });
    shr_heap_destroy(heap);
}

// --- Calls -------------------------------------------------------------------------------------------------

void KXICall::begin(COB_THIS* ctx) {
    rt_host_call_begin(ctx, &frame_, RT_ERRORS_TO_CALLER);
    outer_ = std::exchange(kxi_state(ctx).call, this);
}

void KXICall::end(COB_THIS* ctx) {
    // A pending error is taken before the frame ends, and replaces one that recordError kept.
    if (RT_ERROR_STRUCT error; rt_take_pending_error(ctx, &error))
        error_ = std::move(error);
    kxi_state(ctx).call = outer_;
    rt_host_call_end(ctx, &frame_);
}

void KXICall::recordError(const RT_ERROR_STRUCT* error, uint32_t* result, uint32_t* action) {
    if (KXICall* call = kxi_state(error->context).call)
        call->error_ = *error;
    *result = 0;
    *action = RT_GO_ON;
}

// --- Cells -------------------------------------------------------------------------------------------------

namespace {

// Copying or freeing such a cell can run constructor or destructor events.
bool may_have_instances(const OBDATA& node) {
    return node.is_array() || node.is_object();
}

void use_cell(COB_THIS* ctx, const OBDATA& node, const auto& work) {
    if (may_have_instances(node))
        KXICall::run(ctx, work);
    else
        work();
}

// The target owns nothing, and the source nothing afterwards.
void move_cell(OBDATA& to, OBDATA& from) {
    to = from;
    // References are registered by the address of their slot, so the entry has to follow the
    // pointer to its new place.
    if (from.is_object() && from.instance)
        from.instance->replaceReference(&from.instance, &to.instance);
    from.value = 0;
}

} // namespace

bool KXICell::assign(const OBDATA& source, uint16_t group) {
    COB_THIS* ctx = link_.context();
    const OBDATA* value = ctx && source.is_packet() ? ot_packet_cell(ctx, source.packet) : &source;
    const uint16_t read_in = source.is_packet() ? source.packet->group : group;
    if (!ctx || !value)
        return false;
    bool copied = false;
    use_cell(ctx, *value, [&] {
        // The copy is complete and rooted before the old data goes. So the source may lie inside
        // the old data, and a failed copy changes nothing.
        OBDATA copy;
        copied = rtDataCopy(ctx, &copy, value, true);
        if (!copied)
            return;
        makeRoots(copy);
        drop();
        move_cell(node_, copy);
        node_.slot.group = ob_names_class(node_.type) ? read_in : 0;
    });
    return copied;
}

void KXICell::adopt(const OBDATA& value) {
    OBDATA taken = value;
    // An instance would be registered at the address of this local. The elements of an array sit
    // in the array itself, so their addresses outlast the local.
    makeRoots(taken);
    drop();
    node_ = taken;
}

void KXICell::drop() {
    if (COB_THIS* ctx = link_.context(); ctx && node_.value)
        use_cell(ctx, node_, [&] { rtDataFree(ctx, &node_); });
    node_.value = 0;
}

void KXICell::makeRoots(OBDATA& node) {
    if (!node.value || node.storage() != OB_KIND_POINTER)
        return;
    if (node.is_object()) {
        OB_OBJECT* const instance = node.instance;
        instance->removeReference(&node.instance);
        // The pointer is written back so that the cell still names the instance, whatever the
        // removal did to the slot.
        node.instance = instance;
        instance->insertReference(&node.instance, OB_HOLDER_ROOT);
    } else if (node.is_array()) {
        for (uint32_t index = 0; index < node.array->used(); ++index)
            makeRoots(*ob_narray_cell(node.array, index));
    }
}

bool kxi_is_told_by_type(const OBDATA& node) {
    return ob_names_class(node.type) && ob_handle_kind(node.type) != OB_HANDLE_SYSTEM && !node.is_array() &&
           !(node.is_object() && node.instance);
}

OBDATA* kxi_cell_of(KXIValue* value, COB_THIS* ctx, bool shared) {
    OBDATA* cell;
    if (!kxi_read_datum<KXIValueRuntime>(value, &cell) || !cell)
        return nullptr;
    // Plain data needs no look at the session, because it means the same in every runtime.
    if (!shared && !may_have_instances(*cell) && !kxi_is_told_by_type(*cell))
        return cell;
    Counted<KXISession> session;
    value->GetSession(session.receive());
    return KXIRuntimeLink(session.get()).context() == ctx ? cell : nullptr;
}
