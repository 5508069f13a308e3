// Arguments and results on their way into and out of calls.
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "ole/client/kxroidsp.h"
#include "ole/values/kxoleut.h"

// --- A script's call of a server ---------------------------------------------------------------------------

int32_t KXOLE_VariantToReturnValue(COB_THIS* ctx, const ComVariant& result, const KXROIDISPATCHER& caller,
                                   bool keeps_unsigned) {
    OBDATA made;
    // A result of exactly VT_ARRAY | VT_UI1 becomes a blob. An array of another one-byte type, or
    // one passed by reference, becomes a script array instead.
    if (const int32_t code =
            KXOLE_ConvertVariantValue(ctx, result, &made, result.type == (VT_ARRAY | VT_UI1)))
        return code;
    if (keeps_unsigned)
        KXOLE_KeepUnsigned(result, &made);
    // The copy is taken before the reference to made is cleared below, so value still has the
    // instance to return.
    OBDATA value = made;
    if (made.is_object()) {
        // An OLE object that came out of the call takes on the control of the object that was
        // called. An instance of the runtime's own comes back as korvobject and is left alone.
        KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, made.instance);
        if (dispatcher && made.type == classes::oleobject)
            dispatcher->SetControl(caller.GetControl());
        // The conversion registered the reference under the address of made.instance, which is a
        // local variable. It has to be withdrawn before this function ends, without deleting the
        // instance that is being returned.
        ob_clear_instance_ref_no_del(ctx, &made.instance);
    }
    ot_set_return_val(ctx, &value);
    return 0;
}

// An argument that is no packet, or a packet without a variable, has nowhere to take the value,
// and that counts as success.
int32_t KXOLE_CopyBackReferenceArgument(COB_THIS* ctx, const ComVariant& value, const OBDATA& argument) {
    const OBDATA* variable =
        argument.is_packet() && argument.packet ? ot_packet_cell(ctx, argument.packet) : nullptr;
    if (!variable)
        return 0;
    OBDATA made;
    // The variable's present content goes along as the model, so that an array keeps its shape and
    // an OLE object can be used again.
    int32_t code = KXOLE_CoerceVTypeToKXType(ctx, value, OBDATA(*variable), argument.packet->group, &made);
    if (!code && !ot_assign_ref_any(ctx, argument.packet, &made))
        code = roi::not_coercible;
    // The value is freed on success too: the assignment does not take it over.
    rtDataFree(ctx, &made);
    return code;
}

// --- A client's call of a script ---------------------------------------------------------------------------

int32_t KXOLE_VariantToObData(COB_THIS* ctx, const ComVariant* variant, OBDATA* out, uint32_t as_blob) {
    return KXOLE_VariantToObDataArg(ctx, *variant, out, as_blob, false, false);
}

// The value is converted by the variant's own type, since no declared type is known here.
// KXOLE_VariantToDeclaredArgument is the counterpart for a parameter with a known type.
int32_t KXOLE_VariantToObDataArg(COB_THIS* ctx, const ComVariant& variant, OBDATA* out, bool as_blob,
                                 bool by_reference, bool null_is_ole_object) {
    if (const int32_t code = KXOLE_ConvertVariantValue(ctx, variant, out, as_blob))
        return code;
    if (null_is_ole_object && out->is_null())
        out->type = classes::oleobject;
    // Without its VT_BYREF bit, VT_BYREF | VT_VARIANT is VT_VARIANT: the caller's place can hold
    // every type, so the script's variable becomes an ANY.
    const bool is_any = (variant.type & ~VT_BYREF) == VT_VARIANT;
    return by_reference || variant.type & VT_BYREF ? KXOLE_MakeReferenceArgument(ctx, out, is_any) : 0;
}

