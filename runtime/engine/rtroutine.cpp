/*
 * Prepares a context for running routines, starts them and turns their outcome into a few result
 * codes. Both ways to execute a routine share one path: it picks the class, lifts a pending stop
 * for the duration of the call and puts the context's settings back. The evaluation stack must be
 * initialised before it can grow. The rest finds classes by name at run time and the source line
 * of the current pc.
 */
#include "engine/rtroutine.h"

#include "classes/obancest.h"
#include "classes/obclass.h"
#include "classes/obobjloc.h"
#include "classes/obrtclass.h"
#include "classes/obtype.h"
#include "core/obcontext.h"
#include "core/objapi.h"
#include "core/obmemory.h"
#include "groups/obgrptab.h"
#include "host/fnsession.h"
#include "kx_trace.h"
#include "os/os_memory.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t STACK_LIMIT = 1 << 20; // slots
// As many slots as fit into 16 pages; the stack grows by multiples of this.
constexpr uint32_t STACK_STEP = 16 * OS_PAGE / sizeof(OB_VALUE_SLOT);

// Results of the functions that run a routine.
constexpr uint32_t NOT_OPENED = 1;
constexpr uint32_t ROUTINE_FAILED = 2;
constexpr uint32_t UNFIT_ARGUMENTS = 4;

} // namespace

// --- Runs --------------------------------------------------------------------------------------------------

// All that the interpreter keeps in a context starts with the values that a new one has.
void rt_init(COB_THIS*) {}

void rt_start_run(COB_THIS* ctx) {
    ob_prepare_run(ctx);
    // The interpreter looks at this flag when it branches, so a stop left from an earlier run
    // would end the new one.
    ctx->stop = 0;
    ctx->halting = 0;
}

void rt_free_dll_modules(COB_THIS* ctx) {
    if (!ctx->parent && ctx->dll_modules)
        KX_NOT_BUILT(ctx, "external modules");
}

void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance) {
    ctx->appl_class = key;
    // The same instance is registered already, so its reference stays as it is.
    if (instance == ctx->appl_instance)
        return;
    // The reference is registered under the field's address. The old one is therefore cleared
    // before the field changes, and the new one inserted once the field holds it.
    ob_clear_instance_ref(ctx, &ctx->appl_instance);
    ctx->appl_instance = instance;
    if (instance)
        ob_insert_inst_ref_dbg(ctx, instance, &ctx->appl_instance, "rtenvir", 138);
}

// --- The evaluation stack ----------------------------------------------------------------------------------

void ot_init_eval_stack(COB_THIS* ctx) {
    // The full range of addresses is reserved now and gets memory later, so slots never move and
    // pointers to them survive growth. The capacity counts the slots that have memory, at first
    // none.
    ctx->stack_base = static_cast<OB_VALUE_SLOT*>(os_memory_reserve(STACK_LIMIT * sizeof(OB_VALUE_SLOT)));
    ctx->stack_top = ctx->stack_base;
    ctx->stack_capacity = 0;
}

void ot_free_eval_stack(COB_THIS* ctx) {
    if (ctx->stack_base)
        os_memory_release(ctx->stack_base, STACK_LIMIT * sizeof(OB_VALUE_SLOT));
    ctx->stack_base = ctx->stack_top = nullptr;
    ctx->stack_capacity = 0;
}

bool rt_grow_eval_stack(COB_THIS* ctx, uint32_t slots) {
    // Added in 64 bits, so a very large request can't wrap around and seem to fit.
    const uint64_t needed = static_cast<uint64_t>(ctx->stack_top - ctx->stack_base) + slots;
    if (needed <= ctx->stack_capacity)
        return true;
    if (!ctx->stack_base || needed > STACK_LIMIT)
        return false;
    // Rounded up to whole steps: one slot more than a step needs two steps. Only the part beyond
    // the present capacity is committed below.
    const auto capacity = static_cast<uint32_t>((needed + STACK_STEP - 1) / STACK_STEP * STACK_STEP);
    OB_VALUE_SLOT* end = ctx->stack_base + ctx->stack_capacity;
    if (!os_memory_commit(end, (capacity - ctx->stack_capacity) * sizeof(OB_VALUE_SLOT)))
        return false;
    ctx->stack_capacity = capacity;
    return true;
}

// --- Routines ----------------------------------------------------------------------------------------------

RT_RUN_BLOCK rt_run_block = rt_run_pcode;

int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT*, OB_PCODE_BLOCK*) {
    return KX_NOT_BUILT(ctx, "running code"), OB_ENDED_BY_ERROR;
}

// The initialisers save both states before the body clears them.
UnstoppedScope::UnstoppedScope(COB_THIS* ctx) : ctx_(ctx), stop_(ctx->stop), suspended_(FN_RtSuspended(ctx)) {
    if (stop_)
        ctx->stop = 0;
    if (suspended_)
        FN_RtSuspend(ctx, 0);
}

UnstoppedScope::~UnstoppedScope() {
    // Each state comes back only if scripts left it cleared. With 1 saved and 2 set meanwhile, the
    // stop flag remains 2.
    if (suspended_ && !FN_RtSuspended(ctx_))
        FN_RtSuspend(ctx_, 1);
    if (stop_ && !ctx_->stop)
        ctx_->stop = stop_;
}

