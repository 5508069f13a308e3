/*
 * Lets two threads, each with a session of its own, search one table whose symtab has been
 * removed, so that both may try to build it at once.
 */
#include "support/bare_session.h"

#include <barrier>
#include <thread>

// Sessions that share a group may be the first to look for one of its names at the same moment.
TEST(SymbolThreads, FindNamesInATableBuiltAtThatMoment) {
    constexpr uint32_t NAMES = 200;
    constexpr int THREADS = 2;
    BareSession owner;
    ShrHeap* const heap = shr_heap_create_shared(0);
    const ShrSubpool subpool = shr_subpool_create(heap);
    const auto name = [](uint32_t i) {
        // Ids 0 and 1 are both n0, ids 2 and 3 both n1, so a search for an even i finds i and then
        // i + 1.
        return std::u16string{u'n', static_cast<char16_t>(u'0' + i / 2)};
    };

    for (int round = 0; round < 50; ++round) {
        LookSymTable table;
        ASSERT_TRUE(ob_init_looksym(owner.ctx, &table, 8, 16, 50, subpool));
        for (uint32_t i = 0; i < NAMES; ++i) // each name twice
            ob_dup_looksym_declare(owner.ctx, &table, name(i).c_str(), nullptr);
        ob_del_symtab(owner.ctx, table.symtab.exchange(nullptr)); // as in a table just read

        // Holds both threads until their sessions are ready, so that the first searches meet.
        std::barrier start(THREADS);
        std::atomic<uint32_t> wrong = 0;
        const auto look = [&] {
            BareSession session;
            session.context.mode = OB_MODE_RUN;
            start.arrive_and_wait();
            for (uint32_t i = 0; i < NAMES; i += 2) {
                const uint32_t id = ob_looksym_reference(session.ctx, &table, name(i).c_str());
                wrong += id != i || ob_looksym_next_reference(session.ctx, &table, id) != i + 1;
            }
        };
        std::thread other(look);
        look();
        other.join();
        EXPECT_EQ(wrong, 0u);
        ob_del_looksym(owner.ctx, &table);
    }
    // A symtab built by both threads and kept by only one would leave blocks here.
    EXPECT_EQ(shr_get_memory_stats(heap).blocks, 0u);
    shr_heap_destroy(heap);
}
