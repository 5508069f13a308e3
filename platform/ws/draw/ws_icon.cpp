/*
 * Keeps icons and cursors as objects around an unchanging shape, which is either a stock number or
 * a set of images. Every maker ends in open_icon, which refuses a shape without a usable image,
 * and every reader starts with find_icon, which accepts both kinds of handle. Sizes are settled
 * late: an image is picked, scaled or drawn when somebody asks for one, not when the icon is made.
 */
#include "ws/draw/ws_icon.h"

#include "ws/draw/readers/ws_readers.h"
#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_stock_images.h"

#include <array>

namespace {

constexpr uint32_t STOCK_ICONS[] = {IDI_APPLICATION, IDI_HAND,     IDI_QUESTION,
                                    IDI_EXCLAMATION, IDI_ASTERISK, IDI_WINLOGO};
constexpr uint32_t STOCK_CURSORS[] = {IDC_ARROW,    IDC_IBEAM,    IDC_WAIT,        IDC_CROSS,  IDC_UPARROW,
                                      IDC_SIZENWSE, IDC_SIZENESW, IDC_SIZEWE,      IDC_SIZENS, IDC_SIZEALL,
                                      IDC_NO,       IDC_HAND,     IDC_APPSTARTING, IDC_HELP};

// It has either the number of a stock one, or images.
struct Shape {
    OsHandleKind kind;
    WsSize size = WS_ICON_SIZE;
    uint32_t stock = 0;
    std::vector<WsIconImage> images = {};
};

struct IconObject : WsDrawObject {
    explicit IconObject(Shape own) : shape(std::make_shared<const Shape>(std::move(own))) {}
    const std::shared_ptr<const Shape> shape;
};

// The handle table is asked for one kind at a time, so a handle that may be either needs two
// looks.
std::shared_ptr<IconObject> find_icon(WsIcon icon) {
    const auto object = ws_find_object<IconObject>(icon, OsHandleKind::Icon);
    return object ? object : ws_find_object<IconObject>(icon, OsHandleKind::Cursor);
}

WsIcon open_icon(Shape shape, WsDrawObject::Life life = WsDrawObject::Life::UntilDeleted) {
    // Bytes that couldn't be read arrive here as an empty list, and an empty surface arrives as an
    // empty first image. Both give 0 instead of an object.
    if (shape.stock == 0 && (shape.images.empty() || shape.images.front().image.empty()))
        return OS_NO_HANDLE;
    const OsHandleKind kind = shape.kind;
    return WsDrawObject::open(kind, std::make_shared<IconObject>(std::move(shape)), life);
}

// Each pair of kind and table has its own static array, and the first call opens stock objects for
// the whole table.
template <OsHandleKind KIND, const auto& IDS>
WsIcon stock_object(uint32_t id) {
    static const auto handles = [] {
        std::array<WsIcon, std::size(IDS)> all;
        for (size_t i = 0; i < all.size(); i++)
            all[i] = open_icon({.kind = KIND, .stock = IDS[i]}, WsDrawObject::Life::Stock);
        return all;
    }();
    // A handle has the same position as its number in the table: IDC_WAIT is third in
    // STOCK_CURSORS and gives handles[2]. An unknown number gives an index equal to the size, and
    // so 0.
    const size_t index = std::ranges::find(IDS, id) - std::begin(IDS);
    return index < handles.size() ? handles[index] : OS_NO_HANDLE;
}

WsSurface image_of(const Shape& shape, WsSize size) {
    if (shape.stock == 0)
        return ws_best_icon_image(shape.images, size).image.scaled(size);
    return shape.kind == OsHandleKind::Icon ? ws_stock_icon_image(WsStockIcon{shape.stock}, size)
                                            : ws_stock_cursor_image(WsStockCursor{shape.stock}, size);
}

// The same for a size in dots, where the images themselves may be drawn anew.
WsSurface sharp_image_of(const Shape& shape, WsSize size) {
    // An image that returns nothing from redrawn() is scaled by image_of instead. A stock shape
    // skips this step, since image_of already makes it for the size wanted.
    WsSurface drawn =
        shape.stock == 0 ? ws_best_icon_image(shape.images, size).image.redrawn(size) : WsSurface();
    return drawn.empty() ? image_of(shape, size) : drawn;
}

std::vector<WsIconImage> read_images(std::span<const uint8_t> bytes) {
    std::vector<WsIconImage> images = ws_read_icon_file(bytes);
    // Bytes that aren't an icon file are tried as an ordinary picture, which becomes the only
    // image.
    if (!images.empty())
        return images;
    if (const std::optional<WsPicture> picture = WsPicture::from_bytes(bytes))
        images.push_back({picture->image()});
    return images;
}

} // namespace

