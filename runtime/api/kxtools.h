// What development tools call, beside the functions with which the engine itself works: declarations changed
// and asked for, sources, properties, and groups with their library entries. The debugger (engine/debugger),
// the builders (groups/building) and the reports (groups/reports) have headers of their own.
//
// Nothing in the engine includes this header. Its functions are written on the engine's own. Lists lie in the
// session's info sub-pool and are the caller's, unless it is said otherwise; an empty one is null with a
// count of 0. The names in them belong to their groups.
#pragma once

#include "classes/calls/obsearch.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/sources/obproperty.h"
#include "classes/types/obenum.h"
#include "classes/types/obvalidate.h"
#include "core/context/obcurent.h"
#include "groups/storage/obsource.h"

// --- Identity ----------------------------------------------------------------------------------------------

KX_API uint32_t ob_get_current_group_id(COB_THIS* ctx);
KX_API uint32_t ob_get_current_routine_id(COB_THIS* ctx);
// The newest call of that routine; null when none is in progress.
KX_API OB_ROUTINE_ENTRY* ob_find_routine_frame(COB_THIS* ctx, uint32_t group, uint32_t handle,
                                               uint32_t module);
KX_API uint32_t ob_is_a_typedef(COB_THIS* ctx, const OBDATA* value); // whether it is an instance
KX_API uint32_t ob_is_an_enum(COB_THIS* ctx, uint32_t group, const OBDATA* value);
KX_API OB_ENUM_INFO* ob_get_enum_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);
KX_API OB_CLASS_KEY ob_get_class_from_name(COB_THIS* ctx, const char16_t* name, uint32_t* enumeration);
KX_API OB_CLASS_KEY ob_get_sec_class_ancestor(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_validate_type_name(COB_THIS* ctx, uint32_t group, const char16_t* name);

// --- Names and relations -----------------------------------------------------------------------------------

// Walk the types that the group declares: the name, or null at the end. A position of 0 is the beginning.
KX_API const char16_t* ob_get_first_type(COB_THIS* ctx, OB_GROUP* group, uint32_t* position, uint16_t* handle,
                                         OB_TYPE_KIND* kind);
KX_API char16_t* ob_get_pure_type_name(COB_THIS* ctx, const char16_t* name); // the caller's copy of that
KX_API const char16_t* ob_class_name_not_indirect(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API const char16_t* ob_get_type_name(COB_THIS* ctx, const OBDATA* node); // of a stack slot
KX_API OB_CLASS_KEY ob_get_within_class(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API OB_CLASS_KEY ob_classhndl_indirect(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_is_inh_from_user_class(COB_THIS* ctx, uint32_t group, uint16_t handle);
KX_API uint16_t ob_find_common_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP** group_b,
                                        uint16_t b);
// Only for a proper ancestor.
KX_API uint32_t ob_is_an_ancestor_excl(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b,
                                       uint16_t b, uint32_t* status);
// For classes as ob_is_an_ancestor; plain types must be equal.
KX_API uint32_t ob_is_type_or_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b,
                                       uint16_t b);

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

// --- Whether classes fit their ancestors -------------------------------------------------------------------

// The caller frees the array; null with a count of 0 when all is well.
KX_API OB_VALIDATION* ob_validate_class(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);
KX_API uint32_t ob_is_ancestor_class_modified(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API void ob_rebuild_instance_image(COB_THIS* ctx, OB_CLASS_KEY key);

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
KX_API uint32_t ob_get_routine_type(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API uint32_t ob_get_vtable_id_from_proto_id(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t prototype);
KX_API uint32_t ob_is_valid_event_index(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_function_name(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API uint32_t ob_type_event_script_srch(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                          const char16_t* event, uint32_t* resolved);
KX_API uint32_t ob_find_first_event(COB_THIS* ctx, OB_CLASS_KEY* key, const char16_t* event);
KX_API uint32_t ob_has_events(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_has_scripts(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_find_routine(COB_THIS* ctx, OB_CLASS_KEY key, OB_SIGNATURE_KIND kind, const char16_t* name,
                                const char16_t* return_type, uint32_t count, const OB_ARGUMENT_NAMES* names,
                                uint32_t* mismatch, uint32_t* prototype, uint32_t* vtable_id);
// 1 when parameters, their passing and the return type are all the same, whatever the name.
KX_API uint32_t ob_prototype_match_for_event(COB_THIS* ctx, OB_GROUP* group, const OB_PROTOTYPE* prototype,
                                             const OB_SIGNATURE* signature);

// --- Lists of routines -------------------------------------------------------------------------------------

KX_API OB_PROTO_NAME* ob_get_type_proto_names_for_ide(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                      uint32_t kind, bool ancestors, bool local_events,
                                                      uint32_t* count, uint32_t* error);
KX_API uint16_t* ob_get_function_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable,
                                            uint32_t* count);
KX_API uint16_t* ob_get_function_vtable_ids_for_ide(COB_THIS* ctx, OB_CLASS_KEY key, bool externals,
                                                    bool by_vtable, uint32_t* count);
KX_API uint16_t* ob_get_event_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, uint32_t* count);
KX_API const char16_t* ob_event_module_name(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor,
                                            uint32_t module);

// --- The prototype in a slot -------------------------------------------------------------------------------
// Without one all answers are 0.

struct OB_ARGUMENT_INFO { // of a variable list only `passing` is told
    const char16_t* name;
    const char16_t* type;
    OB_PASSING passing;
    bool array;
    char16_t* bounds; // of an array; the caller's
};
KX_API OB_ARGUMENT_INFO* ob_get_protoarg_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                              uint32_t* count);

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
KX_API const char16_t* ob_get_proto_name_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                              bool* event);
// Handles of that group, in its own pool.
KX_API const uint16_t* ob_get_proto_throws_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                                uint32_t* count, uint16_t* group);
KX_API uint32_t ob_get_proto_is_external_event(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// Whether the slot has another class's event, of another signature than the one that the class declares.
KX_API uint32_t ob_was_event_prototype_changed(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);

// --- What a name denotes in the scripts of a class ---------------------------------------------------------

struct OB_SYMBOL_FOUND {
    uint32_t kind; // 1 global, 2 shared, 3 instance variable, 4 one of an enclosing class
    uint32_t field_flag;
    uint32_t restricted_write;
    char16_t* qualified_name; // the caller's, or null
};
KX_API uint32_t ob_symbol_search_extended(COB_THIS* ctx, OB_CLASS_KEY key, bool in_namespace,
                                          const char16_t* name, bool skip_variables, bool start_at_ancestor,
                                          OB_SYMBOL_FOUND* out);
KX_API uint32_t ob_symbol_search(COB_THIS* ctx, OB_CLASS_KEY key, bool in_namespace, const char16_t* name,
                                 bool skip_variables, bool start_at_ancestor, uint32_t* kind,
                                 uint32_t* field_flag);

struct OB_FUNCCALL_INFO {
    char16_t* name;
    uint16_t* argument_types;
    uint32_t argument_count;
    uint16_t return_type;
    uint32_t routine;
    uint32_t origin; // 0 system function, 1 external, 2 global
    char16_t* library;
    uint16_t group;
    uint16_t handle;
};
KX_API OB_FUNCCALL_INFO* ob_func_search(COB_THIS* ctx, const char16_t* name, const uint16_t* types,
                                        uint32_t count, uint16_t* return_type, uint32_t* status);
KX_API void ob_del_funccall_info(COB_THIS* ctx, OB_FUNCCALL_INFO* info);

// --- Fields described --------------------------------------------------------------------------------------

// With their initial values: the instance variables that the class can see, and all its fields.
KX_API OB_VAR_INFO* ob_get_instance_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);
KX_API OB_VAR_INFO* ob_get_class_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count);

// Names and types of the fields that hold instances of the filter's descendants.
enum OB_FIELD_FAMILY : uint32_t { OB_ALL_FIELDS = 0, OB_INSTANCE_VARIABLES = 1, OB_OTHER_FIELDS = 2 };
KX_API const char16_t** ob_fetch_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter,
                                                 OB_FIELD_FAMILY family, uint16_t** types, uint32_t* count);
KX_API const char16_t** ob_get_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter,
                                               uint16_t** types, uint32_t* count);

