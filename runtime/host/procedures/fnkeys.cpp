/*
 * Moves the focus by keyboard and presses buttons for the controls of a window. FN_CtlKeyDown
 * takes keys from a control and FN_KeyOut those from a window of foreign code inside one; both try
 * Tab through FN_TabKey and offer Enter and Escape to the parent window. Letters go through
 * FN_MnemonicDispatch, which searches the owner's tree of children in three rounds. The default
 * button is shared state in FN_WNDINFO: declared_default is the button to fall back on,
 * current_default the one that has taken its place, and the focus functions move the second only
 * while the first is set.
 */
#include "host/procedures/fnkeys.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/events/fntrig.h"
#include "host/procedures/fnradio.h"
#include "host/windows/fnfocus.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fninplace.h"
#include "ole/fnolesettings.h"
#include "ole/fnolewindow.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace classes;

namespace {

// --- The Tab key -------------------------------------------------------------------------------------------

void tab_from(FN_CTLDATA& ctl) {
    // A radio button without a tab order of its own uses the place of its group box. The box isn't
    // a radio button, so this recurses only once.
    if (ctl.is(radiobutton) && !ctl.tabOrder) {
        if (const FN_CTLREF box = FN_ActObjFromHwnd(ctl.state<FN_RADIO_GROUP>().group_box))
            return tab_from(*box);
    }
    const WsWindow next = FN_NextTabStop(ctl, ws_key_is_down(VK_SHIFT));
    if (const FN_CTLREF target = FN_ActObjFromHwnd(next);
        target && target->is(rowboard) && next != ctl.hwnd) {
        target->send(FN_RBM_SCROLL_LINE_HOME);
        ws_invalidate(next);
    }
    if (next && ctl.is(treeview, olecustomcontrol))
        FN_OleSetFocusTo(next);
    else if (next)
        ws_set_focus(next);
}

FN_CTLREF FN_FindFirstTab(const FN_CTLDATA& container) {
    for (const FN_CTLREF& child : container.children) {
        if (child->is(tab))
            return child;
        if (const FN_CTLREF inner = child->is(userobject) ? FN_FindFirstTab(*child) : nullptr)
            return inner;
    }
    return nullptr;
}

FN_CTLREF tab_round(FN_CTLDATA& ctl) {
    // The climb starts at the control itself, so a tab finds itself, and it ends with null at a
    // parent that has no control object.
    FN_CTLREF at = ctl.shared_from_this();
    while (at && !at->is(window, tab))
        at = FN_ActObjFromHwnd(ws_parent(at->hwnd));
    return at && at->is(window) ? FN_FindFirstTab(*at) : at;
}

// --- Mnemonics ---------------------------------------------------------------------------------------------

// Offers the character to each control that can be used, until `take` or a Rowboard takes it.
bool offer(const FN_CTLDATA& container, char16_t character, bool (*take)(FN_CTLDATA&, char16_t)) {
    // The loop runs over a copy of the list, because taking a character moves the focus, and code
    // that runs on this may change the children. A child that can't have the focus is skipped with
    // all that lies in it.
    return std::ranges::any_of(FN_CTLLIST(container.children), [&](const FN_CTLREF& child) {
        return ws_can_focus(child->hwnd) &&
               (take(*child, character) || (child->is(rowboard) && child->send(FN_RBM_MNEMONIC, character)) ||
                offer(*child, character, take));
    });
}

bool take_accelerator(FN_CTLDATA& ctl, char16_t character) {
    // An unset accelerator of 0 never matches, since FN_MnemonicDispatch offers only letters above
    // a blank.
    if (shr_lower_unit(ctl.accelerator) != character)
        return false;
    ws_set_focus(ctl.hwnd);
    return true;
}

bool take_mnemonic(FN_CTLDATA& ctl, char16_t character) {
    if (!ctl.is(checkbox, commandbutton, groupbox, picturebutton, radiobutton, statichyperlink, statictext) ||
        shr_lower_unit(ws_mnemonic(ctl.text)) != character)
        return false;
    // A label or group box passes the focus on. If there is nothing to pass it to, false lets the
    // search go on to other controls with the same letter.
    if (ctl.is(statictext, groupbox)) {
        const WsWindow radio = ctl.is(groupbox) ? FN_RadioOfGroupBox(ctl) : 0;
        const WsWindow control = radio ? radio : FN_ControlBehindLabel(ctl);
        if (control)
            ws_set_focus(control);
        return control;
    }
    ws_set_focus(ctl.hwnd);
    // A radio button only gets the focus. For the others the focus change may have ended the
    // control, hence the test; the keys are posted, so they don't run inside this call.
    if (!ctl.is(radiobutton) && ctl.alive()) {
        FN_PostToWindowThread(ctl.hwnd, WM_KEYDOWN, VK_SPACE);
        FN_PostToWindowThread(ctl.hwnd, WM_KEYUP, VK_SPACE);
    }
    return true;
}

bool take_page_letter(FN_CTLDATA& ctl, char16_t character) {
    const auto take = FN_ClassOf(ctl).take_page_letter;
    return take && take(ctl, character);
}

// --- Default buttons ---------------------------------------------------------------------------------------

void move_default(WsWindow owner, WsWindow to) {
    FN_WNDINFO* window = FN_ActObjWindowInfo(owner);
    if (!window || !window->declared_default)
        return;
    if (const WsWindow before = std::exchange(window->current_default, to); before != to)
        FN_SetButtonDefault(before, false);
    FN_SetButtonDefault(to, true);
}

// The one that Enter presses. While the button that had the focus can't be used it is the declared one again.
WsWindow default_button(const FN_WNDINFO& window) {
    const WsWindow button =
        ws_can_focus(window.current_default) ? window.current_default : window.declared_default;
    return ws_can_focus(button) ? button : 0;
}

} // namespace

