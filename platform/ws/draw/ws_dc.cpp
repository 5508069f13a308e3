/*
 * Creates DCs and keeps what drawing calls read from them: tools, colours, origins and the clip.
 * Each call finds its DC by handle, and an unknown handle yields a fallback value instead of a
 * change. What can be selected or set lies in one WsDcState, which saving copies and restoring
 * puts back whole; the surface, window and origin given at creation stay outside it. The clip is
 * held in pixels of the surface, so moving the viewport later does not move it.
 */
#include "ws/draw/ws_canvas.h"

namespace {

constexpr WsRect EVERYWHERE = WsRect::of({WsSurface::MAX_SIDE, WsSurface::MAX_SIDE});

std::shared_ptr<WsDcObject> find_dc(WsDc dc) {
    return ws_find_object<WsDcObject>(dc);
}

// The stock tools fill every place from the start, because `select` asks the tool it replaces for
// its handle.
std::shared_ptr<WsDcObject> make_dc(WsRegion clip) {
    auto dc = std::make_shared<WsDcObject>();
    dc->state.pen = ws_find_object<WsPenObject>(ws_black_pen());
    dc->state.brush = ws_find_brush(ws_white_brush());
    dc->state.font = ws_find_font(ws_default_font());
    dc->state.clip = std::move(clip);
    return dc;
}

// Puts in the new tool and returns the handle of the old one. A tool that was not found leaves the
// DC as it is.
template <class Tool>
OsHandle select(WsDc dc, std::shared_ptr<Tool> WsDcState::*place, std::shared_ptr<Tool> tool) {
    const auto object = find_dc(dc);
    return object && tool ? std::exchange(object->state.*place, std::move(tool))->handle() : OS_NO_HANDLE;
}

template <class Value>
Value set(WsDc dc, Value WsDcState::*place, Value value, Value otherwise = {}) {
    const auto object = find_dc(dc);
    return object ? std::exchange(object->state.*place, value) : otherwise;
}

template <class Value>
Value get(WsDc dc, Value WsDcState::*place, Value otherwise = {}) {
    const auto object = find_dc(dc);
    return object ? object->state.*place : otherwise;
}

// Moves a region from the call's coordinates to the surface's. It is cut first, to what will land
// within EVERYWHERE, so that the move cannot overflow: with an offset of 100, a right edge at the
// largest int32_t is first brought down to MAX_SIDE - 100.
WsRegion on_surface(const WsDcObject& dc, const WsRegion& region) {
    return region.intersected(EVERYWHERE.moved(-dc.offset())).moved(dc.offset());
}

} // namespace

WsDc ws_create_dc(WsDcTarget target) {
    const auto dc = make_dc(std::move(target.clip));
    dc->own_surface = std::move(target.surface);
    // The viewport origin is cut to the same reach, so the sum of both in `offset` cannot
    // overflow.
    dc->origin = ws_within_reach(target.origin);
    dc->window = target.window;
    return WsDrawObject::open(WsDcObject::KIND, dc);
}

WsDc ws_create_memory_dc() {
    // There is no surface until a bitmap is selected, and its size is not known yet, so the clip
    // leaves room for the largest.
    const auto dc = make_dc(EVERYWHERE);
    dc->takes_bitmaps = true;
    return WsDrawObject::open(WsDcObject::KIND, dc);
}

WsDc ws_create_page_dc(WsDcPage page) {
    const auto dc = make_dc(WsRect::of(page.size));
    // This surface holds no pixels, but without it a WsCanvas on the page would be false and
    // nothing would be drawn.
    dc->own_surface = std::make_shared<WsSurface>();
    dc->page = std::move(page);
    return WsDrawObject::open(WsDcObject::KIND, dc);
}

WsSurface ws_surface_like(WsDc dc, WsSize size, WsPixel fill) {
    if (!ws_is_dc(dc))
        return WsSurface(size, fill);
    constexpr int32_t DOTS_PER_INCH_OF_PAPER = 300;
    const WsCanvas canvas(dc);
    WsScale scale = canvas ? canvas.surface().scale() : WsScale();
    // The surface gets 300 dots for an inch of paper whatever the page's density: at 100 pixels
    // per inch, the density passed on is 3 times WS_DENSITY_DOWN.
    if (canvas.is_page())
        scale = WsScale::of_density(DOTS_PER_INCH_OF_PAPER * double{WS_DENSITY_DOWN} / canvas.page_density());
    return WsSurface(scale.to_dots(size), fill, scale);
}

bool ws_is_dc(WsDc dc) {
    return find_dc(dc) != nullptr;
}

OsHandle ws_dc_window(WsDc dc) {
    const auto object = find_dc(dc);
    return object ? object->window : OS_NO_HANDLE;
}

// --- Tools and colours -------------------------------------------------------------------------------------

