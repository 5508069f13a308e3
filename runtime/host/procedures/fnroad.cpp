/*
 * Carries a control's message from the lookup of its descriptor to an answer. FN_CtlProcedure
 * binds the message to the descriptor and to the window's own procedure, then hands it from stage
 * to stage. The first two stages answer with an optional, in which 0 is an answer like any other;
 * the shared step answers with a bool, whose true becomes 0. WM_PAINT can leave this order: a
 * control inside a translucent container leaves its painting to that container, and paint_faded
 * draws one that has a transparency itself. A stage that ends the road early must do for itself
 * what later ones would have done.
 */
#include "host/procedures/fnroad.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/drag/fndrag.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fntranslucent.h"
#include "host/run/fnidle.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnfocus.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rowboard/fnrowboard.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// --- Painting ----------------------------------------------------------------------------------------------

void announce_painting(const FN_CTLMESSAGE& message) {
    // With a DC the control paints into somebody's picture and the screen stays as it was, so the
    // parent has nothing to hear. The notice is posted and doesn't interrupt the painting.
    if (!message.dc())
        ws_post(ws_parent(message.ctl.hwnd), FN_WM_REDRAWN, message.ctl.hwnd);
}

// Tabs and user objects do, but for those whose window is that of a module or library.
bool paints_its_children(const FN_CTLDATA& container) {
    return !container.is(classes::userobject) || !container.savedWndProc;
}

// The outermost translucent tab or user object round a control, or 0. It paints all that it holds.
WsWindow fading_container(const FN_CTLDATA& ctl) {
    // The walk goes on after a find, so the last one wins: a tab at 30 per cent in a user object
    // at 20 gives the user object. It ends at the window, or at a parent without a descriptor.
    WsWindow found = 0;
    for (FN_CTLREF above = FN_ActObjFromHwnd(ws_parent(ctl.hwnd)); above && !above->is(classes::window);
         above = FN_ActObjFromHwnd(ws_parent(above->hwnd))) {
        if (above->transparency > 0 && paints_its_children(*above))
            found = above->hwnd;
    }
    return found;
}

// The children have nothing left to paint afterwards, or they would cover the picture with their opaque
// selves.
void paint_with_children(const FN_CTLMESSAGE& message) {
    const WsWindow window = message.window;
    if (ws_style(window) &
        WS_CLIPCHILDREN) // It stays off, since a change of style has a control paint again.
        ws_set_style(window, ws_style(window) & ~WS_CLIPCHILDREN);
    // Painting without a DC reaches only the invalid part of a window, and the blended picture has
    // to replace all of it.
    if (!message.dc())
        ws_invalidate(window, WsErase::No);
    FN_PaintTranslucentOverParent(message.ctl, window, message.dc(), FN_PRINTED::WithChildren);
    // Given a DC, the screen hasn't changed and the children still owe it their own painting, so
    // none is validated.
    for (const WsWindow child : message.dc() ? std::vector<WsWindow>{} : ws_children(window))
        ws_redraw_window(child, RDW_VALIDATE | RDW_FRAME | RDW_ALLCHILDREN);
}

bool paint_faded(const FN_CTLMESSAGE& message, FN_FADING fading) {
    FN_CTLDATA& ctl = message.ctl;
    // An edit control with the focus isn't faded: its WM_PAINT goes on to its own procedure.
    const bool is_being_typed_in = ctl.kind == FN_CTLKIND::Edit && ws_focus() == ctl.hwnd;
    if (ctl.transparency < 1 || is_being_typed_in)
        return false;
    switch (fading) {
    case FN_FADING::Never: return false;
    case FN_FADING::Text: FN_PaintTranslucentText(ctl, ctl.hwnd, message.dc()); break;
    case FN_FADING::OverBrush: FN_PaintTranslucentOverBrush(ctl, ctl.hwnd, message.dc()); break;
    case FN_FADING::WithChildren: paint_with_children(message); break;
    case FN_FADING::OverParent:
    case FN_FADING::ErasedOverParent:
        FN_PaintTranslucentOverParent(ctl, ctl.hwnd, message.dc(),
                                      fading == FN_FADING::OverParent ? FN_PRINTED::Client
                                                                      : FN_PRINTED::Erased);
        break;
    }
    // The answer ends the road before FN_CtlCommonMessage, which would otherwise send this notice.
    announce_painting(message);
    return true;
}

