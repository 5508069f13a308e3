#include "api/kxmodules.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obenum.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otquery.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obgrptab.h"

#include <bit>

// --- Variables ---------------------------------------------------------------------------------------------

OBDATA* ob_get_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id) {
    OBDATA* cell = ob_variable_cell(table, id);
    if (!cell)
        return nullptr;
    if (cell->is_packet()) {
        const OB_REFPAK* packet = cell->packet;
        *group = packet ? ob_group_data(ctx, packet->group) : nullptr;
        return packet ? ot_packet_cell(ctx, packet) : nullptr;
    }
    if ((cell->flags & OB_REFERENCE) != OB_REF_GLOBAL)
        return cell;
    uint32_t index = ob_global_symbol(cell);
    return ob_global_indirect(ctx, group, &index);
}

// A variable's cell, and the group in which its type is read.
struct Variable {
    OBDATA* cell;
    OB_GROUP* group;
};

static Variable local_var(COB_THIS* ctx, OB_GROUP* group, uint32_t index) {
    if (!ctx->curr_routine)
        return {};
    OBDATA* cell = ob_get_var(ctx, &group, &ctx->curr_routine->variables, index);
    return {cell, group};
}

static Variable shared_var(COB_THIS* ctx, uint32_t id, uint32_t index) {
    OB_GROUP* group = ob_group_data(ctx, id);
    LookSymTable* table = group ? ob_group_variables(ctx, group) : nullptr;
    if (!table)
        return {};
    OBDATA* cell = ob_get_var(ctx, &group, table, index);
    return {cell, group};
}

static uint32_t store(COB_THIS* ctx, const Variable& variable, OBDATA* value) {
    const uint32_t group = variable.group ? variable.group->id : OB_NO_GROUP;
    return variable.cell && ot_set_lvalue(ctx, group, variable.cell, value, false);
}

OBDATA* ot_get_local_var(COB_THIS* ctx, uint32_t group, uint32_t index) {
    return local_var(ctx, ob_group_data(ctx, group), index).cell;
}

OBDATA* ot_get_shared_var(COB_THIS* ctx, uint32_t group, uint32_t index) {
    return shared_var(ctx, group, index).cell;
}

uint32_t ot_set_local_var(COB_THIS* ctx, uint32_t index, OBDATA* value) {
    return store(ctx, local_var(ctx, ctx->curr_group, index), value);
}

uint32_t ot_set_shared_var(COB_THIS* ctx, uint32_t group, uint32_t index, OBDATA* value) {
    return store(ctx, shared_var(ctx, group, index), value);
}

uint32_t ot_set_local_array_item(COB_THIS* ctx, uint32_t index, uint32_t item, OBDATA* value) {
    return ot_set_array_item(ctx, local_var(ctx, ctx->curr_group, index).cell, item, value);
}

uint32_t ot_set_shared_array_item(COB_THIS* ctx, uint32_t group, uint32_t index, uint32_t item,
                                  OBDATA* value) {
    return ot_set_array_item(ctx, shared_var(ctx, group, index).cell, item, value);
}

OBDATA* ob_get_local_var_lvalue(COB_THIS* ctx, const OB_REFPAK** packet, uint32_t id) {
    const OBDATA* cell = ob_variable_cell(ob_open_variables(ctx, nullptr), id);
    *packet = cell && cell->is_packet() ? cell->packet : nullptr;
    return *packet ? ot_packet_cell(ctx, *packet) : nullptr;
}

OBDATA* ob_get_unconverted_var(COB_THIS* ctx, OB_GROUP** group, uint32_t id, bool global) {
    if (global)
        return ob_get_shared_var_cell(ctx, group, id);
    return ob_get_unupdated_var(ctx, group, ob_open_variables(ctx, nullptr), id);
}

LookSymTable* ob_get_symtab(COB_THIS* ctx, LookSymTable* table, OB_GROUP** group, uint32_t id) {
    const OBDATA* cell = ob_variable_cell(table, id);
    if (!cell || (cell->flags & OB_REFERENCE) != OB_REF_GLOBAL)
        return table;
    uint32_t index = ob_global_symbol(cell);
    return ob_global_indirect(ctx, group, &index) ? ob_group_variables(ctx, *group) : nullptr;
}

LookSymTable* ob_get_local_symtab(COB_THIS* ctx, OB_GROUP** group, uint32_t id) {
    return ob_get_symtab(ctx, ob_open_variables(ctx, *group), group, id);
}

// --- Through the global symbols ----------------------------------------------------------------------------

OBDATA* ob_local_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index) {
    return ob_global_indirect(ctx, &group, &index);
}

OBDATA* ob_shared_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index) {
    return ob_global_indirect(ctx, &group, &index);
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

// --- Fields ------------------------------------------------------------------------------------------------

uint32_t ob_get_inst_runtime_flag(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_GROUP* group;
    ob_get_obinst_class(ctx, instance, &group);
    return group && group->flags & OB_GROUP_IS_WINDOW;
}

static OBDATA read_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    OBDATA node;
    return *ob_get_field(ctx, instance, field, &node);
}

uint32_t ob_get_uint_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    return static_cast<uint16_t>(read_field(ctx, instance, field).value);
}

uint32_t ob_get_byte_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    return static_cast<uint8_t>(read_field(ctx, instance, field).value);
}

uint32_t ob_get_ulong_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    return static_cast<uint32_t>(read_field(ctx, instance, field).value);
}

void ob_get_float_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, float* out) {
    *out = read_field(ctx, instance, field).real();
}

int32_t ob_set_float_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, float value) {
    OBDATA node = ob_node(std::bit_cast<uint32_t>(value), OB_NEW_REAL, OB_FLOAT);
    return ob_set_field(ctx, instance, field, &node);
}

OBDATA* ob_get_indirect_obdata(COB_THIS* ctx, OB_OBJECT* instance, OB_INDIRECT_DATA* descriptor) {
    if (!descriptor->routine) {
        ot_init_node_of_type(ctx, &descriptor->empty, descriptor->type);
        return &descriptor->empty;
    }

    const RT_CALL call = {0, instance};
    rtRoutineExecByName(ctx, descriptor->routine, &call, nullptr, 0, 0, 1);
    OBDATA* result = &rtReturnValGet(ctx)->node;
    if (!descriptor->enum_name && ob_handle_kind(result->type) == OB_HANDLE_SYSTEM &&
        ob_is_type_enum(ctx, ctx->sys_group, result->type)) {
        descriptor->enum_name =
            ob_get_enum_value_name(ctx, ctx->sys_group, result->type, static_cast<uint16_t>(result->value));
    }
    return result;
}

static OBDATA packet_node(OB_REFPAK* packet) {
    return packet ? ob_node(packet, OB_REF_PACKET, packet->type)
                  : ob_node(uint64_t{0}, OB_REF_PACKET | OB_NULL, OB_VOID);
}

void ob_instance_flditemupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field,
                                      uint32_t item) {
    const uint32_t group = ob_get_obinst_group_hndl(ctx, instance);
    *out = packet_node(ot_build_field_item_refpak(ctx, group, instance, field, item));
}

void ob_instance_simple_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field) {
    OBDATA* cell = ob_instance_lv(ctx, instance, field);
    const uint32_t group = ob_get_obinst_group_hndl(ctx, instance);
    *out = packet_node(cell ? ot_build_simple_refpak(ctx, cell, group) : nullptr);
}

OB_OBJECT* ot_get_nested_obinst(COB_THIS* ctx, OB_OBJECT* instance) {
    return ob_get_parent_obinst(ctx, instance);
}