// --- Variables described -----------------------------------------------------------------------------------
// Lists leave out internal names and references to the variables of other groups.

KX_API OB_VAR_INFO* ob_get_local_var_info(COB_THIS* ctx, uint32_t* count);
// The list leaves out the variable that is named like the group.
KX_API OB_VAR_INFO* ob_get_shared_var_info(COB_THIS* ctx, uint32_t group, bool shared, bool global,
                                           uint32_t* count);
// The list leaves out the variable that is named like the group.
KX_API OB_VAR_INFO* ob_get_shared_vars_of_class(COB_THIS* ctx, uint32_t group, bool shared, bool global,
                                                uint16_t handle, uint32_t* count);
// One record per global variable of that class, with its name only; null when there is none.
KX_API OB_VAR_INFO* ob_get_glbsym_vars_of_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                uint32_t* count);
KX_API uint32_t ob_get_global_vars_of_class(COB_THIS* ctx, uint16_t handle, OB_VAR_INFO** list); // the count

// --- One variable or field by name -------------------------------------------------------------------------
// In any case; null when there is none.

KX_API OB_VAR_INFO* ob_named_local_var_info(COB_THIS* ctx, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_shared_var_info(COB_THIS* ctx, uint32_t group, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_global_var_info(COB_THIS* ctx, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_field_info(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name);
KX_API OB_VAR_INFO* ob_named_special_var_info(COB_THIS* ctx, const char16_t* name); // "this" or "parent"

// --- What such a record leads to ---------------------------------------------------------------------------

KX_API RT_WATCHPOINT* ob_get_info_watchpoint(COB_THIS* ctx, const OB_VAR_INFO* info);
KX_API OBDATA* ob_get_watchpoint_value(COB_THIS* ctx, const OB_VAR_INFO* info); // the cell as it is now
// "[0 TO 4, 3]"; null unless it is an array.
KX_API char16_t* ob_get_array_bounds_string(COB_THIS* ctx, const OB_VAR_INFO* info);
KX_API char16_t* ob_get_array_bounds_string_from_field_info(COB_THIS* ctx, const OB_FIELD_INFO* field);

// --- Variables declared ------------------------------------------------------------------------------------
// Into the open routine or, without one and with "global" or "shared" in the name, into the group.

KX_API uint32_t ob_local_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                       uint16_t declaration, uint16_t element_type,
                                       const OB_ARRAYDEF* definition, uint32_t* error);
KX_API uint32_t ob_global_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                      uint16_t declaration, uint16_t type, uint32_t* error);
KX_API uint32_t ob_global_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                        uint16_t declaration, uint16_t element_type,
                                        const OB_ARRAYDEF* definition, uint32_t* error);

