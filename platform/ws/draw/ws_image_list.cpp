/*
 * Keeps a row of pictures of equal size behind one handle. Each picture is a surface that no
 * longer changes once it is in the list, held by a shared pointer. The list's mutex covers only
 * the work on the row itself; pixels are copied or drawn after it is released. A drawing under way
 * therefore keeps the picture it took, even if another thread replaces or removes it meanwhile.
 */
#include "ws/draw/ws_image_list.h"

#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_icon.h"

#include <array>

namespace {

using Image = std::shared_ptr<const WsSurface>;

class ImageList : public WsDrawObject {
public:
    static constexpr OsHandleKind KIND = OsHandleKind::ImageList;
    explicit ImageList(WsSize image_size) : size(image_size) {}

    int32_t count() {
        const std::lock_guard lock(mutex);
        return static_cast<int32_t>(images.size());
    }

    // The image has the list's size.
    int32_t put(WsSurface pixels, int32_t replace = WS_NO_IMAGE) {
        const std::lock_guard lock(mutex);
        if (pixels.empty() || (replace != WS_NO_IMAGE && !has(replace)))
            return WS_NO_IMAGE;
        // Without a replacement the image goes to the end. With 3 images, adding gives index 3 and
        // a list of 4, while replacing image 1 leaves the size at 3.
        const auto index = replace == WS_NO_IMAGE ? static_cast<int32_t>(images.size()) : replace;
        images.resize(std::max<size_t>(images.size(), index + 1));
        // A new surface is made instead of writing into the old one, which others may be drawing
        // from. An overlay set from the old one ends with it and doesn't pass to the new.
        images[index] = std::make_shared<const WsSurface>(std::move(pixels));
        return index;
    }

    bool remove(int32_t index) {
        const std::lock_guard lock(mutex);
        // Removing all succeeds on an empty list too.
        if (index == WS_NO_IMAGE)
            images.clear();
        else if (has(index))
            images.erase(images.begin() + index);
        else
            return false;
        return true;
    }

    // An overlay is tied to the picture and not to its index, so it stays the same when removing
    // an earlier image moves the others up.
    bool set_overlay(int32_t index, int32_t number) {
        const std::lock_guard lock(mutex);
        if (!has(index) || number < 1 || number > WS_OVERLAYS)
            return false;
        overlays[number - 1] = images[index];
        return true;
    }

    Image image(int32_t index) {
        const std::lock_guard lock(mutex);
        return has(index) ? images[index] : nullptr;
    }

    Image overlay(int32_t number) {
        const std::lock_guard lock(mutex);
        // Number 0, the default when drawing, means no overlay. The result is also null once the
        // picture has been removed and nobody else holds it.
        return number >= 1 && number <= WS_OVERLAYS ? overlays[number - 1].lock() : nullptr;
    }

    // It never changes, so it is read without the mutex.
    const WsSize size;

private:
    bool has(int32_t index) const { return index >= 0 && index < std::ssize(images); }

    std::mutex mutex; // No other lock is taken while it is held.
    std::vector<Image> images;
    std::array<std::weak_ptr<const WsSurface>, WS_OVERLAYS> overlays; // Each goes with its image.
};

std::shared_ptr<ImageList> find_list(WsImageList list) {
    return ws_find_object<ImageList>(list);
}

} // namespace

WsImageList ws_create_image_list(WsSize image_size) {
    return WsSurface::possible(image_size) ? ws_new_object<ImageList>(image_size) : OS_NO_HANDLE;
}

WsSize ws_image_list_size(WsImageList list) {
    const auto object = find_list(list);
    return object ? object->size : WsSize{};
}

int32_t ws_image_list_count(WsImageList list) {
    const auto object = find_list(list);
    return object ? object->count() : 0;
}

int32_t ws_image_list_add(WsImageList list, WsBitmap bitmap, WsColor mask) {
    WsSurface image = ws_bitmap_pixels(bitmap);
    // The surface is a copy, so the bitmap itself keeps its mask colour.
    image.clear_color(mask);
    return ws_image_list_add(list, image);
}

int32_t ws_image_list_add(WsImageList list, const WsSurface& image) {
    const auto object = find_list(list);
    if (!object)
        return WS_NO_IMAGE;
    const WsSize size = object->size;
    if (image.size() == size)
        return object->put(image);
    // Only a strip of whole images is cut up. In a list of 16 by 16, a bitmap of 48 by 16 gives
    // parts at x = 0, 16 and 32, but one of 40 by 16 is scaled into a single image.
    if (image.size().height != size.height || image.size().width % size.width != 0)
        return object->put(image.scaled(size));
    const int32_t first = object->put(image.part(WsRect::of(size)));
    for (int32_t x = size.width; x < image.size().width; x += size.width)
        object->put(image.part(WsRect::at({x, 0}, size)));
    return first;
}

int32_t ws_image_list_add_icon(WsImageList list, WsIcon icon, int32_t replace) {
    const auto object = find_list(list);
    // A dead icon gives an empty image, which put() refuses, so the image that was to be replaced
    // stays.
    return object ? object->put(ws_icon_image(icon, object->size), replace) : WS_NO_IMAGE;
}

bool ws_image_list_remove(WsImageList list, int32_t index) {
    const auto object = find_list(list);
    return object && object->remove(index);
}

bool ws_image_list_set_overlay(WsImageList list, int32_t index, int32_t overlay) {
    const auto object = find_list(list);
    return object && object->set_overlay(index, overlay);
}

WsSurface ws_image_list_image(WsImageList list, int32_t index) {
    const auto object = find_list(list);
    const Image image = object ? object->image(index) : nullptr;
    return image ? *image : WsSurface();
}

bool ws_image_list_draw(WsImageList list, int32_t index, WsDc dc, WsPoint at, const WsImageStyle& style,
                        int32_t overlay) {
    const auto object = find_list(list);
    const Image image = object ? object->image(index) : nullptr;
    if (!image || !ws_is_dc(dc))
        return false;
    const WsRect to = WsRect::at(ws_within_reach(at), object->size);
    ws_draw_surface(dc, to, *image, style);
    // The overlay goes over the image, in the same place and style. If there is none, the call
    // still succeeds.
    if (const Image above = object->overlay(overlay))
        ws_draw_surface(dc, to, *above, style);
    return true;
}
