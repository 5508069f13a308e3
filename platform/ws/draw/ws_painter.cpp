/*
 * Draws the parts of controls in the theme's colours. A control passes a WsLook, the colour
 * helpers turn its flags into a face and an outline, and rounded_box paints them, for discs,
 * thumbs and rings as well. Marks are small paths round the origin, which glyph scales, moves to
 * the middle of a rectangle and then fills or strokes. Later drawing covers earlier drawing, so a
 * face comes before its mark.
 */
#include "ws/draw/ws_painter.h"

namespace {

// The outline of a mark round the middle of a pixel, in a square from -4.5 to 4.5.
struct Mark {
    WsPath path;
    double line_width = 1; // 0 for one that is filled
};

constexpr double MARK_SIDE = 9;
constexpr double CHEVRON_WIDTH = 1.4;

// The path's builders return the path itself, so each case copies a finished chain into its mark.
// y grows downwards: ArrowUp has its tip at -2 and its ends at 1.5.
Mark mark_of(WsGlyph glyph) {
    WsPath path;
    switch (glyph) {
    case WsGlyph::ArrowLeft: return {path.polyline({{1.5, -3.5}, {-2, 0}, {1.5, 3.5}}), CHEVRON_WIDTH};
    case WsGlyph::ArrowUp: return {path.polyline({{-3.5, 1.5}, {0, -2}, {3.5, 1.5}}), CHEVRON_WIDTH};
    case WsGlyph::ArrowRight: return {path.polyline({{-1.5, -3.5}, {2, 0}, {-1.5, 3.5}}), CHEVRON_WIDTH};
    case WsGlyph::ArrowDown: return {path.polyline({{-3.5, -1.5}, {0, 2}, {3.5, -1.5}}), CHEVRON_WIDTH};
    case WsGlyph::Check: return {path.polyline({{-3.3, 0.2}, {-1, 2.5}, {3.3, -2.4}}), 1.6};
    case WsGlyph::Bullet: return {path.circle({}, 2.6), 0};
    case WsGlyph::Dash: return {path.polyline({{-3, 0}, {3, 0}})};
    case WsGlyph::Plus: return {path.polyline({{-3, 0}, {3, 0}}).polyline({{0, -3}, {0, 3}})};
    case WsGlyph::Close:
        return {path.polyline({{-3.5, -3.5}, {3.5, 3.5}}).polyline({{3.5, -3.5}, {-3.5, 3.5}}), 1.2};
    case WsGlyph::Minimize: return {path.polyline({{-4, 1}, {4, 1}})};
    case WsGlyph::Maximize: return {path.polygon({{-4, -4}, {4, -4}, {4, 4}, {-4, 4}})};
    case WsGlyph::Restore:
        return {path.polygon({{-4, -2}, {2, -2}, {2, 4}, {-4, 4}}).polyline({{-2, -4}, {4, -4}, {4, 2}})};
    case WsGlyph::Help:
        path.move_to({-2.3, -2})
            .curve_to({-2.3, -5}, {2.5, -5}, {2.5, -2})
            .curve_to({2.5, -0.4}, {0, -0.4}, {0, 1.5});
        return {path.circle({0, 4}, 0.15), 1.2};
    case WsGlyph::Calendar:
        path.polygon({{-5, -4}, {5, -4}, {5, 5}, {-5, 5}}).polyline({{-5, -1}, {5, -1}});
        return {path.polyline({{-2, -5}, {-2, -3}}).polyline({{2, -5}, {2, -3}})};
    case WsGlyph::Folder: return {path.polygon({{-6, -4}, {-2, -4}, {0, -2}, {6, -2}, {6, 5}, {-6, 5}})};
    case WsGlyph::File:
        return {path.polygon({{-4, -5}, {1, -5}, {4, -2}, {4, 6}, {-4, 6}})
                    .polyline({{1, -5}, {1, -2}, {4, -2}})};
    }
    // Only a value outside the enum gets here; its mark has no steps.
    return {};
}

// The outline of a button, check box or radio button that isn't filled with the accent.
WsColor outline_color(WsLook look, WsColorIndex resting) {
    // The order of the tests is the ranking: a disabled part doesn't take the accent even when it
    // is focused, and focus, default and pressed outrank the mouse.
    if (look.disabled)
        return ws_mix(ws_color(COLOR_LINE), ws_color(COLOR_BTNFACE), 35);
    if (look.focused || look.is_default || look.pressed)
        return ws_color(COLOR_ACCENT);
    return look.hot ? ws_mix(ws_color(resting), ws_color(COLOR_ACCENT), 50) : ws_color(resting);
}

WsColor face_color(WsLook look, WsColorIndex resting) {
    if (look.disabled)
        return ws_color(COLOR_BTNFACE);
    // Selected looks the same as pressed, and both outrank hot, so a button that stays down
    // doesn't change under the mouse.
    if (look.pressed || look.selected)
        return ws_color(COLOR_PRESSED);
    return ws_color(look.hot ? COLOR_HOVER : resting);
}

// What a colour that isn't the theme's face becomes under the mouse and when it is held down.
WsColor shaded(WsColor color, WsLook look) {
    if (look.disabled || !(look.pressed || look.hot))
        return color;
    return ws_mix(color, ws_color(COLOR_BTNTEXT), look.pressed ? 22 : 10);
}

WsColor checked_color(WsLook look) {
    // A disabled part keeps COLOR_THUMB as it is, because shaded leaves disabled colours alone.
    return shaded(ws_color(look.disabled ? COLOR_THUMB : COLOR_ACCENT), look);
}

} // namespace

