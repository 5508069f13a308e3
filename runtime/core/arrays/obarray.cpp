#include "core/arrays/obarray.h"

#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <algorithm>
#include <cstring>

namespace {

// A block for an array value, counted as such.
OB_NARRAY* allocate(COB_THIS* ctx, ShrSubpool subpool, uint64_t size) {
    void* block = shr_subpool_alloc(ctx->heap, size, subpool);
    return block ? static_cast<OB_NARRAY*>(obAllocDebug(ctx, block, static_cast<uint32_t>(size), subpool))
                 : nullptr;
}

uint64_t static_size(uint32_t dimensions, uint32_t count, uint32_t element_size, bool null_flags) {
    return sizeof(OB_NARRAY) + uint64_t{dimensions} * sizeof(OB_BOUNDS) + uint64_t{count} * element_size +
           (null_flags ? uint64_t{count} * sizeof(uint32_t) : 0);
}

// Points a static array at the parts of its own block.
void place_elements(OB_NARRAY* array, bool null_flags) {
    array->elements = reinterpret_cast<uint8_t*>(array->bounds() + array->dimensions);
    uint8_t* end = array->elements + size_t{array->count} * array->element_size;
    array->null_flags = null_flags ? reinterpret_cast<uint32_t*>(end) : nullptr;
}

// A stop doesn't wait for the millions of elements that a wild subscript asks for.
bool forward_init(COB_THIS* ctx, OB_DYNARRAY* elements, void* element) {
    const bool is_given_up = elements->usedSize % 0x10000 == 0 && ctx->stop;
    return !is_given_up && elements->owner->init(ctx, elements->owner, element);
}

void free_element_data(COB_THIS* ctx, const OB_NARRAY* array, OBDATA* element) {
    if (element->is_packet()) [[unlikely]]
        ot_free_refpak(ctx, element->flags & OB_BORROWED ? nullptr : element->packet);
    else if (array->owns_values && element->storage() == OB_KIND_POINTER && element->value)
        ot_free_out_node(ctx, element);
}

} // namespace

// --- Declarations ------------------------------------------------------------------------------------------

void ob_set_arraydef(COB_THIS*, OB_ARRAYDEF* definition, uint32_t dimensions, uint32_t kind,
                     const OB_BOUNDS* bounds) {
    definition->header = static_cast<uint16_t>(kind << 14 | dimensions);
    std::copy_n(bounds, dimensions, definition->bounds());
}

uint32_t ob_count_elements(uint32_t dimensions, const OB_BOUNDS* bounds) {
    int64_t count = 1;
    for (uint32_t i = 0; i < dimensions; i++) {
        const int64_t extent = int64_t{bounds[i].upper} - bounds[i].lower + 1;
        if (extent <= 0 || extent > INT32_MAX / count)
            return 0;
        count *= extent;
    }
    return static_cast<uint32_t>(count);
}

uint32_t ob_get_array_len(COB_THIS*, const OB_ARRAYDEF* definition) {
    return definition->is_bounded() ? ob_count_elements(definition->dimensions(), definition->bounds()) : 0;
}

char16_t* ob_format_array_bounds(COB_THIS* ctx, uint32_t dimensions, const OB_BOUNDS* bounds,
                                 uint32_t unbounded) {
    std::u16string text = u"[";
    for (uint32_t i = 0; i < dimensions && !unbounded; i++) {
        if (i > 0)
            text += u", ";
        if (bounds[i].lower != 1)
            text += shr_format(u"%ld TO ", bounds[i].lower);
        text += shr_format(u"%ld", bounds[i].upper);
    }
    return ob_dup_string_in_subpool(ctx, (text + u"]").c_str(), ctx->info_subpool);
}

// --- Array values ------------------------------------------------------------------------------------------

OB_NARRAY* ob_narray_create_static(COB_THIS* ctx, ShrSubpool subpool, uint32_t count,
                                   OB_CLASS_KEY element_type, uint32_t element_size, uint32_t dimensions,
                                   const OB_BOUNDS* bounds, uint16_t flags, bool null_flags, bool owns_values,
                                   OB_NARRAY_INIT init) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_create_static");
    const uint32_t room = ob_count_elements(dimensions, bounds);
    if (!room || (count && count != room))
        return nullptr;
    const uint64_t size = static_size(dimensions, count, element_size, null_flags);
    OB_NARRAY* array = allocate(ctx, subpool, size);
    if (!array)
        return nullptr;

    std::memset(array, 0, size);
    array->element_type = element_type;
    array->kind = OB_NARRAY_STATIC;
    array->flags = flags;
    array->count = count;
    array->element_size = static_cast<uint16_t>(element_size);
    array->dimensions = static_cast<uint16_t>(dimensions);
    array->init = init;
    array->owns_values = owns_values;
    std::copy_n(bounds, dimensions, array->bounds());
    place_elements(array, null_flags);

    const CollectorPause pause(ctx);
    for (uint32_t i = 0; init && i < count; i++) {
        if (!init(ctx, array, array->elements + size_t{i} * element_size)) {
            ob_free_array_nodes(ctx, array);
            return nullptr;
        }
    }
    return array;
}

