// Drawing and windows on dense screens: everything is larger by the scale, sharp, and otherwise the same.
#include "support/window_test.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/draw/ws_icon.h"
#include "ws/draw/ws_painter.h"
#include "ws/draw/ws_redrawing.h"
#include "ws/ws_paint.h"

#include <cmath>

namespace {

constexpr WsColor BLACK = 0;
constexpr WsColor WHITE = ws_rgb(255, 255, 255);
constexpr WsColor RED = ws_rgb(255, 0, 0);
// Divided by 96 these are the factors 1, 1.25, 1.5, 1.75 and 2, so both whole and broken scales
// are tried.
constexpr int32_t DENSITIES[] = {96, 120, 144, 168, 192};
constexpr WsSize PAPER = {60, 40};

// A white surface as on a screen of that density.
struct Paper {
    // The surface is measured in dots, but the clip and all drawing are in pixels: at 144 the
    // paper of 60 by 40 has 90 by 60 dots.
    explicit Paper(int32_t density)
        : scale(WsScale::of_density(density)),
          surface(std::make_shared<WsSurface>(scale.to_dots(PAPER), ws_pixel(WHITE), scale)),
          dc(ws_create_dc({.surface = surface, .origin = {}, .clip = WsRect::of(PAPER)})) {}

    // How much black there is, in pixels.
    double ink() const {
        // A black dot counts 1, a white one 0 and a half-tone its share, judged by green alone.
        // Dividing by the square of the factor makes densities comparable: at 192 four black dots
        // are one pixel of ink.
        double sum = 0;
        for (const WsPixel pixel : std::as_const(*surface).pixels())
            sum += 1 - ws_green(ws_pixel_color(pixel)) / 255.0;
        return sum / (scale.factor() * scale.factor());
    }

