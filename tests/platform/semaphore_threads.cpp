/*
 * Takes and returns the units of a counting semaphore, with and without waiting.
 */
#include "os/os_semaphore.h"

#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;

TEST(Semaphores, HandOutTheirUnitsAndNoMore) {
    OsSemaphore semaphore(2);
    // All units are in, so one more is refused.
    EXPECT_FALSE(semaphore.give_back());
    EXPECT_TRUE(semaphore.take(0ms));
    EXPECT_TRUE(semaphore.take(0ms));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(semaphore.take(20ms));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 20ms);

    // The long limit leaves the returned unit as the way to wake.
    std::thread waiter([&] { EXPECT_TRUE(semaphore.take(60s)); });
    EXPECT_TRUE(semaphore.give_back());
    waiter.join();
    EXPECT_FALSE(semaphore.take(0ms));
}
