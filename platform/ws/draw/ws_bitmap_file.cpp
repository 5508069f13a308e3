/*
 * Turns a surface into an uncompressed BMP file, gathering the rows first because the header must
 * state the size of the whole.
 */
#include "ws/draw/ws_bitmap_file.h"

#include "ws/ws_byte_reader.h"

std::string ws_encode_bmp(const WsSurface& picture) {
    constexpr uint32_t FILE_HEAD = WS_BMP_FILE_HEAD, INFO_HEAD = 40, PIXEL_BYTES = 3, PLANES = 1,
                       BYTE_BITS = 8;
    const auto [width, height] = picture.size();
    std::string rows;
    for (int32_t y = height; y--;) {
        for (const WsPixel pixel : std::span(picture.row(y), width))
            rows += ws_little_endian(pixel, PIXEL_BYTES);
        // Rows fill up to a multiple of 4 bytes: a width of 3 makes 9, and -9 % 4 is 3 in unsigned
        // arithmetic.
        rows.append(-rows.size() % 4, '\0');
    }
    std::string file = "BM";
    for (const uint32_t word : {uint32_t(FILE_HEAD + INFO_HEAD + rows.size()), 0u, FILE_HEAD + INFO_HEAD,
                                INFO_HEAD, uint32_t(width), uint32_t(height)})
        file += ws_little_endian(word, 4);
    file += ws_little_endian(PLANES, 2) + ws_little_endian(PIXEL_BYTES * BYTE_BITS, 2);
    file.resize(FILE_HEAD + INFO_HEAD);
    return file + rows;
}
