// What one thread sees of heaps. The allocator's own bookkeeping is put to work in memory_threads.cpp, which
// is also built without the address sanitizer.
#include "os/os_handle.h"
#include "shr/memory/shr_memory.h"
#include "shr/services/shr_log.h"

#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <thread>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace {

// This is 2 GiB, one more than a signed 32-bit integer can hold.
constexpr size_t TOO_MUCH = 0x80000000;

// Each test gets a fresh heap of its own. The destructor destroys it even when an assertion ended
// the test early, so tests may leave blocks in it without freeing them.
class Memory : public testing::Test {
protected:
    ShrHeap* heap = shr_heap_create(0);

    ~Memory() override { shr_heap_destroy(heap); }

    // Counts the blocks of this heap whatever sub-pool they are in, which is how the tests tell
    // where a block was really made.
    uint32_t live_blocks() const { return shr_get_memory_stats(heap).blocks; }
};

TEST_F(Memory, WhatCannotBeHadIsNullAndLeavesTheOldBlock) {
    EXPECT_EQ(shr_subpool_alloc(heap, TOO_MUCH, SHR_BASE_POOL), nullptr);
    // SIZE_MAX / 8 is 2^61 - 1, so the count is 2^61 + 1 and eight times that is 2^64 + 8. A plain
    // multiplication would hand out a tiny block for a huge array.
    EXPECT_EQ(shr_alloc_array<uint64_t>(heap, SIZE_MAX / 8 + 2, SHR_BASE_POOL), nullptr); // wraps to 8 bytes
    EXPECT_EQ(shr_mem_new(TOO_MUCH), nullptr);

    auto* text = static_cast<char*>(shr_subpool_alloc(heap, 6, SHR_BASE_POOL));
    std::strcpy(text, "stays");
    // The result must not replace the pointer here: on failure it is null, and the old block would
    // be lost though it is still owned.
    EXPECT_EQ(shr_subpool_realloc(heap, text, TOO_MUCH, SHR_BASE_POOL), nullptr);
    EXPECT_STREQ(text, "stays");

    // Given no old block, renewing works as a first allocation.
    auto* plain = static_cast<char*>(shr_mem_renew(nullptr, 6));
    std::strcpy(plain, "stays");
    EXPECT_EQ(shr_mem_renew(plain, TOO_MUCH), nullptr);
    EXPECT_STREQ(plain, "stays");
    plain = static_cast<char*>(shr_mem_renew(plain, 0)); // an empty block is still a block
    EXPECT_NE(plain, nullptr);
    shr_mem_delete(plain);
}

