#include "core/arrays/otarray.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "core/values/otquery.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

#include <algorithm>
#include <utility>

namespace {

std::nullptr_t fail(COB_THIS* ctx, uint32_t error) {
    rt_error(ctx, error);
    return nullptr;
}

bool out_of_memory(COB_THIS* ctx) {
    rt_error(ctx, errors::out_of_memory);
    return false;
}

// --- Which value fits --------------------------------------------------------------------------------------

// An array's element types are read in this group.
uint16_t group_of(COB_THIS* ctx, const OB_NARRAY* array) {
    const uint16_t group = ob_key_group(array->element_type);
    return ob_group_data(ctx, group) || !ctx->curr_group ? group : ctx->curr_group->id;
}

// An element is tested as what it is, not as what its cell was declared.
OB_CLASS_REF tested_type(COB_THIS* ctx, const OB_NARRAY* array, const OBDATA& element) {
    const OB_VALUE_CLASS actual = ob_get_value_class_info(ctx, &element, group_of(ctx, array));
    return {ob_group_data(ctx, actual.group), actual.type};
}

bool is_object_class(COB_THIS* ctx, const OB_CLASS_REF& type) {
    if (!type.group || !ob_names_class(type.handle))
        return false;
    const OB_CLASS_KEY key = ob_class_key(type.group->id, type.handle);
    return !ob_is_class_enum(ctx, key) && !obIsClassAutoinstantiate(ctx, key);
}

bool fits(COB_THIS* ctx, const OB_CLASS_REF& target, bool target_is_array, const OB_CLASS_REF& type,
          const OBDATA& value) {
    // A reference to no object can't tell its class: only the group where it was declared knows the handle.
    if (value.is_object() && !value.instance && !target_is_array && is_object_class(ctx, target))
        return true;
    constexpr uint32_t OF_ANCESTOR = 2;
    uint32_t relation = 0;
    const OT_VERDICT verdict = ot_check_types(ctx, target.group, target.handle, target_is_array, type.group,
                                              type.handle, value.is_array(), &relation);
    return verdict == OT_FITS && !(relation == OF_ANCESTOR && value.value);
}

// Whether all elements of the array fit the type; the first that doesn't is reported.
bool all_fit(COB_THIS* ctx, const OB_NARRAY* source, const OB_CLASS_REF& target) {
    for (uint32_t i = 0; i < source->used(); i++) {
        const OBDATA& element = *ob_narray_cell(source, i);
        const OB_CLASS_REF type = tested_type(ctx, source, element);
        if (!fits(ctx, target, false, type, element)) {
            _rt_formatted_error(ctx, errors::any_types_mismatch,
                                ot_get_class_name(ctx, target.group, target.handle),
                                ot_get_class_name(ctx, type.group, type.handle));
            return false;
        }
    }
    return true;
}

// --- Instances from arrays ---------------------------------------------------------------------------------

// An element of an ANY array that was passed over when a later one was assigned.
bool is_unassigned(const OBDATA& element) {
    return element.type == OB_ANY && !element.is_array() && !element.is_null();
}

// Where the array has no value the field stays as it is.
bool fill_field(COB_THIS* ctx, OB_OBJECT* instance, OB_GROUP* group, uint32_t field, const OB_NARRAY* array,
                const OBDATA& element) {
    const auto is_date = [](const OBDATA& node) {
        return !node.is_array() && (node.type == OB_DATE || node.type == OB_DATETIME);
    };
    if (is_unassigned(element))
        return true;
    OBDATA cell;
    if (instance->getProperty(field, &cell) < 0)
        return false;
    const uint16_t declared = ot_is_any(&cell) ? uint16_t{OB_ANY} : cell.type;
    if (!(is_date(cell) && is_date(element)) &&
        !fits(ctx, {group, declared}, cell.is_array(), tested_type(ctx, array, element), element))
        return false;

    OBDATA value = element;
    if (!ot_dup_node_value(ctx, ob_key_group(array->element_type), &value, true, OT_NO_HOLDER))
        return false;
    if (ot_convert_for_cell(ctx, &cell, group, &value) && ot_set_obinst_var(ctx, instance, field, &value))
        return true;
    ot_free_out_node(ctx, &value);
    return false;
}

// Fills the instance's own fields from the elements in order. A null array leaves them as they are.
bool fill_instance(COB_THIS* ctx, OB_OBJECT* instance, const OB_NARRAY* array) {
    if (!array) {
        rt_error(ctx, errors::null_assigned_to_array);
        return true;
    }
    OB_RUNTIME_CLASS* type = nullptr;
    const uint32_t first = ob_get_first_user_field(ctx, instance);
    bool ok = instance->getClassRef(&type) >= 0 && type &&
              uint64_t{first} + array->used() <= ob_get_no_fields(ctx, instance);
    for (uint32_t i = 0; ok && i < array->used(); i++)
        ok = fill_field(ctx, instance, type->group, first + i, array, *ob_narray_cell(array, i));
    if (!ok && !ctx->pending_exception)
        rt_error(ctx, errors::array_to_object_type);
    return ok;
}

bool make_instance(COB_THIS* ctx, const OB_CLASS_REF& type, const OBDATA& source, OBDATA* element) {
    if (!source.is_array()) {
        rt_error(ctx, errors::array_to_object_type);
        return false;
    }
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, type.group, type.handle, nullptr, &instance) < 0)
        return false;
    element->instance = instance;
    ob_insert_local_inst_ref_dbg(ctx, instance, &element->instance);
    return fill_instance(ctx, instance, source.array);
}

