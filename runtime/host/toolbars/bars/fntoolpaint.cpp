// Painting bar windows and their items, in both looks.
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/fntool.h"
#include "kx_settings.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

#include <cstdlib>

namespace {

// --- Items -------------------------------------------------------------------------------------------------

// The one state that a face shows, or 0.
uint16_t look_of(const fn_toolitem& item) {
    const uint16_t both = item.state | item.shown().state;
    if (both & FN_TOOL_DISABLED || item.state & FN_TOOL_FACE_DISABLED)
        return FN_TOOL_DISABLED;
    for (const int look : {item.state & FN_TOOL_DOWN, both & FN_TOOL_MIXED, both & FN_TOOL_CHECKED}) {
        if (look)
            return look;
    }
    return item.state & FN_TOOL_HOT;
}

uint16_t look_of_arrow(const fn_toolitem& item) {
    if (item.state & FN_TOOL_DISABLED)
        return FN_TOOL_DISABLED;
    if (item.state & FN_TOOL_ARROW_DOWN)
        return FN_TOOL_DOWN;
    return item.state & FN_TOOL_MIXED ? FN_TOOL_MIXED : item.state & FN_TOOL_HOT;
}

bool embosses() {
    const char* setting = std::getenv(settings::embossed_buttons);
    return setting && std::string_view(setting) == "1";
}

// Each pixel becomes one of sixteen greys.
WsSurface greyed(WsSurface image) {
    constexpr uint32_t DARKEST = 60;
    constexpr uint32_t STEP = 12;
    constexpr uint32_t LAST_LEVEL = 15;
    for (WsPixel& pixel : image.pixels()) {
        const uint8_t alpha = ws_alpha(pixel);
        if (!alpha)
            continue;
        const WsColor color = ws_pixel_color(pixel);
        const uint32_t weighted = 30 * ws_red(color) + 59 * ws_green(color) + 11 * ws_blue(color);
        const uint8_t grey = DARKEST + STEP * std::min(weighted * WS_OPAQUE / alpha / 1600, LAST_LEVEL);
        pixel = ws_faded(ws_pixel(ws_rgb(grey, grey, grey)), alpha);
    }
    return image;
}

WsSurface with_system_shades(const FN_TOOLIMAGE& image) {
    constexpr WsPixel SHADOW = ws_pixel(ws_rgb(128, 128, 128));
    constexpr WsPixel HIGHLIGHT = ws_pixel(ws_rgb(255, 255, 255));
    WsSurface shaded = image;
    if (!image.is_shaded)
        return shaded;
    for (WsPixel& pixel : shaded.pixels()) {
        if (pixel == SHADOW)
            pixel = ws_pixel(ws_color(COLOR_BTNSHADOW));
        else if (pixel == HIGHLIGHT)
            pixel = ws_pixel(ws_color(COLOR_BTNHIGHLIGHT));
    }
    return shaded;
}

// It paints one item over a background that is there already.
class ItemPainter {
public:
    ItemPainter(const FN_TOOLMETRICS& sizes, const KXContempToolBar* contemporary, const fn_toolitem& painted,
                WsDc dc)
        : metrics(sizes), renderer(contemporary), item(painted), painter(dc) {}

    void run(WsFont font) const {
        const WsSavedDc saved(painter.dc());
        const WsRect arrow = WsRect::at({face.right, face.top}, {FN_TOOLMETRICS::ARROW_WIDTH, face.height()});
        const bool has_arrow_part = item.has_arrow() && item.placed;
        if (renderer && has_arrow_part && look == FN_TOOL_HOT)
            draw_face(face.united(arrow), look);
        else
            draw_face(face, look);
        draw_image();
        if (metrics.labels)
            draw_label(font);
        if (has_arrow_part)
            draw_arrow_part(arrow);
        else if (item.has_arrow())
            draw_corner_arrow();
    }

private:
    // What is on a sunken classic face moves with it.
    WsPoint offset_for(uint16_t state) const {
        return !renderer && state & (FN_TOOL_DOWN | FN_TOOL_CHECKED) ? WsPoint{1, 1} : WsPoint{};
    }

