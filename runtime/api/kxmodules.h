// What native code calls that modules bring, and code compiled to machine code, beside the functions with
// which the engine itself works: values, arrays, variables, built-in functions and calls.
//
// Nothing in the engine includes this header. Its functions are written on the engine's own, whose headers
// tell who owns what.
#pragma once

#include "classes/calls/obsearch.h"
#include "classes/instances/obrtclass.h"
#include "engine/calls/rtcall.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttry.h"
#include "kx_class.h"
#include "kx_context.h"
#include "kx_export.h"

#include <span>
#include <vector>

// --- Values converted --------------------------------------------------------------------------------------

// Conversion consumes the cell: its data is freed.
KX_API int32_t ot_convert_to_int(COB_THIS* ctx, OBDATA* node);
KX_API uint32_t ot_convert_to_uint(COB_THIS* ctx, OBDATA* node);
KX_API uint32_t ot_convert_to_byte(COB_THIS* ctx, OBDATA* node);
KX_API int32_t ot_convert_to_long(COB_THIS* ctx, OBDATA* node);
KX_API uint32_t ot_convert_to_ulong(COB_THIS* ctx, OBDATA* node);
KX_API intptr_t ot_convert_to_longptr(COB_THIS* ctx, OBDATA* node);
KX_API int64_t ot_convert_to_longlong(COB_THIS* ctx, OBDATA* node);
KX_API float ot_convert_to_float(COB_THIS* ctx, OBDATA* node);
KX_API double ot_convert_to_double(COB_THIS* ctx, OBDATA* node);
KX_API ShrDecimal* ot_convert_to_dec(COB_THIS* ctx, OBDATA* node);
// The type in which a and b are added (ot_operand_type). Of two that aren't both numbers it is mostly b.
KX_API uint16_t ot_math_type_convert(uint32_t a, uint32_t b);

// --- Cells -------------------------------------------------------------------------------------------------

KX_API OB_STORAGE_KIND ot_type_storage_kind(COB_THIS* ctx, OB_GROUP* group, uint16_t type); // in arrays
KX_API void ot_init_node_of_type(COB_THIS* ctx, OBDATA* node, uint16_t type);
KX_API uintptr_t ot_get_valptr_in_pool(COB_THIS* ctx, const OBDATA* node, uint32_t group);
KX_API void* ot_copy_const_from_group(COB_THIS* ctx, OBDATA* node, uint32_t group);
KX_API const void* ob_get_const_in_group(COB_THIS* ctx, uint32_t group, uint32_t reference);
KX_API uint32_t ot_class_compare(COB_THIS* ctx, OB_CLASS_KEY a, OB_CLASS_KEY b);
// Turns a char array that the node owns into a string; 0 and no change for anything else.
KX_API uint32_t ob_convert_chararray_to_string(COB_THIS* ctx, OBDATA* node);

// --- Arrays ------------------------------------------------------------------------------------------------

KX_API int32_t ob_dup_arraydef_global(const OB_ARRAYDEF* definition, OB_ARRAYDEF** copy); // plain allocator
KX_API void ot_array_set_free_data(COB_THIS* ctx, OB_NARRAY* array, uint32_t flag);
KX_API uint32_t ot_array_free_data(COB_THIS* ctx, const OB_NARRAY* array);
KX_API uint16_t ot_array_class_id(COB_THIS* ctx, const OB_NARRAY* array);
KX_API OB_CLASS_KEY ot_array_class_hndl(COB_THIS* ctx, const OB_NARRAY* array);
KX_API uint32_t ot_get_arraydef_no_dims(COB_THIS* ctx, const OB_ARRAYDEF* definition);
KX_API uint32_t ot_get_arraydef_style(COB_THIS* ctx, const OB_ARRAYDEF* definition);
KX_API uint32_t ot_get_arraydef_varinfo(COB_THIS* ctx, const OB_ARRAYDEF* definition);
KX_API OB_BOUNDS* ot_get_arraydef_bounds(COB_THIS* ctx, OB_ARRAYDEF* definition);
KX_API int32_t ot_get_arraydef_lower_bound(COB_THIS* ctx, const OB_ARRAYDEF* definition, uint32_t dimension);
KX_API int32_t ot_get_arraydef_upper_bound(COB_THIS* ctx, const OB_ARRAYDEF* definition, uint32_t dimension);
KX_API OB_NARRAY* ot_get_array_values(COB_THIS* ctx, const OBDATA* node, uint32_t* count);
KX_API void ot_reset_array_items(COB_THIS* ctx, OB_NARRAY* array);
KX_API uint32_t ob_array_get_index_from_subs(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts);
// Subscripts aren't compared with the bounds.
KX_API uint32_t ob_array_subs_to_index(COB_THIS* ctx, const OB_NARRAY* array, const int32_t* subscripts);
KX_API uint32_t ob_narray_num_items(COB_THIS* ctx, const OB_NARRAY* array);
KX_API uint32_t ob_array_varinfo_nullval(COB_THIS* ctx, const OB_NARRAY* array);

