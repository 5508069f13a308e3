// Bitmaps without compression or with run lengths: a header, a palette or colour masks, and rows that are
// padded to four bytes and, unless the height is negative, run from the bottom up.
#include "ws/draw/readers/ws_readers.h"

#include <array>
#include <bit>

namespace {

// The header begins with its own length, which alone tells its layout: 12 has 16-bit sizes and
// three-byte palette entries, 40 and more the longer fields.
constexpr uint32_t SHORT_HEADER_SIZE = 12;
constexpr uint32_t PLAIN_HEADER_SIZE = 40;
constexpr uint32_t HEADER_SIZE_WITH_ALPHA = 56;
constexpr uint32_t MOST_PALETTE_BITS = 8;

enum Compression : uint32_t { NONE = 0, RUNS_OF_BYTES = 1, RUNS_OF_NIBBLES = 2, COLOR_MASKS = 3 };

struct Header {
    WsSize size;
    bool top_down = false;
    uint32_t bits = 0;
    uint32_t compression = NONE;
    uint32_t red = 0, green = 0, blue = 0, alpha = 0; // masks
    // With 256 entries, a sample of up to 8 bits is a valid index however few colours the file
    // brings.
    std::array<WsPixel, 1 << MOST_PALETTE_BITS> palette;

    // Turns a row's place in the data into its place in the picture: of 3 rows stored from the
    // bottom up, row 0 goes to 2.
    int32_t row_of(int32_t stored) const { return top_down ? stored : size.height - 1 - stored; }
};

// Rounds up to whole groups of 32 bits: 3 pixels of 24 bits take 72 bits, so (72 + 31) / 32 * 4 =
// 12 bytes.
uint64_t row_bytes(int32_t width, uint32_t bits) {
    return (uint64_t{bits} * width + 31) / 32 * 4;
}

// The decoders rely on these pairs: samples below 8 bits never cross a byte, and run lengths have
// 4 or 8 bits.
bool is_supported(uint32_t bits, uint32_t compression) {
    switch (compression) {
    case NONE: return bits == 1 || bits == 4 || bits == 8 || bits == 16 || bits == 24 || bits == 32;
    case RUNS_OF_BYTES: return bits == 8;
    case RUNS_OF_NIBBLES: return bits == 4;
    case COLOR_MASKS: return bits == 16 || bits == 32;
    default: return false;
    }
}

void read_masks(Header& header, WsByteReader& from, bool with_alpha) {
    header.red = from.u32();
    header.green = from.u32();
    header.blue = from.u32();
    header.alpha = with_alpha ? from.u32() : 0;
}

// Without masks in the file, 16 bits hold five for each colour (0x7C00, 0x03E0, 0x001F) and the
// top bit goes unused. Alpha stays 0, which means opaque.
void assume_masks(Header& header) {
    const uint32_t width = header.bits == 16 ? 5 : 8;
    header.blue = (1u << width) - 1;
    header.green = header.blue << width;
    header.red = header.green << width;
}

// Reads all that comes before the rows.
std::optional<Header> read_header(WsByteReader& reader) {
    const uint32_t length = reader.u32();
    const bool is_short = length == SHORT_HEADER_SIZE;
    // This also keeps the subtraction below from wrapping round for a length under 4.
    if (!is_short && length < PLAIN_HEADER_SIZE)
        return std::nullopt;
    // The header's rest gets a reader of its own, so fields that aren't known here are skipped and
    // `reader` already stands behind the header.
    WsByteReader fields(reader.take(length - sizeof length));
    Header header;
    const int32_t width = is_short ? fields.u16() : fields.u32();
    const int32_t height = is_short ? fields.u16() : fields.u32();
    // INT32_MIN has no positive counterpart, so std::abs must not see it.
    header.size = {width, height == INT32_MIN ? 0 : std::abs(height)};
    header.top_down = height < 0;
    fields.u16(); // The number of planes says nothing.
    header.bits = fields.u16();
    uint32_t colors = 0;
    if (!is_short) {
        header.compression = fields.u32();
        fields.take(12); // The size of the rows and the densities aren't needed.
        colors = fields.u32();
        fields.u32();
    }
    if (!is_supported(header.bits, header.compression) || colors > header.palette.size())
        return std::nullopt;

    // A header of 40 bytes has its masks behind it, before the palette. A longer one holds them at
    // offset 40, just where `fields` has arrived, and the fourth mask ends at 56.
    if (header.compression == COLOR_MASKS)
        read_masks(header, length == PLAIN_HEADER_SIZE ? reader : fields, length >= HEADER_SIZE_WITH_ALPHA);
    else
        assume_masks(header);

    // A count of 0 means a full palette, 16 colours for 4 bits. Deeper pictures may bring a
    // palette as well, which is read only to get past it.
    if (colors == 0 && header.bits <= MOST_PALETTE_BITS)
        colors = 1u << header.bits;
    // Indices beyond the stored colours show black.
    header.palette.fill(WS_BLACK_PIXEL);
    for (WsPixel& entry : std::span(header.palette).first(colors))
        entry |= reader.little_endian(is_short ? 3 : 4);
    // The reads above go unchecked, so a header or palette that is cut short is noticed here,
    // before anything is made in that size.
    if (reader.failed() || fields.failed() || !WsSurface::possible(header.size))
        return std::nullopt;
    return header;
}

// The leftmost pixel is in a byte's highest bits: with 4 bits, x = 0 shifts by 4 and x = 1 by 0.
// Larger samples are whole bytes, the lowest first.
uint32_t sample_at(std::span<const uint8_t> row, int32_t x, uint32_t bits) {
    const size_t first_bit = size_t{bits} * x;
    if (bits < 8)
        return row[first_bit / 8] >> (8 - bits - first_bit % 8) & ((1u << bits) - 1);
    return WsByteReader(row.subspan(first_bit / 8)).little_endian(bits / 8);
}

// Dividing by the mask scales to 0..255 without a shift: 0x4000 under 0x7C00 gives 131. The
// product needs 64 bits for a mask in the top byte.
uint8_t masked(uint32_t sample, uint32_t mask) {
    return mask == 0 ? 0 : uint64_t{sample & mask} * 255 / mask;
}

// An alpha that is 0 everywhere was never meant as one.
WsSurface read_rows(const Header& header, WsByteReader& reader) {
    const uint64_t stride = row_bytes(header.size.width, header.bits);
    const std::span<const uint8_t> rows = reader.take(stride * header.size.height);
    if (reader.failed())
        return {};
    const auto sample = [&](int32_t x, int32_t y) {
        return sample_at(rows.subspan(stride * y, stride), x, header.bits);
    };
    // The whole picture may have to be searched before the first pixel is converted, since the
    // answer decides how opaque each one is.
    bool has_alpha = false;
    for (int32_t y = 0; header.alpha != 0 && y < header.size.height && !has_alpha; y++) {
        for (int32_t x = 0; x < header.size.width; x++)
            has_alpha = has_alpha || (sample(x, y) & header.alpha);
    }

    const auto direct = [&](uint32_t value) {
        const WsColor color =
            ws_rgb(masked(value, header.red), masked(value, header.green), masked(value, header.blue));
        return ws_faded(ws_pixel(color), has_alpha ? masked(value, header.alpha) : WS_OPAQUE);
    };
    WsSurface image(header.size);
    for (int32_t y = 0; y < header.size.height; y++) {
        WsPixel* out = image.row(header.row_of(y));
        for (int32_t x = 0; x < header.size.width; x++)
            out[x] = header.bits <= MOST_PALETTE_BITS ? header.palette[sample(x, y)] : direct(sample(x, y));
    }
    return image;
}

// Pairs of a count and a value. A count of 0 escapes: to the end of the row or of the picture, to a jump, or
// to so many pixels as they stand, padded to two bytes.
WsSurface read_runs(const Header& header, WsByteReader& reader) {
    // Values from 3 on are no escapes but the number of pixels that follow as they stand.
    enum Escape : uint8_t { END_OF_ROW, END_OF_PICTURE, JUMP };
    // Pixels that a jump or an early end of a row leaves out keep the palette's first colour.
    WsSurface image(header.size, header.palette[0]);
    int64_t x = 0;
    int64_t y = 0;
    // A run past the edge is cut off there and doesn't go on in the next row, but x still counts
    // it.
    const auto put = [&](uint32_t index) {
        if (x < header.size.width && y < header.size.height)
            image.row(header.row_of(y))[x] = header.palette[index];
        x++;
    };
    while (true) {
        const uint8_t count = reader.u8();
        const uint8_t value = reader.u8();
        // Only the escape for the picture's end yields an image; data that stops before it yields
        // an empty surface.
        if (reader.failed())
            return {};
        if (count > 0) {
            // With 4 bits the value holds two pixels that take turns: a count of 3 and 0x12 give
            // 1, 2, 1.
            for (int32_t i = 0; i < count; i++)
                put(sample_at({&value, 1}, i % (8 / header.bits), header.bits));
        } else if (value == END_OF_PICTURE) {
            return image;
        } else if (value == END_OF_ROW) {
            x = 0;
            y++;
        } else if (value == JUMP) {
            // The jump is relative, and y counts stored rows, so it leads upwards in a picture
            // stored from the bottom up.
            x += reader.u8();
            y += reader.u8();
        } else {
            // Five pixels of 4 bits are 20 bits, so (20 + 15) / 16 * 2 = 4 bytes are taken, though
            // three hold them all.
            const std::span<const uint8_t> literal = reader.take((value * header.bits + 15) / 16 * 2);
            for (int32_t i = 0; i < value && !reader.failed(); i++)
                put(sample_at(literal, i, header.bits));
        }
    }
}

bool is_in_runs(const Header& header) {
    return header.compression == RUNS_OF_BYTES || header.compression == RUNS_OF_NIBBLES;
}

// Goes on to where the rows begin.
std::optional<Header> read_file_header(WsByteReader& reader) {
    // The offset of the rows counts from the file's start, which this copy remembers.
    const WsByteReader file = reader;
    if (!reader.take_mark("BM"))
        return std::nullopt;
    reader.take(8); // Many writers get the file's length wrong.
    const uint32_t rows_offset = reader.u32();
    std::optional<Header> header = read_header(reader);
    // With an offset of 0 the rows are taken to follow the header and palette directly.
    if (rows_offset != 0) {
        reader = file;
        reader.take(rows_offset);
    }
    return header;
}

WsSurface read_pixels(const Header& header, WsByteReader& reader) {
    return is_in_runs(header) ? read_runs(header, reader) : read_rows(header, reader);
}

} // namespace