void WsPainter::rounded_box(const WsRect& rect, WsColor fill, WsColor outline, int32_t radius) const {
    ws_rounded_box(context, rect, radius, fill, outline);
}

void WsPainter::disc(const WsRect& rect, WsColor fill, WsColor outline) const {
    // No rectangle has room for this radius, so the shape rests on ws_rounded_box cutting it to
    // what fits.
    rounded_box(rect, fill, outline, INT32_MAX);
}

void WsPainter::text(std::u16string_view text, const WsRect& rect, WsColor color, uint32_t format) const {
    // With DT_NOCLIP the text may run out of its rectangle, so a hidden rectangle doesn't prove
    // that the text is hidden too.
    if (text.empty() || !(format & DT_NOCLIP || visible(rect)))
        return;
    const WsColor own_color = ws_set_text_color(context, color);
    const WsBackMode own_mode = ws_set_back_mode(context, WsBackMode::Transparent);
    ws_draw_text(context, text, rect, format);
    ws_set_back_mode(context, own_mode);
    ws_set_text_color(context, own_color);
}

void WsPainter::turned_text(std::u16string_view text, const WsRect& rect, WsColor color, WsDirection reading,
                            uint32_t format) const {
    if (reading != WsDirection::Up && reading != WsDirection::Down)
        return this->text(text, rect, color, format);
    // The text is first drawn level, in a rectangle with the sides exchanged: for one 20 wide and
    // 100 high the surface is 100 wide and 20 high.
    const WsRect all = WsRect::of({rect.height(), rect.width()});
    // It starts out clear, so that only the text itself reaches the target and what was painted
    // there stays visible round the letters.
    const auto level = std::make_shared<WsSurface>(ws_surface_like(context, all.size(), WS_CLEAR_PIXEL));
    const WsOwned level_dc(ws_create_dc({.surface = level, .origin = {}, .clip = all}));
    // The font belongs to the DC, so the new one has to be given that of the target.
    ws_select_font(level_dc, font());
    WsPainter(level_dc).text(text, all, color, format);

    WsSurface turned = ws_surface_like(context, rect.size());
    const auto [width, height] = turned.size();
    // Each target pixel fetches its source. In the example of 20 by 100, Up takes column 0 of the
    // level text for y = 99, so reading starts at the bottom; Down takes it for y = 0, and row 0
    // of the text lands at x = 19, on the right.
    for (int32_t y = 0; y < height; y++) {
        for (int32_t x = 0; x < width; x++)
            turned.row(y)[x] =
                reading == WsDirection::Up ? level->row(x)[height - 1 - y] : level->row(width - 1 - x)[y];
    }
    ws_draw_surface(context, rect, turned);
}

void WsPainter::glyph(WsGlyph glyph, const WsRect& rect, WsColor color) const {
    if (!visible(rect))
        return;
    Mark mark = mark_of(glyph);
    // Marks shrink but never grow: a side of 7 gives 6 / 9, or about 0.67, and from 10 upwards the
    // scale stays 1. The line width isn't scaled.
    const double scale = std::min(1.0, (std::min(rect.width(), rect.height()) - 1) / MARK_SIDE);
    const WsPoint middle = rect.centered({1, 1}).origin();
    // The half moves the origin from the pixel's corner to its middle, where a level or upright
    // line of width 1 covers exactly one row or column.
    mark.path.transform(scale, {middle.x + 0.5, middle.y + 0.5});
    if (mark.line_width == 0)
        ws_fill_path(context, mark.path, color);
    else
        ws_stroke_path(context, mark.path, color, mark.line_width);
}

