#include "api/kxmodules.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "core/context/objapi.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttry.h"
#include "engine/operators/otany.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

#include <utility>

// --- Texts, instances and functions ------------------------------------------------------------------------

static uint32_t store_joined(COB_THIS* ctx, uint16_t type, bool null, void* joined) {
    OBDATA& result = ctx->return_value->node;
    result.data = joined;
    result.flags = ob_with_storage(joined ? 0 : OB_NULL, OB_KIND_POINTER);
    result.type = type;
    return null || joined || rt_error(ctx, errors::text_too_long);
}

uint32_t otcg_string_cat(COB_THIS* ctx, const char16_t* a, uint32_t a_null, const char16_t* b,
                         uint32_t b_null) {
    const bool null = a_null || b_null;
    return store_joined(ctx, OB_STRING, null, null ? nullptr : ot_string_cat(ctx, a ? a : u"", b));
}

uint32_t otcg_binary_cat(COB_THIS* ctx, const OB_BLOB* a, uint32_t a_null, const OB_BLOB* b,
                         uint32_t b_null) {
    const bool null = a_null || b_null;
    return store_joined(ctx, OB_BINARY, null, null ? nullptr : ot_binary_cat(ctx, a, b));
}

void otcg_add_object_argument_reference(COB_THIS* ctx, OBDATA* value) {
    if (value->is_object() && value->instance)
        ob_insert_inst_ref_dbg(ctx, value->instance, &value->instance);
}

OB_GROUP* otcg_embedded_group(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    return ob_resolve_class(ctx, group, handle).group;
}

OB_NATIVE_FUNCTION ob_get_func_vtable_entry(COB_THIS*, OB_OBJECT* instance, uint32_t slot) {
    OB_RUNTIME_CLASS* type = nullptr;
    if (!instance || instance->getClassRef(&type) < 0 || !type || slot >= type->native_function_count)
        return nullptr;
    return type->native_functions[slot];
}

// --- Values of ANY -----------------------------------------------------------------------------------------

static uint32_t check_built_in(COB_THIS* ctx, const OBDATA* value, uint16_t type, bool fits) {
    if (value->is_array())
        return rt_error(ctx, errors::any_is_array);
    return fits ? 1 : ot_any_not_convertible(ctx, ctx->curr_group, value->type, nullptr, type);
}

uint32_t ot_check_any_exact_type(COB_THIS* ctx, const OBDATA* value, uint16_t type) {
    return check_built_in(ctx, value, type, value->type == type);
}

uint32_t ot_check_any_string_type(COB_THIS* ctx, const OBDATA* value, uint16_t type) {
    return check_built_in(ctx, value, type, value->type == OB_STRING || value->type == OB_CHAR);
}

uint32_t ot_check_any_binary_type(COB_THIS* ctx, const OBDATA* value, uint16_t type) {
    if (value->is_array() && value->type == OB_BYTE)
        return 1;
    return check_built_in(ctx, value, type, value->type == OB_BINARY || value->type == OB_STRING);
}

uint32_t ot_check_any_math_type(COB_THIS* ctx, const OBDATA* value, uint16_t type) {
    return check_built_in(ctx, value, type, ot_type_attr(value->type) == OT_ATTR_NUMBER);
}

uint32_t ot_check_any_enum_type(COB_THIS* ctx, const OBDATA* value, OB_GROUP* group, uint16_t handle) {
    if (value->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (!ob_is_class_type(value->type) || value->storage() == OB_KIND_POINTER)
        return ot_any_not_convertible(ctx, group, value->type, group, handle);
    const OB_CLASS_KEY actual = ob_enum_class(*value, group ? group->id : OB_NO_GROUP);
    OB_GROUP* actual_group = ob_group_data(ctx, ob_key_group(actual));
    return ob_find_type_ancestor(ctx, actual_group, ob_key_type(actual), group, handle) == 1 ||
           ot_any_not_convertible(ctx, actual_group, ob_key_type(actual), group, handle);
}

uint32_t ot_check_any_object_type(COB_THIS* ctx, const OBDATA* value, OB_GROUP* group, uint16_t handle) {
    if (value->is_array()) {
        const OB_CLASS_REF wanted = ob_resolve_class(ctx, group, handle);
        const bool fills_it = value->array && value->array->dimensions == 1 && wanted.group &&
                              obIsClassAutoinstantiate(ctx, ob_class_key(wanted.group->id, wanted.handle));
        return fills_it ? 1 : rt_error(ctx, errors::any_is_array);
    }
    if (!ob_is_class_type(value->type) || value->storage() != OB_KIND_POINTER)
        return ot_any_not_convertible(ctx, group, value->type, group, handle);
    if (value->is_null() || !value->instance)
        return 1;
    OB_GROUP* actual_group;
    const uint16_t actual = ob_get_obinst_class(ctx, value->instance, &actual_group);
    if (ob_find_type_ancestor(ctx, actual_group, actual, group, handle) > 0)
        return 1;
    return ot_any_not_convertible(ctx, actual_group, actual, group, handle);
}

// --- Exceptions --------------------------------------------------------------------------------------------

RT_NATIVE_DISPATCH ot_handle_exception(COB_THIS* ctx, const RT_NATIVE_TRY* entries, uint32_t count) {
    if (!count) {
        ot_set_return_null(ctx, OB_ANY);
        return RT_PROPAGATE;
    }
    ctx->saved_exception = std::exchange(ctx->pending_exception, nullptr);
    const uint32_t kind = entries[count - 1].kind;
    return kind == 1 ? RT_TO_CATCH : kind == 2 ? RT_TO_FINALLY : RT_PROPAGATE;
}

template <class Record>
static Record* first_of_this_level(const COB_THIS* ctx, Record* record) {
    while (record && record->level != ctx->call_depth)
        record = record->below;
    return record;
}

RT_TRY_RECORD* ob_pop_level_exceptions(COB_THIS* ctx) {
    while (ob_get_level_exception(ctx))
        ob_pop_exception(ctx);
    return ctx->try_stack;
}

RT_TRY_RECORD* ob_find_level_exception(const COB_THIS* ctx) {
    return first_of_this_level(ctx, ctx->try_stack);
}

uint32_t ob_exception_stack_empty(const COB_THIS* ctx) {
    return !ctx->try_stack;
}

RT_GOSUB_RECORD* ob_pop_level_gosubs(COB_THIS* ctx) {
    while (ob_get_level_gosub(ctx))
        ob_pop_gosub(ctx);
    return ctx->gosub_stack;
}

RT_GOSUB_RECORD* ob_find_level_gosub(const COB_THIS* ctx) {
    return first_of_this_level(ctx, ctx->gosub_stack);
}
