#include "native/extensions/kxstate.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "distrib/obsession.h"
#include "engine/loop/rtengine.h"
#include "h/kxmethod.h"

// --- Holds -------------------------------------------------------------------------------------------------

// The entry of an instance that a script has destroyed can meet a new one at the same address.
void KXReferenceTable::hold(OB_OBJECT* instance) {
    if (!instance)
        return;
    Entry& entry = entries_[instance];
    if (!entry.holder)
        entry = {instance, 0};
    ++entry.count;
}

void KXReferenceTable::release(COB_THIS* ctx, OB_OBJECT* instance) {
    const auto found = entries_.find(instance);
    if (found != entries_.end() && --found->second.count == 0)
        entries_.extract(found).mapped().holder.release(ctx);
}

void KXReferenceTable::clear(COB_THIS* ctx) {
    while (!entries_.empty())
        entries_.extract(entries_.begin()).mapped().holder.release(ctx);
}

// --- Visits to native code ---------------------------------------------------------------------------------

OBNativeMethod::OBNativeMethod(COB_THIS* ctx, bool unicode)
    : outer(kx_extension_state(ctx).method), is_unicode(unicode), ctx_(ctx), state_(*ctx->extensions),
      first_value_(state_.framed.size()) {
    state_.method = this;
}

IKX_Session* OBNativeMethod::session() const {
    return is_unicode ? state_.session : reinterpret_cast<IKX_Session*>(state_.ansi_session);
}

void OBNativeMethod::free_values_from(size_t first) {
    while (state_.framed.size() > first) {
        state_.framed.back()->clear(); // Calls that this causes leave the frames as they find them.
        state_.framed.pop_back();
    }
}

void OBNativeMethod::finish() {
    const DepthGuard level(ctx_);
    free_values_from(first_value_);
    references.clear(ctx_);
    state_.method = outer;
}

void OBNativeMethod::open_frame() {
    frames_.push_back(state_.framed.size());
    ++ctx_->call_depth;
}

void OBNativeMethod::empty_frame() {
    const ContextScope scope(ctx_);
    const DepthGuard level(ctx_);
    free_values_from(frames_.empty() ? first_value_ : frames_.back());
}

// The first frame was opened with no level, and is only emptied.
void OBNativeMethod::close_frame() {
    empty_frame();
    if (frames_.empty())
        return;
    frames_.pop_back();
    const ContextScope scope(ctx_);
    rt_leave_level(ctx_);
}

void OBNativeMethod::close_open_frames() {
    while (!frames_.empty())
        close_frame();
}

bool kx_end_native_object(COB_THIS* ctx, const OB_GROUP* group, IKX_NativeObject* object) {
    OBNativeMethod method(ctx, true);
    method.group = group;
    const bool ended =
        method.run(u"OBExtensionNativeMethod::DestroyObject", [&](IKX_Session*) { object->Destroy(); });
    method.finish();
    return ended;
}

static const ShrListNode* top_of(const ShrList* stack) {
    return stack ? stack->cursor : nullptr;
}

OBNativeMethod::Checkpoint::Checkpoint(const OBNativeMethod& method)
    : call_depth(method.ctx_->call_depth), stack_depth(rt_stack_depth(method.ctx_)),
      gc_running(method.ctx_->gc_running), level_marks(method.ctx_->level_marks.size()),
      frames(method.frames_.size()), group(method.ctx_->curr_group),
      last_group(top_of(method.ctx_->group_stack)), frame(method.ctx_->curr_frame),
      return_value(method.ctx_->return_value), run(method.ctx_->run), arguments(method.ctx_->args) {}

// Frames that native code has left open lose their levels. A fault can also come from the depth of a
// session's operation, which was given a bad address.
void OBNativeMethod::Checkpoint::restore(OBNativeMethod& method, bool returned) const {
    COB_THIS* ctx = method.ctx_;
    method.frames_.resize(std::min(method.frames_.size(), frames));
    if (!returned) {
        method.state_.method = &method;
        ctx->run = run;
        ctx->args = arguments;
        ctx->gc_running = gc_running;
        while (ctx->level_marks.size() > level_marks)
            ob_pop_level_mark(ctx);
        while (ctx->curr_frame && ctx->curr_frame != frame)
            ob_pop_routine(ctx);
        while (ctx->return_value && ctx->return_value != return_value)
            ob_unset_curr_rtinst_and_return(ctx);
        while (top_of(ctx->group_stack) && top_of(ctx->group_stack) != last_group)
            ob_pop_current_group(ctx);
        ctx->curr_group = group;
        rt_cut_eval_stack(ctx, stack_depth);
    }
    ctx->call_depth = std::min(ctx->call_depth, call_depth); // The run may have been ended meanwhile.
}