// --- Texts -------------------------------------------------------------------------------------------------

KX_API char16_t* ot_ansi_upper(COB_THIS* ctx, char16_t* text); // in place
KX_API char16_t* ot_ansi_lower(COB_THIS* ctx, char16_t* text);
KX_API int32_t ot_ansi_strcmp(COB_THIS* ctx, const char16_t* a, const char16_t* b);
KX_API int32_t ot_swap_utf16_bytes(char16_t* text); // 0, or -1 for no text

// --- Memory ------------------------------------------------------------------------------------------------

KX_API ShrDecimal* ob_alloc_dec(COB_THIS* ctx);
KX_API int64_t* ob_alloc_longlong(COB_THIS* ctx);
KX_API OB_BLOB* obReallocBlobDebug(COB_THIS* ctx, OB_BLOB* blob, uint32_t size, ShrSubpool subpool);
KX_API OB_BLOB* ob_realloc_blob(COB_THIS* ctx, OB_BLOB* blob, uint32_t size);
KX_API void ob_free_value(COB_THIS* ctx, void* block);
KX_API char16_t* ob_dup_string_global(const char16_t* text); // from the plain allocator

// --- Variables ---------------------------------------------------------------------------------------------

// The cell behind any reference.
KX_API OBDATA* ob_get_var(COB_THIS* ctx, OB_GROUP** group, LookSymTable* table, uint32_t id);
KX_API OBDATA* ot_get_local_var(COB_THIS* ctx, uint32_t group, uint32_t index);
KX_API OBDATA* ot_get_shared_var(COB_THIS* ctx, uint32_t group, uint32_t index);
// 1, or 0 for what isn't there or refuses; then the value's data is still the caller's. Items count from 1.
KX_API uint32_t ot_set_local_var(COB_THIS* ctx, uint32_t index, OBDATA* value);
KX_API uint32_t ot_set_shared_var(COB_THIS* ctx, uint32_t group, uint32_t index, OBDATA* value);
KX_API uint32_t ot_set_local_array_item(COB_THIS* ctx, uint32_t index, uint32_t item, OBDATA* value);
KX_API uint32_t ot_set_shared_array_item(COB_THIS* ctx, uint32_t group, uint32_t index, uint32_t item,
                                         OBDATA* value);
// What an argument passed by reference leads to. The packet tells its type and group.
KX_API OBDATA* ob_get_local_var_lvalue(COB_THIS* ctx, const OB_REFPAK** packet, uint32_t id);
KX_API OBDATA* ob_get_unconverted_var(COB_THIS* ctx, OB_GROUP** group, uint32_t id, bool global);
// The table that the variable really is in; null when it can't be reached.
KX_API LookSymTable* ob_get_symtab(COB_THIS* ctx, LookSymTable* table, OB_GROUP** group, uint32_t id);
KX_API LookSymTable* ob_get_local_symtab(COB_THIS* ctx, OB_GROUP** group, uint32_t id);

// --- Through the global symbols ----------------------------------------------------------------------------

KX_API OBDATA* ob_local_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
KX_API OBDATA* ob_shared_global_lv(COB_THIS* ctx, OB_GROUP* group, uint32_t index);
// The same as a new packet in `out`, which the caller ends; a null packet when there is no such cell.
KX_API void ob_local_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_global_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t index);
KX_API void ob_shared_refpkt(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint32_t id);

// --- Fields ------------------------------------------------------------------------------------------------

KX_API uint32_t ob_get_inst_runtime_flag(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_get_uint_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API uint32_t ob_get_byte_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API uint32_t ob_get_ulong_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API void ob_get_float_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, float* out);
KX_API int32_t ob_set_float_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, float value);

// A value told by an attribute of a system class: a routine that computes it, or a constant of that type.
struct OB_INDIRECT_DATA {
    uint16_t type;
    const char16_t* enum_name; // the name of an enumerated result, kept once it is known
    const char16_t* routine;   // null: no routine
    OBDATA empty;              // what the call then answers with
};
KX_API OBDATA* ob_get_indirect_obdata(COB_THIS* ctx, OB_OBJECT* instance, OB_INDIRECT_DATA* descriptor);
KX_API void ob_instance_flditemupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field,
                                             uint32_t item);
KX_API void ob_instance_simple_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field);
KX_API OB_OBJECT* ot_get_nested_obinst(COB_THIS* ctx, OB_OBJECT* instance);

// --- Arguments and results of built-in functions -----------------------------------------------------------

