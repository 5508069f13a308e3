#include "groups/loading/obgrptab.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obending.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obownclasses.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <ctime>
#include <utility>

namespace {

constexpr uint32_t GROWTH = 10;
constexpr uint32_t MAX_ROUNDS = 10; // for instances whose destructors make new ones

} // namespace

OB_GROUP* ob_group_data_srch(COB_THIS* ctx, uint32_t id) {
    OB_GROUP* group = ob_group_if_loaded(ctx, id);
    return group || id == OB_NO_GROUP ? group : ob_loader_load(ctx, id);
}

// --- The table ---------------------------------------------------------------------------------------------

void ob_group_init(COB_THIS* ctx) {
    ShrHeap* heap = ob_group_heap();
    const ShrSubpool subpool = shr_subpool_create(heap);
    shr_subpool_set_label(heap, subpool, u"group table");
    auto* table = shr_new_record<OB_GROUP_TABLE>(heap, subpool);
    if (!table)
        return;
    table->growth = GROWTH;
    table->subpool = subpool;
    shr_array_init(&table->uninitialised, heap, subpool, GROWTH, sizeof(uint16_t));
    ctx->group_slots = table;
}

void ob_group_table_free(COB_THIS* ctx) {
    ob_delete_working_group(ctx);
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
        const bool ended = ob_destroy_group_instances(ctx, slot);
        ob_free_slot_variables(ctx, slot);
        if (slot->reference && ended)
            ob_unbind_group_slot(ctx, slot);
    }
    ctx->sys_group = ctx->curr_group = nullptr;
    ob_leave_loader(ctx);
    shr_subpool_destroy(ob_group_heap(), std::exchange(ctx->group_slots, nullptr)->subpool);
}

bool ob_grow_group_table(COB_THIS* ctx, uint32_t count) {
    if (count > OB_NO_GROUP)
        return false;
    const SessionLock lock(ctx);
    OB_GROUP_TABLE* table = ctx->group_slots;
    for (uint32_t i = 0; i * OB_SLOTS_PER_BLOCK < count; ++i) {
        OB_GROUP_SLOT*& block = table->blocks[i];
        if (block)
            continue;
        block = shr_alloc_array<OB_GROUP_SLOT>(ctx->heap, OB_SLOTS_PER_BLOCK, table->subpool);
        if (!block)
            return false;
        OB_GROUP_SLOT free = {};
        free.lock_state = OB_LOCK_NONE;
        std::fill_n(block, OB_SLOTS_PER_BLOCK, free);
    }
    if (count > table->count)
        table->count.store(count, std::memory_order_release);
    return true;
}

static bool set_library(COB_THIS* ctx, OB_GROUP_SLOT* slot, uint32_t id, const char16_t* name) {
    OB_LIBRARY* library = ob_liblist_find(name, ctx->lib_list);
    if (!library)
        library = ob_liblist_add_entry(ctx, ctx->lib_list, name, OB_LIBRARY_OUTSIDE);
    if (!library || !shr_list_add(library->ids, reinterpret_cast<void*>(uintptr_t{id} + 1)))
        return false;
    slot->library = library;
    return true;
}

OB_GROUP_SLOT* ob_fill_group_slot(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry,
                                  OB_LOCK_STATE lock_state) {
    const SessionLock lock(ctx);
    OB_GROUP_TABLE* table = ctx->group_slots;
    if (id >= table->count && !ob_grow_group_table(ctx, std::max(id + 1, table->count + table->growth)) &&
        !ob_grow_group_table(ctx, id + 1))
        return nullptr;
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot->library && *library && !set_library(ctx, slot, id, library))
        return nullptr;
    if (!slot->entry_name)
        slot->entry_name = shr_str_dup(ctx->heap, entry, table->subpool);
    if (slot->lock_state == OB_LOCK_NONE)
        slot->lock_state = lock_state;
    return slot->entry_name ? slot : nullptr;
}

void ob_move_group_slot(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry) {
    const SessionLock lock(ctx);
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->entry_name)
        return;
    if (char16_t* name = shr_str_dup(ctx->heap, entry, ctx->group_slots->subpool))
        shr_subpool_free(ctx->heap, std::exchange(slot->entry_name, name));
    if (slot->library && shr_names_equal(slot->library->name, library))
        return;
    if (slot->library)
        ob_liblist_remove_id(slot->library, id);
    set_library(ctx, slot, id, library);
}