struct OB_VARIABLE {
    uint16_t type;
    uint16_t flags;
    uint16_t declaration;
    OBDATA* cell;
    const void* extra; // an array's definition, or null
};
// The variable's id, with `out` as it was when there is none; the last one answers 1 or 0.
KX_API uint32_t ob_local_var_reference(COB_THIS* ctx, const char16_t* name, OB_VARIABLE* out);
KX_API uint32_t ob_shared_var_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                        OB_VARIABLE* out);
KX_API uint32_t ob_lookup_shared_var_info(COB_THIS* ctx, uint32_t group, uint32_t id, OB_VARIABLE* out);
// The value word as declared, such as the length of a fixed blob or the symbol of another group's variable.
KX_API void ob_local_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_global_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value);
KX_API void ob_local_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
KX_API void ob_global_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value);
// Deletes the family of variables with OB_SHARED_KIND (2), or the other one (1).
KX_API void ob_clear_shared_vars(COB_THIS* ctx, OB_GROUP* group, uint32_t which);
KX_API void ob_check_for_locked_menu(COB_THIS* ctx); // by the next instance made
KX_API uint32_t ob_var_reference(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t* type,
                                 uint16_t* flags);
KX_API uint32_t ob_init_var_data(COB_THIS* ctx, OBDATA* cell, OB_GROUP* group); // 0 without memory

// --- Classes declared --------------------------------------------------------------------------------------

// At run time. The key has OB_NO_CLASS when the group doesn't know the ancestor, or the enclosing class has a
// field of that name.
KX_API OB_CLASS_KEY ob_class_declare(COB_THIS* ctx, uint32_t group, const char16_t* name, uint16_t ancestor,
                                     uint16_t enclosing);
