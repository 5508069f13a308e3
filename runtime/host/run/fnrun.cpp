/*
 * Runs an application from the making of its heap, log and session to the exit code.
 * FN_RunExecutableEx owns the heap and the log and lends them to run_session, which creates the
 * session, loads the application class and hands it to run_application to be opened, served and
 * closed. A failed load skips that part but goes through the same dismantling. What belongs to the
 * process and not to the session goes last, once the heap is destroyed.
 */
#include "host/run/fnrun.h"

#include "core/context/obcontext.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obexeinfo.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/requests/obdispatch.h"
#include "host/run/fnsession.h"
#include "host/run/fnsessionend.h"
#include "host/run/obprocess.h"
#include "host/windows/fnwindow.h"
#include "kx_settings.h"
#include "numbers/errors.h"
#include "ole/kxroi.h"
#include "os/os_module.h"
#include "os/os_process.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <tuple>

namespace {

// --- The log -----------------------------------------------------------------------------------------------

// The category that "/KXDEBUG" or "/DEBUG=n" asks for, 0 for the usual ones; nothing without a switch.
std::optional<uint32_t> debug_category(std::u16string_view rest) {
    // Consumes the switch when rest begins with it. It reads rest[0], so rest mustn't be empty.
    const auto take_switch = [&](std::u16string_view name) {
        const bool found =
            (rest[0] == u'/' || rest[0] == u'-') && shr_names_equal(rest.substr(1, name.size()), name);
        if (found)
            rest.remove_prefix(1 + name.size());
        return found;
    };
    // "/DEBUG=12 /KXDEBUG" gives 12, but with "/KXDEBUG" first the result is 0 at once and the
    // number stays unread.
    std::optional<uint32_t> category;
    while (!rest.empty()) {
        if (take_switch(settings::log))
            return category.value_or(0);
        if (take_switch(settings::log_category)) {
            // The cap at each digit keeps a long number from overflowing; without digits the
            // category stays 0.
            category = 0;
            for (; !rest.empty() && rest[0] >= u'0' && rest[0] <= u'9'; rest.remove_prefix(1))
                category = std::min<uint32_t>(*category * 10 + (rest[0] - u'0'), SHR_LOG_CATEGORIES);
        }
        rest.remove_prefix(!rest.empty());
    }
    return category;
}

void open_log(ShrLog* log, const std::u16string& executable, uint32_t category) {
    constexpr uint32_t CALLS = 30;
    constexpr uint32_t LINES = 31;
    // For /apps/shop.exe the first choice is /apps/shop.dbg, and the second is shop.dbg in the
    // current directory.
    const auto beside = std::filesystem::path(shr_to_utf8(executable)).replace_extension("dbg");
    // An installed application lies where its users can't write. It runs all the same where neither file can
    // be made.
    for (const std::filesystem::path& file : {beside, beside.filename()}) {
        if (shr_log_open(log, shr_from_utf8(file.native()).c_str()))
            break;
    }
    // Category 0 switches on both CALLS and LINES; with any other, the two calls name the same
    // one.
    shr_log_set_category(log, category ? category : CALLS, true);
    shr_log_set_category(log, category ? category : LINES, true);
}

// --- The run -----------------------------------------------------------------------------------------------

constexpr int32_t FAILED_RUN = 1;

OsModule* running_program() {
    OsModule* program = os_module_program();
    os_module_release(program); // It stays loaded by itself.
    return program;
}

// The instance is the application object's handle, by which scripts know an executable from a run in a tool.
void describe_run(FN_TASKINFO& task, const FN_RUNEXEINFO& info) {
    task.run_flags |= FN_RUN_IS_EXECUTABLE;
    task.start_instance = info.instance ? info.instance : running_program();
    task.previous_instance = info.previous_instance;
    task.command_line = info.command_line ? info.command_line : u"";
    task.show_command = info.show_command;
    task.icon_id = info.icon_id;
}

// An exit code other than 0 is kept. With 0, finished work gives 0 and calls left over give
// FAILED_RUN.
int32_t run_application(COB_THIS* ctx, OB_CLASS_KEY application_class, OB_POSTING_LIMIT last_work,
                        FN_SESSION_END& session_end) {
    session_end.watch(ctx);
    bool has_finished;
    // A restart opens and serves the application again in the same session; only the last round's
    // has_finished counts.
    do {
        FN_AppOpen(ctx, application_class);
        has_finished = FN_AppServe(ctx, last_work);
    } while (ctx->taskinfo->restart);
    if (FN_ActObjCountWindows(ctx)) // The user's session has ended.
        has_finished = FN_AppFinishPosted(ctx, last_work);
    session_end.leave();
    // The close event runs before the windows are destroyed, so its scripts can still use those
    // that are open.
    const int32_t exit_code = FN_AppClose(ctx, 1);
    FN_DestroyAllWindows(ctx);
    return exit_code || has_finished ? exit_code : FAILED_RUN;
}

int32_t report_failed_start(COB_THIS* ctx) {
    // A pending exception or an exit code already tells why the start failed, so the general error
    // is raised only without them.
    if (!ctx->pending_exception && !ctx->exit_code)
        rt_error(ctx, errors::no_application);
    rt_handle_uncaught_exception(ctx);
    return FAILED_RUN;
}

int32_t run_session(ShrLog* log, ShrHeap* heap, const std::u16string& executable, const FN_RUNEXEINFO& info,
                    FN_SESSION_END& session_end) {
    COB_THIS* ctx = ob_mgr_init(log, heap);
    if (!ctx)
        return FAILED_RUN;
    ob_set_mode(ctx, OB_MODE_DEPLOYED);
    ctx->code_kind = info.machine_code == 1;
    ctx->flags |= OB_FLAGS_FROM_EXECUTABLE;
    rt_init(ctx);
    ctx->clear_new_data = 0;
    describe_run(*FN_Init(ctx, info.instance, 0), info);

    int32_t exit_code;
    const OB_CLASS_KEY application_class = ob_init_executable(ctx, executable.c_str());
    if (ob_key_type(application_class) == OB_NO_CLASS) {
        exit_code = report_failed_start(ctx);
    } else {
        FN_ProcessRegisterMain(ctx);
        rt_start_run(ctx);
        exit_code = run_application(ctx, application_class, info.last_work, session_end);
    }

    ob_end_other_sessions(ctx);
    rt_stop_run(ctx);
    // This must be read while ctx still exists. A 3 from the application stays 3; only 0 gives way
    // to the session's code.
    if (!exit_code)
        exit_code = static_cast<int32_t>(ctx->exit_code);
    FN_Uninit(ctx);
    ob_mgr_terminate(ctx);
    return exit_code;
}

} // namespace