// --- Instances ---------------------------------------------------------------------------------------------

static bool has_instances(COB_THIS* ctx, const OB_GROUP_SLOT* slot) {
    uint32_t index = 0;
    return ob_next_instance(ctx, &slot->instances, &index);
}

bool ob_destroy_group_instances(COB_THIS* ctx, OB_GROUP_SLOT* slot) {
    for (uint32_t round = 0; round < MAX_ROUNDS && has_instances(ctx, slot); ++round) {
        uint32_t index = 0;
        while (OB_OBJECT* instance = ob_next_instance(ctx, &slot->instances, &index))
            instance->destroy(!instance->is_local,
                              true); // The stacks may still refer to one that isn't remote.
    }
    return !has_instances(ctx, slot);
}

void ob_destroy_instances(COB_THIS* ctx) {
    const auto any = [ctx] {
        for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
            if (has_instances(ctx, ob_group_slot(ctx, id)))
                return true;
        }
        return false;
    };
    // Those of the system's classes have no scripts, and what others do at their end can need them.
    ob_end_instances(ctx, InstancesToEnd::Groups::FROM_LAST,
                     [](COB_THIS* session, const OB_GROUP* group) { return group != session->sys_group; });
    for (uint32_t round = 0; round < MAX_ROUNDS && any(); ++round) {
        for (uint32_t id = ctx->group_slots->count; id-- > 0;)
            ob_destroy_group_instances(ctx, ob_group_slot(ctx, id));
    }
}

// --- Groups that leave the session -------------------------------------------------------------------------

bool ob_is_group_running(const COB_THIS* ctx, uint32_t id) {
    const ShrList* frames = ctx->routines_in_use;
    for (const ShrListNode* node = frames ? frames->first : nullptr; node; node = node->next) {
        if (static_cast<const OB_ROUTINE_FRAME*>(node->element)->group == id)
            return true;
    }
    return false;
}

void ob_free_slot_variables(COB_THIS* ctx, OB_GROUP_SLOT* slot) {
    if (!slot->shared)
        return;
    ob_looksym_free_var_data(ctx, slot->shared);
    LookSymTable* shared = std::exchange(slot->shared, nullptr);
    ob_looksym_free_var_data(ctx, shared); // what destructors stored meanwhile
    ob_del_symtab(ctx, shared->symtab);
    ob_del_lookup(ctx, shared->lookup);
    shr_subpool_free(ctx->heap, shared);
}

void ob_remove_group(COB_THIS* ctx, OB_GROUP* group) {
    kx_log(ctx, OB_LOG_LISTS, u"*** Removing Group : %s OBTHIS : %x", group->name_text(), ctx);
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    if (!slot || ctx->group_slots->borrowers || ob_is_group_running(ctx, group->id) ||
        !ob_destroy_group_instances(ctx, slot))
        return;
    slot->validated = slot->used = 0;
    if (slot->reference) { // else a destructor event has removed the group
        ob_free_class_reflection(ctx, group);
        ob_free_slot_variables(ctx, slot);
    }
    if (slot->reference) // which these may have removed as well
        ob_unbind_group_slot(ctx, slot);
}

bool ob_free_group_slot(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->entry_name)
        return true;
    if (slot->reference)
        ob_remove_group(ctx, slot->reference->group);
    if (slot->reference || ctx->group_slots->borrowers)
        return false;
    ob_free_slot_variables(ctx, slot);

    const SessionLock lock(ctx);
    if (slot->library)
        ob_liblist_remove_id(slot->library, id);
    shr_array_clear(&slot->instances.entries);
    shr_subpool_free(ctx->heap, slot->resolved_copy);
    shr_subpool_free(ctx->heap, slot->entry_name);
    *slot = {};
    slot->lock_state = OB_LOCK_NONE;
    return true;
}

// --- Group structures --------------------------------------------------------------------------------------

