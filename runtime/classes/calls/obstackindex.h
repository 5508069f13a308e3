// Freeing a text or ending an instance must know whether the session's stacks still refer to it. So that this
// takes no longer as calls nest, what the deeper calls have on the stacks is indexed: it can't change until
// the calls above them have returned. A shallow stack has no index.
#pragma once

#include "classes/calls/obrtstack.h"

// A search has to look at these and all above them.
struct OB_STACK_SEARCH {
    OB_VALUE_SLOT* slot;
    OB_RTINST_FRAME* frame; // null when there is none
};

OB_STACK_SEARCH ob_search_indexed_stacks(COB_THIS* ctx, const void* address, size_t size);

// For a reference to the address, or to one of the bytes from there on.
inline OB_STACK_SEARCH ob_search_stacks(COB_THIS* ctx, const void* address, size_t size = 1) {
    constexpr uint32_t SHALLOW = 24;
    const OB_RTINST_STACK* stack = ctx->rtinst_stack;
    if (stack && stack->unused->number > SHALLOW) [[unlikely]]
        return ob_search_indexed_stacks(ctx, address, size);
    return {ctx->stack_base, stack ? stack->first : nullptr};
}

void ob_shorten_stack_index(OB_RTINST_STACK* stack); // when `unused` has come below `index_limit`
void ob_free_stack_index(OB_RTINST_STACK* stack);
