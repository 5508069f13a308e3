// Questions about routines by slot, prototype or name.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The declared bounds of an array parameter; null for none.
const OB_ARRAYDEF* ob_argument_array(const OB_GROUP* group, const OB_ARGUMENT* argument);

// The prototype in a slot, the pair becoming the class that defines it; OB_NO_ID when there is none.
KX_API uint32_t ob_type_vtable_module_srch(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                           uint32_t vtable_id);
KX_API OB_PROTO_ENTRY* ob_get_prototype(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                        uint32_t vtable_id);
KX_API uint32_t ob_get_routid_from_vtable_id(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_routine_name(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);

struct OB_PROTO_NAME {
    uint16_t group;
    uint16_t handle;
    uint16_t prototype;
    uint16_t vtable_id;
    bool event;
    const char16_t* name; // events with their "+"
    const char16_t* class_name;
    bool external;
    bool remote;
    uint16_t event_id;
    uint16_t return_type;
    const OB_ARGUMENT* arguments;
    uint32_t argument_count;
};
enum OB_PROTO_LIST_KIND : uint32_t { OB_LIST_FUNCTIONS = 0, OB_LIST_EVENTS = 1, OB_LIST_BOTH = 2 };
// The caller frees the array.
KX_API OB_PROTO_NAME* ob_get_type_proto_names(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t kind,
                                              bool ancestors, bool local_events, uint32_t* count,
                                              uint32_t* error);
// How the first class stands to the second one: an OB_RELATION.
uint32_t ob_get_proto_access_type(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b,
                                  uint16_t b);
// For a group that is being built: it gets a handle for a class of another group that it doesn't know yet.
KX_API uint16_t ob_resolve_type_name(COB_THIS* ctx, OB_GROUP* group, const char16_t* name);
