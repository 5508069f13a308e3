// Pictures, read from bytes so that files, library entries and blobs take one road: bmp, gif, png, jpg, ico
// and cur. The first bytes tell the type. Anything else, and whatever is damaged or too large, fails to load.
#pragma once

#include "ws/draw/ws_draw.h"

#include <optional>
#include <string_view>

struct WsFrame {
    WsSurface image;
    uint32_t delay_ms = 0; // for which it is shown; 0 in a still picture
    WsSize own_size = {};  // in the file, if the image has been made smaller than that
};

// What a file tells of its picture before any pixel is made.
struct WsPictureOutline {
    WsSize size; // as it is stored, however the camera was held
    size_t frames = 1;

    int64_t pixel_count() const { return int64_t{size.width} * size.height * static_cast<int64_t>(frames); }
};

// Copies share their pixels, and each has a current frame and a size of its own.
class WsPicture {
public:
    static std::optional<WsPicture> from_bytes(std::span<const uint8_t> bytes);
    // A photograph gets only as many pixels as it takes to fill that size in one direction.
    static std::optional<WsPicture> from_bytes(std::span<const uint8_t> bytes, WsSize size);
    // For set_size(size). A photograph gets only as many pixels as the screen can show, which takes far less
    // time, until a size needs the others.
    static std::optional<WsPicture> for_screen(std::span<const uint8_t> bytes, WsSize size);
    static std::optional<WsPicture> from_file(std::u16string_view name); // as shr_picture_bytes finds it
    static std::optional<WsPicture> from_surface(WsSurface image);

    WsSize own_size() const {
        const WsFrame& first = frames->front();
        return first.own_size.empty() ? first.image.size() : first.own_size;
    }
    WsSize size() const { return shown_size; } // in which it is drawn
    void set_size(WsSize size);                // An empty size stands for its own.

    bool has_transparency() const { return transparent; }

    size_t frame_count() const { return frames->size(); }
    size_t frame() const { return current; }
    void set_frame(size_t index) { current = index % frame_count(); }
    void next_frame() { set_frame(current + 1); } // The first follows the last.
    uint32_t delay_ms() const { return (*frames)[current].delay_ms; }
    const WsSurface& image() const { return (*frames)[current].image; } // in its own size, or for the screen

    void draw(WsDc dc, WsPoint at, const WsImageStyle& style = {}) const;

private:
    explicit WsPicture(std::vector<WsFrame> all);
    static std::optional<WsPicture> in_room(std::span<const uint8_t> bytes, WsSize dots);

    std::shared_ptr<const std::vector<WsFrame>> frames;
    std::shared_ptr<const std::vector<uint8_t>> file; // while not all of its pixels are here
    WsSize shown_size;
    size_t current = 0;
    bool transparent = false;
};

// Nothing comes of icons, which hold several pictures, nor of what is no picture.
std::optional<WsPictureOutline> ws_picture_outline(std::span<const uint8_t> bytes);

inline std::span<const uint8_t> ws_bytes_of(std::string_view bytes) {
    return {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()};
}

// --- By name -----------------------------------------------------------------------------------------------

struct ShrPictureRequest {
    std::u16string_view name;                       // Blanks at its end don't count.
    std::span<const std::u16string> libraries = {}; // as for shr_picture_bytes
    WsSize size = {};                               // An empty size keeps the picture's own.
};

// The entry of that name in the first library that has one, else the file that os_application_file finds. The
// libraries are the application's; without any the running executable is looked at.
std::optional<std::string> shr_picture_bytes(std::u16string_view name,
                                             std::span<const std::u16string> libraries);

// Both give null on failure, and else a picture that shr_picture_free ends. The second takes the bytes of a
// picture file in place of the request's name.
WsPicture* shr_picture_load(const ShrPictureRequest& request);
WsPicture* shr_picture_decode(const ShrPictureRequest& request, std::span<const uint8_t> bytes);
void shr_picture_free(WsPicture* picture);
