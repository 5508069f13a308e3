/*
 * Brings a live control's window into line with its descriptor after a field was assigned, in
 * small steps that deal with place, look, contents or button roles. The usual path runs from the
 * refreshed descriptor to the window; some steps read the instance's fields directly, and a few
 * write a value back. Window calls can run scripts in between, which is why some steps ask alive()
 * again or work on a copy. Style changes end in show_new_frame, and plain changes of look in
 * FN_Repaint. The button roles are shared state, kept in the FN_WNDINFO of the owning window.
 */
#include "host/updates/fnupdate.h"

#include "classes/queries/obclassinfo.h"
#include "classes/queries/obvarinfo.h"
#include "engine/errors/rterror.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/drag/fndrag.h"
#include "host/procedures/fnkeys.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnrelatives.h"
#include "numbers/errors.h"
#include "ole/fnolesettings.h"
#include "rowboard/fnrowboard.h"
#include "rowboard/fnsettings.h"
#include "uis/uis_dock.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/ws_border.h"
#include "ws/ws_input.h"
#include "ws/ws_menu.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_stored_state.h"

#include <algorithm>

namespace {

using Control = fields::dragobject;

constexpr uint32_t REDRAW_WITH_FRAME = RDW_INVALIDATE | RDW_ERASE | RDW_FRAME;

// Takes the bits under the mask from the second word and all others from the first: word 1100,
// bits 0011 and mask 0110 give 1000 | 0010 = 1010. Swapping the first two arguments reverses which
// side wins.
constexpr uint32_t with_bits(uint32_t word, uint32_t bits, uint32_t mask) {
    return (word & ~mask) | (bits & mask);
}

// Called after a real change of size, for the classes whose contents depend on it. The others need
// nothing more than the move itself.
void fit_contents(FN_CTLDATA& ctl) {
    if (ctl.is(classes::picture, classes::picturehyperlink, classes::picturebutton))
        FN_OwnerInit(ctl);
    else if (ctl.is(classes::olecustomcontrol))
        KXROI_ControlSetResizeFlag(ctl, true);
}

// Windows goes on using the old frame measurements after a style change until it is told that the
// frame changed. So the notice comes first, and the redraw then works with the new client area.
void show_new_frame(FN_CTLDATA& ctl, uint32_t redraw_flags) {
    ws_frame_changed(ctl.hwnd);
    ws_redraw_window(ctl.hwnd, redraw_flags);
}

// Its boxes need a system menu to appear, but a Rowboard that didn't ask for one mustn't be closed by it.
void restyle_rowboard(FN_CTLDATA& ctl, uint32_t style) {
    // WS_CAPTION is made of two bits, WS_BORDER and WS_DLGFRAME, so only the comparison proves a
    // title bar; a plain border would pass a simple bit test.
    const bool lends_menu = style & (WS_MINIMIZEBOX | WS_MAXIMIZEBOX) && !(style & WS_SYSMENU) &&
                            (style & WS_CAPTION) == WS_CAPTION;
    style |= lends_menu ? WS_SYSMENU : 0;
    style &= style & FN_ROWBOARD_DATA::SPLIT_SCROLLING ? ~WS_VSCROLL : ~0u;
    ws_set_style(ctl.hwnd, style);
    FN_RowboardStyleChanged(ctl);
    // The lent menu has its Close item greyed. When the style asks for the menu itself, the same
    // call enables the item again, which undoes an earlier loan.
    if (style & WS_SYSMENU)
        ws_enable_menu_item(ws_system_menu(ctl.hwnd), ws_by_command(SC_CLOSE), !lends_menu);
}

// Looks for the record whose index is the field number and gives an empty string when there is
// none. The name is copied before the records are freed, since they own the text.
std::u16string field_name(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    uint32_t count = 0;
    OB_VAR_INFO* const records = ob_get_obinst_all_field_info(ctx, instance, &count, true);
    const std::span all(records, count);
    const auto found = std::ranges::find(all, field, &OB_VAR_INFO::index);
    const std::u16string name = found == all.end() ? u"" : found->name;
    ob_free_memory(ctx, records);
    return name;
}

} // namespace

void FN_Repaint(FN_CTLDATA& ctl) {
    ws_invalidate(ctl.hwnd);
    FN_CtlRedrawNotify(ctl.hwnd);
}

