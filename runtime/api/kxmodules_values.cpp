#include "api/kxmodules.h"

#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "engine/operators/otoperandtype.h"
#include "groups/loading/obgrptab.h"
#include "kx_errors.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>

// --- Values converted --------------------------------------------------------------------------------------

template <auto READ>
static auto consume(COB_THIS* ctx, OBDATA* node) {
    const auto value = READ(ctx, node);
    ot_free_val_ptr(ctx, node);
    return value;
}

int32_t ot_convert_to_int(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_int_value>(ctx, node);
}
uint32_t ot_convert_to_uint(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_uint_value>(ctx, node);
}
uint32_t ot_convert_to_byte(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_byte_value>(ctx, node);
}
int32_t ot_convert_to_long(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_long_value>(ctx, node);
}
uint32_t ot_convert_to_ulong(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_ulong_value>(ctx, node);
}
intptr_t ot_convert_to_longptr(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_longptr_value>(ctx, node);
}
int64_t ot_convert_to_longlong(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_longlong_value>(ctx, node);
}
float ot_convert_to_float(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_float_value>(ctx, node);
}
double ot_convert_to_double(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_double_value>(ctx, node);
}
ShrDecimal* ot_convert_to_dec(COB_THIS* ctx, OBDATA* node) {
    return consume<ot_get_dec_value>(ctx, node);
}

uint16_t ot_math_type_convert(uint32_t a, uint32_t b) {
    const auto left = static_cast<uint16_t>(a), right = static_cast<uint16_t>(b);
    if (ot_type_attr(left) == OT_ATTR_OPEN)
        return right;
    if (ot_type_attr(right) == OT_ATTR_OPEN)
        return left;
    if (const uint16_t common = ot_operand_type(OT_ADD, left, right))
        return common;
    return left == OB_DOUBLE && !ob_is_class_type(right) ? left : right;
}

// --- Cells -------------------------------------------------------------------------------------------------

OB_STORAGE_KIND ot_type_storage_kind(COB_THIS* ctx, OB_GROUP* group, uint16_t type) {
    if (type == OB_BINARY || type == OB_HANDLE)
        return OB_KIND_LONG;
    return ob_storage(ot_type_node_flags(ctx, ob_class_key(group ? group->id : OB_NO_GROUP, type)));
}

void ot_init_node_of_type(COB_THIS* ctx, OBDATA* node, uint16_t type) {
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    const bool has_empty_value = storage != OB_KIND_NONE && storage != OB_KIND_CONSTANT && type != OB_ANY;
    if (has_empty_value || ob_is_class_type(type)) {
        const uint16_t group = ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
        uint16_t flags = ot_type_node_flags(ctx, ob_class_key(group, type));
        if (ob_is_class_type(type) && !ob_resolve_class(ctx, ctx->curr_group, type).group)
            flags = ob_with_subkind(flags, OB_CLASS_ENUM);
        return ot_init_data_node(ctx, node, type, flags);
    }
    node->type = type;
    node->flags = ob_with_subkind(node->flags & ~OB_DEFINED, 0);
}

uintptr_t ot_get_valptr_in_pool(COB_THIS* ctx, const OBDATA* node, uint32_t group) {
    return ot_get_valptr_in_group(ctx, node, ob_group_data(ctx, group));
}

void* ot_copy_const_from_group(COB_THIS* ctx, OBDATA* node, uint32_t group) {
    return ot_resolve_const_node(ctx, ob_group_data(ctx, group), node);
}

const void* ob_get_const_in_group(COB_THIS* ctx, uint32_t group, uint32_t reference) {
    return ob_find_const(ctx, ob_group_data(ctx, group), reference);
}

uint32_t ot_class_compare(COB_THIS* ctx, OB_CLASS_KEY a, OB_CLASS_KEY b) {
    OB_GROUP* group_a = ob_group_data(ctx, ob_key_group(a));
    OB_GROUP* group_b = ob_group_data(ctx, ob_key_group(b));
    uint16_t handle_a = ob_key_type(a);
    uint16_t handle_b = ob_key_type(b);
    ob_class_indirect(ctx, &group_a, &handle_a);
    ob_class_indirect(ctx, &group_b, &handle_b);
    return group_a == group_b && handle_a == handle_b;
}

uint32_t ob_convert_chararray_to_string(COB_THIS* ctx, OBDATA* node) {
    if (!node->is_array() || node->type != OB_CHAR || node->is_packet())
        return 0;
    char16_t* text = ot_get_string_from_chararray(ctx, node->array);
    if (!text)
        return 0;
    if ((node->flags & OB_REFERENCE) != OB_REF_READONLY)
        ot_free_array(ctx, node);
    node->text = text;
    node->flags = OB_NEW_POINTER;
    node->type = OB_STRING;
    return 1;
}

// --- Arrays ------------------------------------------------------------------------------------------------

