// Variables declared and found, in the open routine, the group, or the group that a global symbol leads to.
#include "core/context/obcurent.h"

#include "classes/types/obancest.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "kx_log.h"

#include <atomic>

LookSymTable* ob_open_variables(COB_THIS* ctx, const OB_GROUP* group) {
    if (ctx->curr_routine)
        return &ctx->curr_routine->variables;
    return group ? ob_group_variables(ctx, group) : nullptr;
}

OBDATA* ob_variable_cell(const LookSymTable* table, uint32_t id) {
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    return entry ? &entry->node : nullptr;
}

// --- Declarations ------------------------------------------------------------------------------------------

uint32_t ob_local_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                              uint16_t declaration, uint16_t type, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_local_var_declare");
    return ob_var_declare(ctx, ob_open_variables(ctx, group), name, flags, declaration, type, error);
}

// --- Cells -------------------------------------------------------------------------------------------------

OBDATA* ob_get_unupdated_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id) {
    OBDATA* cell = ob_variable_cell(table, id);
    if (!cell)
        return nullptr;
    const uint16_t reference = cell->flags & OB_REFERENCE;
    if (reference == OB_REF_GLOBAL)
        return ob_get_unupdated_global_var(ctx, group, ob_global_symbol(cell));
    if (reference != OB_REF_PLAIN && ctx->mode == OB_MODE_MINIMUM)
        ob_tell_compiler(ctx, OB_CM_VARIABLE_KIND, nullptr);
    return cell;
}

OBDATA* ob_get_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return *group ? ob_get_unupdated_var(ctx, group, ob_group_variables(ctx, *group), id) : nullptr;
}

OBDATA* ob_get_instance_or_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return ob_get_unupdated_var(ctx, group, ob_open_variables(ctx, *group), id);
}

static OBDATA* find_global(COB_THIS* ctx, OB_GROUP** group, const char16_t* name) {
    uint16_t owner = OB_NO_GROUP;
    const uint32_t id = ob_global_decl_search(ctx, name, &owner);
    *group = ob_group_data(ctx, owner);
    return *group ? ob_variable_cell(ob_group_variables(ctx, *group), id) : nullptr;
}

OBDATA* ob_get_unupdated_global_var(COB_THIS* ctx, OB_GROUP** group, uint32_t symbol) {
    const OB_GLBSYM_ENTRY* entry = *group ? ob_glbsym_entry((*group)->globals, symbol) : nullptr;
    return entry ? find_global(ctx, group, ob_glbsym_name(*group, entry)) : nullptr;
}

OBDATA* ob_get_global_var_data(COB_THIS* ctx, const char16_t* name) {
    OB_GROUP* group;
    return find_global(ctx, &group, name);
}

// --- Through the global symbols ----------------------------------------------------------------------------

bool ob_resolve_global(COB_THIS* ctx, OB_GROUP* group, uint32_t index, OB_GLBSYM_ENTRY* out) {
    OB_GLBSYM_ENTRY* symbol = group ? ob_glbsym_entry(group->globals, index) : nullptr;
    if (symbol && !ob_glbsym_state(*symbol).is_resolved()) {
        const bool tried = ob_resolve_external_reference(ctx, group, symbol);
        symbol = tried ? ob_glbsym_entry(group->globals, index) : nullptr; // it may have moved
    }
    if (!symbol || !ob_glbsym_state(*symbol).is_resolved())
        return false;
    *out = *symbol;
    return true;
}

OBDATA* ob_global_indirect(COB_THIS* ctx, OB_GROUP** group, uint32_t* index) {
    OB_GLBSYM_ENTRY symbol;
    if (!ob_resolve_global(ctx, *group, *index, &symbol) || symbol.kind() != OB_GLBSYM_VAR) {
        kx_log(ctx, OB_LOG_ERRORS, u"Variable not resolved correctly in ob_global_indirect\n");
        return nullptr;
    }
    *group = ob_group_data(ctx, symbol.group);
    *index = symbol.id;
    OBDATA* cell = *group ? ob_variable_cell(ob_group_variables(ctx, *group), symbol.id) : nullptr;
    if (cell && ctx->runtime_on)
        ot_resolve_const_node(ctx, *group, cell);
    return cell;
}

OBDATA* ob_shared_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t id) {
    return ob_variable_cell(ob_group_variables(ctx, group), id);
}