    // Members are initialized in the order they are declared here. The surface needs the scale and
    // the device context needs the surface, so the order must stay.
    const WsScale scale;
    const std::shared_ptr<WsSurface> surface;
    const WsOwned dc;
};

TEST(Density, EveryPixelHasItsDots) {
    // Densities below 96, even 0, must still give a factor of at least 1, and a huge one must not
    // break the conversion.
    for (const int32_t density : {0, 75, 96, 99, 110, 120, 144, 168, 192, 288, 100000}) {
        const WsScale scale = WsScale::of_density(density);
        EXPECT_GE(scale.factor(), 1);
        // A pixel owns the dots from its own start up to the start of the next, and each must
        // convert back to it. Negative pixels are included because rounding toward zero would mix
        // up the dots on both sides of 0.
        for (int32_t pixel = -50; pixel < 50; pixel++) {
            for (int32_t dot = scale.to_dots(pixel); dot < scale.to_dots(pixel + 1); dot++)
                EXPECT_EQ(scale.from_dots(dot), pixel) << density;
        }
    }
    // Factors go in steps: 110 / 96 is about 1.15 and becomes 1.25, while 99 / 96 is about 1.03
    // and becomes 1.
    EXPECT_EQ(WsScale::of_density(110).factor(), 1.25);
    EXPECT_TRUE(WsScale::of_density(99).is_one());
}

TEST(Density, NeighboursMeetAndLinesAreEquallyThick) {
    for (const int32_t density : DENSITIES) {
        const Paper paper(density);
        // The bars are half transparent on purpose. At 120 the edge at 3 falls on dot 3.75: an
        // overlap would be blended twice and come out darker, and a gap would stay white, so
        // either differs from the first dot.
        for (int32_t x = 0; x < PAPER.width; x += 3)
            ws_fill_color(paper.dc, {x, 0, x + 3, PAPER.height}, BLACK, 100);
        const WsSurface& dots = *paper.surface;
        EXPECT_EQ(std::ranges::count(dots.pixels(), dots.pixels().front()), std::ssize(dots.pixels()))
            << density;

        // The integer division gives lines one dot thick up to 168 and two at 192. At 144 the line
        // has 30 - 15 = 15 dots, at 192 it has 20 * 2 = 40. Every y is tried because rounding
        // differs from row to row.
        for (int32_t y = 0; y < PAPER.height; y++) {
            ws_fill_color(paper.dc, WsRect::of(PAPER), WHITE);
            ws_draw_sides(paper.dc, {10, y, 20, y + 1}, BLACK, BF_TOP);
            EXPECT_EQ(std::ranges::count(dots.pixels(), WS_BLACK_PIXEL),
                      (paper.scale.to_dots(20) - paper.scale.to_dots(10)) * (density / 96))
                << density << " " << y;
        }
    }
}

// An outline has no half-tones but at its corners, wherever it lies.
TEST(Density, StraightLinesOfPathsAreSharp) {
    for (const int32_t density : DENSITIES) {
        for (int32_t x = 1; x < 8; x++) {
            const Paper paper(density);
            WsPath path;
            // The half puts the line on the middle of a pixel column. On a broken scale that
            // middle need not fit the dots, so the line has to be moved onto them to stay sharp.
            ws_stroke_path(paper.dc, path.polyline({{x + 0.5, 5.5}, {x + 0.5, 30.5}}), BLACK);
            // Row 20 is well away from the ends at 5.5 and 30.5, so only the long edges are
            // judged.
            const WsPixel* row = paper.surface->row(paper.scale.to_dots(20));
            for (int32_t dot = 0; dot < paper.surface->size().width; dot++)
                EXPECT_TRUE(row[dot] == ws_pixel(WHITE) || row[dot] == WS_BLACK_PIXEL) << density << " " << x;
        }
    }
}

TEST(Density, EverythingHasTheSameInk) {
    const std::pair<const char*, std::function<void(WsDc)>> DRAWINGS[] = {
        {"text",
         [](WsDc dc) {
             ws_text_out(dc, {3, 5}, u"Largo 漢字");
         }},
        {"turned text",
         [](WsDc dc) {
             WsPainter(dc).turned_text(u"Up", {5, 5, 25, 35}, BLACK, WsDirection::Up);
         }},
        {"ellipse",
         [](WsDc dc) {
             ws_select_brush(dc, WsOwned(ws_create_solid_brush(BLACK)));
             ws_ellipse(dc, {3, 3, 50, 30});
         }},
        {"polygon",
         [](WsDc dc) {
             ws_fill_path(dc, WsPath().polygon({{3, 3}, {50, 10}, {9, 30}}), BLACK);
         }},
        {"pattern",
         [](WsDc dc) {
             WsSurface tile({8, 8});
             tile.fill({0, 0, 4, 8}, ws_pixel(WHITE));
             ws_fill_rect(dc, {8, 8, 48, 32},
                          WsOwned(ws_create_pattern_brush(WsOwned(ws_create_bitmap(tile)))));
         }},
        {"icon",
         [](WsDc dc) {
             ws_draw_icon(dc, {3, 3, 35, 35}, ws_stock_icon(IDI_EXCLAMATION));
         }},
        {"picture",
         [](WsDc dc) {
             ws_draw_surface(dc, {3, 3, 23, 23}, WsSurface({10, 10}));
         }},
        {"inverted",
         [](WsDc dc) {
             // Inverting white paper gives a full black square, 400 pixels of ink. At 120 it is 25
             // by 25 dots, and 625 / 1.5625 is 400 again.
             ws_invert_rect(dc, {3, 3, 23, 23});
         }},
    };
    for (const auto& [name, draw] : DRAWINGS) {
        const Paper plain(96);
        // Without this, text would also paint the ground behind its letters.
        ws_set_back_mode(plain.dc, WsBackMode::Transparent);
        draw(plain.dc);
        for (const int32_t density : DENSITIES) {
            const Paper paper(density);
            ws_set_back_mode(paper.dc, WsBackMode::Transparent);
            draw(paper.dc);
            // The ink at 96 is the divisor, so a new drawing has to leave some there. The 15
            // percent leave room for edges and letter shapes that fall differently on other dots.
            EXPECT_NEAR(paper.ink() / plain.ink(), 1, 0.15) << name << " " << density;
        }
    }
}

TEST(Density, WhatIsDrawnIsNotAnEnlargedPicture) {
    const Paper plain(96), dense(192);
    for (const Paper* paper : {&plain, &dense}) {
        ws_text_out(paper->dc, {3, 3}, u"漢字");
        ws_draw_icon(paper->dc, {28, 3, 60, 35}, ws_stock_icon(IDI_HAND));
    }
    EXPECT_FALSE(*dense.surface == plain.surface->scaled(dense.surface->size()));
    // The icon's pixels 28 to 60 and 3 to 35 are dots 56 to 120 and 6 to 70 at factor 2. They must
    // equal the icon's own image at 64 by 64, blended over white like the paper.
    EXPECT_TRUE(dense.surface->part({56, 6, 120, 70}) == [] {
        WsSurface white({64, 64}, ws_pixel(WHITE));
        white.blend({}, ws_icon_image(ws_stock_icon(IDI_HAND), {64, 64}), white.bounds());
        return white;
    }());
}

TEST(Density, AStockPictureIsDrawnAnewOnceForManyPaintings) {
    int32_t drawn = 0;
    WsSurface picture({16, 16});
    // The picture gets a function that draws it at a requested size, and the wrapper keeps the
    // latest result. The icon is made afterwards and so can take the function along.
    picture.set_drawing(ws_keep_last([&](WsSize size) {
        ++drawn;
        return WsSurface(size, ws_pixel(RED));
    }));
    const WsOwned icon(ws_create_icon(picture));
    const Paper dense(192);
    for (int32_t painting = 0; painting < 3; ++painting) {
        ws_draw_surface(dense.dc, {0, 0, 16, 16}, picture);
        ws_draw_icon(dense.dc, {20, 0, 36, 16}, icon);
    }
    // Three paintings each of picture and icon ask for the same 32 by 32 dots, so one drawing
    // serves all six.
    EXPECT_EQ(drawn, 1);
    // The icon starts at dot 40, so this dot lies inside it. Red can only come from the drawing
    // function.
    EXPECT_EQ(dense.surface->color_at({41, 1}), RED);
    // 20 pixels are 40 dots, a size not kept yet, so the function runs a second time.
    ws_draw_surface(dense.dc, {0, 0, 20, 20}, picture);
    EXPECT_EQ(drawn, 2);
}

TEST(Density, ABufferIsAsSharpAsItsTarget) {
    for (const int32_t density : DENSITIES) {
        const Paper direct(density), buffered(density);
        ws_text_out(direct.dc, {}, u"Text");
        // The buffer is made for the target's device context and takes over its scale. With a
        // scale of 1 its text would be enlarged when copied and would differ from the direct one.
        const WsOffscreen buffer({21, 13}, buffered.dc);
        ws_fill_color(buffer.dc(), {0, 0, 21, 13}, WHITE);
        ws_text_out(buffer.dc(), {}, u"Text");
        ws_copy_bits(buffered.dc, {0, 0, 21, 13}, buffer.dc(), {});
        const WsRect seen = WsRect::of(direct.scale.to_dots(WsSize{21, 13}));
        EXPECT_TRUE(direct.surface->part(seen) == buffered.surface->part(seen)) << density;
    }
}

// --- Windows -----------------------------------------------------------------------------------------------

class DenseWindows : public WindowTest {
public:
    // The same form for any density.
    WsWindow fill_form() {
        add(WS_BUTTON_CLASS, {10, 10, 101, 35}, 0, u"&Button");
        add(WS_BUTTON_CLASS, {10, 41, 101, 61}, BS_AUTOCHECKBOX, u"Check");
        add(WS_EDIT_CLASS, {111, 11, 222, 34}, 0, u"Field", WS_EX_CLIENTEDGE);
        add(WS_EDIT_CLASS, {111, 41, 222, 62}, WS_BORDER, u"Border");
        combo = add(WS_COMBO_BOX_CLASS, {10, 71, 111, 200}, CBS_DROPDOWNLIST);
        for (const char16_t* text : {u"one", u"two", u"three"})
            ws_send(combo, CB_ADDSTRING, 0, ws_address(text));
        return form();
    }

