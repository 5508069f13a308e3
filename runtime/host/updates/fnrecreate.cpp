/*
 * Replaces the window of a control by a newly created one while the control's object lives on.
 * `Exchange` reads the old window's state in its constructor, and its steps then run in a fixed
 * order: detach the old window, create the new one, and finish by handing over focus, typing state
 * and roles. Edit controls lose the old window before the new one is made; for the others it stays
 * until then, so that a failed creation can return to it. Rowboards and datastores also have the
 * instance in their `object` field replaced, and the former one is destroyed after a success.
 */
#include "host/updates/fnrecreate.h"

#include "classes/instances/obcreate.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/procedures/fnradio.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnoledraw.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace classes;

namespace {

// For a user object the type decides, and only custom visual ones are refused. Windows, tabs, the
// MDI client and drawing objects are refused by class.
bool can_be_recreated(FN_CTLDATA& ctl) {
    if (ctl.is(userobject))
        return ctl.data<FN_USER_OBJECT_DATA>().type != enums::userobjects::customvisual;
    return !ctl.is(window, tab, mdiclient) && !FN_IsDrawObject(ctl);
}

// --- The exchange ------------------------------------------------------------------------------------------

// All that the new window takes over from the old one. Neither has a descriptor while both exist, so that
// nothing which they tell their parent becomes an event.
class Exchange {
public:
    explicit Exchange(FN_CTLDATA& ctl)
        : ctl_(ctl), old_(ctl.hwnd), in_front_(ws_previous_sibling(old_)), rect_(ws_rect_in_parent(old_)),
          id_(ws_window_id(old_)), focused_(ws_focus_is_within(old_)), redraws_(ws_redraw_is_on(old_)) {
        if (FN_IsEdit(ctl) || FN_IsDropDown(ctl))
            text_ = ws_window_text(old_);
        const WsWindow typed_in = FN_TypingWindow(ctl);
        // The ends are fetched through pointers because the message's return value has only 16
        // bits for each, too few for a position such as 70000.
        ws_send(typed_in, EM_GETSEL, ws_address(&selection_start_), ws_address(&selection_end_));
        modified_ = ws_send(typed_in, EM_GETMODIFY);
        first_line_ = ws_send(typed_in, EM_GETFIRSTVISIBLELINE);
    }

    // Undoes what ties the control to the old window while the descriptor still holds its handle;
    // clearing the handle has to come last. `keep_old` is the way back.
    void detach_old() {
        FN_CtlSetTip(ctl_, u"");
        if (ctl_.is(olecontrol, olecustomcontrol))
            FN_OleControlLeaveWindow(ctl_);
        else
            FN_OwnerFree(ctl_);
        FN_CtlUnsubclass(ctl_);
        FN_ActObjSetWindow(ctl_, 0);
    }

    // The focus would otherwise pass through the parent to another control.
    void destroy_old() {
        if (ws_focus_is_within(old_))
            ws_set_focus(0);
        ws_destroy_window(old_);
    }

    void keep_old() {
        attach(old_);
        FN_OwnerInit(ctl_);
    }

    // The window is made hidden, and where the old one is now: its parent may have been scrolled.
    bool create_new() {
        FN_FieldGetRefresh(ctl_);
        ctl_.text = text_.value_or(ctl_.text);
        // The style is put back right after the creation, whether it succeeded or not, because
        // `finish` reads `WS_VISIBLE` from it to decide whether to show the window.
        const uint32_t style = std::exchange(ctl_.style, ctl_.style & ~WS_VISIBLE);
        const bool created = create_keeping_pictures();
        ctl_.style = style;
        // False covers both a failed creation and a control that ended during it. `recreate` tells
        // them apart with `alive` before it returns to the old window.
        if (!created || !ctl_.alive())
            return false;
        if (old_)
            take_over();
        return true;
    }

