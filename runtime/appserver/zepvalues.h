// The values of the server's interfaces, and their form on a stream. Each lies in the client library's
// memory, owns what it holds and copies deeply, so it is its own holder. When memory runs out CORBA_NO_MEMORY
// is thrown.
//
// A structure lists its members in the order in which they travel:
//
//     static auto members(auto& self) { return std::tie(self.name, self.value); }
//
// A stream's failure is never thrown here: it stays in the stream's code, for its owner to raise.
#pragma once

#include "appserver/zepclient.h"
#include "appserver/zepexceptions.h"
#include "os/os_assert.h"

#include <concepts>
#include <memory>
#include <utility>

// --- Reading and writing -----------------------------------------------------------------------------------

template <class T>
void zep_read(ZepStream* stream, T& value) {
    // clang-format off
#define X(name, Type) if constexpr (std::same_as<T, Type>) stream->ops->read_##name(stream, &value); else
    ZEP_PLAIN_TYPES(X)
#undef X
    if constexpr (std::is_enum_v<T>) {
        // clang-format on
        auto number = static_cast<uint32_t>(value);
        zep_read(stream, number);
        value = static_cast<T>(number);
    } else if constexpr (requires { value.read_from(stream); }) {
        value.read_from(stream);
    } else {
        std::apply([&](auto&... member) { (zep_read(stream, member), ...); }, T::members(value));
    }
}

template <class T>
void zep_write(ZepStream* stream, const T& value) {
    // clang-format off
#define X(name, Type) if constexpr (std::same_as<T, Type>) stream->ops->write_##name(stream, value); else
    ZEP_PLAIN_TYPES(X)
#undef X
    if constexpr (std::is_enum_v<T>) {
        // clang-format on
        zep_write(stream, static_cast<uint32_t>(value));
    } else if constexpr (std::convertible_to<T, const char*>) {
        stream->ops->write_string(stream, value);
    } else if constexpr (requires { value.write_to(stream); }) {
        value.write_to(stream);
    } else {
        std::apply([&](const auto&... member) { (zep_write(stream, member), ...); }, T::members(value));
    }
}

// Gives the empty value when the stream has failed.
template <class T>
T zep_read(ZepStream* stream) {
    T value{};
    zep_read(stream, value);
    return value;
}

// --- Strings -----------------------------------------------------------------------------------------------

// All of the server's clients send texts as bytes of one code page, the current one. A text that has no form
// there is never changed on the way: this throws ZepMissingCharacter.
std::string zep_to_bytes(std::u16string_view text);

// It is such bytes. A new one is null, which reads and travels as the empty text.
class ZepString {
public:
    ZepString() = default;
    ZepString(const char* text);
    explicit ZepString(std::u16string_view text) : ZepString(zep_to_bytes(text).c_str()) {}
    static ZepString message(std::u16string_view text); // It is for people: what has no form becomes "?".
    static ZepString adopt(char* block);

    ZepString(const ZepString& other) : ZepString(other.text_) {}
    ZepString(ZepString&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
    ZepString& operator=(ZepString other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }
    ~ZepString();

    bool is_null() const { return !text_; }
    const char* c_str() const { return text_ ? text_ : ""; }
    std::string_view view() const { return c_str(); }
    std::u16string wide() const;
    bool operator==(const char* other) const { return view() == other; }

    void read_from(ZepStream* stream);
    void write_to(ZepStream* stream) const { zep_write(stream, c_str()); }

private:
    char* text_ = nullptr;
};

// --- Sequences ---------------------------------------------------------------------------------------------

// Every slot up to the maximum holds an element. So a shorter length keeps what lies beyond it, and a longer
// one shows that again. An empty sequence needs no buffer.
template <class T>
class ZepSeq {
public:
    ZepSeq() = default;
    ZepSeq(std::initializer_list<T> elements)
        : ZepSeq(elements.begin(), static_cast<uint32_t>(elements.size())) {}
    ZepSeq(const T* elements, uint32_t count) : ZepSeq() {
        set_length(count);
        std::copy_n(elements, count, buffer_);
    }
    ZepSeq(const ZepSeq& other) : ZepSeq(other.buffer_, other.length_) {}
    ZepSeq(ZepSeq&& other) noexcept { swap(other); }
    ZepSeq& operator=(ZepSeq other) noexcept {
        swap(other);
        return *this;
    }
    ~ZepSeq() {
        std::destroy_n(buffer_, maximum_);
        if (buffer_)
            zep_library().ZepMemory__free(buffer_, 1);
    }

    uint32_t length() const { return length_; }
    uint32_t maximum() const { return maximum_; }
    void set_length(uint32_t length) {
        if (length > maximum_)
            reallocate(length);
        length_ = length;
    }

    T& operator[](uint32_t index) {
        KX_ASSERT(index < length_);
        return buffer_[index];
    }
    const T& operator[](uint32_t index) const { return const_cast<ZepSeq&>(*this)[index]; }
    T* begin() { return buffer_; }
    T* end() { return buffer_ + length_; }
    const T* begin() const { return buffer_; }
    const T* end() const { return buffer_ + length_; }

    // The buffer grows with the elements that really come, whatever the peer has announced.
    void read_from(ZepStream* stream) {
        ZepSeq fresh;
        if constexpr (IS_OCTETS) {
            stream->ops->read_octets(stream, &fresh.buffer_, &fresh.length_);
            fresh.maximum_ = fresh.length_;
        } else {
            uint32_t count = 0;
            stream->ops->read_count(stream, &count);
            while (fresh.length_ < count && stream->code == ZEP_OK) {
                if (fresh.length_ == fresh.maximum_)
                    fresh.reallocate(fresh.length_ +
                                     std::min(count - fresh.length_, fresh.length_ + FIRST_GROWTH));
                zep_read(stream, fresh.buffer_[fresh.length_++]);
            }
        }
        if (stream->code == ZEP_OK)
            swap(fresh);
    }

    void write_to(ZepStream* stream) const {
        if constexpr (IS_OCTETS) {
            stream->ops->write_octets(stream, buffer_, length_);
        } else {
            zep_write(stream, length_);
            for (uint32_t index = 0; index < length_ && stream->code == ZEP_OK; ++index)
                zep_write(stream, buffer_[index]);
        }
    }

private:
    static constexpr bool IS_OCTETS = std::same_as<T, uint8_t>;
    static constexpr uint32_t FIRST_GROWTH = 16;

    void swap(ZepSeq& other) noexcept {
        std::swap(buffer_, other.buffer_);
        std::swap(length_, other.length_);
        std::swap(maximum_, other.maximum_);
    }

    void reallocate(uint32_t maximum) {
        ZepSeq larger;
        larger.buffer_ = static_cast<T*>(zep_library().ZepMemory__alloc("sequence", maximum * sizeof(T)));
        if (!larger.buffer_)
            throw CORBA_NO_MEMORY();
        std::uninitialized_move_n(buffer_, length_, larger.buffer_);
        std::uninitialized_value_construct_n(larger.buffer_ + length_, maximum - length_);
        larger.length_ = length_;
        larger.maximum_ = maximum;
        swap(larger);
    }

    T* buffer_ = nullptr;
    uint32_t length_ = 0;
    uint32_t maximum_ = 0;
};

using OctetSeq = ZepSeq<uint8_t>;
using BooleanSeq = ZepSeq<bool>;
using StringSeq = ZepSeq<ZepString>;
