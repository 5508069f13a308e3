/*
 * These are the objects through which native code reads and writes script data. Each access first
 * resolves the cell, following references, and a write passes a type check before it reaches
 * kx_store. A value with a cell of its own is declared, prepared or filled from an argument, and
 * must be cleared before it is filled again. An argument list keeps such values in a pool and
 * shows only the leading ones that are in use.
 */
#include "native/extensions/kxvalue.h"

#include "classes/instances/obobjloc.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obclass.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "native/extensions/kxdata.h"
#include "native/extensions/kxstate.h"
#include "native/extensions/kxtext.h"

// --- Values ------------------------------------------------------------------------------------------------

KXPlace CKX_Value::place() const {
    KXPlace place = {node_, group_, nullptr, is_any_};
    // A reference can lead to a cell that is itself a reference, so the walk goes on until it
    // meets a plain cell. The group is then that of the last packet.
    while (place.cell && place.cell->is_packet()) {
        OB_REFPAK* packet = place.cell->packet;
        // Other kinds of packet lead into an instance. Without one the place is empty, so callers
        // must expect a null cell.
        if (!packet || (packet->kind != OB_REFPAK_CELL && !packet->instance))
            return {};
        place = {ot_packet_cell(ctx_, packet), packet->group, packet, is_any_};
    }
    return place;
}

// A script can destroy the instance that a reference leads into.
const OBDATA& CKX_Value::target() const {
    // One shared null of type OB_VOID stands for a missing cell, so the type queries can read the
    // result without a check.
    static const OBDATA GONE = ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    const OBDATA* cell = place().cell;
    return cell ? *cell : GONE;
}

kxRuntimeClass CKX_Value::GetClass() {
    if (!IsObject())
        return nullptr;
    const KXPlace where = place();
    const OB_VALUE_CLASS type = ob_get_value_class_info(ctx_, where.cell, where.group);
    return kx_extension_state(ctx_).hand_out(ob_class_key(type.group, type.type));
}

kxResult CKX_Value::set(const OBDATA& value) {
    const KXPlace where = place();
    const OBDATA* cell = where.cell;
    // A missing cell, an array or an object passes here whatever its type, and kx_store gives the
    // answer. For the rest the types must match, with one exception: an OB_LONG also fits an
    // enumerated cell or an OB_HANDLE. An OB_LONG for a string cell that doesn't take any type
    // ends as KXNI_E_TYPE_MISMATCH.
    const bool is_accepted_by_kind =
        !cell || kx_takes_any(where) || value.is_array() || value.is_object() ||
        (value.type == OB_LONG && (kx_is_enumerated(*cell) || cell->type == OB_HANDLE));
    return is_accepted_by_kind || cell->type == value.type ? kx_store(ctx_, where, value)
                                                           : KXNI_E_TYPE_MISMATCH;
}

kxResult CKX_Value::SetString(const char16_t* text) {
    if (kx_extension_state(ctx_).method->is_unicode)
        return set(kx_lend(text, KXT_STRING));
    // The widened copy is a temporary that lives until the whole statement ends, so it outlasts
    // set().
    return set(kx_lend(KXWide(reinterpret_cast<const char*>(text)).text(), KXT_STRING));
}

// --- Values with a cell of their own -----------------------------------------------------------------------

void CKX_DataValue::reset() {
    // Nothing is released here. Whatever the cell held must be gone already, as clear() sees to.
    ot_init_data_node(ctx_, &own_, OB_ANY, OB_NEW_WORD | OB_NULL);
    group_ = OB_NO_GROUP;
    is_any_ = true;
    owns_packet_ = is_declared_read_only_ = false;
}

void CKX_DataValue::clear() {
    // Only a packet that prepare() built is freed. One that came with an argument is the caller's
    // and is merely forgotten. The cell lets go of its packet before the freeing starts.
    if (owns_packet_)
        ot_free_refpak(ctx_, std::exchange(own_.packet, nullptr));
    else if (own_.storage() == OB_KIND_POINTER && !own_.is_packet())
        ot_free_out_node(ctx_, &own_);
    reset();
}

void CKX_DataValue::declare(OB_GROUP* group, uint16_t type) {
    group_ = group->id;
    is_any_ = type == OB_ANY;
    const uint16_t flags =
        type == OB_VOID ? OB_NEW_WORD : ot_type_node_flags(ctx_, ob_class_key(group_, type));
    ot_init_data_node(ctx_, &own_, type, flags | OB_NULL);
}