// A size with a side of zero or less is ignored and the window stays as it is. The flags make the
// call disregard the rectangle's origin and the window given as 0, so neither place nor rank
// changes.
void FN_ResizeControl(FN_CTLDATA& ctl, WsSize size) {
    if (size.width <= 0 || size.height <= 0)
        return;
    ws_set_window_pos(ctl.hwnd, 0, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

// --- Place and order ---------------------------------------------------------------------------------------

void FN_FieldUpdateVisible(FN_CTLDATA& ctl) {
    const bool visible = ctl.fields().flag(Control::visible);
    if (visible)
        FN_CtlComeForward(ctl);
    ws_show_window(ctl.hwnd, visible ? SW_SHOW : SW_HIDE);
    FN_CtlRedrawNotify(ctl.hwnd);
}

void FN_FieldUpdateEnabled(FN_CTLDATA& ctl) {
    // The descriptor's style decides here, not the window's: a response window may have disabled
    // the window for a while, and that says nothing about the field.
    const bool enabled = !(ctl.style & WS_DISABLED);
    enabled ? ws_enable_window(ctl.hwnd, true) : ws_disable_for_good(ctl.hwnd);
    // Enabling or disabling sends messages, so a script may have ended the control before its
    // picture is set up again.
    if (ctl.is(classes::picturebutton) && ctl.alive())
        FN_OwnerInit(ctl);
}

void FN_FieldUpdateTabOrder(FN_CTLDATA& ctl) {
    // Only a tab order of 0 calls for action, and only while the focus is in this control or a
    // child of it. The focus then moves on within the owner's group.
    if (!ctl.tabOrder && ws_focus_is_within(ctl.hwnd))
        ws_pass_focus(FN_LinkControlGroup(ctl.owner));
}

void FN_FieldUpdateBringToTop(FN_CTLDATA& ctl) {
    FN_CtlRank(ctl, ctl.bringToTop ? WS_TO_TOP : WS_TO_BOTTOM);
}

// As with windows, the descriptor of a user object keeps the largest size that was declared or assigned,
// since that is how far it scrolls.
void FN_FieldUpdatePosition(FN_CTLDATA& ctl) {
    // The old size has to be read before FN_FieldGetPosition overwrites the descriptor with the
    // assigned values.
    const WsSize before = ctl.rect().size();
    FN_FieldGetPosition(ctl, ctl.is(classes::mdiclient) ? fields::mdiclient::x : Control::x);
    // Taken before the maximum is applied, so the window gets the assigned size while the
    // descriptor keeps the larger one. A user object 800 wide that is assigned 500 is shown at 500
    // and keeps 800 in its descriptor.
    const WsRect wanted = ctl.rect();
    if (ctl.is(classes::userobject)) {
        ctl.width = std::max(ctl.width, before.width);
        ctl.height = std::max(ctl.height, before.height);
    }
    // Compared before the move, because afterwards both sizes would agree and the contents would
    // never be fitted.
    const bool resizes = ws_window_rect(ctl.hwnd).size() != wanted.size();
    ws_move_window(ctl.hwnd, wanted);
    if (resizes && ctl.alive())
        fit_contents(ctl);
    if (ctl.is(classes::userobject) && FN_IsTransparent(ctl.backColor))
        FN_RedrawTransparentChildren(ctl.hwnd);
    FN_Repaint(ctl);
}

// --- Looks -------------------------------------------------------------------------------------------------

void FN_FieldUpdateFont(FN_CTLDATA& ctl) {
    FN_CtlResCreateFont(ctl, true);
}

void FN_FieldUpdatePointer(FN_CTLDATA& ctl) {
    FN_CtlResCreateCursor(ctl);
}

void FN_FieldUpdateDragIcon(FN_CTLDATA& ctl) {
    FN_DragIconChanged(ctl);
}

void FN_FieldUpdateIcon(FN_CTLDATA& ctl) {
    FN_CtlResLoadIcons(ctl);
    // The icon takes the place of the contents only while the window is minimized, so otherwise
    // there is nothing to paint.
    if (ws_is_minimized(ctl.hwnd))
        FN_Repaint(ctl);
}

void FN_FieldUpdateTextColor(FN_CTLDATA& ctl) {
    FN_Repaint(ctl);
}

void FN_FieldUpdateBackColor(FN_CTLDATA& ctl) {
    FN_CtlResCreateBrush(ctl);
    // Children that show the container's background hold on to the old colour until they are
    // refreshed, and repainting the container alone doesn't do that.
    if (ctl.is(classes::window, classes::userobject))
        FN_RedrawTransparentChildren(ctl.hwnd);
    FN_Repaint(ctl);
}

void FN_FieldUpdateTransparency(FN_CTLDATA& ctl) {
    // The bit is added to the live style, so that the window's other bits stay as they are.
    if (!ctl.transparency && ctl.style & WS_CLIPCHILDREN) // A container drops it while it is translucent.
        ws_set_style(ctl.hwnd, ws_style(ctl.hwnd) | WS_CLIPCHILDREN);
    ws_redraw_window(ctl.hwnd, REDRAW_WITH_FRAME | RDW_ALLCHILDREN);
}

void FN_FieldUpdateBorder(FN_CTLDATA& ctl) {
    shr_ctl_set_border(ctl.hwnd, static_cast<uint32_t>(ctl.borderKind));
    if (ctl.is(classes::picture, classes::picturehyperlink))
        FN_OwnerInit(ctl);
    ws_redraw_window(ctl.hwnd, REDRAW_WITH_FRAME); // Two kinds may have the same bits and another look.
}

void FN_FieldUpdateStyles(FN_CTLDATA& ctl) {
    // The fields don't tell these. A window is hidden during its open event, and disabled by a response
    // window.
    constexpr uint32_t STATES = WS_VISIBLE | WS_DISABLED | WS_MINIMIZE | WS_MAXIMIZE | WS_POPUP;
    constexpr uint32_t DIRECTIONS = WS_EX_RIGHT | WS_EX_RTLREADING | WS_EX_LEFTSCROLLBAR;
    // The two words swap roles here: the normal style comes from the descriptor with the states of
    // the live window, while for a window the extended style below stays the live one and takes
    // only its directions from the descriptor.
    uint32_t style = with_bits(ctl.style, ws_style(ctl.hwnd), STATES);
    uint32_t ex_style = ctl.exStyle;
    if (ctl.is(classes::window)) {
        ex_style = with_bits(ws_ex_style(ctl.hwnd), ex_style, DIRECTIONS);
        // Both words are local copies, so fitting them to the window type leaves the descriptor as
        // it was. A dockable sheet has its style adjusted once more, after the type has had its
        // say.
        FN_FitStylesToType(ctl.data<FN_WINDOW_DATA>().type, &style, &ex_style);
        if (FN_WindowInfo(ctl)->kind == FN_WNDKIND::DockableSheet)
            style = uis_sheet_style(style);
    }
    ws_set_ex_style(ctl.hwnd, ex_style);
    if (ctl.is(classes::rowboard))
        restyle_rowboard(ctl, style);
    else
        ws_set_style(ctl.hwnd, style);
    show_new_frame(ctl, REDRAW_WITH_FRAME);
}

// Bits outside the mask keep their live values, even where the descriptor differs. A caller must
// therefore name each bit that its field can change.
void FN_FieldUpdateStyleBits(FN_CTLDATA& ctl, uint32_t mask) {
    ws_set_style(ctl.hwnd, with_bits(ws_style(ctl.hwnd), ctl.style, mask));
    if (ctl.is(classes::rowboard))
        FN_RowboardStyleChanged(ctl);
    show_new_frame(ctl, REDRAW_WITH_FRAME);
}

void FN_FieldUpdateExStyleBits(FN_CTLDATA& ctl, uint32_t mask) {
    ws_set_ex_style(ctl.hwnd, with_bits(ws_ex_style(ctl.hwnd), ctl.exStyle, mask));
    show_new_frame(ctl, REDRAW_WITH_FRAME | RDW_ALLCHILDREN);
}

// Windows without a descriptor are skipped. Controls with a backdrop renew it, whereas drop-downs
// and these buttons only need painting again; the rest don't depend on the container.
void FN_RedrawTransparentChildren(WsWindow container) {
    if (!container)
        return;
    for (const WsWindow window : ws_children(container)) {
        const FN_CTLREF child = FN_ActObjFromHwnd(window);
        if (!child)
            continue;
        if (FN_ShowsBackdrop(*child))
            FN_RefreshBackdrop(*child);
        else if (FN_IsDropDown(*child) || child->is(classes::commandbutton, classes::picturebutton))
            FN_Repaint(*child);
    }
}

// --- Contents ----------------------------------------------------------------------------------------------

void FN_FieldUpdateText(FN_CTLDATA& ctl) {
    const std::u16string text = ctl.text; // What it tells may run a script, which assigns another.
    // A drop-down that allows typing keeps its text in an edit child. Without that child the text
    // can only be shown by selecting it in the list.
    const WsWindow target = FN_IsDropDown(ctl) ? FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS) : ctl.hwnd;
    if (FN_IsDropDown(ctl) && !target)
        return FN_DropDownSelect(ctl, text);
    // The value goes in through the mask's own call, not as plain window text.
    if (ctl.is(classes::editmask)) {
        shr_editmask_set_value(target, text.c_str());
        return;
    }
    ws_set_window_text(target, text);
    FN_CtlRedrawNotify(target);
}

void FN_FieldUpdateLimit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
}

