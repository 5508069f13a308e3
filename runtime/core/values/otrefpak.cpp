/*
 * Builds, resolves, stores through and frees packets, which are references to a variable's cell,
 * to a field of an instance or to an item of an array field. A packet for a member keeps the
 * instance and the numbers, and its cell is looked up again at each use. Stores wrap the value in
 * a node, go through store_through and then tell the update callback, if there is one. Instances
 * can also be created straight into a packet's target. Packets built here are to be freed with
 * ot_free_refpak, which also drops their reference to the instance.
 */
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "h/obhost.h"
#include "h/obremote.h"
#include "numbers/errors.h"

// --- Packets -----------------------------------------------------------------------------------------------

struct OB_DETACHED_PACKET : OB_REFPAK {
    // The value lies in the packet itself, so the cell lives exactly as long as the packet does.
    OBDATA own_cell;
};

// Behind any other packet lies no cell, but the head of the next block.
static bool has_own_cell(const OB_REFPAK* packet) {
    // This compares addresses and reads nothing behind the packet, so it can be asked of a plain
    // one too.
    return packet->cell == &static_cast<const OB_DETACHED_PACKET*>(packet)->own_cell;
}

template <class Record = OB_REFPAK>
static Record* build(COB_THIS* ctx, OBDATA* node, uint32_t group) {
    // Only the base part is assigned below; the other fields of a larger record are for the caller
    // to fill.
    auto* packet = shr_new_record<Record>(ctx->heap, ctx->lvalue_subpool);
    if (packet)
        static_cast<OB_REFPAK&>(*packet) = ot_packet_to(node, group);
    else
        rt_error(ctx, errors::out_of_memory);
    return packet;
}

static OB_REFPAK* build_for_member(COB_THIS* ctx, OB_REFPAK_KIND kind, OBDATA* node, uint32_t group,
                                   OB_OBJECT* instance, uint32_t field, uint32_t item,
                                   OB_UPDATE_CALLBACK update) {
    auto* packet = build<OB_MEMBER_REFPAK>(ctx, node, group);
    if (packet) {
        packet->kind = kind;
        packet->instance = instance;
        packet->field = field;
        packet->item = item;
        packet->update = update;
        // The address of the packet's own field is registered, so the packet must stay where it is
        // until ot_free_refpak takes the reference out again. Stores check the field for null, as
        // the instance can be destroyed before the packet.
        ob_insert_inst_ref_dbg(ctx, instance, &packet->instance);
    }
    return packet;
}

OB_REFPAK* ot_build_simple_refpak(COB_THIS* ctx, OBDATA* node, uint32_t group) {
    return build(ctx, node, group);
}

OB_REFPAK* ot_build_detached_refpak(COB_THIS* ctx, const OBDATA& node, uint32_t group) {
    // build leaves the packet pointing to this local copy, which ends with the call, so the packet
    // is turned to its own cell before it is returned.
    OBDATA cell = node;
    auto* packet = build<OB_DETACHED_PACKET>(ctx, &cell, group);
    if (packet)
        packet->cell = &(packet->own_cell = node);
    return packet;
}

OB_REFPAK* ot_build_field_refpak(COB_THIS* ctx, uint32_t group, OB_OBJECT* instance, uint32_t field,
                                 bool update) {
    OBDATA node;
    if (!instance) {
        rt_error(ctx, errors::null_object);
        return nullptr;
    }
    if (!ob_get_declaration(instance, field, &node))
        return nullptr;
    // A proxy's field gets no callback; ot_tell_update then returns 1 without calling anything.
    return build_for_member(ctx, OB_REFPAK_FIELD, &node, group, instance, field, 0,
                            update && !ob_is_remote(instance) ? FN_FieldUpdate : nullptr);
}

// The array of a proxy's object isn't fetched for its type.
static OB_REFPAK* build_remote_item(COB_THIS* ctx, uint32_t group, OB_OBJECT* instance, uint32_t field,
                                    uint32_t item) {
    OBDATA array;
    if (!ob_get_declaration(instance, field, &array) || !array.is_array())
        return nullptr;
    // The flags come from the group and the element type alone, so for a decimal the subkind has
    // to be copied from the array. The element made of them has the value 0 and serves only to
    // describe the type.
    uint16_t flags = ot_type_node_flags(ctx, ob_class_key(static_cast<uint16_t>(group), array.type));
    if (array.type == OB_DEC)
        flags = ob_with_subkind(flags, ob_subkind(array.flags));
    OBDATA element = ob_node(uint64_t{0}, flags, array.type);
    return build_for_member(ctx, OB_REFPAK_ITEM, &element, group, instance, field, item, nullptr);
}