    // The new window is shown and focused before the old one is destroyed, so the focus has
    // already left the old one. The descriptor is attached only after that, and the control may
    // have ended by then.
    void finish() {
        const WsWindow window = ctl_.hwnd;
        if (ctl_.style & WS_VISIBLE)
            ws_set_window_pos(window, 0, {},
                              SWP_SHOWWINDOW | SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
        if (focused_)
            ws_set_focus(window);
        restore_typing();
        destroy_old();
        if (!ctl_.alive())
            return;
        attach(window);
        if (!window)
            return;
        hand_over_roles();
        if (ctl_.style & WS_VISIBLE)
            FN_CtlRedrawNotify(window);
    }

private:
    void attach(WsWindow window) {
        FN_ActObjSetWindow(ctl_, window);
        FN_CtlSubclass(ctl_);
    }

    // Scripts may have added pictures to those that a list's fields name.
    bool create_keeping_pictures() {
        FN_LIST_PICTURES* const pictures = ctl_.classExt.find<FN_LIST_PICTURES>();
        FN_LIST_PICTURES kept = pictures ? std::move(*pictures) : FN_LIST_PICTURES{};
        const bool created = FN_CtlCreate(ctl_, ctl_.parentWnd);
        // The kept pictures go back even if the creation failed, since the old window may be used
        // again. `pictures` points into the control's extension, so it is not touched once the
        // control has ended; when it is null, `kept.images` is empty too.
        if (kept.images && ctl_.alive())
            *pictures = std::move(kept);
        return created;
    }

    void take_over() {
        ws_set_window_id(ctl_.hwnd, id_);
        // Placing it behind the same sibling keeps the stacking order. Only the position is taken
        // from the old rectangle; the size is the one it was created with.
        ws_set_window_pos(ctl_.hwnd, in_front_, rect_, SWP_NOSIZE | SWP_NOACTIVATE);
        if (!redraws_)
            ctl_.send(WM_SETREDRAW, false);
        if (const auto take_over = FN_ClassOf(ctl_).take_over)
            take_over(old_, ctl_);
    }

    // It comes after the focus, with which some of these windows select their whole text.
    void restore_typing() {
        const WsWindow typed_in = FN_TypingWindow(ctl_);
        ws_send(typed_in, EM_SETSEL, selection_start_, selection_end_);
        ws_send(typed_in, EM_SETMODIFY, modified_);
        ws_send(typed_in, EM_LINESCROLL, 0, first_line_ - ws_send(typed_in, EM_GETFIRSTVISIBLELINE));
    }

    void hand_over_roles() {
        const auto replace = [this](WsWindow& role) {
            // Without the test of `old_`, a control that had no window would match every role that
            // is still 0 and claim it.
            if (old_ && role == old_)
                role = ctl_.hwnd;
        };
        if (FN_WNDINFO* info = FN_ActObjWindowInfo(ctl_.owner)) {
            for (WsWindow* role : {&info->remembered_control, &info->cancel_button, &info->declared_default,
                                   &info->current_default})
                replace(*role);
        }
        if (focused_)
            FN_SetRememberedControl(ctl_.hwnd);
        // Radio buttons keep the handle of their group box, so those next to a new group box have
        // to be pointed to it.
        if (!ctl_.is(groupbox))
            return;
        for (const WsWindow sibling : ws_children(ctl_.parentWnd)) {
            if (const FN_CTLREF radio = FN_ActObjFromHwnd(sibling); radio && radio->is(radiobutton))
                replace(radio->state<FN_RADIO_GROUP>().group_box);
        }
    }

    FN_CTLDATA& ctl_;
    // Members are initialised in the order of their declaration, and those below are read from
    // this window, so it has to stay ahead of them.
    const WsWindow old_;
    const WsWindow in_front_;
    const WsRect rect_;
    const uint16_t id_;
    const bool focused_;
    const bool redraws_;
    // Unset for classes whose text is not read from the window. An empty text is a value of its
    // own: an edit that the user has cleared stays empty instead of getting the descriptor's text.
    std::optional<std::u16string> text_;
    uint32_t selection_start_ = 0;
    uint32_t selection_end_ = 0;
    bool modified_ = false;
    intptr_t first_line_ = 0;
};

// These classes never have two windows at once.
void FN_CtlRecreateEdit(FN_CTLDATA& ctl) {
    Exchange exchange(ctl);
    exchange.detach_old();
    exchange.destroy_old();
    // The old window is gone at this point, so there is no `keep_old` to turn to, and destroying
    // it may have ended the control.
    if (ctl.alive() && exchange.create_new())
        exchange.finish();
}

bool recreate(FN_CTLDATA& ctl) {
    Exchange exchange(ctl);
    exchange.detach_old();
    const bool created = exchange.create_new();
    if (created)
        exchange.finish();
    else if (ctl.alive())
        exchange.keep_old();
    return created;
}

// The row engine puts a new instance into the field `object`, and the one before ends with the old control.
void recreate_rowboard(FN_CTLDATA& ctl) {
    COB_THIS* ctx = ctl.context;
    const uint32_t field = ctl.is(rowboard) ? fields::rowboard::object : fields::datastore::object;
    // Holds the former instance across the exchange, during which the field gets another one.
    // After a failure the control goes on with the former instance, so it is then only released,
    // not destroyed.
    RootHolder object(ctl.fields().object(field));
    if (recreate(ctl) && object)
        ob_destroy_obinst(ctx, object.get());
    object.release(ctx);
}

} // namespace

void FN_CtlRecreateControl(FN_CTLDATA& ctl) {
    if (!ctl.instance || !can_be_recreated(ctl))
        return;
    if (ctl.is(multilineedit, editmask))
        FN_CtlRecreateEdit(ctl);
    else if (ctl.is(rowboard, datastore))
        recreate_rowboard(ctl);
    else
        recreate(ctl);
}
