// Drawing on DCs, fonts and text, by probing pixels.
#include "support/window_test.h"
#include "ws/draw/ws_icon.h"
#include "ws/draw/ws_image_list.h"

namespace {

constexpr WsColor BLACK = 0;
constexpr WsColor WHITE = ws_rgb(255, 255, 255);
constexpr WsColor RED = ws_rgb(255, 0, 0);
constexpr WsColor BLUE = ws_rgb(0, 0, 255);
constexpr WsRect ALL = {0, 0, 40, 40};

// Every test gets a fresh fixture whose 40 by 40 paper starts white. Tests draw through dc, then
// probe single pixels with at or tally a colour with count, so 40 * 40 white pixels means that
// nothing is drawn.
class Drawing : public testing::Test {
public:
    Drawing() { clear(); }

    void clear() { ws_fill_color(dc, ALL, WHITE); }
    WsColor at(int32_t x, int32_t y) const { return paper.surface().color_at({x, y}); }
    ptrdiff_t count(WsColor color) const {
        const WsSurface now = paper.surface();
        return std::ranges::count(now.pixels(), ws_pixel(color));
    }

    // Must stay above dc, which is initialised from it. Both exist by the time the constructor
    // body clears the paper.
    const WsOffscreen paper{ALL.size()};
    const WsDc dc = paper.dc();
};

TEST_F(Drawing, ShapesStayInTheirRectangle) {
    const WsOwned pen(ws_create_pen(PS_INSIDEFRAME, 3, RED)), brush(ws_create_solid_brush(BLUE));
    ws_select_pen(dc, pen);
    ws_select_brush(dc, brush);
    const auto rounded = [](WsDc on, const WsRect& rect) {
        ws_round_rectangle(on, rect, {8, 8});
    };
    // The plus turns the lambda into a plain function pointer, so that all three list entries
    // share one type.
    for (const auto shape : {ws_rectangle, ws_ellipse, +rounded}) {
        clear();
        shape(dc, {10, 10, 30, 30});
        // A 3 pixel pen kept inside the frame covers rows 10 to 12 here, so row 11 is pen and the
        // middle is brush.
        EXPECT_EQ(at(20, 11), RED);
        EXPECT_EQ(at(20, 20), BLUE);
        // Wiping just the rectangle leaves any pixel drawn outside it behind, which lowers the
        // white count.
        ws_fill_color(dc, {10, 10, 30, 30}, WHITE);
        EXPECT_EQ(count(WHITE), 40 * 40);
        // The width and height of this rectangle overflow int32_t. Nothing is checked afterwards:
        // the call only has to return.
        shape(dc, {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX});
    }
}

TEST_F(Drawing, EachPenAndHatchLooksDifferent) {
    std::vector<WsSurface> seen;
    // Compares the paper with all earlier looks, rejects blended colours, then stores it and
    // clears for the next one.
    const auto expect_new = [&] {
        EXPECT_TRUE(std::ranges::find(seen, paper.surface()) == seen.end()) << seen.size();
        EXPECT_EQ(count(RED) + count(WHITE), 40 * 40) << seen.size();
        seen.push_back(paper.surface());
        clear();
    };
    const WsPoint line[] = {{0, 5}, {40, 5}};
    // PS_NULL leaves the paper blank, and that counts as a look too, so no other style may draw
    // nothing.
    for (uint32_t style = PS_SOLID; style <= PS_NULL; style++) {
        ws_select_pen(dc, WsOwned(ws_create_pen(style, 1, RED))); // Its deletion waits.
        ws_polyline(dc, line);
        expect_new();
    }
    for (uint32_t hatch = HS_HORIZONTAL; hatch <= HS_DIAGCROSS; hatch++) {
        ws_fill_rect(dc, ALL, WsOwned(ws_create_hatch_brush(hatch, RED)));
        expect_new();
    }
}

TEST_F(Drawing, APatternKeepsItsCopyAndFollowsTheBrushOrigin) {
    WsSurface tile({2, 1}, ws_pixel(RED));
    tile.row(0)[1] = ws_pixel(BLUE);
    // The bitmap's owner ends with this statement, so the fills below depend on the brush having
    // its own pixels.
    const WsOwned brush(ws_create_pattern_brush(WsOwned(ws_create_bitmap(tile))));
    // The brush origin counts in device pixels, unmoved by the viewport: device x 3 takes tile
    // column (3 - 1) % 2 = 0, red. Adding the viewport's 3 would swap the two colours.
    ws_set_brush_origin(dc, {1, 0});
    ws_set_viewport_origin(dc, {3, 3});
    ws_fill_rect(dc, {0, 0, 2, 1}, brush);
    EXPECT_EQ(at(3, 3), RED);
    EXPECT_EQ(at(4, 3), BLUE);
    EXPECT_EQ(count(WHITE), 40 * 40 - 2);
}

TEST_F(Drawing, BitsAreCombined) {
    const WsOffscreen source({2, 2});
    ws_fill_color(source.dc(), ALL, RED);
    // Red and blue share no bits, so And gives black and Or gives both. No result equals the blue
    // background, so the count sees only the 10 by 10 target.
    for (const auto& [combine, result] :
         {std::pair{WsCombine::Copy, RED}, {WsCombine::And, BLACK}, {WsCombine::Or, RED | BLUE}}) {
        ws_fill_color(dc, ALL, BLUE);
        ws_stretch_bits(dc, {0, 0, 10, 10}, source.dc(), {0, 0, 2, 2}, combine);
        EXPECT_EQ(count(result), 100);
    }
    // This spot is still blue. At 128 of 255 the source gives red 128 and leaves blue 255 - 128 =
    // 127.
    ws_blend_bits(dc, {20, 20, 22, 22}, source.dc(), {0, 0, 2, 2}, 128);
    EXPECT_EQ(at(21, 21), ws_rgb(128, 0, 127));
}

TEST_F(Drawing, InvertedMarksGoWhenDrawnTwice) {
    for (const auto mark : {ws_invert_rect, ws_draw_focus_rect}) {
        mark(dc, {5, 5, 30, 30});
        EXPECT_GT(count(BLACK), 0);
        mark(dc, {5, 5, 30, 30});
        EXPECT_EQ(count(WHITE), 40 * 40);
    }
    // A sunken edge is 2 pixels thick. Only left and top are asked for, so right and bottom stay
    // at 40.
    EXPECT_EQ(ws_draw_edge(dc, ALL, EDGE_SUNKEN, BF_LEFT | BF_TOP), (WsRect{2, 2, 40, 40}));
}

TEST_F(Drawing, ImageListsMaskAndOverlay) {
    const WsOwned list(ws_create_image_list({4, 4}));
    // The strip holds two 4 by 4 images: a red one, and a black one with a single blue corner.
    // With black as the mask colour, only that corner of the second shows.
    WsSurface strip({8, 4}, ws_pixel(RED));
    strip.fill({4, 0, 8, 4}, ws_pixel(BLACK));
    strip.fill({4, 0, 5, 1}, ws_pixel(BLUE));
    EXPECT_EQ(ws_image_list_add(list, WsOwned(ws_create_bitmap(strip)), BLACK), 0);
    ws_image_list_set_overlay(list, 1, 1);
    // Image 1 is laid over image 0, so one of the 16 red pixels turns blue.
    ws_image_list_draw(list, 0, dc, {}, {}, 1);
    EXPECT_EQ(count(RED), 15);
    EXPECT_EQ(count(BLUE), 1);
    // The second image moves down to index 0, which leaves index 1 out of range.
    EXPECT_TRUE(ws_image_list_remove(list, 0));
    EXPECT_FALSE(ws_image_list_draw(list, 1, dc, {}));
}

TEST_F(Drawing, EverySystemIconShows) {
    for (uint32_t id = IDI_APPLICATION; id <= IDI_WINLOGO; id++) {
        clear();
        ws_draw_icon(dc, {0, 0, 32, 32}, ws_stock_icon(id));
        EXPECT_LT(count(WHITE), 40 * 40 - 100) << id;
    }
}

TEST_F(Drawing, EverySystemCursorHasALookOfItsOwn) {
    std::vector<WsSurface> looks;
    for (const uint32_t id :
         {IDC_ARROW, IDC_IBEAM, IDC_WAIT, IDC_CROSS, IDC_UPARROW, IDC_SIZENWSE, IDC_SIZENESW, IDC_SIZEWE,
          IDC_SIZENS, IDC_SIZEALL, IDC_NO, IDC_HAND, IDC_APPSTARTING, IDC_HELP}) {
        const WsSurface look = ws_icon_image(ws_stock_cursor(id), WS_ICON_SIZE);
        // The look is searched for before it is stored, or it would match itself.
        EXPECT_EQ(std::ranges::count(looks, look), 0) << id;
        looks.push_back(look);
    }
}

TEST_F(Drawing, TextIsMeasuredAndCut) {
    EXPECT_EQ(ws_text_extent(0, u"a").height, ws_text_extent(0, u"漢").height);
    EXPECT_EQ(ws_text_extent(0, u"漢").width, 12);
    // A single & only marks the next letter and takes no room, while && stands for one visible &.
    EXPECT_EQ(ws_measure_text(0, u"&a&&", DT_SINGLELINE), ws_text_extent(0, u"a&"));
    EXPECT_EQ(ws_measure_text(0, u"word word", DT_WORDBREAK, 40).height, 2 * ws_font_metrics(0).height);
    EXPECT_FALSE(ws_face_has_charset(u"No such face", SHIFTJIS_CHARSET));

    // DT_NOCLIP lets pixels pass the rectangle, so the text itself has to be shortened to leave no
    // ink outside.
    ws_draw_text(dc, u"A text that is too long", {0, 0, 30, 20}, DT_CELL | DT_NOCLIP);
    EXPECT_LT(count(WHITE), 40 * 40);
    ws_fill_color(dc, {0, 0, 30, 20}, WHITE);
    EXPECT_EQ(count(WHITE), 40 * 40);
}

TEST_F(Drawing, AWrappedTextIsCutToTheHeight) {
    constexpr uint32_t FORMAT = DT_WORDBREAK | DT_END_ELLIPSIS;
    const int32_t line = ws_font_metrics(0).height;
    // Returns the number of inked pixels, after checking that the reported height is two lines
    // whatever the text.
    const auto ink_of = [&](std::u16string_view text, int32_t height) {
        clear();
        EXPECT_EQ(ws_draw_text(dc, text, {0, 0, 40, height}, FORMAT), 2 * line);
        return 40 * 40 - count(WHITE);
    };
    const ptrdiff_t whole = ink_of(u"i\ni", 2 * line);
    // The 3 spare pixels are too few for a third line. The extra ink comes from the ellipsis that
    // marks the cut.
    EXPECT_GT(ink_of(u"i\ni\ni", 2 * line + 3), whole);
    EXPECT_GT(ink_of(u"iiiiiiii iiiiiiii iiiiiiii", 2 * line), whole);
}

// Wide letters come first, then those that take no room, so that the part in reach has to be looked for.
TEST_F(Drawing, ATextAsLongAsABookIsCutLikeItsBeginning) {
    constexpr size_t BOOK = 3'000'000;
    // The 3001 combining marks add no width, so the letters behind them can still be in reach
    // despite their high index.
    const std::u16string beginning =
        u"ab cd\u0301" + std::u16string(3000, u'\u0301') + u" ef gh ij kl mn op qr";
    for (const uint32_t format : {uint32_t{DT_CELL}, DT_WORDBREAK | DT_END_ELLIPSIS}) {
        clear();
        ws_draw_text(dc, beginning, ALL, format);
        // The beginning must overflow the paper by itself, or the added letters would show and the
        // pictures would differ.
        const WsSurface expected = paper.surface();
        clear();
        ws_draw_text(dc, beginning + std::u16string(BOOK, u'x'), ALL, format);
        EXPECT_TRUE(paper.surface() == expected) << format;
    }
}

TEST_F(Drawing, AsMuchIsCutInBothDirectionsOfReading) {
    ws_draw_text(dc, u"1. mmmm", ALL, DT_CELL);
    const ptrdiff_t blank = count(WHITE);
    clear();
    ws_draw_text(dc, u"1. mmmm", ALL, DT_CELL | DT_RTLREADING);
    // Reading direction moves the text, so the amount of ink is compared instead of the pixels.
    EXPECT_EQ(count(WHITE), blank);
}

TEST_F(Drawing, DigitsStandAsHighBehindJapaneseAsAlone) {
    const int32_t width = ws_text_extent(0, u"漢").width;
    ws_text_out(dc, {0, 0}, u"漢1");
    // Wipes the first character, leaving the digit where the second drawing puts it alone.
    // Comparing whole surfaces catches any shift in height or spacing.
    ws_fill_color(dc, {0, 0, width, 40}, WHITE);
    const WsSurface behind = paper.surface();
    clear();
    ws_text_out(dc, {width, 0}, u"1");
    EXPECT_TRUE(behind == paper.surface());
}

TEST_F(Drawing, OneLineUnderlinesBothScripts) {
    const WsOwned font(ws_create_font({.underline = true}));
    ws_select_font(dc, font);
    ws_text_out(dc, {0, 0}, u"漢a");
    const int32_t width = ws_text_extent(font, u"漢a").width;
    int32_t longest = 0;
    for (int32_t y = 0; y < ALL.bottom; ++y) {
        int32_t x = 0;
        // Measures the unbroken black run from the left edge. Underlines at different heights for
        // the two scripts would end the run where the first character ends.
        while (x < width && at(x, y) == BLACK)
            ++x;
        longest = std::max(longest, x);
    }
    EXPECT_EQ(longest, width);
}

TEST_F(Drawing, DeadHandlesDoNothing) {
    // A bare handle without an owner, since the test deletes it itself. The stale value is then
    // passed as brush, DC, bitmap and icon, and the paper must stay white.
    const WsBrush brush = ws_create_solid_brush(RED);
    EXPECT_TRUE(ws_delete_object(brush));
    EXPECT_FALSE(ws_delete_object(brush));
    ws_fill_rect(dc, ALL, brush);
    ws_fill_color(brush, ALL, RED);
    ws_draw_bitmap(dc, ALL, brush);
    ws_draw_icon(dc, ALL, brush);
    EXPECT_FALSE(ws_copy_bits(dc, ALL, brush, {}));
    EXPECT_EQ(count(WHITE), 40 * 40);
}

} // namespace
