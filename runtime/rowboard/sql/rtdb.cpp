/*
 * Answers the embedded SQL opcodes with a not-built report and 0. The STATEMENT macro writes one
 * weak function per line of the table, and the stringized name tells them apart: rtdb_commit
 * reports "embedded SQL: rtdb_commit". The parameters behind the context are unnamed and unused,
 * but their types are part of each signature, so a line must change together with the declaration
 * that callers compile against. The functions for SELECTBLOB and UPDATEBLOB are defined weakly in
 * rtdb_blob.cpp too, so those two lines must stay weak as long as both files are linked.
 */
#include "h/rtdb.h"

#include "kx_trace.h"

void rtdb_disconnect_all(COB_THIS* ctx) {
    // A context that has no SQL state has nothing to end, so it passes without a report. Unlike
    // the statements below, this function isn't weak, and a second definition would clash with it.
    if (ctx->sql)
        KX_NOT_BUILT(ctx, "ending transactions");
}

// Weak, so that a test program can define them itself and see what the opcodes hand on.
#define STATEMENT(name, ...)                                                                                 \
    [[gnu::weak]] uint32_t name(COB_THIS* ctx, __VA_ARGS__) {                                                \
        return KX_NOT_BUILT(ctx, "embedded SQL: " #name, 0);                                                 \
    }

// clang-format off
STATEMENT(rtdb_start, OB_OBJECT*)
STATEMENT(rtdb_commit, OB_OBJECT*)
STATEMENT(rtdb_rollback, OB_OBJECT*)
STATEMENT(rtdb_stop, OB_OBJECT*)
STATEMENT(rtdb_insert, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_update, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_delete, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_executedyn, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_select, uint32_t, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_selectblob, uint32_t, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_VALUE_SLOT*, OB_OBJECT*)
STATEMENT(rtdb_updateblob, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, const OBDATA*)
STATEMENT(rtdb_executeimmed, const char16_t*, OB_OBJECT*)
STATEMENT(rtdb_open, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_execute, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_fetch, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_updatewithcurs, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_deletewithcurs, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_opendyn, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_execdynproc, uint32_t, uint32_t, OB_VALUE_SLOT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_close, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_prepare, OB_OBJECT*, const char16_t*, OB_OBJECT*)
STATEMENT(rtdb_describe, OB_OBJECT*, OB_OBJECT*)
STATEMENT(rtdb_opendynwithdesc, uint32_t, OB_OBJECT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_execdynwithdesc, uint32_t, OB_OBJECT*, OB_OBJECT*, OB_STATEMENT*)
STATEMENT(rtdb_fetchwithdesc, uint32_t, OB_OBJECT*, OB_OBJECT*, OB_STATEMENT*)
// clang-format on
