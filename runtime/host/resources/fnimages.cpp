// Bitmaps, icons and cursors by name, and their way into image lists.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/resources/fncache.h"
#include "host/resources/stock/fnsketch.h"
#include "host/resources/stock/fnstock.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"
#include "ws/draw/readers/ws_readers.h"
#include "ws/draw/ws_image_list.h"
#include "ws/draw/ws_picture.h"

namespace {

constexpr std::u16string_view NO_SYMBOL = u"nosymbol!";

// With StockOnly neither libraries nor files are searched, and the name counts as unknown.
std::string bytes_of(COB_THIS* ctx, const std::u16string& name, FN_NAMES names = FN_NAMES::All) {
    return names == FN_NAMES::All ? FN_ResLoadLibraryPicture(ctx, name).value_or("") : "";
}

// --- Bitmaps -----------------------------------------------------------------------------------------------

const FN_STOCK_ROW* stock_picture(std::u16string_view name) {
    return FN_FindStock(FN_ResGetBitmapTable(), name);
}

// A stock name wins over a library entry or file of the same name. A result of 0 isn't cached, so
// the next request for the name tries again.
WsBitmap FN_ResReadBitmap(COB_THIS* ctx, const std::u16string& name) {
    if (const FN_STOCK_ROW* row = stock_picture(name))
        return ws_create_bitmap(FN_DrawSketch(row->sketch, FN_STOCK_PICTURE_SIZE));
    const std::string bytes = bytes_of(ctx, name);
    // Icon files are turned away here so that find_picture(), which asks for a bitmap before it
    // asks for an icon from a file, gets to load them as icons.
    if (bytes.empty() || !ws_read_icon_file(ws_bytes_of(bytes)).empty())
        return 0;
    const std::optional<WsPicture> picture = WsPicture::from_bytes(ws_bytes_of(bytes));
    return picture ? ws_create_bitmap(picture->image()) : 0;
}

// --- Icons and cursors -------------------------------------------------------------------------------------

WsIcon application_icon(COB_THIS* ctx, WsSize size) {
    const FN_TASKINFO& task = *ctx->taskinfo;
    // An icon set for the session wins over that of the executable. It is copied because the cache
    // will own what it receives, while the task keeps its own.
    if (const WsIcon given = size == WS_SMALL_ICON_SIZE ? task.small_icon : task.large_icon)
        return ws_copy_icon(given);
    std::optional<std::string>& bytes = FN_ResCache(ctx).application_icon;
    // The bytes serve both sizes and are looked up once: a search that finds nothing stores an
    // empty string, which differs from the unset state. When the run isn't one of an executable
    // they stay unset.
    if (!bytes && task.run_flags & FN_RUN_IS_EXECUTABLE)
        bytes = shr_resource_find(task.start_instance, ShrResourceKind::Icon, task.icon_id).value_or("");
    return bytes && !bytes->empty() ? ws_load_icon(ws_bytes_of(*bytes), size) : 0;
}

bool is_dockable_sheet(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info && info->kind == FN_WNDKIND::DockableSheet;
}

// The special names are settled first, then the stock table, and only then the libraries and
// files. So an entry of a library can't replace a stock icon.
WsIcon FN_ResReadIcon(COB_THIS* ctx, const std::u16string& name, WsSize size, FN_NAMES names) {
    if (name.empty() || shr_names_equal(name, u"none!"))
        return 0;
    if (shr_names_equal(name, u"application!") || shr_names_equal(name, u"appicon!"))
        return application_icon(ctx, size);
    if (shr_names_equal(name, NO_SYMBOL))
        return ws_create_icon(FN_DrawSketch("forbidden", size));
    // A row without a sketch names an icon of the system by its id, and then the requested size
    // isn't used.
    if (const FN_STOCK_ROW* row = FN_FindStock(FN_ResGetIconTable(), name))
        return row->sketch ? ws_create_icon(FN_DrawSketch(row->sketch, size)) : ws_stock_icon(row->id);
    const std::string bytes = bytes_of(ctx, name, names);
    return bytes.empty() ? 0 : ws_load_icon(ws_bytes_of(bytes), size);
}

WsCursor FN_ResReadCursor(COB_THIS* ctx, const std::u16string& name) {
    if (shr_names_equal(name, NO_SYMBOL))
        return ws_stock_cursor(IDC_NO);
    // An id of 0 means that the name is no stock cursor. FN_LINK_CURSOR_ID is exchanged for the
    // hand, and other ids go on as they are.
    if (const uint32_t id = FN_ResGetCursorID(name))
        return ws_stock_cursor(id == FN_LINK_CURSOR_ID ? uint32_t{IDC_HAND} : id);
    const std::string bytes = bytes_of(ctx, name);
    return bytes.empty() ? 0 : ws_load_cursor(ws_bytes_of(bytes));
}

// --- Image lists -------------------------------------------------------------------------------------------

struct ListPicture {
    // Holds a reference to the cached object, so the picture lives until it has been copied into
    // the list.
    FN_RESOURCE object;
    WsSize size;
    bool is_bitmap = false;
};

// Tries a stock icon, then a bitmap, then an icon from a library or file, and last a cursor. The
// object is empty if all of them fail.
ListPicture find_picture(COB_THIS* ctx, WsWindow window, const std::u16string& name, bool small) {
    const auto icon = [&](FN_NAMES names) {
        // A small icon that can't be had gives way to the large one, but the size reported is
        // still the small one.
        FN_RESOURCE found = small ? FN_ResLoadSmallIcon(ctx, window, name, names) : FN_RESOURCE();
        return ListPicture{found ? std::move(found) : FN_ResLoadIcon(ctx, window, name, names),
                           small ? WS_SMALL_ICON_SIZE : WS_ICON_SIZE};
    };
    if (ListPicture stock = icon(FN_NAMES::StockOnly); stock.object)
        return stock;
    if (FN_RESOURCE bitmap = FN_ResCreateBitmap(ctx, name)) {
        // Must be read before the move, which leaves `bitmap` without its handle.
        const WsSize size = ws_bitmap_size(bitmap);
        return {std::move(bitmap), size, true};
    }
    if (ListPicture file = icon(FN_NAMES::All); file.object)
        return file;
    return {FN_ResCreateCursor(ctx, name), WS_ICON_SIZE};
}

// The mask goes before the scaling, which mixes colours.
WsSurface list_image(const std::u16string& name, WsBitmap bitmap, WsSize size, FN_COLOR mask) {
    const FN_STOCK_ROW* stock = stock_picture(name);
    // A sketch is drawn afresh in the list's size and so needs no scaling; other bitmaps give the
    // pixels they have.
    WsSurface image = stock ? FN_DrawSketch(stock->sketch, size) : ws_bitmap_pixels(bitmap);
    if (!FN_IsTransparent(mask))
        image.clear_color(FN_ResMapColor(mask));
    return image.size() == size ? image : image.scaled(size);
}

} // namespace

