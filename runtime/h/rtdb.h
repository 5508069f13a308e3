// What the kernel needs of embedded SQL and the row engine. There is one function for each kind of statement,
// called by the opcode of its name.
//
// They answer 1, or 0 after a run-time error; what the database says goes into the transaction's fields.
// Objects may be null. `statement` refers to the statement's RT_STATEMENT_RECORD among the constants of the
// running code, and is to be resolved before any script runs.
//
// Host variables are slots in source order, null when there are none. They stay on the evaluation stack while
// the function runs, so the scripts that it calls leave them and their data alone. None of them refers to a
// constant. Variables to be fetched into are packets. Nothing is the function's to free: the caller ends the
// packets that the slots own, and holds the objects.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_group.h"

#include <optional>
#include <vector>

// --- Transactions ------------------------------------------------------------------------------------------

KX_API uint32_t rtdb_start(COB_THIS* ctx, OB_OBJECT* transaction);
KX_API uint32_t rtdb_commit(COB_THIS* ctx, OB_OBJECT* transaction);
KX_API uint32_t rtdb_rollback(COB_THIS* ctx, OB_OBJECT* transaction);
KX_API uint32_t rtdb_stop(COB_THIS* ctx, OB_OBJECT* transaction);
void rtdb_disconnect_all(COB_THIS* ctx);

// For scripts that were stopped: the end of their run would commit what they have left half done. No script
// hears of it.
void rtdb_roll_back_all(COB_THIS* ctx);

// --- Single statements -------------------------------------------------------------------------------------

using RTDB_CHANGE = uint32_t(COB_THIS* ctx, uint32_t statement, uint32_t count, OB_VALUE_SLOT* variables,
                             OB_OBJECT* transaction);
KX_API RTDB_CHANGE rtdb_insert, rtdb_update, rtdb_delete;

using RTDB_SELECT = uint32_t(COB_THIS* ctx, uint32_t statement, uint32_t input_count, uint32_t into_count,
                             OB_VALUE_SLOT* inputs, OB_VALUE_SLOT* into, OB_OBJECT* transaction);
KX_API RTDB_SELECT rtdb_select, rtdb_selectblob;

// The fourth argument is unused, and 0. The variables are those behind the blob.
KX_API uint32_t rtdb_updateblob(COB_THIS* ctx, uint32_t statement, uint32_t count, uint32_t unused,
                                OB_VALUE_SLOT* variables, OB_OBJECT* transaction, const OBDATA* blob);
KX_API uint32_t rtdb_executeimmed(COB_THIS* ctx, const char16_t* text, OB_OBJECT* transaction);

// --- Cursors and procedures --------------------------------------------------------------------------------
// `source` is the transaction, or the staging area of a dynamic one.

using RTDB_OPEN = uint32_t(COB_THIS* ctx, uint32_t count, OB_VALUE_SLOT* variables, OB_OBJECT* transaction,
                           OB_STATEMENT* cursor);
KX_API RTDB_OPEN rtdb_open, rtdb_execute;

using RTDB_AT_CURSOR = uint32_t(COB_THIS* ctx, uint32_t statement, uint32_t count, OB_VALUE_SLOT* variables,
                                OB_OBJECT* source, OB_STATEMENT* cursor);
KX_API RTDB_AT_CURSOR rtdb_fetch, rtdb_updatewithcurs, rtdb_deletewithcurs, rtdb_opendyn, rtdb_execdynproc;

// Runs the FETCH before the context's pc once more, with the same cursor and local variables. The answer is
// false, and nothing has been done, unless it ran last with these locals and on that transaction, and the
// cursor is still open.
bool rtdb_fetch_again(COB_THIS* ctx, const OBDATA& transaction);

// The session keeps what the cursor constants of its instructions stand for. The first gives what the
// instruction before the context's pc has had for that constant, or null; the second keeps that, if there is
// something. Both records are good until a script runs.
OB_STATEMENT* rtdb_known_cursor(COB_THIS* ctx, const OBDATA& constant);
OB_STATEMENT* rtdb_keep_cursor(COB_THIS* ctx, const OBDATA& constant,
                               const std::optional<OB_STATEMENT>& declaration);

KX_API uint32_t rtdb_close(COB_THIS* ctx, OB_OBJECT* source, OB_STATEMENT* cursor);

// --- Staging and description areas -------------------------------------------------------------------------

KX_API uint32_t rtdb_prepare(COB_THIS* ctx, OB_OBJECT* staging, const char16_t* text, OB_OBJECT* transaction);
KX_API uint32_t rtdb_describe(COB_THIS* ctx, OB_OBJECT* staging, OB_OBJECT* description);
KX_API uint32_t rtdb_executedyn(COB_THIS* ctx, uint32_t statement, uint32_t count, OB_VALUE_SLOT* variables,
                                OB_OBJECT* staging);

using RTDB_DESCRIBED = uint32_t(COB_THIS* ctx, uint32_t statement, OB_OBJECT* staging, OB_OBJECT* description,
                                OB_STATEMENT* cursor);
KX_API RTDB_DESCRIBED rtdb_opendynwithdesc, rtdb_execdynwithdesc, rtdb_fetchwithdesc;

// --- Stored procedures that scripts declare on transaction objects -----------------------------------------

// Runs the procedure on the transaction: 1, or 0 after a run-time error.
uint32_t ot_run_rpcfunccall(COB_THIS* ctx, OB_OBJECT* transaction, OB_GROUP* group, uint16_t handle,
                            const char16_t* name, OBDATA* arguments, uint32_t count,
                            OB_PROTO_ENTRY* prototype, const char16_t* alias);

// --- The row engine ----------------------------------------------------------------------------------------

// Tells what a Rowboard object of the library uses: files, other such objects ("name.rbo") and global
// functions ("name.fun"). The answer is false after a run-time error.
bool FN_RowboardUses(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                     std::vector<std::u16string>* uses);
