// Variables declared and found, in the open routine, the group, or the group that a global symbol leads to.
#include "core/context/obcurent.h"

#include "classes/types/obancest.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otassign.h"
#include "core/values/ottools.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "kx_trace.h"

#include <atomic>

// The open routine's table, or without one the group's.
static LookSymTable* open_table(COB_THIS* ctx, const OB_GROUP* group) {
    if (ctx->curr_routine)
        return &ctx->curr_routine->variables;
    return group ? ob_group_variables(ctx, group) : nullptr;
}

static OBDATA* cell_of(const LookSymTable* table, uint32_t id) {
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    return entry ? &entry->node : nullptr;
}

// --- Declarations ------------------------------------------------------------------------------------------

static uint32_t no_table(uint32_t* error) {
    if (error)
        *error = OB_SYMBOL_MISSING;
    return OB_NO_ID;
}

uint32_t ob_local_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                              uint16_t declaration, uint16_t type, uint32_t* error) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_local_var_declare");
    LookSymTable* table = open_table(ctx, group);
    return table ? ob_var_declare(ctx, table, name, flags, declaration, type, error) : no_table(error);
}

uint32_t ob_local_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                                uint32_t* error) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_local_array_declare");
    LookSymTable* table = open_table(ctx, group);
    return table ? ob_array_declare(ctx, table, name, flags, declaration, element_type, definition, error)
                 : no_table(error);
}

uint32_t ob_global_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                               uint16_t declaration, uint16_t type, uint32_t* error) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_global_var_declare");
    LookSymTable* table = ob_group_variables(ctx, group);
    return table ? ob_var_declare(ctx, table, name, flags, declaration, type, error) : no_table(error);
}

uint32_t ob_global_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                 uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                                 uint32_t* error) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_global_array_declare");
    LookSymTable* table = ob_group_variables(ctx, group);
    return table ? ob_array_declare(ctx, table, name, flags, declaration, element_type, definition, error)
                 : no_table(error);
}

static bool describe(const LookSymTable* table, uint32_t id, OB_VARIABLE* out) {
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    if (!entry)
        return false;
    const void* extra = entry->extra == OB_NO_CONST ? nullptr : ob_pool_data(table->pool, entry->extra);
    *out = {entry->node.type, entry->node.flags, entry->declaration, &entry->node, extra};
    return true;
}

static uint32_t refer(COB_THIS* ctx, LookSymTable* table, const char16_t* name, OB_VARIABLE* out) {
    const uint32_t id = table ? ob_looksym_reference(ctx, table, name) : uint32_t{OB_NO_ID};
    return describe(table, id, out) ? id : uint32_t{OB_NO_ID};
}

uint32_t ob_local_var_reference(COB_THIS* ctx, const char16_t* name, OB_VARIABLE* out) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_local_var_reference");
    return refer(ctx, open_table(ctx, nullptr), name, out);
}

uint32_t ob_shared_var_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_VARIABLE* out) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_shared_var_reference");
    return refer(ctx, ob_group_variables(ctx, group), name, out);
}

uint32_t ob_lookup_shared_var_info(COB_THIS* ctx, uint32_t group, uint32_t id, OB_VARIABLE* out) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_lookup_shared_var_info");
    const OB_GROUP* data = ob_group_data(ctx, group);
    return data && describe(ob_group_variables(ctx, data), id, out);
}

static void set_value(OBDATA* cell, uint64_t value) {
    if (cell)
        cell->value = value;
}

void ob_local_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_local_set_var");
    set_value(cell_of(open_table(ctx, group), id), value);
}

void ob_global_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_global_set_var");
    set_value(cell_of(ob_group_variables(ctx, group), id), value);
}

void ob_local_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_local_set_id_var");
    set_value(cell_of(open_table(ctx, group), id), value);
}

void ob_global_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_global_set_id_var");
    set_value(cell_of(ob_group_variables(ctx, group), id), value);
}

void ob_clear_shared_vars(COB_THIS* ctx, OB_GROUP* group, uint32_t which) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_clear_shared_vars");
    LookSymTable* table = ob_group_variables(ctx, group);
    const uint32_t used = table && table->lookup ? table->lookup->used : 0;
    for (uint32_t id = 0; id < used; ++id) {
        const OBDATA* cell = cell_of(table, id);
        if (cell && which == (cell->flags & OB_SHARED_KIND ? 2u : 1u))
            ob_looksym_delete(ctx, table, id);
    }
}

// --- Cells -------------------------------------------------------------------------------------------------

// The symbol by which a variable stands for one of another group.
static uint32_t global_symbol(const OBDATA* cell) {
    return static_cast<uint16_t>(cell->value);
}

OBDATA* ob_get_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id) {
    OBDATA* cell = cell_of(table, id);
    if (!cell)
        return nullptr;
    if (cell->is_packet()) {
        const OB_REFPAK* packet = cell->packet;
        *group = packet ? ob_group_data(ctx, packet->group) : nullptr;
        return packet ? ot_packet_cell(ctx, packet) : nullptr;
    }
    if ((cell->flags & OB_REFERENCE) != OB_REF_GLOBAL)
        return cell;
    uint32_t index = global_symbol(cell);
    return ob_global_indirect(ctx, group, &index);
}

