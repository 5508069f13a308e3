/*
 * Runs a guest application, one of its windows or a debugging run inside a session that has an
 * application already. start_run links the guest and describes the run in the task record, and
 * end_run removes the windows and stops the run. In between, an OwnApplication keeps the session's
 * application class and instance until they are written back. The debugging pair spreads these
 * steps over two calls, with before_debugging carrying the saved application from one to the
 * other.
 */
#include "api/kxhosts.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obtype.h"
#include "core/values/otassign.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "groups/storage/obgroupops.h"
#include "host/descriptors/fntask.h"
#include "host/run/fnrun.h"
#include "host/run/obprocess.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"
#include "ws/ws_screen.h"

namespace {

// The application that the session had before.
class OwnApplication {
public:
    explicit OwnApplication(COB_THIS* ctx) : class_(ctx->appl_class), instance_(ctx->appl_instance) {}
    void put_back(COB_THIS* ctx) const { rt_set_class_handle(ctx, class_, instance_.get()); }

private:
    OB_CLASS_KEY class_;
    RootHolder instance_;
};

// Set from the start of debugging until its stop, and null otherwise. There is one for the
// process, not one for each session.
OwnApplication* before_debugging = nullptr;

void describe_run(FN_TASKINFO& task, const FN_GUEST_APPLICATION& application) {
    task.run_flags = application.flags;
    task.executable = application.instance;
    task.start_instance = task.previous_instance = nullptr;
    task.command_line.clear();
    task.show_command = -1;
    task.large_icon = application.large_icon;
    task.small_icon = application.small_icon;
}

// It gives the application's class. The run has started even when that can't be linked.
std::optional<OB_CLASS_KEY> start_run(COB_THIS* ctx, const FN_GUEST_APPLICATION& application) {
    // The wait cursor stands while the guest is linked, and the old one comes back before the
    // result is looked at, so a failure restores it too.
    const WsCursor cursor = ws_set_cursor(ws_stock_cursor(IDC_WAIT));
    // The flag is turned round: flags of 0 set clear_new_data, and FN_RUN_UNCHECKED clears it.
    ctx->clear_new_data = !(application.flags & FN_RUN_UNCHECKED);
    rt_start_run(ctx);
    const uint32_t group =
        ob_group_reference(ctx, application.library, application.name, classes::application);
    const bool linked = group != OB_NO_GROUP && ob_link_project(ctx, group);
    FN_ProcessRegisterMain(ctx);
    ws_set_cursor(cursor);
    if (!linked) {
        ws_beep();
        return std::nullopt;
    }
    describe_run(*ctx->taskinfo, application);
    return ob_class_reference(ctx, group, application.name);
}

// The windows and the other sessions go while the run still lasts, so rt_stop_run has to stay
// last.
void end_run(COB_THIS* ctx) {
    FN_DestroyAllWindows(ctx);
    ob_end_other_sessions(ctx);
    rt_stop_run(ctx);
}

// NoObject and Refused are kept apart because only Refused becomes the -1 of FN_RunWindow.
enum class Opening { Done, NoObject, Refused };

Opening open_window(COB_THIS* ctx, OB_CLASS_KEY window_class) {
    RootHolder window(ob_create_obinst(ctx, window_class));
    if (!window)
        return Opening::NoObject;
    // The global variable is set before the opening, so scripts that run during it can reach the
    // window by its class name.
    ot_assign_global_var_obinst(ctx, ob_get_obinst_class_name(ctx, window.get()), window.get());
    const FN_FIELDS fields = {ctx, window.get()};
    // A child window needs a parent, and the opening below passes 0 for it.
    if (fields.choice<enums::windowtype>(fields::window::windowtype) == enums::windowtype::child)
        fields.set_choice(fields::window::windowtype, enums::windowtype::popup);
    const bool opened = window && FN_WindowOpen(ctx, window.get(), 0);
    // An object whose window didn't open is destroyed here, so that it doesn't outlast the
    // attempt.
    if (!opened && window)
        ob_destroy_obinst(ctx, window.get());
    window.release(ctx);
    return opened ? Opening::Done : Opening::Refused;
}

} // namespace

int32_t FN_RunApplication(COB_THIS* ctx, const FN_GUEST_APPLICATION* application) {
    const std::optional<OB_CLASS_KEY> application_class = start_run(ctx, *application);
    if (application_class) {
        const OwnApplication own(ctx);
        // The guest is opened at least once, and again while the restart flag is set after
        // serving. It isn't linked again for that.
        do {
            FN_AppOpen(ctx, *application_class);
            FN_AppServe(ctx);
        } while (ctx->taskinfo->restart);
        FN_AppClose(ctx, true);
        own.put_back(ctx);
    }
    end_run(ctx);
    return application_class.has_value();
}

// An application that can't be linked gives 0, a window object that can't be created gives 1, and
// a window that refuses to open gives -1.
int32_t FN_RunWindow(COB_THIS* ctx, const FN_GUEST_APPLICATION* application, OB_CLASS_KEY window_class,
                     uint32_t suspend) {
    FN_TASKINFO& task = *ctx->taskinfo;
    const std::optional<OB_CLASS_KEY> application_class = start_run(ctx, *application);
    Opening opening = Opening::NoObject;
    if (application_class) {
        const OwnApplication own(ctx);
        while (FN_AppCreate(ctx, *application_class)) {
            task.suspended = suspend;
            opening = open_window(ctx, window_class);
            if (opening == Opening::Done)
                FN_AppServe(ctx);
            // A restart counts only after a window that did open, so one that keeps failing can't
            // loop for ever.
            if (opening != Opening::Done || !task.restart)
                break;
        }
        FN_AppClose(ctx, false);
        own.put_back(ctx);
    }
    // Each path comes through here. Otherwise the session would stay suspended when its own
    // application is back.
    task.suspended = false;
    end_run(ctx);
    return opening == Opening::Refused ? -1 : application_class.has_value();
}

int32_t FN_StartZephraDebug(COB_THIS* ctx, const FN_GUEST_APPLICATION* application) {
    if (!start_run(ctx, *application))
        return 0;
    delete std::exchange(before_debugging, new OwnApplication(ctx));
    ctx->taskinfo->running = true;
    return 1;
}

int32_t FN_StopZephraDebug(COB_THIS* ctx) {
    ctx->taskinfo->running = false;
    // The exchange empties the variable, and the unique_ptr frees what it held. Without a saved
    // application nothing is put back, but the run is ended all the same.
    if (const std::unique_ptr<OwnApplication> own{std::exchange(before_debugging, nullptr)})
        own->put_back(ctx);
    end_run(ctx);
    return 1;
}
