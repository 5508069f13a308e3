// The session's table of groups: from a group id to the group's data, and the locks that keep groups in
// memory.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The group's data, loaded when need be; null when it can't be, and for OB_NO_GROUP.
KX_API OB_GROUP* ob_group_data_srch(COB_THIS* ctx, uint32_t id);

// The same, with the common case inline.
inline OB_GROUP* ob_group_data(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    const OB_GroupReference* reference = slot ? slot->reference : nullptr;
    if (reference && reference->load_state.load(std::memory_order_acquire) == OB_LOAD_FULL)
        return reference->group.load(std::memory_order_relaxed);
    return id == OB_NO_GROUP ? nullptr : ob_group_data_srch(ctx, id);
}

void ob_group_init(COB_THIS* ctx);
void ob_group_table_free(COB_THIS* ctx);
bool ob_grow_group_table(COB_THIS* ctx,
                         uint32_t count); // to at least `count` slots; false beyond the last id

// A new empty group in a sub-pool of its own, without an id; null without memory.
OB_GROUP* ob_create_group_structure(COB_THIS* ctx, const char16_t* name);
void ob_del_group_structure(COB_THIS* ctx, OB_GROUP* group);
void ob_remove_group(COB_THIS* ctx, OB_GROUP* group);
void ob_free_group_slot(COB_THIS* ctx, uint32_t id);
uint32_t ob_reserve_group_id(COB_THIS* ctx, const char16_t* entry, const char16_t* library);
void ob_touch_group(COB_THIS* ctx, OB_GROUP* group);
void ob_copy_group_shrsym_data(COB_THIS* ctx, OB_GROUP* group);
KX_API void ob_open_group_id(COB_THIS* ctx, uint32_t id);
KX_API void ob_close_group(COB_THIS* ctx);

KX_API const char16_t* ob_get_group_name(COB_THIS* ctx, uint32_t id);
KX_API char16_t* ob_get_group_full_name(COB_THIS* ctx, uint32_t id);
KX_API const char16_t* ob_get_group_lib(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_in_memory(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
OB_GROUP* ob_find_group_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
OB_GROUP* ob_find_loaded_group_by_name(COB_THIS* ctx, const char16_t* entry);
KX_API ShrList* ob_get_groups_shlist(COB_THIS* ctx); // of ids
KX_API void ob_delete_groups_shlist(COB_THIS* ctx, ShrList* list);
KX_API ShrList* ob_get_group_instlist_as_shlist(COB_THIS* ctx, uint32_t id);
KX_API void ob_delete_instlist_shlist(COB_THIS* ctx, ShrList* list);

KX_API uint32_t ob_lock_group(COB_THIS* ctx, uint32_t id, bool write);
KX_API uint32_t ob_unlock_group(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_lock_group_readwrite(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_unlock_group_readlock(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_locked(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_write_locked(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_group_unlocked(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_any_group_locked(COB_THIS* ctx);
KX_API uint32_t ob_get_group_lock_count(COB_THIS* ctx);
KX_API uint32_t ob_is_ancestor_locked(COB_THIS* ctx, uint32_t id, char16_t mode);
KX_API uint32_t ob_is_descendent_locked(COB_THIS* ctx, uint32_t id, char16_t mode);

KX_API void ob_clear_unlocked_groups(COB_THIS* ctx);
KX_API void ob_clear_all_other_unlocked_groups(COB_THIS* ctx, uint32_t id);
void ob_init_locked_groups(COB_THIS* ctx);
void ob_reset_locked_groups(COB_THIS* ctx);
