// The items of picture list boxes and their drop-down kin. An item's data is the number of its picture,
// from 1. All pictures come from the image list, which keeps their alpha.
#include "controls/drawn/fnpainters.h"
#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/procedures/fntranslucent.h"
#include "numbers/classes.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/draw/ws_image_list.h"
#include "ws/draw/ws_painter.h"

namespace {

constexpr int32_t NO_ITEM = -1;
constexpr int32_t PICTURE_GAP = 2;

bool drops_down(const FN_CTLDATA& ctl) {
    return ctl.is(classes::dropdownpicturelistbox);
}

// The brush counts from the corner of the list, wherever the item is drawn.
void paint_backdrop(FN_CTLDATA& ctl, const WsDrawItem& item, WsDc dc, const WsRect& rect) {
    const auto& backdrop = ctl.state<FN_BACKDROP>();
    const bool in_dropped_list = drops_down(ctl) && !(item.state & ODS_COMBOBOXEDIT);
    ws_set_brush_origin(dc, ws_viewport_origin(dc) + rect.origin() - item.rect.origin());
    ws_fill_rect(dc, rect, in_dropped_list ? backdrop.list_brush : backdrop.brush);
}

WsColor back_color(const FN_CTLDATA& ctl, const WsDrawItem& item) {
    if (item.state & ODS_SELECTED)
        return ws_color(COLOR_HIGHLIGHT);
    return drops_down(ctl) && item.state & ODS_DISABLED ? ws_color(COLOR_BTNFACE)
                                                        : FN_ResMapColor(ctl.backColor);
}

WsColor text_color(const FN_CTLDATA& ctl, const WsDrawItem& item) {
    if (item.state & ODS_SELECTED)
        return ws_color(COLOR_HIGHLIGHTTEXT);
    return item.state & ODS_DISABLED ? ws_color(COLOR_GRAYTEXT) : FN_ResMapColor(ctl.textColor);
}

void paint_content(FN_CTLDATA& ctl, const WsDrawItem& item, WsDc dc, const WsRect& rect) {
    // The light text of a selected item can't be read on every backdrop.
    if (FN_IsTransparent(ctl.backColor) && !(item.state & ODS_SELECTED))
        paint_backdrop(ctl, item, dc, rect);
    else
        ws_fill_color(dc, rect, back_color(ctl, item));

    const auto& [images, size] = ctl.state<FN_LIST_PICTURES>();
    WsPoint place = {rect.left, rect.centered(size).top};
    WsRect label = rect;
    uint32_t format = DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX;
    if (ctl.exStyle & WS_EX_RIGHT) {
        place.x = rect.right - size.width;
        label.right = place.x - PICTURE_GAP;
        format |= DT_RIGHT | DT_RTLREADING;
    } else {
        label.left += size.width + PICTURE_GAP;
    }
    if (item.data)
        ws_image_list_draw(images, static_cast<int32_t>(item.data - 1), dc, place);
    WsPainter(dc).text(FN_ListItemText(ctl, item.item), label, text_color(ctl, item), format);
}

void paint_item(FN_CTLDATA& ctl, const WsDrawItem& item, WsDc dc, const WsRect& rect) {
    if (item.item != NO_ITEM)
        paint_content(ctl, item, dc, rect);
    if (item.state & ODS_FOCUS)
        WsPainter(dc).focus_ring(rect);
}

} // namespace

void FN_DrawListItem(FN_CTLDATA& ctl, const WsDrawItem& item) {
    if (ctl.transparency < 1)
        return paint_item(ctl, item, item.dc, item.rect);
    // An item can be far larger than what is seen of it.
    const WsRect seen = item.rect.intersected(ws_clip_box(item.dc));
    if (seen.empty())
        return;
    const FN_BlendBuffer buffer(seen.size(), item.dc);
    const WsRect whole = item.rect.moved(WsPoint{} - seen.origin());
    ws_fill_rect(buffer.behind(), buffer.rect(), ws_white_brush());
    if (FN_IsTransparent(ctl.backColor))
        paint_backdrop(ctl, item, buffer.behind(), whole);
    buffer.copyToFront();
    ws_select_font(buffer.front(), ws_dc_font(item.dc));
    paint_item(ctl, item, buffer.front(), whole);
    buffer.blendTo(item.dc, seen.origin(), ctl.transparency);
}