// This first builds an empty variable of the declared type in out and then assigns the converted
// value to it. If conversion or assignment fails, out still holds that variable; if the packet
// cannot be made, out has already been freed.
int32_t KXOLE_VariantToDeclaredArgument(COB_THIS* ctx, const ComVariant& variant, const OBDATA& declared,
                                        const OB_ARRAYDEF* bounds, uint16_t group, OBDATA* out) {
    ot_init_data_node(ctx, out, declared.type, declared.flags & ~OB_REFERENCE);
    if (declared.is_array()) {
        const OB_CLASS_KEY key =
            ob_class_key(ob_names_class(declared.type) ? group : OB_NO_GROUP, declared.type);
        out->declared = 0;
        out->array = bounds ? ob_init_array(ctx, bounds, ob_group_data(ctx, group), declared.type, true)
                            : ot_array_create_unbounded(ctx, key, ot_type_node_flags(ctx, key));
    }
    OBDATA* variable = out;
    // The packet has to exist before the value is assigned, because from here on the variable is
    // the packet's cell and no longer out itself.
    if (declared.is_packet() || KXOLE_IsEnumerated(declared)) { // A packet tells the group of its type.
        if (const int32_t code = KXOLE_MakeReferenceArgument(ctx, out, ot_is_any(out), group))
            return code;
        variable = out->packet->cell;
    }
    // A null skips the conversion, which could refuse it. The null ANY in value is assigned as it
    // stands.
    const bool is_null = com_variant_value(variant).type == VT_NULL; // It fits every parameter.
    OBDATA value = ob_node(uint64_t{0}, OB_NEW_WORD | OB_NULL, OB_ANY);
    int32_t code = is_null ? 0 : KXOLE_CoerceVTypeToKXType(ctx, variant, *variable, group, &value);
    if (!code && !ot_set_lvalue(ctx, group, variable, &value, false))
        code = roi::not_coercible;
    rtDataFree(ctx, &value);
    return code;
}

// The argument's content moves into the cell of a new packet, and the argument becomes a node that
// refers to the packet. If there is no packet the content is freed, so the caller must not use it
// after an error.
int32_t KXOLE_MakeReferenceArgument(COB_THIS* ctx, OBDATA* argument, bool is_any, uint16_t group) {
    OB_REFPAK* packet = ot_build_detached_refpak(ctx, *argument, group);
    if (!packet) {
        rtDataFree(ctx, argument);
        return roi::no_memory;
    }
    // The instance keeps the address of the pointer that refers to it. That address has to move to
    // the cell before the argument is overwritten below.
    if (argument->is_object() && argument->instance)
        ob_update_back_reference(ctx, argument->instance, &argument->instance, &packet->cell->instance);
    // The cell is marked as declared ANY while it keeps its present value. The packet loses its
    // array flag, because a later value need not be an array.
    if (is_any) {
        packet->cell->declared = OB_DECLARED_ANY;
        packet->type = OB_ANY;
        packet->flags &= ~OB_IS_ARRAY;
    }
    *argument = ob_node(packet, (argument->flags & ~OB_NULL) | OB_REF_PACKET, packet->type);
    return 0;
}

// An argument by value is simply freed. For a packet, the script's last value goes back to the
// caller's variant first, since the variable lies inside the packet that is freed afterwards.
int32_t KXOLE_CleanUpOLEToKXCallArgument(COB_THIS* ctx, const ComVariant* variant, OBDATA* argument,
                                         KXOLESESSION* session, bool keeps_unsigned) {
    if (!argument->is_packet()) {
        rtDataFree(ctx, argument);
        return 0;
    }
    const OBDATA* variable = argument->packet ? ot_packet_cell(ctx, argument->packet) : nullptr;
    // A packet can also stem from the parameter's declaration. Without VT_BYREF the variant has no
    // place of the caller's to write to.
    if (variable && variant->type & VT_BYREF)
        KXOLE_StoreObDataInVariant(ctx, *variable, *variant, session, keeps_unsigned);
    rtReferenceArgFree(ctx, argument);
    return 0;
}
