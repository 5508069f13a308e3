// run_scripts [options of the test framework] TABLE[:LINE]...
#include "run.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <iostream>
#include <list>

namespace {

// Holds references only, so the TableRun and the cases in its Table must stay at their addresses
// until RUN_ALL_TESTS has returned.
class CaseTest : public ::testing::Test {
public:
    CaseTest(TableRun& run, const Case& test) : run_(run), case_(test) {}
    void TestBody() override { run_.check(case_); }

private:
    TableRun& run_;
    const Case& case_;
};

void register_cases(TableRun& run, uint32_t only_line) {
    const Table& table = run.table();
    const std::string suite = std::filesystem::path(table.file).stem();
    bool any = false;
    for (const Case& test : table.cases) {
        if (only_line && only_line != test.line)
            continue;
        ::testing::RegisterTest(suite.c_str(), std::to_string(test.line).c_str(), nullptr, nullptr,
                                table.file.c_str(), static_cast<int>(test.line),
                                [&]() -> ::testing::Test* { return new CaseTest(run, test); });
        any = true;
    }
    if (!any)
        throw std::runtime_error(table.file + ": no case to run");
}

} // namespace

int main(int count, char** arguments) try {
    GTEST_FLAG_SET(brief, true);
    ::testing::InitGoogleTest(&count, arguments);
    // InitGoogleTest has taken its own options out of the arguments by now, so what is left are
    // tables.
    if (count < 2)
        throw std::runtime_error("usage: run_scripts TABLE[:LINE]...");
    // A list, because registered tests refer to its elements, which a vector would move as it
    // grows.
    std::list<TableRun> runs;
    for (const std::string argument : std::span(arguments + 1, arguments + count)) {
        const size_t colon = argument.rfind(':');
        const int line = colon == argument.npos ? 0 : std::stoi(argument.substr(colon + 1));
        register_cases(runs.emplace_back(argument.substr(0, colon)), static_cast<uint32_t>(line));
    }
    // A table's server serves all its cases, so it is finished only after the last test.
    const int result = RUN_ALL_TESTS();
    for (TableRun& run : runs) {
        if (const std::string trouble = run.finish(); !trouble.empty())
            throw std::runtime_error(run.table().file + ": " + trouble);
    }
    return result;
} catch (const std::exception& failure) {
    std::cerr << failure.what() << '\n';
    return 1;
}
