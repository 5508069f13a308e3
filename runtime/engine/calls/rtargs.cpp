#include "engine/calls/rtargs.h"

#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "core/values/otconvert.h"
#include "engine/instructions/sfhandler.h"
#include "engine/instructions/sfpush.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

// A string made of a character argument, until the function returns.
struct RT_CONVERTED_ARGUMENT {
    RT_CONVERTED_ARGUMENT* next;
    OBDATA cell;
};

static bool is_read_only(const OBDATA* argument) {
    return (argument->flags & OB_REFERENCE) == OB_REF_READONLY;
}

static bool is_wide_number(const OBDATA& node) {
    return (node.type == OB_DOUBLE || node.type == OB_LONGLONG || node.type == OB_DEC) && !node.is_array();
}

// Without an address the number is null, and reads as 0.
static void put_in_room(OB_VALUE_SLOT* slot, uint16_t type, const void* number) {
    if (type == OB_DEC) {
        ShrDecimal value = SHR_DEC_NULL;
        if (number)
            std::memcpy(&value, number, sizeof value);
        sf_set_in_room(slot, value, !number, type);
    } else {
        uint64_t bits = 0;
        if (number)
            std::memcpy(&bits, number, sizeof bits);
        sf_set_in_room(slot, bits, !number, type);
    }
}

// --- Arguments ---------------------------------------------------------------------------------------------

void ArgumentScope::free_converted() {
    while (RT_CONVERTED_ARGUMENT* converted = ctx_->args.converted) {
        ctx_->args.converted = converted->next;
        ot_free_val_ptr(ctx_, &converted->cell);
        ob_free_memory(ctx_, converted);
    }
}

OBDATA* ot_get_next_evaled_arg_no_convert(COB_THIS* ctx) {
    const uint32_t index = ctx->args.next++;
    return ctx->args.first && index < ctx->args.count ? rt_argument(ctx->args, index) : nullptr;
}

[[gnu::noinline]] static OBDATA* characters_as_string(COB_THIS* ctx, OBDATA* argument) {
    auto* converted = shr_new_record<RT_CONVERTED_ARGUMENT>(ctx->heap, ctx->lvalue_subpool);
    if (!converted)
        return nullptr;
    char16_t* text = ot_get_string_value(ctx, argument);
    *converted = {ctx->args.converted, ob_node(text, OB_NEW_POINTER | !text, OB_STRING)};
    ctx->args.converted = converted;
    return &converted->cell;
}

OBDATA* ot_get_next_evaled_arg(COB_THIS* ctx) {
    OBDATA* argument = ot_get_next_evaled_arg_no_convert(ctx);
    if (!argument || argument->type != OB_CHAR || argument->is_null() || argument->is_packet())
        return argument;
    return characters_as_string(ctx, argument);
}

OBDATA* ot_get_next_lvalue_arg(COB_THIS* ctx, uint16_t* group) {
    OBDATA* argument = ot_get_next_evaled_arg_no_convert(ctx);
    if (group)
        *group = argument ? rt_argument_group(ctx->args, ctx->args.next - 1) : OB_NO_GROUP;
    return argument;
}

OB_REFPAK* ot_arg_packet(OBDATA* argument) {
    return argument && argument->is_packet() ? argument->packet : nullptr;
}

void ot_release_arg(COB_THIS* ctx, OBDATA* argument) {
    if (argument && (argument->flags & OB_REFERENCE) == OB_REF_PLAIN)
        ot_free_val_ptr(ctx, argument);
}

OBDATA* ot_get_next_value_arg(COB_THIS* ctx, uint32_t* null) {
    OBDATA* argument = ot_get_next_evaled_arg_no_convert(ctx);
    if (argument && argument->is_packet())
        argument = nullptr;
    *null = !argument || argument->is_null();
    return argument;
}

int32_t ot_get_simple_longarg(COB_THIS* ctx, uint32_t* null) {
    const OBDATA* argument = ot_get_next_value_arg(ctx, null);
    return argument ? static_cast<int32_t>(argument->value) : 0;
}

OBDATA ot_take_cell(COB_THIS* ctx, OBDATA* source) {
    OBDATA value = *source;
    const bool taken = source->storage() == OB_KIND_CONSTANT
                           ? ot_resolve_const_node(ctx, ctx->curr_group, &value) != nullptr
                           : ot_take_value(ctx, source, &value.value) != 0;
    if (!taken)
        value = ob_node(uint64_t{0}, value.flags | OB_NULL, value.type);
    value.flags &= is_read_only(source) ? ~(OB_BORROWED | OB_REFERENCE) : ~OB_BORROWED;
    return value;
}

// --- Results -----------------------------------------------------------------------------------------------

static uint16_t group_id(const OB_GROUP* group) {
    return group ? group->id : OB_NO_GROUP;
}

static OB_VALUE_SLOT* open_return_slot(COB_THIS* ctx, uint16_t group) {
    ctx->return_value->node.slot = {group, RT_SLOT_RETURNED, 0};
    return ctx->return_value;
}