    WsColor text_color(uint16_t state) const {
        const bool disabled = state == FN_TOOL_DISABLED;
        return renderer ? renderer->TextColor(disabled)
                        : ws_color(disabled ? COLOR_BTNSHADOW : COLOR_BTNTEXT);
    }

    void draw_face(const WsRect& rect, uint16_t state) const {
        if (renderer)
            return renderer->DrawHighlight(painter.dc(), rect.inset(0, metrics.labels ? 2 : 1), state);
        if (state == FN_TOOL_HOT) {
            painter.fill(rect, ws_color(COLOR_HOVER));
            ws_draw_edge(painter.dc(), rect, BDR_RAISEDINNER, BF_RECT);
        }
        if (state & (FN_TOOL_DOWN | FN_TOOL_CHECKED))
            ws_draw_edge(painter.dc(), rect, BDR_SUNKENOUTER, BF_RECT | BF_MIDDLE);
        if (state & (FN_TOOL_CHECKED | FN_TOOL_MIXED))
            ws_fill_checked(painter.dc(), rect.inset(2));
    }

    void draw_image() const {
        const fn_toolitem& shown = item.shown();
        const bool down =
            look & (FN_TOOL_DOWN | FN_TOOL_CHECKED) && !metrics.labels && !shown.down_image.empty();
        const FN_TOOLIMAGE& image = down ? shown.down_image : shown.image;
        const WsSize size = {std::min(image.size().width, metrics.image.width()),
                             std::min(image.size().height, metrics.image.height())};
        const WsRect rect = WsRect::at(face.origin() + metrics.image.origin() + offset_for(look), size);
        const WsDc dc = painter.dc();
        if (look == FN_TOOL_DISABLED && (renderer || embosses())) {
            ws_draw_surface(dc, rect, image, {renderer ? WsImageLook::Grey : WsImageLook::Embossed});
        } else if (look == FN_TOOL_DISABLED) {
            ws_draw_surface(dc, rect, greyed(image));
        } else if (look == FN_TOOL_HOT && renderer && item.animation) { // It rises from its shadow.
            ws_draw_surface(dc, rect.moved({1, 1}), image, {WsImageLook::Grey});
            ws_draw_surface(dc, rect.moved({-1, -1}), with_system_shades(image));
        } else {
            ws_draw_surface(dc, rect, with_system_shades(image));
        }
    }

    void draw_label(WsFont font) const {
        constexpr uint32_t FORMAT = DT_CENTER | DT_BOTTOM | DT_SINGLELINE | DT_END_ELLIPSIS;
        const std::u16string label = FN_ToolItemTextPart(item.shown().text, FN_TOOLTEXT::Label);
        const WsRect rect =
            WsRect{face.left + 1, face.top, face.right - 2, face.bottom - 4}.moved(offset_for(look));
        painter.set_font(font);
        if (look == FN_TOOL_DISABLED && !renderer)
            painter.text(label, rect.moved({1, 1}), ws_color(COLOR_BTNHIGHLIGHT), FORMAT);
        painter.text(label, rect, text_color(look), FORMAT);
    }

    static constexpr WsSize TRIANGLE = {5, 3};

    void draw_triangle(WsPoint at, WsSize size, WsColor color) const {
        for (int32_t row = 0; row < size.height; row++)
            painter.fill({at.x + row, at.y + row, at.x + size.width - row, at.y + row + 1}, color);
    }

    void draw_arrow_part(const WsRect& rect) const {
        const uint16_t state = look_of_arrow(item);
        if (!renderer || state != FN_TOOL_HOT || look != FN_TOOL_HOT)
            draw_face(rect, state);
        draw_triangle(rect.centered(TRIANGLE).origin() + offset_for(state), TRIANGLE, text_color(state));
    }

    // It lies on the image's corner, from which a rim sets it off.
    void draw_corner_arrow() const {
        const WsPoint at =
            face.origin() + WsPoint{metrics.image.right - 2, metrics.image.bottom - 4} + offset_for(look);
        if (!renderer)
            draw_triangle(at - WsPoint{1, 1}, {TRIANGLE.width + 1, TRIANGLE.height}, ws_color(COLOR_BTNFACE));
        draw_triangle(at, TRIANGLE, text_color(look));
    }

