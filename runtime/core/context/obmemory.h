// The session's memory: script values, text and blobs, with the log of what is allocated.
//
// Script values live in the context's l-value sub-pool. Every function here that returns a block gives null
// when the memory can't be had, and leaves the block that was to be resized as it is; every block is freed
// with ob_free_memory.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// Recording for blocks that the caller allocates and frees himself.
KX_API void* obAllocDebug(COB_THIS* ctx, void* block, uint32_t length, ShrSubpool subpool);
KX_API void obFreeDebug(COB_THIS* ctx, void* block);

void obFreeSubpoolDebug(COB_THIS* ctx, ShrSubpool subpool); // frees the whole sub-pool
void* obReallocDebug(COB_THIS* ctx, void* block, size_t size, ShrSubpool subpool);
constexpr size_t ob_blob_room(uint32_t size) { // the bytes are followed by a zero
    return sizeof(OB_BLOB) + size_t{size} + 1;
}

OB_BLOB* obAllocBlobDebug(COB_THIS* ctx, uint32_t size, ShrSubpool subpool);

// Made in the process since an l-value sub-pool was freed last, as far as the calling thread knows: the
// others tell theirs in steps.
int32_t ob_lvalue_allocations();

KX_API char16_t* ob_alloc_string(COB_THIS* ctx, uint32_t length); // the terminator counts
KX_API OB_BLOB* ob_alloc_blob(COB_THIS* ctx, uint32_t size);
KX_API double* ob_alloc_double(COB_THIS* ctx);
KX_API ShrDateTime* ob_alloc_time(COB_THIS* ctx);
KX_API char16_t* ob_realloc_string(COB_THIS* ctx, char16_t* text, uint32_t length);

KX_API char16_t* ob_dup_string(COB_THIS* ctx, const char16_t* text);
KX_API OB_BLOB* ob_dup_blob(COB_THIS* ctx, const OB_BLOB* blob);
KX_API ShrDecimal* ob_dup_dec(COB_THIS* ctx, const ShrDecimal* value);
KX_API double* ob_dup_double(COB_THIS* ctx, const double* value);
KX_API int64_t* ob_dup_longlong(COB_THIS* ctx, const int64_t* value);
KX_API ShrDateTime* ob_dup_time(COB_THIS* ctx, const ShrDateTime* value);
KX_API void ob_free_memory(COB_THIS* ctx, void* block);

KX_API char16_t* ob_dup_string_in_subpool(COB_THIS* ctx, const char16_t* text, ShrSubpool subpool);

// Case mapping of ASCII letters alone, in place, whatever the locale.
KX_API void rt_wcs_lower_n(char16_t* text, uint32_t count);
KX_API void rt_wcs_upper_n(char16_t* text, uint32_t count);
KX_API char16_t* rt_wcs_lower(char16_t* text);
KX_API char16_t* rt_wcs_upper(char16_t* text);
KX_API uint32_t rt_is_dbcs_lead_char(const char16_t* text);
KX_API uint32_t rt_is_halfwidth_katakana(const char16_t* text); // null is allowed
