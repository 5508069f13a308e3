// Icon and cursor files: a directory, and for each of its entries a bitmap with a mask, or a PNG file.
#include "ws/draw/readers/ws_readers.h"

namespace {

enum FileKind : uint16_t { ICON_FILE = 1, CURSOR_FILE = 2 };

constexpr uint32_t MOST_ENTRIES = 64;
constexpr int32_t LARGEST_SIDE = 1024;

WsSurface read_image(std::span<const uint8_t> bytes) {
    if (!WsByteReader(bytes).take_mark("\x89PNG"))
        return ws_read_icon_bitmap(bytes);
    const std::optional<WsPictureOutline> outline = ws_survey_compressed_picture(bytes);
    if (!outline || std::max(outline->size.width, outline->size.height) > LARGEST_SIDE)
        return {};
    std::vector<WsFrame> frames = ws_read_compressed_picture(bytes);
    return frames.empty() ? WsSurface() : std::move(frames.front().image);
}

} // namespace

std::vector<WsIconImage> ws_read_icon_file(std::span<const uint8_t> bytes) {
    WsByteReader directory(bytes);
    const uint16_t reserved = directory.u16();
    const uint16_t kind = directory.u16();
    const uint16_t count = directory.u16();
    if (reserved != 0 || (kind != ICON_FILE && kind != CURSOR_FILE) || count > MOST_ENTRIES)
        return {};

    std::vector<WsIconImage> images;
    std::vector<uint32_t> qualities;
    for (uint16_t i = 0; i < count; i++) {
        directory.take(4); // The image tells its size better than these bytes, in which 0 stands for 256.
        const WsPoint hot_spot = {directory.u16(), directory.u16()};
        const uint32_t length = directory.u32();
        WsByteReader file(bytes);
        file.take(directory.u32());
        WsIconImage entry = {read_image(file.take(length)), kind == CURSOR_FILE ? hot_spot : WsPoint{}};
        const WsSize size = entry.image.size();
        if (directory.failed() || size.empty() || std::max(size.width, size.height) > LARGEST_SIDE)
            return {};

        // An icon's entry has the bits of a pixel where a cursor's has the hot spot's row.
        const uint32_t quality =
            kind == ICON_FILE && hot_spot.y != 0 ? hot_spot.y : length / size.width / size.height;
        const size_t same =
            std::ranges::find(images, size, [](auto& other) { return other.image.size(); }) - images.begin();
        if (same == images.size()) {
            images.push_back(std::move(entry));
            qualities.push_back(quality);
        } else if (quality > qualities[same]) {
            images[same] = std::move(entry);
            qualities[same] = quality;
        }
    }
    return images;
}

const WsIconImage& ws_best_icon_image(std::span<const WsIconImage> images, WsSize wanted) {
    return *std::ranges::min_element(images, {}, [&](const WsIconImage& entry) {
        const int64_t spare = int64_t{entry.image.size().width} - wanted.width;
        return std::pair(spare < 0, std::abs(spare));
    });
}
