/*
 * Translates between native values and the engine's cells, in both directions. Getters take a
 * built-in function's arguments one after another through ot_get_next_value_arg, so they have to
 * be called in the order of the arguments. The other way, lent_cell wraps numbers to be assigned
 * by reference and the arguments of ot_func_call without giving up the caller's data, while
 * assign_block takes over the block it gets. The functions for calls, errors and instances leave
 * the work to the engine and reduce its outcome to a status, a pointer, or 1 and 0.
 */
#include "api/kxmodules.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/arrays/otarray.h"
#include "core/context/kxthread.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "core/values/otquery.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rtexcept.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <cstring>
#include <new>
#include <utility>

// A native value as a cell. What lies out of line is lent: whoever keeps it makes a copy.
static OBDATA lent_cell(uint16_t type, const void* address) {
    const OB_TYPE_INFO& info = ob_type_info(type);
    // A class type without an address takes this path too, since a missing instance is a null
    // pointer. With an address it goes on below, where the instance pointer is read from that
    // address.
    if (info.is_out_of_line() || (!address && ob_is_class_type(type)))
        return ob_node(address, OB_NEW_POINTER | (address ? OB_BORROWED : OB_NULL), type);
    // Only this many bytes may be read: the native variable can be as narrow as its type, and a
    // wider read would run past it.
    const size_t size = type == OB_BYTE                  ? sizeof(uint8_t)
                        : info.storage == OB_KIND_WORD   ? sizeof(uint16_t)
                        : info.storage == OB_KIND_HANDLE ? sizeof(uintptr_t)
                                                         : sizeof(uint32_t);
    // Cleared first, because the copy fills just the leading bytes. The rest must be 0, and so
    // must the whole value when there is no address.
    uint64_t value = 0;
    if (address)
        std::memcpy(&value, address, size);
    // An inline null is still OB_DEFINED and holds 0, so readers that look at a null cell find a
    // number there.
    return ob_node(value, ob_with_storage(address ? OB_DEFINED : OB_DEFINED | OB_NULL, info.storage), type);
}

// --- Arguments and results of built-in functions -----------------------------------------------------------

void ot_set_arglist(COB_THIS* ctx, const RT_ARGUMENTS& arguments) {
    // The whole record is replaced and the new list starts with its fifth field at 0. Only
    // `converted` is carried over from the old record.
    ctx->args = {arguments.first,    arguments.stride, arguments.count, arguments.groups, 0,
                 ctx->args.converted};
}

// Nothing is prepared and the context isn't touched; callers just get their count to go on with.
uint32_t ot_init_arglist(COB_THIS*, uint32_t count) {
    return count;
}

std::vector<OB_ACTUAL> ot_build_arg_types(COB_THIS* ctx, uint32_t count) {
    return rt_describe_arguments(ctx, rt_stacked_arguments(ctx, count));
}

int32_t ot_get_simple_intarg(COB_THIS* ctx, uint32_t* null) {
    // Cut to 16 bits and sign-extended: 65535 comes out as -1, and 40000 as -25536.
    return static_cast<int16_t>(ot_get_simple_longarg(ctx, null));
}

OB_OBJECT* ot_get_obinstarg(COB_THIS* ctx, OB_OBJECT** out, uint32_t* null) {
    const OBDATA* argument = ot_get_next_value_arg(ctx, null);
    // An argument that is no object gives null in both places, while `null` keeps what the
    // argument itself said. No reference is added here for the caller.
    return *out = argument && argument->is_object() ? argument->instance : nullptr;
}

OB_OBJECT** ot_get_curr_obinst_expr(COB_THIS* ctx, OB_OBJECT** out, uint32_t* null) {
    *out = ctx->curr_instance;
    *null = 0;
    // The address passed in comes back, not the instance. The argument list doesn't move.
    return out;
}

// Of a null argument the narrow types give what its cell still holds.
template <class Number>
static Number next_number(COB_THIS* ctx, uint32_t* null, Number (*read)(COB_THIS*, const OBDATA*),
                          bool reads_null = true) {
    OBDATA* argument = ot_get_next_value_arg(ctx, null);
    // Readers called with reads_null false never see a null cell; their result is then 0 or a null
    // pointer. The others do read it, and the caller has to look at `null` to tell such a number
    // from a real one.
    if (!argument || (*null && !reads_null))
        return {};
    // Must come before the release, after which the cell's data may be gone.
    const Number number = read(ctx, argument);
    ot_release_arg(ctx, argument);
    return number;
}

