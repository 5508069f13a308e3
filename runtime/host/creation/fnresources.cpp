// The brush, cursor, font and icons of a control, and the colours with which it paints.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "numbers/classes.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/ws_numbers.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace classes;

namespace {

// The test relies on the order of the FN_COLORING values: Text and what ranks above it have a text
// colour, so a new value must be given its place with that in mind.
bool has_colored_text(const FN_CTLDATA& ctl) {
    return FN_ClassOf(ctl).coloring >= FN_COLORING::Text;
}

// Their corners show what their parent has, and so does the border of a transparent view.
bool borrows_background(const FN_CTLDATA& ctl) {
    return ctl.is(commandbutton, picturebutton, animation) ||
           (ctl.is(listview, treeview) && FN_IsTransparent(ctl.backColor));
}

// No value means that the control gets no brush of its own, and FN_CtlResCreateBrush then stores
// an empty resource.
std::optional<FN_COLOR> brush_color(FN_CTLDATA& ctl) {
    if (ctl.is(mdiclient))
        return ctl.backColor & FN_COLOR_WORKSPACE ? std::nullopt
                                                  : std::optional(FN_ResMapColor(ctl.backColor));
    if (ctl.is(animation) ? ctl.data<FN_ANIMATION_DATA>().transparent : FN_IsTransparent(ctl.backColor))
        return std::nullopt;
    const auto pattern = ctl.is(statictext, statichyperlink) ? ctl.data<FN_STATIC_DATA>().fill_pattern
                                                             : enums::fillpattern::solid;
    // A solid fill takes the back colour. A pattern is drawn in the text colour instead, so a
    // transparent text colour leaves nothing to draw.
    if (pattern == enums::fillpattern::solid)
        return FN_ResMapColor(ctl.backColor);
    if (FN_IsTransparent(ctl.textColor))
        return std::nullopt;
    // The pattern's number is shifted above the colour bits, so one FN_COLOR carries both to
    // FN_ResCreateBrush.
    return static_cast<uint32_t>(pattern) << FN_COLOR_PATTERN_SHIFT | FN_ResMapColor(ctl.textColor);
}

// The brush is one that was stored in the control's FN_BACKDROP. For a drop-down, `asking` tells
// which of its windows is painting, and FN_CtlColorMessage must have set it before.
WsBrush transparent_background(FN_CTLDATA& ctl, WsDc dc) {
    ws_set_back_mode(dc, WsBackMode::Transparent);
    const auto& backdrop = ctl.state<FN_BACKDROP>();
    const bool is_list = ws_combo_of_list(backdrop.asking);
    const WsBrush brush = is_list ? backdrop.list_brush : backdrop.brush;
    // The null brush paints nothing, so what is already there stays visible. Edits and drop-downs
    // answer 0 instead, as a control does that isn't coloured here.
    if (!brush)
        return FN_IsEdit(ctl) || FN_IsDropDown(ctl) ? 0 : ws_null_brush();
    // The edit of a drop-down list shows its part of the whole's. Any control may be printing into another's.
    const WsPoint corner =
        backdrop.asking && !is_list ? ws_map_point(ctl.hwnd, backdrop.asking, {}) : WsPoint{};
    // The brush has to start where the whole control starts. If the edit lies 3 pixels right of
    // and below the drop-down's corner, that corner is (-3, -3) for the edit, and the pattern runs
    // on without a seam. The viewport origin is added because brush origins are in device
    // coordinates.
    ws_set_brush_origin(dc, ws_viewport_origin(dc) + corner);
    ws_select_brush(dc, brush);
    return brush;
}

// `source` lends the back colour and the brush, while `ctl` is what gets painted. They differ only
// when a control borrows from its parent; whether it is enabled and where it lies are still asked
// of `ctl`.
WsBrush background(FN_CTLDATA& ctl, const FN_CTLDATA& source, WsDc dc) {
    // A disabled field leaves before the back colour and mode of the device context are touched.
    if (FN_ClassOf(ctl).coloring == FN_COLORING::Field && !ws_is_enabled(ctl.hwnd))
        return 0;
    if (FN_IsTransparent(source.backColor))
        return transparent_background(ctl, dc);
    const WsColor color = FN_ResMapColor(source.backColor);
    ws_set_back_color(dc, color);
    if (ctl.is(editmask))
        shr_ctl_set_back_color(ctl.hwnd, color);
    if (source.backBrush) // The patterns of neighbours line up.
        ws_set_brush_origin(dc, ws_client_to_screen(ctl.hwnd, {}));
    return source.backBrush;
}

} // namespace

// Can run again for a living window, since it repaints what it changes. The brush comes first and
// the repaint last, when all the new resources are in place.
void FN_CtlResCreate(FN_CTLDATA& ctl) {
    const bool has_brush = FN_ClassOf(ctl).coloring >= FN_COLORING::Background;
    if (has_brush)
        FN_CtlResCreateBrush(ctl);
    if (!ctl.pointerName.empty() && !ctl.is(inkedit, inkpicture))
        FN_CtlResCreateCursor(ctl);
    // With a brush the whole control is invalidated below, so WM_SETFONT needs to redraw only when
    // there is none.
    if (has_colored_text(ctl) || ctl.is(commandbutton, picturebutton))
        FN_CtlResCreateFont(ctl, !has_brush);
    const bool has_icons = ctl.is(rowboard, window);
    if (has_icons)
        FN_CtlResLoadIcons(ctl);
    // New icons alone call for a repaint only while the window is minimized.
    if (ctl.hwnd && (has_brush || (has_icons && ws_is_minimized(ctl.hwnd)))) {
        ws_invalidate(ctl.hwnd);
        FN_CtlRedrawNotify(ctl.hwnd);
    }
}

