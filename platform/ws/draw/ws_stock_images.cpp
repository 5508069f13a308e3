/*
 * Builds the stock icons and cursors from paths at the size asked for. Each request makes a Sheet,
 * whose DC draws on a surface that both hold. The draw_ functions for icons and outline_of for
 * cursors give coordinates on a grid of 32 by 32, which the sheet scales and centres. The add_
 * functions extend the path they are given and return it, so that one shape can be chained to
 * another.
 */
#include "ws/draw/ws_stock_images.h"

namespace {

// A clear image, on which one draws as if it were 32 pixels square.
class Sheet {
public:
    // The fields are set in the order of their declaration: dc needs surface, and margin needs
    // scale. A size of 64 by 48 gives a scale of 1.5 and a margin of 8 at the left and 0 at the
    // top.
    explicit Sheet(WsSize size)
        : surface(std::make_shared<WsSurface>(size, WS_CLEAR_PIXEL)),
          dc(ws_create_dc({.surface = surface, .origin = {}, .clip = surface->bounds()})),
          scale(std::min(size.width, size.height) / SIDE), margin{(size.width - SIDE * scale) / 2,
                                                                  (size.height - SIDE * scale) / 2} {}

    void fill(WsPath path, WsColorIndex color) {
        ws_fill_path(dc, path.transform(scale, margin), ws_color(color));
    }
    void stroke(WsPath path, WsColorIndex color, double width) {
        // The line grows with the image: a width of 3 is 6 in an image of 64 by 64.
        ws_stroke_path(dc, path.transform(scale, margin), ws_color(color), width * scale);
    }
    void disc(WsColorIndex color) { fill(WsPath().circle({16, 16}, 15), color); }
    void dot(WsPathPoint center, WsColorIndex color) { fill(WsPath().circle(center, 2), color); }

