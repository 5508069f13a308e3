/*
 * Draws lines, rectangles, rounded rectangles and ovals directly on their container, as they have
 * no window of their own. The fill functions turn descriptor fields into pixels and drawing data,
 * and the painters read only those. Moving, resizing, showing and restyling pass through change(),
 * which has the container repaint the old and the new area. For a line, width and height hold its
 * second end and not a size, which the geometry, invalidation and scrolling code must all respect.
 */
#include "controls/drawn/fndrawobj.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fnunits.h"
#include "host/events/fnstore.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_paint.h"

namespace {

bool is_line(const FN_CTLDATA& ctl) {
    return ctl.is(classes::line);
}

// The first of the four fields for place and size, which follow each other as in the descriptor.
uint32_t place_field(const FN_CTLDATA& ctl) {
    return is_line(ctl) ? fields::line::beginx : fields::rectangle::x;
}
uint32_t size_field(const FN_CTLDATA& ctl) {
    return place_field(ctl) + 2;
}

WsPoint read_pixels(const FN_CTLDATA& ctl, uint32_t first_field) {
    return {fn_pixels_across(ctl.fields().integer(first_field)),
            fn_pixels_down(ctl.fields().integer(first_field + 1))};
}

// --- Painting ----------------------------------------------------------------------------------------------

// The two corners of a shape, or the two ends of a line, in the container's client area.
std::array<WsPoint, 2> ends_of(const FN_CTLDATA& ctl) {
    // With x 10, y 20, width 30 and height 40, a rectangle has its corners at (10, 20) and (40,
    // 60), while a line runs from (10, 20) to (30, 40).
    const WsPoint first = {ctl.x, ctl.y};
    const WsPoint last = {ctl.width, ctl.height};
    return {first, is_line(ctl) ? last : first + last};
}

WsRect bounds_of(const FN_CTLDATA& ctl) {
    const auto [a, b] = ends_of(ctl);
    // A line may run to the left or upwards, so the ends are sorted: from (50, 10) to (20, 40)
    // gives left 20, top 10, right 50 and bottom 40.
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

// The styles of lines are those of pens. Only a thin line can have gaps.
WsOwned FN_CreateLinePen(const FN_DRAWING_DATA& drawing) {
    if (FN_IsTransparent(drawing.line_color) || drawing.line_style == enums::linestyle::transparent)
        return WsOwned(ws_null_pen());
    // A dashed line of thickness 3 is therefore drawn solid. PS_INSIDEFRAME also keeps a thick
    // outline within the bounds of its shape.
    const uint32_t style =
        drawing.line_thickness > 1 ? PS_INSIDEFRAME : static_cast<WsPenStyle>(drawing.line_style);
    return WsOwned(ws_create_pen(style, drawing.line_thickness, FN_ResMapColor(drawing.line_color)));
}

// A pattern has the line's colour, and the fill's between its strokes.
WsOwned fill_brush(const FN_DRAWING_DATA& drawing) {
    const auto pattern = static_cast<uint32_t>(drawing.fill_pattern);
    const FN_COLOR color = pattern ? drawing.line_color : drawing.fill_color;
    // A transparent colour is passed on as it is, since mapping it or adding the pattern's bits
    // would change the value that marks it. For others, the pattern's number goes above the
    // colour's bits.
    return FN_CreateFillBrush(
        FN_IsTransparent(color) ? color : pattern << FN_COLOR_PATTERN_SHIFT | FN_ResMapColor(color));
}

void FN_SetDCBackground(WsDc dc, const FN_DRAWING_DATA& drawing) {
    if (drawing.fill_pattern == enums::fillpattern::solid)
        return;
    // The system fills the gaps of a hatched brush with the background colour in opaque mode and
    // leaves them alone in transparent mode. This is how the fill colour gets between the strokes.
    ws_set_back_mode(dc, FN_IsTransparent(drawing.fill_color) ? WsBackMode::Transparent : WsBackMode::Opaque);
    ws_set_back_color(dc, FN_ResMapColor(drawing.fill_color));
}

// --- Changing ----------------------------------------------------------------------------------------------

void change(FN_CTLDATA& ctl, auto how) {
    // The area is computed from the object's present values, so it has to be invalidated on both
    // sides of the change. Without the first call, a moved object would leave its old image
    // behind.
    FN_DrawObjInvalidate(ctl);
    how();
    FN_DrawObjInvalidate(ctl);
    FN_CtlRedrawNotify(ctl.parentWnd);
}

void set_visible(FN_CTLDATA& ctl, bool visible, bool write_field) {
    if (visible == ((ctl.style & WS_VISIBLE) != 0))
        return;
    // Callers pass false when the value has just come from the field itself.
    if (write_field)
        ctl.fields().set_flag(fields::drawobject::visible, visible);
    // Toggling works as setting here, because the early return has made sure that the bit differs
    // from what is wanted.
    change(ctl, [&] { ctl.style ^= WS_VISIBLE; });
}

// The object stays where scrolling has taken it.
void FN_FieldUpdateDrawAttrs(FN_CTLDATA& ctl) {
    change(ctl, [&] {
        // The refresh reads the position from the fields as well. The tuple holds copies, which
        // are written back afterwards.
        const std::tuple place = {ctl.x, ctl.y, ctl.width, ctl.height};
        FN_FieldGetRefresh(ctl);
        std::tie(ctl.x, ctl.y, ctl.width, ctl.height) = place;
    });
}

} // namespace

void FN_DrawLine(FN_CTLDATA& ctl, WsDc dc) {
    const WsSavedDc saved(dc);
    const WsOwned pen = FN_CreateLinePen(ctl.data<FN_DRAWING_DATA>());
    ws_select_pen(dc, pen);
    ws_polyline(dc, ends_of(ctl));
}

void FN_DrawRectangle(FN_CTLDATA& ctl, WsDc dc) {
    const WsRect rect = bounds_of(ctl);
    if (!ws_rect_visible(dc, rect))
        return;
    const auto& drawing = ctl.data<FN_DRAWING_DATA>();
    const WsSavedDc saved(dc);
    const WsOwned pen = FN_CreateLinePen(drawing);
    const WsOwned brush = fill_brush(drawing);
    ws_select_pen(dc, pen);
    ws_select_brush(dc, brush);
    FN_SetDCBackground(dc, drawing);
    // The class decides only which outline is drawn; pen, brush and background are the same for
    // all three.
    if (ctl.is(classes::oval))
        ws_ellipse(dc, rect);
    else if (ctl.is(classes::roundrectangle))
        ws_round_rectangle(dc, rect, drawing.corner);
    else
        ws_rectangle(dc, rect);
}

// The area is always erased: smoothed edges would grow darker with each painting over them.
void FN_DrawObjInvalidate(FN_CTLDATA& ctl) {
    // A pen lies centred on its line, so half of it falls outside the bounds, and 2 more pixels
    // cover smoothed edges. Thickness 5 gives 5 / 2 + 2 = 4, and a negative one counts as 0 and
    // gives 2. This also keeps a level line, whose bounds have no height, from invalidating
    // nothing. Shapes need no margin, as their thick pens stay inside.
    const int32_t reach = is_line(ctl) ? std::max(ctl.data<FN_DRAWING_DATA>().line_thickness, 0) / 2 + 2 : 0;
    ws_redraw_window(ctl.parentWnd, bounds_of(ctl).inset(-reach),
                     RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
}

void FN_DrawObjShow(FN_CTLDATA& ctl, bool write_field) {
    set_visible(ctl, true, write_field);
}

void FN_DrawObjHide(FN_CTLDATA& ctl, bool write_field) {
    set_visible(ctl, false, write_field);
}

// For a line this moves the first end only, and FN_DrawObjResize moves the second.
void FN_DrawObjMove(FN_CTLDATA& ctl, WsPoint place, bool write_fields) {
    if (place == WsPoint{ctl.x, ctl.y})
        return;
    if (write_fields)
        FN_CtlStorePixels(ctl, place_field(ctl), place.x, place.y);
    change(ctl, [&] {
        ctl.x = place.x;
        ctl.y = place.y;
    });
}

void FN_DrawObjResize(FN_CTLDATA& ctl, WsSize size, bool write_fields) {
    if (size == WsSize{ctl.width, ctl.height})
        return;
    if (write_fields)
        FN_CtlStorePixels(ctl, size_field(ctl), size.width, size.height);
    change(ctl, [&] {
        ctl.width = size.width;
        ctl.height = size.height;
    });
}

// --- Their classes -----------------------------------------------------------------------------------------

namespace {

// Hidden objects go along, so that they are in their place when they are shown. As with controls, the fields
// tell the new place.
void scroll_along(FN_CTLDATA& ctl, WsPoint by) {
    FN_DrawObjInvalidate(ctl);
    ctl.x += by.x;
    ctl.y += by.y;
    FN_CtlStorePixels(ctl, place_field(ctl), ctl.x, ctl.y);
    // A line's second end is a point and must move too, or scrolling would stretch the line. By
    // (0, -20), a line from (10, 50) to (90, 50) goes to (10, 30) and (90, 30). A shape's width
    // and height stay.
    if (is_line(ctl)) {
        ctl.width += by.x;
        ctl.height += by.y;
        FN_CtlStorePixels(ctl, size_field(ctl), ctl.width, ctl.height);
    }
    FN_DrawObjInvalidate(ctl);
}

FN_DRAWING_DATA& fill_drawing(FN_CTLDATA& ctl, uint32_t place) {
    using Class = fields::drawobject;
    const FN_FIELDS in = ctl.fields();
    FN_FieldGetPosition(ctl, place);
    // The style is no window's here: WS_VISIBLE just records whether the object is shown, and
    // set_visible toggles it.
    ctl.style = in.flag(Class::visible) ? WS_VISIBLE : 0;
    auto& drawing = FN_ClassData(ctl).get<FN_DRAWING_DATA>();
    drawing.line_thickness = fn_pixels_down(in.integer(Class::linethickness));
    drawing.line_style = in.choice<enums::linestyle>(Class::linestyle);
    drawing.line_color = in.color(Class::linecolor);
    return drawing;
}

template <class Class>
FN_DRAWING_DATA& fill_shape(FN_CTLDATA& ctl) {
    FN_DRAWING_DATA& drawing = fill_drawing(ctl, Class::x);
    drawing.fill_color = ctl.fields().color(Class::fillcolor);
    drawing.fill_pattern = ctl.fields().choice<enums::fillpattern>(Class::fillpattern);
    return drawing;
}

void FN_FieldGetLine(FN_CTLDATA& ctl) {
    fill_drawing(ctl, fields::line::beginx);
}

void FN_FieldGetOval(FN_CTLDATA& ctl) {
    fill_shape<fields::oval>(ctl);
}

void FN_FieldGetRectangle(FN_CTLDATA& ctl) {
    fill_shape<fields::rectangle>(ctl);
}

void FN_FieldGetRoundRectangle(FN_CTLDATA& ctl) {
    using Class = fields::roundrectangle;
    const FN_FIELDS in = ctl.fields();
    fill_shape<Class>(ctl).corner = {fn_pixels_across(in.integer(Class::cornerwidth)),
                                     fn_pixels_down(in.integer(Class::cornerheight))};
}

void FN_FieldUpdateDrawObject(FN_CTLDATA& ctl, uint32_t field) {
    const uint32_t place = place_field(ctl);
    const uint32_t size = size_field(ctl);
    // The last branch takes a range of field numbers, so the drawing attributes must lie between
    // linecolor and this one. Place and size are caught by the branches before it.
    const uint32_t last = ctl.is(classes::roundrectangle) ? fields::roundrectangle::cornerwidth : size + 1;
    if (field == fields::drawobject::visible) {
        set_visible(ctl, ctl.fields().flag(field), false);
    } else if (field == place) {
        // The other coordinate keeps its present pixels and isn't converted again from its field.
        FN_DrawObjMove(ctl, {read_pixels(ctl, place).x, ctl.y}, false);
    } else if (field == place + 1) {
        FN_DrawObjMove(ctl, {ctl.x, read_pixels(ctl, place).y}, false);
    } else if (field == size || field == size + 1) {
        const WsPoint read = read_pixels(ctl, size);
        FN_DrawObjResize(ctl, {read.x, read.y}, false);
    } else if (field >= fields::drawobject::linecolor && field <= last) {
        FN_FieldUpdateDrawAttrs(ctl);
    }
}

constexpr FN_CTLCLASS drawing_class(uint16_t id, void (*fill)(FN_CTLDATA&)) {
    return {.ids = {id},
            .kind = FN_CTLKIND::Drawing,
            .fill = fill,
            .update = FN_FieldUpdateDrawObject,
            .paint_with_container = id == classes::line ? FN_DrawLine : FN_DrawRectangle,
            .scroll_with_container = scroll_along};
}

const FN_CONTROL_CLASS line_class(drawing_class(classes::line, FN_FieldGetLine));
const FN_CONTROL_CLASS oval_class(drawing_class(classes::oval, FN_FieldGetOval));
const FN_CONTROL_CLASS rectangle_class(drawing_class(classes::rectangle, FN_FieldGetRectangle));
const FN_CONTROL_CLASS round_class(drawing_class(classes::roundrectangle, FN_FieldGetRoundRectangle));

} // namespace
