// The messages that the two ends of a connection exchange: a header of 18 bytes, then typed items without
// padding, every number with its most significant byte first. The length travels outside, with the driver.
//
//   u16 18, "SMIMSG", u8 flags, u8 service id, u32 sequence number, u32 time stamp
//
// Any thread may hold a message, but one at a time uses it, and nobody changes it while it is being sent.
// What a driver needs of a message is inline, so that a driver in another module can use it too.
#pragma once

#include "distrib/state/smierr.h"
#include "kx_counted.h"
#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <optional>
#include <span>

constexpr uint16_t SMI_HEADER_LENGTH = 18;

// A reply with this service id comes from the peer's connection, not from one of its services, and refuses
// the request. Its body is a u32 result and a string.
constexpr uint8_t SMI_ERROR_SERVICE = 0xFF;

struct SMI_MESSAGE_FLAGS {
    bool is_reply = false;
    bool succeeded = false;    // the first reply flag
    bool more_replies = false; // the second: further replies with the same sequence number follow
};

class SMI_MESSAGE_ITER;

class SMI_MESSAGE final : public KX_COUNTED<> {
public:
    SMI_MESSAGE();

    const uint32_t id; // names it in journals

    // --- The bytes. Whatever needs room throws std::bad_alloc when there is none. ---

    size_t getLength() const { return length_; }
    bool hasData() const { return length_ != 0; }
    std::span<const uint8_t> getBuffer() const { return {data_, length_}; }

    // A driver fills a message by `clear`, then `getWritePointer`, a copy and `setPosition` for each piece.
    void clear() {
        length_ = position_ = 0;
        header_.reset();
    }
    uint8_t* getWritePointer(size_t bytes) {
        reserve(bytes);
        return data_ + position_;
    }
    void setPosition(size_t position) { // from the beginning, within the room that has been reserved
        position_ = position;
        length_ = std::max(length_, position);
    }
    void reserve(size_t bytes) { // at the position
        if (bytes > capacity_ - position_)
            grow(position_ + bytes);
    }
    void rewind() { position_ = SMI_HEADER_LENGTH; } // the next item is the first of the body
    void prepare(size_t bytes);                      // rewinds and reserves

    // The header doesn't tell how wide characters are. A driver that knows its peer to write single bytes
    // marks what it receives, and such requests are refused.
    bool isWideText() const { return is_wide_text_; }
    void markNarrowText() { is_wide_text_ = false; }

    // --- The header ---

    // Beginning a message writes the header and rewinds. The sequence number 0 stands for a new one.
    void initRequest(uint8_t service, uint32_t sequence_number = 0);
    void initReply(uint8_t service, bool succeeded, uint32_t sequence_number, bool more_replies = false);

    // Checks the header of received bytes, once: SMI_BAD_HEADER_LENGTH, SMI_BAD_MAGIC, SMI_ENDS_EARLY, or
    // SMI_NO_HEADER without bytes. A message that a connection hands on has passed. The getters check it too,
    // and give zeros for one that fails.
    [[nodiscard]] int32_t parseHeader();
    SMI_MESSAGE_FLAGS getFlags() { return header().flags; }
    uint8_t getServiceId() { return header().service; }
    uint32_t getSequenceNumber() { return header().sequence_number; }
    uint32_t getTimeStamp() { return header().time_stamp; }

    // --- The body ---

    void writeByte(uint8_t value) { put(value); }
    void writeBool(bool value) { put<uint8_t>(value); }
    void writeUShort(uint16_t value) { put(value); }
    void writeShort(int16_t value) { put(static_cast<uint16_t>(value)); }
    void writeULong(uint32_t value) { put(value); }
    void writeLong(int32_t value) { put(static_cast<uint32_t>(value)); }
    void writeFloat(float value);
    void writeDouble(double value);
    void writeChar(char16_t value) { put<uint16_t>(value); }
    void writeString(const char16_t* text); // null is allowed, and arrives as null
    void writeDecimal(const ShrDecimal& value);
    void writeBlob(std::span<const uint8_t> bytes);
    void writeDateTime(const ShrDateTime& value);

