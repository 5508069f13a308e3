// Where variables and constants live, and how their cells are found: in the open routine, in the group's
// variable table, or through the global symbols of another group.
//
// An in/out `group` is the group in whose terms the result is to be read. Ids are those of the variable
// tables; OB_NO_ID and null stand for what isn't there, and nothing is raised. Cells move when their table
// grows.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// --- Declarations: into the open routine, or into the group when none is open ------------------------------

KX_API uint32_t ob_local_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                     uint16_t declaration, uint16_t type, uint32_t* error);
KX_API uint32_t ob_local_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                       uint16_t declaration, uint16_t element_type,
                                       const OB_ARRAYDEF* definition, uint32_t* error);
KX_API uint32_t ob_global_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                      uint16_t declaration, uint16_t type, uint32_t* error);
KX_API uint32_t ob_global_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                        uint16_t declaration, uint16_t element_type,
                                        const OB_ARRAYDEF* definition, uint32_t* error);

struct OB_VARIABLE {
    uint16_t type;
    uint16_t flags;
    uint16_t declaration;
    OBDATA* cell;
    const void* extra; // an array's definition, or null
};
// The variable's id, with `out` as it was when there is none; the last one answers 1 or 0.
KX_API uint32_t ob_local_var_reference(COB_THIS* ctx, const char16_t* name, OB_VARIABLE* out);
KX_API uint32_t ob_shared_var_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                        OB_VARIABLE* out);
KX_API uint32_t ob_lookup_shared_var_info(COB_THIS* ctx, uint32_t group, uint32_t id, OB_VARIABLE* out);

// The value word as declared, such as the length of a fixed blob or the symbol of another group's variable.
KX_API void ob_local_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_global_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_local_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
KX_API void ob_global_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
// Deletes the family of variables with OB_SHARED_KIND (2), or the other one (1).
KX_API void ob_clear_shared_vars(COB_THIS* ctx, OB_GROUP* group, uint32_t which);

// --- Cells -------------------------------------------------------------------------------------------------

// The session's variable table of a group; null when the group has no slot.
inline LookSymTable* ob_group_variables(COB_THIS* ctx, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return slot ? slot->shared : nullptr;
}

OBDATA* ob_get_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id); // behind any reference
// These find the variables of other groups by name, and leave all other references alone.
OBDATA* ob_get_unupdated_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id);
KX_API OBDATA* ob_get_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
KX_API OBDATA* ob_get_instance_or_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
OBDATA* ob_get_unconverted_var(COB_THIS* ctx, OB_GROUP** group, uint32_t id, bool global);
KX_API OBDATA* ob_get_unupdated_global_var(COB_THIS* ctx, OB_GROUP** group, uint32_t symbol);
KX_API OBDATA* ob_get_global_var_data(COB_THIS* ctx, const char16_t* name);

// The table that the variable really is in; null when it can't be reached.
LookSymTable* ob_get_symtab(COB_THIS* ctx, LookSymTable* table, OB_GROUP** group, uint32_t id);
LookSymTable* ob_get_local_symtab(COB_THIS* ctx, OB_GROUP** group, uint32_t id);

// What an argument passed by reference leads to. The packet tells its type and group.
OBDATA* ob_get_local_var_lvalue(COB_THIS* ctx, const OB_REFPAK** packet, uint32_t id);

// The group's reference of that index as resolved, which is done now if need be; false when it leads nowhere.
bool ob_resolve_global(COB_THIS* ctx, OB_GROUP* group, uint32_t index, OB_GLBSYM_ENTRY* out);
// From a global symbol of the group to the variable's cell in its own group, `index` becoming its id there.
OBDATA* ob_global_indirect(COB_THIS* ctx, OB_GROUP** group, uint32_t* index);
KX_API OBDATA* ob_local_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
KX_API OBDATA* ob_shared_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
KX_API OBDATA* ob_shared_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t id);
// The same as a new packet in `out`, which the caller ends; a null packet when there is no such cell.
KX_API void ob_local_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t id);

// --- Constants ---------------------------------------------------------------------------------------------

uint32_t ob_set_const(COB_THIS* ctx, OB_GROUP* group, const void* data, OB_CONST_KIND kind, uint32_t count,
                      uint32_t size); // OB_NO_CONST when refused

// Null for a reference beyond its pool, or into a routine's when none is open. How far the constant reaches
// is for the reader to know: code that the engine itself has checked needs no more.
inline const uint8_t* ob_find_const(const COB_THIS* ctx, const OB_GROUP* group, uint32_t reference) {
    const OB_CONPOOL* pool = nullptr;
    if (reference & OB_GROUP_CONST)
        pool = group ? group->pool : nullptr;
    else if (ctx->curr_routine)
        pool = ctx->curr_routine->pool;
    return pool && (reference & ~OB_GROUP_CONST) < pool->used ? ob_pool_data(pool, reference) : nullptr;
}
KX_API const void* ob_get_const(COB_THIS* ctx, OB_GROUP* group, uint32_t reference);
KX_API const void* ob_get_const_in_group(COB_THIS* ctx, uint32_t group, uint32_t reference);

// Moves the values of the open routine's variables, or of the group's, into the constant pool: 1, or 0 when
// one of them can't be; that one stays a live value.
KX_API uint32_t ob_convert_vars_to_const(COB_THIS* ctx, OB_GROUP* group);
uint32_t ob_convert_var_table_to_const(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table);

// --- Initial values ----------------------------------------------------------------------------------------
// These can make instances, and so run scripts.

uint32_t ob_init_var_data(COB_THIS* ctx, OBDATA* cell, OB_GROUP* group); // 0 without memory
// The variable's declared value; one that has a live value keeps it.
void ob_init_variable(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, uint32_t id);
// All variables from an id on. The routine is that of a call's variables, null for a group's.
void ob_init_global_vars(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, OB_ROUTINE_ENTRY* routine,
                         uint32_t first = 0);
void ob_init_group_global_vars(COB_THIS* ctx, OB_GROUP* group); // at the start of a run

KX_API void ob_check_for_locked_menu(COB_THIS* ctx); // by the next instance made

// Tells the session's loader that the group was saved there.
void ob_loader_update_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* library, const char16_t* entry,
                            uint32_t lock_state, uint32_t load_state, uint32_t sources);