// An array of instances, each filled from one of the source's arrays.
OB_NARRAY* make_instances(COB_THIS* ctx, const OB_NARRAY* source, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    constexpr uint16_t FLAGS = ob_with_subkind(OB_NEW_POINTER, OB_CLASS_AUTOMATIC);
    const OB_CLASS_REF target = {ob_group_data(ctx, ob_key_group(type)), ob_key_type(type)};
    OB_NARRAY* array = ot_array_create_cells(ctx, type, FLAGS, shape, source->used());
    if (!array)
        return fail(ctx, errors::out_of_memory);
    for (uint32_t i = 0; i < array->used(); i++) {
        OBDATA* element = ob_narray_cell(array, i);
        ot_init_data_node(ctx, element, target.handle, FLAGS);
        const bool made = i < source->used() ? make_instance(ctx, target, *ob_narray_cell(source, i), element)
                                             : ot_init_var_node(ctx, target.group, element);
        if (!made) {
            ob_free_array_nodes(ctx, array);
            return nullptr;
        }
    }
    return array;
}

bool makes_instances(COB_THIS* ctx, const OB_NARRAY* source, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    return ob_key_type(source->element_type) == OB_ANY && source->dimensions == 1 &&
           (!shape || shape->dimensions == 1) && source->used() && ob_narray_cell(source, 0)->is_array() &&
           ob_names_class(ob_key_type(type)) && !ob_is_class_enum(ctx, type);
}

// --- The conversion ----------------------------------------------------------------------------------------

// Where the source has no value the element starts as a variable does. False after a run-time error.
bool convert_element(COB_THIS* ctx, const OB_NARRAY* source, OB_NARRAY* array, uint32_t index) {
    OBDATA* element = ob_narray_cell(array, index);
    if (index >= source->used() || is_unassigned(*ob_narray_cell(source, index)))
        return ob_array_item_init_callback(ctx, array, element) || out_of_memory(ctx);

    OBDATA value = *ob_narray_cell(source, index);
    ot_init_data_node(ctx, element, ob_key_type(array->element_type), array->flags & ~OB_NULL);
    if (!ot_dup_node_value(ctx, ob_key_group(source->element_type), &value, true, OT_NO_HOLDER))
        return out_of_memory(ctx);
    if (ot_set_lvalue(ctx, ob_key_group(array->element_type), element, &value, true))
        return true;
    ot_free_out_node(ctx, &value);
    return false;
}

void copy_word(const OB_NARRAY* source, OB_NARRAY* array, uint32_t index) {
    const OBDATA& value = *ob_narray_cell(source, index);
    *ob_narray_cell(array, index) =
        ob_node(value.value, static_cast<uint16_t>((array->flags & ~OB_NULL) | (value.flags & OB_NULL)),
                ob_key_type(array->element_type));
}

// To the shape, or without one to an unbounded array.
OB_NARRAY* convert(COB_THIS* ctx, const OB_NARRAY* source, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    const CollectorPause pause(ctx);
    if (!source)
        return fail(ctx, errors::null_assigned_to_array);
    if (makes_instances(ctx, source, type, shape))
        return make_instances(ctx, source, type, shape);

    const uint16_t target = ob_key_type(type);
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(type));
    if (ob_key_type(source->element_type) == OB_ANY && target != OB_ANY &&
        !all_fit(ctx, source, {group, target}))
        return nullptr;

    if (!ob_is_class_type(target))
        type = ob_class_key(OB_NO_GROUP, target);
    const uint16_t flags = ot_type_node_flags(ctx, type) | (source->flags & OB_NULL);
    OB_NARRAY* array = ot_array_create_cells(ctx, type, flags, shape, source->used());
    if (!array)
        return fail(ctx, errors::out_of_memory);
    const bool are_same_words = ob_key_type(source->element_type) == target && ob_has_word_elements(source);
    const uint32_t copied = are_same_words ? std::min(source->used(), array->used()) : 0;
    for (uint32_t i = 0; i < copied; i++)
        copy_word(source, array, i);
    for (uint32_t i = copied; i < array->used(); i++) {
        if (!convert_element(ctx, source, array, i)) {
            ob_free_array_nodes(ctx, array);
            return nullptr;
        }
    }
    return array;
}

// A null array whose elements, if its shape gives it any, are null too.
OB_NARRAY* create_null(COB_THIS* ctx, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    const uint16_t flags = ot_type_node_flags(ctx, type) | OB_NULL;
    OB_NARRAY* array = ot_array_create_cells(ctx, type, flags, shape, 0);
    if (!array)
        return fail(ctx, errors::out_of_memory);
    for (uint32_t i = 0; i < array->used(); i++)
        ot_init_data_node(ctx, ob_narray_cell(array, i), ob_key_type(type), flags);
    return array;
}

