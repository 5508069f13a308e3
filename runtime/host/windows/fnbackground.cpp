/*
 * Paints what lies behind controls and has those that show it painted again. Erasing fills a
 * client area with a descriptor's brush; for a see-through control the container is erased into
 * the control's DC, and then the siblings beneath are printed over it from the bottom up. This
 * relies on `ws_children` listing siblings from the top down. When something beneath changes, the
 * controls above it are redrawn or get a posted refresh. The cursor and the icon of a minimized
 * window are handled here, too.
 */
#include "host/windows/fnbackground.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "numbers/classes.h"
#include "rowboard/fngraph.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

#include <algorithm>
#include <ranges>

namespace {

bool drops_its_list(const FN_CTLDATA& ctl) {
    // CBS_SIMPLE is 1, CBS_DROPDOWN 2 and CBS_DROPDOWNLIST 3, so this one bit is set for both
    // kinds that drop a list and clear for the simple one.
    return FN_IsDropDown(ctl) && ws_style(ctl.hwnd) & CBS_DROPDOWN;
}

// The brush and back colour come from `source`, the text colour and the area from `ctl`. False
// means that nothing was drawn.
bool erase(const FN_CTLDATA& ctl, const FN_CTLDATA& source, WsDc dc) {
    if (!source.backBrush)
        return false;
    const WsSavedDc saved(dc);
    ws_set_back_color(dc, FN_ResMapColor(source.backColor));
    ws_set_text_color(dc, FN_ResMapColor(ctl.textColor));
    ws_fill_rect(dc, ws_client_rect(ctl.hwnd).inset(drops_its_list(ctl) ? 1 : 0), source.backBrush);
    return true;
}

// The rectangles are on the screen; the DC counts from the area's corner.
void print_into(const WsRect& area, const FN_CTLDATA& ctl, WsDc dc) {
    const WsRect place = ws_window_rect(ctl.hwnd);
    // The control's own style bit is tested, so one inside a hidden parent still counts as
    // visible.
    if (!(ws_style(ctl.hwnd) & WS_VISIBLE) || !place.intersects(area))
        return;
    const WsSavedDc saved(dc);
    // With the area at (100, 50) and the control at (120, 80) the origin moves by (20, 30), which
    // puts the control where it stands on the screen.
    ws_offset_viewport_origin(dc, place.origin() - area.origin());
    ws_intersect_clip(dc, WsRect::of(place.size()));
    // A transparent control must not erase, or it would wipe out what has already been printed
    // beneath it.
    const uint32_t erasing = FN_IsTransparent(ctl.backColor) ? 0 : PRF_ERASEBKGND;
    ws_print_window(ctl.hwnd, dc, PRF_NONCLIENT | PRF_CLIENT | PRF_CHILDREN | erasing);
}

bool lies_above(WsWindow upper, WsWindow lower) {
    const std::vector<WsWindow> siblings = ws_children(ws_parent(upper));
    return std::ranges::find(siblings, upper) < std::ranges::find(siblings, lower);
}

} // namespace

bool FN_WndEraseBkgnd(FN_CTLDATA& ctl, WsDc dc) {
    return erase(ctl, ctl, dc);
}

bool FN_CtlEraseBkgnd(WsWindow window, WsDc dc) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return false;
    // A simple combo box takes its parent's background, and its own if the parent has no
    // descriptor.
    const FN_CTLREF parent =
        FN_IsDropDown(*ctl) && !drops_its_list(*ctl) ? FN_ActObjFromHwnd(ws_parent(window)) : nullptr;
    return erase(*ctl, parent ? *parent : *ctl, dc);
}

void FN_PaintIconic(WsWindow window, WsDc dc) {
    ws_default_proc(window, WM_ICONERASEBKGND, dc, 0);
    if (const FN_CTLREF ctl = FN_ActObjFromHwnd(window); ctl && ctl->bigIcon)
        ws_draw_icon(dc, ws_client_rect(window).centered(WS_ICON_SIZE), ctl->bigIcon);
}

bool FN_WindowSetCursor(WsWindow window, intptr_t lparam) {
    FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    // The MDI client shows the cursor of the window around it.
    if (ctl && ctl->is(classes::mdiclient))
        ctl = FN_ActObjFromHwnd(ws_parent(window));
    // The low word is the hit test. False outside the client area leaves borders and caption to
    // the caller.
    if (!ctl || ws_low(lparam) != HTCLIENT)
        return false;
    ws_set_cursor(ctl->cursor ? ctl->cursor : ws_window_class(ctl->hwnd)->cursor);
    return true;
}

