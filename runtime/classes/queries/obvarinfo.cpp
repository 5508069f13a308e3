/*
 * Describes the fields of an instance, and the bounds of an array, as records for a caller.
 * list_fields collects the declarations, numbers those that take up a place in the instance and
 * lets ob_describe_field make a record of each. That function reads the current value from the
 * instance where the field has a place, and otherwise falls back on the declared one. The two
 * listing functions differ in whether records with internal names are dropped afterwards. The
 * array functions stand apart from this and take bounds from an array or its definition.
 */
#include "classes/queries/obvarinfo.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/context/obresult.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "engine/debugger/rtdbging.h"
#include "groups/loading/obgrptab.h"

namespace {

using Records = std::vector<OB_VAR_INFO>;

// The mark is a first unit of value 1, not the digit; an empty name has 0 there and counts as
// ordinary.
bool is_internal(const OB_VAR_INFO& info) {
    return info.name[0] == 1;
}

bool has_place(const OB_FIELD_INFO& field) {
    return !(field.flags & (OB_FIELD_IS_CONSTANT | OB_FIELD_HAS_FUNCTIONS));
}

Records list_fields(COB_THIS* ctx, OB_OBJECT* instance, bool instance_only) {
    OB_CLASS_REF type = OB_NO_CLASS_REF;
    if (instance)
        type.handle = ob_get_obinst_class(ctx, instance, &type.group);
    Records records;
    // Advances only for fields with a place: a field, a constant and another field get 0, OB_NO_ID
    // and 1. ob_get_field is later asked with this number.
    uint32_t index = 0;
    for (const OB_FIELD_INFO& field : ob_collect_fields(ctx, type, false)) {
        if (has_place(field) || !instance_only)
            records.push_back(ob_describe_field(ctx, field, instance, has_place(field) ? index++ : OB_NO_ID));
    }
    return records;
}

} // namespace

void ob_name_enumerated_value(COB_THIS* ctx, OB_GROUP* group, OB_VAR_INFO* info) {
    const OBDATA& value = info->value;
    // Arrays and nulls have no single number to look up. Only the low 16 bits of the value are
    // used.
    if (!value.is_array() && !value.is_null() && ob_names_class(value.type) &&
        ob_is_type_enum(ctx, group, value.type))
        info->enum_name = ob_get_enum_value_name(ctx, group, value.type, static_cast<uint16_t>(value.value));
}

OB_VAR_INFO ob_describe_field(COB_THIS* ctx, const OB_FIELD_INFO& field, OB_OBJECT* instance,
                              uint32_t index) {
    // info.group has to be taken from this pointer before the branch below moves it to the
    // instance's group.
    OB_GROUP* group = ob_group_data(ctx, field.type_group);
    OB_VAR_INFO info = {};
    info.index = static_cast<uint16_t>(index);
    info.name = field.name;
    info.group = group->id;
    info.type = field.value.type;
    info.access = field.access;
    info.read_access = field.read_access;
    info.write_access = field.write_access;
    info.flags = field.flags | ob_shared_kind_flag(field.value) | OB_VAR_IS_FIELD;
    std::ranges::copy(field.functions, info.functions);
    info.instance = instance;

    info.value = field.value;
    // A field without a place arrives with OB_NO_ID, so even with an instance at hand it gets its
    // declared value.
    if (instance && index != OB_NO_ID) {
        ob_get_obinst_class(ctx, instance, &group); // Its cells have the handles of that group.
        ob_get_field(ctx, instance, index, &info.value);
        info.watchpoint = rt_find_watchpoint_for_address(ctx, ob_get_field_data(ctx, instance, index));
    } else if (info.value.is_array()) {
        // The value now points to a definition, not to an OB_NARRAY, even if info.instance is set.
        info.value.data = const_cast<OB_ARRAYDEF*>(field.array);
    } else {
        // The constant is resolved in the group that declares the field, which can be another than
        // that of its type.
        ot_deref_const_node(ctx, ob_group_data(ctx, field.group), &info.value);
    }
    ob_name_enumerated_value(ctx, group, &info);
    return info;
}

OB_VAR_INFO* ob_get_obinst_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                      bool instance_only) {
    Records records = list_fields(ctx, instance, instance_only);
    // Dropped only after the numbering, so the records that stay keep their indexes in the
    // instance.
    std::erase_if(records, is_internal);
    return ob_result_list(ctx, records, count);
}

OB_VAR_INFO* ob_get_obinst_all_field_info(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* count,
                                          bool instance_only) {
    return ob_result_list(ctx, list_fields(ctx, instance, instance_only), count);
}

// --- Arrays ------------------------------------------------------------------------------------------------

static OB_NARRAY* array_in(const OBDATA& value) {
    return value.is_array() && !value.is_packet() && value.storage() == OB_KIND_POINTER ? value.array
                                                                                        : nullptr;
}

OB_ARRAY_INFO* ob_get_array_info(COB_THIS* ctx, const OBDATA* value) {
    OB_NARRAY* array = array_in(*value);
    if (!array)
        return nullptr;
    const bool dynamic = array->kind == OB_NARRAY_DYNAMIC;
    const uint32_t dimensions = dynamic ? 1 : array->dimensions;
    // One block holds the record and the bounds behind it: two dimensions add 16 bytes.
    const size_t size = sizeof(OB_ARRAY_INFO) + dimensions * sizeof(OB_ARRAY_INFO::Dimension);
    auto* info = static_cast<OB_ARRAY_INFO*>(shr_subpool_alloc(ctx->heap, size, ctx->info_subpool));
    if (!info)
        return nullptr;
    *info = {array, dimensions};
    for (uint32_t i = 0; i < dimensions; ++i) {
        // A dynamic array with 5 items gives 1 to 5, an empty one 1 to 0.
        const OB_BOUNDS bounds =
            dynamic ? OB_BOUNDS{1, static_cast<int32_t>(array->used())} : array->bounds()[i];
        // OB_BOUNDS has the lower bound first and Dimension the upper, so they are set one by one.
        info->bounds()[i] = {bounds.upper, bounds.lower};
    }
    return info;
}

char16_t* ob_format_arraydef(COB_THIS* ctx, const OB_ARRAYDEF* definition) {
    return definition && definition->is_bounded()
               ? ob_format_array_bounds(ctx, definition->dimensions(), definition->bounds(), false)
               : ob_format_array_bounds(ctx, 0, nullptr, true);
}
