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

// --- Cells -------------------------------------------------------------------------------------------------

// The session's variable table of a group; null when the group has no slot.
inline LookSymTable* ob_group_variables(COB_THIS* ctx, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return slot ? slot->shared : nullptr;
}

// That of the open routine, or without one the group's, which may be null.
LookSymTable* ob_open_variables(COB_THIS* ctx, const OB_GROUP* group);
OBDATA* ob_variable_cell(const LookSymTable* table, uint32_t id);
// The symbol by which a variable with OB_REF_GLOBAL stands for one of another group.
inline uint32_t ob_global_symbol(const OBDATA* cell) {
    return static_cast<uint16_t>(cell->value);
}

// Variables of other groups are found by name; all other references stay as they are.
OBDATA* ob_get_unupdated_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id);
KX_API OBDATA* ob_get_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
KX_API OBDATA* ob_get_instance_or_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
KX_API OBDATA* ob_get_unupdated_global_var(COB_THIS* ctx, OB_GROUP** group, uint32_t symbol);
KX_API OBDATA* ob_get_global_var_data(COB_THIS* ctx, const char16_t* name);

// The group's reference of that index as resolved, which is done now if need be; false when it leads nowhere.
bool ob_resolve_global(COB_THIS* ctx, OB_GROUP* group, uint32_t index, OB_GLBSYM_ENTRY* out);
// From a global symbol of the group to the variable's cell in its own group, `index` becoming its id there.
OBDATA* ob_global_indirect(COB_THIS* ctx, OB_GROUP** group, uint32_t* index);
KX_API OBDATA* ob_shared_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t id);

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

// Moves the values of the open routine's variables, or of the group's, into the constant pool: 1, or 0 when
// one of them can't be; that one stays a live value.
KX_API uint32_t ob_convert_vars_to_const(COB_THIS* ctx, OB_GROUP* group);
uint32_t ob_convert_var_table_to_const(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table);

// --- Initial values ----------------------------------------------------------------------------------------
// Initialising can make instances, and so run scripts.

// The variable's declared value; one that has a live value keeps it.
void ob_init_variable(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, uint32_t id);
// All variables from an id on. The routine is that of a call's variables, null for a group's.
void ob_init_global_vars(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, OB_ROUTINE_ENTRY* routine,
                         uint32_t first = 0);
void ob_init_group_global_vars(COB_THIS* ctx, OB_GROUP* group); // at the start of a run
