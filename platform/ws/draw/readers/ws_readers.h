// The readers of picture files. Their bytes are outside data: every size, count and offset is checked before
// it is used, and nothing is made larger than a surface may be.
#pragma once

#include "ws/draw/ws_picture.h"

// Reads numbers from bytes. Once it has run past their end it has failed for good, and gives zeros.
class WsByteReader {
public:
    explicit WsByteReader(std::span<const uint8_t> bytes) : rest(bytes) {}

    bool failed() const { return overrun; }
    std::span<const uint8_t> remaining() const { return rest; }

    std::span<const uint8_t> take(uint64_t count) {
        overrun = overrun || count > rest.size();
        const std::span<const uint8_t> taken = rest.first(overrun ? 0 : count);
        rest = rest.subspan(overrun ? rest.size() : count);
        return taken;
    }

    // Takes the text, if the bytes begin with it.
    bool take_mark(std::string_view mark) {
        const auto same = [](uint8_t byte, char letter) {
            return byte == static_cast<uint8_t>(letter);
        };
        if (rest.size() < mark.size() || !std::ranges::equal(rest.first(mark.size()), mark, same))
            return false;
        take(mark.size());
        return true;
    }

    uint32_t big_endian(size_t count) {
        uint32_t value = 0;
        for (uint8_t byte : take(count))
            value = value << 8 | byte;
        return value;
    }

    uint32_t little_endian(size_t count) {
        uint32_t value = 0;
        int shift = 0;
        for (uint32_t byte : take(count))
            value |= byte << std::exchange(shift, shift + 8);
        return value;
    }

    uint8_t u8() { return little_endian(1); }
    uint16_t u16() { return little_endian(2); }
    uint32_t u32() { return little_endian(4); }

private:
    std::span<const uint8_t> rest;
    bool overrun = false;
};

// Each gives nothing for bytes that are damaged or of another type.

WsSurface ws_read_bitmap_file(std::span<const uint8_t> bytes);

// A bitmap as icon files hold it: without a file header, and with a mask under its colours.
WsSurface ws_read_icon_bitmap(std::span<const uint8_t> bytes);

std::vector<WsFrame> ws_read_compressed_picture(std::span<const uint8_t> bytes); // png, jpg and gif

struct WsIconImage {
    WsSurface image;
    WsPoint hot_spot = {}; // of a cursor
};

// Each size comes once, in its best colours.
std::vector<WsIconImage> ws_read_icon_file(std::span<const uint8_t> bytes);

// The smallest image that is as large as wanted, or else the largest. There is at least one.
const WsIconImage& ws_best_icon_image(std::span<const WsIconImage> images, WsSize wanted);
