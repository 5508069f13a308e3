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

// What a FETCH or a SELECT does with its row. The session keeps it between the statement's executions, so
// that the texts keep their room, and what is the same again needn't be found again. An execution in the
// middle of another one gets an RTDB_INTO of its own.
struct RTDB_INTO {
    RTDB_OUTPUTS outputs;
    DBI_COLUMNS row;     // There is an item for each output, of its type.
    bool runs_no_script; // The stores don't, so that the row can borrow its texts from the database.
    RT_FETCH_DIRECTION direction;
    uint32_t query;     // A SELECT has its text in this record.
    RTDB_TEXT_PTR text; // This is that text once it has been read.

    // All this is known from a statement's record, and from the instruction before this place in the code.
    uint32_t statement = 0;
    const uint16_t* site = nullptr;
    uint64_t generation = 0;

    // A FETCH that may simply be repeated had these local variables and this cursor.
    const void* locals = nullptr;
    std::weak_ptr<RTDB_TRANS> trans;
    std::weak_ptr<RTDB_STMT> cursor;
};
struct RTDB_INTO_END {
    COB_THIS* ctx = nullptr;
    void operator()(RTDB_INTO* into) const { rtdb_session(ctx).spare_into(into->site).reset(into); }
};
using RTDB_INTO_PTR = std::unique_ptr<RTDB_INTO, RTDB_INTO_END>;

// The local variables of the running routine lie there.
inline const void* rtdb_locals(const COB_THIS* ctx) {
    return ctx->curr_routine ? ctx->curr_routine->variables.lookup->entries : nullptr;
}

RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, uint32_t statement, uint32_t inputs);
RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, const OB_STATEMENT& declaration, uint32_t inputs);
std::optional<RTDB_DECLARATION> rtdb_read_declaration(COB_THIS* ctx, const OB_STATEMENT& declaration);
RTDB_INTO_PTR rtdb_read_into(COB_THIS* ctx, uint32_t statement, std::span<OB_VALUE_SLOT> variables);
// Gives what the FETCH before the context's pc has left, if that may simply be repeated, or else null.
RTDB_INTO_PTR rtdb_same_into(COB_THIS* ctx);

std::u16string_view rtdb_without_leading_blanks(std::u16string_view text);

// Finds each "?" outside literals, quoted names and comments.
std::vector<RTDB_SPAN> rtdb_find_markers(std::u16string_view text);

// Puts a literal of its value in the place of each span. It gives null when a value can't be written there,
// and then the connection's status tells why.
RTDB_SYNTAX rtdb_with_literals(DBI_CONNECTION* connection, RTDB_TEXT& source, const DBI_PARAMS& values);
