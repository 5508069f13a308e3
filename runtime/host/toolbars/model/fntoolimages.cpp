// The images of toolbar items, by command or by name, and whole faces for those who show them elsewhere.
#include "engine/errors/rterror.h"
#include "host/descriptors/fnactobj.h"
#include "host/resources/stock/fnsketch.h"
#include "host/resources/stock/fnstock.h"
#include "host/toolbars/fntool.h"
#include "numbers/texts.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_picture.h"

namespace {

// Commands that show the image of another number.
constexpr std::pair<uint16_t, uint16_t> BORROWED[] = {
    {720, 1450},  {722, 1450},  {724, 1420},  {726, 1392},  {728, 1760},  {730, 1760},  {732, 1774},
    {734, 1812},  {736, 1392},  {738, 1676},  {800, 1392},  {1066, 1684}, {1078, 1278}, {1108, 1450},
    {1110, 2300}, {1280, 1000}, {1282, 1002}, {1284, 1004}, {1286, 1022}, {1288, 1014}, {1310, 1018},
    {1312, 1414}, {1314, 1030}, {1320, 1016}, {1424, 1006}, {1426, 1022}, {1428, 1024}, {1430, 1034},
    {1434, 1014}, {1612, 1324}, {1758, 2492}, {1794, 1064}, {1814, 1746}, {1930, 2570}, {1932, 1274},
    {2008, 1032}, {2010, 1746}, {2012, 1934}, {2014, 1616}, {2016, 1438}, {2018, 2018}, {2020, 2290},
    {2022, 2290}, {2124, 1552}, {2126, 1738}, {2138, 1006}, {2146, 1414}, {2148, 1684}, {2150, 2144},
    {2154, 1680}, {2162, 1266}, {2174, 1014}, {2176, 1064}, {2296, 1016}, {2304, 1450}, {2306, 2300},
    {2308, 1452}, {2310, 1438}, {2312, 2290}, {2314, 1450}, {2316, 2300}, {2318, 1452}, {2320, 1438},
    {2322, 2290}, {2346, 1290}, {2350, 2472},
};

// The images that have a number and no stock name.
constexpr FN_STOCK_ROW UNNAMED[] = {
    {nullptr, "gear", 1016},          {nullptr, "play", 1024},     {nullptr, "printer", 1266},
    {nullptr, "opened", 1274},        {nullptr, "disk", 1278},     {nullptr, "bin", 1290},
    {nullptr, "books +lens", 1324},   {nullptr, "swatches", 1392}, {nullptr, "script", 1414},
    {nullptr, "ruled", 1420},         {nullptr, "picture", 1438},  {nullptr, "button", 1450},
    {nullptr, "label", 1452},         {nullptr, "table", 1552},    {nullptr, "line", 1616},
    {nullptr, "aligned", 1676},       {nullptr, "pages", 1680},    {nullptr, "paste", 1684},
    {nullptr, "funnel", 1738},        {nullptr, "lens", 1746},     {nullptr, "letter", 1760},
    {nullptr, "spaced", 1774},        {nullptr, "sized", 1812},    {nullptr, "column", 1934},
    {nullptr, "bars", 2018},          {nullptr, "sort", 2144},     {nullptr, "groupbox", 2290},
    {nullptr, "picturebutton", 2300},
};

WsSurface numbered_image(uint16_t number) {
    // The first table whose row for the number has a sketch wins; a row without one passes the
    // search on to the next table.
    for (const auto table :
         {FN_ResGetBitmapTable(), std::span<const FN_STOCK_ROW>(UNNAMED), FN_ResGetIconTable()}) {
        const auto row = std::ranges::find(table, number, &FN_STOCK_ROW::id);
        if (row != table.end() && row->sketch)
            return FN_DrawSketch(row->sketch, FN_STOCK_PICTURE_SIZE);
    }
    // An unknown number gives a clear picture of the usual size, so the item still has an image to
    // lay out and draw on.
    return WsSurface(FN_STOCK_PICTURE_SIZE, WS_CLEAR_PIXEL);
}

// Files of some formats say themselves what is transparent.
bool has_own_transparency(std::u16string name) {
    // The name is a copy, so it can be lowered in place, and "A.PNG" counts as well.
    std::ranges::transform(name, name.begin(), shr_lower_ascii);
    return name.find(u".png") != name.npos || name.find(u".gif") != name.npos;
}

// Only the first five kinds of symbolic colours have a letter.
std::u16string letter_of(FN_COLOR color) {
    constexpr FN_COLOR PALETTE_COLOR = 1u << 24;
    // The text holds one letter at each position: workspace, button face, palette, desktop, window
    // frame. It needs at least four characters, since `substr` throws when it starts beyond the
    // end.
    const std::u16string letters = rt_format_message(texts::color_letters, {});
    if (color & PALETTE_COLOR)
        return letters.substr(2, 1);
    // These two have no letter, and must leave before the switch, which knows only system colour
    // indexes.
    if (color & (FN_COLOR_WINDOW | FN_COLOR_WINDOW_TEXT))
        return {};
    if (color & FN_COLOR_WORKSPACE)
        return letters.substr(0, 1);
    if (color & FN_COLOR_BUTTON_FACE)
        return letters.substr(1, 1);
    if (FN_IsTransparent(color))
        return {};
    // XOR takes the mark off an indexed colour and leaves its COLOR_ number. On a plain colour it
    // sets the mark instead, so that a dark red of value 16 isn't mistaken for COLOR_BTNSHADOW,
    // which is 16 too.
    switch (color ^ FN_COLOR_BY_INDEX) {
    case COLOR_BACKGROUND: return letters.substr(3, 1);
    case COLOR_WINDOWFRAME: return letters.substr(4, 1);
    case COLOR_ACTIVEBORDER:
    case COLOR_INACTIVEBORDER:
    case COLOR_BTNSHADOW:
    case COLOR_BTNHIGHLIGHT:
    case COLOR_3DDKSHADOW:
    case COLOR_3DLIGHT: return letters.substr(1, 1);
    default: return {};
    }
}

} // namespace

