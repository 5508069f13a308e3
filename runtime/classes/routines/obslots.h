// A class's slots and the routines in them; above all those of one name, the overloads among which a call
// chooses.
#pragma once

#include "classes/types/obancest.h"

#include <span>
#include <string>

// A routine's name as classes store it: in lower case, an event's with a leading "+".
std::u16string ob_stored_routine_name(const char16_t* name, bool event);

OB_CLASS_REF ob_resolve_class(COB_THIS* ctx, OB_CLASS_KEY key);

// The class's slots. Its table is built now when nobody needed it yet.
std::span<const OB_VTABLE_SLOT> ob_class_slots(COB_THIS* ctx, const OB_CLASS_REF& type);
// Null for an index that the class doesn't have, or without a class.
inline OB_PROTO_ENTRY* ob_class_prototype(const OB_TYPE_DESCRIPT* type, uint32_t index) {
    return type && type->class_decl && index < type->class_decl->prototypes ? &type->proto_entries[index]
                                                                            : nullptr;
}

// Walks the slots whose routines have the name, in order.
class NamedSlots {
public:
    NamedSlots(COB_THIS* ctx, const OB_CLASS_REF& type, const std::u16string& stored_name);

    bool next();
    uint32_t slot() const { return next_ - 1; }
    const OB_CLASS_REF& owner() const { return owner_; } // the class that defines the routine
    OB_PROTO_ENTRY* entry() const { return entry_; }
    const OB_PROTOTYPE& prototype() const { return *entry_->prototype; }

private:
    void enter(OB_CLASS_KEY owner);
    bool has_name();

    COB_THIS* ctx_;
    const std::u16string& name_;
    const bool event_;
    const std::span<const OB_VTABLE_SLOT> slots_;

    uint32_t next_ = 0;
    OB_CLASS_KEY owner_key_ = OB_NO_CLASS_KEY;
    OB_CLASS_REF owner_ = OB_NO_CLASS_REF;
    const OB_TYPE_DESCRIPT* owner_type_ = nullptr;
    OB_PROTO_ENTRY* entry_ = nullptr;
    uint32_t known_name_ = OB_NO_CONST; // where the owner's pool has the name, once it was found
};
