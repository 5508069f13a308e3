// Classes and their routines described for the debugger, the browser and reflection.
//
// Lists lie in the session's info sub-pool and are the caller's; an empty one is null with a count of 0. The
// names in them belong to their groups.
#pragma once

#include "classes/types/obenum.h"

// --- Identity ----------------------------------------------------------------------------------------------

KX_API OB_CLASS_KEY ob_get_obinst_class_hndl(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_get_obinst_group_hndl(COB_THIS* ctx, OB_OBJECT* instance);
KX_API const char16_t* ob_get_obinst_class_name(COB_THIS* ctx, OB_OBJECT* instance);
// The system class that it descends from; a value type stays as it is.
KX_API uint16_t ob_get_obinst_system_class(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint16_t ob_get_system_class(COB_THIS* ctx, uint32_t group, uint16_t type);
KX_API uint32_t ob_get_current_group_id(COB_THIS* ctx);
KX_API uint32_t ob_is_a_typedef(COB_THIS* ctx, const OBDATA* value); // whether it is an instance
KX_API uint32_t ob_is_an_enum(COB_THIS* ctx, uint32_t group, const OBDATA* value);
KX_API OB_ENUM_INFO* ob_get_enum_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);

// --- The types of a group ----------------------------------------------------------------------------------

struct OB_CLASS_INFO {
    const char16_t* name;
    uint16_t group;
    uint16_t handle;
};
// Those that are the filter or descend from it.
KX_API OB_CLASS_INFO* ob_get_classes_within_group(COB_THIS* ctx, uint32_t group, uint16_t filter,
                                                  uint32_t* count);
KX_API OB_CLASS_INFO* ob_get_enums_within_group(COB_THIS* ctx, uint32_t group, uint32_t* count);
// Its classes whose ancestors are gone.
KX_API OB_CLASS_KEY* ob_get_orphaned_classes(COB_THIS* ctx, uint32_t group, uint32_t* count);

// --- Routines ----------------------------------------------------------------------------------------------

struct OB_EVENT_INFO {
    const char16_t* name;
    const char16_t* system_event; // empty for none
    uint16_t group;
    uint16_t handle;
    uint16_t vtable_id;
};
KX_API OB_EVENT_INFO* ob_get_class_event_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);
// The external functions and remote procedures that the application's class declares.
KX_API const char16_t** ob_get_dll_func_names(COB_THIS* ctx, uint32_t* count);
// The slot of a global function in its class; OB_NO_ID when there is none.
KX_API uint32_t ob_get_global_func_index(COB_THIS* ctx, const char16_t* name, uint16_t* group);
KX_API uint32_t ob_get_func_index_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                         uint16_t* group);

// --- The prototype in a slot -------------------------------------------------------------------------------
// Without one all answers are 0.

struct OB_ARGUMENT_INFO { // of a variable list only `passing` is told
    const char16_t* name;
    const char16_t* type;
    OB_PASSING passing;
    bool array;
    char16_t* bounds; // of an array; the caller's
};

struct OB_PROTO_INFO {
    uint32_t argument_count;
    const char16_t* name;
    const char16_t* return_type;
    uint32_t access;
    const char16_t* external_name; // of a function in a library
    bool obsolete;
    uint16_t event_id; // OB_NO_ID for a function
    bool event;
    bool inherited;
};
KX_API OB_ARGUMENT_INFO* ob_get_proto_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                           OB_PROTO_INFO* out);
KX_API OB_ARGUMENT_INFO* ob_get_protoarg_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                              uint32_t* count);
KX_API const char16_t* ob_get_method_signature(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_proto_name_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                              bool* event);
// Handles of that group, in its own pool.
KX_API const uint16_t* ob_get_proto_throws_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                                uint32_t* count, uint16_t* group);
KX_API uint32_t ob_get_proto_is_external_event(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// Whether the slot has another class's event, of another signature than the one that the class declares.
KX_API uint32_t ob_was_event_prototype_changed(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
