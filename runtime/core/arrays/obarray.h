// Script arrays: their declarations, their values, the growable arrays under the dynamic ones, and their form
// in constant pools. The value operations on whole arrays are in otarray.h.
//
// New arrays live in the given sub-pool; null means that the memory can't be had or the bounds make no array.
// Element counts and sizes are computed in 64 bits and refused above 2^31 - 1.
#pragma once

#include "core/arrays/obarrayblock.h"
#include "kx_context.h"
#include "kx_export.h"

// --- Declarations ------------------------------------------------------------------------------------------

KX_API void ob_set_arraydef(COB_THIS* ctx, OB_ARRAYDEF* definition, uint32_t dimensions, uint32_t kind,
                            const OB_BOUNDS* bounds); // leaves the flags alone
KX_API uint32_t ob_get_array_len(COB_THIS* ctx, const OB_ARRAYDEF* definition);
KX_API char16_t* ob_format_array_bounds(COB_THIS* ctx, uint32_t dimensions, const OB_BOUNDS* bounds,
                                        uint32_t unbounded);

// The elements that lie within the bounds, 1 without dimensions; 0 when they make no array.
uint32_t ob_count_elements(uint32_t dimensions, const OB_BOUNDS* bounds);

// --- Array values ------------------------------------------------------------------------------------------

// `count` is that of the bounds, or 0 for an array whose elements are made later. Without an initialiser the
// elements are all zero.
OB_NARRAY* ob_narray_create_static(COB_THIS* ctx, ShrSubpool subpool, uint32_t count,
                                   OB_CLASS_KEY element_type, uint32_t element_size, uint32_t dimensions,
                                   const OB_BOUNDS* bounds, uint16_t flags, bool null_flags, bool owns_values,
                                   OB_NARRAY_INIT init);
OB_NARRAY* ob_narray_create_dynamic(COB_THIS* ctx, ShrSubpool subpool, OB_CLASS_KEY element_type,
                                    uint32_t element_size, uint16_t flags, bool null_flags, bool owns_values,
                                    OB_NARRAY_INIT init);
void ob_narray_free(COB_THIS* ctx, OB_NARRAY* array); // the elements' data stays
void ob_narray_clear(COB_THIS* ctx, OB_NARRAY* array);
// The elements are copied bytewise: the copy must get data of its own, or be freed with ob_narray_free.
OB_NARRAY* ob_narray_duplicate(COB_THIS* ctx, ShrSubpool subpool, const OB_NARRAY* array);

// Subscripts aren't compared with the bounds; the element calls below refuse an index beyond the array.
uint32_t ob_array_calc_index(COB_THIS* ctx, uint32_t dimensions, const OB_BOUNDS* bounds,
                             const int32_t* subscripts);
void ob_array_set_varinfo_nullval(COB_THIS* ctx, OB_NARRAY* array, uint32_t null);

// The value that a declared array starts with. Not initialised, a bounded one has no elements yet.
OB_NARRAY* ob_init_array(COB_THIS* ctx, const OB_ARRAYDEF* definition, OB_GROUP* group, uint16_t element_type,
                         bool initialise);
// Gives an element of a script array its declared initial value.
bool ob_array_item_init_callback(COB_THIS* ctx, OB_NARRAY* array, void* element);
// Both free the elements' data; what elements remain get their initial values.
void ob_remove_array_data(COB_THIS* ctx, OB_NARRAY* array, uint32_t null); // empties a dynamic array
void ob_reset_array_elements(COB_THIS* ctx, OB_NARRAY* array, bool clear); // does so when `clear` is set
KX_API void ob_free_array_nodes(COB_THIS* ctx, OB_NARRAY* array); // the array with the data that it owns

// Between a live array and its constant: 1, or 0 with the node as it was.
uint32_t ob_convert_array_to_const(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);
uint32_t ob_array_from_const(COB_THIS* ctx, OBDATA* node, uint16_t group, bool copy);

// --- Growable arrays ---------------------------------------------------------------------------------------

OB_DYNARRAY* ob_dynarray_create(COB_THIS* ctx, ShrSubpool subpool, uint32_t element_size,
                                OB_DYNARRAY_INIT init, OB_NARRAY* owner);
void ob_dynarray_free(COB_THIS* ctx, OB_DYNARRAY* array);
void* ob_dynarray_index(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t index, bool grow); // from 0
// To at least `count` elements; false when not all of them can be made.
bool ob_dynarray_grow(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t count, bool initialise);
uint32_t ob_dynarray_copy(COB_THIS* ctx, OB_DYNARRAY* to, const OB_DYNARRAY* from);
void ob_dynarray_clear(COB_THIS* ctx, OB_DYNARRAY* array);

// --- Elements that are known to exist, counted from 0 ------------------------------------------------------

inline OBDATA* ob_narray_cell(const OB_NARRAY* array, uint32_t index) {
    if (array->kind == OB_NARRAY_DYNAMIC)
        return ob_unbounded_cell(array, index);
    return reinterpret_cast<OBDATA*>(array->elements) + index;
}

// Whether it is a script's array of numbers, truth values or characters that lie in their cells, and have
// nothing to be copied or freed besides. Of a damaged array the flags alone don't tell.
inline bool ob_has_word_elements(const OB_NARRAY* array) {
    constexpr uint32_t WORDS = 1u << OB_INT | 1u << OB_UINT | 1u << OB_LONG | 1u << OB_ULONG | 1u << OB_BYTE |
                               1u << OB_CHAR | 1u << OB_BOOL | 1u << OB_FLOAT;
    const uint16_t type = ob_key_type(array->element_type);
    const OB_STORAGE_KIND storage = ob_storage(array->flags);
    return type < OB_VALUE_TYPES && WORDS >> type & 1 &&
           (storage == OB_KIND_WORD || storage == OB_KIND_LONG || storage == OB_KIND_REAL) &&
           array->init == ob_array_item_init_callback;
}

inline OBDATA ob_new_word_element(const OB_NARRAY* array) {
    return ob_node(uint64_t{0}, array->flags & ~(OB_NULL | OB_DEFINED), ob_key_type(array->element_type));
}

// One more for such an array without bounds, if its last block has the room.
inline bool ob_append_word_element(const OB_NARRAY* array) {
    OB_DYNARRAY* elements = array->dynamic;
    if (!ob_has_word_elements(array) || elements->usedSize == ob_block_start(elements->numBlocks))
        return false;
    *ob_unbounded_cell(array, elements->usedSize++) = ob_new_word_element(array);
    return true;
}
