// The checked cursor for bytes that come from outside.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <utility>

// Reads numbers from bytes. Once it has run past their end it has failed for good, and gives zeros.
class WsByteReader {
public:
    explicit WsByteReader(std::span<const uint8_t> bytes) : rest(bytes) {}
    explicit WsByteReader(std::string_view bytes)
        : rest(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()) {}

    bool failed() const { return overrun; }
    std::span<const uint8_t> remaining() const { return rest; }

    std::span<const uint8_t> take(uint64_t count) {
        overrun = overrun || count > rest.size();
        const std::span<const uint8_t> taken = rest.first(overrun ? 0 : count);
        rest = rest.subspan(overrun ? rest.size() : count);
        return taken;
    }

    std::string_view take_bytes(uint64_t count) {
        const std::span<const uint8_t> taken = take(count);
        return {reinterpret_cast<const char*>(taken.data()), taken.size()};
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

// The other way: the low `count` bytes of a number.
inline std::string ws_little_endian(uint32_t value, size_t count) {
    std::string bytes;
    for (; bytes.size() < count; value >>= 8)
        bytes += static_cast<char>(value);
    return bytes;
}