KX_API OB_CLASS_KEY ob_class_declare_inh(COB_THIS* ctx, uint32_t group, const char16_t* name,
                                         uint32_t ancestor_group, uint16_t ancestor, uint16_t enclosing);
KX_API void ob_class_delete(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_class_rename(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name);
// The text of a group's forward declarations without a deleted class; a new text in the group's sub-pool.
KX_API char16_t* ob_remove_forward_type(COB_THIS* ctx, OB_GROUP* group, const char16_t* source,
                                        const char16_t* name, uint32_t* length);
KX_API void ob_class_delete_and_withinclass(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t flag);

// --- Orphans -----------------------------------------------------------------------------------------------
// The items of an inherited menu whose ancestors were deleted from the menu that it inherits from. Entries
// other than menus are left alone. The group isn't loaded afterwards.

enum OB_ORPHANS : uint32_t { OB_NO_ORPHANS = 0, OB_ORPHANS_HERE = 1, OB_ORPHANS_IN_ANCESTOR_TOO = 2 };

KX_API OB_ORPHANS ob_find_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                       bool recurse);
// Deletes them with the classes nested in them, and saves the group.
KX_API void ob_nuke_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry);

// --- References to the classes of other groups -------------------------------------------------------------

KX_API OB_GLBSYM_ENTRY* ob_update_glob_class_instflag(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                      uint32_t automatic);
KX_API void ob_update_class_ref(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t new_group,
                                uint16_t new_handle);

// --- Fields and their functions ----------------------------------------------------------------------------

KX_API void ob_type_field_clear_instvars(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
KX_API uint32_t ob_field_requires_update_notification(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                      uint32_t field);
KX_API void ob_type_decl_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                       const OB_INDIRECT_FUNCTION* records, uint32_t count);
// Those of the class or its nearest ancestor that has any, which the pair becomes.
KX_API OB_INDIRECT_FUNCTION* ob_type_indattr_search(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                                    uint32_t* count);

// --- Events ------------------------------------------------------------------------------------------------

KX_API uint32_t ob_modify_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name, const char16_t* token);
KX_API uint32_t ob_delete_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name);

// --- Sources of a group ------------------------------------------------------------------------------------
// Lengths count the terminator. A store takes over the text that it is given, a block of the session's, and
// keeps a copy; only one that answers 0 leaves it with the caller. What the getters return is the group's.

// The text gets the lines "forward" and "end forward" around it, and is taken over even on failure.
KX_API uint32_t ob_init_source(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_global_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_shared_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_namespace_decl_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API const char16_t* ob_get_global_src(COB_THIS* ctx, uint32_t group, uint32_t* length);
KX_API const char16_t* ob_get_shared_src(COB_THIS* ctx, uint32_t group, uint32_t* length);
KX_API const char16_t* ob_get_namespace_decl_src(COB_THIS* ctx, uint32_t group, uint32_t* length);

// --- Sources of a class ------------------------------------------------------------------------------------

KX_API void ob_set_class_source_handle(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, char16_t* text,
                                       uint32_t length); // the text becomes the class's
KX_API char16_t* ob_get_class_source_handle(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                            uint32_t* length);
KX_API void ob_store_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API void ob_store_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API void ob_store_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API const char16_t* ob_get_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length);
KX_API const char16_t* ob_get_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length);

// --- Sources of routines -----------------------------------------------------------------------------------

// An event's script. The class gets a prototype of its own for an event that it only inherits.
KX_API void ob_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                                 uint32_t length);
// The class must declare the function itself. Its forward prototypes are made anew.
KX_API void ob_store_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                                  uint32_t length);
// Null unless the class itself has a routine in that slot. The first makes it the current routine.
KX_API const char16_t* ob_get_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// Declares the event and stores its script; 1 or 0. Without a text the event is deleted.
KX_API uint32_t ob_decl_and_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                              const char16_t* return_type, uint32_t argument_count,
                                              const OB_ARGUMENT_NAMES* arguments, char16_t* text,
                                              uint32_t length);