    const FN_TOOLMETRICS& metrics;
    const KXContempToolBar* const renderer;
    const fn_toolitem& item;
    const WsPainter painter;
    const uint16_t look = look_of(item);
    const WsRect face = WsRect::at(item.rect.origin(), metrics.face);
};

bool has_face(const fn_toolitem& item) {
    return item.visible && !item.is_separator() && !(item.is_control() && item.placed);
}

void paint_item(const fn_toolbar& record, const fn_toolitem& item, WsDc dc) {
    if (has_face(item))
        ItemPainter(record.metrics, record.renderer ? &*record.renderer : nullptr, item, dc)
            .run(record.label_font);
}

// --- Groups ------------------------------------------------------------------------------------------------

void draw_raised(WsDc dc, const WsRect& rect) {
    ws_draw_sides(dc, rect, ws_color(COLOR_BTNHIGHLIGHT), BF_LEFT | BF_TOP);
    ws_draw_sides(dc, rect, ws_color(COLOR_LINE), BF_RIGHT | BF_BOTTOM);
}

// The last row reaches a pixel beyond its window.
FN_TOOLPANEL panel_of(const fn_toolbar& record, const fn_toolgroup& group) {
    WsRect rect = group.place->dock_rect;
    const bool vertical = FN_IsVertical(group.side());
    if (record.renderer && !group.floats())
        rect = vertical
                   ? rect.inset(!record.metrics.labels, 1)
                   : WsRect{rect.left + 1, rect.top + record.metrics.pad, rect.right - 1, rect.bottom - 1};
    const WsRect client = ws_client_rect(group.window);
    (vertical ? rect.right : rect.bottom) =
        vertical ? std::min(rect.right, client.right) : std::min(rect.bottom, client.bottom);
    return {rect, vertical, group.floats()};
}

void draw_panel(const fn_toolbar& record, WsDc dc, const FN_TOOLPANEL& panel) {
    if (record.renderer)
        return record.renderer->DrawEdges(dc, panel);
    ws_fill_color(dc, panel.rect, ws_color(COLOR_BTNFACE));
    if (!panel.flat)
        draw_raised(dc, panel.rect);
}

void draw_grip(const fn_toolbar& record, WsDc dc, const fn_toolgroup& group) {
    constexpr int32_t BORDER = FN_TOOLMETRICS::BORDER;
    constexpr int32_t STRIP = 3;
    const WsRect& rect = group.place->dock_rect;
    const bool vertical = FN_IsVertical(group.side());
    const bool mirrored = FN_ToolBarIsRightToLeft(record);
    const int32_t x = mirrored ? rect.right - BORDER - 2 * STRIP : rect.left + BORDER + STRIP;
    const int32_t y = rect.top + BORDER + STRIP + 1;
    const WsRect strip = vertical ? WsRect{rect.left + BORDER + 1, y, rect.right - 2 * BORDER, y + STRIP}
                                  : WsRect{x, rect.top + BORDER + 1, x + STRIP, rect.bottom - 2 * BORDER};
    if (record.renderer)
        return record.renderer->DrawGrabBar(dc, strip, vertical);
    const WsRect first = vertical ? strip.inset(1, 0) : strip.inset(0, 1);
    for (const WsRect& ridge :
         {first, first.moved(vertical ? WsPoint{0, STRIP} : WsPoint{mirrored ? -STRIP : STRIP, 0})}) {
        ws_draw_sides(dc, ridge, ws_color(COLOR_BTNHIGHLIGHT), BF_LEFT | BF_TOP);
        ws_draw_sides(dc, ridge, ws_color(COLOR_BTNSHADOW), BF_RIGHT | BF_BOTTOM);
    }
}

// The line is one pixel thick. The classic look has a light one behind it.
void draw_line(const fn_toolbar& record, WsDc dc, const WsRect& line) {
    if (record.renderer)
        return record.renderer->DrawSeparator(dc, line);
    ws_fill_color(dc, line, ws_color(COLOR_BTNSHADOW));
    ws_fill_color(dc, line.moved(line.width() == 1 ? WsPoint{1, 0} : WsPoint{0, 1}),
                  ws_color(COLOR_BTNHIGHLIGHT));
}

// A run of separators has one line, in its middle.
void draw_separator(const fn_toolbar& record, WsDc dc, const WsRect& run, bool vertical) {
    const WsPoint middle = run.center() - WsPoint{1, 1};
    const int32_t margin = record.renderer ? 3 : 0;
    draw_line(record, dc,
              vertical ? WsRect{run.left + margin, middle.y, run.right - margin, middle.y + 1}
                       : WsRect{middle.x, run.top + margin, middle.x + 1, run.bottom - margin});
}

void paint_items(const fn_toolbar& record, WsDc dc, const fn_toolgroup& group) {
    constexpr int32_t ROW_LINE_ABOVE = 4;
    const WsRect& area = group.place->dock_rect;
    const fn_toolitem* before = nullptr;
    WsRect run;
    for (const FN_TOOLITEMREF& item : group.items) {
        if (!item->is_on_bar())
            continue;
        if (item->is_separator()) {
            run = run.united(item->rect);
            continue;
        }
        const int32_t y = item->rect.top - ROW_LINE_ABOVE;
        if (before && group.floats() && before->rect.top != item->rect.top)
            draw_line(record, dc, {area.left, y, area.right, y + 1});
        else if (before && !run.empty())
            draw_separator(record, dc, run, FN_IsVertical(group.side()));
        if (ws_rect_visible(dc, item->rect))
            paint_item(record, *item, dc);
        before = item.get();
        run = {};
    }
}

uint32_t outer_edge(FN_TOOLSIDE side) {
    constexpr uint32_t BY_SIDE[] = {BF_TOP | BF_BOTTOM, BF_TOP, BF_TOP | BF_BOTTOM, BF_BOTTOM, 0};
    return BY_SIDE[static_cast<size_t>(side)];
}

} // namespace

