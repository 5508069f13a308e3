// Tables of cases, as README.md describes them. Texts are UTF-8.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Source {
    std::string entry;
    std::string text;
    uint32_t line; // of the table, in which the text begins
};

struct Case {
    std::string name;
    uint32_t line;
    Source body;
    std::vector<Source> sources;
    std::vector<std::string> expected; // several only for compiler messages
};

struct Table {
    // Throws std::runtime_error for a file that can't be read or isn't a table.
    explicit Table(const std::string& file);

    std::string file;
    std::vector<std::string> databases; // Each case runs on all of them.
    std::vector<Source> sources;
    std::vector<Case> cases;
};
