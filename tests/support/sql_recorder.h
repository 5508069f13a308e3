// A recorder in the place of the functions behind embedded SQL, for one file of a test program.
#pragma once

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "core/values/otassign.h"
#include "h/rtdb.h"
#include "support/script_values.h"

#include <functional>

namespace {

// Defines the rtdb_ functions so that a call leaves a line of text instead of reaching a database.
// Each macro stands for one shape of parameters and makes a function that hands its name and
// arguments to record, where the text_of overload for each argument's type writes it. The file
// that includes this must define the two overloads that are only declared here if its calls need
// them.
std::string recorded; // the last call
// Runs once, within the next call, as if something happened while the database was at work.
std::function<void(COB_THIS*)> meanwhile;

// Makes one argument of a count and its slots, so that a single text_of sees both.
struct Variables {
    uint32_t count;
    OB_VALUE_SLOT* slots;
};

// The test's own.
std::string text_of(COB_THIS* ctx, uint32_t statement);
std::string text_of(COB_THIS* ctx, const OB_STATEMENT* cursor);

std::string text_of(COB_THIS* ctx, OB_OBJECT* object) {
    return object ? shr_to_utf8(ob_get_obinst_class_ref(ctx, object)->name) : "null";
}
std::string text_of(COB_THIS*, const char16_t* text) {
    return shr_to_utf8(text);
}
std::string text_of(COB_THIS* ctx, const OBDATA* value) {
    return value->is_packet() ? "&" + show(ctx, *ot_packet_cell(ctx, value->packet)) : show(ctx, *value);
}
std::string text_of(COB_THIS* ctx, Variables variables) {
    std::string text;
    for (uint32_t i = 0; i < variables.count; ++i)
        text += (i ? "," : "") + text_of(ctx, &variables.slots[i].node);
    // No slots at all give "-", which differs from "()" for a count of 0. The values 5 and "a"
    // give (5,"a").
    return variables.slots ? "(" + text + ")" : "-";
}

uint32_t record(COB_THIS* ctx, const char* name, auto... arguments) {
    // Emptied before it runs, so a recorded call made from inside doesn't start it again. The
    // outer call is written last and is the one that stays.
    if (meanwhile)
        std::exchange(meanwhile, nullptr)(ctx);
    // Needs at least one argument, as a fold over + can't be empty. A commit with a null
    // transaction records "commit null".
    recorded = name + (... + (" " + text_of(ctx, arguments)));
    return !ctx->pending_exception;
}

} // namespace

// clang-format off
using Object = OB_OBJECT*;
using Slots = OB_VALUE_SLOT*;
using Cursor = OB_STATEMENT*;
// The parameter list comes in its own parentheses, so its commas don't split it into several macro
// arguments.
#define RECORDER(name, parameters, ...) uint32_t rtdb_##name parameters { return record(ctx, #name, __VA_ARGS__); }
#define TRANSACTION(name) RECORDER(name, (COB_THIS* ctx, Object t), t)
#define CHANGE(name) RECORDER(name, (COB_THIS* ctx, uint32_t s, uint32_t n, Slots v, Object t), s, Variables{n, v}, t)
// Both counts come before both slot pointers, so they are paired here: n with v, m with w.
#define SELECT(name) RECORDER(name, (COB_THIS* ctx, uint32_t s, uint32_t n, uint32_t m, Slots v, Slots w, Object t), \
                              s, Variables{n, v}, Variables{m, w}, t)
#define OPEN(name) RECORDER(name, (COB_THIS* ctx, uint32_t n, Slots v, Object t, Cursor c), Variables{n, v}, t, c)
#define AT_CURSOR(name) RECORDER(name, (COB_THIS* ctx, uint32_t s, uint32_t n, Slots v, Object t, Cursor c), \
                                 s, Variables{n, v}, t, c)
#define DESCRIBED(name) RECORDER(name, (COB_THIS* ctx, uint32_t s, Object a, Object d, Cursor c), s, a, d, c)
TRANSACTION(start) TRANSACTION(commit) TRANSACTION(rollback) TRANSACTION(stop)
CHANGE(insert) CHANGE(update) CHANGE(delete) CHANGE(executedyn)
SELECT(select) SELECT(selectblob)
OPEN(open) OPEN(execute)
AT_CURSOR(fetch) AT_CURSOR(updatewithcurs) AT_CURSOR(deletewithcurs) AT_CURSOR(opendyn) AT_CURSOR(execdynproc)
DESCRIBED(opendynwithdesc) DESCRIBED(execdynwithdesc) DESCRIBED(fetchwithdesc)
RECORDER(updateblob, (COB_THIS* ctx, uint32_t s, uint32_t n, uint32_t, Slots v, Object t, const OBDATA* b), s, Variables{n, v}, t, b)
RECORDER(executeimmed, (COB_THIS* ctx, const char16_t* text, Object t), text, t)
RECORDER(close, (COB_THIS* ctx, Object t, Cursor c), t, c)
RECORDER(prepare, (COB_THIS* ctx, Object a, const char16_t* text, Object t), a, text, t)
RECORDER(describe, (COB_THIS* ctx, Object a, Object d), a, d)
    // clang-format on
