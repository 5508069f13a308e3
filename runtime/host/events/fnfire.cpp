#include "host/events/fnfire.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obprotoquery.h"
#include "core/context/obcurent.h"
#include "engine/calls/fncall.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnarguments.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "uis/uis_dock.h"

namespace {

// While it lives, the window object in which the control lies is the one whose event is running.
class EventWindowScope {
public:
    EventWindowScope(COB_THIS* ctx, const FN_CTLDATA* ctl) : ctx_(ctx) {
        if (ctl)
            outer_ =
                std::exchange(ctx->taskinfo->event_window, ctl->is(classes::window) ? ctl->hwnd : ctl->owner);
    }
    EventWindowScope(const EventWindowScope&) = delete;
    EventWindowScope& operator=(const EventWindowScope&) = delete;

    // The script may have destroyed either of the task's two windows. The other then takes its place.
    ~EventWindowScope() {
        FN_TASKINFO* task = ctx_->taskinfo;
        if (!task)
            return;
        if (outer_ && ws_is_window(outer_))
            task->event_window = outer_;
        else if (!task->event_window || !ws_is_window(task->event_window))
            task->event_window = task->active_window;
        if (task->active_window && !ws_is_window(task->active_window)) {
            const bool is_sheet = ws_ex_style(task->event_window) & WS_EX_MDICHILD;
            const WsWindow docking_frame = uis_dock_get_manager(task->event_window); // The sheet may float.
            task->active_window = is_sheet ? ws_top_level(docking_frame ? docking_frame : task->event_window)
                                           : task->event_window;
        }
    }

private:
    COB_THIS* ctx_;
    WsWindow outer_ = 0;
};

// A session without an application has only the global variable.
OB_OBJECT* message_object(COB_THIS* ctx) {
    if (ctx->taskinfo && ctx->taskinfo->message)
        return ctx->taskinfo->message;
    const OBDATA* variable = ob_get_global_var_data(ctx, u"message");
    return variable && variable->is_object() ? variable->instance : nullptr;
}

// The slot of the class's script for the event, or OB_NO_ID.
uint32_t script_for(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event) {
    return event == FN_UNMAPPED
               ? OB_NO_ID
               : ob_get_event_id_from_token(ctx, ob_get_obinst_class_hndl(ctx, instance), event);
}

bool fires_system_events(COB_THIS* ctx) {
    constexpr uint32_t MODES_WITHOUT = 1 << 5 | 1 << 9; // Objects are being designed or reported on.
    return !(MODES_WITHOUT >> ctx->mode & 1) && !FN_RtSuspended(ctx);
}

// A control has each of these events once. A constructor can open a control in its own, and a destructor can
// close its control or the window: each begins a second round.
struct OnceEvents {
    bool constructor = false;
    bool destructor = false;
};

// A page of a tab is constructed when it has its controls, and what has no constructor gets no destructor.
bool page_takes(FN_CTLDATA& page, uint32_t event) {
    const bool is_constructed = page.state<OnceEvents>().constructor;
    return event == events::kxm_destructor
               ? is_constructed
               : !is_constructed && page.state<FN_USER_OBJECT_STATE>().has_controls;
}

void fire_on_children(FN_CTLDATA& container, uint32_t event);

bool fire_on_tree(FN_CTLDATA& ctl, uint32_t event) {
    if (ctl.is(classes::userobject) && ctl.state<FN_USER_OBJECT_STATE>().is_tab_page &&
        !page_takes(ctl, event))
        return false;
    auto& had = ctl.state<OnceEvents>();
    if (!std::exchange(event == events::kxm_destructor ? had.destructor : had.constructor, true))
        FN_CtlTriggerEvent(ctl, event);
    fire_on_children(ctl, event);
    return true;
}

void fire_on_children(FN_CTLDATA& container, uint32_t event) {
    for (const FN_CTLREF& child : FN_CTLLIST(container.children)) {
        if (child->hwnd)
            fire_on_tree(*child, event);
    }
}

} // namespace

// --- By event ----------------------------------------------------------------------------------------------

FN_FIRED FN_FireEvent(COB_THIS* ctx, OB_OBJECT* instance, const FN_EVENT_PARAMETERS& parameters,
                      uint32_t event, uint32_t vtable_id) {
    if (!instance)
        return {};
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    const EventWindowScope scope(ctx, ctl.get());
    const KeptResult interrupted(ctx);
    const WeakHolder target(instance); // Asking the control for an argument can run another script.
    FN_EVENT_ARGUMENTS arguments(ctx, ctl.get(), parameters, event);
    const RT_CALL call = {0, instance};
    if (!arguments.make(call, vtable_id))
        return {};

    FN_FIRED fired;
    if (target) {
        const std::span<OBDATA> cells = arguments.cells();
        fired.status = RT_EXEC_RESULT{rtRoutineExec(ctx, &call, cells.data(), cells.size(), vtable_id, 1, 0)};
        if (const OB_VALUE_SLOT* result = fired.ran() ? rtReturnValGet(ctx) : nullptr)
            fired.value = FnValue(ctx, &result->node).as<int32_t>();
        rtReturnValFree(ctx);
    }
    arguments.finish();
    return fired;
}

