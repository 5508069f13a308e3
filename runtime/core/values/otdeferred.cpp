#include "core/values/otdeferred.h"

#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"

#include <algorithm>
#include <utility>

struct RT_DEFERRED {
    OBDATA node;
    RT_DEFERRED* next;
    uint32_t count; // with those that follow
};

namespace {

constexpr uint32_t RELEASE_INTERVAL = 256; // for a block that runs long

bool has_element(const OB_NARRAY* array, const OBDATA* cell) {
    if (array->kind == OB_NARRAY_STATIC)
        return cell >= ob_narray_cell(array, 0) && cell < ob_narray_cell(array, array->count);
    for (uint32_t block = 0; block < array->dynamic->numBlocks; ++block) {
        const OBDATA* cells = ob_narray_cell(array, ob_block_start(block));
        if (cell >= cells && cell < cells + ob_block_size(block))
            return true;
    }
    return false;
}

// The cell that the slot is about to assign to.
const OBDATA* target_of(const OBDATA& slot) {
    if (!(slot.slot.flags & OB_SLOT_LVALUE) || !slot.value)
        return nullptr;
    if (!slot.is_packet())
        return slot.cell;
    return slot.slot.flags & OB_SLOT_OWNS_PACKET && slot.packet->kind == OB_REFPAK_CELL ? slot.packet->cell
                                                                                        : nullptr;
}

bool is_borrowed(const COB_THIS* ctx, const OBDATA* node) {
    return std::any_of(ctx->stack_base, ctx->stack_top, [&](const OB_VALUE_SLOT& slot) {
        if (slot.node.value == node->value)
            return &slot.node != node;
        const OBDATA* target = node->is_array() ? target_of(slot.node) : nullptr;
        return target && has_element(node->array, target);
    });
}

void keep(COB_THIS* ctx, RT_DEFERRED* entry) {
    entry->count = ctx->deferred ? ctx->deferred->count + 1 : 1;
    entry->next = std::exchange(ctx->deferred, entry);
}

} // namespace

bool ot_defer_if_borrowed(COB_THIS* ctx, const OBDATA* node) {
    if (!ctx->run || !is_borrowed(ctx, node))
        return false;
    // Without memory for the entry the data stays until the session ends.
    if (auto* entry = shr_new_record<RT_DEFERRED>(ctx->heap, ctx->lvalue_subpool)) {
        entry->node = *node;
        keep(ctx, entry);
        if (entry->count % RELEASE_INTERVAL == 0)
            ot_release_deferred(ctx);
    }
    return true;
}

void ot_release_deferred(COB_THIS* ctx) {
    RT_DEFERRED* next = std::exchange(ctx->deferred, nullptr);
    while (RT_DEFERRED* entry = next) {
        next = entry->next;
        if (is_borrowed(ctx, &entry->node)) {
            keep(ctx, entry);
            continue;
        }
        if (entry->node.is_array())
            ob_free_array_nodes(ctx, entry->node.array);
        else
            ob_free_memory(ctx, entry->node.data);
        shr_subpool_free(ctx->heap, entry);
    }
}
