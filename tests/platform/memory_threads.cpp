// Memory, handles, tables and logs used by many threads at a time, and the allocator under load.
#include "os/os_handle.h"
#include "os/os_thread.h"
#include "shr/memory/shr_containers.h"
#include "shr/services/shr_log.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr uint32_t THREADS = 4;

// Returns after every thread has been joined, so the work may capture the caller's locals by
// reference and the caller may read the results without a lock.
void run_in_threads(const std::function<void(uint32_t)>& work) {
    std::vector<std::thread> threads;
    for (uint32_t number = 0; number < THREADS; ++number)
        threads.emplace_back(work, number);
    for (std::thread& thread : threads)
        thread.join();
}

// Allocates, resizes and frees at random; each block is filled with a value of its own that nobody else may
// disturb.
class Churn {
public:
    // The seed fixes the whole sequence of steps, so two instances with different seeds do
    // different things, yet each can be repeated. There is no destructor that frees: blocks still
    // live at the end belong to the heap.
    Churn(ShrHeap* heap, uint32_t seed) : heap_(heap), random_(seed) {
        for (ShrSubpool& subpool : subpools_)
            subpool = shr_subpool_create(heap);
    }

    // Each step picks one of the 500 slots and checks its bytes before touching it. A quarter of
    // the steps free the block, half resize it, and a quarter do nothing more, except that one in
    // a hundred of those replaces a whole sub-pool. That is one step in 400, or about five in a
    // run of 2000.
    void run(int steps) {
        for (int step = 0; step < steps; ++step) {
            Block& block = blocks_[random_() % std::size(blocks_)];
            check(block);
            switch (random_() % 4) {
            case 0:
                // The slot may be empty, so freeing null has to be harmless.
                shr_subpool_free(heap_, block.data);
                block = {};
                break;
            case 1:
                if (random_() % 100 == 0)
                    replace_subpool(random_() % std::size(subpools_));
                break;
            default: resize(block, random_size());
            }
        }
    }

    // A block resized to 0 bytes still has a pointer and counts as a block, though it adds nothing
    // to the bytes.
    uint32_t live_blocks() const {
        return static_cast<uint32_t>(
            std::ranges::count_if(blocks_, [](const Block& block) { return block.data; }));
    }
    uint64_t live_bytes() const {
        uint64_t bytes = 0;
        for (const Block& block : blocks_)
            bytes += block.size;
        return bytes;
    }

private:
    struct Block {
        uint8_t* data = nullptr;
        size_t size = 0;
        uint8_t fill = 0;
        // An index into subpools_, not the sub-pool's number, and it means something only while
        // data is set.
        size_t subpool = 0;
    };

    // Small sizes dominate: 95 in 100 draws use the limits 17 or 300, and the rest use any of the
    // four. So about 1.25% of the draws fall under the limit 70,000. A size is below its limit and
    // may be 0.
    size_t random_size() {
        const size_t limits[] = {17, 300, 4200, 70'000};
        return random_() % limits[random_() % 100 < 95 ? random_() % 2 : random_() % 4];
    }

    // An empty slot has a null pointer and size 0, so the range is empty and the check passes.
    void check(const Block& block) {
        ASSERT_TRUE(std::all_of(block.data, block.data + block.size,
                                [&](uint8_t byte) { return byte == block.fill; }));
    }

    void resize(Block& block, size_t size) {
        // Only a new block draws a sub-pool; one that exists keeps the index of the pool it was
        // made in.
        if (!block.data)
            block.subpool = random_() % std::size(subpools_);
        auto* data =
            static_cast<uint8_t*>(shr_subpool_realloc(heap_, block.data, size, subpools_[block.subpool]));
        ASSERT_NE(data, nullptr);
        ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % 16, 0u);
        block.data = data;
        // Only the bytes that survive the resize can be checked. Growing from 10 to 300 checks 10,
        // shrinking from 300 to 10 checks 10, and a new block checks none. The old fill must stay
        // in place until this is done.
        block.size = std::min(block.size, size);
        check(block);
        block.size = size;
        block.fill = static_cast<uint8_t>(random_());
        // Writing every byte makes an overlap visible: the other block would fail its own next
        // check.
        std::memset(data, block.fill, size);
    }

    // The blocks go together with their sub-pool, so their slots are cleared without freeing them.
    // Freeing them as well would release them twice.
    void replace_subpool(size_t index) {
        shr_subpool_destroy(heap_, subpools_[index]);
        subpools_[index] = shr_subpool_create(heap_);
        for (Block& block : blocks_) {
            if (block.data && block.subpool == index)
                block = {};
        }
    }

    ShrHeap* heap_;
    std::mt19937 random_;
    ShrSubpool subpools_[5];
    Block blocks_[500];
};