    // The mean distance between two pictures, of 255.
    static double difference(const WsSurface& one, const WsSurface& other) {
        // Both pictures must have the same size, since the loop counts by the first and uses the
        // same index in the second.
        double sum = 0;
        for (size_t i = 0; i < one.pixels().size(); i++)
            sum += std::abs(ws_green(ws_pixel_color(one.pixels()[i])) -
                            ws_green(ws_pixel_color(other.pixels()[i])));
        return sum / one.pixels().size();
    }

    WsWindow combo = 0;
};

TEST_F(DenseWindows, AWindowLooksTheSameAndIsWorkedWithTheSamePoints) {
    // This picture is taken before any density is set and is what all later ones are compared
    // with.
    const WsSurface plain = shown(fill_form());
    const WsRect rect = ws_window_rect(form());
    for (const int32_t density : DENSITIES) {
        // The old form has to go first and the density has to be set before the new one is built,
        // because a density takes effect with the next window that opens.
        ws_destroy_window(form());
        door.set_density(density);
        const WsScale scale = WsScale::of_density(density);
        const WsSurface dense = shown(fill_form());
        save_picture("density " + std::to_string(density), scale.to_dots(rect));
        // Programs go on seeing pixels: the window's place and the screen's size stay the same,
        // and only the picture grows to the scaled size.
        EXPECT_EQ(ws_window_rect(form()), rect);
        EXPECT_EQ(ws_screen_size(), (WsSize{1280, 1024}));
        EXPECT_EQ(dense.size(), scale.to_dots(rect.size()));
        // The dense picture is shrunk to the plain size first. At 96 nothing may differ, and the
        // tiny bound is there only because the comparison is strict. Elsewhere a mean of 3 out of
        // 255 allows for finer letters and edges.
        EXPECT_LT(difference(std::as_const(dense).scaled(plain.size()), plain), density == 96 ? 0.0001 : 3)
            << density;

        click(combo);
        const WsWindow list = ws_children(0).front();
        EXPECT_EQ(ws_window_rect(list).top, ws_window_rect(combo).bottom) << density;
        // The point is in pixels at every density and must hit the second row, hence selection 1.
        click(list, {10, 20});
        EXPECT_EQ(ws_send(combo, CB_GETCURSEL), 1) << density;
    }
}

TEST_F(DenseWindows, ScrollingLeavesWhatPaintingWould) {
    door.set_density(144);
    handler = [](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number != WM_PAINT)
            return std::nullopt;
        const WsPaint paint(message.window);
        const int32_t top = static_cast<int32_t>(ws_property(message.window, u"top"));
        for (int32_t line = 0; line < 30; line++)
            ws_text_out(paint.dc(), {0, 13 * line - top}, u"Some text");
        return 0;
    };
    const WsWindow window = open_window({200, 151});
    // At 144 a step of 1 is 1.5 dots and one of 7 is 10.5, so moving the old dots cannot always be
    // exact. The steps add up, and the text stands at 1, 3, 10 and 24.
    for (const int32_t step : {1, 2, 7, 14}) {
        // The new offset must be set before the scroll, because the uncovered strip is painted
        // with it.
        ws_set_property(window, u"top", ws_property(window, u"top") + step);
        ws_scroll_area(window, ws_client_rect(window), {0, -step});
        const WsSurface scrolled = shown(window);
        // Everything is declared outdated, so the second picture owes nothing to the scrolled
        // dots.
        ws_redraw_window(window, RDW_INVALIDATE | RDW_ERASE);
        EXPECT_TRUE(scrolled == shown(window)) << step;
    }
}

