// The session's table of groups: from a group id to the group's data, and the locks that keep groups in
// memory.
#pragma once

#include "classes/routines/obgeneration.h"
#include "kx_export.h"
#include "kx_group.h"

// The group's data, loaded when need be; null when it can't be, and for OB_NO_GROUP. Loading takes the loader
// lock (groups/loading/obloader.h).
KX_API OB_GROUP* ob_group_data_srch(COB_THIS* ctx, uint32_t id);

// Null unless the session has the whole group already.
inline OB_GROUP* ob_group_if_loaded(const COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    const OB_GroupReference* reference =
        slot ? std::atomic_ref(slot->reference).load(std::memory_order_acquire) : nullptr;
    return reference && reference->load_state.load(std::memory_order_acquire) == OB_LOAD_FULL
               ? reference->group.load(std::memory_order_relaxed)
               : nullptr;
}

// ob_group_data_srch with the common case inline.
inline OB_GROUP* ob_group_data(COB_THIS* ctx, uint32_t id) {
    OB_GROUP* group = ob_group_if_loaded(ctx, id);
    return group ? group : ob_group_data_srch(ctx, id);
}

// --- The table ---------------------------------------------------------------------------------------------

void ob_group_init(COB_THIS* ctx);
void ob_group_table_free(COB_THIS* ctx);
bool ob_grow_group_table(COB_THIS* ctx, uint32_t count); // to at least so many; false beyond the last id

// The id's slot, which gets name, library and an empty instance list when it has none; null without memory.
// An empty library name is one to be found later.
OB_GROUP_SLOT* ob_fill_group_slot(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry,
                                  OB_LOCK_STATE lock_state);
void ob_move_group_slot(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry);
inline void ob_set_slot_reference(OB_GROUP_SLOT* slot, OB_GroupReference* reference) {
    if (slot->reference)
        ob_next_code_generation();
    std::atomic_ref(slot->reference).store(reference, std::memory_order_release);
}

// Removing a group runs scripts: the destructor events of its instances. A group that can't go yet stays as
// it is, and ob_free_group_slot answers false: its code is running, an instance is just being destroyed, or a
// child runtime uses the table.
KX_API void ob_remove_group(COB_THIS* ctx, OB_GROUP* group);
bool ob_free_group_slot(COB_THIS* ctx, uint32_t id);
void ob_free_slot_variables(COB_THIS* ctx,
                            OB_GROUP_SLOT* slot); // the session's values; also a script's matter
bool ob_is_group_running(const COB_THIS* ctx, uint32_t id);

// False when some are left, as one that is just being destroyed.
bool ob_destroy_group_instances(COB_THIS* ctx, OB_GROUP_SLOT* slot);
// Of all groups, the system type group's included: what ends a run, while everything is still there.
void ob_destroy_instances(COB_THIS* ctx);

// --- Groups ------------------------------------------------------------------------------------------------

// A new empty group in a sub-pool of its own, without an id; null without memory.
OB_GROUP* ob_create_group_structure(COB_THIS* ctx, const char16_t* name);
// Its maker gives it up. It stays in memory as long as classes that inherit from its own.
void ob_del_group_structure(COB_THIS* ctx, OB_GROUP* group);
uint32_t ob_reserve_group_id(COB_THIS* ctx, const char16_t* entry, const char16_t* library);
void ob_touch_group(COB_THIS* ctx, OB_GROUP* group);
KX_API void ob_open_group_id(COB_THIS* ctx, uint32_t id);
KX_API void ob_close_group(COB_THIS* ctx);

KX_API const char16_t* ob_get_group_name(COB_THIS* ctx, uint32_t id);
KX_API const char16_t* ob_get_group_lib(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_in_memory(COB_THIS* ctx, const char16_t* library, const char16_t* entry);

// --- Locks -------------------------------------------------------------------------------------------------
// 1 or 0, as the table in obgrplock.cpp tells.

KX_API uint32_t ob_lock_group(COB_THIS* ctx, uint32_t id, bool write);
KX_API uint32_t ob_unlock_group(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_lock_group_readwrite(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_unlock_group_readlock(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_locked(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_write_locked(COB_THIS* ctx, uint32_t id);

KX_API void ob_clear_unlocked_groups(COB_THIS* ctx);
void ob_init_locked_groups(COB_THIS* ctx);
void ob_reset_locked_groups(COB_THIS* ctx);
