/*
 * Evaluates a debugger expression as if the stopped script had called a routine. The constructor
 * finds the running routine's variables and makes a routine list with one entry, `routine`, which
 * has to hold the compiled expression before `run` is called. `run` pushes a call of that entry,
 * hands it the running variables as reference packets, evaluates, and takes it all down again. If
 * the constructor gives up early, `routine` stays null and there is nothing to run.
 */
#include "engine/debugger/rtevaluate.h"

#include "classes/calls/obframe.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"
#include "core/values/otassign.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obgrptab.h"

#include <utility>
#include <vector>

ExpressionRoutine::ExpressionRoutine(COB_THIS* ctx) : ctx_(ctx) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    if (!frame)
        return;
    owner = {ob_group_data(ctx, frame->group), frame->handle};
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(owner.group, owner.handle);
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, frame->module) : nullptr;
    const OB_ROUTINE_ENTRY* running =
        prototype ? ob_fetch_routine(type, prototype->routine, nullptr) : nullptr;
    list_ = running ? ob_init_routlist(ctx, 1, ctx->session_subpool) : nullptr;
    if (!list_ || ob_add_routine(ctx, list_, false, OB_NO_ID, ctx->session_subpool) == OB_NO_ID)
        return;
    variables = &running->variables;
    routine = list_->entries;
}

ExpressionRoutine::~ExpressionRoutine() {
    if (list_)
        ob_del_routlist(ctx_, list_);
}

bool ExpressionRoutine::run(OBDATA* out) {
    const OB_ROUTINE_FRAME& running = *ctx_->curr_frame;
    const OB_LOOKUP& cells = *running.routine->variables.lookup;
    OB_ROUTINE_ENTRY* call = ob_push_routine(ctx_, routine, ctx_->session_subpool, running.group,
                                             running.handle, running.module, running.kind, cells.used);
    if (!call)
        return false;
    ctx_->curr_routine = call;
    OuterException outer(ctx_);
    std::vector<OB_REFPAK*> packets;
    // Cell and parameter share the same id. A variable that already holds a packet passes it on,
    // while the others get a packet built here; just the latter are collected, to be freed once
    // the call is popped.
    for (uint32_t id = 0; id < cells.used; ++id) {
        OBDATA* cell = &cells.entries[id].node;
        call->variables.lookup->entries[id].node.packet =
            cell->is_packet() ? cell->packet
                              : packets.emplace_back(ot_build_simple_refpak(ctx_, cell, running.group));
    }
    const OB_MODE mode = std::exchange(ctx_->mode, OB_MODE_EVALUATE);
    const bool has_value =
        ot_eval_expr(ctx_, owner.group, ob_declared_descriptor(owner.group, owner.handle), call->pcode, out);
    ctx_->mode = mode;
    // Drops what the expression raised, before `restore` brings back the exception that was
    // pending earlier.
    rt_take_error(ctx_);
    ob_pop_routine(ctx_);
    for (OB_REFPAK* packet : packets)
        ot_free_refpak(ctx_, packet);
    outer.restore();
    return has_value;
}
