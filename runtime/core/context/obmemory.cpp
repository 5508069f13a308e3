#include "core/context/obmemory.h"

#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <cstring>

namespace {

// The number of l-value allocations serves the log alone, so threads that allocate don't contend for it:
// each counts for itself and adds its count to the process's now and then.
constexpr int32_t COUNT_STEP = 1024;
std::atomic<int32_t> counted = 0;
[[gnu::tls_model("initial-exec")]] constinit thread_local int32_t uncounted = 0;

void count_lvalue() {
    if (++uncounted == COUNT_STEP) {
        counted.fetch_add(COUNT_STEP, std::memory_order_relaxed);
        uncounted = 0;
    }
}

[[gnu::cold]] void log_allocation(COB_THIS* ctx, const void* block, size_t size, ShrSubpool subpool) {
    kx_log(ctx, OB_LOG_MEMORY, u"Allocation  : SP = %4ld, Addr = %#08lX, Len = %6ld\n", subpool, block, size);
    if (subpool == ctx->lvalue_subpool)
        kx_log(ctx, OB_LOG_LVALUES, u"Lvalue subpool count = %ld\n", ob_lvalue_allocations());
}

void record_allocation(COB_THIS* ctx, const void* block, size_t size, ShrSubpool subpool) {
    if (subpool == ctx->lvalue_subpool)
        count_lvalue();
    if (shr_log_wanted(ctx->log)) [[unlikely]]
        log_allocation(ctx, block, size, subpool);
}

void* allocate(COB_THIS* ctx, size_t size, ShrSubpool subpool) {
    void* block = shr_subpool_alloc(ctx->heap, size, subpool);
    if (block)
        record_allocation(ctx, block, size, subpool);
    return block;
}

template <class T>
T* allocate_value(COB_THIS* ctx) {
    return static_cast<T*>(allocate(ctx, sizeof(T), ctx->lvalue_subpool));
}

template <class T>
T* copy_value(COB_THIS* ctx, const T* value) {
    T* copy = allocate_value<T>(ctx);
    if (copy)
        std::memcpy(copy, value, sizeof(T));
    return copy;
}

} // namespace

// --- Blocks and their log ----------------------------------------------------------------------------------

void* obAllocDebug(COB_THIS* ctx, void* block, uint32_t length, ShrSubpool subpool) {
    record_allocation(ctx, block, length, subpool);
    return block;
}

void obFreeDebug(COB_THIS* ctx, void* block) {
    kx_log(ctx, OB_LOG_MEMORY, u"Free        :            Addr = %#08lX\n", block);
}

void obFreeSubpoolDebug(COB_THIS* ctx, ShrSubpool subpool) {
    kx_log(ctx, OB_LOG_MEMORY, u"Free Subpool: SP = %4ld\n", subpool);
    shr_subpool_destroy(ctx->heap, subpool);
    if (subpool == ctx->lvalue_subpool) {
        counted = 0;
        uncounted = 0;
    }
}

void* obReallocDebug(COB_THIS* ctx, void* block, size_t size, ShrSubpool subpool) {
    void* resized = shr_subpool_realloc(ctx->heap, block, size, subpool);
    kx_log(ctx, OB_LOG_MEMORY,
           u"Reallocation:\n%IFree        :            Addr = %#08lX\n"
           u"%IAllocation  : SP = %4ld, Addr = %#08lX, Len = %6ld\n",
           block, subpool, resized, size);
    return resized;
}

OB_BLOB* obAllocBlobDebug(COB_THIS* ctx, uint32_t size, ShrSubpool subpool) {
    auto* blob = static_cast<OB_BLOB*>(allocate(ctx, ob_blob_room(size), subpool));
    if (blob)
        blob->size = size;
    return blob;
}

int32_t ob_lvalue_allocations() {
    return counted.load(std::memory_order_relaxed) + uncounted;
}

// --- Script values -----------------------------------------------------------------------------------------

char16_t* ob_alloc_string(COB_THIS* ctx, uint32_t length) {
    return static_cast<char16_t*>(allocate(ctx, length * sizeof(char16_t), ctx->lvalue_subpool));
}

OB_BLOB* ob_alloc_blob(COB_THIS* ctx, uint32_t size) {
    return obAllocBlobDebug(ctx, size, ctx->lvalue_subpool);
}

double* ob_alloc_double(COB_THIS* ctx) {
    return allocate_value<double>(ctx);
}

ShrDateTime* ob_alloc_time(COB_THIS* ctx) {
    return allocate_value<ShrDateTime>(ctx);
}

char16_t* ob_realloc_string(COB_THIS* ctx, char16_t* text, uint32_t length) {
    return static_cast<char16_t*>(obReallocDebug(ctx, text, length * sizeof(char16_t), ctx->lvalue_subpool));
}

char16_t* ob_dup_string(COB_THIS* ctx, const char16_t* text) {
    return ob_dup_string_in_subpool(ctx, text, ctx->lvalue_subpool);
}

OB_BLOB* ob_dup_blob(COB_THIS* ctx, const OB_BLOB* blob) {
    OB_BLOB* copy = ob_alloc_blob(ctx, blob->size);
    if (copy)
        std::memcpy(copy->bytes(), blob->bytes(), blob->size);
    return copy;
}

ShrDecimal* ob_dup_dec(COB_THIS* ctx, const ShrDecimal* value) {
    return copy_value(ctx, value);
}

double* ob_dup_double(COB_THIS* ctx, const double* value) {
    return copy_value(ctx, value);
}

int64_t* ob_dup_longlong(COB_THIS* ctx, const int64_t* value) {
    return copy_value(ctx, value);
}

ShrDateTime* ob_dup_time(COB_THIS* ctx, const ShrDateTime* value) {
    return copy_value(ctx, value);
}

void ob_free_memory(COB_THIS* ctx, void* block) {
    if (shr_log_wanted(ctx->log) && block) [[unlikely]]
        obFreeDebug(ctx, block);
    shr_subpool_free(ctx->heap, block);
}

// --- Text --------------------------------------------------------------------------------------------------

char16_t* ob_dup_string_in_subpool(COB_THIS* ctx, const char16_t* text, ShrSubpool subpool) {
    const size_t size = (shr_str_length(text) + 1) * sizeof(char16_t);
    auto* copy = static_cast<char16_t*>(allocate(ctx, size, subpool));
    if (copy)
        std::memcpy(copy, text, size);
    return copy;
}

void rt_wcs_lower_n(char16_t* text, uint32_t count) {
    for (; count && *text; --count, ++text)
        *text = shr_lower_ascii(*text);
}

void rt_wcs_upper_n(char16_t* text, uint32_t count) {
    for (; count && *text; --count, ++text) {
        if (*text >= u'a' && *text <= u'z')
            *text -= u'a' - u'A';
    }
}

char16_t* rt_wcs_lower(char16_t* text) {
    rt_wcs_lower_n(text, UINT32_MAX);
    return text;
}

char16_t* rt_wcs_upper(char16_t* text) {
    rt_wcs_upper_n(text, UINT32_MAX);
    return text;
}

uint32_t rt_is_dbcs_lead_char(const char16_t* text) {
    const std::optional<std::string> bytes = shr_wide_to_bytes({text, 1}, shr_code_page());
    return bytes && shr_is_lead_byte(static_cast<uint8_t>(bytes->front()));
}

uint32_t rt_is_halfwidth_katakana(const char16_t* text) {
    return text && *text >= 0xFF61 && *text <= 0xFF9F;
}
