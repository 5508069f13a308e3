// A DBParm: "word=value" pairs with commas between them. A value may stand in single quotes, doubled inside.
#pragma once

#include "db/dbi.h"

struct DbOptions {
    // Throws DbError when the text is no such list, or a word of ours has a value that it can't have.
    static DbOptions read(std::u16string_view dbparm);

    std::optional<uint32_t> timeout; // This many seconds are spent waiting for a lock or a statement.
    bool rollback_on_disconnect = false;
    bool create = false;   // A database file that is missing is made.
    std::u16string driver; // This names an ODBC driver.

    bool no_positioned = false;
    bool late_binding = false;
    bool run_on_open = false;
    bool scroll = false;
    bool disable_bind = false;
    DBI_BIND_STYLE bind_style = DBI_QUESTION_MARKERS;

    std::vector<std::pair<std::u16string, DbSecret>> others; // for the driver alone; the words are lowered
};