WsIcon ws_stock_icon(uint32_t id) {
    return stock_object<OsHandleKind::Icon, STOCK_ICONS>(id);
}

WsCursor ws_stock_cursor(uint32_t id) {
    return stock_object<OsHandleKind::Cursor, STOCK_CURSORS>(id);
}

WsIcon ws_load_icon(std::span<const uint8_t> bytes, WsSize size) {
    return open_icon({.kind = OsHandleKind::Icon, .size = size, .images = read_images(bytes)});
}

WsCursor ws_load_cursor(std::span<const uint8_t> bytes) {
    return open_icon({.kind = OsHandleKind::Cursor, .images = read_images(bytes)});
}

// The members are initialised in the order of their declaration, so the size is read before the
// image is moved away. For that, size has to stay ahead of images in Shape.
WsIcon ws_create_icon(WsSurface image) {
    return open_icon({.kind = OsHandleKind::Icon, .size = image.size(), .images = {{std::move(image)}}});
}

WsCursor ws_create_cursor(WsSurface image, WsPoint hot_spot) {
    return open_icon(
        {.kind = OsHandleKind::Cursor, .size = image.size(), .images = {{std::move(image), hot_spot}}});
}

// The copy keeps the kind, so a cursor gives a cursor. The copy of a stock icon is an ordinary
// object that deletion ends.
WsIcon ws_copy_icon(WsIcon icon) {
    const auto object = find_icon(icon);
    return object ? open_icon(*object->shape) : OS_NO_HANDLE;
}

WsSize ws_icon_size(WsIcon icon) {
    const auto object = find_icon(icon);
    return object ? object->shape->size : WsSize{};
}

WsSurface ws_icon_image(WsIcon icon, WsSize size) {
    const auto object = find_icon(icon);
    if (!object)
        return {};
    WsSurface image = image_of(*object->shape, size);
    // The function holds a share of the shape and not of the icon object. The image can thus still
    // be drawn in other sizes after the icon is deleted, without keeping the icon's handle open.
    image.set_drawing([shape = object->shape](WsSize other) { return sharp_image_of(*shape, other); });
    return image;
}

void ws_draw_icon(WsDc dc, const WsRect& to, WsIcon icon, const WsImageStyle& style) {
    if (ws_rect_visible(dc, to))
        ws_draw_surface(dc, to, ws_icon_image(icon, ws_within_reach(to).size()), style);
}

std::optional<WsCursorShape> ws_cursor_shape(WsCursor cursor, WsScale scale) {
    const auto object = find_icon(cursor);
    if (!object)
        return std::nullopt;
    const Shape& shape = *object->shape;
    // For an icon used as a cursor, any hot spot in its images is passed over and the centre
    // serves. It is taken from the size the icon is said to have, the same size that the image is
    // scaled from.
    if (shape.kind == OsHandleKind::Icon)
        return WsCursorShape{.image = sharp_image_of(shape, scale.to_dots(shape.size)),
                             .hot_spot = scale.to_dots(WsRect::of(shape.size).center())};
    if (shape.stock != 0)
        return WsCursorShape{.stock = shape.stock};
    // The hot spot counts in pixels of the chosen image, whose size may differ from that of the
    // shape. It is first brought inside that image, so that x = 40 in one 32 wide becomes 31, and
    // then scaled along with it.
    const auto& [image, hot_spot] = ws_best_icon_image(shape.images, shape.size);
    const WsPoint within = {std::clamp(hot_spot.x, 0, image.size().width - 1),
                            std::clamp(hot_spot.y, 0, image.size().height - 1)};
    return WsCursorShape{.image = image.scaled(scale.to_dots(image.size())),
                         .hot_spot = scale.to_dots(within)};
}
