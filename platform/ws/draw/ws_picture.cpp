/*
 * Finds the bytes of a picture by name, decodes them and keeps the frames for drawing. Every
 * decoded picture goes through in_room, which tries the formats in turn, and the private
 * constructor then shares the frames as constant data between copies. A picture made for the
 * screen may hold fewer pixels than its file; it then keeps the file's bytes until set_size asks
 * for more.
 */
#include "ws/draw/ws_picture.h"

#include "os/os_application.h"
#include "os/os_file.h"
#include "os/os_module.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"
#include "ws/draw/readers/ws_readers.h"
#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_screen.h"

namespace {

constexpr int64_t LONGEST_FILE = 2 * WsSurface::MAX_PIXELS * sizeof(WsPixel);

std::optional<std::string> file_bytes(std::u16string_view path) {
    OsFile file;
    std::string bytes;
    // The size is checked before reading, so an oversized file is turned down without taking
    // memory for its contents.
    if (file.open(os_application_file(shr_to_utf8(path)), OS_READ) != OsError::None || file.is_stream() ||
        file.size() > LONGEST_FILE || !file.read(bytes))
        return std::nullopt;
    return bytes;
}

std::optional<std::string> entry_bytes(const std::u16string& path, const std::u16string& name) {
    const std::unique_ptr<ShrLibrary, decltype(&shr_lib_close)> library(
        shr_lib_open(path.c_str(), ShrLibMode::Read), shr_lib_close);
    if (!library || shr_lib_open_entry(library.get(), name.c_str(), ShrLibMode::Read, nullptr) != 0)
        return std::nullopt;
    const auto bytes = shr_lib_entry_bytes(library.get());
    // The bytes are copied because the library is closed on return.
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// The program itself, when it is an executable that holds a library.
std::span<const std::u16string> own_library() {
    static const std::u16string program = os_program_path();
    static const bool is_library = shr_lib_exists(program.c_str());
    // The flag serves as the length: the span holds one name or none. Both values are worked out
    // once and last as long as the program, so the span stays valid.
    return {&program, is_library};
}

} // namespace

// There must be at least one frame, since own_size looks at the first. frames is declared before
// shown_size and is therefore ready when own_size runs.
WsPicture::WsPicture(std::vector<WsFrame> all)
    : frames(std::make_shared<const std::vector<WsFrame>>(std::move(all))), shown_size(own_size()),
      transparent(std::ranges::any_of(*frames, &WsSurface::has_transparency, &WsFrame::image)) {}

std::optional<WsPicture> WsPicture::in_room(std::span<const uint8_t> bytes, WsSize dots) {
    // Only this reader is told the room; empty dots set no limit. Of an icon file a single image
    // is kept, the best one for WS_ICON_SIZE.
    if (std::vector<WsFrame> all = ws_read_compressed_picture(bytes, dots); !all.empty())
        return WsPicture(std::move(all));
    if (const std::vector<WsIconImage> images = ws_read_icon_file(bytes); !images.empty())
        return from_surface(ws_best_icon_image(images, WS_ICON_SIZE).image);
    return from_surface(ws_read_bitmap_file(bytes));
}

std::optional<WsPicture> WsPicture::from_bytes(std::span<const uint8_t> bytes) {
    return in_room(bytes, {});
}

std::optional<WsPicture> WsPicture::from_bytes(std::span<const uint8_t> bytes, WsSize size) {
    return in_room(bytes, ws_screen_scale().to_dots(size));
}

std::optional<WsPicture> WsPicture::for_screen(std::span<const uint8_t> bytes, WsSize size) {
    std::optional<WsPicture> picture = size.empty() ? from_bytes(bytes) : from_bytes(bytes, ws_screen_size());
    if (!picture)
        return std::nullopt;
    // Differing sizes mean that the image was reduced. The caller's bytes may not outlive this
    // call, so the picture takes a copy, and it does so before set_size, which may need it at
    // once.
    if (picture->own_size() != picture->image().size())
        picture->file = std::make_shared<const std::vector<uint8_t>>(bytes.begin(), bytes.end());
    picture->set_size(size);
    return picture;
}

std::optional<WsPicture> WsPicture::from_file(std::u16string_view name) {
    return from_bytes(ws_bytes_of(shr_picture_bytes(name, {}).value_or("")));
}

std::optional<WsPicture> WsPicture::from_surface(WsSurface image) {
    if (image.empty())
        return std::nullopt;
    // The frame is moved in by push_back because an initializer list would copy its pixels.
    std::vector<WsFrame> all;
    all.push_back({std::move(image)});
    return WsPicture(std::move(all));
}

std::optional<WsPictureOutline> ws_picture_outline(std::span<const uint8_t> bytes) {
    std::optional<WsPictureOutline> outline = ws_survey_compressed_picture(bytes);
    if (!outline)
        outline = {ws_bitmap_file_size(bytes)};
    return outline->size.empty() || outline->frames == 0 ? std::nullopt : outline;
}

void WsPicture::set_size(WsSize size) {
    shown_size = size.empty() ? own_size()
                              : WsSize{std::min(size.width, WS_FARTHEST), std::min(size.height, WS_FARTHEST)};
    if (!file)
        return;
    const WsSize dots = ws_screen_scale().to_dots(shown_size), present = image().size();
    // One direction that is too small is enough to load again: an image of 1500 by 1000 dots won't
    // do for 1600 by 900.
    if (dots.width <= present.width && dots.height <= present.height)
        return;
    // The exchange gives up the stored bytes whatever comes of it, so this is tried once. If
    // decoding fails, the reduced frames stay. Copies made earlier keep their own frames and
    // bytes.
    if (const std::optional<WsPicture> whole = from_bytes(*std::exchange(file, nullptr)))
        frames = whole->frames;
}

void WsPicture::draw(WsDc dc, WsPoint at, const WsImageStyle& style) const {
    ws_draw_surface(dc, WsRect::at(ws_within_reach(at), shown_size), image(), style);
}

std::optional<std::string> shr_picture_bytes(std::u16string_view name,
                                             std::span<const std::u16string> libraries) {
    // For a name of nothing but blanks the search gives npos, and adding 1 wraps to 0, which
    // leaves an empty name.
    const std::u16string trimmed(name.substr(0, name.find_last_not_of(u' ') + 1));
    std::u16string with_slashes = trimmed;
    std::ranges::replace(with_slashes, u'\\', u'/');
    for (const std::u16string& library : libraries.empty() ? own_library() : libraries) {
        std::optional<std::string> bytes = entry_bytes(library, trimmed);
        // Both spellings are tried in one library before the next is opened, so the order of the
        // libraries counts for more than the kind of slash.
        if (!bytes && with_slashes != trimmed)
            bytes = entry_bytes(library, with_slashes);
        if (bytes)
            return bytes;
    }
    return file_bytes(trimmed);
}

WsPicture* shr_picture_load(const ShrPictureRequest& request) {
    // The string with the bytes is a temporary that lives to the end of this statement, by which
    // time decoding is done.
    return shr_picture_decode(request,
                              ws_bytes_of(shr_picture_bytes(request.name, request.libraries).value_or("")));
}

WsPicture* shr_picture_decode(const ShrPictureRequest& request, std::span<const uint8_t> bytes) {
    std::optional<WsPicture> picture = WsPicture::from_bytes(bytes);
    if (!picture)
        return nullptr;
    picture->set_size(request.size);
    // The caller owns the result and must hand it to shr_picture_free.
    return new WsPicture(std::move(*picture));
}

void shr_picture_free(WsPicture* picture) {
    delete picture;
}