    // A reader at the first item. When the header is bad, the reader has failed already with that result.
    SMI_MESSAGE_ITER createIterator();

private:
    struct Header {
        SMI_MESSAGE_FLAGS flags;
        uint8_t service = 0;
        uint32_t sequence_number = 0;
        uint32_t time_stamp = 0;
    };

    ~SMI_MESSAGE() override { std::free(data_); }

    Header header() { return parseHeader() < 0 ? Header{} : *header_; }
    void writeHeader(SMI_MESSAGE_FLAGS flags, uint8_t service, uint32_t sequence_number);

    static constexpr size_t ROOM_BEHIND = 256;
    // What follows a large item finds room without a second growth.
    void grow(size_t needed) {
        const size_t capacity = std::max(needed + ROOM_BEHIND, 2 * capacity_);
        void* data = std::realloc(data_, capacity);
        if (!data)
            throw std::bad_alloc();
        data_ = static_cast<uint8_t*>(data);
        capacity_ = capacity;
    }
    template <std::unsigned_integral Number>
    void put(Number value) {
        uint8_t* to = getWritePointer(sizeof value);
        for (size_t i = 0; i < sizeof value; ++i)
            to[i] = static_cast<uint8_t>(value >> 8 * (sizeof value - 1 - i));
        setPosition(position_ + sizeof value);
    }

    uint8_t* data_ = nullptr; // not a vector, so that a large message grows without being cleared or copied
    size_t capacity_ = 0;
    size_t length_ = 0;
    size_t position_ = 0;
    std::optional<Header> header_;
    bool is_wide_text_ = true;
};

// Reads the items of a message, which it holds, and trusts none of its bytes. The first failure stays: from
// then on every read gives zero or nothing. So read a whole record, and ask for `status` before you act on
// it.
class SMI_MESSAGE_ITER {
public:
    // KX_OK; SMI_ENDS_EARLY, also for a count beyond the bytes left; SMI_BAD_FORMAT for a string without its
    // end.
    [[nodiscard]] int32_t status() const { return status_; }
    // For the caller's own objections, perhaps with the number to which he objects. An earlier failure stays.
    void fail(int32_t result, uint32_t unexpected = 0);
    uint32_t unexpected() const { return unexpected_; }
    size_t remaining() const { return rest_.size(); } // bounds every count that a peer sends

    void rewind(); // to the first item, and without the failure of a read
    void skip(size_t bytes) { take(bytes); }

    uint8_t readByte() { return get<uint8_t>(); }
    bool readBool() { return readByte() != 0; }
    uint16_t readUShort() { return get<uint16_t>(); }
    int16_t readShort() { return static_cast<int16_t>(readUShort()); }
    uint32_t readULong() { return get<uint32_t>(); }
    int32_t readLong() { return static_cast<int32_t>(readULong()); }
    float readFloat();
    double readDouble();
    char16_t readChar() { return readUShort(); }
    std::optional<std::u16string> readString(); // nothing for null; it ends at its first zero
    ShrDecimal readDecimal();
    std::span<const uint8_t> readBlob(); // lies in the message
    ShrDateTime readDateTime();

private:
    friend SMI_MESSAGE;
    explicit SMI_MESSAGE_ITER(SMI_MESSAGE* message) : message_(message), rest_(message->getBuffer()) {}

    std::span<const uint8_t> take(size_t bytes); // all of them, or none
    template <std::unsigned_integral Number>
    Number get() {
        Number value = 0;
        for (const uint8_t byte : take(sizeof value))
            value = static_cast<Number>(value << 8 | byte);
        return value;
    }

    Counted<SMI_MESSAGE> message_;
    std::span<const uint8_t> rest_;
    int32_t status_ = KX_OK;
    uint32_t unexpected_ = 0;
};
