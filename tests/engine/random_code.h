// What the tests share that run scripts made at random.
#pragma once

#include "support/script_caller.h"

#include <random>

class RandomAuthor {
protected:
    explicit RandomAuthor(uint32_t seed) : random_(seed) {}

    size_t below(size_t limit) { return random_() % limit; }
    std::string one_of(const std::vector<std::string>& choices) { return choices[below(choices.size())]; }

private:
    std::mt19937 random_;
};

class RandomCode : public ScriptCaller, public testing::WithParamInterface<uint32_t> {
protected:
    // Of the first script. `source` is the class made at random, to be shown when they don't.
    void expect_both_copies_agree(const std::string& source) {
        ctx->clear_new_data = 0; // as while an executable runs
        const std::string fast = call(0);
        ShrList no_watchpoints = {};
        ctx->watchpoints = &no_watchpoints;
        EXPECT_EQ(fast, call(0)) << source;
        ctx->watchpoints = nullptr;
        EXPECT_TRUE(fast.starts_with("{")) << fast;
    }
};