// One that was stored before: finally code can overrule a return.
static void drop_result(COB_THIS* ctx) {
    OBDATA& node = ctx->return_value->node;
    if (node.storage() == OB_KIND_POINTER && !node.is_object()) [[unlikely]]
        ot_free_out_node(ctx, &node);
}

static void set_return_number(COB_THIS* ctx, uint16_t type, const void* number) {
    put_in_room(ctx->return_value, type, number);
    OB_VALUE_SLOT* slot = open_return_slot(ctx, OB_NO_GROUP);
    if (!number && type == OB_DEC)
        slot->node.data = nullptr;
}

void ot_set_return_val(COB_THIS* ctx, OBDATA* value) {
    if (is_wide_number(*value)) {
        set_return_number(ctx, value->type, value->is_null() ? nullptr : ot_node_data(ctx, value));
        return ot_release_arg(ctx, value);
    }

    uint16_t group = OB_NO_GROUP;
    if (ob_is_class_type(value->type))
        group = group_id(ob_handle_kind(value->type) == OB_HANDLE_SYSTEM ? ctx->sys_group : ctx->curr_group);
    const OBDATA taken = ot_take_cell(ctx, value);
    OBDATA& node = open_return_slot(ctx, group)->node;
    node.value = taken.value;
    node.flags = taken.flags;
    node.type = taken.type;
}

void ot_set_return_double(COB_THIS* ctx, const double* value, uint32_t null) {
    set_return_number(ctx, OB_DOUBLE, null ? nullptr : value);
}

void ot_set_return_longlong(COB_THIS* ctx, const int64_t* value, uint32_t null) {
    set_return_number(ctx, OB_LONGLONG, null ? nullptr : value);
}

void ot_set_return_from_slot(COB_THIS* ctx, const OB_VALUE_SLOT* slot, uint16_t group) {
    drop_result(ctx);
    const OBDATA& node = slot->node;
    if (is_wide_number(node)) {
        OBDATA value = node;
        set_return_number(ctx, value.type, value.is_null() ? nullptr : ot_node_data(ctx, &node));
        if (!ot_in_own_room(&node))
            ot_release_arg(ctx, &value);
        return;
    }
    sf_move(ctx->return_value, slot);
    if (node.flags & OB_BORROWED) [[unlikely]] {
        OBDATA value = node;
        ctx->return_value->node = ot_take_cell(ctx, &value);
    }
    open_return_slot(ctx, group);
}

void ot_set_return_null(COB_THIS* ctx, uint16_t type) {
    drop_result(ctx);
    OBDATA& node = open_return_slot(ctx, group_id(ctx->curr_group))->node;
    node.value = 0;
    node.flags = (node.flags & ~OB_IS_ARRAY) | OB_NULL;
    node.type = type;
}

void ot_no_return_val(COB_THIS* ctx) {
    drop_result(ctx);
    OB_VALUE_SLOT* slot = ctx->return_value;
    slot->node = ob_node(uint64_t{0}, 0, OB_VOID);
    std::memset(slot->room, 0, sizeof slot->room);
}

OB_VALUE_SLOT* rtReturnValGet(COB_THIS* ctx) {
    return ctx->call_return;
}

void rtReturnValFree(COB_THIS* ctx) {
    OB_VALUE_SLOT* slot = ctx->call_return;
    if (!slot || is_wide_number(slot->node) || !ot_type_loc(&slot->node))
        return;
    if (slot->node.storage() == OB_KIND_POINTER && ot_in_own_room(&slot->node))
        return;
    OBDATA value = slot->node; // the slot holds an instance no longer, and a destructor's call reuses it
    slot->node.value = 0;
    ot_free_out_node(ctx, &value);
}

uint16_t ot_get_return_type(COB_THIS* ctx) {
    return ctx->call_return ? ctx->call_return->node.type : uint16_t{OB_VOID};
}

OB_VALUE_SLOT* ot_take_return_val(COB_THIS* ctx, uint16_t* group) {
    OB_VALUE_SLOT* slot = ctx->call_return;
    *group = slot ? slot->node.slot.group : OB_NO_GROUP;
    if (slot && !(std::exchange(slot->node.slot.flags, 0) & RT_SLOT_RETURNED))
        slot->node.type = OB_VOID;
    return slot;
}

template <class Number>
static OB_VALUE_SLOT* take_number(COB_THIS* ctx, uint16_t type, Number* out, uint16_t* group) {
    OB_VALUE_SLOT* slot = ot_take_return_val(ctx, group);
    if (slot && slot->node.type == type && !slot->node.is_null() && !slot->node.is_array())
        std::memcpy(out, slot->room, sizeof *out);
    return slot;
}

OB_VALUE_SLOT* ot_take_return_double(COB_THIS* ctx, double* out, uint16_t* group) {
    *out = 0;
    return take_number(ctx, OB_DOUBLE, out, group);
}