uint16_t FN_ToolItemMap(uint16_t stock_id) {
    // Looks up one step only: 720 gives 1450, and a number that isn't listed, such as 1450, comes
    // back as it is.
    const auto found = std::ranges::find(BORROWED, stock_id, &std::pair<uint16_t, uint16_t>::first);
    return found == std::end(BORROWED) ? stock_id : found->second;
}

// A window object would take the question for one of its custom events.
void FN_ToolItemLoadStockImage(fn_toolitem& item, WsWindow set_id, uint16_t stock_id) {
    const uint16_t answer = FN_ActObjFromHwnd(set_id)
                                ? 0
                                : ws_low(ws_send(set_id, FN_WM_TOOL_QUERY, FN_TOOL_QUERY_IMAGE, stock_id));
    // The window's own answer is used as it stands. Only when it is 0 does the table of borrowed
    // images apply.
    item.image = numbered_image(answer ? answer : FN_ToolItemMap(stock_id));
}

void FN_ToolItemLoad(fn_toolbar& record, fn_toolitem& item, uint16_t stock_id) {
    // The group that the mouse or the context menu is about decides which window is asked. If it
    // is gone, 0 stands for the window.
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, record.current_group);
    FN_ToolItemLoadStockImage(item, group ? group->set_id : 0, stock_id);
}

FN_TOOLIMAGE FN_ToolItemImageOf(WsBitmap bitmap) {
    FN_TOOLIMAGE image(ws_bitmap_pixels(bitmap), true);
    // Only pixels of exactly the button grey become clear. Other greys stay, and being marked as
    // shaded, the picture has its mid grey and white drawn in system colours.
    std::ranges::replace(image.pixels(), ws_pixel(FN_BUTTON_GREY), WS_CLEAR_PIXEL);
    return image;
}

FN_TOOLIMAGE FN_ToolItemLoadPicture(COB_THIS* ctx, const std::u16string& name, WsSize stock_size) {
    // Stock names come first, so a file or resource of the same name is not looked for. Only
    // sketches and icons take `stock_size`; bitmaps keep their own.
    if (const FN_STOCK_ROW* row = FN_FindStock(FN_ResGetBitmapTable(), name))
        return FN_DrawSketch(row->sketch, stock_size);
    if (!ctx) {
        // Without an object there are no resources to search, so the name is loaded as a picture.
        // The pointer frees it on either way out, and a failed load gives an empty image.
        const std::unique_ptr<WsPicture, decltype(&shr_picture_free)> picture(shr_picture_load({name}),
                                                                              shr_picture_free);
        return picture ? FN_ToolItemImageOf(WsOwned(ws_create_bitmap(picture->image()))) : FN_TOOLIMAGE();
    }
    // For a PNG or GIF the button grey is left alone and nothing is shaded, as grey there may be
    // part of the picture. If there is no bitmap, the name is tried as an icon.
    if (const FN_RESOURCE bitmap = FN_ResCreateBitmap(ctx, name))
        return has_own_transparency(name) ? FN_TOOLIMAGE(ws_bitmap_pixels(bitmap))
                                          : FN_ToolItemImageOf(bitmap);
    return ws_icon_image(FN_ResLoadSmallIcon(ctx, 0, name), stock_size);
}

void FN_ToolItemDrawColor(fn_toolitem& item) {
    // The patch is 8 by 8 pixels, and the rest of the item's image stays as it was.
    constexpr WsRect PATCH = {7, 6, 15, 14};
    constexpr uint8_t DARK = 0x80;
    const WsColor color = FN_ResMapColor(item.color);
    // Dark means that no channel is above 0x80: (128, 0, 0) gets a white letter, while (0, 0, 255)
    // gets a black one.
    const bool is_dark = std::max({ws_red(color), ws_green(color), ws_blue(color)}) <= DARK;
    const WsRect all = WsRect::of(PATCH.size());
    const WsOffscreen patch(PATCH.size());
    // The height comes to -9 for a patch of 8. The font is declared before the painter, so it is
    // destroyed after the painter that uses it.
    const WsOwned font(ws_create_font({.height = -PATCH.height() - 1}));
    const WsPainter painter(patch.dc());
    painter.fill(all, color);
    // The letter is chosen from the unmapped colour, because the mapped one no longer tells which
    // symbolic colour it was.
    painter.set_font(font);
    painter.text(letter_of(item.color), all, is_dark ? ws_rgb(255, 255, 255) : ws_rgb(0, 0, 0),
                 DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    item.image.copy(PATCH.origin(), patch.surface(), all);
    item.image.is_shaded = false; // A grey patch is no shadow.
}
