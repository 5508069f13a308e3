// The flat interface by which the engine's other parts read and write the fields of instances, and register
// the words that hold instances.
//
// Fields are numbered from 0; those below ob_get_first_user_field belong to the system class. A typed getter
// reads the cell as it stands, without conversion; what it returns belongs to the field.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

#include <source_location>

KX_API OBDATA* ob_get_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* out); // returns `out`
KX_API int32_t ob_set_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* value);
KX_API OBDATA* ob_get_field_data(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field); // the cell itself
KX_API uint32_t ob_get_no_fields(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_get_first_user_field(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OB_OBJECT* ob_get_parent_obinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_get_field_type(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API void* ob_get_underlying_object(COB_THIS* ctx, OB_OBJECT* instance);
KX_API void ob_set_underlying_object(COB_THIS* ctx, OB_OBJECT* instance, void* object);
KX_API void ob_set_obinst_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OB_OBJECT* object);

KX_API OB_NARRAY* ob_get_array_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t* count);
// Elements counted from 1; null for one that a static array doesn't have. A dynamic array grows to reach it.
KX_API OBDATA* ob_array_index(COB_THIS* ctx, OB_NARRAY* array, uint32_t item, uint32_t* type);
KX_API OBDATA* ob_array_item(COB_THIS* ctx, OB_NARRAY* array, uint32_t item);

KX_API int32_t ob_get_int_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API int32_t ob_get_long_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API uintptr_t ob_get_longptr_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API void* ob_get_ptr_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field); // null for a null field
KX_API OB_OBJECT* ob_get_inst_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);

// The fields' classes take the values as they take any: a pointer's data becomes the field's.
KX_API int32_t ob_set_int_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, int32_t value);
KX_API int32_t ob_set_uint_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t value);
KX_API int32_t ob_set_long_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, int32_t value);
KX_API int32_t ob_set_ulong_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t value);
KX_API int32_t ob_set_longptr_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uintptr_t value);
KX_API int32_t ob_set_ptr_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, void* value);
KX_API int32_t ob_set_array_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OB_NARRAY* array);

// --- Holders -----------------------------------------------------------------------------------------------
// `holder` is the word that has the instance's address, or will have it when the call returns to its user;
// the calls don't write it, but for clearing, which leaves null. Source and line are for diagnosis alone.

// ob_insert_instance_ref and ob_insert_inst_ref_dbg register a root holder.
KX_API void ob_insert_instance_ref(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder);
KX_API void ob_insert_inst_ref_dbg(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder,
                                   const char* source = std::source_location::current().file_name(),
                                   uint32_t line = std::source_location::current().line());
// ob_insert_local_inst_ref_dbg registers a traced holder, as script data has.
KX_API void ob_insert_local_inst_ref_dbg(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder,
                                         const char* source = std::source_location::current().file_name(),
                                         uint32_t line = std::source_location::current().line());
KX_API void ob_insert_weak_ref(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder);
KX_API void ob_update_back_reference(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** from, OB_OBJECT** to);
// Does nothing when the word is null. The first one destroys the instance when nothing holds it any more:
// that runs a script.
KX_API void ob_clear_instance_ref(COB_THIS* ctx, OB_OBJECT** holder);
KX_API void ob_clear_instance_ref_no_del(COB_THIS* ctx, OB_OBJECT** holder);
KX_API uint32_t ob_is_inst_held_by_runtime(COB_THIS* ctx, OB_OBJECT* instance);

// --- Questions about classes -------------------------------------------------------------------------------

KX_API uint32_t obIsClassAutoinstantiate(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_is_class_enum(COB_THIS* ctx, OB_CLASS_KEY key);
// Whether the class fits its ancestors; raises a run-time error and gives 0 when it doesn't.
uint32_t ob_check_ancestor_classes(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