// True means that the background is done. WithBackdrop stores the brush and still gives false, so
// that the message goes on to the control, which then erases in its own way.
bool erase(const FN_CTLMESSAGE& message, FN_ERASING erasing) {
    FN_CTLDATA& ctl = message.ctl;
    if (!FN_IsTransparent(ctl.backColor))
        return erasing == FN_ERASING::ByEngine && FN_CtlEraseBkgnd(ctl.hwnd, message.dc());
    if (erasing == FN_ERASING::WithBackdrop)
        ctl.state<FN_BACKDROP>().brush = FN_CreateBackdropBrush(ctl.hwnd);
    else if (erasing == FN_ERASING::ByEngine)
        FN_PaintBackdrop(ctl.hwnd, message.dc());
    return erasing == FN_ERASING::ByEngine;
}

// --- What all classes do -----------------------------------------------------------------------------------

// A control without a pointer of its own leaves the choice to its class and its parents.
FN_ANSWER show_own_pointer(const FN_CTLMESSAGE& message) {
    // The low word of lparam is the hit-test code: over borders and scroll bars the usual pointers
    // stay.
    if (!message.ctl.cursor || ws_low(message.lparam) != HTCLIENT)
        return std::nullopt;
    // An answer here keeps the message from the default path, so the event is fired at this point,
    // and a script's answer goes before the control's pointer.
    const FN_ANSWER answer = FN_WndFireMessageEvent(message.ctl, message, events::kxm_setcursor);
    return answer ? *answer : FN_WindowSetCursor(message.window, message.lparam);
}

// Most cases do their work and break, so the script and the window's own procedure still get the
// message afterwards.
FN_ANSWER as_all_classes(const FN_CTLTRAITS& traits, const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_MOVE: FN_CtlStorePosition(ctl, fields::dragobject::x); break;
    case WM_SIZE: FN_CtlStoreSize(ctl, fields::dragobject::width); break;
    case WM_SHOWWINDOW: FN_CtlStoreVisible(ctl, message.wparam); break;
    case WM_GETOBJECT: FN_AccessibleAnnotate(ctl.hwnd, message.lparam); break;
    case WM_SETFOCUS:
        if (traits.applies_input_mode)
            FN_CtlApplyImeMode(ctl.hwnd, FN_ClassOf(ctl).input_mode_field);
        if (traits.focus_code)
            FN_NotifyParent(ctl, traits.focus_code);
        break;
    case WM_KILLFOCUS:
        // The code for the loss is the next number: a focus_code of 5 would be reported as 5 on
        // arrival and as 6 on leaving.
        if (traits.focus_code)
            FN_NotifyParent(ctl, traits.focus_code + 1);
        break;
    case WM_IME_NOTIFY:
        if (traits.applies_input_mode)
            FN_CtlImeNotify(ctl.hwnd, FN_ClassOf(ctl).input_mode_field, message.wparam);
        break;
    // The 0 is an answer and ends the road, while nullopt lets the control paint itself.
    case WM_PAINT: return paint_faded(message, traits.fading) ? FN_ANSWER(0) : std::nullopt;
    case WM_ERASEBKGND: return FN_UnlessZero(erase(message, traits.erasing));
    case WM_SETCURSOR: return show_own_pointer(message);
    case WM_CHOOSEFOCUS: // That is the window's choice.
    case WM_NCDESTROY:   // Its scripts have heard the last of it.
        return message.pass_on();
    }
    return std::nullopt;
}

// A view drags its items, and itself says when the user has begun to.
bool drags_on_press(const FN_CTLDATA& ctl) {
    return FN_CtlDragAuto(ctl) && !ctl.is(classes::listview, classes::treeview);
}

// A character that isn't typed into the control may stand for another one.
bool takes_characters(const FN_CTLMESSAGE& message) {
    // The question goes straight to the window's own procedure, so no script hears of it.
    return message.as(WM_GETDLGCODE).pass_on() & DLGC_WANTCHARS;
}

} // namespace

intptr_t FN_CtlProcedure(const FN_CTLTRAITS& traits, const WsMessage& given) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(given.window);
    // Without a saved procedure the one of the window's class is taken, but for a user object the
    // system's default one.
    WsWindowProc previous = ctl ? ctl->savedWndProc : nullptr;
    if (!previous) {
        const bool has_own = !ws_is_of_class(given.window, FN_USER_OBJECT_CLASS);
        previous = has_own ? ws_window_class(given.window).value_or(WsClass{}).procedure : ws_default_proc;
    }
    // Messages can come while the window has no descriptor; none of the stages could work on them.
    if (!ctl)
        return FN_CallOldWndProc(previous, given);

    // The control is validated without being drawn, or WM_PAINT would come again and again, and
    // the container is made invalid in its place. With a DC in wparam the control does draw, since
    // that is how it gets into a picture.
    if (const WsWindow container = given.number == WM_PAINT && !given.wparam ? fading_container(*ctl) : 0) {
        ws_invalidate(container);
        ws_redraw_window(given.window, RDW_VALIDATE | RDW_FRAME);
        return 0;
    }
    // This comes before the class's own way, which may end the road.
    if (given.number == WM_SETFOCUS)
        FN_SetRememberedControl(given.window);
    const FN_CTLMESSAGE message = {given, *ctl, previous, traits.map};
    if (const FN_ANSWER answer = traits.own_way ? traits.own_way(message) : std::nullopt)
        return *answer;
    if (const FN_ANSWER answer = as_all_classes(traits, message))
        return *answer;
    return traits.takes_shared_step && FN_CtlCommonMessage(message) ? 0 : FN_CtlDefaultPath(message);
}