OB_REFPAK* ot_build_field_item_refpak(COB_THIS* ctx, uint32_t group, OB_OBJECT* instance, uint32_t field,
                                      uint32_t item) {
    if (ob_is_remote(instance))
        return build_remote_item(ctx, group, instance, field, item);
    // For a local instance the element must be found now: a null array or an item that isn't there
    // gives no packet.
    OBDATA* element = ot_get_field_item_lv(ctx, instance, field, item);
    return element ? build_for_member(ctx, OB_REFPAK_ITEM, element, group, instance, field, item,
                                      FN_FieldItemUpdate)
                   : nullptr;
}

void ot_free_refpak(COB_THIS* ctx, OB_REFPAK* packet) {
    // A packet on the evaluation stack isn't a block of its own, so it must not reach
    // ob_free_memory.
    if (!packet || ot_lies_on_stack(ctx, packet))
        return;
    // A packet for a member gives up its reference before its memory goes, or the registered
    // address would point into a freed block. A packet for a cell frees data only if the cell is
    // its own; any other cell belongs to somebody else.
    if (packet->kind != OB_REFPAK_CELL)
        ob_clear_instance_ref(ctx, &packet->instance);
    else if (has_own_cell(packet)) [[unlikely]]
        ot_free_out_node(ctx, packet->cell);
    ob_free_memory(ctx, packet);
}

// --- The cells behind them ---------------------------------------------------------------------------------

OBDATA* ot_get_field_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    if (!instance) {
        rt_error(ctx, errors::null_object);
        return nullptr;
    }
    OBDATA* cell = nullptr;
    // Only a result of exactly 1 counts. Anything else gives nullptr, without an error raised
    // here.
    return instance->getFieldLvalue(field, &cell) == 1 ? cell : nullptr;
}

OBDATA* ot_get_field_item_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item) {
    if (!instance) {
        rt_error(ctx, errors::null_object);
        return nullptr;
    }
    OBDATA node;
    if (instance->getProperty(field, &node) < 0 || !node.is_array())
        return nullptr;
    if (node.is_null()) { // what is stored there can't be read again
        rt_error(ctx, errors::null_reference_not_allowed);
        return nullptr;
    }
    // The item counts from 0 here and ob_array_index counts from 1, so item 0 asks for 1.
    // ot_set_obinst_array_item differs: its items start at 1.
    return ob_array_index(ctx, node.array, item + 1, nullptr);
}

OBDATA* ot_packet_cell(COB_THIS* ctx, const OB_REFPAK* packet) {
    // A packet for a cell holds the address itself. For a member the cell is found anew through
    // the instance, so an array that was replaced since the packet was built is seen as it is now.
    if (packet->kind == OB_REFPAK_CELL)
        return packet->cell;
    const auto* member = static_cast<const OB_MEMBER_REFPAK*>(packet);
    return packet->kind == OB_REFPAK_FIELD
               ? ot_get_field_lv(ctx, packet->instance, member->field)
               : ot_get_field_item_lv(ctx, packet->instance, member->field, member->item);
}

// --- Stores ------------------------------------------------------------------------------------------------
// Every member of the family wraps its value in a node and takes the same road.

static bool store_through(COB_THIS* ctx, const OB_REFPAK* packet, OBDATA* value) {
    const auto* member = static_cast<const OB_MEMBER_REFPAK*>(packet);
    // The store goes through setProperty as long as the instance exists. A field packet whose
    // instance is gone isn't stored here; ot_get_field_lv raises the error for a null instance.
    if (packet->kind == OB_REFPAK_FIELD && packet->instance)
        return packet->instance->setProperty(member->field, value) >= 0;
    // An item of a proxy's array has no cell on this side, so this must come before the cell is
    // looked up.
    if (ob_is_remote(*packet))
        return ob_store_remote_item(packet->instance, member->field, member->item, value);
    OBDATA* cell = ot_packet_cell(ctx, packet);
    return cell && ot_set_lvalue(ctx, packet->group, cell, value, false);
}

// The store can have run a destructor that destroyed the packet's instance.
int32_t ot_tell_update(COB_THIS* ctx, const OB_REFPAK* packet) {
    const auto* member = static_cast<const OB_MEMBER_REFPAK*>(packet);
    // With nobody to tell, the result is 1, so that the assignment still counts as done.
    if (packet->kind == OB_REFPAK_CELL || !member->update || !packet->instance)
        return 1;
    return member->update(ctx, packet->instance, member->field, member->item);
}

int32_t ot_assign_ref_any(COB_THIS* ctx, OB_REFPAK* packet, OBDATA* value) {
    // The callback runs only after a successful store, and its result becomes that of the
    // assignment. A caller therefore can't tell a failed store from a callback that returns 0.
    return store_through(ctx, packet, value) ? ot_tell_update(ctx, packet) : 0;
}

static int32_t assign_word(COB_THIS* ctx, OB_REFPAK* packet, uint64_t value, uint32_t null, uint16_t flags,
                           uint16_t type) {
    OBDATA node = ob_node(value, flags | (null ? OB_NULL : 0), type);
    return ot_assign_ref_any(ctx, packet, &node);
}
int32_t ot_assign_ref_enum(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null, uint16_t type) {
    // Only 16 bits are kept: 0x10002 is stored as 2.
    return assign_word(ctx, packet, static_cast<uint16_t>(value), null, OB_NEW_ENUM, type);
}
int32_t ot_assign_ref_longptr(COB_THIS* ctx, OB_REFPAK* packet, uintptr_t value, uint32_t null) {
    return assign_word(ctx, packet, value, null, OB_NEW_HANDLE, OB_HANDLE);
}

