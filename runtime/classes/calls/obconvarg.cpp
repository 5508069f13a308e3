// An argument converted to the type that the routine declares.
#include "classes/calls/obcallarg.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"
#include "engine/calls/rtfind.h"
#include "groups/loading/obgrptab.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>

namespace {

// Without a group for built-in types; nothing for a class that isn't there.
std::optional<OB_CLASS_REF> resolve(COB_THIS* ctx, uint32_t group, uint16_t type) {
    // A type that isn't a class is paired with a null group at once, so the group number isn't
    // looked at for it.
    if (!ob_is_class_type(type))
        return OB_CLASS_REF{nullptr, type};
    const OB_CLASS_REF found = ob_resolve_class(ctx, ob_group_data(ctx, group), type);
    // The special reference for a missing class becomes an empty optional, on which
    // ob_convert_argument gives up with 0 before it has touched the node.
    return found == OB_NO_CLASS_REF ? std::nullopt : std::optional(found);
}

bool is_bounded(const OB_ARRAYDEF* definition) {
    return definition && definition->is_bounded();
}

// Tells whether an array can be passed as declared without being rebuilt. A missing array fits
// whatever is declared. Bounds count, not just sizes: 1 to 5 declared as 0 to 4 has five cells
// either way, but 1 differs from 0, so it doesn't fit.
bool has_shape(const OB_NARRAY* array, const OB_ARRAYDEF* definition) {
    if (!array)
        return true;
    // Past this test the array isn't dynamic and the definition is there with bounds, which the
    // comparison below relies on. A static array for an unbounded declaration ends here with
    // false.
    if (array->kind == OB_NARRAY_DYNAMIC || !is_bounded(definition))
        return array->kind == OB_NARRAY_DYNAMIC && !is_bounded(definition);
    const auto is_same = [](const OB_BOUNDS& a, const OB_BOUNDS& b) {
        return a.lower == b.lower && a.upper == b.upper;
    };
    // Ranges of different length are unequal, so a two-dimensional array doesn't match a
    // declaration with one dimension.
    return std::ranges::equal(std::span(array->bounds(), array->dimensions),
                              std::span(definition->bounds(), definition->dimensions()), is_same);
}

bool is_object_class(const OB_CLASS_REF& type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    return descriptor && descriptor->class_decl;
}

// Overwrites the node without freeing what it held. True is returned so that the call can end a
// condition.
bool replace(OBDATA* node, const OBDATA& value) {
    *node = value;
    return true;
}

// One of four conversions is chosen by what the array is now and what is declared. The node
// changes after success, so a failure leaves the old array in it.
bool convert_array(COB_THIS* ctx, OBDATA* node, const OB_CLASS_REF& type, const OB_ARRAYDEF* definition) {
    const OB_CLASS_KEY key = ob_class_key(type.group ? type.group->id : uint16_t{OB_NO_GROUP}, type.handle);
    // A null array counts as not static and takes the path of the unbounded ones.
    const bool is_static = node->array && node->array->kind == OB_NARRAY_STATIC;
    OB_NARRAY* array;
    if (is_bounded(definition)) {
        const OT_SHAPE shape = {ob_get_array_len(ctx, definition), definition->dimensions(),
                                definition->bounds()};
        array = is_static ? ot_convert_bounded_to_bounded(ctx, node->array, key, shape)
                          : ot_convert_unbounded_to_bounded(ctx, node->array, key, shape);
    } else {
        array = is_static ? ot_convert_bounded_to_unbounded(ctx, node->array, key)
                          : ot_convert_unbounded_to_unbounded(ctx, node->array, key);
    }
    return array && replace(node, ob_node(array, OB_NEW_ARRAY, type.handle));
}

// One declared dimension gives an array with exactly those bounds. A declaration without bounds,
// or with several dimensions, gets the array that the text itself yields. When the bounded array
// can't be made, the node keeps its text.
bool make_characters(COB_THIS* ctx, OBDATA* node, const OB_ARRAYDEF* definition) {
    if (!is_bounded(definition) || definition->dimensions() != 1)
        return ot_chararray_node_from_string(ctx, node);
    OBDATA characters = ob_node(nullptr, OB_NEW_ARRAY, OB_CHAR);
    ot_create_bounded_chararray_from_string(ctx, static_cast<const char16_t*>(ot_node_data(ctx, node)),
                                            definition->bounds(), &characters);
    return characters.array && replace(node, characters);
}

// The matrix has no cells for addresses, which pass from and to numbers like these.
bool convert_address(COB_THIS* ctx, OBDATA* node, uint16_t type) {
    // The flag is set on a copy, so the argument doesn't carry it on if the assignment fails.
    OBDATA lent = *node;
    lent.flags |= OB_REF_READONLY;
    OBDATA converted = ob_node(uint64_t{0}, ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, type)), type);
    return ot_set_lvalue(ctx, OB_NO_GROUP, &converted, &lent, false) && replace(node, converted);
}