// True ends the road with 0; false lets the message go on, even where something has been done with
// it.
bool FN_CtlCommonMessage(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    // A script run by an earlier stage may have destroyed the control.
    if (!ctl.alive())
        return false;
    switch (message.number) {
    case WM_PAINT: announce_painting(message); return false;
    // Sent and not posted, so the parent hears of it while the control is still in its old place.
    // Then the backdrop is renewed as for FN_WM_REFRESH_TRANSPARENT.
    case WM_WINDOWPOSCHANGING: ws_send(ws_parent(ctl.hwnd), FN_WM_REDRAWN, ctl.hwnd); [[fallthrough]];
    case FN_WM_REFRESH_TRANSPARENT: FN_RefreshBackdrop(ctl); return false;
    case WM_SYSCOLORCHANGE:
        FN_CtlResCreate(ctl);
        // The system tells top-level windows alone of new colours, so each level has to pass the
        // message down.
        for (const WsWindow child : ws_children(message.window))
            ws_send(child, WM_SYSCOLORCHANGE, message.wparam, message.lparam);
        return false;

    case WM_KEYDOWN: return FN_CtlKeyDown(ctl, message);
    // A parent that answers 0 has used the key up, and the control doesn't get it; any other
    // answer lets it go on.
    case WM_SYSKEYDOWN: return !message.send_to_parent();
    case WM_CHAR: return !takes_characters(message) && FN_MnemonicDispatch(ctl, message.wparam);
    case WM_SYSCHAR: return FN_MnemonicDispatch(ctl, message.wparam);

    case WM_MOUSEMOVE:
    case WM_NCMOUSEMOVE:
        // A mouse message can come without a move, and such a one mustn't count as the user's
        // activity. Dragging follows WM_MOUSEMOVE alone, whose point counts from the client area;
        // that of WM_NCMOUSEMOVE counts from the screen.
        if (FN_IsRealCtlMouseMove(ctl.context, message))
            FN_RecordActivityTime(ctl.context);
        return message.number == WM_MOUSEMOVE && FN_DragMove(ctl, message.mouse());
    case WM_LBUTTONDOWN:
        FN_RecordActivityTime(ctl.context);
        if (!drags_on_press(ctl))
            return false;
        // The press is used up, so a control that drags by itself doesn't also take it as a click.
        FN_DragBegin(ctl, message.mouse());
        return true;
    case WM_LBUTTONDBLCLK: return drags_on_press(ctl);
    case WM_LBUTTONUP:
    case WM_RBUTTONUP: FN_DragEnd(ctl.context); return false;
    case WM_RBUTTONDOWN:
    case WM_MBUTTONDOWN:
    case WM_NCLBUTTONDOWN:
    case WM_NCRBUTTONDOWN:
    case WM_NCMBUTTONDOWN: FN_RecordActivityTime(ctl.context); return false;
    case WM_CANCELMODE: FN_DragAbort(ctl.context); return false;
    case WM_CAPTURECHANGED: FN_DragCheckCapture(ctl.context); return false;
    default: return false;
    }
}

intptr_t FN_CtlDefaultPath(const FN_CTLMESSAGE& message) {
    const FN_ANSWER answer =
        FN_WndFireMessageEvent(message.ctl, message, FN_MessageEvent(message.number, message.map));
    return answer ? *answer : message.pass_on();
}

WsOwned FN_CreateBackdropBrush(WsWindow window) {
    const WsSize size = ws_client_rect(window).size();
    // A window without an area has no bitmap to make a brush from, so callers must reckon with an
    // empty one.
    if (size.empty())
        return {};
    const WsOffscreen behind(size, ws_client_dc(window));
    FN_PaintBackdrop(window, behind.dc());
    // A pattern brush keeps its own copy of the bitmap, so the surface may go at the end of the
    // function.
    return WsOwned(ws_create_pattern_brush(behind.bitmap()));
}
