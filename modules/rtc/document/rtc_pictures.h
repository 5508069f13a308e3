// The pictures of a document. Each is its file: the pixels are a copy that is made when it is painted, and
// only as fine as it is shown. So a document may have any number of them.
#pragma once

#include "ws/draw/ws_picture.h"

#include <list>
#include <memory>
#include <string>

namespace rtc {

constexpr int64_t MOST_PIXELS = 128 << 20; // of files, that are made at a time

struct Picture {
    // Nothing comes of what isn't a whole JPEG or PNG file. Whether that can be shown, only its pixels tell.
    static std::optional<Picture> from_bytes(std::string bytes);
    bool is_jpeg() const;
    void fit(WsSize wanted); // What is 0 follows from the other, or stays.

    std::shared_ptr<const std::string> file; // Copies share it.
    WsPictureOutline outline;
    WsSize size;
};

// Makes PNG of other kinds of pictures. That takes their pixels, so it gives up what claims very many without
// the bytes for them.
class PictureConverter {
public:
    std::string converted(std::string bytes); // empty for what can't be shown

private:
    int64_t left_ = MOST_PIXELS;
};

// Makes the pixels, and keeps those of the pictures that were painted last.
class PicturePixels {
public:
    // Those that it takes to show the picture in that size. Null for one that can't be shown, and in a
    // painting of the screen also for what is left to the next.
    const WsSurface* of(const Picture& picture, WsSize size);

    void begin_painting();
    bool end_painting(); // True if there is more for another one to do.

private:
    struct Kept {
        std::weak_ptr<const std::string> file;
        std::optional<WsPicture> image;
        WsSize size; // up to which it is fine enough
        uint64_t painting;

        const WsSurface* shown() const { return image ? &image->image() : nullptr; }
        int64_t pixel_count() const;
    };
    void drop_oldest();

    std::list<Kept> kept_; // the last ones first
    uint64_t painting_ = 0;
    std::optional<int64_t> left_; // that this painting may still make
    int64_t shown_ = 0;           // of all pictures in this painting, as the files have them
    bool has_left_out_ = false;
    bool is_full_ = false; // What this painting shows is more than can be kept.
};

} // namespace rtc
