// Pictures, read from bytes so that files, library entries and blobs take one road: bmp, gif, png, jpg, ico
// and cur. The first bytes tell the type. Anything else, and whatever is damaged or too large, fails to load.
#pragma once

#include "ws/draw/ws_draw.h"

#include <optional>
#include <string_view>

struct WsFrame {
    WsSurface image;
    uint32_t delay_ms = 0; // for which it is shown; 0 in a still picture
};

// Copies share their pixels, and each has a current frame and a size of its own.
class WsPicture {
public:
    static std::optional<WsPicture> from_bytes(std::span<const uint8_t> bytes);
    static std::optional<WsPicture> from_file(std::u16string_view path);
    static std::optional<WsPicture> from_surface(WsSurface image);

    WsSize own_size() const { return frames->front().image.size(); }
    WsSize size() const { return shown_size; } // in which it is drawn
    void set_size(WsSize size);                // An empty size stands for its own.

    bool has_transparency() const { return transparent; }

    size_t frame_count() const { return frames->size(); }
    size_t frame() const { return current; }
    void set_frame(size_t index) { current = index % frame_count(); }
    void next_frame() { set_frame(current + 1); } // The first follows the last.
    uint32_t delay_ms() const { return (*frames)[current].delay_ms; }
    const WsSurface& image() const { return (*frames)[current].image; } // in its own size

    void draw(WsDc dc, WsPoint at, const WsImageStyle& style = {}) const;

private:
    explicit WsPicture(std::vector<WsFrame> all);

    std::shared_ptr<const std::vector<WsFrame>> frames;
    WsSize shown_size;
    size_t current = 0;
    bool transparent = false;
};