// Tabs and list views are coloured by messages and leave backBrush as it is. For the other classes
// the brush is replaced, or emptied when brush_color gives no colour.
void FN_CtlResCreateBrush(FN_CTLDATA& ctl) {
    const bool is_clear = FN_IsTransparent(ctl.backColor);
    const WsColor back = FN_ResMapColor(ctl.backColor);
    if (ctl.is(tab)) {
        ctl.send(TCM_SETBKCOLOR, 0, is_clear ? ctl.backColor : back);
        ctl.send(TCM_SETTEXTBKCOLOR, 0, is_clear ? ws_color(COLOR_BTNFACE) : back);
        ctl.send(TCM_SETTEXTCOLOR, 0, FN_ResMapColor(ctl.textColor));
    } else if (ctl.is(listview)) {
        // A watermark without a bitmap takes away the one that the list view had.
        const WsListBackground no_picture = {.flags = LVBKIF_TYPE_WATERMARK};
        ctl.send(LVM_SETBKIMAGE, 0, &no_picture);
        ctl.send(LVM_SETBKCOLOR, 0, is_clear ? WS_NO_COLOR : back);
        ctl.send(LVM_SETTEXTBKCOLOR, 0, is_clear ? WS_NO_COLOR : back);
        ctl.send(LVM_SETTEXTCOLOR, 0, FN_ResMapColor(ctl.textColor));
    } else {
        const std::optional<FN_COLOR> color = brush_color(ctl);
        ctl.backBrush = color ? FN_ResCreateBrush(ctl.context, *color) : FN_RESOURCE();
    }
}

void FN_CtlResCreateCursor(FN_CTLDATA& ctl) {
    ctl.cursor = FN_ResCreateCursor(ctl.context, ctl.pointerName);
}

// FN_NO_FONT gives an empty resource, and WM_SETFONT with no font makes a control use the system
// font.
void FN_CtlResCreateFont(FN_CTLDATA& ctl, bool redraw) {
    ctl.font = ctl.logFont.height == FN_NO_FONT ? FN_RESOURCE() : FN_ResCreateFont(ctl.context, ctl.logFont);
    ctl.send(WM_SETFONT, ctl.font, redraw);
    // This has to follow WM_SETFONT, since an edit may take new margins from its font.
    ws_send(FN_TypingWindow(ctl), EM_SETMARGINS, EC_LEFTMARGIN | EC_RIGHTMARGIN, 0);
}

// The window that takes the typed text: the edit inside a drop-down, or the edit itself. It is 0
// for other controls, and for a drop-down without an edit child.
WsWindow FN_TypingWindow(const FN_CTLDATA& ctl) {
    return FN_IsDropDown(ctl) ? FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS) : FN_IsEdit(ctl) ? ctl.hwnd : 0;
}

void FN_CtlResLoadIcons(FN_CTLDATA& ctl) {
    const std::u16string& name = ctl.data<FN_ICON_DATA>().name;
    ctl.bigIcon = FN_ResLoadIcon(ctl.context, ctl.hwnd, name);
    ctl.smallIcon = FN_ResLoadSmallIcon(ctl.context, ctl.hwnd, name);
    // When the name yields only a big icon, that is loaded a second time, so that each of the two
    // fields has a resource of its own.
    if (!ctl.smallIcon && ctl.bigIcon)
        ctl.smallIcon = FN_ResLoadIcon(ctl.context, ctl.hwnd, name);
    ctl.send(WM_SETICON, ICON_BIG, ctl.bigIcon);
    ctl.send(WM_SETICON, ICON_SMALL, ctl.smallIcon);
}

// Nothing is sent to the window here, so it isn't told that its font and icons are given up.
void FN_CtlResFree(FN_CTLDATA& ctl) {
    for (FN_RESOURCE* resource : {&ctl.backBrush, &ctl.cursor, &ctl.font, &ctl.bigIcon, &ctl.smallIcon})
        *resource = {};
}

WsBrush FN_CtlColorMessage(WsWindow own, WsWindow child, WsDc dc) {
    FN_CTLREF ctl = FN_ActObjFromHwnd(own ? own : child);
    // The list of a drop-down is a window of its own without a record, so the control is found
    // through the combo box to which it belongs.
    if (!ctl)
        ctl = FN_ActObjFromHwnd(ws_combo_of_list(child));
    if (!ctl)
        return 0;
    // This must come before the colouring, because transparent_background reads it to choose the
    // brush and its origin.
    if (FN_IsDropDown(*ctl))
        ctl->state<FN_BACKDROP>().asking = child;
    // A parent without a record leaves the control with its own colours. The way through the
    // parent sets no text colour.
    const FN_CTLREF parent = borrows_background(*ctl) ? FN_ActObjFromHwnd(ws_parent(ctl->hwnd)) : nullptr;
    return parent ? background(*ctl, *parent, dc) : FN_CtlColor(*ctl, dc);
}

// The text colour is set even where the answer is then 0, as for a disabled field.
WsBrush FN_CtlColor(FN_CTLDATA& ctl, WsDc dc) {
    if (has_colored_text(ctl))
        ws_set_text_color(dc, FN_IsTransparent(ctl.textColor) ? ws_color(COLOR_WINDOWTEXT)
                                                              : FN_ResMapColor(ctl.textColor));
    return has_colored_text(ctl) || borrows_background(ctl) ? background(ctl, ctl, dc) : 0;
}
