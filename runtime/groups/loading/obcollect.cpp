#include "groups/loading/obcollect.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obending.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/symbols/obglbsym.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "h/kxmethod.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "kx_log.h"
#include "os/os_thread.h"

#include <span>
#include <utility>
#include <vector>

namespace {

// Null when the slot has none, or not all of it.
OB_GROUP* loaded_group(const OB_GROUP_SLOT* slot) {
    const OB_GroupReference* reference = slot ? slot->reference : nullptr;
    return reference && reference->load_state.load(std::memory_order_acquire) >= OB_LOAD_PARTIAL
               ? reference->group.load(std::memory_order_relaxed)
               : nullptr;
}

// Visits the slots with a loaded group, which may come and go meanwhile.
template <class Visit>
void for_each_group(COB_THIS* ctx, Visit visit) {
    for (uint32_t id = 0; OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        if (OB_GROUP* group = loaded_group(slot))
            visit(slot, group);
    }
}

void log_instance(COB_THIS* ctx, uint32_t category, const char16_t* format, OB_OBJECT* instance) {
    if (shr_log_wanted(ctx->log)) [[unlikely]] {
        const char16_t* name = nullptr;
        instance->getClassName(&name);
        kx_log(ctx, category, format, instance, name);
    }
}

void destroy(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* log) {
    log_instance(ctx, OB_LOG_COLLECTED, log, instance);
    instance->destroy(true, true);
}

// --- Instances that nobody ever held, or that were held when their last holder went ------------------------

// Those made meanwhile are marked as used: an event that makes another instance like its own ends nothing.
void destroy_unheld(COB_THIS* ctx) {
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP*) {
        uint32_t index = 0;
        while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, &slot->instances, &index)) {
            if (!instance->isUsed() && !instance->holderCount() && !ob_is_inst_held_by_runtime(ctx, instance))
                destroy(ctx, instance, u"Collecting unreferenced instance: %#08lX of class %s");
        }
    });
}

// --- Marks -------------------------------------------------------------------------------------------------
// From here until the sweep no script runs.

void clear_marks(COB_THIS* ctx) {
    ctx->marked = nullptr;
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP* group) {
        const LogScope log(ctx, OB_LOG_COLLECTOR, "ob_mark_group_instances_as_unused");
        kx_log(ctx, OB_LOG_COLLECTOR, u"For Group: %s", group->name_text());
        slot->used = 0;
        uint32_t index = 0;
        while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, &slot->instances, &index))
            instance->clearUsed();
    });
}

std::span<OB_LOOKUP_ENTRY> shared_variables(const OB_GROUP_SLOT* slot) {
    const OB_LOOKUP* lookup = slot->shared ? slot->shared->lookup : nullptr;
    return lookup ? std::span(lookup->entries, lookup->used) : std::span<OB_LOOKUP_ENTRY>();
}

void ob_mark_used_group_instances(COB_THIS* ctx, const OB_GROUP_SLOT* slot, const OB_GROUP* group) {
    const LogScope log(ctx, OB_LOG_COLLECTOR, "ob_mark_used_group_instances");
    kx_log(ctx, OB_LOG_COLLECTOR, u"For Group: %s", group->name_text());
    uint32_t index = 0;
    while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, &slot->instances, &index)) {
        if (instance->isUsed())
            continue;
        log_instance(ctx, OB_LOG_COLLECTOR, u"Checking object for external references: %#08lX of class %s",
                     instance);
        instance->markUsedIfCounted();
    }
    kx_log(ctx, OB_LOG_COLLECTOR, u"Marking shared variables");
    for (const OB_LOOKUP_ENTRY& variable : shared_variables(slot)) {
        if (variable.is_defined())
            ob_mark_value_references(ctx, &variable.node);
    }
}

// An unlocked group without shared variables is only kept by what refers to it, unless its class is one of
// which variables make instances by themselves.
bool stays_by_itself(COB_THIS* ctx, const OB_GROUP_SLOT* slot, OB_GROUP* group) {
    if (!slot->shared || slot->lock_state != OB_LOCK_NONE || !shared_variables(slot).empty())
        return true;
    const uint16_t handle = ob_type_reference(ctx, group, group->name_text());
    return obIsClassAutoinstantiate(ctx, ob_class_key(group->id, handle));
}

void mark_instance(OB_OBJECT* instance) {
    if (instance)
        instance->markUsed();
}

// No group lists the instance yet, so it may still have the mark of an earlier collection.
void mark_unlisted(OB_OBJECT_LOCAL* instance) {
    instance->markUsed();
    instance->markReferences();
}

