// The instructions that push variables, literals and the instances around the running code.
#include "engine/instructions/sfpush.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/values/otassign.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/sfvalue.h"
#include "numbers/errors.h"

#include <cstring>

namespace {

uint16_t id_of(const OB_GROUP* group) {
    return group ? group->id : OB_NO_GROUP;
}

// --- Where variables are -----------------------------------------------------------------------------------

struct Place {
    OBDATA* cell; // null: there is none
    uint16_t group;
};
using Location = Place (*)(COB_THIS* ctx, uint32_t id);

Place in_table(const LookSymTable* table, uint32_t id, uint16_t group) {
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    return {entry ? &entry->node : nullptr, group};
}

Place looked_up(COB_THIS* ctx, uint32_t id, OBDATA* (*find)(COB_THIS*, OB_GROUP**, uint32_t)) {
    OB_GROUP* group = ctx->curr_group;
    OBDATA* cell = find(ctx, &group, id);
    return {cell, id_of(group)};
}

Place local(COB_THIS* ctx, uint32_t id) {
    if (ctx->mode == OB_MODE_MINIMUM)
        return looked_up(ctx, id, ob_get_instance_or_shared_var_cell);
    return in_table(ctx->curr_routine ? &ctx->curr_routine->variables : nullptr, id,
                    ctx->curr_frame ? ctx->curr_frame->group : id_of(ctx->curr_group));
}

Place shared(COB_THIS* ctx, uint32_t id) {
    if (ctx->mode == OB_MODE_MINIMUM)
        return looked_up(ctx, id, ob_get_shared_var_cell);
    const OB_GROUP* group = ctx->curr_group;
    return in_table(group ? ob_group_variables(ctx, group) : nullptr, id, id_of(group));
}

Place global(COB_THIS* ctx, uint32_t symbol) {
    if (ctx->mode == OB_MODE_MINIMUM)
        return looked_up(ctx, symbol, ob_get_unupdated_global_var);
    OB_GROUP* group = ctx->curr_group;
    OBDATA* cell = ob_global_indirect(ctx, &group, &symbol);
    return {cell, id_of(group)};
}

OB_REFPAK* argument_packet(COB_THIS* ctx, uint32_t id) {
    const OBDATA* cell = local(ctx, id).cell;
    return cell && cell->is_packet() ? cell->packet : nullptr;
}

Place referenced(COB_THIS* ctx, uint32_t id) {
    if (ctx->mode == OB_MODE_MINIMUM)
        return local(ctx, id);
    const OB_REFPAK* packet = argument_packet(ctx, id);
    return packet ? Place{ot_packet_cell(ctx, packet), packet->group} : Place{};
}

// --- What is pushed of them --------------------------------------------------------------------------------

using Flavour = bool (*)(COB_THIS* ctx, Place variable);

template <OB_VALUE_TYPE AS>
bool value(COB_THIS* ctx, Place variable) {
    sf_set_value<AS>(ctx, sf_push(ctx), *variable.cell, variable.group);
    return true;
}

bool lvalue(COB_THIS* ctx, Place variable) {
    sf_load_lvalue(sf_push(ctx), variable.cell, variable.group);
    return true;
}

bool new_packet(COB_THIS* ctx, Place variable) {
    sf_refer(sf_push(ctx), ot_packet_to(variable.cell, variable.group));
    return true;
}

template <Location LOCATION, Flavour FLAVOUR>
uint32_t push_variable(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const Place variable = LOCATION(ctx, operands[0]);
    return variable.cell && FLAVOUR(ctx, variable);
}

// In the minimum runtime variables get their initial values only when they are read.
Place initialised_local(COB_THIS* ctx, uint32_t id) {
    const Place variable = local(ctx, id);
    if (ctx->mode == OB_MODE_MINIMUM && variable.cell && !variable.cell->is_null())
        ot_init_var_node(ctx, ob_group_data(ctx, variable.group), variable.cell);
    return variable;
}

Place local_in_current_group(COB_THIS* ctx, uint32_t id) {
    return {local(ctx, id).cell, id_of(ctx->curr_group)};
}

// An argument by reference is handed on in the caller's own packet.
template <Flavour IN_MINIMUM_RUNTIME>
uint32_t pass_argument_on(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    if (ctx->mode == OB_MODE_MINIMUM)
        return push_variable<local, IN_MINIMUM_RUNTIME>(ctx, operands, scratch);
    OB_REFPAK* packet = argument_packet(ctx, operands[0]);
    if (!packet)
        return 0;
    sf_set_packet(sf_push(ctx), packet);
    sf_slot(ctx)->node.slot.flags = OB_SLOT_LVALUE;
    return 1;
}

// --- Literals ----------------------------------------------------------------------------------------------

template <uint16_t TYPE, uint16_t MASK = 0xFFFF>
uint32_t push_word(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    sf_set(sf_push(ctx), operands[0] & MASK, OB_NEW_WORD, TYPE);
    return 1;
}

template <uint16_t FLAGS, uint16_t TYPE>
uint32_t push_two_words(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    sf_set(sf_push(ctx), sf_long_operand(operands), FLAGS, TYPE);
    return 1;
}

template <OB_VALUE_TYPE TYPE>
uint32_t push_pooled(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    const void* data = sf_find_literal(ctx, sf_long_operand(operands), TYPE);
    if (!data)
        return sf_refuse(ctx, operands, scratch);
    OB_VALUE_SLOT* slot = sf_push(ctx);
    if constexpr (sf_is_in_room(TYPE))
        sf_set(slot, std::memcpy(slot->room, data, sizeof(OT_NUMBER<TYPE>)), OB_NEW_POINTER, TYPE);
    else
        sf_set(slot, data, OB_NEW_POINTER | OB_BORROWED, TYPE);
    return 1;
}

uint32_t push_enum(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const bool is_own = ob_handle_kind(operands[1]) == OB_HANDLE_GROUP;
    sf_set(sf_push(ctx), operands[0], OB_NEW_ENUM, operands[1],
           is_own ? id_of(ctx->curr_group) : ctx->sys_group_id);
    return 1;
}

uint32_t push_reference(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    sf_set(sf_push(ctx), sf_long_operand(operands), 0, OB_VOID, id_of(ctx->curr_group));
    return 1;
}

uint32_t push_null(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_push(ctx);
    std::memset(slot->room, 0, sizeof slot->room);
    sf_set(slot, uint64_t{0}, OB_NULL, operands[0], id_of(ctx->curr_group));
    return 1;
}

// --- Instances ---------------------------------------------------------------------------------------------

uint32_t push_instance(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_GROUP* group = nullptr;
    const uint16_t type = instance ? ob_get_obinst_class(ctx, instance, &group) : OB_NO_CLASS;
    sf_set(sf_push(ctx), instance, OB_NEW_POINTER, type, id_of(group));
    return 1;
}

uint32_t fail_without_instance(COB_THIS* ctx) {
    rt_error(ctx, errors::null_object);
    return 0;
}

OB_OBJECT* parent_of(OB_OBJECT* instance) {
    OB_OBJECT* parent = nullptr;
    instance->getParent(&parent);
    return parent;
}

uint32_t push_this(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    return push_instance(ctx, ctx->curr_instance);
}

uint32_t push_parent(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    if (!ctx->curr_instance)
        return fail_without_instance(ctx);
    OB_OBJECT* parent = parent_of(ctx->curr_instance);
    push_instance(ctx, parent);
    return parent ? 1 : rt_error(ctx, errors::no_parent);
}

uint32_t push_nth_parent(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_OBJECT* instance = ctx->curr_instance;
    for (uint32_t step = 0; instance && step < operands[0]; ++step)
        instance = parent_of(instance);
    return instance ? push_instance(ctx, instance) : fail_without_instance(ctx);
}

uint32_t push_primary(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    if (!ctx->curr_instance)
        return fail_without_instance(ctx);
    return push_instance(ctx, ob_get_primary_rtinst(ctx, ctx->curr_instance));
}

} // namespace

