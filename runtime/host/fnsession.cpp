// There are no windows or controls yet, so nothing to close and nothing to bring new values to.
#include "host/fnsession.h"

#include "core/obcontext.h"

#include <utility>

struct FN_TASKINFO {
    OsModule* executable;
    uint32_t suspended = 0;
};

uint32_t FN_DllAttach(OsModule*) {
    return 1;
}

uint32_t FN_DllDetach(OsModule*) {
    return 1;
}

void FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t) {
    // The executable may be null. The handler registered next frees the record if nobody has
    // called FN_Uninit before the session ends.
    ctx->taskinfo = new FN_TASKINFO{executable};
    ob_at_context_end(
        ctx, [](COB_THIS* ending, void*) { FN_Uninit(ending); }, nullptr);
}

void FN_Uninit(COB_THIS* ctx) {
    // The pointer is cleared before the record is freed, so a second call, such as the one at the
    // session's end, deletes null and does nothing.
    delete std::exchange(ctx->taskinfo, nullptr);
}

OsModule* FN_GetExeInstance(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->executable : nullptr;
}

uint32_t FN_RtSuspended(COB_THIS* ctx) {
    return ctx->taskinfo && ctx->taskinfo->suspended;
}

void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend) {
    if (ctx->taskinfo)
        ctx->taskinfo->suspended = suspend;
}

void FN_RtTerminate(COB_THIS* ctx, uint32_t flag) {
    // This takes effect even without window state, where FN_RtSuspend does nothing. A flag of 0
    // also lifts an earlier suspension.
    ctx->stop = 1;
    FN_RtSuspend(ctx, flag);
}

FN_DISPATCH_HANDLER ob_set_windows_dispatch_handler(COB_THIS* ctx, FN_DISPATCH_HANDLER handler) {
    void* previous = std::exchange(ctx->dispatch_handler, reinterpret_cast<void*>(handler));
    return reinterpret_cast<FN_DISPATCH_HANDLER>(previous);
}

int32_t FN_FieldUpdate(COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
    return 1;
}

int32_t FN_FieldItemUpdate(COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
    return 1;
}
