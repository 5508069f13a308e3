// Where variables and constants live, and how their cells are found: in the open routine, in the group's
// variable table, or through the global symbols of another group.
//
// An in/out `group` is the group in whose terms the result is to be read. Ids are those of the variable
// tables; OB_NO_ID and null stand for what isn't there, and nothing is raised.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// --- Declarations: into the open routine, or into the group when none is open
// -------------------------------------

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
KX_API uint32_t ob_local_var_reference(COB_THIS* ctx, const char16_t* name, OB_VARIABLE* out);
KX_API uint32_t ob_shared_var_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                        OB_VARIABLE* out);
KX_API uint32_t ob_lookup_shared_var_info(COB_THIS* ctx, uint32_t group, uint32_t id, OB_VARIABLE* out);

KX_API void ob_local_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_global_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_local_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
KX_API void ob_global_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
KX_API void ob_clear_shared_vars(COB_THIS* ctx, OB_GROUP* group, uint32_t which);

// --- Cells
// -------------------------------------------------------------------------------------------------------

// The session's variable table of a group; null when the group has no slot.
LookSymTable* ob_group_variables(COB_THIS* ctx, const OB_GROUP* group);

OBDATA* ob_get_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id); // behind any reference
OBDATA* ob_get_unupdated_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id);
KX_API OBDATA* ob_get_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
KX_API OBDATA* ob_get_instance_or_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
OBDATA* ob_get_unconverted_var(COB_THIS* ctx, OB_GROUP** group, uint32_t id, bool global);
LookSymTable* ob_get_symtab(COB_THIS* ctx, LookSymTable* table, OB_GROUP** group, uint32_t id);
LookSymTable* ob_get_local_symtab(COB_THIS* ctx, OB_GROUP** group, uint32_t id);
KX_API OBDATA* ob_get_unupdated_global_var(COB_THIS* ctx, OB_GROUP** group, uint32_t symbol);
KX_API OBDATA* ob_get_global_var_data(COB_THIS* ctx, const char16_t* name);
OBDATA* ob_get_local_var_lvalue(COB_THIS* ctx, uint16_t* type, uint32_t id);

// From a global symbol of the group to the variable's cell in its own group, `index` becoming its id there.
OBDATA* ob_global_indirect(COB_THIS* ctx, OB_GROUP** group, uint32_t* index);
KX_API OBDATA* ob_local_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
KX_API OBDATA* ob_shared_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
KX_API OBDATA* ob_shared_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t id);
// The same as a new packet in `out`, which the caller ends.
KX_API void ob_local_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t id);

uint32_t ob_init_var_data(COB_THIS* ctx, OBDATA* cell, OB_GROUP* group);

// --- Constants
// ---------------------------------------------------------------------------------------------------

uint32_t ob_set_const(COB_THIS* ctx, OB_GROUP* group, const void* data, OB_CONST_KIND kind, uint32_t count,
                      uint32_t size); // OB_NO_CONST when refused
// Null for a reference beyond its pool, or into a routine's when none is open.
KX_API const void* ob_get_const(COB_THIS* ctx, OB_GROUP* group, uint32_t reference);
KX_API const void* ob_get_const_in_group(COB_THIS* ctx, uint32_t group, uint32_t reference);
KX_API uint32_t ob_convert_vars_to_const(COB_THIS* ctx, OB_GROUP* group); // 1, or the first failure
uint32_t ob_convert_var_table_to_const(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table);

// --- A group's globals at the start and end of a run
// ---------------------------------------------------------------

void ob_init_group_global_vars(COB_THIS* ctx, OB_GROUP* group);
void ob_init_global_vars(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, OB_ROUTINE_ENTRY* routine);
void ob_init_group_objects(COB_THIS* ctx, OB_GROUP* group);
uint32_t ob_clear_group_objects(COB_THIS* ctx, OB_GROUP* group);
KX_API void ob_check_for_locked_menu(COB_THIS* ctx);
void ob_loader_update_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* library, const char16_t* entry,
                            uint32_t lock_state, uint32_t load_state, uint32_t sources);
