// Handing controls to the engine's window procedures, and ending them.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnwndinfo.h"
#include "host/procedures/fnkeys.h"
#include "numbers/classes.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/ws_numbers.h"
#include "ws/ws_paint.h"

namespace {

// The saved procedure is cleared as it is put back, so a second call does nothing.
void restore(WsWindow window, WsWindowProc* saved) {
    if (*saved)
        ws_set_window_proc(window, std::exchange(*saved, nullptr));
}

} // namespace

// Without the comparison a second call would save the engine's own procedure as the old one, and
// passing messages on to it would never end.
void FN_CtlSubclass(FN_CTLDATA& ctl) {
    const FN_CTLCLASS& type = FN_ClassOf(ctl);
    const WsWindowProc procedure = type.choose_procedure ? type.choose_procedure(ctl) : type.procedure;
    if (!procedure || !ctl.hwnd || ws_window_proc(ctl.hwnd) == procedure)
        return;
    ctl.savedWndProc = ws_set_window_proc(ctl.hwnd, procedure);
    if (const std::optional<WsComboParts> parts = ws_combo_parts(ctl.hwnd)) { // It may be a user object's.
        const FN_CTLCLASS& drop_down = FN_ClassOf(classes::dropdownlistbox);
        // The edit and the list of a combo box are windows with procedures of their own. What they
        // had is kept here for FN_CtlUnsubclass.
        ctl.state<FN_DROP_DOWN_PROCEDURES>() = {ws_set_window_proc(parts->edit, drop_down.edit_procedure),
                                                ws_set_window_proc(parts->list, drop_down.list_procedure)};
    }
}

void FN_CtlUnsubclass(FN_CTLDATA& ctl) {
    restore(ctl.hwnd, &ctl.savedWndProc);
    if (const std::optional<WsComboParts> parts = ws_combo_parts(ctl.hwnd)) {
        restore(parts->edit, &ctl.state<FN_DROP_DOWN_PROCEDURES>().edit);
        restore(parts->list, &ctl.state<FN_DROP_DOWN_PROCEDURES>().list);
    }
}

// The control must have left the registry. The flag is set before anything else, so a call that
// comes back here during the clean-up returns at once. The window's procedures are restored while
// hwnd is still known.
void FN_CtlFree(FN_CTLDATA& ctl) {
    KX_ASSERT(!ctl.registration);
    if (std::exchange(ctl.freed, true))
        return;
    FN_CtlUnsubclass(ctl);
    FN_CtlResFree(ctl);
    FN_CtlDataFree(ctl);
    ctl.children.clear();
    ctl.instance.reset();
    ctl.hwnd = 0;
}

void FN_CtlRelease(FN_CTLREF ctl) {
    if (!FN_ActObjIsListed(*ctl))
        return;
    // Taken now, because FN_CtlFree sets hwnd to 0 and the button roles are ended by window.
    const WsWindow window = ctl->hwnd;
    // The holder lasts until FN_CtlFree is done, and is released only then.
    RootHolder kept = FN_ActObjUnregister(*ctl);
    FN_CtlFree(*ctl);
    kept.release(ctl->context);
    FN_ButtonRolesEnd(ctl->owner, window);
}

// Works from the innermost children outwards, so a container's window is destroyed after theirs.
// The list is moved out of the record before the descent.
void FN_CtlFreeAll(FN_CTLLIST controls) {
    for (const FN_CTLREF& ctl : controls) {
        FN_CtlFreeAll(std::move(ctl->children));
        ws_destroy_window(ctl->hwnd);
        FN_CtlFree(*ctl);
    }
}

// The window paints at once, while the parent hears of it by a posted message, after the current
// one. False when there is no parent or the post fails.
bool FN_CtlRedrawNotify(WsWindow window) {
    ws_update_window(window);
    const WsWindow parent = ws_parent(window);
    return parent && ws_post(parent, FN_WM_REDRAWN, window);
}

bool FN_IsNativeUserObject(FN_CTLDATA& ctl) {
    return ctl.is(classes::userobject) &&
           ctl.data<FN_USER_OBJECT_DATA>().type == enums::userobjects::customvisual && ctl.instance &&
           ob_get_underlying_object(ctl.context, ctl.instance.get());
}

// Looks at direct children only and takes the first that fits; 0 when there is no parent or no
// such child.
WsWindow FN_FindChildByClass(WsWindow parent, std::u16string_view class_name) {
    WsWindow child = parent ? ws_first_child(parent) : 0;
    while (child && !ws_is_of_class(child, class_name))
        child = ws_next_sibling(child);
    return child;
}
