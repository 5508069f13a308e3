/*
 * Moves values between the evaluation cells and built-in functions, and answers questions about
 * type words. ot_set_arglist comes first; then each getter takes the next argument through the
 * cursor in the context. Results go to the context's return slot, which is marked as set, and
 * values that change owner pass through one routine that copies or takes them.
 */
#include "engine/rtargs.h"

#include "classes/obtype.h"
#include "core/otarray.h"
#include "core/otassign.h"
#include "core/otconvert.h"
#include "shr/shr_text.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// --- Arguments ---------------------------------------------------------------------------------------------

void ot_set_arglist(COB_THIS* ctx, const RT_ARGUMENTS& arguments) {
    ctx->args = arguments;
    // Reading starts at the first argument, whatever position the caller's list had.
    ctx->args.next = 0;
}

OBDATA* ot_get_next_lvalue_arg(COB_THIS* ctx) {
    const RT_ARGUMENTS& list = ctx->args;
    // The cursor moves even when there is no argument left, so further calls keep giving null.
    const uint32_t index = ctx->args.next++;
    if (!list.first || index >= list.count)
        return nullptr;
    // The stride counts bytes: with a stride of 24, argument 2 lies 48 bytes after the first.
    return reinterpret_cast<OBDATA*>(reinterpret_cast<uint8_t*>(list.first) + size_t{index} * list.stride);
}

OB_REFPAK* ot_arg_packet(OBDATA* argument) {
    return argument && argument->is_packet() ? argument->packet : nullptr;
}

// Null when there is none or it has no value of its own.
static OBDATA* next_value(COB_THIS* ctx, uint32_t* null) {
    OBDATA* argument = ot_get_next_lvalue_arg(ctx);
    // The packet's place in the list is used up all the same, so the next getter reads the
    // argument after it.
    if (argument && argument->is_packet())
        argument = nullptr;
    *null = !argument || argument->is_null();
    return argument;
}

static bool is_read_only(const OBDATA* argument) {
    // The whole reference field is compared, so another kind of reference doesn't pass for a
    // read-only one.
    return (argument->flags & OB_REFERENCE) == OB_REF_READONLY;
}

int32_t ot_get_simple_longarg(COB_THIS* ctx, uint32_t* null) {
    const OBDATA* argument = next_value(ctx, null);
    // A null argument still gives what its cell holds; callers must go by the null flag.
    return argument ? static_cast<int32_t>(argument->value) : 0;
}

int32_t ot_get_longarg(COB_THIS* ctx, uint32_t* null) {
    OBDATA* argument = next_value(ctx, null);
    if (!argument)
        return 0;
    return is_read_only(argument) ? ot_get_long_value(ctx, argument) : ot_convert_to_long(ctx, argument);
}

// The value for another owner; null when there is no memory for a copy that it needs.
static OBDATA take_value(COB_THIS* ctx, OBDATA* source) {
    OBDATA value = *source;
    // A constant is resolved within the local copy, so the source cell keeps its reference to the
    // constant.
    const bool taken = source->storage() == OB_KIND_CONSTANT
                           ? ot_resolve_const_node(ctx, ctx->curr_group, &value) != nullptr
                           : ot_take_value(ctx, source, &value.value) != 0;
    // On failure the type stays, but the value becomes a null 0, so that no half-taken address
    // gets out.
    if (!taken)
        value = ob_node(uint64_t{0}, value.flags | OB_NULL, value.type);
    // The new owner's value is no longer borrowed. A copy of a read-only argument also stops being
    // a reference.
    value.flags &= is_read_only(source) ? ~(OB_BORROWED | OB_REFERENCE) : ~OB_BORROWED;
    return value;
}

char16_t* ot_get_valptr_arg(COB_THIS* ctx, uint32_t* null) {
    OBDATA* argument = next_value(ctx, null);
    if (*null)
        return nullptr;

    // This stays null for data held in the cell itself, for arrays of other types and after a
    // failed copy; the caller then sees a null argument.
    char16_t* data = nullptr;
    if (argument->type == OB_CHAR) {
        data = ot_get_string_value(ctx, argument);
        // The text was made from the array, which nobody needs any more unless it was only lent.
        if (argument->is_array() && !is_read_only(argument))
            ot_free_array(ctx, argument);
    } else if (!argument->is_array() && ob_type_info(argument->type).is_out_of_line()) {
        data = take_value(ctx, argument).text;
    }
    *null = !data;
    return data;
}

// --- Results -----------------------------------------------------------------------------------------------

static uint16_t group_id(const OB_GROUP* group) {
    return group ? group->id : OB_NO_GROUP;
}

static OB_VALUE_SLOT* open_return_slot(COB_THIS* ctx, uint16_t group) {
    ctx->return_set = 1;
    // The group tells in which type table a class word is to be looked up.
    ctx->return_value->node.slot = {group, 0, 0};
    return ctx->return_value;
}

