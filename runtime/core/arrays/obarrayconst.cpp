// Arrays in constant pools: the record OB_STORED_ARRAY, its bounds, and a stored node per element whose value
// is in constant form too.
#include "core/arrays/obarray.h"

#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <algorithm>
#include <optional>

namespace {

struct StoredParts {
    OB_STORED_ARRAY* header;
    OB_BOUNDS* bounds;
    OB_STORED_NODE* elements;
};

StoredParts parts_of(void* record, uint32_t dimensions) {
    auto* header = static_cast<OB_STORED_ARRAY*>(record);
    auto* bounds = reinterpret_cast<OB_BOUNDS*>(header + 1);
    return {header, bounds, reinterpret_cast<OB_STORED_NODE*>(bounds + dimensions)};
}

uint64_t stored_size(uint32_t dimensions, uint32_t count) {
    return sizeof(OB_STORED_ARRAY) + uint64_t{dimensions} * sizeof(OB_BOUNDS) +
           uint64_t{count} * sizeof(OB_STORED_NODE);
}

// --- Writing -----------------------------------------------------------------------------------------------

// The element as it is stored, with its data in the pool; the live one keeps its own. An array in an array
// has no constant form.
std::optional<OB_STORED_NODE> store_element(COB_THIS* ctx, OBDATA element) {
    if (element.is_array())
        return std::nullopt;
    uint32_t ok = 1;
    if (element.storage() == OB_KIND_POINTER && element.value && !ob_is_class_type(element.type))
        ot_image_node_to_const(ctx, &element, &ok);
    return ok ? std::optional(ob_store_node(element)) : std::nullopt;
}

// The constant's reference, or OB_NO_CONST.
uint32_t store_array(COB_THIS* ctx, OB_GROUP* group, const OB_NARRAY* array) {
    const uint32_t count = array->used();
    const OB_BOUNDS range = {1, static_cast<int32_t>(count)};
    const bool dynamic = array->kind == OB_NARRAY_DYNAMIC;
    const uint16_t dimensions = dynamic ? 1 : array->dimensions;
    const uint64_t size = stored_size(dimensions, count);
    void* record = shr_subpool_alloc(ctx->heap, size, ctx->lvalue_subpool);
    if (!record)
        return OB_NO_CONST;

    const StoredParts stored = parts_of(record, dimensions);
    *stored.header = {array->element_type, array->kind, array->flags,       count, sizeof(OB_STORED_NODE),
                      dimensions,          {},          array->owns_values, 0};
    std::copy_n(dynamic ? &range : array->bounds(), dimensions, stored.bounds);
    bool ok = true;
    for (uint32_t i = 0; i < count && ok; i++) {
        const std::optional<OB_STORED_NODE> element = store_element(ctx, *ob_narray_cell(array, i));
        ok = element.has_value();
        if (ok)
            stored.elements[i] = *element;
    }
    const uint32_t reference =
        ok ? ob_set_const(ctx, group, record, OB_CONST_ARRAY, 1, static_cast<uint32_t>(size)) : OB_NO_CONST;
    shr_subpool_free(ctx->heap, record);
    return reference;
}

// --- Reading -----------------------------------------------------------------------------------------------

const OB_CONPOOL* pool_of(COB_THIS* ctx, uint16_t group, uint32_t reference) {
    if (!(reference & OB_GROUP_CONST))
        return ctx->curr_routine ? ctx->curr_routine->pool : nullptr;
    const OB_GROUP* data = ob_group_data(ctx, group);
    return data ? data->pool : nullptr;
}

// The record behind a reference, when all of it lies in the pool and its count is that of its bounds.
std::optional<StoredParts> find_stored(const OB_CONPOOL* pool, uint32_t reference) {
    const uint8_t* record = pool ? ob_checked_const(pool, reference, sizeof(OB_STORED_ARRAY)) : nullptr;
    if (!record || reference % alignof(OB_STORED_ARRAY) != 0)
        return std::nullopt;
    const auto* header = reinterpret_cast<const OB_STORED_ARRAY*>(record);
    const uint64_t size = stored_size(header->dimensions, header->count);
    if (header->element_size != sizeof(OB_STORED_NODE) || size > INT32_MAX ||
        !ob_checked_const(pool, reference, static_cast<uint32_t>(size)))
        return std::nullopt;
    const StoredParts stored = parts_of(const_cast<uint8_t*>(record), header->dimensions);
    if (header->count && header->count != ob_count_elements(header->dimensions, stored.bounds))
        return std::nullopt;
    return stored;
}

// An element's data is made from its constant, or anew: so its storage must fit its type, and the type the
// array.
bool is_sound(const OBDATA& element, uint16_t element_type) {
    const bool constant = element.storage() == OB_KIND_CONSTANT;
    const bool out_of_line = constant || element.storage() == OB_KIND_POINTER ||
                             (element.type == OB_BINARY && element.storage() == OB_KIND_LONG);
    return (element.type == element_type || element_type == OB_ANY) &&
           !(element.flags & (OB_IS_ARRAY | OB_REFERENCE)) && !(constant && element.is_null()) &&
           out_of_line == (ot_type_loc(&element) != 0);
}

bool load_element(COB_THIS* ctx, OB_GROUP* group, const OB_STORED_NODE& stored, uint16_t element_type,
                  OBDATA* element) {
    const OBDATA node = ob_load_node(stored);
    if (!is_sound(node, element_type))
        return false;
    *element = node;
    const bool stays_null = node.is_null() && !ob_is_class_type(node.type);
    return stays_null || ot_init_var_node(ctx, group, element);
}

} // namespace

