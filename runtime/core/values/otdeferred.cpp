/*
 * Puts off freeing data that a slot of the evaluation stack still refers to. ot_defer_if_borrowed
 * scans the stack and, on a hit, keeps a copy of the cell in the list at ctx->deferred; the caller
 * must then leave the data alone. ot_release_deferred goes through the list later, frees what no
 * slot refers to now and keeps the rest.
 */
#include "core/values/otdeferred.h"

#include "classes/calls/obstackindex.h"
#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"

#include <algorithm>
#include <utility>

struct RT_DEFERRED {
    OBDATA node;
    RT_DEFERRED* next;
    uint32_t count; // with those that follow
};

namespace {

constexpr uint32_t RELEASE_INTERVAL = 256; // for a block that runs long

// Whether `test` holds for one of the runs of cells in which the array's elements lie.
bool any_run(const OB_NARRAY* array, auto test) {
    if (array->kind == OB_NARRAY_STATIC)
        return test(ob_narray_cell(array, 0), array->count);
    for (uint32_t block = 0; block < array->dynamic->numBlocks; ++block) {
        if (test(ob_narray_cell(array, ob_block_start(block)), ob_block_size(block)))
            return true;
    }
    return false;
}

bool has_element(const OB_NARRAY* array, const OBDATA* cell) {
    // Elements can lie in several separate blocks, so the address is compared with the bounds of
    // one run after another.
    return any_run(array,
                   [=](const OBDATA* cells, size_t count) { return cell >= cells && cell < cells + count; });
}

// The cell that the slot is about to assign to.
const OBDATA* target_of(const OBDATA& slot) {
    if (!(slot.slot.flags & OB_SLOT_LVALUE) || !slot.value)
        return nullptr;
    if (!slot.is_packet())
        return slot.cell;
    // A packet is followed just when the slot owns it and it refers to a cell; other packets name
    // no target here.
    return slot.slot.flags & OB_SLOT_OWNS_PACKET && slot.packet->kind == OB_REFPAK_CELL ? slot.packet->cell
                                                                                        : nullptr;
}

} // namespace

bool ot_is_borrowed(COB_THIS* ctx, const OBDATA* node) {
    OB_VALUE_SLOT* first = ob_search_stacks(ctx, node->data).slot;
    const auto may_have_target = [&](const OBDATA* cells, size_t count) {
        return ob_search_stacks(ctx, cells, count * sizeof *cells).slot < first;
    };
    // The search by the array's address may start too high for slots that point to its elements,
    // which lie at other addresses. If a run of cells could be referred to from further down, the
    // whole stack is scanned.
    if (first != ctx->stack_base && node->is_array() && any_run(node->array, may_have_target))
        first = ctx->stack_base;
    const auto has_it = [=, value = node->value](const OB_VALUE_SLOT& slot) {
        // The cell being freed may itself be a slot and mustn't count as its own borrower.
        return slot.node.value == value && &slot.node != node;
    };
    if (!node->is_array())
        return std::any_of(first, ctx->stack_top, has_it);
    // An array is also in use when a slot is about to assign to one of its elements, though that
    // slot doesn't hold the array's address.
    return std::any_of(first, ctx->stack_top, [&](const OB_VALUE_SLOT& slot) {
        const OBDATA* target = target_of(slot.node);
        return has_it(slot) || (target && has_element(node->array, target));
    });
}

namespace {

void keep(COB_THIS* ctx, RT_DEFERRED* entry) {
    entry->count = ctx->deferred ? ctx->deferred->count + 1 : 1;
    entry->next = std::exchange(ctx->deferred, entry);
}

// What a slot owns is lent only to the call that it is an argument of, and freed after that.
bool is_temporary(const COB_THIS* ctx, const OBDATA* node) {
    return !node->is_array() && ot_lies_on_stack(ctx, node);
}

} // namespace

bool ot_defer_if_borrowed(COB_THIS* ctx, const OBDATA* node) {
    if (!ctx->run || is_temporary(ctx, node) || !ot_is_borrowed(ctx, node))
        return false;
    // Without memory for the entry the data stays until the session ends.
    if (auto* entry = shr_new_record<RT_DEFERRED>(ctx->heap, ctx->lvalue_subpool)) {
        entry->node = *node;
        keep(ctx, entry);
        // Releasing recounts what it keeps. If all 256 entries are still borrowed, the next pass
        // comes at 512, so the list isn't rescanned with each new entry.
        if (entry->count % RELEASE_INTERVAL == 0)
            ot_release_deferred(ctx);
    }
    return true;
}

bool ot_may_be_borrowed(const COB_THIS* ctx) {
    constexpr ptrdiff_t FEW_SLOTS = 64;
    if (!ctx->run)
        return false;
    // A cheap estimate: beyond 64 slots it says yes without looking, since a scan would cost more.
    return ctx->stack_top - ctx->stack_base > FEW_SLOTS ||
           std::any_of(ctx->stack_base, ctx->stack_top,
                       [](const OB_VALUE_SLOT& slot) { return slot.node.flags & OB_BORROWED; });
}

void ot_release_deferred(COB_THIS* ctx) {
    // The list is detached first, so entries kept or added during the pass go to a new list and
    // aren't visited again.
    RT_DEFERRED* next = std::exchange(ctx->deferred, nullptr);
    while (RT_DEFERRED* entry = next) {
        // Read before keep, which overwrites the entry's link.
        next = entry->next;
        if (ot_is_borrowed(ctx, &entry->node)) {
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
