// Lists that queries hand to their callers: one block, which the caller frees.
#pragma once

#include "kx_context.h"

#include <algorithm>
#include <vector>

// Null with a count of 0 for an empty list, and without memory.
template <class T>
T* ob_result_list(COB_THIS* ctx, const std::vector<T>& items, uint32_t* count, ShrSubpool subpool) {
    T* list = items.empty() ? nullptr : shr_alloc_array<T>(ctx->heap, items.size(), subpool);
    if (list)
        std::ranges::copy(items, list);
    *count = list ? static_cast<uint32_t>(items.size()) : 0;
    return list;
}

template <class T>
T* ob_result_list(COB_THIS* ctx, const std::vector<T>& items, uint32_t* count) {
    return ob_result_list(ctx, items, count, ctx->info_subpool);
}
