// The rows that the destination has refused. They lie in an object of the row engine, which has a field for
// each column and a last one, `pipe_error`, with the database's text. Scripts and people may change them.
#pragma once

#include "dpl/dpl_definition.h"

namespace dpl {

// All of it fails when the object is gone. Whatever adds or removes a row may run the Rowboard's scripts.
class BadRows {
public:
    BadRows() = default;
    BadRows(COB_THIS* ctx, DBI_CONNECTION* source, const Text& query);

    RbHandle object() const { return object_; } // 0 when there is none

    [[nodiscard]] bool add(std::span<const DBI_COLUMN> row, const Text& error) const;
    void clear() const;

    // Rows are named by their ids, which stay while scripts sort and delete. The edit is accepted first.
    std::optional<std::vector<int32_t>> ids() const;
    // The items have their types, and get the values. False when the row is gone or a value doesn't fit.
    [[nodiscard]] bool read(int32_t id, std::span<DBI_COLUMN> row) const;
    void set_error(int32_t id, const Text& error) const;
    void remove(int32_t id) const;

private:
    int32_t row_of(int32_t id) const;
    bool put(int32_t row, RbColumn column, DbValue value) const;
    std::optional<DbValue> get(int32_t row, RbColumn column) const;

    RbHandle object_ = 0;
};

} // namespace dpl
