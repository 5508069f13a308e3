/*
 * Finds a class's slots and picks those whose routine has a given name. NamedSlots goes through
 * the slots in order, switches to the class that defines each one and compares names there, since
 * names and prototypes belong to that class and its group. Its other methods have a meaning only
 * after next has returned true.
 */
#include "classes/routines/obslots.h"

#include "classes/routines/obproto.h"
#include "classes/types/obtype.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obprepare.h"
#include "shr/text/shr_text.h"

#include <algorithm>

std::u16string ob_stored_routine_name(const char16_t* name, bool event) {
    // For an event, "Clicked" and "+Clicked" both become "+clicked".
    std::u16string stored = event && *name != u'+' ? u"+" : u"";
    stored += name;
    std::ranges::transform(stored, stored.begin(), shr_lower_ascii);
    return stored;
}

OB_CLASS_REF ob_resolve_class(COB_THIS* ctx, OB_CLASS_KEY key) {
    return ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
}

std::span<const OB_VTABLE_SLOT> ob_class_slots(COB_THIS* ctx, const OB_CLASS_REF& type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return {};
    if (!descriptor->vtable)
        ob_validate_group_classes(ctx, type.group, false);
    // The table is looked at again, as building may have failed; the span is then empty. It points
    // into the class's table and is dead once that is replaced.
    return {descriptor->vtable, descriptor->vtable ? descriptor->class_decl->slots : 0u};
}

// `stored_name` is kept by reference and has to outlive the walk.
NamedSlots::NamedSlots(COB_THIS* ctx, const OB_CLASS_REF& type, const std::u16string& stored_name)
    : ctx_(ctx), name_(stored_name), event_(stored_name.starts_with(u'+')),
      slots_(ob_class_slots(ctx, type)) {}

void NamedSlots::enter(OB_CLASS_KEY owner) {
    if (owner == owner_key_)
        return;
    owner_key_ = owner;
    owner_ = {ob_group_data(ctx_, ob_key_group(owner)), ob_key_type(owner)};
    owner_type_ = ob_declared_descriptor(owner_.group, owner_.handle);
    // The offset counts only in the previous owner's pool.
    known_name_ = OB_NO_CONST;
}

bool NamedSlots::has_name() {
    const OB_PROTOTYPE& prototype = *entry_->prototype;
    if (prototype.is_event() != event_)
        return false;
    // After one comparison of the text, an equal offset is enough for the owner's further
    // overloads.
    if (prototype.name != known_name_) {
        if (!ob_proto_has_name(owner_.group, prototype, name_.c_str()))
            return false;
        known_name_ = prototype.name;
    }
    return true;
}

bool NamedSlots::next() {
    while (next_ < slots_.size()) {
        const OB_VTABLE_SLOT& slot = slots_[next_++];
        enter(ob_class_key(slot.group, slot.handle));
        entry_ = ob_class_prototype(owner_type_, slot.prototype);
        if (entry_ && has_name())
            return true;
    }
    return false;
}
