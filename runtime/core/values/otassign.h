// Assignment: where values change owners.
//
// A store hands the source's data over and clears the source's cell; it copies only what isn't the source's
// own: data in a slot's own room or in a constant pool, and that of a read-only argument. The target's old
// data is freed, an old instance only after the new one is held. Cells that scripts reach hold instances as
// traced holders, packets as root holders; a source that is a holder goes on holding.
//
// Every store answers 1, or 0 after a run-time error, with the target as it was and the value still the
// caller's. `null` is the value's null bit. Targets are variables, fields, elements and nodes made by
// ob_node, but not slots, whose `declared` means something else.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

// --- L-values and packets ----------------------------------------------------------------------------------

KX_API OB_REFPAK* ot_build_simple_refpak(COB_THIS* ctx, OBDATA* node, uint32_t group);
KX_API OB_REFPAK* ot_build_field_refpak(COB_THIS* ctx, uint32_t group, OB_OBJECT* instance, uint32_t field,
                                        bool update);
KX_API OB_REFPAK* ot_build_field_item_refpak(COB_THIS* ctx, uint32_t group, OB_OBJECT* instance,
                                             uint32_t field, uint32_t item);
// A packet that leads to a cell of its own, which starts as the node and ends with the packet.
OB_REFPAK* ot_build_detached_refpak(COB_THIS* ctx, const OBDATA& node, uint32_t group);
// Lets go of its instance. Null is allowed, and one in a slot's room ends with the slot.
void ot_free_refpak(COB_THIS* ctx, OB_REFPAK* packet);
// Has the instance's own callback run after its field or item was changed: 0 after a run-time error.
int32_t ot_tell_update(COB_THIS* ctx, const OB_REFPAK* packet);

// The cell of a field, or of an item (from 0) of an array field; null when there is none. A null instance
// raises 20502.
KX_API OBDATA* ot_get_field_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API OBDATA* ot_get_field_item_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
KX_API OBDATA* ot_packet_cell(COB_THIS* ctx, const OB_REFPAK* packet); // the cell behind a packet of any kind

// --- Stores into cells -------------------------------------------------------------------------------------

// Whether the cell was declared ANY, whatever it holds now.
inline bool ot_is_any(const OBDATA* cell) {
    return cell->declared == OB_DECLARED_ANY || (cell->type == OB_ANY && !cell->is_array());
}

// The packet that leads to the cell.
inline OB_REFPAK ot_packet_to(OBDATA* cell, uint32_t group) {
    const uint16_t type = ot_is_any(cell) ? uint16_t{OB_ANY} : cell->type;
    const auto named_in = ob_is_class_type(type) ? static_cast<uint16_t>(group) : OB_NO_GROUP;
    return {OB_REFPAK_CELL, named_in, type, cell->flags, {cell}};
}

// Any value into any cell, converted to the cell's type. With `check_classes` an instance must fit the cell's
// class, which is read in the group.
KX_API uint32_t ot_set_lvalue(COB_THIS* ctx, uint32_t group, OBDATA* target, OBDATA* source,
                              bool check_classes);
// For the parameters of a call: makes one read a read-only argument's text, blob, date or array where it is.
// The parameter is marked read-only too: its data isn't its own, and must outlive it. 0, with nothing done,
// for arguments that have to be copied.
uint32_t ot_lend_value(COB_THIS* ctx, OBDATA* parameter, const OBDATA* argument);

// The cell is of the value's type, or for instances and arrays also an ANY cell. Numbers are copied from
// where they are; of the others the cell takes over what it is given. Without an array the cell keeps its own
// one, emptied.
KX_API uint32_t ot_assign_lvalue_dec(COB_THIS* ctx, OBDATA* node, const ShrDecimal* value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_double(COB_THIS* ctx, OBDATA* node, double value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_longlong(COB_THIS* ctx, OBDATA* node, int64_t value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_blob(COB_THIS* ctx, OBDATA* node, OB_BLOB* value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_obinst(COB_THIS* ctx, OBDATA* node, OB_OBJECT* value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_array(COB_THIS* ctx, OBDATA* node, OB_NARRAY* value, uint32_t null);
KX_API uint32_t ot_assign_lvalue_class_value(COB_THIS* ctx, OBDATA* node, OB_OBJECT* value, uint32_t null,
                                             uint32_t group);
// With OB_ANY as declared type the cell takes the value as it is, with its type.
KX_API uint32_t ot_assign_lvalue_any(COB_THIS* ctx, OBDATA* node, OBDATA* source, uint16_t declared_type);

// The source's value word for another owner, with the source cleared or its data copied as told above.
uint32_t ot_take_value(COB_THIS* ctx, OBDATA* source, uint64_t* value);
// What a variable of the class holds when the instance is assigned to it: the instance, or a copy when the
// class is autoinstantiated; null after a run-time error, such as 20523 when the instance doesn't fit.
OB_OBJECT* ot_value_for_class(COB_THIS* ctx, uint32_t group, uint16_t type, OB_OBJECT* instance);

// --- Stores through packets --------------------------------------------------------------------------------
// The result is the update callback's when the packet has one, else 1; 0 after a run-time error or when the
// instance refuses the value. Text, blobs, dates and arrays are taken in any case, numbers copied.

KX_API int32_t ot_assign_ref_longptr(COB_THIS* ctx, OB_REFPAK* packet, uintptr_t value, uint32_t null);
KX_API int32_t ot_assign_ref_enum(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null,
                                  uint16_t type);
KX_API int32_t ot_assign_ref_obinst(COB_THIS* ctx, OB_REFPAK* packet, OB_OBJECT* value, uint32_t null,
                                    uint16_t type);
KX_API int32_t ot_assign_ref_array(COB_THIS* ctx, OB_REFPAK* packet, OB_NARRAY* value, uint32_t null,
                                   uint16_t element_type);
// Converted to the variable's type; data that isn't taken stays in the node.
KX_API int32_t ot_assign_ref_any(COB_THIS* ctx, OB_REFPAK* packet, OBDATA* value);

// --- Instances made straight into l-values -----------------------------------------------------------------

KX_API uint32_t ot_assign_global_var_obinst(COB_THIS* ctx, const char16_t* name, OB_OBJECT* instance);
KX_API OB_OBJECT* ot_create_obinst_at_lval(COB_THIS* ctx, OB_REFPAK* packet, OB_OBJECT* parent);
KX_API OB_OBJECT* ot_create_obinst_with_name(COB_THIS* ctx, OB_REFPAK* packet, const char16_t* class_name,
                                             OB_OBJECT* parent);

// Ends the arguments of an invocation: packets where `modes` says 2, owned values where it says 3.
KX_API uint32_t ot_free_inv_meth_args(COB_THIS* ctx, OB_NARRAY** arguments, const uint16_t* modes);
