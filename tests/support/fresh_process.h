// For tests of what a process does only once, such as opening its display or loading a library.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <iostream>

// The test program starts again for the current test alone, and runs the body there.
inline void in_fresh_process(const std::function<void()>& body) {
    const auto run = [&] {
        body();
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int part = 0; part < result.total_part_count(); part++)
            std::cerr << result.GetTestPartResult(part);
        std::exit(result.Failed());
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