namespace {

uint32_t exec_result(int32_t result) {
    switch (result) {
    case OB_NO_SCRIPT:
    case OB_NO_ROUTINE:
    case OB_UNKNOWN_NAME: return NOT_OPENED;
    case OB_WRONG_ARGUMENT_COUNT:
    case OB_REFERENCE_ARGUMENT:
    case OB_AMBIGUOUS: return UNFIT_ARGUMENTS;
    // Remaining negative results mean failure, and anything else counts as having run. The named
    // cases stand first so that this test can't swallow them.
    default: return result < 0 ? ROUTINE_FAILED : 0;
    }
}

template <class Invoke>
uint32_t execute(COB_THIS* ctx, const RT_CALL* call, uint32_t error_terminates, Invoke invoke) {
    // An explicit class wins over the instance's own. With neither there is nothing to run, and
    // the context is left untouched.
    OB_RUNTIME_CLASS* type = call->as ? ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(call->as)),
                                                             ob_key_type(call->as))
                             : call->instance ? ob_get_obinst_class_ref(ctx, call->instance)
                                              : nullptr;
    if (!type)
        return NOT_OPENED;
    const UnstoppedScope scope(ctx);
    // Calls can nest, so the setting of the outer call is saved here and restored right after the
    // routine returns.
    const uint32_t outer = std::exchange(ctx->error_terminates, error_terminates);
    const int32_t result = invoke(type);
    ctx->error_terminates = outer;
    return exec_result(result);
}

} // namespace

uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                       uint32_t routine, uint32_t, uint32_t error_terminates) {
    return execute(ctx, call, error_terminates, [&](OB_RUNTIME_CLASS* type) {
        return type->invokeStatic(ctx, call->instance, routine, count, arguments, nullptr);
    });
}

uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call, OBDATA* arguments,
                             uint32_t count, uint32_t is_event, uint32_t error_terminates) {
    return execute(ctx, call, error_terminates, [&](OB_RUNTIME_CLASS* type) {
        return type->invokeDynamic(ctx, call->instance, is_event, name, count, arguments, nullptr);
    });
}

void ot_dbg_funccall(COB_THIS* ctx, const char16_t* text, const OB_GROUP* group, uint16_t handle,
                     const char16_t* name) {
    kx_trace(ctx, OB_TRACE_CALLS, u"%s %s for class %s, lib entry %s\n", text, name,
             ob_declared_name(group, handle), group->entry_name);
}

// --- Classes named at run time -----------------------------------------------------------------------------

static uint16_t inherit_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t primary,
                              const char16_t* name) {
    kx_trace(ctx, OB_TRACE_TYPES, u"Search for secondary class: %s \n", name);
    // The search moves `owner` to the group where it finds the class, while `group` stays the one
    // that receives the new declaration.
    OB_GROUP* owner = group;
    const uint16_t inherited = ob_find_inherited_type(ctx, &owner, handle, name);
    if (inherited == OB_NO_CLASS) {
        kx_trace(ctx, OB_TRACE_ERRORS, u"Class being instantiated no longer exists: %s\n", name);
        return OB_NO_CLASS;
    }
    const uint16_t outer = ob_get_primary_class(ctx, &owner, inherited);
    char16_t* outer_name = owner ? ob_get_full_qualified_typename(ctx, owner->id, outer) : nullptr;
    kx_trace(ctx, OB_TRACE_TYPES, u"Promote ancestor sec class to current class: %s prim: %s\n", name,
             outer_name);
    uint32_t status;
    // Declares a class of this name under the creating primary class, inheriting from the one
    // found. The ancestor is identified by its own name and that of its outer class.
    const uint16_t heir =
        outer_name ? ob_declare_actual_inherited_class(ctx, group, name, outer_name, primary, &status)
                   : OB_NO_CLASS;
    ob_free_memory(ctx, outer_name);
    return heir;
}

void ot_find_new_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                       OB_GROUP** out_group, uint16_t* out_handle) {
    const TraceScope trace(ctx, OB_TRACE_TYPES, "ot_find_new_class");
    OB_GROUP* primary_group = group;
    const uint16_t primary = ob_get_primary_class(ctx, &primary_group, handle);
    OB_GROUP* scope = group;
    // The creating class is nested when its primary class is another class or lies in another
    // group. A primary class is searched from its own group directly.
    const bool is_nested = primary_group != group || primary != handle;
    // The walk may have changed `scope` before it failed, so it is set back.
    if (is_nested && ob_walk_sec_class_chain(ctx, &scope, handle, primary_group, primary) == OB_NO_CLASS)
        scope = group;

    *out_group = scope;
    *out_handle = ob_type_reference(ctx, scope, name);
    // The name isn't known in that scope, so the ancestors are searched and a class found there is
    // declared in the creating group. If that fails too, the handle stays OB_NO_CLASS.
    if (*out_handle == OB_NO_CLASS) {
        *out_group = group;
        *out_handle = inherit_class(ctx, group, handle, primary, name);
    }
}

// --- For the debugger --------------------------------------------------------------------------------------

uint32_t rt_get_current_line(COB_THIS* ctx) {
    const OB_PCODE_BLOCK* block = ctx->pcode_block;
    if (!block || !block->line_count)
        return 0;
    const OB_PCODE_LINE* lines = block->lines;
    // Finds the first line that starts after the pc; the one before it is current. With offsets 0,
    // 10 and 20, pc 12 stops at 20 and gives index 1. Starting at the second entry keeps the index
    // from going below 0. The lines must be sorted by offset.
    const OB_PCODE_LINE* next =
        std::upper_bound(lines + 1, lines + block->line_count, ctx->pc,
                         [](uint32_t pc, const OB_PCODE_LINE& line) { return pc < line.offset; });
    ctx->line_index = static_cast<uint32_t>(next - lines) - 1;
    return lines[ctx->line_index].line;
}

void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t) {
    if (ctx->watchpoints)
        KX_NOT_BUILT(ctx, "watchpoints");
}
