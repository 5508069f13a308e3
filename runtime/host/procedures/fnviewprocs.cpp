// The procedures of list views, trees, bars and the controls for dates.
#include "controls/drawn/fntranslucent.h"
#include "controls/views/fnlistview.h"
#include "controls/views/fntreeview.h"
#include "host/procedures/fnprocedures.h"
#include "host/procedures/fnroad.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// --- Views -------------------------------------------------------------------------------------------------

// For WM_PAINT and WM_PRINTCLIENT of a view through which something shows.
intptr_t paint_view(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    std::optional<WsPaint> painting;
    // WM_PRINTCLIENT brings its DC in wparam, as a WM_PAINT may; without one the painting is
    // opened here.
    const WsDc dc = message.dc() ? message.dc() : painting.emplace(ctl.hwnd).dc();
    const FN_BlendBuffer buffer(ws_client_rect(ctl.hwnd).size(), dc);
    const bool is_transparent = FN_IsTransparent(ctl.backColor);
    if (is_transparent)
        FN_PaintBackdrop(ctl.hwnd, buffer.behind());
    else
        ws_fill_color(buffer.behind(), buffer.rect(), FN_ResMapColor(ctl.backColor));
    // A transparent tree draws its rows over a copy of the backdrop. A list view has been given
    // the backdrop as its own picture in install_backdrop.
    if (is_transparent && ctl.is(classes::treeview))
        buffer.copyToFront();
    // The default path leaves out the class's own way, so the new message doesn't come back to
    // paint_view. It also fires the event of WM_PRINTCLIENT in place of that of WM_PAINT.
    FN_CtlDefaultPath(message.as(WM_PRINTCLIENT, buffer.front(), PRF_CLIENT | PRF_ERASEBKGND));
    // At a transparency of 0, as a tree with only a transparent background has, the front covers
    // everything and the blend changes nothing.
    buffer.blendTo(dc, {}, ctl.transparency);
    // The caller's answer ends the road, so the shared step is taken here for its notice to the
    // parent.
    FN_CtlCommonMessage(message);
    return 0;
}

// The view keeps the picture until what lies behind it changes.
void install_backdrop(FN_CTLDATA& ctl) {
    WsListBackground background;
    ctl.send(LVM_GETBKIMAGE, 0, &background);
    // Erasing comes often, and a view that has its picture needs no new one.
    if (background.bitmap)
        return;
    const WsOffscreen behind(ws_client_rect(ctl.hwnd).size(), ws_client_dc(ctl.hwnd));
    FN_PaintBackdrop(ctl.hwnd, behind.dc());
    background = {.flags = LVBKIF_TYPE_WATERMARK, .bitmap = behind.bitmap()};
    if (background.bitmap)
        ctl.send(LVM_SETBKIMAGE, 0, &background);
}

FN_ANSWER list_view(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    FN_ListViewCatchUp(ctl, message.number);
    if (message.number == WM_ERASEBKGND && FN_IsTransparent(ctl.backColor))
        install_backdrop(ctl);
    // A list view that is transparent in its background alone paints itself, over the picture it
    // was given while erasing.
    return message.number == WM_PAINT && ctl.transparency > 0 ? FN_ANSWER(paint_view(message)) : std::nullopt;
}

// The tree itself reports only those on a row.
void report_double_click_beside_items(const FN_CTLMESSAGE& message) {
    WsTreeHit hit = {.point = message.mouse()};
    // A hit gives the item's handle, and for those the tree sends its own notice.
    if (message.ctl.send(TVM_HITTEST, 0, &hit))
        return;
    const WsNotify notice = {message.window, ws_window_id(message.window), NM_DBLCLK};
    // The notice lies on the stack, which is enough because the parent has answered before this
    // returns. The double click itself still goes on to the tree.
    message.as(WM_NOTIFY, notice.id, ws_address(&notice)).send_to_parent();
}

FN_ANSWER tree_view(const FN_CTLMESSAGE& message) {
    FN_TreeViewCatchUp(message.ctl, message.number);
    const bool is_transparent = FN_IsTransparent(message.ctl.backColor);
    const bool shows_through = is_transparent || message.ctl.transparency > 0;
    switch (message.number) {
    case WM_PAINT:
    case WM_PRINTCLIENT: return shows_through ? FN_ANSWER(paint_view(message)) : std::nullopt;
    // Claiming the erasing leaves the old picture in place until paint_view replaces it whole, so
    // no bare background flashes up.
    case WM_ERASEBKGND: return FN_UnlessZero(shows_through);
    case WM_HSCROLL:
    case WM_VSCROLL:
        // Scrolling can shift the pixels already drawn, and the backdrop in them would move along
        // with the rows.
        if (is_transparent)
            ws_invalidate(message.window);
        break;
    // Neither a script nor the tree gets the character of Enter; its WM_KEYDOWN goes the usual
    // way.
    case WM_CHAR: return message.wparam == VK_RETURN ? FN_ANSWER(0) : std::nullopt;
    case WM_LBUTTONDBLCLK: report_double_click_beside_items(message); break;
    }
    return std::nullopt;
}

// --- Dates -------------------------------------------------------------------------------------------------

void focus_on_click(const FN_CTLMESSAGE& message) {
    // The focus moves before the click goes on, so the scripts of both controls that this concerns
    // run first.
    if (message.number == WM_LBUTTONDOWN || message.number == WM_LBUTTONDBLCLK)
        ws_set_focus(message.window);
}

FN_ANSWER month_calendar(const FN_CTLMESSAGE& message) {
    focus_on_click(message);
    return std::nullopt;
}

// Alt with an arrow opens and closes its calendar. While that is down, Enter and Escape are for it and not
// for the window's buttons; only Tab goes on to the next control.
bool is_calendar_key(const FN_CTLMESSAGE& message) {
    // With the calendar down, Escape gives true; with it closed DTM_GETMONTHCAL gives 0, and
    // Escape is a key like any other. Alt with the left arrow gives false and reaches the parent
    // in the shared step.
    const uintptr_t key = message.wparam;
    return message.number == WM_SYSKEYDOWN
               ? key == VK_DOWN || key == VK_UP
               : message.number == WM_KEYDOWN && key != VK_TAB && message.ctl.send(DTM_GETMONTHCAL);
}

FN_ANSWER date_picker(const FN_CTLMESSAGE& message) {
    focus_on_click(message);
    // Going to the default path from here skips the shared step, which would offer the key to the
    // parent or the window's buttons first.
    return is_calendar_key(message) ? FN_ANSWER(FN_CtlDefaultPath(message)) : std::nullopt;
}

} // namespace

// clang-format off
FN_CONTROL_PROCEDURE(FN_ListViewWnd, .own_way = list_view, .input_mode_field = fields::listview::init_imemode)
FN_CONTROL_PROCEDURE(FN_TreeViewWnd, .own_way = tree_view, .input_mode_field = fields::treeview::init_imemode)
FN_CONTROL_PROCEDURE(FN_SliderWnd, .focus_code = FN_SBN_SETFOCUS, .fading = FN_FADING::OverParent)
FN_CONTROL_PROCEDURE(FN_ProgressBarWnd, .fading = FN_FADING::OverParent)
FN_CONTROL_PROCEDURE(FN_MonthCalendarWnd, .own_way = month_calendar, .fading = FN_FADING::ErasedOverParent,
                     .erasing = FN_ERASING::ByEngine)
FN_CONTROL_PROCEDURE(FN_DatePickerWnd, .own_way = date_picker, .focus_code = FN_BN_SETFOCUS,
                     .fading = FN_FADING::OverParent)
// clang-format on