bool convert_value(COB_THIS* ctx, OBDATA* node, uint16_t type) {
    // Both types index the matrix below, so this test also keeps the access within it. An empty
    // cell there means that no conversion exists.
    if (node->type >= OB_VALUE_TYPES || type >= OB_VALUE_TYPES)
        return false;
    if (node->type == OB_HANDLE || type == OB_HANDLE)
        return convert_address(ctx, node, type);
    const OT_CONVERSION conversion = ot_conversions[node->type][type];
    return conversion && conversion(ctx, node);
}

} // namespace

// Nothing is changed until the questions of type are settled: first equality, then variables by
// reference, then what ot_check_types allows. Returns before the conversions therefore leave
// `replaced` false and the node as it was.
uint32_t ob_convert_argument(COB_THIS* ctx, OBDATA* argument, const OBDATA* target,
                             const OB_ARRAYDEF* definition, bool* replaced, uint32_t argument_group,
                             uint32_t declared_group) {
    *replaced = false;
    const OB_VALUE_CLASS value =
        ob_get_value_class_info(ctx, argument, static_cast<uint16_t>(argument_group));
    const std::optional<OB_CLASS_REF> given = resolve(ctx, value.group, value.type);
    const std::optional<OB_CLASS_REF> declared = resolve(ctx, declared_group, target->type);
    if (!given || !declared)
        return 0;

    const OBDATA* cell = rt_argument_cell(ctx, argument);
    // Two plain values have the same shape. A static array from 1 to 3 for an unbounded parameter
    // is an array on both sides but fails has_shape, so it goes on to convert_array.
    const bool same_shape = value.array == target->is_array() &&
                            (!value.array || has_shape(cell ? cell->array : nullptr, definition));
    const bool is_same = ob_is_same_class(ctx, *given, *declared) && same_shape;
    // This branch answers yes or no and converts nothing, since the routine gets the caller's
    // variable itself.
    if (target->is_packet()) {
        // What the variable holds at the moment doesn't matter, but what it can hold.
        if (argument->packet->type == OB_ANY || target->type == OB_ANY)
            return argument->packet->type == target->type && (!target->is_array() || same_shape);
        const bool descends = is_object_class(*given) && is_object_class(*declared) &&
                              std::abs(ob_find_type_ancestor(ctx, declared->group, declared->handle,
                                                             given->group, given->handle)) == 1;
        return is_same || (descends && same_shape);
    }
    if (is_same)
        return 1;

    constexpr uint32_t OF_ANCESTOR = 1;
    uint32_t relation;
    if (ot_check_types(ctx, declared->group, declared->handle, target->is_array(), given->group,
                       given->handle, value.array, &relation) != OT_FITS)
        return 0;
    // A text becomes an array of characters, also a null one. An ANY without a value becomes none.
    const bool becomes_array = target->is_array() && !value.array;
    if (becomes_array && given->handle == OB_ANY)
        return argument->is_null();
    const bool has_no_object = argument->is_object() && !argument->instance;
    const bool keeps_type = target->type == OB_ANY && !target->is_array();
    // Must come before the test of the relation: without an instance there is nothing whose class
    // could be wrong, so a null reference passes where a real instance might be refused.
    if ((argument->is_null() && !becomes_array) || has_no_object || keeps_type)
        return 1;
    // A relation other than 0 is one between classes, which needs no new data: the instance either
    // fits as it is or is refused.
    if (relation)
        return relation == OF_ANCESTOR;

    // A conversion overwrites the whole node, flags included, so this one is saved and put back
    // below. After a failed conversion, putting it back changes nothing.
    const uint16_t reference = argument->flags & OB_REFERENCE;
    if (value.array && target->is_array())
        *replaced = convert_array(ctx, argument, *declared, definition);
    else if (value.array)
        *replaced = ot_string_node_from_chararray(ctx, argument);
    else if (target->is_array())
        *replaced = make_characters(ctx, argument, definition);
    else
        *replaced = convert_value(ctx, argument, target->type);
    argument->flags |= reference;
    return *replaced;
}