std::optional<std::string> FN_ResLoadLibraryPicture(COB_THIS* ctx, const std::u16string& name) {
    return name.empty() ? std::nullopt : shr_picture_bytes(name, ctx->taskinfo->libraries);
}

WsSurface FN_ResStockImage(COB_THIS* ctx, const std::u16string& name, WsSize size) {
    const FN_STOCK_ROW* row = stock_picture(name);
    if (row)
        return FN_DrawSketch(row->sketch, size);
    // Icons are drawn square, in the lesser of the two sides, and centred on a clear image: for 32
    // by 16 the icon is 16 by 16 and starts at x = 8, y = 0.
    const int32_t side = std::min(size.width, size.height);
    // Read past the cache, whose keys hold no size; the owner frees the icon on return.
    const WsOwned icon(FN_ResReadIcon(ctx, name, {side, side}, FN_NAMES::StockOnly));
    if (!icon)
        return {};
    WsSurface image(size, WS_CLEAR_PIXEL);
    const WsSurface square = ws_icon_image(icon, {side, side});
    image.copy(image.bounds().centered(square.size()).origin(), square, square.bounds());
    return image;
}

FN_RESOURCE FN_ResCreateBitmap(COB_THIS* ctx, const std::u16string& name) {
    const auto read = [&] {
        return FN_ResReadBitmap(ctx, name);
    };
    return FN_ResCacheShare(ctx, FN_RESKIND::Bitmap, name, read, stock_picture(name) ? FN_BUTTON_GREY : 0);
}

