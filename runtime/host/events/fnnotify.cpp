/*
 * Turns the messages in which controls report to their parents into events of the control's
 * object. Command, scroll and notify messages are each traced back to a descriptor, and the
 * class's own hooks or the shared maps choose the event number. A preparing hook can run before
 * the script. After the script, the finishing hook runs only if the control is still alive, since
 * a script may destroy it. The small senders at the end make such reports themselves.
 */
#include "host/events/fnnotify.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/events/fnfire.h"
#include "host/run/fnsession.h"
#include "host/toolbars/fntoolbar.h"
#include "numbers/classes.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_paint.h"

using namespace events;

namespace {

int32_t fire(const FN_CTLDATA& ctl, const WsMessage& message, uint32_t event) {
    FN_ResetMessageResult(ctl.context);
    return FN_CtlTriggerEvent(ctl, event, message.wparam, message.lparam).value;
}

// --- Commands ----------------------------------------------------------------------------------------------

uint16_t code_of(const WsMessage& message) {
    // WM_COMMAND has the code in the high word of wparam and the control's id in the low one; the
    // scroll messages have their code in the low word.
    return message.number == WM_COMMAND ? ws_high(message.wparam) : ws_low(message.wparam);
}

intptr_t run_command_event(FN_CTLDATA& ctl, const WsMessage& message, uint32_t event) {
    if (!ctl.instance)
        return 0;
    const FN_CTLCLASS& type = FN_ClassOf(ctl);
    // This hook runs even while events are suspended, so whether one can fire is asked only
    // afterwards.
    if (type.before_command)
        type.before_command(ctl, message, code_of(message));
    if (!FN_CanFire(ctl))
        return 0;
    const int32_t result = fire(ctl, message, event);
    // The script may have closed the control. The finishing hook must not work on it then, and the
    // script's result goes back as it is.
    if (!ctl.alive())
        return result;
    const auto finish = type.after_command;
    return finish ? finish(ctl, message, event, result) : result;
}

// --- WM_NOTIFY ---------------------------------------------------------------------------------------------

uint32_t prepare_notice(FN_CTLDATA& ctl, const WsMessage& message) {
    // A class with a map of its own decides alone here: neither the shared map nor before_notice
    // is asked, even when it gives FN_UNMAPPED.
    if (const auto map_event = FN_ClassOf(ctl).map_event)
        return map_event(ctl, message);
    const uint32_t event = FN_NotifyEvent(ctl.classId, ws_record<WsNotify>(message.lparam)->code);
    const auto prepare = FN_ClassOf(ctl).before_notice;
    return prepare ? prepare(ctl, message.lparam, event) : event;
}

intptr_t finish_notice(FN_CTLDATA& ctl, intptr_t record, uint32_t event, intptr_t result) {
    const auto finish = FN_ClassOf(ctl).after_notice;
    return finish ? finish(ctl, record, event, result) : result;
}

} // namespace

intptr_t FN_CtlCommandNotify(const WsMessage& message) {
    const auto sender = static_cast<WsWindow>(message.lparam);
    const FN_CTLREF ctl = FN_ActObjFromHwnd(sender);
    const uint16_t code = code_of(message);
    if (!ctl || ctl->is(classes::window)) {
        if (message.number == WM_COMMAND)
            FN_ToolBarCommand(message);
        return 0;
    }
    const auto map_event = FN_ClassOf(*ctl).map_event;
    uint32_t event = map_event ? map_event(*ctl, message) : FN_UNMAPPED;
    // Unlike with WM_NOTIFY, a class map that finds nothing leaves the choice to the shared map.
    if (event == FN_UNMAPPED)
        event = FN_CommandEvent(ctl->classId, code);
    // Codes without an event are served too, and before any script runs.
    if (const auto serve = FN_ClassOf(*ctl).serve_command)
        serve(*ctl, code);
    return event == FN_UNMAPPED ? 0 : run_command_event(*ctl, message, event);
}

intptr_t FN_RbFireNotifyEvent(COB_THIS* ctx, const WsMessage& message, OB_OBJECT* instance) {
    if (message.lparam)
        return FN_CtlCommandNotify(message);
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance ? instance : ctx->curr_instance);
    // With no sender to ask, the code is looked up as a rowboard's, and the class's map_event and
    // serve_command are passed over.
    const uint32_t event = FN_CommandEvent(classes::rowboard, ws_high(message.wparam));
    return ctl && event != FN_UNMAPPED ? run_command_event(*ctl, message, event) : 0;
}

intptr_t FN_CtlNotify(const WsMessage& message) {
    const auto* head = ws_record<WsNotify>(message.lparam);
    const FN_CTLREF ctl = head ? FN_ActObjFromHwnd(head->from) : nullptr;
    if (!ctl)
        return 0;
    const uint32_t event = prepare_notice(*ctl, message);
    // A tree view gets the notice itself first. Its answer stands unless a script runs, whose
    // value then replaces it.
    intptr_t result =
        ctl->kind == FN_CTLKIND::TreeView ? ctl->send(WM_NOTIFY, message.wparam, message.lparam) : 0;
    if (event == FN_UNMAPPED)
        return result;
    if (!FN_CanFire(*ctl)) { // An item's record ends all the same.
        const bool item_goes = event == kxm_lvndeleteitem || event == kxm_tvndeleteitem;
        return item_goes ? finish_notice(*ctl, message.lparam, event, result) : result;
    }

    FN_ResetMessageResult(ctl->context);
    if (const FN_FIRED fired = FN_CtlTriggerEvent(*ctl, event, message.wparam, message.lparam); fired.ran())
        result = fired.value;
    return ctl->alive() ? finish_notice(*ctl, message.lparam, event, result) : result;
}

bool FN_CanFire(const FN_CTLDATA& ctl) {
    return ctl.instance && !FN_RtSuspended(ctl.context);
}

void FN_NotifyParent(const FN_CTLDATA& ctl, uint16_t code) {
    ws_send(ws_parent(ctl.hwnd), WM_COMMAND, ws_pack(ws_window_id(ctl.hwnd), code), ctl.hwnd);
}

void FN_RepaintIfTransparent(const FN_CTLDATA& ctl) {
    if (FN_IsTransparent(ctl.backColor))
        ws_invalidate(ctl.hwnd);
}

void FN_NotifyModified(const FN_CTLDATA& ctl, WsWindow edit, uint16_t code) {
    if (!ws_send(edit, EM_GETMODIFY))
        return;
    // The flag is cleared before the report, so that a change made while the parent handles it
    // sets the flag anew and isn't lost.
    ws_send(edit, EM_SETMODIFY, false);
    FN_NotifyParent(ctl, code);
}