// Numbers too wide for the cell are copied into the slot's room; without an address they are null.
static void set_return_number(COB_THIS* ctx, uint16_t type, const void* number) {
    OB_VALUE_SLOT* slot = open_return_slot(ctx, OB_NO_GROUP);
    // Clearing all of the room keeps bytes of an earlier, wider number from staying behind, and
    // makes a null number read as zeros.
    std::memset(slot->room, 0, sizeof slot->room);
    if (number)
        std::memcpy(slot->room, number, ob_type_info(type).data_size);
    // A null DOUBLE or LONGLONG still points to the zeroed room; only a null decimal has no
    // address.
    slot->node.data = number || type != OB_DEC ? slot->room : nullptr;
    slot->node.flags = OB_NEW_POINTER | (number ? 0 : OB_NULL);
    slot->node.type = type;
}

void ot_set_return_val(COB_THIS* ctx, OBDATA* value) {
    const bool is_number = value->type == OB_DOUBLE || value->type == OB_LONGLONG || value->type == OB_DEC;
    if (is_number && !value->is_array()) {
        // The number must be copied into the slot before its source is freed below.
        set_return_number(ctx, value->type, value->is_null() ? nullptr : ot_node_data(ctx, value));
        if (!is_read_only(value))
            ot_free_val_ptr(ctx, value);
        return;
    }

    uint16_t group = OB_NO_GROUP;
    if (ob_is_class_type(value->type))
        group = group_id(ob_subkind(value->flags) & OB_CLASS_ENUM ? ctx->sys_group : ctx->curr_group);
    const OBDATA taken = take_value(ctx, value);
    OBDATA& node = open_return_slot(ctx, group)->node;
    node.value = taken.value;
    node.flags = taken.flags;
    node.type = taken.type;
}

// Leaves an empty VOID slot and withdraws the mark that a result was set.
void ot_no_return_val(COB_THIS* ctx) {
    OB_VALUE_SLOT* slot = ctx->return_value;
    slot->node = ob_node(uint64_t{0}, 0, OB_VOID);
    std::memset(slot->room, 0, sizeof slot->room);
    ctx->return_set = 0;
}

void ot_set_return_null(COB_THIS* ctx, uint16_t type) {
    OB_VALUE_SLOT* slot = open_return_slot(ctx, group_id(ctx->curr_group));
    slot->node.flags |= OB_NULL;
    slot->node.type = type;
}

OB_VALUE_SLOT* rtReturnValGet(COB_THIS* ctx) {
    // This is the result of a call that was made, not the slot that the setters above fill.
    return ctx->call_return;
}

// --- Types -------------------------------------------------------------------------------------------------

uint16_t ot_type_srch(const char16_t* name) {
    // The binary search relies on the keywords being sorted by code units, the order that this
    // comparison uses.
    const auto before = [](const OB_TYPE_NAME& keyword, const char16_t* wanted) {
        return shr_compare_units(keyword.name, wanted) < 0;
    };
    const OB_TYPE_NAME* end = std::end(ob_type_keywords);
    const OB_TYPE_NAME* found = std::lower_bound(ob_type_keywords, end, name, before);
    // The search gives the first keyword not below the name, so an unknown name lands on a
    // neighbour or the end and must be compared again.
    return found != end && shr_compare_units(found->name, name) == 0 ? found->type : OB_NO_ID;
}

OT_TYPE_ATTR ot_type_attr(uint16_t type) {
    return ob_names_class(type) ? OT_ATTR_EXACT : ob_type_info(type).attribute;
}

uint32_t ot_type_loc(const OBDATA* node) {
    // Arrays are tested first: an array of enumerations gives 1, though a single one gives 0.
    if (node->is_array())
        return 1;
    if (ob_names_class(node->type))
        return ob_subkind(node->flags) != OB_CLASS_ENUM;
    return ob_type_info(node->type).is_out_of_line();
}

const char16_t* ot_get_class_name(COB_THIS* ctx, OB_GROUP* group, uint16_t type) {
    if (type < OB_VALUE_TYPES)
        return ob_type_table[type].name;
    // A system handle overrides the group passed in, which may then be null.
    if (ob_handle_kind(type) == OB_HANDLE_SYSTEM)
        group = ctx->sys_group;
    const OB_LOOKUP_ENTRY* entry =
        group && ob_names_class(type) ? ob_class_table_entry(group, type) : nullptr;
    return entry ? ob_looksym_name(&group->types->classes, entry) : u"";
}

void rtDataFree(COB_THIS* ctx, OBDATA* node) {
    if (ot_type_loc(node))
        ot_free_out_node(ctx, node);
}
