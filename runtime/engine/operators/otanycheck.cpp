// Whether a value of any type may stand for one of a declared type, and the errors for values that don't fit.
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "core/context/objapi.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/operators/otany.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

// --- Errors ------------------------------------------------------------------------------------------------

static const char16_t* type_name(COB_THIS* ctx, const OBDATA* value) {
    const uint16_t group = ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
    const OB_VALUE_CLASS type = ob_get_value_class_info(ctx, value, group);
    return ot_get_class_name(ctx, ob_group_data(ctx, type.group), type.type);
}

uint32_t ot_any_unfit_pair(COB_THIS* ctx, const OBDATA* left, const OBDATA* right) {
    return _rt_formatted_error(ctx, errors::any_types_mismatch, type_name(ctx, left), type_name(ctx, right));
}

uint32_t ot_any_unfit_operand(COB_THIS* ctx, const OBDATA* operand) {
    return _rt_formatted_error(ctx, errors::any_type_unfit, type_name(ctx, operand));
}

uint32_t ot_any_not_convertible(COB_THIS* ctx, OB_GROUP* from_group, uint16_t from, OB_GROUP* to_group,
                                uint16_t to) {
    return _rt_formatted_error(ctx, errors::any_not_convertible, ot_get_class_name(ctx, from_group, from),
                               ot_get_class_name(ctx, to_group, to));
}

uint32_t rt_any_conversion_error(COB_THIS* ctx, uint16_t from, uint16_t to) {
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(ctx->exec_class));
    return _rt_formatted_error(ctx, from == OB_ANY ? errors::any_uninitialised : errors::any_not_convertible,
                               ot_get_class_name(ctx, group, from), ot_get_class_name(ctx, group, to));
}

// --- Checks ------------------------------------------------------------------------------------------------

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
    return ot_class_ref_eq(ctx, actual_group, ob_key_type(actual), group, handle) ||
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