FN_FIRED FN_TriggerEventByToken(COB_THIS* ctx, OB_OBJECT* instance, uintptr_t wparam, intptr_t lparam,
                                uint32_t event) {
    if (!instance || !fires_system_events(ctx))
        return {};
    const uint32_t slot = script_for(ctx, instance, event);
    if (slot == OB_NO_ID)
        return {RT_NOT_OPENED};
    FN_SetMessageParameters(ctx, wparam, lparam);
    FN_FIRED fired;
    rt_nested(ctx, [&] { fired = FN_FireEvent(ctx, instance, {wparam, lparam}, event, slot); });
    return fired;
}

FN_FIRED FN_CtlTriggerEvent(const FN_CTLDATA& ctl, uint32_t event, uintptr_t wparam, intptr_t lparam) {
    return FN_TriggerEventByToken(ctl.context, ctl.instance.get(), wparam, lparam, event);
}

FN_FIRED FN_WndTriggerEvent(WsWindow window, uintptr_t wparam, intptr_t lparam, uint32_t event) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl ? FN_CtlTriggerEvent(*ctl, event, wparam, lparam) : FN_FIRED{};
}

FN_FIRED FN_TriggerEventByVtableId(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id) {
    if (!instance || FN_RtSuspended(ctx))
        return {};
    const uint32_t routine =
        ob_get_routid_from_vtable_id(ctx, ob_get_obinst_class_hndl(ctx, instance), vtable_id);
    if (static_cast<uint16_t>(routine) == OB_NO_ID)
        return {RT_NOT_OPENED};
    return FN_FireEvent(ctx, instance, {}, FN_STANDARD_EVENT, vtable_id);
}

bool FN_FireEventTree(WsWindow window, uint32_t event) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return false;
    if (!ctl->is(classes::window))
        return fire_on_tree(*ctl, event);
    fire_on_children(*ctl, event);
    return true;
}

// --- By message --------------------------------------------------------------------------------------------

std::optional<intptr_t> FN_WndFireMessageEvent(const FN_CTLDATA& ctl, const WsMessage& message,
                                               uint32_t event) {
    COB_THIS* ctx = ctl.context;
    OB_OBJECT* instance = ctl.instance.get();
    if (!instance || FN_RtSuspended(ctx))
        return std::nullopt;
    uint32_t slot = script_for(ctx, instance, event);
    if (slot == OB_NO_ID) {
        event = events::kxm_other;
        slot = script_for(ctx, instance, event);
    }
    OB_OBJECT* facts = slot == OB_NO_ID ? nullptr : message_object(ctx);
    if (!facts)
        return std::nullopt;

    ob_set_longptr_field(ctx, facts, fields::message::windowhandle, message.window);
    ob_set_uint_field(ctx, facts, fields::message::messagenumber, message.number);
    FN_SetMessageParameters(ctx, message.wparam, message.lparam);
    FN_ResetMessageResult(ctx);
    std::optional<intptr_t> answer;
    rt_nested(ctx, [&] {
        const FN_FIRED fired = FN_FireEvent(ctx, instance, {message.wparam, message.lparam}, event, slot);
        if (fired.ran() &&
            (fired.value || FN_FIELDS{ctx, message_object(ctx)}.flag(fields::message::processed)))
            answer = fired.value;
    });
    return answer;
}

intptr_t FN_CallOldWndProc(WsWindowProc procedure, const WsMessage& message) {
    return procedure && ws_is_window(message.window)
               ? procedure(message.window, message.number, message.wparam, message.lparam)
               : 0;
}

// --- The message object ------------------------------------------------------------------------------------

void FN_SetMessageParameters(COB_THIS* ctx, uintptr_t wparam, uintptr_t lparam) {
    OB_OBJECT* message = message_object(ctx);
    if (!message)
        return;
    ob_set_longptr_field(ctx, message, fields::message::wordparm, wparam);
    ob_set_longptr_field(ctx, message, fields::message::longparm, lparam);
    if (ctx->taskinfo)
        ctx->taskinfo->event_longparm = lparam;
}

void FN_ResetMessageResult(COB_THIS* ctx) {
    const FN_FIELDS message = {ctx, message_object(ctx)};
    message.set_flag(fields::message::processed, false);
    message.set_long(fields::message::returnvalue, 0);
}
