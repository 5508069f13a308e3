#include "core/context/obcontext.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obspares.h"
#include "classes/types/obancest.h"
#include "core/context/kxthread.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/external/rtexternal.h"
#include "engine/loop/rtengine.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obversions.h"
#include "h/kxmethod.h"
#include "h/kxreflect.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "kx_log.h"
#include "os/os_module.h"
#include "os/os_thread.h"

#include <new>

int32_t COB_THIS::QueryInterface(const KX_GUID& interface, void** out) {
    const bool known = interface == IID_IUnknown;
    *out = known ? static_cast<KX_UNKNOWN*>(this) : nullptr;
    return known ? KX_OK : KX_NO_INTERFACE;
}

// --- Creation ----------------------------------------------------------------------------------------------

namespace {

// A context without libraries and groups, bound to the calling thread.
COB_THIS* ob_create_this(ShrLog* log, ShrHeap* heap, COB_THIS* parent) try {
    auto ctx = std::make_unique<COB_THIS>();
    ctx->session_cs = parent ? parent->session_cs : std::make_shared<std::recursive_mutex>();
    ctx->parent = parent;
    ctx->log = log;
    ctx->heap = heap;
    ctx->lvalue_subpool = shr_subpool_create(heap);
    shr_subpool_set_label(heap, ctx->lvalue_subpool, u"lvalue_subpool");
    shr_subpool_set_growth(heap, ctx->lvalue_subpool, 0x10000);
    ctx->gc_last_tick = os_tick_ms();
    ctx->mc_group_map = shr_array_create(heap, SHR_BASE_POOL, 10, sizeof(uint16_t));
    ob_provide_request_queue(ctx.get());
    ctx->default_context = ob_create_default_context();
    ot_init_eval_stack(ctx.get());
    rt_add_task(ctx.get());
    return ctx.release();
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace

COB_THIS* ob_mgr_init(ShrLog* log, ShrHeap* heap) {
    return ob_mgr_init_ex(log, heap, nullptr);
}

COB_THIS* ob_mgr_init_ex(ShrLog* log, ShrHeap* heap, const char16_t* engine_module) {
    COB_THIS* ctx = ob_create_this(log, heap, nullptr);
    if (!ctx)
        return nullptr;
    if (engine_module)
        ctx->engine_module = ob_dup_string_in_subpool(ctx, engine_module, ctx->table_subpool);
    ob_group_init(ctx); // first: the list lies in its sub-pool
    ob_set_liblist(ctx, nullptr, 0, false);
    return ctx;
}

int32_t ob_create_child_runtime(COB_THIS* parent, COB_THIS** out) {
    *out = nullptr;
    ShrHeap* heap = shr_heap_create(0x4000);
    if (!heap)
        return KX_OUT_OF_MEMORY;
    shr_heap_set_label(heap, u"RuntimeCreate RTE/RTF");
    COB_THIS* ctx = ob_create_this(parent->log, heap, parent);
    if (!ctx) {
        shr_heap_destroy(heap);
        return KX_OUT_OF_MEMORY;
    }

    ctx->borrowed_tables = true;
    ctx->lib_list = parent->lib_list;
    ctx->group_slots = parent->group_slots;
    ++ctx->group_slots->borrowers;
    ctx->group_loader = parent->group_loader;
    ctx->sys_group = parent->sys_group;
    ctx->sys_group_id = parent->sys_group_id;
    ctx->curr_group = parent->sys_group;

    ctx->flags |= OB_FLAGS_FROM_EXECUTABLE;
    ctx->mode = OB_MODE_DEPLOYED;
    ctx->clear_new_data = ob_in_development(parent) ? OB_ONE_FILE : parent->clear_new_data;
    ctx->code_kind = parent->code_kind;
    rt_init(ctx);
    OsModule* executable = FN_GetExeInstance(parent);
    FN_Init(ctx, executable, 1);
    const std::u16string path = os_module_path(executable);
    ctx->module_path = ob_dup_string_in_subpool(ctx, path.c_str(), SHR_BASE_POOL);
    rt_start_run(ctx);
    *out = ctx;
    return KX_OK;
}

// --- End ---------------------------------------------------------------------------------------------------

void ob_at_context_end(COB_THIS* ctx, void (*fn)(COB_THIS* ctx, void* data), void* data) {
    ctx->end_hooks = new OB_END_HOOK{fn, data, ctx->end_hooks};
}

namespace {

void run_end_hooks(COB_THIS* ctx) {
    while (ctx->end_hooks) {
        const std::unique_ptr<OB_END_HOOK> hook(ctx->end_hooks);
        ctx->end_hooks = hook->next;
        hook->run(ctx, hook->data);
    }
}

// Ends a list with the blocks in it.
void free_list(COB_THIS* ctx, ShrList*& list) {
    if (!list)
        return;
    while (shr_list_first(list))
        ob_free_memory(ctx, shr_list_remove_current(list));
    shr_list_destroy(list);
    list = nullptr;
}

// What other subsystems have for the session.
void end_services(COB_THIS* ctx) {
    ob_free_extension_sessions(ctx);
    ob_free_typeinfo_sessions(ctx);
    ob_close_trace(ctx);
    ob_end_request_queue(ctx);
    ob_clear_instance_ref(ctx, &ctx->appl_instance);
}

void free_tables(COB_THIS* ctx) {
    if (ctx->lib_list && !ctx->borrowed_tables)
        ob_liblist_free(ctx, ctx->lib_list);
    ctx->lib_list = nullptr;
    rt_free_dll_modules(ctx);
    if (ctx->group_slots && !ctx->borrowed_tables)
        ob_group_table_free(ctx);
    else if (ctx->group_slots)
        --ctx->group_slots->borrowers;
}

void free_memory(COB_THIS* ctx) {
    shr_list_destroy(ctx->routines_in_use);
    shr_list_destroy(ctx->group_stack);
    if (ctx->rtinst_stack)
        ob_free_rtinst_stack(ctx);
    ob_free_link_error_list(ctx);
    shr_array_destroy(ctx->mc_group_map);
    ob_free_memory(ctx, ctx->appl_name);
    ob_free_memory(ctx, ctx->appl_lib);
    ob_free_memory(ctx, ctx->module_path);
    ob_free_memory(ctx, ctx->engine_module);
    ot_free_eval_stack(ctx);
    ob_free_spares(ctx);
    obFreeSubpoolDebug(ctx, ctx->lvalue_subpool);
}

void release(KX_UNKNOWN* object) {
    if (object)
        object->Release();
}

} // namespace

uint32_t ob_mgr_terminate(COB_THIS* ctx) {
    {
        const ContextScope scope(ctx); // instances run their destructor events until the tables are gone
        run_end_hooks(ctx);
        ob_destroy_instances(ctx);
        end_services(ctx);
        ob_free_routine_frames(ctx);
        free_tables(ctx);
        ob_end_reflection(ctx);
        free_memory(ctx);
        release(ctx->default_context);
        release(ctx->host_context);
    }
    if (rt_get_current_this() == ctx)
        rt_free_task();
    ShrHeap* own_heap = ctx->borrowed_tables ? ctx->heap : nullptr;
    delete ctx;
    if (own_heap)
        shr_heap_destroy(own_heap);
    return 1;
}

void ob_mgr_restart(COB_THIS* ctx) {
    ctx->stop = 0;
}

// --- Modes and runs ----------------------------------------------------------------------------------------

namespace {

// The cached directories of a borrowed list are its owner's.
void clear_directories(COB_THIS* ctx) {
    if (ctx->lib_list && !ctx->borrowed_tables)
        ob_liblist_clear_dirs(ctx);
}

} // namespace

OB_MODE ob_get_mode(COB_THIS* ctx) {
    return ctx->mode;
}

OB_MODE ob_set_mode(COB_THIS* ctx, OB_MODE mode) {
    const OB_MODE old = ctx->mode;
    if (mode != old && (mode == OB_MODE_MINIMUM || old == OB_MODE_MINIMUM || old == OB_MODE_EVALUATE))
        clear_directories(ctx);
    ctx->mode = mode;
    return old;
}

void ob_set_runtime(COB_THIS* ctx, uint32_t on) {
    if (!ctx->runtime_on) {
        if (on && ctx->mode == OB_MODE_DESIGN)
            ctx->mode = OB_MODE_RUN;
    } else if (ctx->mode == OB_MODE_DESIGN && ctx->returns_to_evaluate) {
        ctx->mode = OB_MODE_EVALUATE;
        ctx->returns_to_evaluate = false;
    } else {
        if (ctx->mode == OB_MODE_EVALUATE)
            ctx->returns_to_evaluate = true;
        clear_directories(ctx);
        if (ctx->mode != OB_MODE_DEPLOYED)
            ctx->mode = OB_MODE_DESIGN;
    }
    ctx->runtime_on = on;
}

void ob_prepare_run(COB_THIS* ctx) {
    ctx->stack_top = ctx->stack_base;
    if (ctx->mode != OB_MODE_DEPLOYED)
        ob_clear_unlocked_groups(ctx);
    ob_set_runtime(ctx, 1);
    if (!ctx->borrowed_tables)
        ob_init_locked_groups(ctx);
}

// A session with borrowed tables leaves the groups alone: their owner is still running.
void ob_end_run(COB_THIS* ctx) {
    ob_cancel_requests(ctx);
    ob_destroy_instances(ctx);
    if (!ctx->borrowed_tables) {
        ob_grow_group_table(ctx, ctx->group_slots->count + ctx->group_slots->growth);
        ob_reset_locked_groups(ctx);
    }
    ob_free_routine_frames(ctx);
    if (!ctx->borrowed_tables)
        ob_clear_unlocked_groups(ctx);
    ob_free_typeinfo_sessions(ctx);
    if (ctx->runtime_on)
        ob_set_runtime(ctx, 0);
    if (ctx->mode != OB_MODE_DEPLOYED) {
        uint16_t handle;
        ob_get_appl_info(ctx, &handle); // loads the application anew
    }
}

// --- Link errors -------------------------------------------------------------------------------------------

ShrList* ob_get_link_error_list(COB_THIS* ctx) {
    return ctx->link_errors;
}

void ob_free_link_error_list(COB_THIS* ctx) {
    free_list(ctx, ctx->link_errors);
}

// --- The session lock --------------------------------------------------------------------------------------

void ob_enter_critical_section(COB_THIS* ctx) {
    ctx->session_cs->lock();
}

void ob_leave_critical_section(COB_THIS* ctx) {
    ctx->session_cs->unlock();
}

// --- Level marks -------------------------------------------------------------------------------------------

void ob_push_level_mark(COB_THIS* ctx) {
    ctx->level_marks.push_back(ctx->call_depth);
}

void ob_pop_level_mark(COB_THIS* ctx) {
    if (!ctx->level_marks.empty())
        ctx->level_marks.pop_back();
}

uint32_t ob_is_at_marked_level(COB_THIS* ctx) {
    return !ctx->level_marks.empty() && ctx->level_marks.back() == ctx->call_depth;
}