void FN_PaintDrawObjects(WsWindow container, WsDc dc) {
    const FN_CTLREF owner = FN_ActObjFromHwnd(container);
    if (!owner)
        return;
    for (const FN_CTLREF& ctl : owner->children) {
        // Only classes with a `paint_with_container` function are painted here; the rest are
        // passed over.
        const auto paint = FN_ClassOf(*ctl).paint_with_container;
        if (paint && ctl->alive() && ctl->style & WS_VISIBLE)
            paint(*ctl, dc);
    }
}

// A pop-up, such as a dropped list, isn't among the container's children, and so has them all behind it.
void FN_PaintBehindControl(WsWindow container, WsWindow control, WsDc dc) {
    const bool pops_up = ws_style(control) & WS_POPUP;
    const WsWindow combo = pops_up ? 0 : ws_combo_of_list(control);
    const WsWindow whole = combo ? combo : control;
    if (!pops_up && !FN_ActObjFromHwnd(whole))
        return;
    const WsRect area = ws_client_screen_rect(control);
    {
        const WsSavedDc saved(dc);
        // The container's corner is placed relative to the area: at (100, 100) against (130, 150)
        // it moves by (-30, -50). The block ends before the siblings are printed, since print_into
        // sets its own origin.
        ws_offset_viewport_origin(dc, ws_client_screen_rect(container).origin() - area.origin());
        ws_send(container, WM_ERASEBKGND, dc);
        FN_PaintDrawObjects(container, dc);
    }
    const std::vector<WsWindow> siblings = ws_children(container);
    for (const WsWindow sibling : siblings | std::views::reverse) {
        // Siblings from here on lie above. A pop-up is never met in this list, so the loop then
        // runs to its end.
        if (sibling == whole)
            break;
        if (const FN_CTLREF below = FN_ActObjFromHwnd(sibling))
            print_into(area, *below, dc);
    }
}

bool FN_ShowsBackdrop(const FN_CTLDATA& ctl) {
    const bool has_clear_parts = ctl.is(classes::picture, classes::picturehyperlink, classes::animation);
    return FN_IsTransparent(ctl.backColor) || ctl.transparency > 0 || has_clear_parts;
}

void FN_RefreshBackdrop(FN_CTLDATA& ctl) {
    if (!FN_ShowsBackdrop(ctl))
        return;
    // These two get a step of their own before the redraw, which by itself wouldn't renew the
    // background they keep.
    if (FN_IsTransparent(ctl.backColor) && ctl.is(classes::listview))
        ctl.send(LVM_SETBKIMAGE);
    else if (FN_IsTransparent(ctl.backColor) && ctl.is(classes::graph))
        FN_GraphRenewBackground(ctl);
    ws_redraw_window(ctl.hwnd, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
    // The children are walked in a copy, so a change to the list meanwhile does no harm. A child
    // that shows no backdrop ends the descent.
    for (const FN_CTLREF& child : FN_CTLLIST(ctl.children))
        FN_RefreshBackdrop(*child);
}

// Every control's painting leads here, so the few that show anything through are picked out first.
void FN_RefreshControlsAbove(WsWindow container, WsWindow control) {
    const FN_CTLREF parent = FN_ActObjFromHwnd(container);
    if (!parent || ws_parent(control) != container)
        return;
    const WsRect area = ws_window_rect(control);
    std::vector<WsWindow> above;
    for (const FN_CTLREF& ctl : parent->children) {
        // The order saves work: lies_above lists all siblings on each call, so it comes after the
        // cheaper tests.
        if (FN_ShowsBackdrop(*ctl) && ws_window_rect(ctl->hwnd).intersects(area) &&
            lies_above(ctl->hwnd, control))
            above.push_back(ctl->hwnd);
    }
    for (const WsWindow window : above) {
        WsMessage waiting;
        // One refresh waiting in the queue is enough, so repeated painting beneath doesn't pile up
        // messages.
        if (!ws_peek(&waiting, WsPeek::Keep, {window, FN_WM_REFRESH_TRANSPARENT, FN_WM_REFRESH_TRANSPARENT}))
            ws_post(window, FN_WM_REFRESH_TRANSPARENT);
    }
}