KX_API void ot_set_arglist(COB_THIS* ctx, const RT_ARGUMENTS& arguments);
KX_API uint32_t ot_init_arglist(COB_THIS* ctx, uint32_t count);                  // gives the count back
KX_API std::vector<OB_ACTUAL> ot_build_arg_types(COB_THIS* ctx, uint32_t count); // of the topmost slots
// Without conversion.
KX_API int32_t ot_get_simple_intarg(COB_THIS* ctx, uint32_t* null);
KX_API OB_OBJECT* ot_get_obinstarg(COB_THIS* ctx, OB_OBJECT** out, uint32_t* null);
// No argument, but the instance whose routine runs.
KX_API OB_OBJECT** ot_get_curr_obinst_expr(COB_THIS* ctx, OB_OBJECT** out, uint32_t* null);
// From any number.
KX_API int32_t ot_get_intarg(COB_THIS* ctx, uint32_t* null);
KX_API uint32_t ot_get_uintarg(COB_THIS* ctx, uint32_t* null);
KX_API int32_t ot_get_longarg(COB_THIS* ctx, uint32_t* null);
KX_API uint32_t ot_get_ulongarg(COB_THIS* ctx, uint32_t* null);
KX_API intptr_t ot_get_longptrarg(COB_THIS* ctx, uint32_t* null);
KX_API void ot_get_floatarg(COB_THIS* ctx, float* out, uint32_t* null);
KX_API void ot_get_doublearg(COB_THIS* ctx, double* out, uint32_t* null);
KX_API void ot_get_longlongarg(COB_THIS* ctx, int64_t* out, uint32_t* null);
// Blocks that are the function's to free; null for a null argument.
KX_API ShrDecimal* ot_get_decarg(COB_THIS* ctx, uint32_t* null);
// Text, also of characters; of an argument of another type that keeps its data out of line, that data.
KX_API char16_t* ot_get_valptr_arg(COB_THIS* ctx, uint32_t* null);
KX_API void ot_set_return_dec(COB_THIS* ctx, ShrDecimal* value, uint32_t null); // frees it, unless `null`

// --- Variables passed by reference -------------------------------------------------------------------------
// As ot_assign_ref_any (core/values/otassign.h). Text, blobs and dates are taken in any case, numbers copied.

