// The updater of the application.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/toolbars/fntoolbarsettings.h"
#include "host/updates/fnupdaters.h"

// The application's settings are for its frames, and without any for its main windows.
template <class Action>
static void for_toolbar_windows(COB_THIS* ctx, Action action) {
    // The windows are gathered before any action runs, so an action that opens or closes one
    // doesn't disturb the walk. One that no longer has a descriptor when its turn comes is passed
    // over.
    std::vector<WsWindow> windows = FN_CollectWindowsOfType(ctx, FN_WNDKIND::Frame);
    if (windows.empty())
        windows = FN_CollectWindowsOfType(ctx, FN_WNDKIND::Main);
    for (const WsWindow window : windows) {
        if (const FN_CTLREF ctl = FN_ActObjFromHwnd(window))
            action(*ctl);
    }
}

void FN_FieldUpdateApplication(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    using Class = fields::application;
    constexpr uint32_t MS_PER_SECOND = 1000;
    // Another instance of the class may be assigned to as well, but only the one that the task
    // holds as its application affects the windows.
    if (instance != ctx->taskinfo->application)
        return;
    const FN_FIELDS in = {ctx, instance};
    if (field == Class::toolbartext) {
        for_toolbar_windows(ctx,
                            [on = in.flag(field)](FN_CTLDATA& window) { FN_ToolBarShowText(window, on); });
    } else if (field == Class::toolbartips) {
        for_toolbar_windows(ctx,
                            [on = in.flag(field)](FN_CTLDATA& window) { FN_ToolBarShowTips(window, on); });
    } else if (field == Class::toolbarframetitle || field == Class::toolbarsheettitle) {
        // Both titles share one call: the last argument is true for the frame title and false for
        // the sheet title.
        for_toolbar_windows(ctx, [field, title = in.text(field)](FN_CTLDATA& window) {
            FN_ToolBarSetTitle(window, title, field == Class::toolbarframetitle);
        });
    } else if (field == Class::ddetimeout) {
        // The field counts seconds and the task milliseconds, so 10 is stored as 10000.
        ctx->taskinfo->dde_timeout = in.integer(field) * MS_PER_SECOND;
    }
}