// No compiler has seen the array that an ANY holds. One of ANY is checked as it is converted.
bool is_of_fitting_type(COB_THIS* ctx, const OB_NARRAY* source, OB_CLASS_KEY type) {
    const uint16_t from = source ? ob_key_type(source->element_type) : uint16_t{OB_ANY};
    const uint16_t to = ob_key_type(type);
    return from == OB_ANY || to == OB_ANY || (from == to && !ob_is_class_type(to)) ||
           all_fit(ctx, source, {ob_group_data(ctx, ob_key_group(type)), to});
}

// The characters of a text, as when it is assigned by itself.
OB_NARRAY* characters_of(COB_THIS* ctx, const OBDATA* node, const OT_SHAPE* shape) {
    const auto* text = static_cast<const char16_t*>(ot_node_data(ctx, node));
    OBDATA characters;
    if (shape)
        ot_create_bounded_chararray_from_string(ctx, text, shape->bounds, &characters);
    else
        ot_create_chararray_from_string(ctx, text, &characters);
    return characters.array ? characters.array : fail(ctx, errors::out_of_memory);
}

// Whether the value's own array is what the conversion would make of it. Decimals and blobs can have a
// declared size, which is another one there.
bool is_wanted(const OBDATA* node, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    constexpr uint16_t OF_OTHERS = OB_REFERENCE | OB_BORROWED;
    const uint16_t element = ob_key_type(type);
    return !shape && node->array && !(node->flags & OF_OTHERS) && node->array->kind == OB_NARRAY_DYNAMIC &&
           ob_key_type(node->array->element_type) == element && !ob_is_class_type(element) &&
           element != OB_DEC && element != OB_BINARY && !ot_has_automatic_instances(node->array);
}

OB_NARRAY* convert_any(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    const CollectorPause pause(ctx);
    if (!node->is_null() && node->is_array() && is_wanted(node, type, shape))
        return std::exchange(node->array, nullptr);
    const bool takes_text = ob_key_type(type) == OB_CHAR && (!shape || shape->dimensions == 1);
    OB_NARRAY* array;
    if (node->is_null())
        array = create_null(ctx, type, shape);
    else if (node->is_array())
        array = is_of_fitting_type(ctx, node->array, type) ? convert(ctx, node->array, type, shape) : nullptr;
    else if (node->type == OB_STRING && takes_text)
        array = characters_of(ctx, node, shape);
    else
        return fail(ctx, errors::any_is_no_array);
    ot_free_out_node(ctx, node);
    return array;
}

} // namespace

OB_NARRAY* ot_convert_bounded_to_bounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type,
                                         const OT_SHAPE& shape) {
    return convert(ctx, source, type, &shape);
}

OB_NARRAY* ot_convert_bounded_to_unbounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type) {
    return convert(ctx, source, type, nullptr);
}

OB_NARRAY* ot_convert_unbounded_to_bounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type,
                                           const OT_SHAPE& shape) {
    return convert(ctx, source, type, &shape);
}

OB_NARRAY* ot_convert_unbounded_to_unbounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type) {
    return convert(ctx, source, type, nullptr);
}

OB_NARRAY* ot_convert_any_to_bounded(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type, const OT_SHAPE& shape) {
    return convert_any(ctx, node, type, &shape);
}

OB_NARRAY* ot_convert_any_to_unbounded(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type) {
    return convert_any(ctx, node, type, nullptr);
}

bool ot_convert_for_cell(COB_THIS* ctx, const OBDATA* cell, const OB_GROUP* group, OBDATA* value) {
    if (!cell->is_array() || value->is_null())
        return true;
    const OB_NARRAY* present = cell->array;
    const bool is_bounded = present && present->kind == OB_NARRAY_STATIC;
    const OT_SHAPE shape =
        is_bounded ? OT_SHAPE{present->used(), present->dimensions, present->bounds()} : OT_SHAPE{};
    OB_NARRAY* array =
        convert_any(ctx, value, ob_class_key(group->id, cell->type), is_bounded ? &shape : nullptr);
    *value = ob_node(array, OB_NEW_ARRAY, cell->type);
    return array;
}

OB_OBJECT* ot_convert_array_to_object(COB_THIS* ctx, OB_NARRAY* array, uint32_t handle) {
    if (!array)
        return fail(ctx, errors::null_assigned_to_array);
    if (array->flags & OB_IS_ARRAY)
        return fail(ctx, errors::object_array_expected);
    OB_GROUP* group = ctx->curr_group;
    const OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, static_cast<uint16_t>(handle));
    if (!type || !type->class_decl)
        return fail(ctx, errors::array_to_object_type);
    if (array->used() != uint32_t{type->class_decl->image_fields} - type->class_decl->base_image_fields)
        return fail(ctx, errors::array_to_object_size);

    const CollectorPause pause(ctx);
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, ctx->curr_group, static_cast<uint16_t>(handle), nullptr, &instance) < 0)
        return nullptr;
    if (fill_instance(ctx, instance, array))
        return instance;
    ob_destroy_rtinst(ctx, instance);
    return nullptr;
}
