/*
 * Takes the state of a live window, read here or handed over by the caller, and writes it into the
 * fields of the control's object. Pixels become units on the way, and a position is first counted
 * from the screen, the parent or the dock manager. Position and size share one writer, which
 * relies on the two fields of a pair having consecutive numbers.
 */
#include "host/events/fnstore.h"

#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnunits.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "uis/uis_dock.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/ws_position.h"

void FN_CtlStorePixels(FN_CTLDATA& ctl, uint32_t first_field, int32_t across, int32_t down) {
    ctl.fields().set_integer(first_field, fn_units_across(across));
    ctl.fields().set_integer(first_field + 1, fn_units_down(down));
}

// A field that is null stays so while the control is empty.
static void store_text(FN_CTLDATA& ctl, uint32_t field, const std::u16string& text) {
    // Only when both are empty is nothing written, as setting the empty text would end the null.
    // Clearing a field that had text still goes through.
    if (!text.empty() || !ctl.fields().text(field).empty())
        ctl.fields().set_text(field, text);
}

// The window from whose client area the position counts; 0 is the screen.
static WsWindow reference_window(FN_CTLDATA& ctl) {
    if (!(ws_style(ctl.hwnd) & WS_CHILD))
        return 0;
    // A docked sheet counts from its dock manager; a floating one that has WS_CHILD counts from
    // its parent, like other children.
    const bool is_docked = FN_IsOfKind(ctl.hwnd, FN_WNDKIND::DockableSheet) &&
                           uis_dock_window_state(ctl.hwnd) != UisDockState::Floating;
    return is_docked ? uis_dock_get_manager(ctl.hwnd) : ws_parent(ctl.hwnd);
}

void FN_CtlStoreChecked(FN_CTLDATA& ctl, uintptr_t state) {
    if (ctl.is(classes::radiobutton))
        return ctl.fields().set_flag(fields::radiobutton::checked, state);
    ctl.fields().set_flag(fields::checkbox::checked, state);
    // BST_INDETERMINATE is 2, so the third state sets both flags, while BST_CHECKED, which is 1,
    // sets only `checked`, and 0 clears both.
    ctl.fields().set_flag(fields::checkbox::thirdstate, state == BST_INDETERMINATE);
}

void FN_CtlStoreText(FN_CTLDATA& ctl, const std::u16string& text) {
    // One field number serves all three classes, which works only as long as their numbers are
    // equal.
    static_assert(fields::singlelineedit::text == fields::multilineedit::text &&
                  fields::singlelineedit::text == fields::dropdownlistbox::text);
    store_text(ctl, fields::singlelineedit::text, text);
}

void FN_CtlStoreTextField(FN_CTLDATA& ctl, uint32_t field, std::u16string text) {
    ctl.text = std::move(text);
    store_text(ctl, field, ctl.text);
}

void FN_CtlStoreVisible(FN_CTLDATA& ctl, bool visible) {
    ctl.fields().set_flag(fields::graphicobject::visible, visible);
}

void FN_CtlStoreWindowState(FN_CTLDATA& ctl, uintptr_t size_type) {
    using enum enums::windowstate;
    if (size_type == SIZE_RESTORED && !(ws_style(ctl.hwnd) & WS_VISIBLE))
        return; // The field says how the window will be shown.
    ctl.fields().set_choice(fields::window::windowstate, size_type == SIZE_MINIMIZED   ? minimized
                                                         : size_type == SIZE_MAXIMIZED ? maximized
                                                                                       : normal);
}

void FN_CtlStorePosition(FN_CTLDATA& ctl, uint32_t x) {
    if (ws_is_minimized(ctl.hwnd))
        return;
    // The window's rectangle is in screen pixels. With its left edge at 300 and the reference's
    // client area starting at 200, the position across is 100.
    const WsPoint place = ws_map_rect(0, reference_window(ctl), ws_window_rect(ctl.hwnd)).origin();
    FN_CtlStorePixels(ctl, x, place.x, place.y);
}

void FN_CtlStoreSize(FN_CTLDATA& ctl, uint32_t width) {
    if (ws_is_minimized(ctl.hwnd))
        return;
    const WsSize size = ws_window_rect(ctl.hwnd).size();
    FN_CtlStorePixels(ctl, width, size.width, size.height);
}