void mark_from_roots(COB_THIS* ctx) {
    ob_mark_object_references_in_stacks(ctx);
    mark_instance(ctx->pending_exception);
    mark_instance(ctx->saved_exception);
    if (const ShrList* unfinished = ctx->initialising_instances) {
        for (const ShrListNode* node = unfinished->first; node; node = node->next)
            mark_unlisted(static_cast<OB_OBJECT_LOCAL*>(node->element));
    }
    if (ctx->extensions)
        ob_gc_extension_session(ctx);

    if (ctx->curr_group)
        ob_mark_group_used(ctx, ctx->curr_group);
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP* group) {
        ob_mark_routine_groups_used(ctx, group);
        if (stays_by_itself(ctx, slot, group))
            ob_mark_group_used(ctx, group);
        ob_mark_used_group_instances(ctx, slot, group);
    });
    ob_mark_pending_requests(ctx);
    ob_mark_reachable(ctx);
}

// --- What is left over -------------------------------------------------------------------------------------

void ob_sweep_allgroup_instances(COB_THIS* ctx) {
    InstancesToEnd unused(ctx, InstancesToEnd::Groups::FROM_FIRST);
    while (OB_OBJECT_SYSTEM* instance = unused.next())
        destroy(ctx, instance, u"Collecting unused instance: %#08lX of class %s");
    // InstancesToEnd would leave out what keeps its mark until the end of the run.
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP*) {
        uint32_t index = 0;
        while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, &slot->instances, &index))
            instance->clearUsed();
    });
}

// Destructor events may have loaded groups, locked them or made instances since the marks were set; and a
// child runtime's instances have none.
void remove_groups(COB_THIS* ctx) {
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP* group) {
        if (!slot->used && (slot->instances.live || stays_by_itself(ctx, slot, group)))
            ob_mark_group_used(ctx, group);
    });
    for_each_group(ctx, [ctx](OB_GROUP_SLOT* slot, OB_GROUP* group) {
        if (slot->used)
            return;
        kx_log(ctx, OB_LOG_COLLECTED, u"Collecting unused group: %s", slot->entry_name);
        ob_remove_group(ctx, group);
    });
}

} // namespace

uint32_t ob_run_garbage_collection(COB_THIS* ctx, uint32_t forced) {
    if (!ctx->runtime_on || ctx->gc_running)
        return 0;
    if (!forced && os_tick_ms() - ctx->gc_last_tick <= ctx->gc_interval)
        return 0;

    ctx->gc_running = 1;
    if (ob_activity_wanted(ctx, OB_ACTIVITY_COLLECT))
        ob_activity_collect(ctx, OB_ACTIVITY_ENTRY);
    {
        const LogScope log(ctx, OB_LOG_COLLECTED, "ob_run_garbage_collection");
        // The arguments of a call that is being left still count.
        const uint32_t release_skip = std::exchange(ctx->release_skip, 0);
        destroy_unheld(ctx);
        clear_marks(ctx);
        mark_from_roots(ctx);
        ob_sweep_allgroup_instances(ctx);
        remove_groups(ctx);
        ctx->release_skip = release_skip;
    }
    if (ob_activity_wanted(ctx, OB_ACTIVITY_COLLECT))
        ob_activity_collect(ctx, OB_ACTIVITY_EXIT);
    ctx->gc_last_tick = os_tick_ms();
    ctx->gc_running = 0;
    return 0;
}

// Whether the group can't do without the one that the symbol is declared in.
static bool is_needed(const OB_GLBSYM_ENTRY& symbol) {
    const bool is_class = symbol.kind() == OB_GLBSYM_CLASS && symbol.access() == 0;
    return symbol.scope() == OB_GLBSYM_REFERENCE && symbol.is_resolved() &&
           (is_class || symbol.kind() == OB_GLBSYM_FUNC);
}

// A group that isn't loaded has nothing to keep, so none is loaded here.
void ob_mark_group_used(COB_THIS* ctx, const OB_GROUP* group) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    if (!slot || std::exchange(slot->used, 1))
        return;
    std::vector<const OB_GROUP*> to_follow = {group};
    while (!to_follow.empty()) {
        const OB_GLBSYM_TABLE* globals = to_follow.back()->globals;
        to_follow.pop_back();
        for (const OB_GLBSYM_ENTRY& symbol : std::span(globals->entries, globals->used)) {
            OB_GROUP_SLOT* needed =
                is_needed(ob_glbsym_state(symbol)) ? ob_group_slot(ctx, symbol.group) : nullptr;
            const OB_GROUP* other = loaded_group(needed);
            if (other && !std::exchange(needed->used, 1))
                to_follow.push_back(other);
        }
    }
}
