// Lists and arrays are sorted by one merge sort over chained nodes. Merging asks for each answer once and
// trusts none, so that a comparison may answer as it likes.
#include "shr/memory/shr_containers.h"

#include <cstring>
#include <memory>

// Merges two sorted chains. Among equals those of the first come first.
static ShrListNode* merge(ShrListNode* a, ShrListNode* b, ShrCompare compare, void* data) {
    ShrListNode* merged;
    ShrListNode** end = &merged;
    while (a && b) {
        ShrListNode*& smaller = compare(b->element, a->element, data) < 0 ? b : a;
        *end = smaller;
        end = &smaller->next;
        smaller = smaller->next;
    }
    *end = a ? a : b;
    return merged;
}

// Sorts a chain by its `next` links and returns its first node.
static ShrListNode* sort_chain(ShrListNode* first, ShrCompare compare, void* data) {
    ShrListNode* runs[32] = {}; // sorted chains of 2^index nodes, the later in the chain the shorter
    while (first) {
        ShrListNode* run = first;
        first = first->next;
        run->next = nullptr;
        uint32_t index = 0;
        for (; runs[index]; ++index) {
            run = merge(runs[index], run, compare, data);
            runs[index] = nullptr;
        }
        runs[index] = run;
    }
    ShrListNode* sorted = nullptr;
    for (ShrListNode* run : runs)
        sorted = merge(run, sorted, compare, data);
    return sorted;
}

void shr_list_sort(ShrList* list, ShrCompare compare, void* data) {
    list->first = sort_chain(list->first, compare, data);
    ShrListNode* previous = nullptr;
    for (ShrListNode* node = list->first; node; node = node->next) {
        node->previous = previous;
        previous = node;
    }
    list->last = previous;
}

bool shr_sort(void* elements, uint32_t count, uint32_t element_size, ShrCompare compare, void* data) {
    if (count < 2)
        return true;
    using Memory = std::unique_ptr<void, decltype(&shr_mem_delete)>;
    const size_t size = element_size;
    const Memory nodes(shr_mem_new(count * sizeof(ShrListNode)), shr_mem_delete);
    const Memory sorted(shr_mem_new(count * size), shr_mem_delete);
    if (!nodes || !sorted)
        return false;

    auto* chain = static_cast<ShrListNode*>(nodes.get());
    auto* bytes = static_cast<uint8_t*>(elements);
    for (uint32_t i = 0; i < count; ++i)
        chain[i] = {nullptr, i + 1 < count ? &chain[i + 1] : nullptr, bytes + i * size};
    auto* place = static_cast<uint8_t*>(sorted.get());
    for (const ShrListNode* node = sort_chain(chain, compare, data); node; node = node->next) {
        std::memcpy(place, node->element, size);
        place += size;
    }
    std::memcpy(elements, sorted.get(), count * size);
    return true;
}