KX_API uint32_t ob_store_create_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_destroy_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
// The slot, when the class itself defines it, becomes the ancestor's again. The prototype stays.
KX_API void ob_delete_routine(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// 1, or 0; the vtable id itself for a slot without a prototype.
KX_API uint32_t ob_delete_function(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// Vtable ids: of the event whose script was last stored or fetched, and of the function declared last.
KX_API uint32_t ob_get_curr_routine(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_get_curr_function(COB_THIS* ctx, OB_CLASS_KEY key);

struct OB_EDITED_ROUTINE {
    const char16_t* class_name;
    uint16_t vtable_id;
};
// Copies of the group's texts in the order of the source entry, with their kinds; and for each class the
// routine that was edited last. Texts and arrays lie in the sub-pool and are the caller's; null for none.
KX_API char16_t** ob_get_source_from_group(COB_THIS* ctx, OB_GROUP* group, OB_BLOCK_KIND** kinds,
                                           uint32_t* count, ShrSubpool subpool, OB_EDITED_ROUTINE** edited,
                                           uint32_t* edited_count);
KX_API void obUpdateSrcLastEdit(COB_THIS* ctx, OB_GROUP* group, const OB_EDITED_ROUTINE* edited,
                                uint32_t count);

// --- Properties --------------------------------------------------------------------------------------------

// Gives a property of the class itself; null when it has none of that name.
KX_API const char16_t* ob_get_class_property(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name);
KX_API const char16_t* ob_get_field_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t field,
                                             const char16_t* name);
KX_API const char16_t* ob_get_routine_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                               const char16_t* name);
KX_API const char16_t* ob_get_routine_arg_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                                   uint32_t argument, const char16_t* name);

// The caller's. The texts are released after each call.
class OB_PROPERTY_COLLECTOR {
public:
    virtual int32_t add(ShrString* name, ShrString* value) = 0;

protected:
    ~OB_PROPERTY_COLLECTOR() = default;
};
// All of them, those of the most remote ancestor first; 0, or KX_FAIL without a class or a collector. An
// ancestor's field is the one of the same name.
KX_API int32_t ob_get_class_property_set(COB_THIS* ctx, OB_CLASS_KEY key, OB_PROPERTY_COLLECTOR* collector);
KX_API int32_t ob_get_field_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t field,
                                         OB_PROPERTY_COLLECTOR* collector);
KX_API int32_t ob_get_routine_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                           OB_PROPERTY_COLLECTOR* collector);
KX_API int32_t ob_get_routine_arg_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                               uint32_t argument, OB_PROPERTY_COLLECTOR* collector);

// --- Groups ------------------------------------------------------------------------------------------------

KX_API char16_t* ob_get_group_full_name(COB_THIS* ctx, uint32_t id); // the caller's
KX_API ShrList* ob_get_groups_shlist(COB_THIS* ctx);                 // of ids, each as id + 1
KX_API void ob_delete_groups_shlist(COB_THIS* ctx, ShrList* list);
KX_API ShrList* ob_get_group_instlist_as_shlist(COB_THIS* ctx, uint32_t id);
KX_API void ob_delete_instlist_shlist(COB_THIS* ctx, ShrList* list);
KX_API OB_LOAD_STATE ob_get_group_load_state(const OB_GroupReference* reference);
KX_API OB_GROUP* ob_get_groupref_group(const OB_GroupReference* reference);
KX_API void ob_reset_function_groups(COB_THIS* ctx);
KX_API OB_GROUP* ob_find_group_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
KX_API OB_GROUP* ob_find_loaded_group_by_name(COB_THIS* ctx, const char16_t* entry);
// Tells the session's loader that the group was saved there.
KX_API void ob_loader_update_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* library,
                                   const char16_t* entry, uint32_t lock_state, uint32_t load_state,
                                   uint32_t sources);
KX_API void ob_close_typedef_group(COB_THIS* ctx);

// --- Locks -------------------------------------------------------------------------------------------------

