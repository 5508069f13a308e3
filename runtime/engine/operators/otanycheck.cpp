// Whether a value of any type may stand for one of a declared type, and the errors for values that don't fit.
#include "classes/types/obclass.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/operators/otany.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

// --- Errors ------------------------------------------------------------------------------------------------

static const char16_t* type_name(COB_THIS* ctx, const OBDATA* value) {
    // Without a current group the lookup still runs, with OB_NO_GROUP in its place.
    const uint16_t group = ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
    // The value is asked for both its group and its type, since a type handle has a name only
    // within the group it belongs to.
    const OB_VALUE_CLASS type = ob_get_value_class_info(ctx, value, group);
    return ot_get_class_name(ctx, ob_group_data(ctx, type.group), type.type);
}

// Only reads the operands: nothing is freed here, and the cells stay as they are.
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
    // The caller gives no groups, so both handles are looked up in the group of the class being
    // executed, whereas ot_any_not_convertible takes a group for each side.
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(ctx->exec_class));
    // A source type of OB_ANY means that the variable was never given a value.
    return _rt_formatted_error(ctx, from == OB_ANY ? errors::any_uninitialised : errors::any_not_convertible,
                               ot_get_class_name(ctx, group, from), ot_get_class_name(ctx, group, to));
}
