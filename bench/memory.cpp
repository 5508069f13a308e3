// Sub-pools against malloc, and look-up in hash tables of different sizes.
#include "shr/memory/shr_containers.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace {

// Compares two allocators under three patterns of use, then times a short-lived sub-pool and
// look-ups in a hash table. Malloc and Subpool offer the same take and free, so each pattern is
// one template that runs on either. The patterns give back their blocks before the allocator goes
// out of scope.
struct Malloc {
    void* take(size_t size) { return std::malloc(size); }
    void free(void* block) { std::free(block); }
};

struct Subpool {
    ShrHeap* heap = shr_heap_create(0);
    // Uses the heap, so it must stay declared after it.
    ShrSubpool subpool = shr_subpool_create(heap);

    ~Subpool() { shr_heap_destroy(heap); }
    void* take(size_t size) { return shr_subpool_alloc(heap, size, subpool); }
    void free(void* block) { shr_subpool_free(heap, block); }
};

// One block at a time, as for a temporary value.
template <class Allocator>
void one_block(benchmark::State& state) {
    Allocator allocator;
    const auto size = static_cast<size_t>(state.range());
    for (auto _ : state) {
        void* block = allocator.take(size);
        // Makes the block count as used, or the compiler might drop the allocation and its release
        // together.
        benchmark::DoNotOptimize(block);
        allocator.free(block);
    }
}

// A thousand blocks, then all freed.
template <class Allocator>
void thousand_blocks(benchmark::State& state) {
    Allocator allocator;
    const auto size = static_cast<size_t>(state.range());
    std::vector<void*> blocks(1000);
    for (auto _ : state) {
        for (void*& block : blocks)
            benchmark::DoNotOptimize(block = allocator.take(size));
        for (void* block : blocks)
            allocator.free(block);
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}

// Ten thousand live blocks, mostly short texts, replaced in random order.
template <class Allocator>
void mixed_blocks(benchmark::State& state) {
    struct Step {
        uint32_t index;
        uint32_t size;
    };
    Allocator allocator;
    // The fixed seed gives both allocators the same steps. About seven sizes in eight lie between
    // 8 and 127 bytes, and the others between 8 and 2007.
    std::mt19937 random(1);
    std::vector<void*> blocks(10'000);
    std::vector<Step> steps(100'000);
    for (Step& step : steps)
        step = {static_cast<uint32_t>(random() % blocks.size()),
                static_cast<uint32_t>(8 + random() % (random() % 8 ? 120 : 2000))};
    for (auto _ : state) {
        for (const Step& step : steps) {
            // The slots start null, so the first visit to each one frees a null pointer, which
            // both allocators must accept.
            allocator.free(blocks[step.index]);
            blocks[step.index] = allocator.take(step.size);
        }
    }
    for (void* block : blocks)
        allocator.free(block);
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(steps.size()));
}

#define AGAINST_MALLOC(pattern)                                                                              \
    BENCHMARK(pattern<Subpool>)->Arg(16)->Arg(64)->Arg(256)->Arg(2048)->Arg(16384);                          \
    BENCHMARK(pattern<Malloc>)->Arg(16)->Arg(64)->Arg(256)->Arg(2048)->Arg(16384)
AGAINST_MALLOC(one_block);
AGAINST_MALLOC(thousand_blocks);
BENCHMARK(mixed_blocks<Subpool>);
BENCHMARK(mixed_blocks<Malloc>);

// What loading and releasing a class library costs beside its contents.
void short_subpool(benchmark::State& state) {
    ShrHeap* heap = shr_heap_create(0);
    for (auto _ : state) {
        const ShrSubpool subpool = shr_subpool_create(heap);
        benchmark::DoNotOptimize(shr_subpool_alloc(heap, 100, subpool));
        // The block has not been freed by itself, so the pool is destroyed with it still
        // allocated.
        shr_subpool_destroy(heap, subpool);
    }
    shr_heap_destroy(heap);
}
BENCHMARK(short_subpool);

void hash_lookup(benchmark::State& state) {
    std::mt19937 random(1);
    std::vector<std::u16string> names(static_cast<size_t>(state.range()));
    for (size_t i = 0; i < names.size(); ++i) {
        const std::string digits = std::to_string(i);
        names[i] = u"of_get_" + std::u16string(digits.begin(), digits.end());
    }
    ShrHeap* heap = shr_heap_create(0);
    // Gives the table the key of a stored string. A look-up must make its key with shr_text_key
    // too, or it would not match.
    const auto key = [](const void* entry, const void*) {
        return shr_text_key(static_cast<const std::u16string*>(entry)->c_str());
    };
    ShrHash* hash = shr_hash_create(heap, SHR_BASE_POOL, 0, key, nullptr);
    // The addresses of the strings go in, so names must not be resized from here on.
    for (std::u16string& name : names)
        shr_hash_insert(hash, &name);

    // Choosing 4096 names beforehand keeps the random numbers out of the timing, while making the
    // key from the text stays in it.
    std::vector<std::u16string> wanted(4096);
    for (std::u16string& name : wanted)
        name = names[random() % names.size()];
    size_t next = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(shr_hash_lookup(hash, shr_text_key(wanted[next++ % wanted.size()].c_str())));
    shr_heap_destroy(heap);
}
BENCHMARK(hash_lookup)->Arg(100)->Arg(10'000)->Arg(1'000'000);

} // namespace