OB_NARRAY* ob_narray_create_dynamic(COB_THIS* ctx, ShrSubpool subpool, OB_CLASS_KEY element_type,
                                    uint32_t element_size, uint16_t flags, bool null_flags, bool owns_values,
                                    OB_NARRAY_INIT init) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_create_dynamic");
    constexpr uint64_t SIZE = sizeof(OB_NARRAY) + sizeof(OB_BOUNDS);
    OB_NARRAY* array = allocate(ctx, subpool, SIZE);
    if (!array)
        return nullptr;

    std::memset(array, 0, SIZE);
    array->element_type = element_type;
    array->kind = OB_NARRAY_DYNAMIC;
    array->flags = flags;
    array->element_size = static_cast<uint16_t>(element_size);
    array->dimensions = 1;
    array->init = init;
    array->owns_values = owns_values;
    array->dynamic = ob_dynarray_create(ctx, subpool, element_size, init ? forward_init : nullptr, array);
    if (null_flags)
        array->dynamic_null_flags = ob_dynarray_create(ctx, subpool, sizeof(uint32_t), nullptr, array);
    if (!array->dynamic || (null_flags && !array->dynamic_null_flags)) {
        ob_narray_free(ctx, array);
        return nullptr;
    }
    return array;
}

void ob_narray_free(COB_THIS* ctx, OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_free");
    if (array->kind == OB_NARRAY_DYNAMIC) {
        for (OB_DYNARRAY* part : {array->dynamic, array->dynamic_null_flags}) {
            if (part)
                ob_dynarray_free(ctx, part);
        }
    }
    ob_free_memory(ctx, array);
}

void ob_narray_clear(COB_THIS* ctx, OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_clear");
    if (array->kind != OB_NARRAY_DYNAMIC)
        return;
    ob_dynarray_clear(ctx, array->dynamic);
    if (array->dynamic_null_flags)
        ob_dynarray_clear(ctx, array->dynamic_null_flags);
}

OB_NARRAY* ob_narray_duplicate(COB_THIS* ctx, ShrSubpool subpool, const OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_duplicate");
    if (array->kind == OB_NARRAY_STATIC) {
        const uint64_t size =
            static_size(array->dimensions, array->count, array->element_size, array->null_flags);
        OB_NARRAY* copy = allocate(ctx, subpool, size);
        if (copy) {
            std::memcpy(copy, array, size);
            place_elements(copy, array->null_flags);
        }
        return copy;
    }

    OB_NARRAY* copy =
        ob_narray_create_dynamic(ctx, subpool, array->element_type, array->element_size, array->flags,
                                 array->dynamic_null_flags, array->owns_values, array->init);
    if (!copy)
        return nullptr;
    if (!ob_dynarray_copy(ctx, copy->dynamic, array->dynamic) ||
        (copy->dynamic_null_flags &&
         !ob_dynarray_copy(ctx, copy->dynamic_null_flags, array->dynamic_null_flags))) {
        ob_narray_free(ctx, copy);
        return nullptr;
    }
    return copy;
}

uint32_t ob_array_calc_index(COB_THIS* ctx, uint32_t dimensions, const OB_BOUNDS* bounds,
                             const int32_t* subscripts) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_calc_index");
    uint32_t index = 0;
    uint32_t stride = 1;
    for (uint32_t i = 0; i < dimensions; i++) {
        const auto lower = static_cast<uint32_t>(bounds[i].lower);
        index += (static_cast<uint32_t>(subscripts[i]) - lower) * stride;
        stride *= static_cast<uint32_t>(bounds[i].upper) - lower + 1;
    }
    return index;
}

void ob_array_set_varinfo_nullval(COB_THIS* ctx, OB_NARRAY* array, uint32_t null) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_set_varinfo_nullval");
    array->flags = static_cast<uint16_t>((array->flags & ~OB_NULL) | (null ? OB_NULL : 0));
}

// --- Script arrays -----------------------------------------------------------------------------------------

OB_NARRAY* ob_init_array(COB_THIS* ctx, const OB_ARRAYDEF* definition, OB_GROUP* group, uint16_t element_type,
                         bool initialise) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_init_array");
    const bool of_class = ob_is_class_type(element_type) && group;
    const OB_CLASS_KEY key = ob_class_key(of_class ? group->id : OB_NO_GROUP, element_type);
    if (!definition->is_bounded())
        return ob_narray_create_dynamic(ctx, ctx->lvalue_subpool, key, sizeof(OBDATA), definition->flags,
                                        false, true, ob_array_item_init_callback);

    const uint32_t count = initialise ? ob_get_array_len(ctx, definition) : 0;
    return ob_narray_create_static(ctx, ctx->lvalue_subpool, count, key, sizeof(OBDATA),
                                   definition->dimensions(), definition->bounds(), definition->flags, false,
                                   true, ob_array_item_init_callback);
}

bool ob_array_item_init_callback(COB_THIS* ctx, OB_NARRAY* array, void* element) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_item_init_callback");
    auto* cell = static_cast<OBDATA*>(element);
    const uint16_t flags = array->flags & ~(OB_NULL | OB_DEFINED);
    ot_init_data_node(ctx, cell, ob_key_type(array->element_type), flags);
    return ot_init_var_node(ctx, ob_group_data(ctx, ob_key_group(array->element_type)), cell);
}

void ob_remove_array_data(COB_THIS* ctx, OB_NARRAY* array, uint32_t null) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_remove_array_data");
    ob_reset_array_elements(ctx, array, true);
    ob_array_set_varinfo_nullval(ctx, array, null);
}

void ob_reset_array_elements(COB_THIS* ctx, OB_NARRAY* array, bool clear) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_reset_array_elements");
    const bool stay = !clear || array->kind == OB_NARRAY_STATIC;
    for (uint32_t i = 0; i < array->used(); i++) {
        OBDATA* element = ob_narray_cell(array, i);
        free_element_data(ctx, array, element);
        if (stay)
            ob_array_item_init_callback(ctx, array, element);
    }
    if (clear)
        ob_narray_clear(ctx, array);
}

void ob_free_array_nodes(COB_THIS* ctx, OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_free_array_nodes");
    for (uint32_t i = 0; !ob_has_word_elements(array) && i < array->used(); i++)
        free_element_data(ctx, array, ob_narray_cell(array, i));
    ob_narray_free(ctx, array);
}