WsSurface ws_read_bitmap_file(std::span<const uint8_t> bytes) {
    WsByteReader reader(bytes);
    const std::optional<Header> header = read_file_header(reader);
    return header ? read_pixels(*header, reader) : WsSurface();
}

// Tells the size without decoding. Plain rows must all be there; for run lengths the header alone
// decides, since only decoding shows whether they are complete.
WsSize ws_bitmap_file_size(std::span<const uint8_t> bytes) {
    WsByteReader reader(bytes);
    const std::optional<Header> header = read_file_header(reader);
    if (!header ||
        (!is_in_runs(*header) &&
         reader.remaining().size() < row_bytes(header->size.width, header->bits) * header->size.height))
        return {};
    return header->size;
}

WsSurface ws_read_icon_bitmap(std::span<const uint8_t> bytes) {
    WsByteReader reader(bytes);
    std::optional<Header> header = read_header(reader);
    if (!header)
        return {};
    // This must come before the pixels are read, since the number of rows and their order from the
    // bottom depend on it.
    header->size.height /= 2; // The header counts the mask's rows too.
    // Nothing in such a header names an alpha, so the top byte is tried; read_rows ignores it if
    // it is 0 throughout.
    if (header->bits == 32 && header->compression == NONE)
        header->alpha = WS_BLACK_PIXEL;
    WsSurface image = read_pixels(*header, reader);
    // An image with an alpha needs no mask, and some writers leave it out.
    if (image.has_transparency() || (header->alpha != 0 && reader.remaining().empty()))
        return image;

    // The mask has one bit for a pixel, in rows padded like the others: 16 pixels take 4 bytes.
    const uint64_t stride = row_bytes(header->size.width, 1);
    const std::span<const uint8_t> mask = reader.take(stride * header->size.height);
    if (reader.failed())
        return {};
    // A white pixel under the mask would invert the screen; black shows best in its place.
    for (int32_t y = 0; y < image.size().height; y++) {
        WsPixel* row = image.row(header->row_of(y));
        for (int32_t x = 0; x < image.size().width; x++) {
            // A set bit hides the pixel, whatever its colour, except in pictures of one bit.
            if (sample_at(mask.subspan(stride * y, stride), x, 1))
                row[x] = header->bits == 1 && row[x] != WS_BLACK_PIXEL ? WS_BLACK_PIXEL : WS_CLEAR_PIXEL;
        }
    }
    return image;
}