bool FN_CtlKeyDown(FN_CTLDATA& ctl, const WsMessage& message) {
    const uintptr_t key = message.wparam;
    if (FN_TabKey(ctl, key))
        return true;
    // The four arrow keys have consecutive numbers. They are used up even when no other button of
    // the group can take the focus.
    if (ctl.is(radiobutton) && key >= VK_LEFT && key <= VK_DOWN) {
        if (const WsWindow next = FN_RadioGroupNext(ctl, key))
            ws_set_focus(next);
        return true;
    }
    if (ctl.is(olecustomcontrol) && (key == VK_RETURN || key == VK_ESCAPE) && FN_OleControlEatsKey(ctl, key))
        return true;
    return ws_send(ws_parent(ctl.hwnd), message.number, key, message.lparam);
}

bool FN_TabKey(FN_CTLDATA& ctl, uintptr_t key) {
    if (key != VK_TAB)
        return false;
    if (!ws_key_is_down(VK_CONTROL)) {
        tab_from(ctl);
        return true;
    }
    // Without a page to turn, Ctrl+Tab isn't used up, whereas plain Tab is, even if the focus
    // stays where it was.
    if (!FN_CtrlTabNextPage(ctl))
        return false;
    ws_take_back_typed(); // A text of many lines would take the tab.
    return true;
}

// Whether Enter or Escape stays with a window of foreign code. Documents get all keys.
static bool stays_inside(FN_CTLDATA& ctl, uintptr_t key, uint32_t wanted) {
    if (ctl.is(inkedit))
        return key == VK_RETURN;
    return ctl.is(olecontrol) || wanted & DLGC_WANTALLKEYS ||
           (ctl.is(olecustomcontrol) && FN_OleControlEatsKey(ctl, key));
}

bool FN_KeyOut(FN_CTLDATA& ctl, const WsMessage& message) {
    if (message.number == WM_SYSCHAR)
        return FN_MnemonicDispatch(ctl, static_cast<char16_t>(message.wparam));
    if (message.number != WM_KEYDOWN)
        return false;
    const uintptr_t key = message.wparam;
    const auto wanted = static_cast<uint32_t>(ws_send(message.window, WM_GETDLGCODE));
    if (key == VK_TAB)
        return !(wanted & DLGC_WANTTAB) && FN_TabKey(ctl, key);
    return (key == VK_RETURN || key == VK_ESCAPE) && !stays_inside(ctl, key, wanted) &&
           ws_send(ws_parent(ctl.hwnd), message.number, key, message.lparam);
}

bool FN_CtrlTabNextPage(FN_CTLDATA& ctl) {
    const FN_CTLREF tabs = tab_round(ctl);
    return tabs && FN_ClassOf(*tabs).turn_page(*tabs, ws_key_is_down(VK_SHIFT));
}

bool FN_MnemonicDispatch(FN_CTLDATA& ctl, char16_t character) {
    const FN_CTLREF owner = FN_ActObjFromHwnd(ctl.is(window) ? ctl.hwnd : ctl.owner);
    // Accelerators of the whole window come before mnemonics, and those before page letters; the
    // second form of the letter is tried only when all three fail for the first. An offer may run
    // code that ends the window, hence the repeated test.
    for (const char16_t letter : {shr_lower_unit(character), ws_latin_letter(character)}) {
        if (owner && owner->alive() && letter > u' ' && // A blank after an ampersand isn't marked by it.
            (offer(*owner, letter, take_accelerator) || offer(*owner, letter, take_mnemonic) ||
             offer(*owner, letter, take_page_letter)))
            return true;
    }
    return false;
}

