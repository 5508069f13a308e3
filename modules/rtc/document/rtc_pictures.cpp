/*
 * Keeps pictures as the bytes of their files and makes pixels of them for painting. Picture takes
 * JPEG and PNG; PictureConverter turns other kinds into PNG beforehand. PicturePixels keeps what
 * it has decoded in a list with the latest use first. Between begin_painting and end_painting it
 * limits how much is decoded, and the end tells whether another painting would bring more; outside
 * of such a pair there is no limit on decoding.
 */
#include "rtc/document/rtc_pictures.h"

#include "rtc/document/rtc_text.h"

namespace rtc {

namespace {

constexpr int64_t MOST_UNSEEN = 32 << 20;            // that are kept while others are painted
constexpr int64_t MOST_ON_SCREEN = 32 * MOST_PIXELS; // of files; no screen full of photographs has more

// The readers of documents disagree on whether to turn a photograph as its camera says, which would change
// its shape. So a document's own copy doesn't say it.
void forget_orientation(std::string& jpeg) {
    // The length is given because the text contains zeros, at which the view would otherwise end.
    constexpr std::string_view NOTES("Exif\0\0", 6);
    constexpr size_t SEGMENT_HEAD = 4; // a marker and the length
    const size_t notes = jpeg.find(NOTES);
    if (notes != std::string::npos && notes >= SEGMENT_HEAD &&
        jpeg.compare(notes - SEGMENT_HEAD, 2, "\xFF\xE1") == 0)
        jpeg[notes] = ' ';
}

bool is_jpeg_file(std::string_view bytes) {
    return bytes.starts_with("\xFF\xD8");
}

bool is_png_file(std::string_view bytes) {
    return bytes.starts_with("\x89PNG");
}

} // namespace

// --- Files -------------------------------------------------------------------------------------------------

std::optional<Picture> Picture::from_bytes(std::string bytes) {
    const std::optional<WsPictureOutline> outline = ws_picture_outline(ws_bytes_of(bytes));
    if (!outline || !(is_jpeg_file(bytes) || is_png_file(bytes)))
        return std::nullopt;
    if (is_jpeg_file(bytes))
        forget_orientation(bytes);
    bytes.shrink_to_fit(); // It is kept for long.
    const WsSize pixels = outline->size;
    const int64_t longest = std::max(pixels.width, pixels.height);
    // Large pictures get a higher density, so that the longer side stays within FARTHEST. If that
    // were 10 inches, 4000 pixels would get 401 to the inch. The 1 makes up for the division
    // rounding down.
    const int32_t density = std::max<int64_t>(WS_DENSITY_DOWN, longest * INCH / FARTHEST + 1);
    return Picture{std::make_shared<const std::string>(std::move(bytes)),
                   *outline,
                   {rescale(pixels.width, density, INCH), rescale(pixels.height, density, INCH)}};
}

bool Picture::is_jpeg() const {
    return is_jpeg_file(*file);
}

void Picture::fit(WsSize wanted) {
    if (wanted.width <= 0 && wanted.height <= 0)
        return;
    // A picture of 400 by 200 that is wanted 100 wide gets a height of 50. Both sides are worked
    // out before size changes, and the lower bound of 1 prevents a division by 0.
    const int32_t width =
        wanted.width > 0 ? wanted.width : rescale(size.width, std::max(size.height, 1), wanted.height);
    const int32_t height =
        wanted.height > 0 ? wanted.height : rescale(size.height, std::max(size.width, 1), wanted.width);
    size = {std::clamp(width, 1, FARTHEST), std::clamp(height, 1, FARTHEST)};
}

std::string PictureConverter::converted(std::string bytes) {
    constexpr std::string_view ICON("\0\0", 2);
    constexpr int64_t LARGEST_ICON = 1 << 20;
    constexpr int64_t PIXELS_IN_BYTE = 8; // at most, in a file that isn't compressed
    if (is_jpeg_file(bytes) || is_png_file(bytes))
        return bytes;
    const std::optional<WsPictureOutline> outline = ws_picture_outline(ws_bytes_of(bytes));
    const int64_t claimed = outline ? outline->pixel_count() : LARGEST_ICON;
    // Just the pixels beyond what the bytes could hold are counted: 1,000,000 claimed by 100,000
    // bytes count as 200,000. What has no outline is taken to claim LARGEST_ICON.
    const int64_t count = std::max<int64_t>(claimed - PIXELS_IN_BYTE * std::ssize(bytes), 0);
    if ((!outline && !bytes.starts_with(ICON)) || count > left_)
        return "";
    // Taken off before decoding, so a file that then fails has still used its share. The rest
    // serves all later calls on this converter.
    left_ -= count;
    const std::optional<WsPicture> image = WsPicture::from_bytes(ws_bytes_of(bytes));
    return image ? ws_encode_png(image->image()) : "";
}

// --- Pixels ------------------------------------------------------------------------------------------------

int64_t PicturePixels::Kept::pixel_count() const {
    return image ? WsPictureOutline{image->image().size()}.pixel_count() : 0;
}

void PicturePixels::begin_painting() {
    painting_++;
    left_ = MOST_PIXELS;
    shown_ = 0;
    has_left_out_ = is_full_ = false;
    std::erase_if(kept_, [](const Kept& one) { return one.file.expired(); });
}

bool PicturePixels::end_painting() {
    left_.reset();
    // If what is shown can't all be kept, another painting would have to drop some of it again and
    // would never finish, so none is asked for.
    return has_left_out_ && !is_full_ && shown_ <= MOST_ON_SCREEN;
}

const WsSurface* PicturePixels::of(const Picture& picture, WsSize size) {
    const int64_t count = std::min(picture.outline.pixel_count(), MOST_PIXELS); // Each painting makes one.
    // Two pointers are the same file if neither comes before the other by owner. Unlike an
    // address, that can't be mistaken for a newer file in the same place. Pixels kept for a larger
    // size serve a smaller one too.
    const auto known = std::ranges::find_if(kept_, [&](const Kept& one) {
        return !one.file.owner_before(picture.file) && !picture.file.owner_before(one.file) &&
               one.size.width >= size.width && one.size.height >= size.height;
    });
    if (known != kept_.end()) {
        kept_.splice(kept_.begin(), kept_, known);
        known->painting = painting_;
        shown_ += count;
        return known->shown();
    }
    // The count is capped at MOST_PIXELS, so the first picture to be made in a painting fits,
    // however large.
    if (left_ && count > *left_) {
        has_left_out_ = true;
        return nullptr;
    }
    if (left_)
        *left_ -= count;
    shown_ += count;
    // The decoder fills a room in one direction, so that of a squeezed picture has the picture's own shape.
    const WsSize own = picture.outline.size;
    // A picture of 400 by 200 shown as 100 by 100 gets a room of 200 by 100.
    const WsSize room = {std::max(size.width, rescale(own.width, own.height, size.height)),
                         std::max(size.height, rescale(own.height, own.width, size.width))};
    // A file that can't be decoded is kept as well, without an image, so that it isn't tried again
    // each time.
    kept_.push_front(
        {picture.file, WsPicture::from_bytes(ws_bytes_of(*picture.file), room), size, painting_});
    drop_oldest();
    return kept_.front().shown();
}

void PicturePixels::drop_oldest() {
    // The newest stays whatever its size. The count runs on over dropped ones, so older pictures
    // must fit behind all newer ones: within MOST_PIXELS if this painting shows them, else within
    // MOST_UNSEEN.
    int64_t count = kept_.front().pixel_count();
    for (auto one = std::next(kept_.begin()); one != kept_.end();) {
        const bool is_seen = left_ && one->painting == painting_;
        count += one->pixel_count();
        const bool stays = count <= (is_seen ? MOST_PIXELS : MOST_UNSEEN);
        is_full_ |= is_seen && !stays;
        one = stays ? std::next(one) : kept_.erase(one);
    }
}

} // namespace rtc