void FN_FieldUpdateAccelerator(FN_CTLDATA& ctl) {
    FN_NotifyCtlWinEvent(ctl, EVENT_OBJECT_ACCELERATORCHANGE);
}

void FN_FieldUpdateCancel(FN_CTLDATA& ctl) {
    const bool cancels = ctl.data<FN_BUTTON_DATA>().cancel;
    FN_WNDINFO* info = FN_ActObjWindowInfo(ctl.owner);
    // Nothing to do when the field already agrees with the record. So clearing the field of a
    // button that isn't the recorded one leaves the real holder alone.
    if (!info || cancels == (info->cancel_button == ctl.hwnd))
        return;
    const FN_CTLREF before = FN_ActObjFromHwnd(std::exchange(info->cancel_button, cancels ? ctl.hwnd : 0));
    // When the role is given up, the previous holder is this very button, whose field is already
    // false. Only a takeover has another button's field to clear, after which its descriptor is
    // refreshed to match.
    if (before && cancels) {
        before->fields().set_flag(before->is(classes::olecustomcontrol) ? fields::olecustomcontrol::cancel
                                                                        : fields::commandbutton::cancel,
                                  false);
        FN_FieldGetRefresh(*before);
    }
}

void FN_FieldUpdateDefault(FN_CTLDATA& ctl) {
    const bool is_default = ctl.data<FN_BUTTON_DATA>().is_default;
    FN_WNDINFO* info = FN_ActObjWindowInfo(ctl.owner);
    // A button that gives up a role it never held must not wipe the record of the one that holds
    // it.
    if (info && (is_default || info->declared_default == ctl.hwnd)) {
        info->declared_default = is_default ? ctl.hwnd : 0;
        // The current default may be another button than the declared one, so its mark is removed
        // by what the record says, not by the field.
        const WsWindow before = std::exchange(info->current_default, info->declared_default);
        if (before && before != ctl.hwnd)
            FN_SetButtonDefault(before, false);
    }
    FN_SetButtonDefault(ctl.hwnd, is_default);
}

void FN_FieldUpdateTip(FN_CTLDATA& ctl, uint32_t field) {
    FN_CtlSetTip(ctl, ctl.fields().text(field));
}

// --- Telling -----------------------------------------------------------------------------------------------

void FN_NotifyCtlWinEvent(const FN_CTLDATA& ctl, uint32_t event) {
    // Without a window there is nothing to report the event for.
    if (ctl.hwnd)
        ws_log_accessible_event({.event = event, .window = ctl.hwnd, .object = OBJID_WINDOW});
}

void FN_FieldNotAssignable(FN_CTLDATA& ctl, uint32_t field) {
    // Each part is cut on its own, so the text is at most 255 + 1 + 255 = 511 characters. When the
    // field has no record, the class name stands alone without a dot.
    constexpr size_t LONGEST = 255;
    COB_THIS* ctx = ctl.context;
    std::u16string what(
        std::u16string_view(ob_get_obinst_class_name(ctx, ctl.instance.get())).substr(0, LONGEST));
    if (const std::u16string name = field_name(ctx, ctl.instance.get(), field); !name.empty())
        what += u'.' + name.substr(0, LONGEST);
    _rt_formatted_error(ctx, errors::field_not_assignable, what.c_str());
}
