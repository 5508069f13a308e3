#include "activity/file/obactivitystream.h"

#include "shr/files/shr_file.h"

#include <algorithm>

// --- Output ------------------------------------------------------------------------------------------------

ActivityOutput::ActivityOutput(std::u16string_view name) {
    const std::string path = shr_native_path(name);
    failed_ = place_.open(path, OS_WRITE, OS_NO_ACCESS, OsCreation::IfMissing) != OsError::None ||
              (!is_stream() && draft_.begin(path) != OsError::None);
}

void ActivityOutput::text(std::u16string_view units) {
    number(static_cast<uint32_t>(units.size()));
    if (!units.empty())
        bytes(units.data(), units.size() * sizeof(char16_t));
}

void ActivityOutput::write_through(const void* data, size_t count) {
    flush();
    failed_ = failed_ || !file().write({static_cast<const char*>(data), count});
    flushed_ += count;
}

void ActivityOutput::flush() {
    failed_ = failed_ || !file().write({buffer_.data(), used_});
    flushed_ += std::exchange(used_, 0);
}

void ActivityOutput::rewind() {
    flush();
    failed_ = failed_ || file().seek(0, OsOrigin::Beginning) != 0;
    flushed_ = 0;
}

bool ActivityOutput::close() {
    flush();
    return !failed_ && (is_stream() ? place_.close() : draft_.publish(true) == OsError::None);
}

// --- Input -------------------------------------------------------------------------------------------------

ActivityInput::ActivityInput(std::u16string_view name)
    : failed_(file_.open(shr_native_path(name), OS_READ) != OsError::None),
      size_(failed_ ? 0 : std::max<int64_t>(file_.size(), 0)), end_(size_) {}

void ActivityInput::seek(uint64_t position, uint64_t end) {
    buffer_.clear();
    start_ = position;
    used_ = 0;
    end_ = std::min(end, size_);
    failed_ = failed_ || file_.seek(static_cast<int64_t>(position), OsOrigin::Beginning) < 0;
}

void ActivityInput::bytes(void* data, size_t count) {
    if (has(count) && count > buffer_.size() - used_) {
        buffer_.erase(0, used_);
        start_ += std::exchange(used_, 0);
        failed_ = !file_.read(buffer_, std::max(count, OB_ACTIVITY_BUFFER_SIZE)) || count > buffer_.size();
    }
    if (failed_)
        return;
    std::memcpy(data, buffer_.data() + used_, count);
    used_ += count;
}

std::u16string ActivityInput::text() {
    const uint64_t length = number<uint32_t>();
    std::u16string units(has(length * sizeof(char16_t)) ? length : 0, 0);
    bytes(units.data(), units.size() * sizeof(char16_t));
    return failed_ ? std::u16string() : units;
}