KX_API int32_t ot_assign_ref_int(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_uint(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_byte(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_bool(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_char(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_long(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_ulong(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null);
KX_API int32_t ot_assign_ref_float(COB_THIS* ctx, OB_REFPAK* packet, float value, uint32_t null);
KX_API int32_t ot_assign_ref_double(COB_THIS* ctx, OB_REFPAK* packet, double value, uint32_t null);
KX_API int32_t ot_assign_ref_longlong(COB_THIS* ctx, OB_REFPAK* packet, int64_t value, uint32_t null);
KX_API int32_t ot_assign_ref_dec(COB_THIS* ctx, OB_REFPAK* packet, const ShrDecimal* value, uint32_t null);
KX_API int32_t ot_assign_ref_string(COB_THIS* ctx, OB_REFPAK* packet, char16_t* value, uint32_t null);
KX_API int32_t ot_assign_ref_date(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null);
KX_API int32_t ot_assign_ref_time(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null);
KX_API int32_t ot_assign_ref_datetime(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null);
KX_API int32_t ot_assign_ref_blob(COB_THIS* ctx, OB_REFPAK* packet, OB_BLOB* value, uint32_t null);

// --- Calls -------------------------------------------------------------------------------------------------

// ob_create_by_name for hosts that count on nothing being raised: 0 is all that they learn of a failure.
KX_API uint32_t rt_create_obinst(COB_THIS* ctx, const char16_t* class_name, OB_OBJECT** out);

struct RT_CLASS_DESCRIP {
    const char16_t* name;
    uint32_t is_automatic;
    uint32_t is_global_automatic; // and its library entry has its name
};
// 0 for what is no class that the key's group defines.
KX_API uint32_t rtGetClassDescrip(COB_THIS* ctx, OB_CLASS_KEY key, RT_CLASS_DESCRIP* out,
                                  uint16_t* system_class);

struct OT_FUNC_DESCRIPTOR {
    uint16_t group;
    uint16_t handle;
    uint16_t routine;
    uint32_t count;
    const uint16_t* types;
};
// Each address is that of a native value as wide as its type: of a text its first character, of a blob its
// length, and null for a null value. The result's data is the caller's, wide numbers as new blocks; null when
// the call failed.
KX_API OB_VALUE_SLOT* ot_func_call(COB_THIS* ctx, const OT_FUNC_DESCRIPTOR* function,
                                   const void* const* addresses);
// 1, or 0 without a class or after a run-time error.
KX_API uint32_t ot_post_call(COB_THIS* ctx, OB_OBJECT* instance, OB_RUNTIME_CLASS* type, uint32_t routine,
                             uint32_t count, OBDATA* arguments);
KX_API uint32_t rtRoutineExecPosted(); // reserved: RT_FAILED
KX_API int32_t ob_invoke_dynamic(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t event,
                                 const char16_t* name, uint32_t count, OBDATA* arguments, OBDATA* result);
KX_API int32_t ob_invoke_staticAsync(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t vtable_id,
                                     uint32_t count, OBDATA* arguments);
KX_API int32_t ob_invoke_dynamicAsync(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t event,
                                      const char16_t* name, uint32_t count, OBDATA* arguments);
KX_API OB_RUNTIME_CLASS* ob_get_global_func_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                  uint32_t id);

// --- Errors ------------------------------------------------------------------------------------------------

KX_API char16_t* rt_load_message(COB_THIS* ctx, uint32_t id, ShrSubpool subpool); // the caller's
// Records that rt_free_error_struct ends; null without memory. The second one is made from the global
// variable `error`, and null also when there is none or its number is 0.
KX_API RT_ERROR_STRUCT* _rt_build_error_struct(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values);
KX_API RT_ERROR_STRUCT* _rt_get_current_error_struct(COB_THIS* ctx);
KX_API void rt_free_error_struct(COB_THIS* ctx, RT_ERROR_STRUCT* record);

// --- Instances ---------------------------------------------------------------------------------------------

KX_API uint32_t ob_object_reference_count(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_object_compare(COB_THIS* ctx, OB_OBJECT* a, OB_OBJECT* b);

// --- The thread --------------------------------------------------------------------------------------------

KX_API int32_t rt_get_free_task_slot(); // always -1
KX_API uint32_t rt_is_running_exe();

// --- For compiled code: texts, instances and functions -----------------------------------------------------

// The result goes to the return slot without counting as the routine's. 1, or what raising 20516 gave.
KX_API uint32_t otcg_string_cat(COB_THIS* ctx, const char16_t* a, uint32_t a_null, const char16_t* b,
                                uint32_t b_null);
KX_API uint32_t otcg_binary_cat(COB_THIS* ctx, const OB_BLOB* a, uint32_t a_null, const OB_BLOB* b,
                                uint32_t b_null);
KX_API void otcg_add_object_argument_reference(COB_THIS* ctx, OBDATA* value); // makes it a root holder
KX_API OB_GROUP* otcg_embedded_group(COB_THIS* ctx, OB_GROUP* group,
                                     uint16_t handle); // that defines the class
// The function bound to the slot in the instance's class; null for none.
KX_API OB_NATIVE_FUNCTION ob_get_func_vtable_entry(COB_THIS* ctx, OB_OBJECT* instance, uint32_t slot);

// --- For compiled code: whether a value of ANY may stand for one of a declared type ------------------------
// They change nothing. Where a family of types passes, `type` serves the message.

KX_API uint32_t ot_check_any_exact_type(COB_THIS* ctx, const OBDATA* value, uint16_t type);
KX_API uint32_t ot_check_any_string_type(COB_THIS* ctx, const OBDATA* value, uint16_t type);
KX_API uint32_t ot_check_any_binary_type(COB_THIS* ctx, const OBDATA* value, uint16_t type);
KX_API uint32_t ot_check_any_math_type(COB_THIS* ctx, const OBDATA* value, uint16_t type);
KX_API uint32_t ot_check_any_enum_type(COB_THIS* ctx, const OBDATA* value, OB_GROUP* group, uint16_t handle);
// An instance of an ancestor passes too, and so lacks the class's own fields.
KX_API uint32_t ot_check_any_object_type(COB_THIS* ctx, const OBDATA* value, OB_GROUP* group,
                                         uint16_t handle);

// --- For compiled code: exceptions -------------------------------------------------------------------------

// Dispatch for routines compiled to machine code, by the innermost of their try entries, which is the last.
struct [[gnu::packed]] RT_NATIVE_TRY {
    uint32_t kind; // 1 in the body, 2 in a catch clause
    uint16_t unused;
};
enum RT_NATIVE_DISPATCH : uint32_t { RT_PROPAGATE = 0, RT_TO_CATCH = 2, RT_TO_FINALLY = 3 };
KX_API RT_NATIVE_DISPATCH ot_handle_exception(COB_THIS* ctx, const RT_NATIVE_TRY* entries, uint32_t count);
KX_API RT_TRY_RECORD* ob_pop_level_exceptions(COB_THIS* ctx);
KX_API RT_TRY_RECORD* ob_find_level_exception(const COB_THIS* ctx);
KX_API uint32_t ob_exception_stack_empty(const COB_THIS* ctx);
KX_API RT_GOSUB_RECORD* ob_pop_level_gosubs(COB_THIS* ctx);
KX_API RT_GOSUB_RECORD* ob_find_level_gosub(const COB_THIS* ctx);