OBDATA* ob_get_unupdated_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id) {
    OBDATA* cell = cell_of(table, id);
    if (!cell)
        return nullptr;
    const uint16_t reference = cell->flags & OB_REFERENCE;
    if (reference == OB_REF_GLOBAL)
        return ob_get_unupdated_global_var(ctx, group, global_symbol(cell));
    if (reference != OB_REF_PLAIN && ctx->mode == OB_MODE_MINIMUM)
        ob_tell_compiler(ctx, OB_CM_VARIABLE_KIND, nullptr);
    return cell;
}

OBDATA* ob_get_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return *group ? ob_get_unupdated_var(ctx, group, ob_group_variables(ctx, *group), id) : nullptr;
}

OBDATA* ob_get_instance_or_shared_var_cell(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return ob_get_unupdated_var(ctx, group, open_table(ctx, *group), id);
}

OBDATA* ob_get_unconverted_var(COB_THIS* ctx, OB_GROUP** group, uint32_t id, bool global) {
    if (global)
        return ob_get_shared_var_cell(ctx, group, id);
    return ob_get_unupdated_var(ctx, group, open_table(ctx, nullptr), id);
}

static OBDATA* find_global(COB_THIS* ctx, OB_GROUP** group, const char16_t* name) {
    uint16_t owner = OB_NO_GROUP;
    const uint32_t id = ob_global_decl_search(ctx, name, &owner);
    *group = ob_group_data(ctx, owner);
    return *group ? cell_of(ob_group_variables(ctx, *group), id) : nullptr;
}

OBDATA* ob_get_unupdated_global_var(COB_THIS* ctx, OB_GROUP** group, uint32_t symbol) {
    const OB_GLBSYM_ENTRY* entry = *group ? ob_glbsym_entry((*group)->globals, symbol) : nullptr;
    return entry ? find_global(ctx, group, ob_glbsym_name(*group, entry)) : nullptr;
}

OBDATA* ob_get_global_var_data(COB_THIS* ctx, const char16_t* name) {
    OB_GROUP* group;
    return find_global(ctx, &group, name);
}

LookSymTable* ob_get_symtab(COB_THIS* ctx, LookSymTable* table, OB_GROUP** group, uint32_t id) {
    const OBDATA* cell = cell_of(table, id);
    if (!cell || (cell->flags & OB_REFERENCE) != OB_REF_GLOBAL)
        return table;
    uint32_t index = global_symbol(cell);
    return ob_global_indirect(ctx, group, &index) ? ob_group_variables(ctx, *group) : nullptr;
}

LookSymTable* ob_get_local_symtab(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return ob_get_symtab(ctx, open_table(ctx, *group), group, id);
}

OBDATA* ob_get_local_var_lvalue(COB_THIS* ctx, const OB_REFPAK** packet, uint32_t id) {
    const OBDATA* cell = cell_of(open_table(ctx, nullptr), id);
    *packet = cell && cell->is_packet() ? cell->packet : nullptr;
    return *packet ? ot_packet_cell(ctx, *packet) : nullptr;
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
        kx_trace(ctx, OB_TRACE_ERRORS, u"Variable not resolved correctly in ob_global_indirect\n");
        return nullptr;
    }
    *group = ob_group_data(ctx, symbol.group);
    *index = symbol.id;
    OBDATA* cell = *group ? cell_of(ob_group_variables(ctx, *group), symbol.id) : nullptr;
    if (cell && ctx->runtime_on)
        ot_resolve_const_node(ctx, *group, cell);
    return cell;
}

OBDATA* ob_local_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index) {
    return ob_global_indirect(ctx, &group, &index);
}

OBDATA* ob_shared_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index) {
    return ob_global_indirect(ctx, &group, &index);
}

OBDATA* ob_shared_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t id) {
    return cell_of(ob_group_variables(ctx, group), id);
}

// `out` may be a slot, so what is beside value, flags and type stays.
static void pass_by_reference(COB_THIS* ctx, OBDATA* out, OBDATA* cell, const OB_GROUP* group) {
    out->packet = cell ? ot_build_simple_refpak(ctx, cell, group->id) : nullptr;
    out->type = cell ? cell->type : uint16_t{OB_VOID};
    const uint16_t flags = cell ? cell->flags & ~(OB_REFERENCE | OB_BORROWED) : uint16_t{OB_NULL};
    out->flags = flags | OB_REF_PACKET;
}

void ob_local_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index) {
    OBDATA* cell = ob_global_indirect(ctx, &group, &index);
    pass_by_reference(ctx, out, cell, group);
}

void ob_shared_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index) {
    ob_local_global_refpkt(ctx, out, group, index);
}

void ob_shared_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t id) {
    pass_by_reference(ctx, out, ob_shared_lv(ctx, group, id), group);
}