bool FN_DefaultButtonKey(FN_CTLDATA& window, uintptr_t key) {
    const FN_WNDINFO& info = *FN_WindowInfo(window);
    const WsWindow button = key == VK_RETURN   ? default_button(info)
                            : key == VK_ESCAPE ? info.cancel_button
                                               : 0;
    if (!ws_can_focus(button) || ws_key_is_down(VK_CONTROL))
        return false;
    // The press is sent and so handled at once, while the release waits in the queue. A standard
    // Windows button clicks when the space bar is released, so its click comes after this function
    // has returned.
    ws_send(button, WM_KEYDOWN, VK_SPACE);
    ws_post(button, WM_CHAR, u' ');
    ws_post(button, WM_KEYUP, VK_SPACE);
    return true;
}

bool FN_WindowHasDefaultButton(WsWindow control) {
    for (WsWindow above = ws_parent(control); above; above = ws_parent(above)) {
        // The nearest ancestor with window info decides, even if it has no usable default; windows
        // further out aren't asked.
        if (const FN_WNDINFO* window = FN_ActObjWindowInfo(above))
            return default_button(*window);
    }
    return false;
}

void FN_SetButtonDefault(WsWindow window, bool is_default) {
    const FN_CTLREF button = FN_ActObjFromHwnd(window);
    if (!button || !button->is(commandbutton, picturebutton, olecustomcontrol))
        return;
    static_assert(fields::olecustomcontrol::default_ == fields::commandbutton::default_);
    button->fields().set_flag(fields::commandbutton::default_, is_default);
    FN_FieldGetRefresh(*button);
    if (button->is(commandbutton) && !button->data<FN_BUTTON_DATA>().flat)
        button->send(BM_SETSTYLE, button->style & BS_TYPEMASK, true);
    ws_invalidate(window);
    FN_CtlRedrawNotify(window);
    KXROI_ControlDisplayAsDefault(*button, is_default);
}

void FN_DefaultButtonFocusGot(FN_CTLDATA& button) {
    move_default(button.owner, button.hwnd);
}

void FN_DefaultButtonFocusLost(FN_CTLDATA& button, WsWindow next) {
    FN_CTLREF taker = FN_ActObjFromHwnd(next);
    if (!taker) // It may be the edit of a drop-down list.
        taker = FN_ActObjFromHwnd(ws_parent(next));
    const FN_WNDINFO* window = FN_ActObjWindowInfo(button.owner);
    // The button keeps its place when the focus goes to another window or to another button. With
    // OK declared and Help current, a move to an edit makes OK current again. The name
    // classes::window is qualified because the local variable hides it.
    if (window && taker && taker->owner == button.owner &&
        !taker->is(classes::window, commandbutton, picturebutton))
        move_default(button.owner, window->declared_default);
}

void FN_ButtonRolesEnd(WsWindow owner, WsWindow control) {
    FN_WNDINFO* window = FN_ActObjWindowInfo(owner);
    // A control of 0 would match roles that aren't set.
    if (!window || window->destroying || !control)
        return;
    if (window->cancel_button == control)
        window->cancel_button = 0;
    // With the declared button gone the window has no default, and move_default would do nothing,
    // so the current one is cleared here directly.
    if (window->declared_default == control) {
        window->declared_default = 0;
        FN_SetButtonDefault(std::exchange(window->current_default, 0), false);
    } else if (window->current_default == control) {
        move_default(owner, window->declared_default);
    }
}

void FN_CloseDropDowns(WsWindow window) {
    for (const WsWindow child : ws_children(window)) {
        const FN_CTLREF ctl = FN_ActObjFromHwnd(child);
        // CBS_SIMPLE is 1, CBS_DROPDOWN 2 and CBS_DROPDOWNLIST 3, so the bit test finds both kinds
        // that drop down: 3 & 2 is 2, but 1 & 2 is 0.
        if (ws_is_of_class(child, WS_COMBO_BOX_CLASS) && ws_style(child) & CBS_DROPDOWN)
            ws_send(child, CB_SHOWDROPDOWN, false);
        else if (ctl && ctl->is(rowboard))
            ctl->send(FN_RBM_CLOSE_DROP_DOWN);
        else if (ctl && ctl->is(tab, userobject))
            FN_CloseDropDowns(child);
    }
}
