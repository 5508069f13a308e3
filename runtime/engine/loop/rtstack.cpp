// The evaluation stack: a range of addresses that is reserved once and gets memory as it is needed.
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "engine/instructions/sfappend.h"
#include "engine/instructions/sfhandler.h"
#include "engine/loop/rtengine.h"
#include "os/os_memory.h"

constexpr uint32_t STACK_LIMIT = 1 << 20; // slots
constexpr uint32_t STACK_STEP = 16 * OS_PAGE / sizeof(OB_VALUE_SLOT);

// Only addresses are reserved, and the capacity of 0 makes the first use grow the stack. As the
// base never moves while it grows, pointers to slots stay valid.
void ot_init_eval_stack(COB_THIS* ctx) {
    ctx->stack_base = static_cast<OB_VALUE_SLOT*>(os_memory_reserve(STACK_LIMIT * sizeof(OB_VALUE_SLOT)));
    ctx->stack_top = ctx->stack_base;
    ctx->stack_capacity = 0;
}

// Doesn't free what the slots hold; that is for `rt_cut_eval_stack` to do before.
void ot_free_eval_stack(COB_THIS* ctx) {
    if (ctx->stack_base)
        os_memory_release(ctx->stack_base, STACK_LIMIT * sizeof(OB_VALUE_SLOT));
    ctx->stack_base = ctx->stack_top = nullptr;
    ctx->stack_capacity = 0;
}

bool rt_grow_eval_stack(COB_THIS* ctx, uint32_t slots) {
    // Added in 64 bits, so that a large `slots` can't wrap around and pass as small.
    const uint64_t needed = uint64_t{rt_stack_depth(ctx)} + slots;
    if (needed <= ctx->stack_capacity)
        return true;
    if (!ctx->stack_base || needed > STACK_LIMIT)
        return false;
    // Rounded up to whole steps: with a step of 1024 slots, 1500 needed would make 2048. Only the
    // part beyond the old capacity is committed, and the capacity stays as it was if that fails.
    const auto capacity = static_cast<uint32_t>((needed + STACK_STEP - 1) / STACK_STEP * STACK_STEP);
    OB_VALUE_SLOT* end = ctx->stack_base + ctx->stack_capacity;
    if (!os_memory_commit(end, (capacity - ctx->stack_capacity) * sizeof(OB_VALUE_SLOT)))
        return false;
    ctx->stack_capacity = capacity;
    return true;
}

// Whether the slot has nothing that ends with it. Most have borrowed a value, or lead to a variable.
static bool owns_nothing(const OBDATA& node) {
    const uint8_t marks = node.slot.flags;
    if (marks & SF_SLOT_HOLDS_INSTANCE)
        return false;
    if (ot_in_own_room(&node))
        return true;
    if (node.is_packet())
        return !(marks & OB_SLOT_OWNS_PACKET);
    // An instance without holders lives only through this slot, so it counts as owned, unless the
    // slot is an lvalue.
    if (node.is_object())
        return marks & OB_SLOT_LVALUE || !node.instance || node.instance->holderCount();
    return marks & OB_SLOT_LVALUE || node.flags & OB_BORROWED || node.storage() != OB_KIND_POINTER;
}

void rt_discard_slot(COB_THIS* ctx, OB_VALUE_SLOT* slot) {
    if (!slot->node.value)
        return sf_clear(slot);
    sf_let_go(ctx, slot);
    // The slot is cleared before the value is freed, so that whoever looks through the stack
    // meanwhile doesn't find a value that is going away.
    OBDATA node = slot->node;
    sf_clear(slot);
    if (node.slot.flags & OB_SLOT_OWNS_PACKET)
        ot_free_refpak(ctx, node.packet);
    else if (!(node.slot.flags & OB_SLOT_LVALUE))
        ot_free_out_node(ctx, &node);
}

// Any value but an object without holders stays in the slot, even if the slot owns it.
void rt_discard_if_unheld(COB_THIS* ctx, OB_VALUE_SLOT* slot) {
    const OBDATA& node = slot->node;
    if (node.is_object() && node.instance && !node.instance->holderCount()) [[unlikely]]
        rt_discard_slot(ctx, slot);
}

// Goes from the top down: from five slots to depth 3, slot 4 goes before slot 3. Each is popped
// before it is discarded. A stack that is already that low is left as it is.
void rt_cut_eval_stack(COB_THIS* ctx, uint32_t depth) {
    for (const OB_VALUE_SLOT* end = ctx->stack_base + depth; ctx->stack_top > end;) {
        if (OB_VALUE_SLOT* slot = sf_pop(ctx); !owns_nothing(slot->node))
            rt_discard_slot(ctx, slot);
    }
}
