// The global names that a group declares, and those of other groups that it refers to.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <atomic>

OB_GLBSYM_TABLE* ob_init_glbsym(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // null without memory

// The entry's index, or OB_NO_ID when the name can't be stored. Declaring a name again with the same kind and
// scope changes its entry. Names compare without ASCII case.
KX_API uint32_t ob_add_glbsym_var(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_SCOPE scope,
                                  uint16_t type, uint16_t id);
KX_API uint32_t ob_add_glbsym_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                    OB_GLBSYM_SCOPE scope, uint32_t access, uint16_t defining_group,
                                    uint16_t handle, uint16_t system_ancestor);
KX_API uint32_t ob_add_glbsym_func(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                   OB_GLBSYM_SCOPE scope, uint16_t type, uint16_t id);
// Only ever lowers the access; an entry that keeps its level keeps its mark too.
KX_API void ob_glbsym_update_access(COB_THIS* ctx, OB_GLBSYM_TABLE* table, uint32_t index, uint32_t access,
                                    bool lowered);

// The entry's flags alone. Sessions that share the group resolve its references at any time and write the
// flags last: so whoever reads a loaded group's entry asks through this, also whether the rest can be read.
inline OB_GLBSYM_ENTRY ob_glbsym_state(const OB_GLBSYM_ENTRY& entry) {
    OB_GLBSYM_ENTRY state = {};
    state.flags = std::atomic_ref(const_cast<uint16_t&>(entry.flags)).load(std::memory_order_acquire);
    return state;
}

// Entries move when the table grows.
OB_GLBSYM_ENTRY* ob_glbsym_entry(const OB_GLBSYM_TABLE* table, uint32_t index);      // null beyond the table
const char16_t* ob_glbsym_name(const OB_GROUP* group, const OB_GLBSYM_ENTRY* entry); // "" for a damaged one
KX_API OB_GLBSYM_ENTRY* ob_glbsym_decl_search(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                              OB_GLBSYM_KIND kind);
// The next reference from the cursor on, which then stands behind it. Start with 0.
OB_GLBSYM_ENTRY* ob_next_glbsym_ref(COB_THIS* ctx, OB_GLBSYM_TABLE* table, uint32_t* cursor);
// The copy ends with a further entry, whose name is OB_NO_CONST.
OB_GLBSYM_ENTRY* ob_glbsym_dup_entries(COB_THIS* ctx, const OB_GLBSYM_TABLE* table, ShrSubpool subpool);

uint32_t ob_glbsym_write(COB_THIS* ctx, const OB_GLBSYM_TABLE* table);
OB_GLBSYM_TABLE* ob_glbsym_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // null when damaged
OB_GLBSYM_TABLE* ob_old_glbsym_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool);
