/*
 * Describes controls to assistive programs and sets the input method where a control takes text.
 * Both jobs start from a window handle and do nothing without a descriptor. A description is
 * stored with the window first, and the answer for a Rowboard control depends on whether one is
 * then found.
 */
#include "host/windows/fnassist.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/files/shr_profile.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_stored_state.h"

namespace {

// The control's own `accelerator` wins over the letter marked in a label: 'S' gives "Alt+S".
// Without a key the text is empty.
std::u16string shortcut_of(const FN_CTLDATA& ctl) {
    const bool has_label = ctl.kind == FN_CTLKIND::Button || ctl.is(classes::groupbox);
    const auto key = static_cast<char16_t>(ctl.accelerator ? ctl.accelerator
                                           : has_label     ? ws_mnemonic(ctl.text)
                                                           : 0);
    return key ? std::u16string(u"Alt+") + key : std::u16string();
}

// The windows of a control in which text is typed.
std::vector<WsWindow> typing_places(const FN_CTLDATA& ctl) {
    switch (ctl.kind) {
    case FN_CTLKIND::DropDown: return {FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS)};
    case FN_CTLKIND::ListView:
    case FN_CTLKIND::TreeView: return {FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS), ctl.hwnd};
    case FN_CTLKIND::RichText:
        // The first matching descendant is enough; without one, no mode is set.
        for (const WsWindow part : ws_descendants(ctl.hwnd)) {
            if (ws_class_name(part).starts_with(u"RT15P"))
                return {part};
        }
        return {};
    default: return {ctl.hwnd};
    }
}

} // namespace

void FN_AccessibleAnnotate(WsWindow window, intptr_t object) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    // The cast compares the low 32 bits, because OBJID_CLIENT is negative and may arrive without
    // its sign extended: 0xFFFFFFFC becomes -4.
    if (!ctl || static_cast<int32_t>(object) != OBJID_CLIENT ||
        ctl->is(classes::mdiclient, classes::datastore))
        return;
    using Class = fields::dragobject;
    // The same field numbers are read for windows and controls, which works only while both
    // classes agree on them.
    static_assert(Class::accessiblename == fields::window::accessiblename);
    const FN_FIELDS in = ctl->fields();
    ws_set_accessible(window,
                      WsAccessible{in.text(Class::accessiblename), in.text(Class::accessibledescription),
                                   in.integer(Class::accessiblerole), shortcut_of(*ctl)});
}

intptr_t FN_RowboardAccessible(WsWindow window, intptr_t object) {
    // Read once per process, so a changed setting counts from the next start.
    static const bool on = shr_profile_get_int(settings::accessible_rowboards, 1);
    if (!on)
        return 0;
    FN_AccessibleAnnotate(window, object);
    return static_cast<int32_t>(object) == OBJID_CLIENT && ws_accessible(window) ? window : 0;
}

void FN_CtlApplyImeMode(WsWindow window, uint32_t field) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (const int32_t mode = ctl ? ctl->fields().integer(field) : 0) {
        for (const WsWindow place : typing_places(*ctl))
            shr_ime_set_mode(place, mode);
    }
}

void FN_CtlImeNotify(WsWindow window, uint32_t field, uintptr_t wparam) {
    constexpr uintptr_t OPENED_OR_CLOSED = 8;
    constexpr int32_t MODE_DISABLED = 3;
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    // Applying the field again undoes what the user just switched, but only under the disabled
    // mode; in other modes the user's choice stands.
    if (ctl && wparam == OPENED_OR_CLOSED && ctl->fields().integer(field) == MODE_DISABLED)
        FN_CtlApplyImeMode(window, field);
}
