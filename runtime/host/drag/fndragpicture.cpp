/*
 * Makes the picture that is dragged along, and works out where its corner lies on the screen. List
 * views and trees are tried first, with a faded copy of one item or the outlines of several. If
 * they have no item to show, and for any other control, the result is a frame of the size of the
 * whole control. Pixels that stay clear let the screen show through.
 */
#include "host/drag/fndragpicture.h"

#include "numbers/classes.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr WsPixel OUTLINE = ws_pixel(0x808080);
constexpr uint8_t ITEM_OPACITY = 170;

// It fills the whole rectangle and then clears its inside. Where two outlines overlap, the later
// one therefore wipes out part of the earlier.
void draw_outline(WsSurface& image, const WsRect& rect, int32_t width) {
    image.fill(rect, OUTLINE);
    image.fill(rect.inset(width), WS_CLEAR_PIXEL);
}

// It is a part of the client area as it looks now, without its background.
FN_DRAG_PICTURE ghost_of(FN_CTLDATA& view, WsRect part) {
    // Item rectangles may reach beyond the visible area, and only what the control can print of
    // itself is copied.
    part = part.intersected(ws_client_rect(view.hwnd));
    const WsOffscreen whole(ws_client_rect(view.hwnd).size());
    view.send(WM_PRINTCLIENT, whole.dc(), PRF_CLIENT | PRF_ERASEBKGND);
    WsSurface image = whole.surface().part(part);
    const WsPixel background = ws_pixel(FN_ResMapColor(view.backColor));
    // Each pixel of exactly the background colour becomes clear, also within the item; the rest
    // gets an opacity of 170 out of 255.
    for (WsPixel& pixel : image.pixels())
        pixel = pixel == background ? WS_CLEAR_PIXEL : ws_faded(pixel, ITEM_OPACITY);
    return {std::move(image), ws_client_screen_rect(view.hwnd).origin() + part.origin()};
}

// In a report an item's picture and label are its first column.
std::optional<WsRect> item_rect(FN_CTLDATA& view, intptr_t item) {
    WsRect rect;
    if (!view.send(LVM_GETITEMRECT, item, &rect))
        return std::nullopt;
    if ((view.style & LVS_TYPEMASK) == LVS_REPORT)
        rect.right = rect.left + static_cast<int32_t>(view.send(LVM_GETCOLUMNWIDTH));
    return rect;
}

std::optional<FN_DRAG_PICTURE> list_view_picture(FN_CTLDATA& view) {
    constexpr intptr_t NONE = -1;
    // With no or one selected item the focused one is shown. If there is none, its rectangle can't
    // be had, and the caller falls back on the control's outline.
    if (view.send(LVM_GETSELECTEDCOUNT) < 2) {
        const std::optional<WsRect> rect = item_rect(view, view.send(LVM_GETNEXTITEM, NONE, LVNI_FOCUSED));
        return rect ? std::optional(ghost_of(view, *rect)) : std::nullopt;
    }
    const WsRect client = ws_client_screen_rect(view.hwnd);
    // The image covers the whole client area, so the items' rectangles can be used in it
    // unchanged.
    WsSurface image(client.size(), WS_CLEAR_PIXEL);
    // The search starts before the first item and goes on after the last one found, until -1 ends
    // it.
    for (intptr_t item = NONE; (item = view.ask(LVM_GETNEXTITEM, item, LVNI_SELECTED)) >= 0;)
        draw_outline(image, item_rect(view, item).value_or(WsRect{}).inset(1), 1);
    return FN_DRAG_PICTURE{std::move(image), client.origin()};
}

std::optional<FN_DRAG_PICTURE> tree_picture(FN_CTLDATA& tree) {
    constexpr int32_t PICTURE_GAP = 2;
    // The message expects the item's handle at the start of the same rectangle that it then fills,
    // here with the bounds of the label alone.
    WsRect label = {static_cast<int32_t>(tree.send(TVM_GETNEXTITEM, TVGN_CARET))};
    if (!tree.send(TVM_GETITEMRECT, true, &label))
        return std::nullopt;
    if (const int32_t width = ws_image_list_size(tree.send(TVM_GETIMAGELIST, TVSIL_NORMAL)).width)
        label.left -= width + PICTURE_GAP;
    return ghost_of(tree, label);
}

} // namespace

FN_DRAG_PICTURE FN_DragPicture(FN_CTLDATA& source) {
    std::optional<FN_DRAG_PICTURE> items = source.is(classes::listview)   ? list_view_picture(source)
                                           : source.is(classes::treeview) ? tree_picture(source)
                                                                          : std::nullopt;
    if (items)
        return std::move(*items);
    const WsRect rect = ws_window_rect(source.hwnd);
    WsSurface image(rect.size(), WS_CLEAR_PIXEL);
    draw_outline(image, image.bounds(), 2 * WS_BORDER_WIDTH);
    return {std::move(image), rect.origin()};
}
