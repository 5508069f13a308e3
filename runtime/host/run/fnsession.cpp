#include "host/run/fnsession.h"

#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "host/events/obtimer.h"
#include "host/run/fnidle.h"
#include "host/run/fntask.h"
#include "host/windows/fnactobj.h"
#include "kx_trace.h"

#include <utility>

uint32_t FN_DllAttach(OsModule*) {
    KX_NOT_BUILT_SILENT("registering the window classes of the process");
    return 1;
}

uint32_t FN_DllDetach(OsModule*) {
    KX_NOT_BUILT_SILENT("unregistering the window classes of the process");
    return 1;
}

uint32_t FN_MinimumVersion(OsModule*) {
    return 1;
}

FN_TASKINFO* FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t minimal) {
    FN_Uninit(ctx);
    FN_TASKINFO* task = ctx->taskinfo = new FN_TASKINFO;
    task->executable = executable;
    task->minimal = minimal;
    ob_at_context_end(
        ctx, [](COB_THIS* ending, void*) { FN_Uninit(ending); }, nullptr);
    return task;
}

void FN_Uninit(COB_THIS* ctx) {
    const std::unique_ptr<FN_TASKINFO> task(std::exchange(ctx->taskinfo, nullptr));
    if (!task)
        return;
    ob_stop_timers(ctx);
    FN_StopIdleTimer(*task);
    ob_clear_instance_ref_no_del(ctx, &task->application);
    ob_clear_instance_ref_no_del(ctx, &task->message);
}

OsModule* FN_GetExeInstance(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->executable : nullptr;
}

OB_OBJECT* FN_GetApplicationObInst(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->application : nullptr;
}

uint32_t FN_RtActive(COB_THIS* ctx) {
    return ctx->taskinfo && ctx->taskinfo->running;
}

uint32_t FN_RtSuspended(COB_THIS* ctx) {
    return ctx->taskinfo && ctx->taskinfo->suspended;
}

void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend) {
    if (ctx->taskinfo)
        ctx->taskinfo->suspended = suspend;
}

uint32_t FN_RtRespCnt(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->response_windows : 0;
}

void FN_RtTerminate(COB_THIS* ctx, uint32_t flag) {
    FN_CloseAllWindows(ctx, flag);
}

int32_t FN_FieldUpdate(COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
    KX_NOT_BUILT_SILENT("bringing a field's new value to its control");
    return 1;
}

int32_t FN_FieldItemUpdate(COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
    KX_NOT_BUILT_SILENT("bringing an item's new value to its control");
    return 1;
}
