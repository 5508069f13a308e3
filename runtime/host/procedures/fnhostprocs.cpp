// The procedures of the controls that host another engine: Ink, OLE and the row engine.
#include "classes/instances/obcreate.h"
#include "host/descriptors/fnclassdata.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnprocedures.h"
#include "host/procedures/fnroad.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnbackground.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnink.h"
#include "ole/fninplace.h"
#include "ole/fnolewindow.h"
#include "rowboard/fnrowboard.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

// --- Ink ---------------------------------------------------------------------------------------------------

// The child takes the focus, and hands it back through no window when it wants that reported.
FN_ANSWER ink_picture(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (message.number == WM_SIZE)
        FN_InkResize(ctl);
    // Everything but the two focus messages stays unanswered, WM_SIZE included, so the resizing
    // above doesn't end that message.
    if (message.number != WM_SETFOCUS && message.number != WM_KILLFOCUS)
        return std::nullopt;
    const WsWindow child = ws_first_child(ctl.hwnd);
    const WsWindow other = message.wparam;
    // wparam is the other window of the change. When the focus arrives from elsewhere, the last
    // branch moves it to the child; the WM_KILLFOCUS which that causes names the child and isn't
    // reported, so the handover inside the control doesn't look like a loss.
    if (message.number == WM_KILLFOCUS) {
        if (!child || other != child)
            FN_NotifyParent(ctl, ctl.is(classes::inkedit) ? FN_INK_EDIT_KILLFOCUS : FN_BN_KILLFOCUS);
    } else if (!other || !child) {
        // With no window to come from, or no child to pass the focus to, the arrival is reported
        // instead.
        FN_NotifyParent(ctl, FN_INK_SETFOCUS);
    } else if (ws_focus() != child) {
        ws_set_focus(child);
    }
    return std::nullopt;
}

FN_ANSWER ink_edit(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_ERASEBKGND: return 0;
    case WM_RBUTTONDOWN: // The host has fired the event already, unless the component is hidden.
        if (message.ctl.transparency > 0)
            return std::nullopt;
        [[fallthrough]];
    case WM_LBUTTONDOWN: return !FN_CtlCommonMessage(message);
    default: return ink_picture(message);
    }
}

// --- OLE ---------------------------------------------------------------------------------------------------

bool is_reflected(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    // clang-format off
    case WM_COMMAND: case WM_NOTIFY: case WM_PARENTNOTIFY: case WM_HSCROLL: case WM_VSCROLL: case WM_DRAWITEM:
    case WM_MEASUREITEM: case WM_DELETEITEM: case WM_COMPAREITEM: case WM_VKEYTOITEM: case WM_CHARTOITEM:
        return true; // clang-format on
    default: return message.asks_for_colors();
    }
}

void activate_on(FN_CTLDATA& ctl, enums::omactivation occasion) {
    // The caller may have run code that ended the control, so alive() comes first, and the class
    // is checked before the data are read as FN_OLE_DATA.
    if (ctl.alive() && ctl.is(classes::olecontrol) && ctl.data<FN_OLE_DATA>().activation == occasion)
        FN_OleControlActivate(ctl);
}

FN_ANSWER ole_control(const FN_CTLMESSAGE& message) {
    // A registered message gets its number at run time, so it can't be a case label below; the
    // static keeps it after the first call.
    static const uint32_t document_close = ws_register_message(FN_OLE_DOCUMENT_CLOSE);
    FN_CTLDATA& ctl = message.ctl;
    if (is_reflected(message))
        return FN_OleControlReflect(ctl, message);
    if (message.number == document_close && FN_OleControlIsDocument(ctl))
        FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);

    switch (message.number) {
    case WM_SETFOCUS:
        FN_OleControlNoteFocus(ctl, true);
        activate_on(ctl, enums::omactivation::activateongetfocus);
        // Activation may end the control, so it is tested again before the focus goes on. If this
        // window no longer has the focus afterwards, 0 ends the message; otherwise it stays
        // unanswered.
        if (ctl.alive())
            FN_OleControlTakeFocus(ctl);
        return ws_focus() == ctl.hwnd ? std::nullopt : FN_ANSWER(0);
    case WM_KILLFOCUS:
        if (FN_OleControlIsActive(ctl))
            ws_invalidate(ctl.hwnd);
        // Focus that moves to a window inside the control still counts as the control's.
        if (!ws_is_descendant(message.wparam, ctl.hwnd))
            FN_OleControlNoteFocus(ctl, false);
        break;
    case WM_LBUTTONDOWN:
        // Both deactivations come before a drag or an activation starts, and a control that is
        // already active skips them.
        if (!FN_OleControlIsActive(ctl)) {
            FN_RowboardOleDeactivate(ctl.context, ctl.hwnd);
            FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);
        }
        if (FN_OleControlBeginDrag(ctl))
            return 0;
        // A control that already has the focus gets no new WM_SETFOCUS from a click, so the click
        // itself has to activate it.
        activate_on(ctl, enums::omactivation::activateongetfocus);
        break;
    case WM_LBUTTONDBLCLK: activate_on(ctl, enums::omactivation::activateondoubleclick); break;
    case FN_WM_OLE_RETRY_DEACTIVATE:
        // wparam holds a window and lparam a message number. Only a WM_CLOSE is posted again, and
        // only after the deactivation has succeeded.
        if (FN_OleDeactivateInPlace(ctl.context, message.wparam, message.lparam) &&
            message.lparam == WM_CLOSE)
            ws_post(message.wparam, WM_CLOSE);
        break;
    case WM_SHOWWINDOW:
        if (!message.wparam)
            FN_OleWindowHidden(ctl.context, ctl.hwnd);
        break;
    case WM_SIZE: FN_OleControlPlaced(ctl); break;
    case FN_WM_OLE_NOTICE: FN_OleControlNotify(ctl, message.lparam); break;
    }
    return std::nullopt;
}

