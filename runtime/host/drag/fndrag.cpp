/*
 * Runs the drags of a session, one under way at a time. The record hangs on the session's task,
 * and is looked up afresh at each call, since a script fired on the way may have ended it or begun
 * another. A drag goes from FN_DragBegin through FN_DragMove to FN_DragEnd, which fires the drop,
 * or to FN_DragAbort, which fires nothing. Each move finds the control under the pointer, sets
 * cursor and picture, and then tells the targets. The source has to keep the mouse capture: once
 * that is lost, the next move or check ends the drag.
 */
#include "host/drag/fndrag.h"

#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fntask.h"
#include "host/drag/fndragpicture.h"
#include "host/events/fnnotify.h"
#include "numbers/classes.h"
#include "ole/fnolewindow.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_drag_image.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

// One drag. Any script can end it and begin another, so whoever fires an event holds it, and asks afterwards
// whether it is still under way.
struct FN_DRAG {
    FN_CTLREF source;
    WsPoint start;
    WsWindow target = 0; // It has been entered, and not left since.
    bool under_way = true;
    // Set just before the drop is told, and never cleared. With it the record can still be asked
    // for after `under_way` has become false.
    bool dropping = false;
};

namespace {

using Drag = std::shared_ptr<FN_DRAG>;

// During a drop the source may already be destroyed, and its event must still learn what was
// dropped. At any other time a dead source means that there is no drag.
Drag current(COB_THIS* ctx) {
    const Drag drag = ctx->taskinfo ? ctx->taskinfo->drag : nullptr;
    return drag && (drag->dropping || drag->source->alive()) ? drag : nullptr;
}

// Stricter than current(): it gives null while the drop's event runs, so a script there can begin
// a new drag.
Drag under_way(COB_THIS* ctx) {
    const Drag drag = current(ctx);
    return drag && drag->under_way ? drag : nullptr;
}

// --- What the user sees ------------------------------------------------------------------------------------

// It lies in the source's class extension, so that nothing shows any more when the source has gone.
class Feedback {
public:
    ~Feedback() { end(); }

    void begin(FN_DRAG_PICTURE picture, WsPoint start) {
        image_ = std::make_shared<WsSurface>(std::move(picture.image));
        // The picture keeps its distance from the pointer. With the corner at (100, 50) and a
        // start at (110, 60) the offset is (-10, -10), and a pointer at (200, 200) puts the corner
        // at (190, 190).
        offset_ = picture.corner - start;
    }

    // With an icon that can be loaded the pointer shows that alone.
    void load_cursor(const FN_CTLDATA& source) {
        const FN_RESOURCE icon = FN_ResLoadIcon(source.context, 0, source.dragIcon);
        cursor_.reset(
            icon ? ws_create_cursor(ws_icon_image(icon, WS_ICON_SIZE), WsRect::of(WS_ICON_SIZE).center())
                 : 0);
    }

    // There are three looks: the stock "no" cursor without a picture, the source's own icon
    // without a picture, or the arrow with the picture beside it.
    void show(WsPoint pointer, bool may_drop) const {
        ws_set_cursor(!may_drop ? ws_stock_cursor(IDC_NO)
                      : cursor_ ? cursor_.get()
                                : ws_stock_cursor(IDC_ARROW));
        ws_set_drag_image(may_drop && !cursor_ ? image_ : nullptr, pointer + offset_);
    }

