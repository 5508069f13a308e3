// The opcodes on instances: their fields read and made targets, their creation and their end.
//
// An instance stays in its slot while its field is looked for, and so lives. One that was on the stack alone,
// such as a function's result, ends when the field has taken its place; but while the field's data is read
// where it lies, the context's `eval_expr_instance` holds the instance, up to the next SM_DOT.
#include "classes/calls/obframe.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "classes/types/obfield.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfarray.h"
#include "engine/instructions/sfpush.h"
#include "engine/instructions/sfvalue.h"
#include "engine/loop/rtsites.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "h/obremote.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

namespace {

uint32_t refuse_damaged(COB_THIS* ctx) {
    rt_error(ctx, errors::internal);
    return 0;
}

OB_OBJECT* instance_in(const OB_VALUE_SLOT* slot) {
    return slot->node.is_object() && !slot->node.is_null() ? slot->node.instance : nullptr;
}

// --- Finding the field -------------------------------------------------------------------------------------

// The class may be another version than when the running code was compiled (groups/loading/obversions.h).
// OB_NO_ID: it has no such field.
uint32_t look_up(COB_THIS* ctx, const RT_FIELD_RECORD& record, OB_CLASS_REF type) {
    if (!ctx->clear_new_data || record.name == OB_NO_CONST)
        return record.field;
    const OB_GROUP* running = ctx->curr_group;
    const bool may_differ =
        ctx->clear_new_data == OB_SEVERAL_FILES ||
        (running && type.group != running && type.group->modified_time > running->ancestor_time);
    if (!may_differ && !ob_is_ancestor_newer(ctx, type.group, type.handle))
        return record.field;
    const uint16_t noted = record.type; // Looking at classes can move a pool's data.
    const char16_t* name = rt_find_text(ctx, record.name);
    OB_FIELD_REFERENCE found;
    const uint32_t field =
        name ? ob_type_field_ref(ctx, &type.group, &type.handle, name, nullptr, OB_NO_CLASS, &found)
             : OB_NO_ID;
    return field != OB_NO_ID && ob_is_field_as_noted(ctx, found, noted) ? field : OB_NO_ID;
}

// The same, which the session remembers.
[[gnu::noinline]] uint32_t number_in(COB_THIS* ctx, uint32_t reference, const OB_RUNTIME_CLASS* type) try {
    const auto record = [&] {
        return rt_find_record<RT_FIELD_RECORD>(ctx, reference);
    };
    KnownFields& known = rt_call_sites(ctx).fields;
    uint32_t field = known.find(record(), type);
    if (field == OB_NO_ID) {
        field = look_up(ctx, *record(), *type);
        if (field != OB_NO_ID && ctx->runtime_on)
            known.remember(record(), type, field);
    }
    return field;
} catch (const std::bad_alloc&) {
    return look_up(ctx, *rt_find_record<RT_FIELD_RECORD>(ctx, reference), *type);
}

struct Field {
    OB_OBJECT* instance; // null after an error
    uint32_t number;
    uint16_t group;  // of the instance's class
    uint32_t status; // what raising the error answered
};

// Pops the reference of the field's record; the instance's slot stays for the result.
[[gnu::always_inline]] inline Field find_field(COB_THIS* ctx) {
    const OBDATA& top = sf_pop(ctx)->node;
    OB_OBJECT* instance = instance_in(sf_slot(ctx));
    if (!instance || top.is_null())
        return {nullptr, 0, OB_NO_GROUP, rt_error(ctx, errors::null_object)};
    const auto reference = static_cast<uint32_t>(top.value);
    const auto* record = rt_find_record<RT_FIELD_RECORD>(ctx, reference);
    if (!record)
        return {nullptr, 0, OB_NO_GROUP, refuse_damaged(ctx)};

    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    const uint16_t group = type ? type->group->id : OB_NO_GROUP;
    if (!ctx->clear_new_data || !type)
        return {instance, record->field, group, 1};
    const uint32_t number = number_in(ctx, reference, type);
    if (number == OB_NO_ID)
        return {nullptr, 0, group, rt_error(ctx, errors::no_such_property)};
    return {instance, number, group, 1};
}

// --- Reading it --------------------------------------------------------------------------------------------

// For an instance that has left the stack: it ends unless something holds it.
void let_go(COB_THIS* ctx, OB_OBJECT* instance) {
    if (!instance->holderCount()) [[unlikely]] {
        ob_insert_inst_ref_dbg(ctx, instance, &instance);
        ob_clear_instance_ref(ctx, &instance);
    }
}

// The instance kept before may be all that holds this one.
[[gnu::noinline]] void keep_if_last(COB_THIS* ctx, OB_OBJECT* instance, bool lends_data) {
    ob_insert_inst_ref_dbg(ctx, instance, &instance);
    while (ctx->eval_expr_instance) // its destructor can leave another one there
        ob_clear_instance_ref(ctx, &ctx->eval_expr_instance);
    if (instance && lends_data && instance->holderCount() == 1) {
        ctx->eval_expr_instance = instance;
        ob_insert_inst_ref_dbg(ctx, instance, &ctx->eval_expr_instance);
    }
    ob_clear_instance_ref(ctx, &instance);
}

template <OB_VALUE_TYPE AS>
uint32_t read_field(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const auto [instance, number, group, status] = find_field(ctx);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    if (!instance) {
        sf_set_missing<AS>(ctx, slot, group);
        return status;
    }
    OBDATA cell;
    if (instance->getProperty(number, &cell) < 0)
        return 0;
    sf_set_value<AS>(ctx, slot, cell, group);
    if (AS != OB_VOID)
        let_go(ctx, instance);
    else if (ctx->eval_expr_instance || !instance->holderCount()) [[unlikely]]
        keep_if_last(ctx, instance, cell.storage() == OB_KIND_POINTER);
    return 1;
}

// --- Making it a target ------------------------------------------------------------------------------------

// For code that goes on after an error: a packet that takes any value, and forgets it.
uint32_t set_idle_packet(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint32_t status) {
    OBDATA cell;
    ot_init_data_node(ctx, &cell, OB_ANY, OB_NEW_WORD | OB_NULL);
    return status && sf_set_packet(slot, ot_build_detached_refpak(ctx, cell, OB_NO_GROUP));
}

enum TargetMode : uint16_t { NO_TARGET = 0, SILENT_TARGET = 1, NOTIFYING_TARGET = 2 };

uint32_t field_as_target(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const auto [instance, number, group, status] = find_field(ctx);
    if (operands[0] == NO_TARGET) {
        sf_pop(ctx);
        if (instance)
            let_go(ctx, instance);
        return status;
    }
    if (!instance)
        return set_idle_packet(ctx, sf_slot(ctx), status);
    return sf_set_packet(
        sf_slot(ctx), ot_build_field_refpak(ctx, group, instance, number, operands[0] == NOTIFYING_TARGET));
}

uint32_t item_as_target(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const uint32_t position = sf_position(sf_pop(ctx));
    const auto [instance, number, group, status] = find_field(ctx);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    if (!instance)
        return set_idle_packet(ctx, slot, status);
    if (position == SF_NO_POSITION)
        return set_idle_packet(ctx, slot, rt_error(ctx, errors::array_bounds));
    if (ob_is_remote(instance)) // Its session has the array.
        return sf_set_packet(slot, ot_build_field_item_refpak(ctx, group, instance, number, position));
    OBDATA cell;
    if (instance->getProperty(number, &cell) < 0)
        return 0;
    if (cell.is_null()) // What is stored in a null array can't be read again.
        return set_idle_packet(ctx, slot, rt_error(ctx, errors::null_reference_not_allowed));

    OB_NARRAY* array = sf_array(cell);
    if (!ot_array_index(ctx, array, position))
        return set_idle_packet(ctx, slot, rt_error(ctx, sf_no_element_error(array)));
    // New elements can be instances, whose constructors can end this one.
    if (!instance_in(slot))
        return set_idle_packet(ctx, slot, rt_error(ctx, errors::null_object));
    return sf_set_packet(
        slot, ot_build_field_item_refpak(ctx, ob_key_group(array->element_type), instance, number, position));
}

// --- Creation and end --------------------------------------------------------------------------------------

void set_created(COB_THIS* ctx, OB_VALUE_SLOT* slot, const OBDATA& node) {
    OB_GROUP* group = nullptr;
    if (node.instance)
        ob_get_obinst_class(ctx, node.instance, &group);
    sf_set(slot, node.instance, node.flags, node.type, group ? group->id : node.slot.group);
}

uint32_t create_by_name(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const auto* record = rt_find_record<RT_CLASS_RECORD>(ctx, sf_long_operand(operands));
    const char16_t* name = record ? rt_find_text(ctx, record->name) : nullptr;
    if (!name)
        return refuse_damaged(ctx);
    OBDATA node;
    if (ob_create_nested_object(ctx, &node, ctx->curr_instance, {ctx->curr_group, record->handle}, name) < 0)
        return 0;
    set_created(ctx, sf_push(ctx), node);
    return 1;
}

uint32_t create_by_handle(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const auto* record = rt_find_record<RT_CLASS_RECORD>(ctx, sf_long_operand(operands));
    if (!record)
        return refuse_damaged(ctx);
    OBDATA node;
    if (ob_create_object(ctx, &node, ctx->curr_group, record->handle) != 1)
        return 0;
    set_created(ctx, sf_push(ctx), node);
    return 1;
}

uint32_t create_using(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const char16_t* name = sf_data<char16_t>(ctx, slot);
    OBDATA node = ob_node(nullptr, OB_NEW_POINTER | OB_NULL, classes::korvobject);
    const uint32_t status = name ? ob_create_object_using(ctx, &node, ctx->curr_instance, name) >= 0
                                 : rt_error(ctx, errors::null_object);
    if (operands[0])
        sf_release_value(ctx, &slot->node);
    set_created(ctx, slot, node);
    return status;
}

uint32_t destroy(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_OBJECT* instance = instance_in(sf_slot(ctx));
    const uint32_t status = !instance || ob_destroy_rtinst(ctx, instance);
    sf_pop(ctx);
    return status;
}

} // namespace

uint32_t sf_own_field(COB_THIS* ctx, uint32_t reference) {
    const auto* record = rt_find_record<RT_FIELD_RECORD>(ctx, reference);
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    OB_GROUP* group = frame ? ob_group_data(ctx, frame->group) : nullptr;
    return group ? look_up(ctx, *record, {group, frame->handle}) : OB_NO_ID;
}

void sf_enter_object_handlers(RT_HANDLERS& table) {
    table[SM_DOT] = read_field<OB_VOID>;
    table[SM_DOT_DOUBLE] = read_field<OB_DOUBLE>;
    table[SM_DOT_LONGLONG] = read_field<OB_LONGLONG>;
    table[SM_DOT_DEC] = read_field<OB_DEC>;
    table[SM_DOT_ANY] = read_field<OB_ANY>;
    table[SM_DOT_LV] = field_as_target;
    table[SM_DOT_FLD_UPDATE_INDEX_RP] = item_as_target;
    table[SM_CREATE] = create_by_name;
    table[SM_CREATE_EXT_OBJ] = create_by_handle;
    table[SM_CREATE_USING] = create_using;
    table[SM_DESTROY] = destroy;
}
