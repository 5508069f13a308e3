// The texts of statements: read from their records, and written anew with their values.
//
// Records are data from outside. All of one is checked, and its text written anew, before the first script
// can run, and nothing below this knows constant pools. The readers give nothing after raising the internal
// error.
#pragma once

#include "engine/instructions/rtrecords.h"
#include "numbers/enums.h"
#include "rowboard/sql/rtdb_session.h"
#include "rowboard/sql/rtdb_values.h"

// A host variable or marker stands from `begin` up to `end`.
struct RTDB_SPAN {
    size_t begin, end;
};

// A statement as the script has it. A session keeps those of its code, so that their records needn't be read
// and their texts written anew for each execution; runs share them.
class RTDB_TEXT : public std::enable_shared_from_this<RTDB_TEXT> {
public:
    RTDB_TEXT(std::u16string_view text, std::vector<RTDB_SPAN> spans);

    const std::u16string text;
    const std::vector<RTDB_SPAN> spans; // They ascend, and lie in the text.
    const enums::sqlfunction kind;

    RTDB_SYNTAX as_written() const { return {shared_from_this(), &text}; }
    // Gives the text with a marker of that style in the place of each span.
    RTDB_SYNTAX with_markers(DBI_BIND_STYLE style);

private:
    RTDB_SYNTAX marked_;
    DBI_BIND_STYLE style_ = DBI_LITERALS; // It is the last style asked for.
};

// The declaration of a cursor or procedure. Its name is good until a script runs.
struct RTDB_DECLARATION {
    std::u16string_view name;
    std::array<uint32_t, 2> identity;
    bool dynamic;
    bool only_read; // No statement works at the cursor's row.
};

// What a FETCH or a SELECT does with its row. The session lends it to one statement after the other, so that
// the texts keep their room. A statement of a script that runs meanwhile gets one of its own.
struct RTDB_INTO {
    RTDB_OUTPUTS outputs;
    DBI_COLUMNS row; // There is an item for each output, of its type.
    RT_FETCH_DIRECTION direction;
    uint32_t query; // A SELECT has its text in this record.
};
struct RTDB_INTO_END {
    COB_THIS* ctx = nullptr;
    void operator()(RTDB_INTO* into) const { rtdb_session(ctx).spare_into.reset(into); }
};
using RTDB_INTO_PTR = std::unique_ptr<RTDB_INTO, RTDB_INTO_END>;

RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, uint32_t statement, uint32_t inputs);
RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, const OB_STATEMENT& declaration, uint32_t inputs);
std::optional<RTDB_DECLARATION> rtdb_read_declaration(COB_THIS* ctx, const OB_STATEMENT& declaration);
RTDB_INTO_PTR rtdb_read_into(COB_THIS* ctx, uint32_t statement, std::span<OB_VALUE_SLOT> variables);

std::u16string_view rtdb_without_leading_blanks(std::u16string_view text);

// Finds each "?" outside literals, quoted names and comments.
std::vector<RTDB_SPAN> rtdb_find_markers(std::u16string_view text);

// Puts a literal of its value in the place of each span. It gives null when a value can't be written there,
// and then the connection's status tells why.
RTDB_SYNTAX rtdb_with_literals(DBI_CONNECTION* connection, RTDB_TEXT& source, const DBI_PARAMS& values);