TEST_F(DenseWindows, ANewDensityHoldsFromTheNextWindowOn) {
    const WsWindow first = open_window({200, 100}, WS_OVERLAPPEDWINDOW, {300, 200});
    const WsSize size = ws_window_rect(first).size();
    door.set_density(192);
    // The new density is set but no window has opened since, so the first one still has one dot to
    // a pixel.
    EXPECT_EQ(shown(first).size(), size);
    const WsWindow second = open_window();
    EXPECT_EQ(shown(second).scale().factor(), 2);
    // Opening the second window switches the first one over too: they share a screen and so a
    // scale.
    EXPECT_EQ(shown(first).scale().factor(), 2);
    // The origin (300, 200) becomes (150, 100) at factor 2, while the size in pixels stays and
    // thus takes twice the dots each way.
    EXPECT_EQ(ws_window_rect(first), WsRect::at({150, 100}, size)); // the same dots of the screen
    ws_destroy_window(second);
    std::optional<WsPoint> clicked;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_LBUTTONDOWN)
            clicked = ws_unpack_point(message.lparam);
        return std::nullopt;
    };
    // The far corner of the 200 by 100 area shows best whether clicks are converted with the new
    // scale. If none arrives, the optional stays empty and the comparison fails.
    click(first, {199, 99});
    EXPECT_EQ(clicked, (WsPoint{199, 99}));
}

} // namespace