const void* sf_find_literal(const COB_THIS* ctx, uint32_t reference, uint16_t type) {
    const OB_CONPOOL* pool = nullptr;
    if (reference & OB_GROUP_CONST)
        pool = ctx->curr_group ? ctx->curr_group->pool : nullptr;
    else if (ctx->curr_routine)
        pool = ctx->curr_routine->pool;
    if (!pool)
        return nullptr;
    if (type == OB_STRING)
        return ob_checked_text(pool, reference);
    return ob_checked_const(pool, reference, ob_type_info(type).data_size);
}

void sf_enter_push_handlers(RT_HANDLERS& table) {
#define SF_FLAVOURS(place, location)                                                                         \
    table[SM_PUSH_##place] = push_variable<location, value<OB_VOID>>;                                        \
    table[SM_PUSH_##place##_DOUBLE] = push_variable<location, value<OB_DOUBLE>>;                             \
    table[SM_PUSH_##place##_LONGLONG] = push_variable<location, value<OB_LONGLONG>>;                         \
    table[SM_PUSH_##place##_DEC] = push_variable<location, value<OB_DEC>>;                                   \
    table[SM_PUSH_##place##_ANY] = push_variable<location, value<OB_ANY>>;                                   \
    table[SM_PUSH_##place##_LV] = push_variable<location, lvalue>;                                           \
    table[SM_PUSH_##place##_RP] = push_variable<location, new_packet>
    SF_FLAVOURS(LOCAL_VAR, local);
    SF_FLAVOURS(SHARED_VAR, shared);
    SF_FLAVOURS(LOCAL_GLOBREF, global);
    SF_FLAVOURS(SHARED_GLOBREF, global);
    SF_FLAVOURS(LOCAL_ARGREF, referenced);
#undef SF_FLAVOURS
    table[SM_PUSH_LOCAL_VAR] = push_variable<initialised_local, value<OB_VOID>>;
    table[SM_PUSH_LOCAL_VAR_RP] = push_variable<local_in_current_group, new_packet>;
    table[SM_PUSH_LOCAL_ARGREF_LV] = pass_argument_on<lvalue>;
    table[SM_PUSH_LOCAL_ARGREF_RP] = pass_argument_on<new_packet>;

    table[SM_PUSH_CONST_INT] = push_word<OB_INT>;
    table[SM_PUSH_CONST_UINT] = push_word<OB_UINT>;
    table[SM_PUSH_CONST_BYTE] = push_word<OB_BYTE, 0xFF>;
    table[SM_PUSH_CONST_BOOL] = push_word<OB_BOOL>;
    table[SM_PUSH_CONST_LONG] = push_two_words<OB_NEW_LONG, OB_LONG>;
    table[SM_PUSH_CONST_ULONG] = push_two_words<OB_NEW_LONG, OB_ULONG>;
    table[SM_PUSH_CONST_FLOAT] = push_two_words<OB_NEW_REAL, OB_FLOAT>;
    table[SM_PUSH_CONST_DOUBLE] = push_pooled<OB_DOUBLE>;
    table[SM_PUSH_CONST_LONGLONG] = push_pooled<OB_LONGLONG>;
    table[SM_PUSH_CONST_DEC] = push_pooled<OB_DEC>;
    table[SM_PUSH_CONST_STRING] = push_pooled<OB_STRING>;
    table[SM_PUSH_CONST_DATE] = push_pooled<OB_DATE>;
    table[SM_PUSH_CONST_TIME] = push_pooled<OB_TIME>;
    table[SM_PUSH_CONST_ENUM] = push_enum;
    table[SM_PUSH_CONST_REF] = push_reference;
    table[SM_PUSH_NULL] = push_null;

    table[SM_PUSH_THIS] = push_this;
    table[SM_PUSH_PARENT] = push_parent;
    table[SM_PUSH_NTH_PARENT] = push_nth_parent;
    table[SM_PUSH_PRIMARY] = push_primary;
}
