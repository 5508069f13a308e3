// Variables and fields described for the debugger and for reflection.
//
// Records and lists lie in the session's info sub-pool and are the caller's; an empty list is null with a
// count of 0. Names and values in them are borrowed, and true for the moment of the call.
#pragma once

#include "classes/types/obfield.h"

// These flags stand beside the OB_FIELD_INFO_FLAGs.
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

// --- Fields ------------------------------------------------------------------------------------------------

// These list an instance's fields with their current values; only the second one has those with internal
// names. Constant and indirect fields come with their initial values, unless `instance_only`.
KX_API OB_VAR_INFO* ob_get_obinst_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                             bool instance_only);
KX_API OB_VAR_INFO* ob_get_obinst_all_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                                 bool instance_only);
// These list, with their initial values, the instance variables that the class can see, and all fields.
KX_API OB_VAR_INFO* ob_get_instance_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);
KX_API OB_VAR_INFO* ob_get_class_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);

// Names and types of the fields that hold instances of the filter's descendants.
enum OB_FIELD_FAMILY : uint32_t { OB_ALL_FIELDS = 0, OB_INSTANCE_VARIABLES = 1, OB_OTHER_FIELDS = 2 };
KX_API const char16_t** ob_fetch_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter,
                                                 OB_FIELD_FAMILY family, uint16_t** types, uint32_t* count);
KX_API const char16_t** ob_get_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter,
                                               uint16_t** types, uint32_t* count);

// --- Variables ---------------------------------------------------------------------------------------------
// Lists leave out internal names and references to the variables of other groups.

KX_API OB_VAR_INFO* ob_get_local_var_info(COB_THIS* ctx, uint32_t* count);
// The list leaves out the variable that is named like the group.
KX_API OB_VAR_INFO* ob_get_shared_var_info(COB_THIS* ctx, uint32_t group, bool shared, bool global,
                                           uint32_t* count);
KX_API OB_VAR_INFO* ob_get_shared_vars_of_class(COB_THIS* ctx, uint32_t group, bool shared, bool global,
                                                uint16_t handle, uint32_t* count);

// --- One by name, in any case; null when there is none -----------------------------------------------------

KX_API OB_VAR_INFO* ob_named_local_var_info(COB_THIS* ctx, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_shared_var_info(COB_THIS* ctx, uint32_t group, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_global_var_info(COB_THIS* ctx, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_field_info(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_special_var_info(COB_THIS* ctx, const char16_t* name); // "this" or "parent"

// --- What a record leads to --------------------------------------------------------------------------------

KX_API RT_WATCHPOINT* ob_get_info_watchpoint(COB_THIS* ctx, const OB_VAR_INFO* info);
KX_API OBDATA* ob_get_watchpoint_value(COB_THIS* ctx, const OB_VAR_INFO* info); // the cell as it is now

struct OB_ARRAY_INFO {
    struct Dimension {
        int32_t upper;
        int32_t lower;
    };
    OB_NARRAY* array;
    uint32_t dimensions; // they follow the record; a dynamic array has one, from 1 to its length

    Dimension* bounds() { return reinterpret_cast<Dimension*>(this + 1); }
};
// The array becomes the session's `last_array_info`. Null for any other value.
KX_API OB_ARRAY_INFO* ob_get_array_info(COB_THIS* ctx, const OBDATA* value);
// "[0 TO 4, 3]"; null unless it is an array.
KX_API char16_t* ob_get_array_bounds_string(COB_THIS* ctx, const OB_VAR_INFO* info);
KX_API char16_t* ob_get_array_bounds_string_from_field_info(COB_THIS* ctx, const OB_FIELD_INFO* field);
char16_t* ob_format_arraydef(COB_THIS* ctx, const OB_ARRAYDEF* definition); // null: unbounded
