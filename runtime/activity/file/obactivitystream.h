// Buffered streams of the numbers and texts that activity files are made of. Numbers are little-endian. A
// stream that has failed stays so: it writes nothing more, or reads zeros and empty texts.
#pragma once

#include "os/os_file.h"

#include <array>
#include <bit>
#include <cstring>
#include <string>

static_assert(std::endian::native == std::endian::little);

constexpr size_t OB_ACTIVITY_BUFFER_SIZE = 32768;

class ActivityOutput {
public:
    // It has failed when no such file can be made. What was there, or an empty file, stays until the new one
    // is closed.
    explicit ActivityOutput(std::u16string_view name);

    bool failed() const { return failed_; }
    bool is_stream() const { return place_.is_stream(); }
    uint64_t position() const { return flushed_ + used_; }

    void bytes(const void* data, size_t count) {
        if (count > buffer_.size() - used_) [[unlikely]]
            return write_through(data, count);
        std::memcpy(buffer_.data() + used_, data, count);
        used_ += count;
    }
    template <std::integral Number>
    void number(Number value) {
        bytes(&value, sizeof value);
    }
    void text(std::u16string_view units); // Its length goes first.

    void flush();
    void rewind();
    [[nodiscard]] bool close(); // It answers whether everything was written. A file that has failed goes.

private:
    void write_through(const void* data, size_t count);
    OsFile& file() { return is_stream() ? place_ : draft_.file; }

    OsFile place_; // It is held so that whoever denies writing to it is obeyed.
    OsDraft draft_;
    bool failed_;
    uint64_t flushed_ = 0;
    size_t used_ = 0;
    std::array<char, OB_ACTIVITY_BUFFER_SIZE> buffer_;
};

class ActivityInput {
public:
    explicit ActivityInput(std::u16string_view name); // It has failed when the file can't be opened.

    bool failed() const { return failed_; }
    uint64_t position() const { return start_ + used_; }
    // From then on, reading fails at `end` as it does at the end of the file.
    void seek(uint64_t position, uint64_t end = UINT64_MAX);
    void recover() { failed_ = false; }

    void bytes(void* data, size_t count);
    template <std::integral Number>
    Number number() {
        Number value = 0;
        bytes(&value, sizeof value);
        return value;
    }
    std::u16string text();

private:
    bool has(uint64_t count) { return !(failed_ |= position() + count > end_); }

    OsFile file_;
    bool failed_;
    uint64_t size_;
    uint64_t end_;
    uint64_t start_ = 0; // It is the position of the buffer in the file.
    size_t used_ = 0;
    std::string buffer_;
};