int32_t ob_dup_arraydef_global(const OB_ARRAYDEF* definition, OB_ARRAYDEF** copy) {
    const uint32_t dimensions = definition->dimensions();
    *copy = static_cast<OB_ARRAYDEF*>(shr_mem_new(sizeof(OB_ARRAYDEF) + dimensions * sizeof(OB_BOUNDS)));
    if (!*copy)
        return KX_OUT_OF_MEMORY;
    (*copy)->header = definition->header;
    (*copy)->flags = 0;
    std::copy_n(definition->bounds(), dimensions, (*copy)->bounds());
    return KX_OK;
}

void ot_array_set_free_data(COB_THIS*, OB_NARRAY* array, uint32_t flag) {
    array->owns_values = static_cast<uint16_t>(flag);
}

uint32_t ot_array_free_data(COB_THIS*, const OB_NARRAY* array) {
    return array->owns_values;
}

uint16_t ot_array_class_id(COB_THIS*, const OB_NARRAY* array) {
    return ob_key_type(array->element_type);
}

OB_CLASS_KEY ot_array_class_hndl(COB_THIS*, const OB_NARRAY* array) {
    return array->element_type;
}

uint32_t ot_get_arraydef_no_dims(COB_THIS*, const OB_ARRAYDEF* definition) {
    return definition->dimensions();
}

uint32_t ot_get_arraydef_style(COB_THIS*, const OB_ARRAYDEF* definition) {
    return definition->header >> 14;
}

uint32_t ot_get_arraydef_varinfo(COB_THIS*, const OB_ARRAYDEF* definition) {
    return definition->flags;
}

OB_BOUNDS* ot_get_arraydef_bounds(COB_THIS*, OB_ARRAYDEF* definition) {
    return definition->bounds();
}

int32_t ot_get_arraydef_lower_bound(COB_THIS*, const OB_ARRAYDEF* definition, uint32_t dimension) {
    return definition->bounds()[dimension - 1].lower;
}

int32_t ot_get_arraydef_upper_bound(COB_THIS*, const OB_ARRAYDEF* definition, uint32_t dimension) {
    return definition->bounds()[dimension - 1].upper;
}

OB_NARRAY* ot_get_array_values(COB_THIS*, const OBDATA* node, uint32_t* count) {
    OB_NARRAY* array = node->array;
    *count = array ? array->used() : 0;
    return array;
}

void ot_reset_array_items(COB_THIS* ctx, OB_NARRAY* array) {
    ob_reset_array_elements(ctx, array, false);
}

uint32_t ob_array_get_index_from_subs(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts) {
    return ob_array_subs_to_index(ctx, array, subscripts);
}

uint32_t ob_array_subs_to_index(COB_THIS* ctx, const OB_NARRAY* array, const int32_t* subscripts) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_subs_to_index");
    if (array->kind == OB_NARRAY_DYNAMIC)
        return static_cast<uint32_t>(subscripts[0]) - 1;
    return ob_array_calc_index(ctx, array->dimensions, array->bounds(), subscripts);
}

uint32_t ob_narray_num_items(COB_THIS* ctx, const OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_narray_num_items");
    return array->kind == OB_NARRAY_DYNAMIC ? array->used()
                                            : ob_count_elements(array->dimensions, array->bounds());
}

uint32_t ob_array_varinfo_nullval(COB_THIS* ctx, const OB_NARRAY* array) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_varinfo_nullval");
    return array->flags & OB_NULL;
}

// --- Texts -------------------------------------------------------------------------------------------------

char16_t* ot_ansi_upper(COB_THIS*, char16_t* text) {
    return rt_wcs_upper(text);
}

char16_t* ot_ansi_lower(COB_THIS*, char16_t* text) {
    return rt_wcs_lower(text);
}

int32_t ot_ansi_strcmp(COB_THIS*, const char16_t* a, const char16_t* b) {
    return shr_collate(a, b);
}

int32_t ot_swap_utf16_bytes(char16_t* text) {
    if (!text || !*text)
        return -1;
    std::transform(text, text + shr_str_length(text), text, ot_swapped);
    return 0;
}

// --- Memory ------------------------------------------------------------------------------------------------

ShrDecimal* ob_alloc_dec(COB_THIS* ctx) {
    const ShrDecimal empty{};
    return ob_dup_dec(ctx, &empty);
}

int64_t* ob_alloc_longlong(COB_THIS* ctx) {
    const int64_t empty{};
    return ob_dup_longlong(ctx, &empty);
}

OB_BLOB* obReallocBlobDebug(COB_THIS* ctx, OB_BLOB* blob, uint32_t size, ShrSubpool subpool) {
    auto* resized = static_cast<OB_BLOB*>(obReallocDebug(ctx, blob, ob_blob_room(size), subpool));
    if (resized)
        resized->size = size;
    return resized;
}

OB_BLOB* ob_realloc_blob(COB_THIS* ctx, OB_BLOB* blob, uint32_t size) {
    return obReallocBlobDebug(ctx, blob, size, ctx->lvalue_subpool);
}

void ob_free_value(COB_THIS* ctx, void* block) {
    ob_free_memory(ctx, block);
}

char16_t* ob_dup_string_global(const char16_t* text) {
    return shr_str_dup_plain(text);
}
