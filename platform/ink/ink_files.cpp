/*
 * Turns strokes into bytes and back, and pictures into files. On saving, the strokes are
 * serialized; for a GIF they are also drawn, and the serialized bytes travel in a comment of that
 * file, before base64 is laid over either. Loading peels these layers off in the opposite order,
 * so both directions must agree on the marks and on the place of the comment. Nothing is kept
 * between calls.
 */
#include "ink/ink_files.h"

#include "shr/text/shr_base64.h"
#include "ws/draw/ws_bitmap_file.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_byte_reader.h"

namespace {

constexpr std::string_view INK_MARK = "KXINK1";
// No packed step starts with this byte, which is -128 as a signed number, because steps stop at
// 127 either way. The reader can therefore tell a far point by its first byte.
constexpr uint8_t FAR_POINT = 0x80;

std::string two_numbers(int32_t first, int32_t second) {
    return ws_little_endian(first, 2) + ws_little_endian(second, 2);
}

// --- Strokes -----------------------------------------------------------------------------------------------

std::string serialized(const InkStrokes& strokes, bool packed) {
    std::string bytes = std::string(INK_MARK) + char{packed} + ws_little_endian(strokes.size(), 4);
    for (const auto& [pen, points, selected] : strokes) {
        bytes += ws_little_endian(pen.color, 4) + two_numbers(pen.width, pen.height) +
                 char(pen.transparency) + char(pen.tip) + char{pen.antialiased} +
                 ws_little_endian(points.size(), 4);
        WsPoint before;
        for (const WsPoint point : points) {
            const WsPoint step = point - std::exchange(before, point);
            // Going from 100, 100 to 103, 98 takes the bytes 03 FE. Going to 300, 100 instead is a
            // step of 200, so the point is written whole as 80 2C 01 64 00.
            if (packed && std::abs(step.x) <= INT8_MAX && std::abs(step.y) <= INT8_MAX)
                bytes += {char(step.x), char(step.y)};
            else
                bytes += std::string(packed, char(FAR_POINT)) + two_numbers(point.x, point.y);
        }
    }
    return bytes;
}

InkStroke read_stroke(WsByteReader& in, bool packed) {
    constexpr WsColor COLOR_BITS = 0xFFFFFF;
    InkStroke stroke = {{in.u32() & COLOR_BITS, in.u16(), in.u16(), in.u8(),
                         in.u8() ? InkTip::Rectangle : InkTip::Ball, in.u8() != 0},
                        {}};
    WsPoint point;
    for (uint32_t count = in.u32(); count && !in.failed(); --count) {
        const uint8_t first = packed ? in.u8() : FAR_POINT;
        // The casts bring back the sign: -5 is stored as FB FF, read as 65531 and turned into -5
        // again.
        stroke.extend_to(first == FAR_POINT ? WsPoint{int16_t(in.u16()), int16_t(in.u16())}
                                            : point + WsPoint{int8_t(first), int8_t(in.u8())});
        point = stroke.points.back();
    }
    return stroke;
}

std::optional<InkStrokes> read_strokes(std::string_view bytes) {
    WsByteReader in(bytes);
    if (!in.take_mark(INK_MARK))
        return std::nullopt;
    const bool packed = in.u8();
    InkStrokes strokes;
    for (uint32_t count = in.u32(); count; --count) {
        // Drawing and hit testing take the first point without asking, so a stroke with no points
        // is refused. That also stops a count of strokes that is too high, since after a failed
        // read the next stroke gets no points.
        if (strokes.emplace_back(read_stroke(in, packed)).points.empty())
            return std::nullopt;
    }
    return in.failed() ? std::nullopt : std::optional(std::move(strokes));
}

// --- Pictures ----------------------------------------------------------------------------------------------

constexpr std::string_view GIF_MARK = "GIF89a", GIF_COMMENT = "\x21\xFE";
constexpr uint32_t GIF_COLORS = 256;
constexpr uint32_t BYTE_BITS = 8;
constexpr size_t GIF_SCREEN_BYTES = 7 + 3 * GIF_COLORS; // from the mark to the end of the palette

std::string gif_blocks(std::string_view bytes) {
    std::string blocks;
    // 600 bytes become blocks of 255, 255 and 90, and the zero byte after the loop ends the list.
    for (size_t at = 0; at < bytes.size(); at += UINT8_MAX) {
        const std::string_view block = bytes.substr(at, UINT8_MAX);
        blocks += char(block.size()) + std::string(block);
    }
    return blocks + '\0';
}

// Its palette has six levels of each primary colour. Every pixel has a code of its own, and the decoder's
// table is cleared before it would need longer codes.
std::string gif_file(const WsSurface& picture, std::string_view comment = {}) {
    constexpr uint32_t LEVELS = 6, STEP = UINT8_MAX / (LEVELS - 1);
    // After a clear the next free code is 258, and each pixel but the first adds one. 250 pixels
    // fill the table up to 506, so nine bits, which reach 511, stay enough.
    constexpr uint32_t CODE_BITS = 9, CLEAR = GIF_COLORS, END = CLEAR + 1, RUN = 250;
    constexpr char HAS_PALETTE = char(0xF7), IMAGE = ',', TRAILER = ';';
    const std::string size = two_numbers(picture.size().width, picture.size().height);
    std::string file = std::string(GIF_MARK) + size + HAS_PALETTE + '\0' + '\0';
    for (uint32_t index = 0; index < GIF_COLORS; ++index)
        file += {char(index / LEVELS / LEVELS % LEVELS * STEP), char(index / LEVELS % LEVELS * STEP),
                 char(index % LEVELS * STEP)};
    if (!comment.empty())
        file += std::string(GIF_COMMENT) + gif_blocks(comment);

    std::string codes;
    uint32_t bits = 0, count = 0, written = 0;
    const auto put = [&](uint32_t code) {
        bits |= code << count;
        for (count += CODE_BITS; count >= BYTE_BITS; count -= BYTE_BITS)
            codes += char(std::exchange(bits, bits >> BYTE_BITS));
    };
    // Rounds to the nearest level: 100 gives 125 / 51 = 2, which the palette shows as 102. White
    // gives 5, 5, 5 and so the index 215; the palette entries above that repeat earlier ones.
    const auto level = [](uint32_t part) {
        return (part + STEP / 2) / STEP;
    };
    for (const WsPixel pixel : picture.pixels()) {
        if (written++ % RUN == 0)
            put(CLEAR);
        const WsColor color = ws_pixel_color(pixel);
        put((level(ws_red(color)) * LEVELS + level(ws_green(color))) * LEVELS + level(ws_blue(color)));
    }
    put(END);
    return file + IMAGE + two_numbers(0, 0) + size + '\0' + char{BYTE_BITS} + gif_blocks(codes + char(bits)) +
           TRAILER;
}

std::optional<std::string> gif_comment(std::string_view file) {
    WsByteReader in(file);
    // Only a comment directly after the palette is found, which is where gif_file puts it.
    if (!in.take_mark(GIF_MARK) || in.take(GIF_SCREEN_BYTES).empty() || !in.take_mark(GIF_COMMENT))
        return std::nullopt;
    std::string comment;
    while (const uint8_t size = in.u8())
        comment += in.take_bytes(size);
    return comment;
}

WsSurface picture_of(const InkStrokes& strokes) {
    constexpr int32_t LONGEST_SIDE = 4096;
    WsRect area = strokes.empty() ? WsRect::of({1, 1}) : WsRect{};
    for (const InkStroke& stroke : strokes)
        area = area.united(stroke.bounds());
    // A side over 4096 pixels is cut at the right or the bottom of the picture. The ink in the
    // comment stays whole.
    area = area.intersected(WsRect::at(area.origin(), {LONGEST_SIDE, LONGEST_SIDE}));
    const WsOffscreen page(area.size());
    ws_set_viewport_origin(page.dc(), -area.origin());
    ws_fill_color(page.dc(), area, ws_hex_color(0xFFFFFF));
    ink_draw(page.dc(), strokes);
    return page.surface();
}

} // namespace

std::string ink_save(const InkStrokes& strokes, InkFormat format, InkCompression compression) {
    std::string bytes = serialized(strokes, compression != InkCompression::None);
    if (format == InkFormat::Gif || format == InkFormat::GifBase64)
        bytes = gif_file(picture_of(strokes), bytes);
    return format == InkFormat::SerializedBase64 || format == InkFormat::GifBase64 ? shr_to_base64(bytes)
                                                                                   : bytes;
}

std::optional<InkStrokes> ink_load(std::string_view bytes) {
    const std::string plain = bytes.starts_with(INK_MARK) || bytes.starts_with(GIF_MARK)
                                  ? std::string(bytes)
                                  : shr_from_base64(bytes);
    // A GIF file without ink goes on as it is and fails on the ink mark.
    return read_strokes(gif_comment(plain).value_or(plain));
}

std::string ink_picture_file(const WsSurface& picture, int32_t format) {
    constexpr int32_t BMP = 0, GIF = 2;
    if (picture.empty())
        return {};
    return format == BMP   ? ws_encode_bmp(picture)
           : format == GIF ? gif_file(picture)
                           : ws_encode_png(picture);
}
