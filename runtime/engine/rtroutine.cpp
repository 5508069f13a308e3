#include "engine/rtroutine.h"

#include "core/obcontext.h"
#include "core/objapi.h"
#include "kx_trace.h"
#include "os/os_memory.h"

#include <algorithm>

namespace {

constexpr uint32_t STACK_LIMIT = 1 << 20; // slots
constexpr uint32_t STACK_STEP = 16 * OS_PAGE / sizeof(OB_VALUE_SLOT);
constexpr uint32_t ROUTINE_FAILED = 2;

} // namespace

// --- Runs --------------------------------------------------------------------------------------------------

// All that the interpreter keeps in a context starts with the values that a new one has.
void rt_init(COB_THIS*) {}

void rt_start_run(COB_THIS* ctx) {
    ob_prepare_run(ctx);
    ctx->stop = 0;
    ctx->halting = 0;
}

void rt_free_dll_modules(COB_THIS* ctx) {
    if (!ctx->parent && ctx->dll_modules)
        KX_NOT_BUILT(ctx, "external modules");
}

void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance) {
    ctx->appl_class = key;
    if (instance == ctx->appl_instance)
        return;
    ob_clear_instance_ref(ctx, &ctx->appl_instance);
    ctx->appl_instance = instance;
    if (instance)
        ob_insert_inst_ref_dbg(ctx, instance, &ctx->appl_instance, "rtenvir", 138);
}

// --- The evaluation stack ----------------------------------------------------------------------------------

void ot_init_eval_stack(COB_THIS* ctx) {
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
    const uint64_t needed = static_cast<uint64_t>(ctx->stack_top - ctx->stack_base) + slots;
    if (needed <= ctx->stack_capacity)
        return true;
    if (!ctx->stack_base || needed > STACK_LIMIT)
        return false;
    const auto capacity = static_cast<uint32_t>((needed + STACK_STEP - 1) / STACK_STEP * STACK_STEP);
    OB_VALUE_SLOT* end = ctx->stack_base + ctx->stack_capacity;
    if (!os_memory_commit(end, (capacity - ctx->stack_capacity) * sizeof(OB_VALUE_SLOT)))
        return false;
    ctx->stack_capacity = capacity;
    return true;
}

// --- Routines ----------------------------------------------------------------------------------------------

uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL*, OBDATA*, uint32_t, uint32_t, uint32_t, uint32_t) {
    return KX_NOT_BUILT(ctx, "running a routine"), ROUTINE_FAILED;
}

uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t*, const RT_CALL*, OBDATA*, uint32_t, uint32_t,
                             uint32_t) {
    return KX_NOT_BUILT(ctx, "running a routine by name"), ROUTINE_FAILED;
}

int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT*, OB_PCODE_BLOCK*) {
    return KX_NOT_BUILT(ctx, "running code"), OB_ENDED_BY_ERROR;
}

uint32_t rt_get_current_line(COB_THIS* ctx) {
    const OB_PCODE_BLOCK* block = ctx->pcode_block;
    if (!block || !block->line_count)
        return 0;
    const OB_PCODE_LINE* lines = block->lines;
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