void FN_ToolItemPaintClassic(const FN_TOOLMETRICS& metrics, WsFont font, const fn_toolitem& item, WsDc dc) {
    ItemPainter(metrics, nullptr, item, dc).run(font);
}

void FN_ToolBarPaintItem(const fn_toolbar& record, const fn_toolitem& item, WsDc dc,
                         const FN_TOOLPANEL& panel) {
    if (!has_face(item))
        return;
    const auto clip = WsPainter(dc).clip_to(item.rect);
    if (record.renderer)
        record.renderer->DrawItemBackground(dc, item.rect, panel);
    else
        draw_panel(record, dc, panel);
    paint_item(record, item, dc);
}

void FN_ToolItemRepaint(fn_toolbar& record, fn_toolitem& item, uint16_t state) {
    item.state = state;
    const fn_toolitem& on_bar = item.parent ? *item.parent : item;
    const FN_TOOLGROUPREF group = FN_ToolGroupOfItem(record, on_bar);
    if (group && group->window && !group->needs_layout && on_bar.is_on_bar())
        FN_ToolBarPaintItem(record, on_bar, ws_client_dc(group->window), panel_of(record, *group));
    if (item.is_control() && item.placed)
        ws_enable_window(item.control, !(state & FN_TOOL_DISABLED));
}

void FN_ToolBarForgetHotItem(fn_toolbar& record) {
    if (const FN_TOOLITEMREF item = std::exchange(record.hot_item, nullptr))
        FN_ToolItemRepaint(record, *item, item->state & ~FN_TOOL_HOT);
}

void FN_ToolBarPaint(WsWindow bar, WsDc dc, int32_t y_offset) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    if (!record)
        return;
    FN_ToolBarLayOutIfDue(*record, bar, y_offset);
    const WsRect client = ws_client_rect(bar);
    if (record->renderer)
        record->renderer->DrawBackground(dc, {client.left, y_offset, client.right, client.bottom});
    else if (!y_offset)
        ws_fill_color(dc, client, ws_color(COLOR_BTNFACE));

    const FN_TOOLGROUPLIST groups = FN_ToolBarGroupsIn(*record, bar);
    for (const FN_TOOLGROUPREF& group : groups) {
        if (std::ranges::none_of(group->items, &fn_toolitem::is_on_bar))
            continue;
        draw_panel(*record, dc, panel_of(*record, *group));
        if (!group->floats())
            draw_grip(*record, dc, *group);
        paint_items(*record, dc, *group);
    }
    if (!groups.empty() && !y_offset && !record->renderer)
        ws_draw_edge(dc, client, EDGE_ETCHED, outer_edge(groups.front()->side()));
}