    void end() {
        // The picture also marks that feedback is on, even when an icon is shown in its place. A
        // second call, or the destructor after it, therefore leaves the cursor alone.
        if (!std::exchange(image_, nullptr))
            return;
        ws_set_drag_image(nullptr);
        // The arrow replaces the icon's cursor before that is freed, so the one on display isn't
        // destroyed.
        ws_set_cursor(ws_stock_cursor(IDC_ARROW));
        cursor_.reset();
    }

private:
    std::shared_ptr<const WsSurface> image_;
    WsPoint offset_; // from the pointer to its corner
    WsOwned cursor_;
};

// Frames and scroll bars show that nothing can be dropped, although they take a drop like the rest.
void FN_DragSetCursor(const FN_DRAG& drag, const FN_CTLDATA* target, WsPoint pointer) {
    // The default procedure makes the hit test, so the target's own handling of it plays no part.
    // HTNOWHERE counts as a place to drop for controls, but not for windows.
    const intptr_t part = target ? ws_default_proc(target->hwnd, WM_NCHITTEST, 0, ws_pack(pointer)) : 0;
    const bool may_drop = target && (part == HTCLIENT || ws_is_minimized(target->hwnd) ||
                                     (part == HTNOWHERE && !target->is(classes::window)));
    if (drag.under_way && drag.source->alive())
        drag.source->state<Feedback>().show(pointer, may_drop);
}

// --- Targets -----------------------------------------------------------------------------------------------

FN_CTLREF target_at(COB_THIS* ctx, WsPoint pointer) {
    // The innermost window may be none of the session's objects, for instance a part of a control.
    // The search then climbs through the parents until one is known, and gives null if none is.
    FN_CTLREF target;
    for (WsWindow window = ws_window_at(pointer); window && !target; window = ws_parent(window))
        target = FN_ActObjFindByHwnd(ctx, window);
    return target;
}

enum Step : uint16_t { Drop, Enter, Leave, Within };

// Most kinds have a run of codes in the order of the steps.
std::optional<uint16_t> code_for(FN_CTLKIND kind, Step step) {
    // Indexed by step: Drop 35, Enter 32, Leave 34, Within 33. The other kinds add the step to a
    // base, so a button gets 18 for Drop and 21 for Within.
    constexpr uint16_t OLE_CODES[] = {35, 32, 34, 33};
    switch (kind) {
    case FN_CTLKIND::None:
    case FN_CTLKIND::Drawing: return std::nullopt;
    case FN_CTLKIND::Button: return 18 + step;
    case FN_CTLKIND::Rowboard: return 2560 + step;
    case FN_CTLKIND::DropDown: return 20 + step;
    case FN_CTLKIND::Edit: return 1549 + step;
    case FN_CTLKIND::ListBox: return 16 + step;
    case FN_CTLKIND::Slider: return 21 + step;
    case FN_CTLKIND::UserObject: return 25 + step;
    case FN_CTLKIND::Ole: return OLE_CODES[step];
    default: return uint16_t{FN_DRAG_CODES} + step;
    }
}

// A window gets the message itself, 2049 for Drop up to 2052 for Within. A control's event goes
// through its parent as a notification. Nothing is sent where there is no target or its kind has
// no codes.
void tell(WsWindow window, Step step) {
    const FN_CTLREF target = FN_ActObjFromHwnd(window);
    if (target && target->is(classes::window))
        target->send(uint32_t{FN_WM_FIRST_DRAG} + step);
    else if (const std::optional<uint16_t> code = target ? code_for(target->kind, step) : std::nullopt)
        FN_NotifyParent(*target, *code);
}

void FN_DragNotify(FN_DRAG& drag, WsWindow target) {
    if (target == drag.target)
        return tell(target, Within);
    // The target is cleared before its event fires, so a nested call doesn't tell it twice that it
    // was left. That event's script may also end the drag, hence the test before the new target is
    // entered.
    tell(std::exchange(drag.target, 0), Leave);
    if (drag.under_way && drag.source->alive()) {
        drag.target = target;
        tell(target, Enter);
    }
}

// --- Ending ------------------------------------------------------------------------------------------------

void FN_DragCleanup(FN_DRAG& drag) {
    // This comes first, so that whatever the next steps set off finds no drag under way and can't
    // end it a second time.
    drag.under_way = false;
    drag.source->state<Feedback>().end();
    if (ws_capture() == drag.source->hwnd)
        ws_release_capture();
}

void forget(const Drag& drag) {
    // The script of a drop may have begun another drag, which has then taken this place in the
    // task and must stay.
    if (FN_TASKINFO* task = drag->source->context->taskinfo; task && task->drag == drag)
        task->drag.reset();
}

// A script's drag begins on the control, wherever the pointer was.
bool begin_at_pointer(FN_CTLDATA& ctl) {
    WsPoint pointer = ws_pointer_position();
    if (const WsRect rect = ws_window_rect(ctl.hwnd); ws_is_visible(ctl.hwnd) && !rect.contains(pointer)) {
        // The pointer moves to the nearest point of the control: with a left edge at 100, a
        // pointer at x = 40 goes to 100 and keeps its y if that is within. A hidden control leaves
        // the pointer where it is.
        pointer = {std::clamp(pointer.x, rect.left, rect.right),
                   std::clamp(pointer.y, rect.top, rect.bottom)};
        ws_set_pointer_position(pointer);
    }
    return FN_DragBegin(ctl, ws_screen_to_client(ctl.hwnd, pointer));
}

int16_t FN_DragByMode(FN_CTLDATA& ctl, std::optional<enums::dragmodes> mode) {
    constexpr int16_t NOT_FOR_CUSTOM_CONTROLS = -9;
    if (ctl.is(classes::olecontrol))
        return KXROI_ControlDoDragDrop(ctl);
    if (ctl.is(classes::olecustomcontrol))
        return NOT_FOR_CUSTOM_CONTROLS;
    // A call without a mode begins a drag.
    switch (mode.value_or(enums::dragmodes::begin)) {
    case enums::dragmodes::begin: return fn_status(ctl.hwnd && begin_at_pointer(ctl));
    case enums::dragmodes::end: return fn_status(FN_DragEnd(ctl.context));
    case enums::dragmodes::cancel: return fn_status(FN_DragAbort(ctl.context));
    }
    return fn_status(false);
}

} // namespace