int32_t ot_get_intarg(COB_THIS* ctx, uint32_t* null) {
    return next_number(ctx, null, ot_get_int_value);
}
uint32_t ot_get_uintarg(COB_THIS* ctx, uint32_t* null) {
    return next_number(ctx, null, ot_get_uint_value);
}
int32_t ot_get_longarg(COB_THIS* ctx, uint32_t* null) {
    return next_number(ctx, null, ot_get_long_value);
}
uint32_t ot_get_ulongarg(COB_THIS* ctx, uint32_t* null) {
    return next_number(ctx, null, ot_get_ulong_value);
}
intptr_t ot_get_longptrarg(COB_THIS* ctx, uint32_t* null) {
    return next_number(ctx, null, ot_get_longptr_value);
}
void ot_get_floatarg(COB_THIS* ctx, float* out, uint32_t* null) {
    *out = next_number(ctx, null, ot_get_float_value);
}
void ot_get_doublearg(COB_THIS* ctx, double* out, uint32_t* null) {
    *out = next_number(ctx, null, ot_get_double_value, false);
}
void ot_get_longlongarg(COB_THIS* ctx, int64_t* out, uint32_t* null) {
    *out = next_number(ctx, null, ot_get_longlong_value, false);
}

ShrDecimal* ot_get_decarg(COB_THIS* ctx, uint32_t* null) {
    // Null arguments are skipped, so the null pointer stands for them. The flag is then set again
    // from the pointer, which makes a reading that gave no block count as null as well.
    ShrDecimal* number = next_number(ctx, null, ot_get_dec_value, false);
    *null = !number;
    return number;
}

char16_t* ot_get_valptr_arg(COB_THIS* ctx, uint32_t* null) {
    OBDATA* argument = ot_get_next_value_arg(ctx, null);
    if (*null)
        return nullptr;

    // Stays null for arrays of types other than OB_CHAR and for types held inline; the function
    // then reports the argument as null.
    char16_t* data = nullptr;
    if (argument->type == OB_CHAR) {
        data = ot_get_string_value(ctx, argument);
        // The text has been built by now, so the array is no longer needed. One that is referred
        // to read-only isn't this function's to free.
        if (argument->is_array() && (argument->flags & OB_REFERENCE) != OB_REF_READONLY)
            ot_free_array(ctx, argument);
    } else if (!argument->is_array() && ob_type_info(argument->type).is_out_of_line()) {
        // Taking the cell moves the data out of the argument, so the caller gets the block itself
        // and not a copy. For other types than text the pointer is only passed through this
        // member.
        data = ot_take_cell(ctx, argument).text;
    }
    *null = !data;
    return data;
}

void ot_set_return_dec(COB_THIS* ctx, ShrDecimal* value, uint32_t null) {
    // With `null` the block never gets into the cell, so it stays the caller's even if a pointer
    // was passed.
    OBDATA result = ob_node(null ? nullptr : value, OB_NEW_POINTER | (null ? OB_NULL : 0), OB_DEC);
    ot_set_return_val(ctx, &result);
}

// --- Variables passed by reference -------------------------------------------------------------------------

template <OB_VALUE_TYPE TYPE, class Number>
static int32_t assign_number(COB_THIS* ctx, OB_REFPAK* packet, const Number* value, uint32_t null) {
    // The narrow types come in as 32 bits, of which lent_cell copies the leading bytes, the low
    // ones on a little-endian machine: 300 (0x12C) assigned as OB_BYTE becomes 0x2C, 44. The cell
    // may point to the wrapper's own parameter, so it is of no use once the wrapper returns.
    OBDATA node = lent_cell(TYPE, null ? nullptr : value);
    return ot_assign_ref_any(ctx, packet, &node);
}

