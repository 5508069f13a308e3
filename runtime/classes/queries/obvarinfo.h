// Variables and fields described for the debugger and for reflection.
//
// Records and lists lie in the session's info sub-pool and are the caller's; an empty list is null with a
// count of 0. Names and values in them are borrowed, and true for the moment of the call.
#pragma once

#include "classes/types/obfield.h"

// Flags of variables, beside the OB_FIELD_INFO_FLAGs.
constexpr uint32_t OB_VAR_SHARED_KIND = 0x40; // the value has OB_SHARED_KIND
constexpr uint32_t OB_VAR_IS_FIELD = 0x80;

struct OB_VAR_INFO {
    uint16_t index; // in the table or the instance; OB_NO_ID for a field that has no place there
    const char16_t* name;
    uint16_t group;
    uint16_t type; // as declared
    OBDATA value;  // behind a reference; of an array field without an instance, its OB_ARRAYDEF
    const char16_t* enum_name;
    uint32_t access;
    uint32_t read_access;
    uint32_t write_access;
    uint32_t flags;
    const char16_t* functions[5]; // of an indirect field
    LookSymTable* table;          // of a variable
    OB_OBJECT* instance;          // of a field, if one was given
    struct RT_WATCHPOINT* watchpoint;
    uint32_t item; // A debugger sets it to mean one item of an array, counted from 1.
};

// An instance's fields with their current values. Only ob_get_obinst_all_field_info lists those with internal
// names. Constant and indirect fields come with their initial values, unless `instance_only`.
KX_API OB_VAR_INFO* ob_get_obinst_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                             bool instance_only);
KX_API OB_VAR_INFO* ob_get_obinst_all_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                                 bool instance_only);

// The record has the instance's value, or without an instance the initial one.
OB_VAR_INFO ob_describe_field(COB_THIS* ctx, const OB_FIELD_INFO& field, OB_OBJECT* instance, uint32_t index);
void ob_name_enumerated_value(COB_THIS* ctx, OB_GROUP* group, OB_VAR_INFO* info);
inline uint32_t ob_shared_kind_flag(const OBDATA& value) {
    return value.flags & OB_SHARED_KIND ? OB_VAR_SHARED_KIND : 0;
}

// --- Arrays ------------------------------------------------------------------------------------------------

struct OB_ARRAY_INFO {
    struct Dimension {
        int32_t upper;
        int32_t lower;
    };
    OB_NARRAY* array;
    uint32_t dimensions; // they follow the record; a dynamic array has one, from 1 to its length

    Dimension* bounds() { return reinterpret_cast<Dimension*>(this + 1); }
};
// Null for a value that is no array.
KX_API OB_ARRAY_INFO* ob_get_array_info(COB_THIS* ctx, const OBDATA* value);
char16_t* ob_format_arraydef(COB_THIS* ctx, const OB_ARRAYDEF* definition); // null: unbounded
