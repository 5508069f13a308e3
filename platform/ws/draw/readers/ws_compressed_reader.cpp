// PNG, JPEG and GIF files. The graphics module decodes them, but only after a walk through the file's blocks
// has shown that it is whole and how large it is: the decoders would take any size, and make do with half a
// file.
#include "ws/draw/readers/ws_readers.h"
#include "ws/graphics/ws_graphics.h"

namespace {

struct Survey {
    const char* type;
    WsPictureOutline picture;
    size_t unread = 0; // bytes at the end
};

WsSize size_of(uint32_t width, uint32_t height) {
    return {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

std::optional<Survey> survey_png(WsByteReader& reader) {
    std::optional<WsSize> size;
    while (!reader.failed()) {
        const uint64_t length = reader.big_endian(4);
        WsByteReader chunk(reader.take(4 + length + 4)); // A name, the data and a check sum make a chunk.
        if (chunk.take_mark("IEND") && size)
            return Survey{"png", {*size}};
        if (chunk.take_mark("IHDR") && !size) {
            const uint32_t width = chunk.big_endian(4);
            size = size_of(width, chunk.big_endian(4));
        }
    }
    return std::nullopt;
}

std::optional<Survey> survey_jpeg(WsByteReader& reader) {
    enum Marker : uint8_t {
        FIRST_FRAME = 0xC0,
        CODE_TABLES = 0xC4,
        ARITHMETIC_TABLES = 0xCC,
        LAST_FRAME = 0xCF,
        END_OF_IMAGE = 0xD9,
        ESCAPE = 0xFF,
    };
    std::optional<WsSize> size;
    while (!reader.failed()) {
        if (reader.u8() != ESCAPE)
            continue;
        uint8_t marker = reader.u8();
        while (marker == ESCAPE)
            marker = reader.u8();
        if (marker == END_OF_IMAGE)
            return size ? std::optional(Survey{"jpeg", {*size}}) : std::nullopt;
        if (marker < FIRST_FRAME || (marker > LAST_FRAME && marker < END_OF_IMAGE))
            continue; // No segment follows these.
        WsByteReader segment(reader.take(reader.big_endian(2) - 2));
        if (marker <= LAST_FRAME && marker != CODE_TABLES && marker != ARITHMETIC_TABLES && !size) {
            segment.u8();
            const uint32_t height = segment.big_endian(2);
            size = size_of(segment.big_endian(2), height);
        }
    }
    return std::nullopt;
}

std::optional<Survey> survey_gif(WsByteReader& reader) {
    enum Block : uint8_t { EXTENSION = 0x21, IMAGE = 0x2C, TRAILER = 0x3B };
    constexpr uint8_t HAS_PALETTE = 0x80;
    constexpr uint8_t PALETTE_BITS = 0x07;
    const auto skip_palette = [&](uint8_t flags) {
        reader.take(flags & HAS_PALETTE ? 3 * (2 << (flags & PALETTE_BITS)) : 0);
    };

    Survey survey = {"gif", {{reader.u16(), reader.u16()}, 0}};
    size_t behind_first = 0;
    const uint8_t flags = reader.u8();
    reader.take(2);
    skip_palette(flags);
    for (uint8_t block = reader.u8(); block != TRAILER; block = reader.u8()) {
        if (block == IMAGE) {
            reader.take(4);
            if (!WsSurface::possible({reader.u16(), reader.u16()}))
                return std::nullopt;
            skip_palette(reader.u8());
            survey.picture.frames++;
        } else if (block != EXTENSION) {
            return std::nullopt;
        }
        reader.u8(); // This is the extension's kind, or the size of the image's codes.
        while (const uint8_t length = reader.u8())
            reader.take(length);
        if (block == IMAGE && survey.picture.frames == 1)
            behind_first = reader.remaining().size();
        if (block == IMAGE && reader.remaining().empty() && !reader.failed())
            break; // Some writers leave out the trailer.
    }
    if (survey.picture.pixel_count() > WsSurface::MAX_PIXELS) { // Too long a clip stands still.
        survey.picture.frames = 1;
        survey.unread = behind_first;
    }
    return survey;
}

std::optional<Survey> survey_of(std::span<const uint8_t> bytes) {
    WsByteReader reader(bytes);
    if (reader.take_mark("\x89PNG\r\n\x1A\n"))
        return survey_png(reader);
    if (reader.take_mark("\xFF\xD8"))
        return survey_jpeg(reader);
    if (reader.take_mark("GIF87a") || reader.take_mark("GIF89a"))
        return survey_gif(reader);
    return std::nullopt;
}

} // namespace

std::optional<WsPictureOutline> ws_survey_compressed_picture(std::span<const uint8_t> bytes) {
    const std::optional<Survey> survey = survey_of(bytes);
    return survey ? std::optional(survey->picture) : std::nullopt;
}

std::vector<WsFrame> ws_read_compressed_picture(std::span<const uint8_t> bytes, WsSize room) {
    const std::optional<Survey> survey = survey_of(bytes);
    if (!survey || survey->picture.size.empty() || survey->picture.frames == 0)
        return {};
    // A photograph is halved while it is decoded, so that all of its pixels never exist together.
    const bool is_halved = !room.empty() && std::string_view(survey->type) == "jpeg";
    const int64_t most_pixels = WsSurface::MAX_PIXELS * (is_halved ? 2 : 1);
    const int64_t frame_pixels = WsPictureOutline{survey->picture.size}.pixel_count();
    if ((!is_halved && !WsSurface::possible(survey->picture.size)) || frame_pixels > most_pixels ||
        !ws_graphics())
        return {};
    return ws_graphics()->decode(survey->type, bytes.first(bytes.size() - survey->unread),
                                 survey->picture.frames, room);
}
