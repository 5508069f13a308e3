/*
 * Finds the slots of a class whose routine or event bears a given name. The constructor of
 * NamedSlots climbs from the class through its ancestors and notes which of them may declare the
 * name; next() then goes through the virtual table in slot order and compares names only for slots
 * whose owner was noted. The leading plus of the stored name decides whether events or other
 * routines are meant.
 */
#include "classes/obslots.h"

#include "classes/obproto.h"
#include "classes/obtype.h"
#include "core/obsymtab.h"
#include "groups/obgrptab.h"
#include "groups/obprepare.h"
#include "shr/shr_text.h"

#include <algorithm>

// As an event, both "Clicked" and "+Clicked" become "+clicked"; otherwise "Of_Go" becomes "of_go".
std::u16string ob_stored_routine_name(const char16_t* name, bool event) {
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
    // Validating the group's classes may supply the table, so it is read afresh below; if it is
    // still missing, the span is empty.
    if (!descriptor->vtable)
        ob_validate_group_classes(ctx, type.group, false);
    return {descriptor->vtable, descriptor->vtable ? descriptor->class_decl->slots : 0u};
}

bool ob_may_declare(COB_THIS* ctx, const OB_CLASS_REF& type, const std::u16string& stored_name) {
    OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return false;
    return stored_name.starts_with(u'+')
               ? descriptor->class_decl->events != 0
               : ob_looksym_reference(ctx, &descriptor->modules, stored_name.c_str()) != OB_NO_ID;
}

NamedSlots::NamedSlots(COB_THIS* ctx, const OB_CLASS_REF& type, const std::u16string& stored_name)
    : ctx_(ctx), name_(stored_name), event_(stored_name.starts_with(u'+')),
      slots_(ob_class_slots(ctx, type)) {
    AncestorWalk walk(ctx, type);
    do {
        // The continue goes to the loop's condition, so the walk still climbs.
        if (!ob_may_declare(ctx, walk.at(), name_))
            continue;
        if (declarer_count_ < declarers_.size())
            declarers_[declarer_count_] = ob_class_key(walk.at().group->id, walk.at().handle);
        // Counts on even when the array is full: a count above its size tells is_looked_through()
        // to let every owner pass, leaving the decision to the name.
        ++declarer_count_;
    } while (walk.up());
    if (!declarer_count_)
        slots_ = {};
}

bool NamedSlots::is_looked_through(OB_CLASS_KEY owner) const {
    const auto end = declarers_.begin() + std::min<size_t>(declarer_count_, declarers_.size());
    return declarer_count_ > declarers_.size() || std::find(declarers_.begin(), end, owner) != end;
}

void NamedSlots::enter(OB_CLASS_KEY owner) {
    if (owner == owner_key_)
        return;
    owner_key_ = owner;
    owner_ = {ob_group_data(ctx_, ob_key_group(owner)), ob_key_type(owner)};
    owner_type_ = ob_declared_descriptor(owner_.group, owner_.handle);
    // Name ids are read through the owner's group, so one remembered from the previous owner can't
    // be compared here.
    known_name_ = OB_NO_CONST;
}

bool NamedSlots::has_name() {
    const OB_PROTOTYPE& prototype = *entry_->prototype;
    if (prototype.is_event() != event_)
        return false;
    // Overloads that share a name id with an earlier match are accepted without comparing the text
    // again.
    if (prototype.name != known_name_) {
        if (!shr_names_equal(ob_proto_name(owner_.group, &prototype), name_))
            return false;
        known_name_ = prototype.name;
    }
    return true;
}

bool NamedSlots::next() {
    while (next_ < slots_.size()) {
        // The position moves on before any test, so the next call resumes after the slot that
        // matched.
        const OB_VTABLE_SLOT& slot = slots_[next_++];
        const OB_CLASS_KEY owner = ob_class_key(slot.group, slot.handle);
        if (slot.prototype == OB_NO_ID || !is_looked_through(owner))
            continue;
        enter(owner);
        entry_ = ob_class_prototype(owner_type_, slot.prototype);
        if (entry_ && has_name())
            return true;
    }
    return false;
}