KX_API uint32_t ob_is_group_unlocked(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_is_any_group_locked(COB_THIS* ctx);
KX_API uint32_t ob_get_group_lock_count(COB_THIS* ctx);
// Whether a locked group has an ancestor, or a descendant, of the group's main class. Mode 'R': read-locked,
// else write-locked.
KX_API uint32_t ob_is_ancestor_locked(COB_THIS* ctx, uint32_t id, char16_t mode);
KX_API uint32_t ob_is_descendent_locked(COB_THIS* ctx, uint32_t id, char16_t mode);
KX_API void ob_clear_all_other_unlocked_groups(COB_THIS* ctx, uint32_t id);

// --- Groups in their libraries -----------------------------------------------------------------------------
// 1 or 0 unless it is said otherwise. Copying, moving or deleting can fail with some of an object's entries
// done.

KX_API uint32_t
ob_group_declare(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                 uint32_t class_id); // its id, or OB_NO_GROUP; makes the group when there is none
KX_API uint32_t ob_lib_entry_copy(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                  const char16_t* to);
KX_API uint32_t ob_lib_entry_move(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                  const char16_t* to);
KX_API uint32_t ob_lib_entry_delete_all(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
KX_API uint32_t ob_copy_group(COB_THIS* ctx, uint32_t id, const char16_t* name, const char16_t* library);
KX_API uint32_t ob_copy_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                        const char16_t* to);
KX_API uint32_t ob_move_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                        const char16_t* to);
KX_API uint32_t ob_delete_group(COB_THIS* ctx, uint32_t id); // its entries; the group stays loaded
KX_API uint32_t ob_delete_group_with_name(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                          uint32_t class_id);
// Moving and renaming change what the session takes the group for; saving it brings that into the library.
KX_API uint32_t ob_move_group(COB_THIS* ctx, uint32_t id, const char16_t* library); // one of the list
KX_API uint32_t ob_rename_group(COB_THIS* ctx, uint32_t id, const char16_t* name);

// --- Groups saved ------------------------------------------------------------------------------------------

// The comment goes to the entry with the sources; it may be null.
KX_API uint32_t ob_group_save(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* comment);
KX_API uint32_t ob_group_save_win(COB_THIS* ctx, uint32_t id, const char16_t* library,
                                  const char16_t* comment, uint32_t window);

// --- Versions of a group -----------------------------------------------------------------------------------

// The group in the slot becomes the caller's, who has its address.
KX_API uint32_t ob_replace_group(COB_THIS* ctx, uint32_t id, OB_GROUP* group);
KX_API uint32_t ob_restore_group(COB_THIS* ctx, uint32_t id); // as its library has it
// The session keeps one group aside, with its sources, while a new version of it is tried.
KX_API uint32_t ob_save_working_group(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_restore_working_group(COB_THIS* ctx);

// --- What libraries contain --------------------------------------------------------------------------------

KX_API char16_t* ob_get_source_entry_name(COB_THIS* ctx, const char16_t* entry); // w_main.srw
KX_API uint32_t ob_entryInheritsFromClass(COB_THIS* ctx, const char16_t* library, const char16_t* class_name,
                                          const char16_t* entry);
// The names of all objects of a class in the library list: pointers followed by the texts, in one block. Null
// and a count of 0 when there is none.
KX_API char16_t** ob_get_objnames_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count);
KX_API char16_t** ob_get_objnames_of_class_in_lib(COB_THIS* ctx, uint32_t class_id, uint32_t* count,
                                                  const char16_t* library);
KX_API uint32_t ob_has_object_of_class(COB_THIS* ctx, uint32_t class_id);
KX_API OB_CLASS_KEY* ob_get_obj_classhndls_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count);
// As ob_get_objnames_of_class_in_lib and, for the application's group, ob_get_glbsym_vars_of_class give them.
KX_API char16_t** ob_get_global_func_names_in_lib(COB_THIS* ctx, const char16_t* library, uint32_t* count);

// --- Diagnosis, as built-in functions ----------------------------------------------------------------------

KX_API uint32_t ot_system_memory(COB_THIS* ctx, uint32_t count);
KX_API uint32_t ot_mem_dbg_nextGeneration(COB_THIS* ctx, uint32_t count);
KX_API uint32_t ot_mem_dbg_dumpLeaks(COB_THIS* ctx, uint32_t count);
KX_API uint32_t ot_mem_dbg_dumpHeap(COB_THIS* ctx, uint32_t count);
// Scripts give the name of a group's entry and, if they want, how much to tell (1: classes, 2: code as well).
KX_API uint32_t ob_extern_dump_group(COB_THIS* ctx, uint32_t argument_count);
KX_API uint32_t rt_garbage_collection_hack(); // of the calling thread's context
KX_API uint32_t ot_SetExternalEventHandler(COB_THIS* ctx, void* handler);