int32_t ot_assign_ref_obinst(COB_THIS* ctx, OB_REFPAK* packet, OB_OBJECT* value, uint32_t null,
                             uint16_t type) {
    // The instance may be exchanged for the one that suits the packet's class. If there is none,
    // nothing is stored and the caller still has the original.
    if (value && !null && ob_names_class(packet->type)) {
        value = ot_value_for_class(ctx, packet->group, packet->type, value);
        if (!value)
            return 0;
    }
    OBDATA node = ob_node(null ? nullptr : value, OB_NEW_POINTER | (null ? OB_NULL : 0), type);
    if (!store_through(ctx, packet, &node))
        return 0;
    ot_tell_update(ctx, packet);
    return 1; // whatever the callback says: callers destroy an instance that wasn't stored
}

int32_t ot_assign_ref_array(COB_THIS* ctx, OB_REFPAK* packet, OB_NARRAY* value, uint32_t null,
                            uint16_t element_type) {
    // An element type of 0 means that the array's own is to be used.
    if (value && !element_type)
        element_type = ob_key_type(value->element_type);
    OBDATA node = ob_node(value, OB_NEW_ARRAY | (null ? OB_NULL : 0), element_type);
    const int32_t result = ot_assign_ref_any(ctx, packet, &node);
    // This runs after a failed store too, and frees what the node still holds.
    // ot_assign_ref_obinst differs: it leaves a refused instance to its caller.
    ot_free_out_node(ctx, &node);
    return result;
}

// --- Instances made straight into l-values -----------------------------------------------------------------

uint32_t ot_assign_global_var_obinst(COB_THIS* ctx, const char16_t* name, OB_OBJECT* instance) {
    OBDATA* cell = ob_get_global_var_data(ctx, name);
    return cell && ot_assign_lvalue_obinst(ctx, cell, instance, 0);
}

static OB_OBJECT* create_at(COB_THIS* ctx, OB_REFPAK* packet, const OB_CLASS_REF& type, OB_OBJECT* parent) {
    if (ctx->runtime_on && ob_in_development(ctx) && !ob_check_ancestor_classes(ctx, type.group, type.handle))
        return nullptr;
    OB_OBJECT* instance = nullptr;
    OB_OBJECT_LOCAL::create(ctx, type.group, type.handle, parent, &instance);
    // Success is judged by the pointer, which stays null when nothing was created. An instance
    // that can't be stored is destroyed here, since nobody would own it.
    if (instance && !ot_assign_ref_obinst(ctx, packet, instance, 0, type.handle)) {
        ob_destroy_rtinst(ctx, instance);
        return nullptr;
    }
    return instance;
}

OB_OBJECT* ot_create_obinst_at_lval(COB_THIS* ctx, OB_REFPAK* packet, OB_OBJECT* parent) {
    return create_at(ctx, packet, {ob_group_data(ctx, packet->group), packet->type}, parent);
}

OB_OBJECT* ot_create_obinst_with_name(COB_THIS* ctx, OB_REFPAK* packet, const char16_t* class_name,
                                      OB_OBJECT* parent) {
    // The search starts from the packet's group, but the class is created in the group that the
    // search returns.
    const OB_CLASS_REF type = ob_find_class(ctx, ob_group_data(ctx, packet->group), class_name);
    if (!type.group) {
        _rt_formatted_error(ctx, errors::unknown_object_type, class_name);
        return nullptr;
    }
    return create_at(ctx, packet, type, parent);
}

// --- Arguments of an invocation ----------------------------------------------------------------------------

uint32_t ot_free_inv_meth_args(COB_THIS* ctx, OB_NARRAY** arguments, const uint16_t* modes) {
    if (!arguments || !*arguments) {
        rt_error(ctx, errors::null_object);
        return 0;
    }
    OB_NARRAY* array = *arguments;
    // Without modes no argument is freed separately. Otherwise there must be one mode for each
    // used element. Mode 2 frees a packet and mode 3 the element's data, both before the array
    // that holds them goes.
    for (uint32_t i = 0; modes && i < array->used(); ++i) {
        OBDATA* argument = ob_array_index(ctx, array, i + 1, nullptr);
        if (modes[i] == 2 && argument->is_packet())
            ot_free_refpak(ctx, argument->packet);
        else if (modes[i] == 3)
            ot_free_out_node(ctx, argument);
    }
    // The caller's pointer is cleared afterwards, so a second call raises null_object instead of
    // freeing the array twice.
    ob_narray_free(ctx, array);
    *arguments = nullptr;
    return 1;
}