void WsPainter::button(const WsRect& rect, WsLook look, WsColor face) const {
    // A colour of the caller's own is only shaded, so pressed and hot show in it without the
    // theme's face replacing it. The outline follows the look in both cases.
    rounded_box(rect, face == WS_NO_COLOR ? face_color(look, COLOR_BUTTON) : shaded(face, look),
                outline_color(look, COLOR_LINE));
}

void WsPainter::flat_button(const WsRect& rect, WsLook look) const {
    if (!look.disabled && (look.hot || look.pressed || look.selected))
        rounded_box(rect, face_color(look, COLOR_BTNFACE));
}

void WsPainter::glyph_button(WsGlyph mark, const WsRect& rect, WsLook look) const {
    flat_button(rect, look);
    glyph(mark, rect, ws_color(look.disabled ? COLOR_LINE : COLOR_GLYPH));
}

void WsPainter::check_box(const WsRect& rect, WsCheck check, WsLook look) const {
    const WsRect box = rect.centered({WS_CHECK_SIZE, WS_CHECK_SIZE});
    if (check == WsCheck::Off)
        return rounded_box(box, face_color(look, COLOR_WINDOW), outline_color(look, COLOR_BTNSHADOW));
    // On and Mixed differ only in the mark. The box has no outline here, so disabled, hot and
    // pressed show in the fill alone.
    rounded_box(box, checked_color(look));
    glyph(check == WsCheck::On ? WsGlyph::Check : WsGlyph::Dash, box, ws_color(COLOR_ON_ACCENT));
}

void WsPainter::radio_button(const WsRect& rect, bool checked, WsLook look) const {
    const WsRect box = rect.centered({WS_CHECK_SIZE, WS_CHECK_SIZE});
    if (!checked)
        return disc(box, face_color(look, COLOR_WINDOW), outline_color(look, COLOR_BTNSHADOW));
    disc(box, checked_color(look));
    // In a box of 13 pixels the scale is 1, so the bullet is 5.2 pixels across.
    glyph(WsGlyph::Bullet, box, ws_color(COLOR_ON_ACCENT));
}

void WsPainter::field_outline(const WsRect& rect, WsLook look) const {
    frame(rect, outline_color(look, COLOR_LINE));
}

WsColor WsPainter::item(const WsRect& rect, WsLook look, WsColor text) const {
    // The strong highlight needs all three conditions. A selected item that is disabled, or whose
    // control lacks the focus, goes on to the pale fill below.
    if (look.selected && look.focused && !look.disabled) {
        fill(rect, ws_color(COLOR_HIGHLIGHT));
        return ws_color(COLOR_HIGHLIGHTTEXT);
    }
    if (!look.selected && (look.disabled || !look.hot))
        return ws_label_color(look, text);
    // The theme's pale colours would hide the light text that a script has chosen for a dark control.
    constexpr int32_t LIGHT_FROM = 3 * 160;
    // The channels add up to at most 765. Grey 160 gives 480 and just counts as light, while pure
    // red gives 255 and is kept.
    const bool light_text = ws_red(text) + ws_green(text) + ws_blue(text) >= LIGHT_FROM;
    fill(rect, ws_color(look.selected ? COLOR_IDLE_SELECTION : COLOR_HOVER));
    return ws_label_color(look, light_text ? ws_color(COLOR_WINDOWTEXT) : text);
}

void WsPainter::picture_ground(const WsRect& picture, WsColor ground) const {
    // One pixel wider on the left and right and one less at the top and bottom: a picture of 16 by
    // 16 gets a ground of 18 by 14.
    rounded_box(picture.inset(-1, 1), ground);
}

void WsPainter::focus_ring(const WsRect& rect) const {
    // Without a fill the ring leaves its inside alone, so it can be drawn after the content.
    rounded_box(rect, WS_NO_COLOR, ws_mix(ws_color(COLOR_ACCENT), ws_color(COLOR_WINDOW), 35));
}

void WsPainter::scroll_thumb(const WsRect& rect, WsOrientation orientation, WsLook look) const {
    const bool upright = orientation == WsOrientation::Vertical;
    const int32_t across = upright ? rect.width() : rect.height();
    const int32_t thickness = std::min(look.hot || look.pressed ? 8 : 6, across);
    // In a bar 16 wide the thumb is 6 wide with margins of 5, and under the mouse 8 with margins
    // of 4. When the space left over is odd, the thumb takes the extra pixel.
    const int32_t margin = (across - thickness) / 2;
    const WsColor resting = ws_color(look.disabled ? COLOR_3DLIGHT : COLOR_THUMB);
    const WsColor color = look.focused ? ws_mix(resting, ws_color(COLOR_ACCENT), 60) : resting;
    rounded_box(upright ? rect.inset(margin, 1) : rect.inset(1, margin), shaded(color, look), WS_NO_COLOR,
                (thickness + 1) / 2);
}