int32_t FN_RunExecutable(OsModule* instance, OsModule* previous_instance, const char16_t* command_line,
                         int32_t show_command, uint32_t icon_id, uint32_t machine_code) {
    // The last two members aren't given and keep their defaults: no separate file, and
    // OB_AFTER_LAST_WINDOW.
    const FN_RUNEXEINFO info = {instance,     previous_instance, command_line,
                                show_command, icon_id,           machine_code};
    return FN_MinimumVersion(instance) ? FN_RunExecutableEx(&info) : 0;
}

int32_t FN_RunExecutableEx(const FN_RUNEXEINFO* info) {
    os_raise_descriptor_limit();
    ShrHeap* heap = shr_heap_create(0);
    if (!heap)
        return FAILED_RUN;
    shr_heap_set_label(heap, u"Executable RTE/RTF");
    const std::u16string executable = info->file ? info->file : os_module_path(info->instance);
    ShrLog* log = shr_log_create();
    if (const auto category = debug_category(info->command_line ? info->command_line : u""))
        open_log(log, executable, *category);

    // It lives in this frame so that it outlasts the session it watches.
    FN_SESSION_END session_end;
    const OleThreadScope ole;
    const int32_t exit_code = run_session(log, heap, executable, *info, session_end);
    // The session was built on the log and the heap, so they go only after run_session has ended
    // it.
    shr_log_destroy(log);
    shr_heap_destroy(heap);
    KXROI_EndMasterRuntimes();
    ob_destroy_group_loader_factory();
    FN_ProcessMgrDelete();
    return exit_code;
}
