/*
 * Runs an application as a plug-in on the host's own thread. FN_PluginStart makes a heap and a
 * session, fires the open event, and creates and shows the object. FN_PluginPollLoop then serves
 * requests and messages, and FN_PluginStop takes everything down. The FN_PLUGIN record ties the
 * start to the stop, and a null session in it means that there is nothing to stop. A count for the
 * whole process tells which stop is the last.
 */
#include "api/kxhosts.h"

#include "classes/instances/obcreate.h"
#include "core/context/kxthread.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obloader.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/requests/obrequest.h"
#include "host/run/fnpump.h"
#include "host/run/fnrun.h"
#include "host/run/fnruntime.h"
#include "host/run/obicontext.h"
#include "host/run/obprocess.h"
#include "host/windows/fnwindow.h"
#include "ole/fninplace.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"
#include "ws/ws_position.h"

namespace {

constexpr uint32_t SECURE_MODE = ~0x40u; // in `service_flags`

std::atomic<uint32_t> running_plugins = 0;

FN_PLUGIN_STATUS create_runtime(const FN_PLUGIN_SETTINGS& settings, FN_PLUGIN& plugin) {
    // Cleared before anything can fail, so a stop after a failed creation finds no session and
    // returns at once.
    plugin.session = nullptr;
    plugin.heap = shr_heap_create(0);
    if (!plugin.heap)
        return FN_PLUGIN_NO_HEAP;
    plugin.session = FN_CreateRuntime({.instance = settings.instance,
                                       .application = settings.application,
                                       .libraries = {settings.libraries, settings.library_count},
                                       .heap = plugin.heap,
                                       .machine_code = settings.machine_code,
                                       .sharing = settings.sharing});
    if (!plugin.session) {
        shr_heap_destroy(std::exchange(plugin.heap, nullptr));
        return FN_PLUGIN_NO_RUNTIME;
    }
    shr_heap_set_label(plugin.heap, u"Plugin RTE/RTF");
    // Counted only when heap and session both exist, so a failed start has nothing to take back.
    ++running_plugins;
    return FN_PLUGIN_STARTED;
}

FN_PLUGIN_STATUS show_object(COB_THIS* ctx, const FN_PLUGIN_SETTINGS& settings, FN_PLUGIN& plugin) {
    if (settings.parent && !plugin.window && !FN_WindowOpen(ctx, plugin.object, settings.open_in))
        return FN_PLUGIN_NO_WINDOW;
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, plugin.object);
    // The handle comes from the object's own record and replaces one that the host had set.
    // Without a record it becomes 0.
    plugin.window = ctx->taskinfo->active_window = ctl ? ctl->hwnd : 0;
    // Neither this call nor the next activates the window, so the host's own window stays the
    // active one.
    ws_set_window_pos(plugin.window, WS_TO_TOP, {0, 0, settings.width, settings.height}, SWP_NOACTIVATE);
    ws_show_window(plugin.window, SW_SHOWNOACTIVATE);
    return FN_PLUGIN_STARTED;
}

// Embedded objects live inside the window, so they are deactivated while it still exists.
void close_window(COB_THIS* ctx, WsWindow window) {
    FN_RowboardOleDeactivate(ctx, window);
    FN_OleDeactivateInPlace(ctx, window, WM_CLOSE);
    FN_WindowClosing(window);
    ws_destroy_window(window);
}

// It has sessions of its own, which share the loaded groups.
bool host_is_development_environment() {
    const std::u16string path = os_program_path();
    // In a path without a separator find_last_of gives npos, and npos + 1 is 0, so the whole text
    // is compared.
    return shr_names_equal(path.substr(path.find_last_of(u"\\/") + 1), u"KX126.EXE");
}

} // namespace

FN_PLUGIN_STATUS FN_PluginStart(const FN_PLUGIN_SETTINGS* settings, FN_PLUGIN* plugin) {
    // FN_PLUGIN_STARTED is 0, so this branch is taken for failures only.
    if (const FN_PLUGIN_STATUS status = create_runtime(*settings, *plugin))
        return status;
    COB_THIS* ctx = plugin->session;
    // The mode, the flags, the provider and the command line are in place before the open event,
    // whose script may depend on them.
    ctx->plugin_mode = 1;
    ctx->service_flags = SECURE_MODE;
    ob_set_session_icontext(ctx, settings->provider);
    ob_set_external_message_loop(ctx, true);
    ctx->taskinfo->command_line = settings->command_line ? settings->command_line : u"";
    FN_AppFireOpen(ctx, ctx->taskinfo->command_line);

    if (!settings->class_name)
        return FN_PLUGIN_STARTED;
    rt_nested(ctx, [&] {
        plugin->object = ob_create_by_name(ctx, settings->class_name);
        if (plugin->object)
            ob_insert_instance_ref(ctx, plugin->object, &plugin->object);
    });
    return plugin->object ? show_object(ctx, *settings, *plugin) : FN_PLUGIN_NO_OBJECT;
}

int32_t FN_PluginPollLoop(COB_THIS* ctx) {
    const ContextScope scope(ctx);
    RT_StandardDispatchHandler pump(ctx, true);
    // A flag left over from an earlier loop could end this one at once.
    ctx->taskinfo->exit_loop = false;
    ++ctx->taskinfo->loop_nesting;
    ob_run_dispatch_loop(ctx, 0, 0);
    --ctx->taskinfo->loop_nesting;
    return 0;
}

int32_t FN_PluginStop(FN_PLUGIN* plugin) {
    COB_THIS* ctx = plugin->session;
    if (!ctx)
        return 0;
    rt_add_task(ctx);
    if (plugin->window)
        close_window(ctx, plugin->window);
    ob_run_dispatch_loop(ctx, 0, 1);
    if (plugin->object)
        ob_destroy_obinst(ctx, plugin->object);
    ob_clear_instance_ref_no_del(ctx, &plugin->object);
    if (!FN_RtSuspended(ctx))
        FN_AppFireClose(ctx);

    // The session uses the heap, so it has to end before the heap is destroyed.
    FN_RuntimeDestroy(ctx);
    shr_heap_destroy(plugin->heap);
    *plugin = {};
    // The comparison sees the reduced count: of two plug-ins the first to stop gets 1 and skips
    // this, and the second gets 0.
    if (--running_plugins == 0) {
        if (!host_is_development_environment())
            ob_destroy_group_loader_factory();
        FN_ProcessMgrDelete();
    }
    return 0;
}
