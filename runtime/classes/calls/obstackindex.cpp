#include "classes/calls/obstackindex.h"

#include "engine/calls/rtroutine.h"

#include <set>
#include <vector>

// It covers the frames below `boundary`, and the slots that lay on the stack when that frame's call began.
struct OB_STACK_INDEX {
    // So many frames stay between the boundary and the top when the index changes, and at least half of them
    // always. A call changes only its own frame and arguments, and the result of the one below.
    static constexpr uint32_t MARGIN = 8;

    explicit OB_STACK_INDEX(const OB_STACK_SEARCH& all) : levels{{all, 0}} {}

    struct Level {
        OB_STACK_SEARCH boundary;
        size_t entries;
    };

    // Tells at once of most addresses that they aren't there: counts those in each stretch of memory.
    static constexpr uint32_t STRETCH_BITS = 8, COUNTERS = 1 << 15;
    static constexpr uint64_t stretch(uint64_t address) { return address >> STRETCH_BITS; }
    uint32_t& counter(uint64_t stretch) { return counters[(stretch ^ stretch >> 15) % COUNTERS]; }
    bool may_have(uint64_t first, size_t size) {
        uint64_t at = stretch(first);
        const uint64_t last = stretch(first + size - 1);
        while (at != last && !counter(at))
            ++at;
        return counter(at);
    }

    std::vector<uint32_t> counters = std::vector<uint32_t>(COUNTERS);
    std::multiset<uint64_t> addresses;
    std::vector<std::multiset<uint64_t>::iterator> entries; // in the order of the stacks
    std::vector<Level> levels;                              // one for each boundary that it has had

    OB_STACK_SEARCH boundary() const { return levels.back().boundary; }

    void add(const OBDATA& cell) {
        if (cell.slot.flags & OB_SLOT_OWNS_PACKET && cell.is_packet() && cell.packet)
            add(cell.packet->cell);
        add(cell.data);
    }
    void add(const void* address) {
        entries.push_back(addresses.insert(reinterpret_cast<uint64_t>(address)));
        ++counter(stretch(reinterpret_cast<uint64_t>(address)));
    }

    void grow() {
        auto [slot, frame] = boundary();
        add(frame->instance);
        add(frame->result.node.data);
        frame = frame->next;
        for (; slot < frame->stack_top; ++slot)
            add(slot->node);
        levels.push_back({{slot, frame}, entries.size()});
    }

    void shrink() {
        levels.pop_back();
        for (; entries.size() > levels.back().entries; entries.pop_back()) {
            --counter(stretch(*entries.back()));
            addresses.erase(entries.back());
        }
    }

    uint32_t limit() const { return levels.size() > 1 ? boundary().frame->number + MARGIN / 2 : 0; }
};

OB_STACK_SEARCH ob_search_indexed_stacks(COB_THIS* ctx, const void* address, size_t size) {
    OB_RTINST_STACK* stack = ctx->rtinst_stack;
    const OB_STACK_SEARCH all = {ctx->stack_base, stack->first};
    if (ctx->code_kind == RT_MACHINE_CODE) // Such code has cells of its own, which change from afar.
        return all;
    if (!stack->index)
        stack->index = new OB_STACK_INDEX(all);
    OB_STACK_INDEX& index = *stack->index;
    while (index.boundary().frame->number + OB_STACK_INDEX::MARGIN < stack->unused->number)
        index.grow();
    stack->index_limit = index.limit();
    if (index.boundary().slot > ctx->stack_top) { // The run has been ended under its calls.
        ob_free_stack_index(stack);
        return all;
    }
    const auto first = reinterpret_cast<uint64_t>(address);
    if (!size || !index.may_have(first, size)) [[likely]]
        return index.boundary();
    const auto found = index.addresses.lower_bound(first);
    return found != index.addresses.end() && *found - first < size ? all : index.boundary();
}

void ob_shorten_stack_index(OB_RTINST_STACK* stack) {
    OB_STACK_INDEX& index = *stack->index;
    while (index.levels.size() > 1 &&
           index.boundary().frame->number + OB_STACK_INDEX::MARGIN > stack->unused->number)
        index.shrink();
    stack->index_limit = index.limit();
}

void ob_free_stack_index(OB_RTINST_STACK* stack) {
    delete stack->index;
    stack->index = nullptr;
    stack->index_limit = 0;
}