void CKX_DataValue::prepare(OB_GROUP* group, const OB_ARGUMENT& parameter) {
    declare(group, parameter.type);
    // declare() leaves the cell null, but a new variable of most types isn't, so the flag goes. An
    // `any` gets it back below.
    own_.flags &= ~OB_NULL;
    if (parameter.is_array()) {
        // Only a class type needs the group in its key. Built-in types use OB_NO_GROUP.
        const OB_CLASS_KEY element =
            ob_class_key(ob_names_class(parameter.type) ? group_ : OB_NO_GROUP, parameter.type);
        const OB_ARRAYDEF* shape = ob_argument_array(group, &parameter);
        OB_NARRAY* array = shape && shape->is_bounded()
                               ? kx_create_array(ctx_, element, {shape->bounds(), shape->dimensions()})
                               : kx_create_array(ctx_, element, {});
        own_ = ob_node(array, OB_NEW_ARRAY | (own_.flags & OB_SUBKIND), parameter.type);
        // The parameter's type is that of the elements, so even an array of `any` isn't a cell
        // that takes anything.
        is_any_ = false;
    } else if (parameter.type == OB_ANY) {
        own_.flags |= OB_NULL;
    } else {
        ot_init_var_node(ctx_, group, &own_);
    }
    is_declared_read_only_ = parameter.passing() == OB_READ_ONLY;
    if (parameter.passing() != OB_BY_REFERENCE)
        return;

    // For passing by reference the value moves into a packet's cell, and own_ becomes the
    // reference to it. Without a packet it stays a plain value.
    OB_REFPAK* packet = ot_build_detached_refpak(ctx_, own_, group_);
    if (!packet)
        return;
    // The instance's back reference must move from own_ to the packet's cell before the next
    // statement overwrites own_.
    if (own_.is_object() && own_.instance)
        ob_update_back_reference(ctx_, own_.instance, &own_.instance, &packet->cell->instance);
    own_ = ob_node(packet, OB_NEW_POINTER | OB_REF_PACKET | (own_.flags & OB_IS_ARRAY), parameter.type);
    owns_packet_ = true;
}

// Of what is read-only only texts and blobs are lent: the handles of others can't refuse a change. An `any`
// comes with its variable's own structure.
bool CKX_DataValue::receive(OB_GROUP* group, const OB_ARGUMENT& parameter, OBDATA* argument) {
    // The caller's packet is shared, so changes reach its variable. owns_packet_ stays false, and
    // group_ isn't needed because place() takes the group from the packet.
    if (argument->is_packet()) {
        own_ = ob_node(argument->packet, argument->flags, argument->type);
        is_any_ = parameter.passing() == OB_BY_REFERENCE && parameter.type == OB_ANY && !parameter.is_array();
        return true;
    }
    declare(group, parameter.type);
    if (parameter.is_array()) {
        own_ = ob_node(nullptr, OB_NEW_ARRAY | (own_.flags & OB_SUBKIND), parameter.type);
        is_any_ = false;
    }

    const bool is_read_only = parameter.passing() == OB_READ_ONLY;
    OBDATA copy = *argument;
    // An autoinstantiated object is copied first, so that native code gets an instance apart from
    // the caller's. If the copy fails, so does the whole argument.
    if (argument->is_object() && argument->instance && (is_read_only || is_any_) &&
        ob_is_rtinst_autoinstantiate(ctx_, argument->instance)) {
        copy.instance = ob_copy_rtinst(ctx_, argument->instance);
        if (!copy.instance)
            return false;
        argument = &copy;
    }
    const bool may_borrow =
        is_read_only && !own_.is_array() && (own_.type == OB_STRING || own_.type == OB_BINARY);
    // If lending isn't possible, the value is assigned like any other.
    if (may_borrow && ot_lend_value(ctx_, &own_, argument))
        own_.flags = (own_.flags & ~OB_NULL) | OB_BORROWED;
    else if (!ot_set_lvalue(ctx_, group_, &own_, argument, false))
        return false;
    ot_resolve_const_node(ctx_, ctx_->curr_group, &own_);
    if (is_read_only)
        own_.flags |= OB_REF_READONLY;
    return true;
}

void CKX_DataValue::take(OBDATA* value, uint16_t group) {
    group_ = group;
    ot_assign_lvalue_any(ctx_, &own_, value, OB_ANY);
}

// --- Argument lists ----------------------------------------------------------------------------------------

IKX_Value* CKX_Arguments::GetAt(int16_t index) {
    // With two arguments, 0 and 1 give a value, while -1 and 2 give null.
    return index >= 0 && index < GetCount() ? values_[index].get() : nullptr;
}

CKX_DataValue* CKX_Arguments::append() {
    // The limit keeps the count within what GetCount() can return as an int16_t.
    if (count_ == INT16_MAX)
        return nullptr;
    // Cleared values are used again before new ones are made. After a call with three arguments,
    // the next call allocates only from its fourth on.
    if (count_ == values_.size())
        values_.push_back(std::make_unique<CKX_DataValue>(ctx_));
    return values_[count_++].get();
}

void CKX_Arguments::clear_arguments() {
    // The count drops after each clear, so values() still includes a value while a script set off
    // by its clearing runs.
    for (; count_; --count_)
        values_[count_ - 1]->clear();
}

KXCallRecord CKX_Arguments::record_for(OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    // The declaration must come first, since GetClass() reads the class from the declared cell.
    // The record points into this list and mustn't outlive it.
    result.declare(group, prototype.return_type);
    return {this, &result, result.GetClass()};
}
