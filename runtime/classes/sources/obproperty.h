// Free-form properties, name = value, of classes and their fields, routines and arguments. They are no part
// of the compiled group: they lie in an entry of their own, named like the group's ("w_main.prp"), which is
// read on first use. Compiling the group deletes them: they belong to members by their numbers, which it
// gives anew.
//
// All of it lives in the group's sub-pool, as long as the group does. Any session may ask; who creates and
// adds must have the group to himself.
#pragma once

#include "kx_export.h"
#include "kx_group.h"
#include "shr/text/shr_string_object.h"

#include <span>

class OB_PROPERTY_LIST {
public:
    struct Pair { // references into the pool, as they are stored
        uint32_t name;
        uint32_t value;
    };

    // A name that is there already is added all the same; the first one is found. 0, or KX_OUT_OF_MEMORY.
    virtual int32_t add(const char16_t* name, const char16_t* value);

    const char16_t* find(const char16_t* name) const; // in exactly that spelling
    std::span<const Pair> pairs() const;
    const char16_t* text(uint32_t reference) const { return ob_pool_text(pool, reference); }

    COB_THIS* ctx; // that last asked for the list in order to add to it
    OB_CONPOOL* pool;
    ShrArray stored_pairs;
};

// What has properties: a class, by its handle; a routine of it, by its vtable id; a field, by its id in the
// class's field table; an argument, by its position.
struct OB_PROPERTY_ENTRY {
    OB_PROPERTY_ENTRY* owner; // null for a class
    uint32_t id;
    OB_PROPERTY_LIST properties;
    OB_PROPERTY_ENTRY* routines; // each of these is a chain, oldest first
    OB_PROPERTY_ENTRY* fields;
    OB_PROPERTY_ENTRY* arguments;
    OB_PROPERTY_ENTRY* next;
};

// --- Asking ------------------------------------------------------------------------------------------------

// The entry of a resolved class itself or of its member; null when there is none.
struct OB_CLASS_REF;
OB_PROPERTY_ENTRY* ob_find_class_properties(COB_THIS* ctx, const OB_CLASS_REF& type);
OB_PROPERTY_ENTRY* ob_find_field_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t field);
OB_PROPERTY_ENTRY* ob_find_routine_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id);
OB_PROPERTY_ENTRY* ob_find_routine_arg_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id,
                                                  uint32_t argument);

// --- Creating, for development tools -----------------------------------------------------------------------

// The entry, made when it isn't there. Null without memory, and when the group's stored properties can't be
// read: saving would lose them.
KX_API OB_PROPERTY_ENTRY* ob_create_class_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
KX_API OB_PROPERTY_ENTRY* ob_create_field_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                     uint32_t field);
KX_API OB_PROPERTY_ENTRY* ob_create_routine_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                       uint32_t vtable_id);
KX_API OB_PROPERTY_ENTRY* ob_create_routine_arg_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                           uint32_t vtable_id, uint32_t argument);

// --- The set of a group ------------------------------------------------------------------------------------

// A group's `properties` is null until its library was asked; a library without the entry gives an empty set.
struct OB_PROPERTY_SET {
    OB_CONPOOL* pool; // made with the first entry
    OB_PROPERTY_ENTRY* classes;
};

std::u16string ob_property_entry_name(const OB_GROUP* group);         // of one that has an entry
OB_PROPERTY_SET* ob_group_properties(COB_THIS* ctx, OB_GROUP* group); // null when they can't be read
// A new group starts without any: what the library has under its name was numbered for another one.
bool ob_group_properties_start(COB_THIS* ctx, OB_GROUP* group);
// A set that isn't empty, to the open entry; 0 or an OB_LAST_ERROR.
uint32_t ob_group_properties_write(COB_THIS* ctx, const OB_GROUP* group);