TEST_F(Memory, SubpoolsAreKnownByTheirNumberAlone) {
    ShrHeap* other = shr_heap_create(0);
    const ShrSubpool subpool = shr_subpool_create(heap);
    // The call names one heap and a sub-pool of another. The block is counted where the sub-pool
    // lives.
    void* block = shr_subpool_alloc(other, 10, subpool);
    EXPECT_EQ(live_blocks(), 1u) << "the number decides, not the heap";

    // A block stays where it was made, whatever the call says.
    block = shr_subpool_realloc(other, block, 100'000, SHR_BASE_POOL);
    void* kept = shr_subpool_alloc(heap, 10, SHR_BASE_POOL);
    EXPECT_EQ(live_blocks(), 2u);
    // Destroying the sub-pool takes the resized block with it and leaves the one in the base pool.
    // Had resizing moved the block to the pool named in that call, this step would not have
    // lowered the count from 2 to 1.
    shr_subpool_destroy(heap, subpool);
    EXPECT_EQ(live_blocks(), 1u);
    // A number whose sub-pool is gone gives null instead of falling back on the base pool, and
    // destroying it a second time changes nothing.
    EXPECT_EQ(shr_subpool_alloc(heap, 10, subpool), nullptr);
    shr_subpool_destroy(heap, subpool);

    shr_subpool_destroy(heap, SHR_BASE_POOL);
    EXPECT_EQ(live_blocks(), 1u) << "the base pool stays";
    shr_subpool_free(heap, kept);
    shr_heap_destroy(other);
}

TEST_F(Memory, NumbersDoNotComeBack) {
    std::set<ShrSubpool> seen;
    // Each sub-pool is destroyed before the next is created, which gives the allocator every
    // chance to hand out a freed number again.
    for (int i = 0; i < 3000; ++i) {
        const ShrSubpool subpool = shr_subpool_create(heap);
        EXPECT_TRUE(seen.insert(subpool).second);
        shr_subpool_destroy(heap, subpool);
    }
}

TEST(Handles, OpenOnlyToTheirKind) {
    int object = 0;
    const OsHandle handle = os_handle_open(OsHandleKind::Test, &object);
    EXPECT_GE(handle, 0x10000u);
    EXPECT_EQ(os_handle_object(handle, OsHandleKind::Test), &object);
    EXPECT_EQ(os_handle_object(handle, OsHandleKind::Subpool), nullptr);
    EXPECT_EQ(os_handle_object(OS_NO_HANDLE, OsHandleKind::None), nullptr);
    // Closing with the wrong kind returns null and leaves the handle open, as the next call shows
    // by still getting the object.
    EXPECT_EQ(os_handle_close(handle, OsHandleKind::Subpool), nullptr);
    EXPECT_EQ(os_handle_close(handle, OsHandleKind::Test), &object);
    EXPECT_EQ(os_handle_close(handle, OsHandleKind::Test), nullptr);
    EXPECT_EQ(os_handle_object(handle, OsHandleKind::Test), nullptr);
}

TEST_F(Memory, ReportsTellTheBlocksOfAGenerationThatStillLive) {
    // The writer gets a bare pointer to this vector, so the vector has to outlive the log, which
    // is destroyed at the end of the test.
    std::vector<std::u16string> lines;
    ShrLog* log = shr_log_create();
    shr_log_open_writer(
        log,
        [](uint32_t, const char16_t* line, void* data) {
            static_cast<std::vector<std::u16string>*>(data)->emplace_back(line);
        },
        &lines);
    shr_log_set_category(log, 7, true);
    shr_log_select(log);

    void* older = shr_subpool_alloc(heap, 11, SHR_BASE_POOL);
    // Blocks made from here on carry this number. The 11-byte block came before it and keeps its
    // older generation even after it grows to 5000 bytes, so the first report leaves it out.
    const uint32_t generation = shr_memory_next_generation();
    older = shr_subpool_realloc(heap, older, 5000, SHR_BASE_POOL); // growing makes nothing new
    shr_heap_set_label(heap, u"Test");
    const ShrSubpool subpool = shr_subpool_create(heap);
    const void* small = shr_subpool_alloc(heap, 22, subpool);
    const void* large = shr_subpool_alloc(heap, 6000, subpool);
    // Freed before the report, this block must show up neither in the lines nor in the total.
    shr_subpool_free(heap, shr_subpool_alloc(heap, 33, subpool));
    shr_memory_report_since(generation);

    const auto line_of = [&](const void* block, uint32_t size) {
        return shr_format(u"  Addr = %#08lX, Len = %6lu, Generation = %lu", block, size, generation);
    };
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_EQ(lines[0], shr_format(u"Heap \"Test\", sub-pool %lu \"\"", subpool));
    // The order of blocks within a sub-pool is not promised, so the two lines are compared as a
    // set.
    EXPECT_EQ((std::set{lines[1], lines[2]}), (std::set{line_of(small, 22), line_of(large, 6000)}));
    EXPECT_EQ(lines[3], shr_format(u"Blocks since generation %lu: 2, 6022 bytes", generation));

    lines.clear();
    shr_memory_report_all();
    // The older block now counts too: 22 + 6000 + 5000 = 11022 bytes in 3 blocks. The total is the
    // last line, whatever number of lines precede it.
    EXPECT_EQ(lines.back(), u"Blocks since generation 0: 3, 11022 bytes");
    shr_log_destroy(log);
}

#ifdef __SANITIZE_ADDRESS__
TEST_F(Memory, TheSanitizerSeesEachBlock) {
    // Volatile keeps the compiler from dropping the bad writes below, whose results nobody reads.
    auto* block = static_cast<volatile char*>(shr_subpool_alloc(heap, 20, SHR_BASE_POOL));
    // Index 20 is the first byte past the block. Each death test runs its statement in a child
    // process, so the block is still whole here for the next one.
    EXPECT_DEATH(block[20] = 1, "heap-buffer-overflow");
    EXPECT_DEATH(
        {
            shr_subpool_free(heap, const_cast<char*>(block));
            block[0] = 1;
        },
        "heap-use-after-free");
    EXPECT_DEATH(
        {
            shr_subpool_destroy(heap, SHR_BASE_POOL);
            shr_heap_destroy(heap);
            block[0] = 1;
        },
        "heap-use-after-free");
}

TEST(MemoryLeaks, AreHeapsThatNobodyDestroyed) {
    uintptr_t hidden = 0;
    // The leak checker searches memory for pointers. The address is kept with its bits inverted,
    // and the thread's stack and registers, which may hold plain copies, are gone after the join.
    std::thread([&hidden] {
        ShrHeap* heap = shr_heap_create(0);
        shr_subpool_alloc(heap, 100, shr_subpool_create(heap));
        hidden = ~reinterpret_cast<uintptr_t>(heap);
    }).join();
    EXPECT_TRUE(__lsan_do_recoverable_leak_check());
    // Inverting again gives the real address back. Once the heap is destroyed, the second check
    // must find nothing.
    shr_heap_destroy(reinterpret_cast<ShrHeap*>(~hidden));
    EXPECT_FALSE(__lsan_do_recoverable_leak_check());
}
#endif

} // namespace
