// The texts of statements: read from their records, and written anew with their values.
//
// Records are data from outside. All of one is checked, and its text written anew, before the first script
// can run, and nothing below this knows constant pools. The readers give nothing after raising the internal
// error.
#pragma once

#include "engine/instructions/rtrecords.h"
#include "rowboard/sql/rtdb_values.h"

// A host variable or marker stands from `begin` up to `end`.
struct RTDB_SPAN {
    size_t begin, end;
};

// The text is good until a script runs.
struct RTDB_TEXT {
    std::u16string_view text;
    std::vector<RTDB_SPAN> spans; // They ascend, and lie in the text.
};

// The declaration of a cursor or procedure. Its name is good until a script runs.
struct RTDB_DECLARATION {
    std::u16string_view name;
    std::array<uint32_t, 2> identity;
    bool dynamic;
    bool only_read; // No statement works at the cursor's row.
};

// What a FETCH or a SELECT does with its row.
struct RTDB_INTO {
    RTDB_OUTPUTS outputs;
    RT_FETCH_DIRECTION direction;
    uint32_t query; // A SELECT has its text in this record.
};

std::optional<RTDB_TEXT> rtdb_read_text(COB_THIS* ctx, uint32_t statement, uint32_t inputs);
std::optional<RTDB_TEXT> rtdb_read_text(COB_THIS* ctx, const OB_STATEMENT& declaration, uint32_t inputs);
std::optional<RTDB_DECLARATION> rtdb_read_declaration(COB_THIS* ctx, const OB_STATEMENT& declaration);
std::optional<RTDB_INTO> rtdb_read_into(COB_THIS* ctx, uint32_t statement,
                                        std::span<OB_VALUE_SLOT> variables);

// Finds each "?" outside literals. With `dquote_literals` these may stand in double quotes too.
std::vector<RTDB_SPAN> rtdb_find_markers(std::u16string_view text, bool dquote_literals);

// Puts a marker of that style in the place of each span, or a literal of its value. It gives nothing when a
// value can't be written there, and then the connection's status tells why.
std::optional<std::u16string> rtdb_build_sql(DBI_CONNECTION* connection, const RTDB_TEXT& source,
                                             const DBI_PARAMS& values, DBI_BIND_STYLE style);
