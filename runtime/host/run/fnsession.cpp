/*
 * Gives a session its window state and takes it away again. FN_Init makes the task record in
 * ctx->taskinfo, counts the session as a user of the window classes and enters OLE; FN_Uninit
 * undoes this, whether called directly or at the context's end. The class counter is shared by all
 * sessions under a lock, while the task record belongs to one session. The queries at the end read
 * that record and answer null, 0 or false when there is none.
 */
#include "host/run/fnsession.h"
#include "rowboard/fnrowboard.h"

#include "controls/richtext/fnrichtext.h"
#include "controls/userobjects/fnuserobject.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fntask.h"
#include "host/events/obtimer.h"
#include "host/run/fnidle.h"
#include "host/toolbars/popups/fntoolgrids.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnwindow.h"
#include "kx_log.h"
#include "ole/kxroi.h"
#include "ole/testing/kxtestserver.h"
#include "ws/draw/ws_icon.h"

#include <mutex>
#include <utility>

namespace {

struct WindowClass {
    const char16_t* name;
    WsWindowProc procedure;
    uint32_t style;
    uint32_t words;
    WsColorIndex background;
};

constexpr uint32_t SHARED_STYLE = CS_GLOBALCLASS | CS_DBLCLKS;
constexpr WindowClass WINDOW_CLASSES[] = {
    {FN_WINDOW_CLASS, FN_WindowWnd, SHARED_STYLE, 2, COLOR_WINDOW},
    {FN_POPUP_CLASS, FN_WindowWnd, SHARED_STYLE | CS_SAVEBITS, 2, COLOR_WINDOW},
    {FN_USER_OBJECT_CLASS, FN_UserCustomWnd, SHARED_STYLE, 2, COLOR_WINDOW},
    {FN_MICROHELP_CLASS, FN_HelpWnd, CS_VREDRAW | CS_HREDRAW | CS_DBLCLKS, 0, COLOR_BTNFACE},
};

// The classes are there while any session has a window system.
constinit std::mutex classes_lock;
uint32_t class_users = 0;

// Only the step from 0 to 1 registers. With two sessions the counter goes 0, 1, 2 and the second
// finds the classes ready; on the way back 2 to 1 leaves them alone, and 1 to 0 removes them. Each
// call therefore needs exactly one leave_window_classes.
void use_window_classes() {
    const std::scoped_lock lock(classes_lock);
    if (class_users++)
        return;
    for (const WindowClass& each : WINDOW_CLASSES) {
        // The fields are handed over in another order than WindowClass has them: words come before
        // style. Both are uint32_t, so a mix-up would compile.
        ws_register_class({each.name, each.procedure, each.words, each.style, ws_stock_cursor(IDC_ARROW),
                           ws_system_brush(each.background)});
    }
}

void leave_window_classes() {
    const std::scoped_lock lock(classes_lock);
    if (--class_users)
        return;
    for (const WindowClass& each : WINDOW_CLASSES)
        ws_unregister_class(each.name);
    FN_RtcUnload();
}

// The application server has entered for its components.
void enter_ole(FN_TASKINFO& task) {
    if (KXROI_HostKind() == KXROI_HOST::ApplicationServer)
        return;
    com_enter();
    // leave_ole compares this with its own thread, so that com_leave runs only where com_enter has
    // run.
    task.ole_thread = os_thread_id();
}

// A session that ends on another thread leaves its entry to the end of the first one.
void leave_ole(FN_TASKINFO& task) {
    for (; task.ole_initialisations; --task.ole_initialisations)
        KXROI_Term();
    KXTestServer::destroy(task);
    if (task.ole_thread == os_thread_id())
        com_leave();
}

} // namespace

uint32_t FN_DllAttach(OsModule*) {
    FN_ColorCtlRegisterAll();
    return 1;
}

uint32_t FN_DllDetach(OsModule*) {
    FN_RowboardEngineUnload();
    FN_ColorCtlUnregisterAll();
    return 1;
}

uint32_t FN_MinimumVersion(OsModule*) {
    return 1;
}

FN_TASKINFO* FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t minimal) {
    // A session that is initialised twice first gives up its old record; otherwise that would
    // leak, and the class counter would never get back to 0.
    FN_Uninit(ctx);
    FN_TASKINFO* task = ctx->taskinfo = new FN_TASKINFO;
    task->executable = executable;
    use_window_classes();
    enter_ole(*task);
    if (!minimal)
        KXTestServer::create(*task);
    ob_at_context_end(
        ctx, [](COB_THIS* ending, void*) { FN_Uninit(ending); }, nullptr);
    return task;
}

void FN_Uninit(COB_THIS* ctx) {
    FN_DestroyAllWindows(ctx);
    // Windows go first, while their session still has its record. Taking the record out of the
    // context then makes a second call, such as the one at the context's end, return early. The
    // record itself is freed on return, after the references in it have been cleared.
    const std::unique_ptr<FN_TASKINFO> task(std::exchange(ctx->taskinfo, nullptr));
    if (!task)
        return;
    leave_window_classes();
    leave_ole(*task);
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

bool FN_RtInServer(COB_THIS* ctx) {
    return ctx->taskinfo && ctx->taskinfo->in_component_server;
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