// --- Rowboards and DataStores ------------------------------------------------------------------------------

void destroy_object_in(FN_CTLDATA& ctl, uint32_t field) {
    // An empty field leaves nothing to do.
    if (OB_OBJECT* object = ctl.fields().object(field))
        ob_destroy_obinst(ctl.context, object);
}

// The engine keeps its object in the window's first word. Without one the control is a plain window.
bool has_engine(const FN_CTLDATA& ctl) {
    return ws_window_word(ctl.hwnd, 0);
}

// The engine answers a key with 0 when it has used it, and a character with 0 when it hasn't.
FN_ANSWER rowboard_keys(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_KEYDOWN:
        // The engine goes first; FN_CtlCommonMessage gets the key if there is no engine or if it
        // returned something other than 0. The answer is 0 either way.
        if (!has_engine(message.ctl) || message.pass_on())
            FN_CtlCommonMessage(message);
        return 0;
    // A 0 from the engine sends the character on to FN_CtlCommonMessage; the answer is 1 when
    // either of them returns something other than 0.
    case WM_CHAR: return message.pass_on() || FN_CtlCommonMessage(message);
    case WM_SYSKEYDOWN: // Alt+Down drops the choices of a cell.
        return message.send_to_parent() || message.wparam == VK_DOWN ? FN_CtlDefaultPath(message) : 0;
    // With an engine, FN_CtlCommonMessage is left out; without one it goes first, and the
    // character is passed on only if it returns 0.
    case WM_SYSCHAR: return has_engine(message.ctl) || !FN_CtlCommonMessage(message) ? message.pass_on() : 0;
    case FN_RBM_ESCAPE: return FN_UnlessZero(message.as(WM_KEYDOWN, VK_ESCAPE).send_to_parent());
    default: return std::nullopt;
    }
}

// A Rowboard may have a title bar, and so be minimised, maximised and closed.
FN_ANSWER rowboard_frame(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_PAINT:
        if (!ws_is_minimized(ctl.hwnd))
            return std::nullopt;
        FN_PaintIconic(ctl.hwnd, WsPaint(ctl.hwnd).dc());
        return 0;
    case WM_ERASEBKGND: return FN_UnlessZero(ws_is_minimized(ctl.hwnd));
    case WM_QUERYDRAGICON: return OsHandle{ctl.bigIcon};
    case WM_GETMINMAXINFO: {
        // The default handling runs first, so it can't overwrite the size set here: the parent's
        // client area, grown by the border width.
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (auto* limits = ws_record<WsMinMax>(message.lparam))
            limits->max_size = ws_client_rect(ws_parent(ctl.hwnd)).inset(-WS_BORDER_WIDTH).size();
        return answer;
    }
    case WM_SYSCOMMAND:
        // Windows uses the four low bits of wparam itself, so 0xF063 must still count as SC_CLOSE,
        // 0xF060.
        if ((message.wparam & SC_MASK) != SC_CLOSE)
            return std::nullopt;
        // An answer from the event stops the closing. Without one the control is only hidden, not
        // destroyed, and its stored visibility is set to match.
        if (const FN_ANSWER answer = FN_WndFireMessageEvent(ctl, message, events::kxm_syscommand))
            return answer;
        FN_CtlStoreVisible(ctl, false);
        ws_show_window(ctl.hwnd, SW_HIDE);
        return 0;
    default: return std::nullopt;
    }
}

FN_ANSWER rowboard_way(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_DESTROY:
        ctl.send(WM_SETICON, ICON_BIG);
        ctl.send(WM_SETICON, ICON_SMALL);
        destroy_object_in(ctl, fields::rowboard::object);
        return std::nullopt;
    case WM_MOUSEACTIVATE: // The click is delivered.
        return ctl.bringToTop ? std::nullopt : FN_ANSWER(MA_NOACTIVATE);
    case WM_GETOBJECT:
    case FN_RBM_GET_OBJECT:
    case FN_RBM_GET_CHILD_OBJECT: return FN_UnlessZero(FN_RowboardAccessible(ctl.hwnd, message.lparam));
    }
    // An answer of 0 is still an answer, so a key that the engine has used doesn't go on to
    // rowboard_frame.
    const FN_ANSWER answer = rowboard_keys(message);
    return answer ? answer : rowboard_frame(message);
}

FN_ANSWER data_store(const FN_CTLMESSAGE& message) {
    // The object is destroyed before WM_DESTROY goes on. WM_NCDESTROY, the last message a window
    // gets, skips FN_CtlDefaultPath.
    if (message.number == WM_DESTROY)
        destroy_object_in(message.ctl, fields::datastore::object);
    return message.number == WM_NCDESTROY ? message.pass_on() : FN_CtlDefaultPath(message);
}

} // namespace

FN_CONTROL_PROCEDURE(FN_InkEditWnd, .own_way = ink_edit, .map = FN_MESSAGE_MAP::Button)
FN_CONTROL_PROCEDURE(FN_InkPictureWnd, .own_way = ink_picture, .map = FN_MESSAGE_MAP::Button)
FN_CONTROL_PROCEDURE(FN_OleControlWnd, .own_way = ole_control, .map = FN_MESSAGE_MAP::Button)
FN_CONTROL_PROCEDURE(FN_RowboardWnd, .own_way = rowboard_way, .map = FN_MESSAGE_MAP::Rowboard,
                     .fading = FN_FADING::OverParent)
FN_CONTROL_PROCEDURE(FN_DataStoreWnd, .own_way = data_store, .map = FN_MESSAGE_MAP::Rowboard)
