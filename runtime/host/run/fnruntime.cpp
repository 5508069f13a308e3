/*
 * Builds a session that a host can call into, and takes it down again. FN_CreateRuntime starts the
 * engine on the caller's heap, ties the session to a parent when there is one to share with, and
 * loads and links the application; it runs no message loop. A minimum runtime gets neither a task
 * nor an application object. Once the session exists, a failure ends in FN_RuntimeDestroy, which
 * therefore also meets runtimes that are only partly set up.
 */
#include "host/run/fnruntime.h"

#include "classes/types/obtype.h"
#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "core/context/obmemory.h"
#include "distrib/obsession.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/oblink.h"
#include "groups/storage/obgroupops.h"
#include "host/descriptors/fntask.h"
#include "host/events/obtimer.h"
#include "host/requests/obshared.h"
#include "host/run/fnrun.h"
#include "host/run/fnsession.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "os/os_module.h"
#include "os/os_process.h"
#include "shr/services/shr_http.h"
#include "shr/services/shr_service.h"

namespace {

constexpr char16_t DEFAULT_APPLICATION[] = u"__kx_default_application";

// Makes it the session's; without a class when it isn't there. The session knows it before it is loaded: its
// global variables can begin with instances, whose scripts use the others.
OB_CLASS_KEY find_application(COB_THIS* ctx, const char16_t* name) {
    // For "shop" it looks for "shop.apl", and the first library that has it wins.
    const std::u16string entry = std::u16string(name) + u".apl";
    const char16_t* library = ob_first_library_with(ctx, entry.c_str());
    if (!library)
        return ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
    ob_set_default_appl(ctx, library, name);
    const uint32_t group = ob_group_reference(ctx, library, name, classes::application);
    return group == OB_NO_GROUP ? ob_class_key(OB_NO_GROUP, OB_NO_CLASS)
                                : ob_class_reference(ctx, group, name);
}

// All that a runtime will want of its parent is taken now: only a child runtime is sure to end first.
void descend(COB_THIS* ctx, COB_THIS* parent) {
    ob_get_local_session(ctx)->parent = ob_get_local_session(parent);
    if (ctx->taskinfo && parent->taskinfo)
        ctx->taskinfo->family = parent->taskinfo->family;
}

void start_run(COB_THIS* ctx, const FN_RUNTIME& settings) {
    ob_set_mode(ctx, settings.is_minimum ? OB_MODE_MINIMUM : OB_MODE_DEPLOYED);
    ctx->flags |= OB_FLAGS_FROM_EXECUTABLE;
    rt_init(ctx);
    ctx->clear_new_data = 0;
    ctx->code_kind = settings.machine_code;
    // Without FN_Init there is no taskinfo, so code that serves minimum runtimes too must check
    // for null.
    if (!settings.is_minimum)
        FN_Init(ctx, settings.instance, 1)->in_component_server =
            shr_get_component_service(SHR_SERVICE_STATE);
    // find_application searches these libraries, so they must be set before load_application.
    ob_set_liblist(ctx, settings.libraries.data(), static_cast<uint32_t>(settings.libraries.size()), false);
    rt_start_run(ctx);
    // os_module_path gives a temporary string, so the session needs a copy of its own.
    ctx->module_path =
        ob_dup_string_in_subpool(ctx, os_module_path(settings.instance).c_str(), SHR_BASE_POOL);
}

bool load_application(COB_THIS* ctx, const FN_RUNTIME& settings) {
    if (!(settings.sharing ? ob_share_typedef_group(ctx, settings.sharing)
                           : ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0)))
        return false;
    // The type definitions are in place by now. A key without a class, a failed link or a failed
    // FN_AppCreate each make the whole load fail.
    const OB_CLASS_KEY key =
        find_application(ctx, settings.application ? settings.application : DEFAULT_APPLICATION);
    return ob_key_type(key) != OB_NO_CLASS && ob_link_project(ctx, ob_key_group(key)) &&
           (settings.is_minimum || FN_AppCreate(ctx, key));
}

// It is false when the process has no descriptor left. The session could still wait for its calls, but open
// nothing.
bool prepare_for_client(COB_THIS* ctx) {
    ctx->error_policy.shows_box = false;
    ctx->taskinfo->cookies = std::make_shared<ShrHttpCookies>();
    return os_take_descriptor() != nullptr;
}

} // namespace

COB_THIS* FN_CreateRuntime(const FN_RUNTIME& settings) {
    if (!settings.heap)
        return nullptr;
    shr_heap_set_label(settings.heap,
                       settings.is_minimum ? u"RuntimeCreateMinimum RTE/RTF" : u"RuntimeCreate RTE/RTF");
    ShrLog* log =
        settings.sharing && !settings.is_minimum ? shr_log_share(settings.sharing->log) : shr_log_create();
    COB_THIS* ctx = ob_mgr_init(log, settings.heap);
    if (!ctx) {
        // There is no session to pass to FN_RuntimeDestroy yet, so the log is ended here.
        shr_log_destroy(log);
        return nullptr;
    }
    start_run(ctx, settings);
    // This comes after start_run, because descend copies the parent's family into the taskinfo
    // made there.
    if (settings.sharing)
        descend(ctx, settings.sharing);
    const bool is_ready = settings.works_for == FN_WORKS_FOR::Application || prepare_for_client(ctx);
    if (is_ready && load_application(ctx, settings))
        return ctx;
    FN_RuntimeDestroy(ctx);
    return nullptr;
}

uint32_t FN_RuntimeDestroy(COB_THIS* ctx) {
    // It is taken now, since ctx can't be read after ob_mgr_terminate. With borrowed tables it is
    // null, and the log isn't ended here.
    ShrLog* log = ctx->borrowed_tables ? nullptr : ctx->log;
    const Counted session(ob_find_local_session(ctx)); // the heap may be its own
    rt_add_task(ctx);
    FN_DestroyAllWindows(ctx);
    ob_stop_timers(ctx);
    ob_clear_shared_objects(ctx);
    FN_AppRelease(ctx);
    rt_stop_run(ctx);
    ob_unshare_typedef_group(ctx);
    FN_Uninit(ctx);
    ob_mgr_terminate(ctx);
    shr_log_destroy(log);
    // The counted reference still holds the local session though ctx is gone, so its parent can be
    // read; without a parent, null is passed.
    rt_add_task(session && session->parent ? session->parent->getContext() : nullptr);
    return 1;
}

std::u16string FN_ApplicationName(const COB_THIS* ctx) {
    const std::u16string entry = ctx->appl_name ? ctx->appl_name : DEFAULT_APPLICATION;
    // "shop.apl" gives "shop". Without a dot, find returns npos and the whole name is kept.
    return entry.substr(0, entry.find(u'.'));
}