OB_GROUP* ob_create_group_structure(COB_THIS* ctx, const char16_t* name) {
    ShrHeap* heap = ob_group_heap();
    const ShrSubpool subpool = shr_subpool_create(heap);
    if (subpool == SHR_BASE_POOL)
        return nullptr;
    kx_log(ctx, OB_LOG_MEMORY, u"Object group subpool:\n");
    kx_log(ctx, OB_LOG_MEMORY, u"GetSubPool  : SP = %4ld\n", subpool);
    shr_subpool_set_label(heap, subpool, name);

    auto* group = shr_new_record<OB_GROUP>(heap, subpool);
    if (group) {
        group->subpool = subpool;
        group->version = OB_GROUP_VERSION;
        group->id = OB_NO_GROUP;
        group->pool = ob_init_conpool(ctx, 200, subpool);
        group->types = ob_init_typedef(ctx, 10, 20, subpool);
        group->globals = ob_init_glbsym(ctx, 10, subpool);
        group->name = group->pool ? ob_add_const_text(ctx, group->pool, name) : OB_NO_CONST;
        if (ob_init_looksym(ctx, &group->shared, 8, 16, 50, subpool) && group->types && group->globals &&
            group->name != OB_NO_CONST)
            return group;
    }
    shr_subpool_destroy(heap, subpool);
    return nullptr;
}

// Whoever lets go last ends the structure, and with it its own classes' hold on their ancestors' groups.
static void let_go(COB_THIS* ctx, OB_GROUP* group) {
    if (group->holders.fetch_sub(1, std::memory_order_acq_rel) > 1)
        return;
    for (const OB_RUNTIME_CLASS* heir = group->heirs; heir; heir = heir->next_heir)
        let_go(ctx, heir->ancestor->group);
    if (group->types) {
        for (OB_TYPE_DESCRIPT* type : ob_own_classes(group))
            ob_del_instance_image(ctx, type);
    }
    for (ShrListNode* block = group->extra_blocks ? group->extra_blocks->first : nullptr; block;
         block = block->next)
        shr_subpool_free(ctx->heap, block->element);
    if (group->reduced)
        ob_del_group_structure(ctx, group->reduced);
    if (group->code_module)
        os_module_release(group->code_module);
    shr_subpool_destroy(ob_group_heap(), group->subpool);
}

void ob_del_group_structure(COB_THIS* ctx, OB_GROUP* group) {
    kx_log(ctx, OB_LOG_LISTS, u"Delete Group: %s (0x%08x) ObThis: 0x%08x ID: %d", group->name_text(), group,
           ctx, group->id);
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    if (slot && slot->reference && slot->reference->group == group)
        ob_free_slot_variables(ctx, slot);
    ob_next_code_generation();
    let_go(ctx, group);
}

uint32_t ob_reserve_group_id(COB_THIS* ctx, const char16_t* entry, const char16_t* library) {
    const uint32_t known = ob_is_group_in_memory(ctx, library, entry);
    return known != OB_NO_GROUP ? known : ob_loader_reserve_id(ctx, library, entry);
}

void ob_touch_group(COB_THIS* ctx, OB_GROUP* group) {
    const int64_t now = std::time(nullptr);
    std::atomic_ref(group->modified_time).store(now, std::memory_order_relaxed); // sessions share the group
    if (OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id))
        slot->modified_time = now;
}

void ob_open_group_id(COB_THIS* ctx, uint32_t id) {
    if (OB_GROUP* group = ob_group_data(ctx, id))
        ob_push_current_group(ctx, group);
}

void ob_close_group(COB_THIS* ctx) {
    ob_pop_current_group(ctx);
}

// --- Questions ---------------------------------------------------------------------------------------------

const char16_t* ob_get_group_name(COB_THIS* ctx, uint32_t id) {
    ctx->last_error = OB_ERROR_NONE;
    const OB_GROUP* group = ob_group_data(ctx, id);
    return group ? group->name_text() : nullptr;
}

const char16_t* ob_get_group_lib(COB_THIS* ctx, uint32_t id) {
    kx_log(ctx, OB_LOG_GROUPS, u"In ob_get_group_lib");
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && slot->library ? slot->library->name : nullptr;
}

uint32_t ob_is_group_in_memory(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    kx_log(ctx, OB_LOG_GROUPS, u"In ob_is_group_in_memory : %s", entry);
    const OB_LIBRARY* record = ob_liblist_find(library, ctx->lib_list);
    for (const ShrListNode* node = record ? record->ids->first : nullptr; node; node = node->next) {
        const auto id = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(node->element) - 1);
        if (shr_names_equal(ob_group_slot(ctx, id)->entry_name, entry))
            return id;
    }
    return OB_NO_GROUP;
}
