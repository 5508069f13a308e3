#include "core/arrays/otarray.h"

#include "classes/instances/obtraits.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "core/values/otdeferred.h"
#include "core/values/otnesting.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "numbers/errors.h"

// --- Access ------------------------------------------------------------------------------------------------

OBDATA* ot_array_index(COB_THIS* ctx, OB_NARRAY* array, uint32_t index) {
    return ob_array_index(ctx, array, index + 1, nullptr);
}

uint32_t ot_array_num_dimensions(COB_THIS*, const OB_NARRAY* array) {
    return array->dimensions;
}

uint32_t ot_array_num_items(COB_THIS*, const OB_NARRAY* array) {
    return array->used();
}

uint32_t ot_is_array_unbounded(COB_THIS*, const OB_NARRAY* array) {
    return array->kind == OB_NARRAY_DYNAMIC;
}

// --- Creation ----------------------------------------------------------------------------------------------

static uint16_t with_storage(COB_THIS* ctx, OB_CLASS_KEY element_type, uint16_t flags) {
    return flags & OB_STORAGE ? flags : flags | ot_type_node_flags(ctx, element_type);
}

OB_NARRAY* ot_array_create_bounded(COB_THIS* ctx, uint32_t count, OB_CLASS_KEY element_type, uint16_t flags,
                                   uint32_t dimensions, const OB_BOUNDS* bounds) {
    return ob_narray_create_static(ctx, ctx->lvalue_subpool, count, element_type, sizeof(OBDATA), dimensions,
                                   bounds, with_storage(ctx, element_type, flags), false, true,
                                   ob_array_item_init_callback);
}

OB_NARRAY* ot_array_create_unbounded(COB_THIS* ctx, OB_CLASS_KEY element_type, uint16_t flags) {
    return ob_narray_create_dynamic(ctx, ctx->lvalue_subpool, element_type, sizeof(OBDATA),
                                    with_storage(ctx, element_type, flags), false, true,
                                    ob_array_item_init_callback);
}

OB_NARRAY* ot_array_create_cells(COB_THIS* ctx, OB_CLASS_KEY element_type, uint16_t flags,
                                 const OT_SHAPE* shape, uint32_t count) {
    if (shape)
        return ob_narray_create_static(ctx, ctx->lvalue_subpool, shape->count, element_type, sizeof(OBDATA),
                                       shape->dimensions, shape->bounds, flags, false, true, nullptr);
    OB_NARRAY* array = ot_array_create_unbounded(ctx, element_type, flags);
    if (array && !ob_dynarray_grow(ctx, array->dynamic, count, false)) {
        ob_narray_free(ctx, array);
        return nullptr;
    }
    return array;
}

// --- Copies and ends ---------------------------------------------------------------------------------------

// Gives the elements of a bytewise copy data of their own. Without memory the rest of them has none.
static uint32_t own_elements(COB_THIS* ctx, OB_NARRAY* copy) {
    if (ob_has_word_elements(copy))
        return 1;
    const uint32_t group = ob_key_group(copy->element_type);
    uint32_t owned = 1;
    for (uint32_t i = 0; i < copy->used(); i++) {
        OBDATA* element = ob_narray_cell(copy, i);
        if (owned)
            owned = ot_dup_node_value(ctx, group, element, true, OT_TRACED_HOLDER);
        else
            element->value = 0;
    }
    return owned;
}

OB_NARRAY* ot_copy_array(COB_THIS* ctx, OB_NARRAY* array) {
    if (!array) {
        rt_error(ctx, errors::null_assigned_to_array);
        return nullptr;
    }
    if (OB_NARRAY* copy = ob_narray_duplicate(ctx, ctx->lvalue_subpool, array)) {
        copy->owns_values = 1;
        if (own_elements(ctx, copy))
            return copy;
        ob_free_array_nodes(ctx, copy);
    }
    if (!ctx->pending_exception) // An array inside it may have raised the error.
        rt_error(ctx, errors::out_of_memory);
    return nullptr;
}

// An array that lies too deep is left to the level above it, which frees it when its own array is gone.
static void free_nested(COB_THIS* ctx, OB_NARRAY* array) {
    static thread_local std::vector<OB_NARRAY*>* left_over = nullptr;
    const NestingLevel level;
    if (level.is_too_deep() && left_over)
        return left_over->push_back(array);
    std::vector<OB_NARRAY*> waiting;
    const auto outer = std::exchange(left_over, &waiting);
    ob_free_array_nodes(ctx, array);
    while (!waiting.empty()) {
        array = waiting.back();
        waiting.pop_back();
        ob_free_array_nodes(ctx, array);
    }
    left_over = outer;
}

void ot_free_array(COB_THIS* ctx, OBDATA* node) {
    if (node->storage() != OB_KIND_POINTER || node->is_packet() || !node->array)
        return;
    OB_NARRAY* array = node->array;
    const bool stays = node->flags & OB_BORROWED || ot_defer_if_borrowed(ctx, node);
    node->array = nullptr; // a destructor can use the cell
    node->flags &= ~OB_BORROWED;
    if (!stays)
        free_nested(ctx, array);
}

bool ot_has_automatic_instances(const OB_NARRAY* array) {
    if (!ob_has_automatic_classes.load(std::memory_order_relaxed))
        return false;
    const uint16_t type = ob_key_type(array->element_type);
    if (type != OB_ANY)
        return ob_is_class_type(type) && ob_subkind(array->flags) & OB_CLASS_AUTOMATIC;
    for (uint32_t i = 0; i < array->used(); i++) {
        const OBDATA& element = *ob_narray_cell(array, i);
        if (element.is_array() ? element.array && ot_has_automatic_instances(element.array)
                               : element.is_object() && ob_subkind(element.flags) & OB_CLASS_AUTOMATIC)
            return true;
    }
    return false;
}

uint32_t ot_reset_array(COB_THIS* ctx, OBDATA* node, uint32_t count) {
    if (!node->is_array() || !node->array) {
        rt_error(ctx, errors::null_assigned_to_array);
        return 1;
    }
    const CollectorPause pause(ctx);
    const OB_CLASS_KEY element_type = node->array->element_type;
    OB_NARRAY* array = ot_array_create_unbounded(ctx, element_type, node->array->flags & ~OB_NULL);
    if (!array || !ob_dynarray_grow(ctx, array->dynamic, count, true)) {
        if (array)
            ob_free_array_nodes(ctx, array);
        rt_error(ctx, errors::out_of_memory);
        return 1;
    }
    ot_free_array(ctx, node);
    node->array = array;
    node->flags = OB_NEW_ARRAY;
    node->type = ob_key_type(element_type);
    return 1;
}
