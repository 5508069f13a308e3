// The cases of a table, compiled and run. Differences become failures of the current test, at the table's
// lines.
#pragma once

#include "server.h"
#include "support/library_file.h"
#include "table.h"

#include <optional>

class TableRun {
public:
    explicit TableRun(const std::string& file) : table_(file) {}

    const Table& table() const { return table_; }
    void check(const Case& test);
    std::string finish() { return server_ ? server_->finish() : ""; } // Gives what has gone wrong.

private:
    Table table_;
    LibraryFile shared_;                  // with the table's own sources
    std::optional<bool> shared_compiled_; // tried for the first case
    std::optional<TableServer> server_;
};
