/*
 * Makes, paints and fills a one-line text bar at the bottom of a frame, and keeps room for it.
 * FN_MicroHelpCreate stores the window, height and font in the frame's Bar. FN_SetMicroHelp then
 * changes the window's text, which paint reads back, and FN_FrameResized puts the bar in its
 * place. A height of 0 stands for no bar throughout, so the bar must be created before a text can
 * be set.
 */
#include "host/windows/fnmicrohelp.h"

#include "engine/errors/rterror.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnunits.h"
#include "host/toolbars/fntoolbar.h"
#include "host/windows/fnrelatives.h"
#include "numbers/fields.h"
#include "numbers/texts.h"
#include "ole/fninplace.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_text.h"
#include "ws/draw/ws_theme.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr size_t LONGEST_TEXT = 128;
constexpr int32_t FONT_HEIGHT = ws_points_to_pixels(9);
constexpr int32_t ROOM_ROUND_TEXT = 5;
constexpr int32_t GAP_ABOVE = 2;
constexpr WsSize TEXT_MARGIN = {3, 1};

// It lies in the frame's class extension. The bar's text is that of its window.
struct Bar {
    WsWindow window = 0;
    int32_t height = 0;
    WsOwned font;
};

// Without a client descriptor this gives fields of a null instance, so callers need no test of
// their own.
FN_FIELDS client_fields(const FN_CTLDATA& frame) {
    const FN_CTLREF client = FN_ActObjFromHwnd(FN_FrameClient(frame.hwnd));
    return client ? client->fields() : FN_FIELDS{frame.context, nullptr};
}

void paint(WsWindow window, WsDc dc) {
    const FN_CTLREF frame = FN_ActObjFromHwnd(ws_parent(window));
    if (!frame)
        return;
    WsRect field = ws_client_rect(window);
    // A maximized frame can't be sized by its corner, so the text field then takes the whole
    // width.
    if (!ws_is_maximized(frame->hwnd)) {
        ws_draw_size_grip(dc, field);
        field.right -= WS_SCROLL_BAR_WIDTH;
    }
    field.top += GAP_ABOVE;
    ws_draw_edge(dc, field, BDR_SUNKENOUTER, BF_RECT);

    // The font and colours are chosen after the save, for with WM_PRINTCLIENT the device context
    // belongs to the sender.
    const WsSavedDc saved(dc);
    ws_select_font(dc, frame->state<Bar>().font);
    ws_set_back_color(dc, ws_color(COLOR_BTNFACE));
    ws_set_text_color(dc, ws_color(COLOR_BTNTEXT));
    // DT_NOPREFIX keeps an ampersand in the text from becoming an underline.
    ws_draw_text(dc, ws_stored_text(window), field.inset(TEXT_MARGIN.width, TEXT_MARGIN.height),
                 DT_SINGLELINE | DT_NOPREFIX | (ws_ex_style(frame->hwnd) & WS_EX_RIGHT ? DT_RIGHT : DT_LEFT));
}

// The user sizes the frame by it.
bool is_on_grip(WsWindow bar, WsPoint point) {
    const WsWindow frame = ws_parent(bar);
    // The point is in screen coordinates, as WM_NCHITTEST gives it. Its height needs no test,
    // since the message has come to the bar itself.
    return point.x >= ws_client_screen_rect(bar).right - WS_SCROLL_BAR_WIDTH && !ws_is_maximized(frame) &&
           ws_style(frame) & WS_THICKFRAME;
}

std::u16string default_text(COB_THIS* ctx) {
    const std::u16string own = FN_FieldGetAppString(ctx, fields::application::microhelpdefault);
    return own.empty() ? rt_format_message(texts::ready, {}) : own;
}

} // namespace

intptr_t FN_HelpWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // The frame handles the mouse for its bar. These messages carry client coordinates, so the
    // point is mapped from the bar to the frame first.
    if (number >= WM_MOUSEMOVE && number <= WM_MBUTTONDBLCLK) {
        const WsWindow frame = ws_parent(window);
        return ws_send(frame, number, wparam, ws_pack(ws_map_point(window, frame, ws_unpack_point(lparam))));
    }
    // The answer makes the system show the sizing cursor. The press that follows arrives as
    // WM_NCLBUTTONDOWN and is passed on below, so that it sizes the frame and not the bar.
    if (number == WM_NCHITTEST && is_on_grip(window, ws_unpack_point(lparam)))
        return HTBOTTOMRIGHT;
    if (number == WM_NCLBUTTONDOWN)
        return ws_send(ws_parent(window), number, wparam, lparam);
    if (number == WM_PAINT)
        paint(window, WsPaint(window).dc());
    else if (number == WM_PRINTCLIENT)
        paint(window, wparam);
    else
        return ws_default_proc(window, number, wparam, lparam);
    return 0;
}

void FN_MicroHelpCreate(FN_CTLDATA& frame) {
    // A negative height asks for the height of the characters without their internal leading. At
    // 96 dpi, 9 points are 12 pixels.
    WsLogFont description = {.height = -FONT_HEIGHT};
    description.set_face(u"MS UI Gothic");
    Bar& bar = frame.state<Bar>();
    bar.font = WsOwned(ws_create_font(description));
    bar.height = ws_font_metrics(bar.font).height + ROOM_ROUND_TEXT;
    client_fields(frame).set_integer(fields::mdiclient::microhelpheight, fn_units_down(bar.height));
    bar.window = ws_create_window({.class_name = FN_MICROHELP_CLASS,
                                   .style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN,
                                   .parent = frame.hwnd});
    // This needs the height and the window set above, or it would return without writing the
    // default text.
    FN_SetMicroHelp(frame.hwnd, {});
}

int32_t FN_MicroHelpHeight(const FN_CTLDATA& frame) {
    const Bar* bar = frame.classExt.find<Bar>();
    return bar ? bar->height : 0;
}

int32_t FN_FrameBottomReserve(const FN_CTLDATA& frame) {
    if (const int32_t height = FN_MicroHelpHeight(frame))
        return height;
    return fn_pixels_down(client_fields(frame).integer(fields::mdiclient::microhelpheight));
}

bool FN_SetMicroHelp(WsWindow window, std::u16string_view text) {
    FN_CTLREF frame = FN_ActObjFromHwnd(window);
    if (frame && FN_SheetFrame(*frame))
        frame = FN_SheetFrame(*frame);
    if (!frame || !FN_MicroHelpHeight(*frame))
        return false;
    const WsWindow bar = frame->state<Bar>().window;
    // The limit counts UTF-16 units and holds for the default text, too.
    const std::u16string shown =
        (text.empty() ? default_text(frame->context) : std::u16string(text)).substr(0, LONGEST_TEXT);
    // An unchanged text costs no repaint. A new one is painted at once, so that it shows even
    // while a script keeps the message loop waiting.
    if (shown != ws_stored_text(bar)) {
        ws_set_window_text(bar, shown);
        ws_invalidate(bar);
        ws_update_window(bar);
    }
    return true;
}

void FN_FrameResized(FN_CTLDATA& frame) {
    FN_ToolBarLayOut(frame);
    if (const int32_t height = FN_MicroHelpHeight(frame)) {
        // In a client area 600 high, a bar of 18 goes from 582 to 600 over the whole width.
        WsRect place = ws_client_rect(frame.hwnd);
        place.top = place.bottom - height;
        ws_set_window_pos(frame.state<Bar>().window, WS_TO_TOP, place, SWP_NOACTIVATE);
    }
    FN_OleResizeBorder(frame.context, FN_OLE_HOST::Frame);
}