    // This moves the pixels out of the surface that the DC still refers to, so it has to be the
    // last call on a sheet.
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
    // Laid over the first shape, this leaves a rim of 2 units at the sides and the bottom and a
    // bar of 6 at the top.
    sheet.fill(WsPath().rounded({4, 10, 28, 26}, 2, 2), COLOR_ON_ACCENT);
    sheet.stroke(WsPath().polyline({{9, 15}, {23, 15}}).polyline({{9, 21}, {17, 21}}), COLOR_THUMB, 2);
}

void draw_stop(Sheet& sheet) {
    sheet.disc(COLOR_DANGER);
    sheet.stroke(WsPath().polyline({{11, 11}, {21, 21}}).polyline({{21, 11}, {11, 21}}), COLOR_ON_ACCENT,
                 MARK_WIDTH);
}

// A question mark without its dot, which belongs 5.5 below the end.
WsPath& add_hook(WsPath& path, WsPathPoint end) {
    // Offsets count from the end of the hook, so the same shape serves the icon and the help
    // cursor.
    const auto at = [&](double x, double y) {
        return WsPathPoint{end.x + x, end.y + y};
    };
    return path.move_to(at(-4.5, -6.5))
        .curve_to(at(-4, -12), at(4.5, -12), at(4.5, -6.5))
        .curve_to(at(4.5, -3), at(0, -3.5), end);
}

void draw_question(Sheet& sheet) {
    WsPath hook;
    sheet.disc(COLOR_ACCENT);
    sheet.stroke(add_hook(hook, {16, 18.5}), COLOR_ON_ACCENT, MARK_WIDTH);
    sheet.dot({16, 24}, COLOR_ON_ACCENT);
}

void draw_warning(Sheet& sheet) {
    const WsPath triangle = WsPath().polygon({{16, 4}, {29, 27}, {3, 27}});
    sheet.fill(triangle, COLOR_WARNING);
    // Half of the line's width lies outside the triangle, which so grows by 2 units on each side.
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
    // The direction across is `step` turned by a quarter. For {1, 0} the point at(7, -4) is {23,
    // 12}, and for {0, 1} it is {20, 23}.
    const auto at = [&](double along, double across) {
        return WsPathPoint{16 + along * step.x - across * step.y, 16 + along * step.y + across * step.x};
    };
    path.polyline({at(-11, 0), at(11, 0)});
    return path.polyline({at(7, -4), at(11, 0), at(7, 4)}).polyline({at(-7, -4), at(-11, 0), at(-7, 4)});
}

// It points to its left upper corner.
WsPath& add_pointer(WsPath& path, WsPathPoint tip) {
    return path.polygon({tip, {tip.x + 14, tip.y + 15}, {tip.x + 6, tip.y + 16}, {tip.x, tip.y + 22}});
}

WsPath& add_hourglass(WsPath& path, const WsRect& rect) {
    const WsPathPoint corner = {double(rect.left), double(rect.top)};
    const WsPathPoint opposite = {double(rect.right), double(rect.bottom)};
    // The order of the corners makes two edges cross in the middle, which gives two triangles that
    // meet there. With the last two exchanged it would be a rectangle.
    return path.polygon({corner, {opposite.x, corner.y}, {corner.x, opposite.y}, opposite});
}

// The forefinger points upwards, and the others are bent.
WsPath& add_hand(WsPath& path) {
    path.move_to({11, 18}).line_to({11, 6}).curve_to({11, 3}, {15, 3}, {15, 6}).line_to({15, 13});
    // Each bent finger is 4 units wide and starts where the one before ended; the last ends at
    // {27, 14}, above the next line's end.
    for (const double x : {15.0, 19.0, 23.0})
        path.curve_to({x, 11}, {x + 4, 11}, {x + 4, 14});
    return path.line_to({27, 21})
        .curve_to({27, 25}, {25, 28}, {22, 28})
        .line_to({15, 28})
        .curve_to({11, 28}, {9, 22}, {6, 19})
        .curve_to({4, 16}, {8, 14}, {11, 18})
        .close();
}

WsPath outline_of(WsStockCursor cursor) {
    // A step of {0.7, 0.7} is about 1 long, so slanted arrows are nearly as long as straight ones.
    constexpr double SLANT = 0.7;
    WsPath path;
    switch (cursor) {
    case IDC_IBEAM:
        return path.polyline({{16, 6}, {16, 26}}).polyline({{12, 6}, {20, 6}}).polyline({{12, 26}, {20, 26}});
    case IDC_WAIT: return add_hourglass(path, {9, 5, 23, 27});
    case IDC_CROSS: return path.polyline({{16, 5}, {16, 27}}).polyline({{5, 16}, {27, 16}});
    case IDC_UPARROW: return path.polyline({{16, 5}, {16, 27}}).polyline({{10, 11}, {16, 5}, {22, 11}});
    case IDC_SIZENWSE: return add_double_arrow(path, {SLANT, SLANT});
    // y grows downwards, so the negative step leads to the upper right.
    case IDC_SIZENESW: return add_double_arrow(path, {SLANT, -SLANT});
    case IDC_SIZEWE: return add_double_arrow(path, {1, 0});
    case IDC_SIZENS: return add_double_arrow(path, {0, 1});
    case IDC_SIZEALL: return add_double_arrow(add_double_arrow(path, {1, 0}), {0, 1});
    case IDC_NO: return path.circle({16, 16}, 10).polyline({{9, 9}, {23, 23}});
    case IDC_HAND: return add_hand(path);
    // The pointer starts at 3 instead of 10 and ends at 17, which leaves room for the hourglass
    // from 20 on.
    case IDC_APPSTARTING: return add_hourglass(add_pointer(path, {3, 4}), {20, 13, 29, 28});
    // The short line stands for the dot: its middle, 26.5, is 5.5 below the hook's end.
    case IDC_HELP: return add_hook(add_pointer(path, {3, 4}), {23, 21}).polyline({{23, 26}, {23, 27}});
    case IDC_ARROW: break;
    }
    // The arrow comes here, and so does a value that has no case.
    return add_pointer(path, {10, 4});
}

} // namespace

WsSurface ws_stock_icon_image(WsStockIcon icon, WsSize size) {
    Sheet sheet(size);
    // A value without a case leaves the image clear.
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
    // The wide line has to come first. The narrow one then covers its middle and leaves a rim of 1
    // unit on both sides, which sets the cursor off from a ground of its own colour.
    sheet.stroke(outline_of(cursor), COLOR_WINDOW, 4);
    sheet.stroke(outline_of(cursor), COLOR_WINDOWTEXT, 2);
    return sheet.image();
}
