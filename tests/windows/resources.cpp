// Colours, the cache of drawing objects, and the stock pictures.
#include "api/kxpainters.h"
#include "host/resources/fncache.h"
#include "host/resources/stock/fnsketch.h"
#include "host/resources/stock/fnstock.h"
#include "support/source_library.h"
#include "support/working_folder.h"
#include "ws/draw/ws_image_list.h"

#include <fstream>
#include <set>

namespace {

constexpr WsColor RED = ws_rgb(255, 0, 0);
// The tests for button bitmaps tell a replaced grey from a kept one, which works only while this
// differs from COLOR_BTNFACE.
constexpr WsColor GREY = ws_rgb(192, 192, 192);

// Each test starts an application, takes objects from the cache and must have dropped every
// reference by its end, because TearDown expects an empty cache. Handles held in local FN_RESOURCE
// variables are gone by then.
class Resources : public WorkingFolder, public SourceLibrary {
protected:
    void SetUp() override { start_application(); }
    void TearDown() override { EXPECT_EQ(cached(), 0u); }

    size_t cached() { return FN_ResCache(ctx).entries.size(); }

    // It is 20 by 10 pixels: red on the left, and light grey on the right.
    static void write_picture(const std::string& name) {
        WsSurface image({20, 10}, ws_pixel(GREY));
        image.fill({0, 0, 10, 10}, ws_pixel(RED));
        // The bytes are PNG whatever ending the name has. The unnamed stream closes with this
        // statement, so the file is complete when a test loads it.
        std::ofstream(name, std::ios::binary) << ws_encode_png(image);
    }
};

TEST(Colors, TheFirstBitThatIsSetDecides) {
    // First means first in the order of the mapping and not the highest bit: 0x12000000 and
    // 0x14000000 share their highest bit and give different colours. In 0x0C000005 the bit
    // 0x04000000 comes before 0x08000000, under which 5 would be the index of COLOR_WINDOW. The
    // last row keeps just its low 24 bits.
    const std::pair<FN_COLOR, WsColor> CASES[] = {
        {0x42000000, ws_color(COLOR_WINDOW)},
        {0x12000000, ws_color(COLOR_WINDOWTEXT)},
        {0x14000000, ws_color(COLOR_APPWORKSPACE)},
        {0x0C000005, ws_color(COLOR_BTNFACE)},
        {0x0800000D, ws_color(COLOR_HIGHLIGHT)},
        {0x08000080, 0xFF0000},
        {0x08000081, 0x0000FF},
        {0x08000083, 0x800080},
        {0x08000084, 0xFFFFFF},
        {0xA1123456, 0x123456},
    };
    for (const auto& [color, mapped] : CASES)
        EXPECT_EQ(FN_ResMapColor(color), mapped) << std::hex << color;
}

TEST_F(Resources, AnObjectEndsWithItsLastReference) {
    write_picture("half.png");
    for (const std::u16string name : {u"Save!", u"half.png"}) {
        FN_RESOURCE first = FN_ResCreateBitmap(ctx, name);
        FN_RESOURCE second = FN_ResCreateBitmap(ctx, name);
        // This is a bare handle that holds no reference. It lets the test ask after the bitmap
        // when both owners have let go.
        const WsBitmap handle = first;
        EXPECT_EQ(second, handle);
        first = {};
        EXPECT_FALSE(ws_bitmap_size(handle).empty());
        second = {};
        EXPECT_TRUE(ws_bitmap_size(handle).empty());
        // The cache has forgotten the handle, so one release too many is refused and not counted
        // against something else.
        EXPECT_FALSE(FN_ResRelease(ctx, handle));
    }
}

TEST_F(Resources, NamesOfOneStockObjectDontEndIt) {
    {
        // Names are found without regard to case, and two names can stand for one icon.
        const FN_RESOURCE warning = FN_ResLoadIcon(ctx, 0, u"warning!");
        EXPECT_EQ(FN_ResLoadIcon(ctx, 0, u"Exclamation!"), warning);
        EXPECT_EQ(FN_ResCreateCursor(ctx, u"HourGlass!"), ws_stock_cursor(IDC_WAIT));
        EXPECT_EQ(FN_ResCreateBrush(ctx, 0x20FFFFFF), ws_null_brush());
        EXPECT_EQ(ws_icon_size(FN_ResLoadSmallIcon(ctx, 0, u"nosymbol!")), WS_SMALL_ICON_SIZE);
    }
    // All references from the block above are gone. The stock icon belongs to the system and must
    // outlive them, unlike a bitmap that the cache made itself.
    EXPECT_EQ(ws_icon_size(ws_stock_icon(IDI_EXCLAMATION)), WS_ICON_SIZE);
    for (const std::u16string name : {u"", u"none!", u"appicon!", u"Unknown!", u"missing.ico"})
        EXPECT_FALSE(FN_ResLoadIcon(ctx, 0, name));
}

TEST_F(Resources, AFaceNamesItsCharacterSetAndIsStillShared) {
    const std::pair<const char16_t*, uint8_t> CASES[] = {
        {u"Sans cyr", RUSSIAN_CHARSET}, {u"Sans Greek", GREEK_CHARSET}, {u" CE", ANSI_CHARSET}};
    for (const auto& [face, charset] : CASES) {
        WsLogFont description = {.height = -11};
        description.set_face(face);
        const FN_RESOURCE font = FN_ResCreateFont(ctx, description);
        // The font that is made differs from its description in character set and height. The
        // second call can find it only if the cache goes by what was asked for.
        EXPECT_EQ(FN_ResCreateFont(ctx, description), font);
        EXPECT_EQ(ws_font_description(font).charset, charset);
        // The height was given in points: 11 * 96 / 72 is 14.67, which rounds to 15 pixels at 96
        // dots per inch.
        EXPECT_EQ(ws_font_description(font).height, -15);
    }
}

TEST_F(Resources, ButtonBitmapsTakeTheColourOfTheFace) {
    write_picture("half.png");
    write_picture("half.GIF");
    // Column 15 lies in the grey half, which takes up columns 10 to 19.
    const auto right_half = [](WsBitmap bitmap) {
        return ws_bitmap_pixels(bitmap).color_at({15, 5});
    };
    // The file exists, but StockOnly keeps the search to the stock names.
    EXPECT_FALSE(FN_ResCreateBitmap3D(ctx, u"half.png", FN_NAMES::StockOnly));
    const FN_RESOURCE bitmap = FN_ResCreateBitmap3D(ctx, u"half.png");
    EXPECT_EQ(right_half(bitmap), ws_color(COLOR_BTNFACE));
    EXPECT_EQ(FN_ResGetTransColor(ctx, u"half.png", true), GREY);
    // This file holds the same bytes as the other and differs in name alone. So it is the ending,
    // here in capitals, that keeps the grey from being replaced.
    EXPECT_EQ(right_half(FN_ResCreateBitmap3D(ctx, u"half.GIF")), GREY);
    EXPECT_EQ(ws_bitmap_size(FN_ResCreateStockBitmap(ctx, u"Question!", {24, 20})), (WsSize{24, 20}));
}

TEST_F(Resources, TheFirstPictureGivesItsListASize) {
    write_picture("half.png");
    // The size is left open, and the first picture that loads fills it in. Later ones have to fit
    // into it.
    FN_PICTURE_FORMAT format = {{0, 0}, GREY};
    WsImageList list = 0;
    // A picture that can't be loaded must not leave an empty list behind, nor settle its size.
    EXPECT_EQ(FN_ResLoadPicture(ctx, 0, u"missing.bmp", &format, &list), -1);
    EXPECT_EQ(list, 0u);
    int32_t count = 0;
    // The result is the picture's place in the list, counted from 1, whether it comes from a file,
    // a stock bitmap, an icon or a cursor.
    for (const std::u16string name : {u"half.png", u"Save!", u"Warning!", u"HourGlass!"})
        EXPECT_EQ(FN_ResLoadPicture(ctx, 0, name, &format, &list), ++count);
    // The first loaded picture made the list, and it belongs to the caller from then on.
    const WsOwned owner(list);
    EXPECT_EQ(format.size, (WsSize{20, 10}));
    EXPECT_EQ(ws_image_list_image(list, 0).row(5)[5], ws_pixel(RED));
    // Column 15 was grey, the mask colour of this format, and has become clear.
    EXPECT_EQ(ws_image_list_image(list, 0).row(5)[15], WS_CLEAR_PIXEL);
}

TEST_F(Resources, AWidePictureIsOneImageAndNoStrip) {
    write_picture("half.png");
    FN_PICTURE_FORMAT format = {{10, 10}, FN_COLOR_TRANSPARENT};
    const WsOwned owner(ws_create_image_list(format.size));
    WsImageList list = owner;
    EXPECT_EQ(FN_ResLoadPicture(ctx, 0, u"half.png", &format, &list), 1);
    EXPECT_EQ(ws_image_list_count(list), 1);
    // The picture is 20 wide and the images are 10. Shrunk as a whole, its last column is grey;
    // cut off or split as a strip, column 9 would still be red.
    EXPECT_EQ(ws_image_list_image(list, 0).row(5)[9], ws_pixel(GREY));
}

TEST(Stock, TheTablesKeepTheirIds) {
    EXPECT_EQ(FN_ResGetBitmapID(u"notfound!"), 2568);
    EXPECT_EQ(FN_ResGetBitmapID(u"Rowboard!"), 2672);
    EXPECT_EQ(FN_ResGetBitmapID(u"Custom101!"), 2610);
    EXPECT_EQ(FN_ResGetIconID(u"warning!"), 32515);
    EXPECT_EQ(FN_ResGetCursorID(u"Save!"), 0);
    // This goes from index to name, and 470 is the last index. The next one gives null, which ends
    // a walk through the names.
    EXPECT_EQ(std::u16string(FN_ResGetBitmapName(470)), u"Custom101!");
    EXPECT_EQ(FN_ResGetBitmapName(471), nullptr);
}

// With KX_PICTURES it writes them all as a contact sheet, in the usual size and in twice that.
TEST(Stock, EverySketchIsSoundAndDrawsSomething) {
    constexpr int32_t COLUMNS = 24;
    constexpr WsSize CELL = {60, 40};
    const char* folder = std::getenv("KX_PICTURES");
    // The sheet has 24 by 19 cells, room for 456 sketches.
    WsSurface sheet({COLUMNS * CELL.width, 19 * CELL.height}, ws_pixel(ws_color(COLOR_BTNFACE)));
    std::set<std::string_view> drawn;
    for (const auto table : {FN_ResGetBitmapTable(), FN_ResGetIconTable()}) {
        for (const FN_STOCK_ROW& row : table) {
            // The index is taken before the insertion, so the first sketch gets 0. Rows without a
            // sketch, or with one already drawn, take up no cell.
            const auto index = static_cast<int32_t>(drawn.size());
            if (!row.sketch || !drawn.insert(row.sketch).second)
                continue;
            const WsSurface image = FN_DrawSketch(row.sketch, FN_STOCK_PICTURE_SIZE);
            // A sketch that came out blank, or nearly so, fails here.
            EXPECT_GT(std::ranges::count_if(image.pixels(), ws_alpha), 12) << row.sketch;
            if (!folder)
                continue;
            // Index 25 is in column 1 of row 1, so its corner is at 62, 44.
            const WsPoint corner = {index % COLUMNS * CELL.width + 2, index / COLUMNS * CELL.height + 4};
            sheet.blend(corner, FN_DrawSketch(row.sketch, WS_ICON_SIZE), WsRect::of(WS_ICON_SIZE));
            sheet.blend(corner + WsPoint{35, 16}, image, image.bounds());
        }
    }
    if (folder)
        ws_write_png(sheet, std::string(folder) + "/stock.png");
}

} // namespace
