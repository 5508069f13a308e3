#include "ws/draw/ws_stock_images.h"

namespace {

// A clear image, on which one draws as if it were 32 pixels square.
class Sheet {
public:
    explicit Sheet(WsSize size)
        : surface(std::make_shared<WsSurface>(size, WS_CLEAR_PIXEL)),
          dc(ws_create_dc({.surface = surface, .origin = {}, .clip = surface->bounds()})),
          scale(std::min(size.width, size.height) / SIDE), margin{(size.width - SIDE * scale) / 2,
                                                                  (size.height - SIDE * scale) / 2} {}

    void fill(WsPath path, WsColorIndex color) {
        ws_fill_path(dc, path.transform(scale, margin), ws_color(color));
    }
    void stroke(WsPath path, WsColorIndex color, double width) {
        ws_stroke_path(dc, path.transform(scale, margin), ws_color(color), width * scale);
    }
    void disc(WsColorIndex color) { fill(WsPath().circle({16, 16}, 15), color); }
    void dot(WsPathPoint center, WsColorIndex color) { fill(WsPath().circle(center, 2), color); }

    WsSurface image() { return std::move(*surface); }

private:
    static constexpr double SIDE = 32;

    std::shared_ptr<WsSurface> surface;
    WsOwned dc;
    double scale;
    WsPathPoint margin;
};

constexpr double MARK_WIDTH = 3;

void draw_application(Sheet& sheet) {
    sheet.fill(WsPath().rounded({2, 4, 30, 28}, 4, 4), COLOR_ACCENT);
    sheet.fill(WsPath().rounded({4, 10, 28, 26}, 2, 2), COLOR_ON_ACCENT);
    sheet.stroke(WsPath().polyline({{9, 15}, {23, 15}}).polyline({{9, 21}, {17, 21}}), COLOR_THUMB, 2);
}

void draw_stop(Sheet& sheet) {
    sheet.disc(COLOR_DANGER);
    sheet.stroke(WsPath().polyline({{11, 11}, {21, 21}}).polyline({{21, 11}, {11, 21}}), COLOR_ON_ACCENT,
                 MARK_WIDTH);
}

void draw_question(Sheet& sheet) {
    sheet.disc(COLOR_ACCENT);
    WsPath hook;
    hook.move_to({11.5, 12})
        .curve_to({12, 6.5}, {20.5, 6.5}, {20.5, 12})
        .curve_to({20.5, 15.5}, {16, 15}, {16, 18.5});
    sheet.stroke(hook, COLOR_ON_ACCENT, MARK_WIDTH);
    sheet.dot({16, 24}, COLOR_ON_ACCENT);
}

void draw_warning(Sheet& sheet) {
    const WsPath triangle = WsPath().polygon({{16, 4}, {29, 27}, {3, 27}});
    sheet.fill(triangle, COLOR_WARNING);
    sheet.stroke(triangle, COLOR_WARNING, 4);
    sheet.stroke(WsPath().polyline({{16, 11}, {16, 18.5}}), COLOR_WINDOWTEXT, MARK_WIDTH);
    sheet.dot({16, 24}, COLOR_WINDOWTEXT);
}

void draw_information(Sheet& sheet) {
    sheet.disc(COLOR_ACCENT);
    sheet.dot({16, 9.5}, COLOR_ON_ACCENT);
    sheet.stroke(WsPath().polyline({{16, 15}, {16, 23}}), COLOR_ON_ACCENT, MARK_WIDTH);
}

void draw_logo(Sheet& sheet) {
    sheet.fill(WsPath().rounded({2, 2, 30, 30}, 7, 7), COLOR_ACCENT);
    sheet.stroke(WsPath().polyline({{11, 9}, {11, 23}}).polyline({{22, 9}, {15, 16}, {22, 23}}),
                 COLOR_ON_ACCENT, MARK_WIDTH);
}

// A shaft through the middle with a head at either end; `step` is one unit along it.
WsPath& add_double_arrow(WsPath& path, WsPathPoint step) {
    const auto at = [&](double along, double across) {
        return WsPathPoint{16 + along * step.x - across * step.y, 16 + along * step.y + across * step.x};
    };
    path.polyline({at(-11, 0), at(11, 0)});
    return path.polyline({at(7, -4), at(11, 0), at(7, 4)}).polyline({at(-7, -4), at(-11, 0), at(-7, 4)});
}

WsPath outline_of(WsStockCursor cursor) {
    constexpr double SLANT = 0.7;
    WsPath path;
    switch (cursor) {
    case IDC_IBEAM:
        return path.polyline({{16, 6}, {16, 26}}).polyline({{12, 6}, {20, 6}}).polyline({{12, 26}, {20, 26}});
    case IDC_WAIT: return path.polygon({{9, 5}, {23, 5}, {9, 27}, {23, 27}});
    case IDC_CROSS: return path.polyline({{16, 5}, {16, 27}}).polyline({{5, 16}, {27, 16}});
    case IDC_UPARROW: return path.polyline({{16, 5}, {16, 27}}).polyline({{10, 11}, {16, 5}, {22, 11}});
    case IDC_SIZENWSE: return add_double_arrow(path, {SLANT, SLANT});
    case IDC_SIZENESW: return add_double_arrow(path, {SLANT, -SLANT});
    case IDC_SIZEWE: return add_double_arrow(path, {1, 0});
    case IDC_SIZENS: return add_double_arrow(path, {0, 1});
    case IDC_SIZEALL: return add_double_arrow(add_double_arrow(path, {1, 0}), {0, 1});
    case IDC_NO: return path.circle({16, 16}, 10).polyline({{9, 9}, {23, 23}});
    default: return path.polygon({{10, 4}, {24, 19}, {16, 20}, {10, 26}});
    }
}

} // namespace

WsSurface ws_stock_icon_image(WsStockIcon icon, WsSize size) {
    Sheet sheet(size);
    switch (icon) {
    case IDI_APPLICATION: draw_application(sheet); break;
    case IDI_HAND: draw_stop(sheet); break;
    case IDI_QUESTION: draw_question(sheet); break;
    case IDI_EXCLAMATION: draw_warning(sheet); break;
    case IDI_ASTERISK: draw_information(sheet); break;
    case IDI_WINLOGO: draw_logo(sheet); break;
    }
    return sheet.image();
}

WsSurface ws_stock_cursor_image(WsStockCursor cursor, WsSize size) {
    Sheet sheet(size);
    sheet.stroke(outline_of(cursor), COLOR_WINDOW, 4);
    sheet.stroke(outline_of(cursor), COLOR_WINDOWTEXT, 2);
    return sheet.image();
}