int32_t ot_assign_ref_int(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_INT>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_uint(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_UINT>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_byte(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_BYTE>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_bool(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_BOOL>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_char(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_CHAR>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_long(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_LONG>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_ulong(COB_THIS* ctx, OB_REFPAK* packet, uint32_t value, uint32_t null) {
    return assign_number<OB_ULONG>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_float(COB_THIS* ctx, OB_REFPAK* packet, float value, uint32_t null) {
    return assign_number<OB_FLOAT>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_double(COB_THIS* ctx, OB_REFPAK* packet, double value, uint32_t null) {
    return assign_number<OB_DOUBLE>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_longlong(COB_THIS* ctx, OB_REFPAK* packet, int64_t value, uint32_t null) {
    return assign_number<OB_LONGLONG>(ctx, packet, &value, null);
}
int32_t ot_assign_ref_dec(COB_THIS* ctx, OB_REFPAK* packet, const ShrDecimal* value, uint32_t null) {
    // Passes the pointer itself, where the other wrappers pass the address of their parameter. A
    // null pointer therefore assigns null even when `null` is 0.
    return assign_number<OB_DEC>(ctx, packet, value, null);
}

static int32_t assign_block(COB_THIS* ctx, OB_REFPAK* packet, void* data, uint32_t null, uint16_t type) {
    OBDATA node = ob_node(data, OB_NEW_POINTER, type);
    // A missing block counts as null whatever the flag says. A block that comes along with `null`
    // is freed here, as the new cell no longer leads to it.
    if (null || !data) {
        ob_free_memory(ctx, data);
        node = ob_node(nullptr, OB_NEW_POINTER | OB_NULL, type);
    }
    const int32_t result = ot_assign_ref_any(ctx, packet, &node);
    // Frees what the cell holds after the assignment, not `data`: the cell was passed by address,
    // and the assignment may have taken the block out of it.
    ob_free_memory(ctx, node.data);
    return result;
}

int32_t ot_assign_ref_string(COB_THIS* ctx, OB_REFPAK* packet, char16_t* value, uint32_t null) {
    return assign_block(ctx, packet, value, null, OB_STRING);
}
int32_t ot_assign_ref_date(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null) {
    return assign_block(ctx, packet, value, null, OB_DATE);
}
int32_t ot_assign_ref_time(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null) {
    return assign_block(ctx, packet, value, null, OB_TIME);
}
int32_t ot_assign_ref_datetime(COB_THIS* ctx, OB_REFPAK* packet, ShrDateTime* value, uint32_t null) {
    return assign_block(ctx, packet, value, null, OB_DATETIME);
}
int32_t ot_assign_ref_blob(COB_THIS* ctx, OB_REFPAK* packet, OB_BLOB* value, uint32_t null) {
    return assign_block(ctx, packet, value, null, OB_BINARY);
}

// --- Calls -------------------------------------------------------------------------------------------------

uint32_t rt_create_obinst(COB_THIS* ctx, const char16_t* class_name, OB_OBJECT** out) {
    OuterException outer(ctx);
    *out = ob_create_by_name(ctx, class_name);
    // The creation's own error is removed before the outer state returns. In the reverse order
    // this call could take away the exception that was pending before.
    rt_take_error(ctx);
    outer.restore();
    return *out != nullptr;
}

uint32_t rtGetClassDescrip(COB_THIS* ctx, OB_CLASS_KEY key, RT_CLASS_DESCRIP* out, uint16_t* system_class) {
    const uint16_t handle = ob_key_type(key);
    // System handles are looked up in the system group, whatever group the key names.
    OB_GROUP* group =
        ob_handle_kind(handle) == OB_HANDLE_SYSTEM ? ctx->sys_group : ob_group_data(ctx, ob_key_group(key));
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    // Leaves `out` and `system_class` unwritten.
    if (!type)
        return 0;
    out->name = ob_declared_name(group, handle);
    out->is_automatic = (type->decl->flags & OB_DECL_AUTOMATIC) != 0;
    // Has to precede the search for the system ancestor, which gets the address of `group` and may
    // change it, while this comparison needs the group that declares the class.
    out->is_global_automatic = out->is_automatic && shr_names_equal(out->name, group->name_text());
    *system_class = ob_get_ancestor_system_class(ctx, &group, handle);
    return 1;
}

OB_VALUE_SLOT* ot_func_call(COB_THIS* ctx, const OT_FUNC_DESCRIPTOR* function, const void* const* addresses) {
    // The cells borrow the caller's data, so what the addresses lead to must stay in place until
    // the routine has returned.
    std::vector<OBDATA> arguments(function->count);
    for (uint32_t i = 0; i < function->count; ++i)
        arguments[i] = lent_cell(function->types[i], addresses[i]);
    const RT_CALL call = {ob_class_key(function->group, function->handle), nullptr, true};
    const auto tell = [&](const char16_t* text) {
        // Group and routine name are looked up only when the log wants them, which spares ordinary
        // calls the search.
        if (shr_log_wanted(ctx->log))
            ot_dbg_funccall(ctx, text, ob_group_data(ctx, function->group), function->handle,
                            ob_get_routine_name(ctx, call.as, function->routine));
    };
    tell(u"Executing RB function");
    const uint32_t result =
        rtRoutineExec(ctx, &call, arguments.data(), function->count, function->routine, 0, 1);
    tell(u"End RB function");
    // Any outcome other than RT_RAN leaves no result to hand out, so the return slot isn't looked
    // at.
    OB_VALUE_SLOT* slot = result == RT_RAN ? ctx->call_return : nullptr;
    // The value must leave the engine's room before the caller can own it. If that can't be done,
    // the call answers null although the routine ran.
    return slot && rt_move_out_of_room(ctx, slot) ? slot : nullptr;
}

uint32_t ot_post_call(COB_THIS* ctx, OB_OBJECT* instance, OB_RUNTIME_CLASS* type, uint32_t routine,
                      uint32_t count, OBDATA* arguments) {
    if (!type)
        return 0;
    // Without an instance the call goes through the class, which needs the context passed to it.
    const int32_t status = instance ? instance->invokeStaticAsync(type, routine, count, arguments)
                                    : type->invokeStaticAsync(ctx, nullptr, routine, count, arguments);
    // A negative answer means failure. Reporting happens here, so callers learn only 1 or 0.
    return rt_report_call_failure(ctx, status) >= 0;
}

uint32_t rtRoutineExecPosted() {
    return RT_FAILED;
}

int32_t ob_invoke_dynamic(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name,
                          uint32_t count, OBDATA* arguments, OBDATA* result) {
    // The status goes back as it is, without the report that ot_post_call makes. The instance must
    // not be null.
    return instance->invokeDynamic(as, event, name, count, arguments, result);
}

int32_t ob_invoke_staticAsync(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) {
    // Has no way through the class as ot_post_call has, so an instance is required.
    return instance->invokeStaticAsync(as, vtable_id, count, arguments);
}

int32_t ob_invoke_dynamicAsync(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t event,
                               const char16_t* name, uint32_t count, OBDATA* arguments) {
    return instance->invokeDynamicAsync(as, event, name, count, arguments);
}

OB_RUNTIME_CLASS* ob_get_global_func_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t id) {
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    // Group, type and id are all passed by address and may come back changed to where the function
    // is really defined. The type is therefore tested again after the search.
    if (!type || ob_func_indirect(ctx, &group, &type, &id) != 1 || !type)
        return nullptr;
    // Uses the group and handle that the search left, not those passed in.
    return ob_get_runtime_class(ctx, group, type->decl->handle);
}

// --- Errors ------------------------------------------------------------------------------------------------

char16_t* rt_load_message(COB_THIS* ctx, uint32_t id, ShrSubpool subpool) {
    // An id without a message still gives a text, an empty one, copied into the subpool like any
    // other.
    const char16_t* text = kx_message(id);
    return ob_dup_string_in_subpool(ctx, text ? text : u"", subpool);
}

RT_ERROR_STRUCT* _rt_build_error_struct(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values) {
    // Without memory this gives null instead of throwing into native callers.
    auto* record = new (std::nothrow) RT_ERROR_STRUCT;
    if (record)
        rt_fill_error_struct(ctx, record, rt_format_message(id, values).c_str(), id);
    return record;
}

RT_ERROR_STRUCT* _rt_get_current_error_struct(COB_THIS* ctx) {
    OB_OBJECT* error = rt_global_error_object(ctx);
    if (!error)
        return nullptr;
    // Read into a local record first, so that nothing is allocated when the number turns out to be
    // 0.
    RT_ERROR_STRUCT record = rt_read_error(ctx, error, RT_GLOBAL_ERROR_FIELDS);
    return record.number ? new (std::nothrow) RT_ERROR_STRUCT(std::move(record)) : nullptr;
}

void rt_free_error_struct(COB_THIS*, RT_ERROR_STRUCT* record) {
    delete record;
}

// --- Instances ---------------------------------------------------------------------------------------------

uint32_t ob_object_reference_count(COB_THIS*, OB_OBJECT* instance) {
    return instance->holderCount();
}

static bool is_structure(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_GROUP* group;
    // Also fills `group`, which the ancestor test needs, so it has to come first.
    const uint16_t handle = ob_get_obinst_class(ctx, instance, &group);
    return ob_is_an_ancestor(ctx, group, handle, ctx->sys_group, classes::structure, nullptr);
}

uint32_t ob_object_compare(COB_THIS* ctx, OB_OBJECT* a, OB_OBJECT* b) {
    // Covers two null pointers as well, which count as equal.
    if (a == b)
        return 1;
    // Instances of other classes are equal only when they are the same one; their fields aren't
    // compared.
    if (!a || !b || !is_structure(ctx, a) || !is_structure(ctx, b))
        return 0;
    uint32_t null = 0;
    // A comparison whose outcome is null counts as unequal, so the caller never has to deal with a
    // third answer.
    return ot_is_struct_eq(ctx, &a, &b, &null) && !null;
}

// --- The thread --------------------------------------------------------------------------------------------

int32_t rt_get_free_task_slot() {
    return -1;
}

uint32_t rt_is_running_exe() {
    // No context is passed in, so it is the current thread's. A thread without one gets 0.
    const COB_THIS* ctx = rt_get_current_this();
    return ctx && ctx->mode == OB_MODE_DEPLOYED;
}