// --- The session's record ----------------------------------------------------------------------------------

KX_EXTENSION_STATE::KX_EXTENSION_STATE(COB_THIS* context) : ctx(context) {
    ctx->extensions = this;
    bottom.emplace(ctx, true);
    kx_make_sessions(*this);
}

KX_EXTENSION_STATE::~KX_EXTENSION_STATE() {
    link->state = nullptr;
    ctx->extensions = nullptr;
}

CKX_DataValue& KX_EXTENSION_STATE::new_value() {
    return static_cast<CKX_DataValue&>(*framed.emplace_back(std::make_unique<CKX_DataValue>(ctx)));
}

CKX_Value* KX_EXTENSION_STATE::new_value_over(const KXPlace& place) {
    return framed.emplace_back(std::make_unique<CKX_Value>(ctx, place)).get();
}

OB_OBJECT* KX_EXTENSION_STATE::keep(OB_OBJECT* instance) {
    if (OBDATA value = kx_lend_object(instance); instance)
        new_value().take(&value, OB_NO_GROUP);
    return instance;
}

CKX_Arguments& KX_EXTENSION_STATE::open_list(CKX_Arguments::Use use) {
    if (unused_lists.empty())
        unused_lists.push_back(lists.emplace_back(std::make_unique<CKX_Arguments>(ctx)).get());
    CKX_Arguments& list = *unused_lists.back();
    unused_lists.pop_back();
    list.use = use;
    return list;
}

void KX_EXTENSION_STATE::close_list(CKX_Arguments& list) {
    list.use = CKX_Arguments::Use::None;
    list.clear_arguments();
    list.result.clear();
    unused_lists.push_back(&list);
}

OB_GROUP* KX_EXTENSION_STATE::hand_out(OB_GROUP* group) {
    if (group && group != ctx->sys_group)
        kept_groups.try_emplace(group->id, ctx, group);
    return group;
}

OB_RUNTIME_CLASS* KX_EXTENSION_STATE::hand_out(OB_RUNTIME_CLASS* type) {
    if (type)
        hand_out(type->group);
    return type;
}

OB_RUNTIME_CLASS* KX_EXTENSION_STATE::hand_out(OB_CLASS_KEY key) {
    const uint16_t type = ob_key_type(key);
    OB_GROUP* group =
        ob_handle_kind(type) == OB_HANDLE_SYSTEM ? ctx->sys_group : ob_group_data(ctx, ob_key_group(key));
    return group && ob_names_class(type) ? hand_out(ob_get_runtime_class(ctx, group, type)) : nullptr;
}

// --- For the kernel ----------------------------------------------------------------------------------------

// Counted holds are roots by themselves. A value over another's cell is marked with that.
void ob_gc_extension_session(COB_THIS* ctx) {
    const KX_EXTENSION_STATE& state = *ctx->extensions;
    const auto mark = [ctx](const CKX_Value& value) {
        ob_mark_value_references(ctx, &value.node());
    };
    for (const auto& value : state.framed) {
        if (value->may_be_emptied())
            mark(*value);
    }
    for (const auto& [handle, value] : state.taken)
        mark(*value);
    for (const auto& list : state.lists) {
        mark(list->result);
        for (const auto& argument : list->values())
            mark(*argument);
    }
    for (const OBNativeMethod* method = state.method; method; method = method->outer) {
        if (method->group)
            ob_mark_group_used(ctx, method->group);
    }
}

void ob_free_extension_sessions(COB_THIS* ctx) {
    if (!ctx->extensions)
        return;
    const std::unique_ptr<KX_EXTENSION_STATE> state(ctx->extensions);
    state->modules.detachSession(ctx);
    ob_destroy_instances(ctx); // The notices may have made some, which need their modules.
    state->bottom->finish();
    state->global_references.clear(ctx);
    for (const auto& [handle, value] : state->taken)
        value->clear();
    for (const auto& list : state->lists)
        state->close_list(*list);
}