bool FN_CtlDragAuto(const FN_CTLDATA& ctl) {
    return ctl.dragAuto || under_way(ctl.context);
}

bool FN_DragBegin(FN_CTLDATA& ctl, WsPoint point) {
    COB_THIS* ctx = ctl.context;
    // An old drag whose source has lost the capture would otherwise block this one.
    FN_DragCheckCapture(ctx);
    if (under_way(ctx))
        return false;
    // The picture may be copied from what the control shows, so pending painting is done first.
    ws_update_window(ctl.hwnd);
    FN_DRAG_PICTURE picture = FN_DragPicture(ctl);
    ws_set_capture(ctl.hwnd);
    // Making the picture and taking the capture send messages, whose handlers may have destroyed
    // the control or begun a drag themselves.
    if (!ctl.alive() || under_way(ctx))
        return false;

    const Drag drag =
        std::make_shared<FN_DRAG>(FN_DRAG{ctl.shared_from_this(), ws_client_to_screen(ctl.hwnd, point)});
    // The record is in place before the first event, in which a script may already ask for the
    // source or cancel. That event is Enter, and goes to the source itself.
    ctx->taskinfo->drag = drag;
    ctl.state<Feedback>().begin(std::move(picture), drag->start);
    ctl.state<Feedback>().load_cursor(ctl);
    FN_DragSetCursor(*drag, &ctl, drag->start);
    FN_DragNotify(*drag, ctl.hwnd);
    return true;
}

bool FN_DragMove(const FN_CTLDATA& ctl, WsPoint point) {
    const Drag drag = under_way(ctl.context);
    if (!drag)
        return false;
    // The move comes from another control, or the capture has gone elsewhere. The drag ends
    // without an event, and the caller treats the move as an ordinary one.
    if (drag->source.get() != &ctl || ws_capture() != ctl.hwnd) {
        FN_DragAbort(ctl.context);
        return false;
    }
    const WsPoint pointer = ws_client_to_screen(ctl.hwnd, point);
    const FN_CTLREF target = target_at(ctl.context, pointer);
    FN_DragSetCursor(*drag, target.get(), pointer);
    if (drag->under_way)
        FN_DragNotify(*drag, target ? target->hwnd : 0);
    return true;
}

bool FN_DragEnd(COB_THIS* ctx) {
    const Drag drag = under_way(ctx);
    if (!drag)
        return false;
    // The order matters: `dropping` keeps the source available to the event, the cleanup gives
    // back cursor and capture before any script runs, and the task lets go of the record only
    // after the event.
    drag->dropping = true;
    FN_DragCleanup(*drag);
    tell(drag->target, Drop);
    forget(drag);
    return true;
}

bool FN_DragAbort(COB_THIS* ctx) {
    const Drag drag = under_way(ctx);
    if (!drag)
        return false;
    // Unlike a drop, this takes the record from the task first, so the source can't be asked for
    // any more. The current target isn't told that it was left.
    forget(drag);
    FN_DragCleanup(*drag);
    return true;
}

void FN_DragCheckCapture(COB_THIS* ctx) {
    if (const Drag drag = under_way(ctx); drag && ws_capture() != drag->source->hwnd)
        FN_DragAbort(ctx);
}

void FN_DragIconChanged(FN_CTLDATA& ctl) {
    const Drag drag = under_way(ctl.context);
    if (!drag || drag->source.get() != &ctl)
        return;
    // The new icon shows at once, without waiting for the next move of the mouse.
    ctl.state<Feedback>().load_cursor(ctl);
    const WsPoint pointer = ws_pointer_position();
    FN_DragSetCursor(*drag, target_at(ctl.context, pointer).get(), pointer);
}

FN_CTLREF FN_DragSource(COB_THIS* ctx) {
    const Drag drag = current(ctx);
    return drag ? drag->source : nullptr;
}

WsPoint FN_DragStartPoint(COB_THIS* ctx) {
    const Drag drag = current(ctx);
    return drag ? drag->start : WsPoint{};
}

uint32_t fnDrag(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, FN_DragByMode);
}

uint32_t fnDraggedObject(COB_THIS* ctx, uint32_t) {
    const FN_CTLREF source = FN_DragSource(ctx);
    return fn_return(ctx, FnObject<classes::dragobject>{source ? source->instance.get() : nullptr});
}