// While sessions use their heaps without a lock, reports and statistics look at them from another thread.
TEST(MemoryThreads, HeapsKeepBlocksApartAndCountThem) {
    // This heap is used by all the threads at once, whereas each of the others belongs to the one
    // thread that creates it.
    ShrHeap* shared = shr_heap_create_shared(0);
    std::atomic<bool> done = false;
    std::thread observer([&] {
        while (!done) {
            shr_memory_report_all();
            shr_get_memory_stats(nullptr);
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    });
    std::atomic<uint64_t> shared_bytes = 0;
    run_in_threads([&](uint32_t number) {
        ShrHeap* own = shr_heap_create(number * 10'000);
        // Seeds 0 to 3 go to the private heaps and 4 to 7 to the shared one, so all eight
        // sequences differ.
        Churn in_own(own, number);
        Churn in_shared(shared, number + THREADS);
        for (int round = 0; round < 20; ++round) {
            in_own.run(2000);
            in_shared.run(500);
            // Exact numbers can be demanded here because no other thread allocates from this heap.
            // The five sub-pools are those of the Churn; the base pool is not among them.
            const ShrMemoryStats stats = shr_get_memory_stats(own);
            ASSERT_EQ(stats.blocks, in_own.live_blocks());
            ASSERT_EQ(stats.in_use, in_own.live_bytes());
            ASSERT_EQ(stats.allocated, stats.in_use + stats.free);
            ASSERT_EQ(stats.subpools, 5u);
        }
        // The blocks in the shared heap stay live after the thread ends, so their sizes are summed
        // for the comparison below.
        shared_bytes += in_shared.live_bytes();
        shr_heap_destroy(own);
    });
    // The observer has to be stopped and joined before the shared heap is destroyed, and before
    // its std::thread goes out of scope, which would otherwise end the program.
    done = true;
    observer.join();
    EXPECT_EQ(shr_get_memory_stats(shared).in_use, shared_bytes);
    // A null heap asks for the sum over all heaps.
    EXPECT_EQ(shr_get_memory_stats(nullptr).in_use, shared_bytes) << "of the others nothing is left";
    shr_heap_destroy(shared);
}

TEST(MemoryThreads, HandlesAreUniqueWhileManyOpenAndClose) {
    // One list per thread, so that collecting needs no lock, which would slow the race being
    // tested.
    std::vector<OsHandle> opened[THREADS];
    run_in_threads([&](uint32_t number) {
        for (int i = 0; i < 20'000; ++i) {
            int object = i;
            const OsHandle handle = os_handle_open(OsHandleKind::Test, &object);
            ASSERT_EQ(os_handle_object(handle, OsHandleKind::Test), &object);
            ASSERT_EQ(os_handle_close(handle, OsHandleKind::Test), &object);
            opened[number].push_back(handle);
        }
    });
    std::set<OsHandle> all;
    for (const auto& handles : opened)
        all.insert(handles.begin(), handles.end());
    // The set drops duplicates. Every handle was closed at once, so 80,000 different values also
    // mean that none was given out again.
    EXPECT_EQ(all.size(), THREADS * 20'000u);
}

TEST(MemoryThreads, TablesCanBeSearchedByAll) {
    ShrHeap* heap = shr_heap_create(0);
    // The key points into the entry itself, so the entries must not move while they are in the
    // table. The vector therefore has its full size before the first insertion.
    const auto key = [](const void* entry, const void*) {
        return ShrKey{entry, sizeof(uint32_t)};
    };
    ShrHash* hash = shr_hash_create(heap, SHR_BASE_POOL, 0, key, nullptr);
    std::vector<uint32_t> numbers(1000);
    for (uint32_t i = 0; i < numbers.size(); ++i) {
        numbers[i] = i;
        shr_hash_insert(hash, &numbers[i]);
    }
    // The table is filled before the threads start and they only search it. Numbers from 1000 to
    // 1999 are not in it and must give null.
    run_in_threads([&](uint32_t) {
        for (uint32_t i = 0; i < 2000; ++i)
            ASSERT_EQ(shr_hash_lookup(hash, {&i, sizeof(i)}), i < 1000 ? &numbers[i] : nullptr);
    });
    shr_heap_destroy(heap);
}

TEST(MemoryThreads, LogLinesStayWhole) {
    // The process number keeps test runs that go on at the same time out of each other's file.
    const std::string path = testing::TempDir() + "log_threads" + std::to_string(getpid());
    ShrLog* log = shr_log_create();
    ASSERT_TRUE(shr_log_open(log, std::u16string(path.begin(), path.end()).c_str()));
    shr_log_set_category(log, 30, true);
    run_in_threads([&](uint32_t number) {
        // Each thread selects the log for itself, and lets go of it before the log is destroyed.
        shr_log_select(log);
        for (int i = 0; i < 500; ++i)
            shr_log_printf(30, u"thread %lu line %ld", number, i);
        shr_log_select(nullptr);
    });
    shr_log_destroy(log);

    std::ifstream file(path);
    std::map<uint32_t, int> lines;
    for (std::string line; std::getline(file, line);) {
        uint32_t number = 0;
        int index = 0;
        ASSERT_EQ(std::sscanf(line.c_str(), "  30  thread %u line %d", &number, &index), 2) << line;
        // The count for a thread starts at 0 and grows with each line, so this demands 0, 1, 2 and
        // so on within a thread, while the threads may interleave as they like.
        ASSERT_EQ(index, lines[number]++) << line;
    }
    EXPECT_EQ(lines.size(), THREADS);
    for (const auto& [number, count] : lines)
        EXPECT_EQ(count, 500);
    std::remove(path.c_str());
}

TEST(MemoryThreads, ThreadsEndInReverseOrder) {
    static std::vector<int> order;
    uint32_t id = 0;
    std::thread([&id] {
        id = os_thread_id();
        // Static, because the handlers run after the thread's function has returned and its locals
        // are gone.
        static int numbers[] = {1, 2, 3};
        const auto note = [](void* data) {
            order.push_back(*static_cast<int*>(data));
        };
        os_at_thread_end(note, &numbers[0]);
        // This handler registers another one while the thread is already ending. The late one must
        // run before those still waiting: 3 is noted first, then 2 by the late handler, then 1.
        os_at_thread_end(
            [](void* data) {
                os_at_thread_end([](void* late) { order.push_back(*static_cast<int*>(late)); }, data);
            },
            &numbers[1]);
        os_at_thread_end(note, &numbers[2]);
    }).join();
    EXPECT_EQ(order, (std::vector{3, 2, 1}));
    EXPECT_NE(id, 0u);
    EXPECT_NE(id, os_thread_id());
}

} // namespace
