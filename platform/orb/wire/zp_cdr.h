// The common data representation: values as bytes, in either order. A number is aligned to its size, counted
// from the start of the message or encapsulation. Whatever can't be read fails with MARSHAL.
#pragma once

#include "orb/zp_library.h"

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>

namespace zp {

enum class ByteOrder : uint8_t { Big, Little };
constexpr ByteOrder OWN_ORDER = std::endian::native == std::endian::big ? ByteOrder::Big : ByteOrder::Little;

template <class T>
concept Plain = std::is_arithmetic_v<T> || std::is_enum_v<T>;

constexpr size_t padding(size_t position, size_t alignment) {
    return (alignment - position % alignment) % alignment;
}

class CdrWriter {
public:
    explicit CdrWriter(ByteOrder order = OWN_ORDER) : order_(order) {}

    // An encapsulation is a run of bytes with an order and an alignment of its own.
    static CdrWriter encapsulation(ByteOrder order) {
        CdrWriter writer(order);
        writer.put(order);
        return writer;
    }

    ByteOrder order() const { return order_; }

    // Gives the place of the value, for `patch`.
    template <Plain T>
    size_t put(T value) {
        const size_t place = bytes.size() + padding(bytes.size(), sizeof(T));
        bytes.resize(place + sizeof(T));
        patch(place, value);
        return place;
    }
    template <Plain T>
    void patch(size_t place, T value) {
        auto image = std::bit_cast<std::array<char, sizeof(T)>>(value);
        if (order_ != OWN_ORDER)
            std::ranges::reverse(image);
        std::ranges::copy(image, &bytes[place]);
    }
    void put_count(size_t count) {
        if (count > UINT32_MAX)
            throw Failure{ZEP_IMP_LIMIT};
        put(static_cast<uint32_t>(count));
    }
    void put_octets(std::string_view octets) {
        put_count(octets.size());
        bytes += octets;
    }
    void put_string(std::string_view text) {
        put_count(text.size() + 1);
        bytes += text;
        bytes += '\0';
    }

    std::string bytes;

private:
    ByteOrder order_;
};

// The views that it gives last as long as it does.
class CdrReader {
public:
    CdrReader() = default;
    CdrReader(std::string bytes, ByteOrder order) : bytes_(std::move(bytes)), order_(order) {}

    static CdrReader encapsulation(std::string_view bytes) {
        CdrReader reader{std::string(bytes), OWN_ORDER};
        reader.order_ = reader.get<bool>() ? ByteOrder::Little : ByteOrder::Big;
        return reader;
    }

    ByteOrder order() const { return order_; }

    std::string_view take(size_t size) {
        if (size > left())
            throw Failure{ZEP_MARSHAL};
        position_ += size;
        return std::string_view(bytes_).substr(position_ - size, size);
    }
    template <Plain T>
    T get() {
        if constexpr (std::same_as<T, bool>) {
            return get<uint8_t>() != 0;
        } else {
            take(padding(position_, sizeof(T)));
            std::array<char, sizeof(T)> image;
            take(sizeof(T)).copy(image.data(), sizeof(T));
            if (order_ != OWN_ORDER)
                std::ranges::reverse(image);
            return std::bit_cast<T>(image);
        }
    }
    uint32_t get_count() {
        const auto count = get<uint32_t>();
        if (count > left())
            throw Failure{ZEP_MARSHAL};
        return count;
    }
    std::string_view get_octets() { return take(get_count()); }
    std::string_view get_string() {
        const std::string_view text = get_octets();
        if (text.empty()) // Some brokers send the empty text without its terminator.
            return text;
        if (text.back() != '\0')
            throw Failure{ZEP_MARSHAL};
        return text.substr(0, text.size() - 1);
    }

private:
    size_t left() const { return bytes_.size() - position_; }

    std::string bytes_;
    ByteOrder order_ = OWN_ORDER;
    size_t position_ = 0;
};

} // namespace zp