WsPen ws_select_pen(WsDc dc, WsPen pen) {
    return select(dc, &WsDcState::pen, ws_find_object<WsPenObject>(pen));
}

WsBrush ws_select_brush(WsDc dc, WsBrush brush) {
    return select(dc, &WsDcState::brush, ws_find_brush(brush));
}

WsFont ws_select_font(WsDc dc, WsFont font) {
    return select(dc, &WsDcState::font, ws_find_font(font));
}

// Only memory DCs take bitmaps. OS_NO_HANDLE takes the present one out, while a handle that is no
// bitmap changes nothing. The result is OS_NO_HANDLE both after a refusal and when no bitmap was
// selected before.
WsBitmap ws_select_bitmap(WsDc dc, WsBitmap bitmap) {
    const auto object = find_dc(dc);
    const auto pixels = ws_find_object<WsBitmapObject>(bitmap);
    if (!object || !object->takes_bitmaps || (bitmap != OS_NO_HANDLE && !pixels))
        return OS_NO_HANDLE;
    const auto before = std::exchange(object->state.bitmap, pixels);
    return before ? before->handle() : OS_NO_HANDLE;
}

WsColor ws_set_text_color(WsDc dc, WsColor color) {
    return set(dc, &WsDcState::text_color, color, WS_NO_COLOR);
}

WsColor ws_set_back_color(WsDc dc, WsColor color) {
    return set(dc, &WsDcState::back_color, color, WS_NO_COLOR);
}

WsBackMode ws_set_back_mode(WsDc dc, WsBackMode mode) {
    return set(dc, &WsDcState::back_mode, mode);
}

WsPoint ws_set_brush_origin(WsDc dc, WsPoint origin) {
    return set(dc, &WsDcState::brush_origin, ws_within_reach(origin));
}

WsPoint ws_set_viewport_origin(WsDc dc, WsPoint origin) {
    return set(dc, &WsDcState::viewport_origin, ws_within_reach(origin));
}

// Returns the origin from before the move. Both terms are within reach, so their sum cannot
// overflow, and it is cut again when it is set.
WsPoint ws_offset_viewport_origin(WsDc dc, WsPoint by) {
    return ws_set_viewport_origin(dc, ws_viewport_origin(dc) + ws_within_reach(by));
}

WsFont ws_dc_font(WsDc dc) {
    const auto font = get(dc, &WsDcState::font);
    return font ? font->handle() : OS_NO_HANDLE;
}

WsColor ws_text_color(WsDc dc) {
    return get(dc, &WsDcState::text_color, WS_NO_COLOR);
}

WsColor ws_back_color(WsDc dc) {
    return get(dc, &WsDcState::back_color, WS_NO_COLOR);
}

WsBackMode ws_back_mode(WsDc dc) {
    return get(dc, &WsDcState::back_mode);
}

WsPoint ws_viewport_origin(WsDc dc) {
    return get(dc, &WsDcState::viewport_origin);
}

// --- Clipping ----------------------------------------------------------------------------------------------

void ws_intersect_clip(WsDc dc, const WsRegion& region) {
    if (const auto object = find_dc(dc))
        object->state.clip.intersect(on_surface(*object, region));
}

// Like intersecting, this can only shrink the clip; of the calls here, only ws_restore_dc can make
// it wider again.
void ws_exclude_clip(WsDc dc, const WsRegion& region) {
    if (const auto object = find_dc(dc))
        object->state.clip.subtract(on_surface(*object, region));
}

// The box is in the call's coordinates, and empty when there is nothing to draw on.
WsRect ws_clip_box(WsDc dc) {
    const WsCanvas canvas(dc);
    return canvas ? canvas.visible().bounds() : WsRect();
}

bool ws_rect_visible(WsDc dc, const WsRect& rect) {
    const WsCanvas canvas(dc);
    return canvas && canvas.is_visible(rect);
}

// --- Saving ------------------------------------------------------------------------------------------------

int32_t ws_save_dc(WsDc dc) {
    const auto object = find_dc(dc);
    if (!object)
        return 0;
    // The copy shares ownership of the tools and the bitmap, so they outlive their replacement in
    // the DC. The level returned counts from 1, which leaves 0 to mean failure.
    object->saved.push_back(object->state);
    return static_cast<int32_t>(object->saved.size());
}

// Goes back to the state saved at that level and drops it along with all later ones: of 3 saved
// states, level 2 takes the second and leaves one. A level out of range changes nothing.
bool ws_restore_dc(WsDc dc, int32_t level) {
    const auto object = find_dc(dc);
    if (!object || level < 1 || level > std::ssize(object->saved))
        return false;
    object->state = std::move(object->saved[level - 1]);
    object->saved.resize(level - 1);
    return true;
}