FN_RESOURCE FN_ResLoadIcon(COB_THIS* ctx, OsHandle window, const std::u16string& name, FN_NAMES names) {
    FN_RESOURCE icon = FN_ResCacheShare(ctx, FN_RESKIND::Icon, name,
                                        [&] { return FN_ResReadIcon(ctx, name, WS_ICON_SIZE, names); });
    // A dockable sheet without an application icon gets a stock one instead. The call can't recur
    // further, since the new name isn't the one tested here.
    if (!icon && shr_names_equal(name, u"appicon!") && is_dockable_sheet(window))
        return FN_ResLoadIcon(ctx, window, u"WinLogo!");
    return icon;
}

// Small icons have a kind of their own, so one name can be cached in both sizes.
FN_RESOURCE FN_ResLoadSmallIcon(COB_THIS* ctx, OsHandle, const std::u16string& name, FN_NAMES names) {
    return FN_ResCacheShare(ctx, FN_RESKIND::SmallIcon, name,
                            [&] { return FN_ResReadIcon(ctx, name, WS_SMALL_ICON_SIZE, names); });
}

// The copy lies outside the cache and belongs to the caller, so it outlasts the reference to the
// original.
WsOwned FN_ResCopyIcon(WsIcon icon) {
    return WsOwned(ws_copy_icon(icon));
}

FN_RESOURCE FN_ResCreateCursor(COB_THIS* ctx, const std::u16string& name) {
    return FN_ResCacheShare(ctx, FN_RESKIND::Cursor, name, [&] { return FN_ResReadCursor(ctx, name); });
}

int32_t FN_ResLoadPicture(COB_THIS* ctx, OsHandle window, const std::u16string& name,
                          FN_PICTURE_FORMAT* format, WsImageList* list) {
    constexpr int32_t FAILED = -1;
    // A reference into the caller's format, through which the caller learns the size of a new
    // list.
    WsSize& size = format->size;
    // A format that leaves both sides at 0 prefers small icons, too.
    const ListPicture picture =
        find_picture(ctx, window, name, size == WS_SMALL_ICON_SIZE || size == WsSize{});
    if (!picture.object)
        return FAILED;
    if (!*list) {
        // Each side is settled by itself: a format of 0 by 32 with a bitmap of 20 by 20 makes a
        // list of 20 by 32. A list that exists already keeps its size, and the format isn't
        // changed.
        size = {size.width ? size.width : picture.size.width,
                size.height ? size.height : picture.size.height};
        *list = ws_create_image_list(size);
    }
    // Bitmaps are brought to the size of the list itself, which may differ from that in the
    // format. The mask applies to them alone; icons and cursors are added as they are.
    const int32_t index = picture.is_bitmap
                              ? ws_image_list_add(*list, list_image(name, picture.object,
                                                                    ws_image_list_size(*list), format->mask))
                              : ws_image_list_add_icon(*list, picture.object);
    // The list counts from 0 and callers from 1, so the first picture gives 1.
    return index == WS_NO_IMAGE ? FAILED : index + 1;
}

int32_t FN_ResLoadPicture(const FN_FIELDS& fields, uint32_t width_field, OsHandle window,
                          const std::u16string& name, WsImageList* list) {
    // The three fields follow one another: if the width is field 5, the height is 6 and the mask
    // 7.
    const uint32_t height_field = width_field + 1;
    const uint32_t mask_field = width_field + 2;
    FN_PICTURE_FORMAT format = {{fields.integer(width_field), fields.integer(height_field)},
                                fields.color(mask_field)};
    const int32_t index = FN_ResLoadPicture(fields.ctx, window, name, &format, list);
    // Written back even after a failure; the values differ from those read only if a list was
    // made.
    fields.set_integer(width_field, format.size.width);
    fields.set_integer(height_field, format.size.height);
    return index;
}