OB_VALUE_SLOT* ot_take_return_longlong(COB_THIS* ctx, int64_t* out, uint16_t* group) {
    *out = 0;
    return take_number(ctx, OB_LONGLONG, out, group);
}

OB_VALUE_SLOT* ot_take_return_dec(COB_THIS* ctx, ShrDecimal* out, uint16_t* group) {
    *out = SHR_DEC_NULL;
    return take_number(ctx, OB_DEC, out, group);
}

// --- Copies ------------------------------------------------------------------------------------------------

uint32_t ot_push_value_copy(COB_THIS* ctx, const OBDATA* value, uint16_t group, bool null) {
    OB_VALUE_SLOT* slot = sf_push(ctx);
    if (is_wide_number(*value)) {
        put_in_room(slot, value->type, null || value->is_null() ? nullptr : ot_node_data(ctx, value));
        return 1;
    }
    sf_set(slot, value->value, value->flags, value->type, group);
    return ot_own_stack_value(ctx, 1);
}

uint32_t ot_own_stack_value(COB_THIS* ctx, uint32_t depth) {
    OBDATA& node = sf_slot(ctx, depth)->node;
    if (node.is_packet() || (!node.is_array() && (node.is_null() || is_wide_number(node) ||
                                                  !ob_type_info(node.type).is_out_of_line())))
        return 1;
    if (node.type == OB_BINARY && !node.is_array() && node.storage() == OB_KIND_LONG)
        node.value = 0; // only its length is declared
    const uint16_t group = ctx->curr_group ? ctx->curr_group->id : node.slot.group;
    const uint32_t copied = ot_dup_node_value(ctx, group, &node, true, OT_NO_HOLDER);
    node.flags = node.is_array() ? node.flags & ~(OB_REFERENCE | OB_BORROWED) : OB_NEW_POINTER | !copied;
    return copied;
}

template <class Packet>
static Packet* copy_as(COB_THIS* ctx, const OB_REFPAK* packet) {
    auto* copy = shr_new_record<Packet>(ctx->heap, ctx->lvalue_subpool);
    if (copy)
        *copy = *static_cast<const Packet*>(packet);
    return copy;
}

static OB_REFPAK* copy_packet(COB_THIS* ctx, const OB_REFPAK* packet) {
    if (!packet || packet->kind == OB_REFPAK_CELL)
        return packet ? copy_as<OB_REFPAK>(ctx, packet) : nullptr;
    auto* copy = copy_as<OB_MEMBER_REFPAK>(ctx, packet);
    if (copy && copy->instance)
        ob_insert_instance_ref(ctx, copy->instance, &copy->instance);
    return copy;
}

uint32_t rtDataCopy(COB_THIS* ctx, OBDATA* out, const OBDATA* value, bool deep) {
    if (value->is_packet()) {
        *out = ob_node(copy_packet(ctx, value->packet), OB_NEW_POINTER | OB_REF_PACKET, value->type);
        return out->packet != nullptr;
    }
    *out = ob_node(value->value, value->flags & ~OB_REFERENCE, value->type);
    return ot_dup_node_value(ctx, group_id(ctx->curr_group), out, deep, OT_ROOT_HOLDER);
}

void rtDataFree(COB_THIS* ctx, OBDATA* node) {
    if (ot_type_loc(node))
        ot_free_out_node(ctx, node);
}

// --- Types -------------------------------------------------------------------------------------------------

uint16_t ot_type_srch(const char16_t* name) {
    const auto before = [](const OB_TYPE_NAME& keyword, const char16_t* wanted) {
        return shr_compare_units(keyword.name, wanted) < 0;
    };
    const OB_TYPE_NAME* end = std::end(ob_type_keywords);
    const OB_TYPE_NAME* found = std::lower_bound(ob_type_keywords, end, name, before);
    return found != end && shr_compare_units(found->name, name) == 0 ? found->type : OB_NO_ID;
}

OT_TYPE_ATTR ot_type_attr(uint16_t type) {
    return ob_names_class(type) ? OT_ATTR_EXACT : ob_type_info(type).attribute;
}

uint32_t ot_type_loc(const OBDATA* node) {
    if (node->is_array())
        return 1;
    if (ob_names_class(node->type))
        return ob_subkind(node->flags) != OB_CLASS_ENUM;
    return ob_type_info(node->type).is_out_of_line();
}

const char16_t* ot_get_class_name(COB_THIS* ctx, OB_GROUP* group, uint16_t type) {
    if (type < OB_VALUE_TYPES)
        return ob_type_table[type].name;
    if (ob_handle_kind(type) == OB_HANDLE_SYSTEM)
        group = ctx->sys_group;
    const OB_LOOKUP_ENTRY* entry =
        group && ob_names_class(type) ? ob_class_table_entry(group, type) : nullptr;
    return entry ? ob_looksym_name(&group->types->classes, entry) : u"";
}
