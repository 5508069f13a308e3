// The interpreter: runs one block of p-code on the context's evaluation stack.
//
// A block is verified and translated when it first runs. The loop exists twice: the fast copy runs the
// translation, the slow one the instructions as they are stored, for the log and the debugger. Both leave
// the same behind.
#pragma once

#include "kx_class.h"
#include "kx_errors.h"
#include "kx_export.h"

// Runs the block of the routine instance that the caller opened: 0, OB_ENDED_BY_ERROR or OB_ENDED_BY_STOP. An
// uncaught exception is pending afterwards, with a result of 0. A block that isn't sound raises 25010, one
// for which the stacks have no room 20608; both fail. Slots that the code
// leaves stay on the stack when the block ends well, and only then.
int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block);

// --- The evaluation stack ----------------------------------------------------------------------------------

// It starts without room. Growing makes room for `slots` more above its top and moves nothing; false when
// there is no memory, or the calls are nested too deeply.
void ot_init_eval_stack(COB_THIS* ctx);
void ot_free_eval_stack(COB_THIS* ctx);
bool rt_grow_eval_stack(COB_THIS* ctx, uint32_t slots);

inline uint32_t rt_stack_depth(const COB_THIS* ctx) {
    return static_cast<uint32_t>(ctx->stack_top - ctx->stack_base);
}
// Discarding ends the data and packets that the slots own, and instances that nothing else holds: destructors
// can run.
void rt_discard_slot(COB_THIS* ctx, OB_VALUE_SLOT* slot);      // it is null afterwards
void rt_discard_if_unheld(COB_THIS* ctx, OB_VALUE_SLOT* slot); // only an instance without a holder
void rt_cut_eval_stack(COB_THIS* ctx, uint32_t depth);         // pops those above that depth

// --- Lines of the running block ----------------------------------------------------------------------------
// Code without lines gives 0. The entry that was found stays in `line_index`.

uint32_t rt_get_current_line(COB_THIS* ctx);   // of the instruction at `pc`
uint32_t rt_get_fetched_line(COB_THIS* ctx);   // of the one before, whose handler is running
int32_t rt_get_next_line(const COB_THIS* ctx); // of the entry behind `line_index`; -1 behind the last
// The run goes on at the line: 1, or 0 with nothing changed when no code begins there.
KX_API uint32_t rt_set_pcode_to_line(COB_THIS* ctx, uint32_t line);
