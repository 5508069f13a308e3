/*
 * Calls built-in functions for memory, garbage collection, random numbers and halting as code in a
 * session would. The helper call() lays out the arguments, provides a place for the result and
 * hands back the cell found there; the random and halt functions are called directly. The memory
 * tests compare reported sizes with blocks allocated just for them, and the rest check results and
 * fields of the context.
 */
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "core/context/otcontrol.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "kx_log.h"
#include "support/bare_session.h"

#include <algorithm>
#include <vector>

namespace {

// Calls a built-in as the interpreter does and gives its result, which is a number here.
OBDATA call(COB_THIS* ctx, uint32_t (*function)(COB_THIS*, uint32_t), std::vector<OBDATA> arguments = {}) {
    OB_VALUE_SLOT result;
    // The built-in writes its result through this pointer, so it has to be set before the call. It
    // is reset afterwards, because the slot is local and ends with this function.
    ctx->return_value = &result;
    const auto count = static_cast<uint32_t>(arguments.size());
    ot_set_arglist(ctx, {arguments.data(), sizeof(OBDATA), count, nullptr, 0});
    // A built-in of this kind reports success with 1; its actual result is in the slot.
    EXPECT_EQ(function(ctx, count), 1u);
    ctx->return_value = nullptr;
    return result.node;
}

} // namespace

TEST(Control, TellsTheSessionsMemory) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    // A block of known size gives the memory in use a lower bound to check against.
    void* const block = shr_subpool_alloc(ctx->heap, 1'000'000, SHR_BASE_POOL);
    OBDATA cells[3];
    std::vector<OBDATA> arguments;
    for (OBDATA& cell : cells) {
        // The three cells receive values by reference: each argument is a packet that points to
        // its cell, so the function's results arrive in the array.
        cell = ob_node(uint64_t{0}, OB_NEW_HANDLE, OB_HANDLE);
        arguments.push_back(ob_node(ot_build_simple_refpak(ctx, &cell, OB_NO_GROUP),
                                    OB_REF_PACKET | OB_NEW_POINTER, OB_HANDLE));
    }
    const OBDATA result = call(ctx, ot_system_memory, arguments);
    EXPECT_EQ(result.type, OB_HANDLE);
    // The function's own result is the same as what it stores in the first cell.
    EXPECT_EQ(result.value, cells[0].value);
    EXPECT_GE(cells[1].value, 1'000'000u);
    // The first figure covers at least the other two together.
    EXPECT_GE(cells[0].value, cells[1].value + cells[2].value);

    // The packets were built here and outlast the call, so they are freed here too.
    for (OBDATA& argument : arguments)
        ot_free_refpak(ctx, argument.packet);
    shr_subpool_free(ctx->heap, block);
}

TEST(Control, ReportsWhatIsLeftSinceAGeneration) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const auto reported = [&](const char16_t* size) {
        return std::ranges::any_of(session.log_lines, [&](const std::u16string& line) {
            return line.find(size) != std::u16string::npos;
        });
    };
    // The two sizes differ and are unusual enough to be found as digits in the log: 1234 is
    // allocated before the new generation begins, 4321 after it.
    void* const older = shr_subpool_alloc(ctx->heap, 1234, SHR_BASE_POOL);
    const OBDATA generation = call(ctx, ot_mem_dbg_nextGeneration);
    void* const newer = shr_subpool_alloc(ctx->heap, 4321, SHR_BASE_POOL);

    // Only now does the log need to be kept, as the dumps below are what the test searches.
    session.keep_log(OB_LOG_GENERATIONS);
    call(ctx, ot_mem_dbg_dumpLeaks, {generation});
    EXPECT_TRUE(reported(u"4321"));
    // Has to be checked before the whole heap is dumped, as that adds 1234 to the same log.
    EXPECT_FALSE(reported(u"1234"));
    call(ctx, ot_mem_dbg_dumpHeap);
    EXPECT_TRUE(reported(u"1234"));
    shr_subpool_free(ctx->heap, newer);
    shr_subpool_free(ctx->heap, older);
}

TEST(Control, SetsTheCollectorsInterval) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const OBDATA number = ob_node(2000, OB_NEW_LONG, OB_LONG);
    const OBDATA null = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_LONG);
    // The setter returns the interval it replaces, so the rows build on each other: the first
    // finds the initial 500 and sets 2000. The second passes null, which changes nothing and gives
    // 2000 back marked as null.
    struct {
        OBDATA argument;
        uint32_t result;
        bool is_null;
        uint32_t interval;
    } const cases[] = {{number, 500, false, 2000}, {null, 2000, true, 2000}};
    for (const auto& row : cases) {
        const OBDATA result = call(ctx, ot_GarbageCollectSetTimeLimit, {row.argument});
        EXPECT_EQ(result.value, row.result);
        EXPECT_EQ(result.is_null(), row.is_null);
        EXPECT_EQ(call(ctx, ot_GarbageCollectGetTimeLimit).value, row.interval);
    }
}

TEST(Control, DrawsRandomNumbers) {
    // Without a positive limit there is nothing to draw from and the result is 0.
    for (const int32_t n : {0, -5, INT32_MIN})
        EXPECT_EQ(ot_rand(nullptr, n), 0);

    const auto draw = [](uint32_t seed) {
        // Seeds the generator before each series, so the same seed gives the same 6000 numbers. No
        // context is passed, so the draws don't need a session.
        ot_randomize(nullptr, seed);
        std::vector<int32_t> numbers(6000);
        std::ranges::generate(numbers, [] { return ot_rand(nullptr, 6); });
        return numbers;
    };
    const std::vector<int32_t> numbers = draw(1);
    EXPECT_EQ(draw(1), numbers);
    EXPECT_NE(draw(2), numbers);
    for (int32_t side = 0; side <= 7; ++side) {
        const auto count = std::ranges::count(numbers, side);
        // Sides 1 to 6 are each expected about 1000 times, with a spread of about 29, so 850 and
        // 1150 leave ample room. Sides 0 and 7 lie outside the range and must fail the same
        // condition, which shows that both ends are right.
        EXPECT_EQ(count > 850 && count < 1150, side >= 1 && side <= 6) << side << ": " << count;
    }
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(ot_rand(nullptr, 1), 1);
}

TEST(Control, HaltEndsTheRunOnce) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    ctx->halt_close_depth = 1; // within the close event of an earlier halt
    // Gives 0 here as well as for the halt that works, so only the stop flag tells them apart:
    // within a close event it stays 0.
    EXPECT_EQ(ot_halt(ctx, 1), 0u);
    EXPECT_EQ(ctx->stop, 0u);
    ctx->halt_close_depth = 0;
    EXPECT_EQ(ot_halt(ctx, 1), 0u);
    EXPECT_EQ(ctx->stop, 1u);
    EXPECT_EQ(ctx->halting, 1u);
}
