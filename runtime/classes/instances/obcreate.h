// Instances created and destroyed by class, name or system class; and the events that classes declare.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// Every kind of instance with fields of its own asks whether the class's image can be used, and makes each
// field from its cell there. A field that is an instance runs scripts.
bool ob_prepare_instance_image(COB_THIS* ctx, const OB_RUNTIME_CLASS* type);
bool ob_init_field(COB_THIS* ctx, OB_GROUP* group, const OBDATA& initial, OBDATA* field);

// Nobody holds a new instance yet. One whose constructor has left an exception is made all the same: the
// exception is pending, and whoever goes on with the instance must look.
KX_API OB_OBJECT* ob_create_obinst(COB_THIS* ctx, OB_CLASS_KEY key);
// For native code that wants an object of a class which it knows by name: null when there is no whole one.
// What was raised stays pending, whatever the call level, for the caller to report in his way.
KX_API OB_OBJECT* ob_create_by_name(COB_THIS* ctx, const char16_t* class_name);
// For a script's CREATE: a node in the role of a stack slot. An instance that has ended itself in its
// constructor leaves a reference to nothing.
KX_API uint32_t ob_create_object(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint16_t handle);
KX_API int32_t ob_create_object_using(COB_THIS* ctx, OBDATA* out, OB_OBJECT* seen_from,
                                      const char16_t* class_name);
// The class that `declared` names by itself, or what the instance's class has in its place. A class of that
// name which doesn't descend from it is an heir's own.
int32_t ob_create_nested_object(COB_THIS* ctx, OBDATA* out, OB_OBJECT* seen_from, OB_CLASS_REF declared,
                                const char16_t* class_name);
KX_API uint32_t ob_instantiate_child_object(COB_THIS* ctx, OB_OBJECT* parent, uint16_t system_class,
                                            uint32_t field, OB_OBJECT** out);
KX_API uint32_t ob_instantiate_system_object(COB_THIS* ctx, uint16_t system_class, OB_OBJECT** out);
KX_API uint32_t ob_destroy_obinst(COB_THIS* ctx, OB_OBJECT* instance);

struct OB_ARGUMENT_NAMES;
struct OB_EVENT_DECLARATION {
    const char16_t* name;
    const char16_t* token;       // the system event's name, or null
    const char16_t* return_type; // null, with no arguments: as the system event declares
    const OB_ARGUMENT_NAMES* arguments;
    uint32_t argument_count;
    const char16_t* const* throws;
    uint32_t throws_count;
    bool external;
};
// Events are found without ASCII case, with or without their "+".
struct DeclaredClass;
OB_PROTOTYPE* ob_find_event(const DeclaredClass& owner, const char16_t* name);
KX_API uint32_t ob_new_event(COB_THIS* ctx, OB_CLASS_KEY key,
                             const OB_EVENT_DECLARATION* event); // its vtable id
// For development tools: declared anew, with its script and its place kept.
KX_API uint32_t ob_update_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                const OB_EVENT_DECLARATION* event);
KX_API uint32_t ob_get_event_token_id(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                      uint32_t* vtable_id);
KX_API uint32_t ob_get_event_id_from_token(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t event_id);
KX_API uint32_t ob_is_ident_start_char(uint32_t character);