uint32_t ob_convert_array_to_const(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_convert_array_to_const");
    if (node->storage() != OB_KIND_POINTER || !node->is_array() || !node->array)
        return 1;
    const uint32_t reference = store_array(ctx, group, node->array);
    if (reference == OB_NO_CONST)
        return 0;
    ob_free_array_nodes(ctx, node->array);
    node->value = reference;
    node->flags = ob_with_storage(node->flags, OB_KIND_CONSTANT);
    return 1;
}

uint32_t ob_array_from_const(COB_THIS* ctx, OBDATA* node, uint16_t group, bool copy) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_from_const");
    if (node->storage() != OB_KIND_CONSTANT || !node->is_array())
        return 1;
    const auto reference = static_cast<uint32_t>(node->value);
    const std::optional<StoredParts> stored = find_stored(pool_of(ctx, group, reference), reference);
    if (!stored)
        return 0;
    const uint16_t type = ob_key_type(stored->header->element_type);
    const OB_CLASS_KEY key = ob_class_key(ob_is_class_type(type) ? group : OB_NO_GROUP, type);
    const OB_STORED_ARRAY& header = *stored->header;
    const OT_SHAPE shape = {ob_count_elements(header.dimensions, stored->bounds), header.dimensions,
                            stored->bounds};
    OB_NARRAY* array = ot_array_create_cells(
        ctx, key, header.flags, header.kind == OB_NARRAY_DYNAMIC ? nullptr : &shape, header.count);
    if (!array)
        return 0;

    // A static array stored without elements has their initial values.
    const CollectorPause pause(ctx);
    OB_GROUP* data = ob_group_data(ctx, group);
    for (uint32_t i = 0; i < array->used(); i++) {
        OBDATA* element = ob_narray_cell(array, i);
        const bool made = copy && i < header.count
                              ? load_element(ctx, data, stored->elements[i], type, element)
                              : ob_array_item_init_callback(ctx, array, element);
        if (!made) {
            ob_free_array_nodes(ctx, array);
            return 0;
        }
    }
    node->array = array;
    node->flags = ob_with_storage(node->flags & ~OB_BORROWED, OB_KIND_POINTER);
    return 1;
}
