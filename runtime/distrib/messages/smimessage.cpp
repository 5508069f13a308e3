#include "distrib/messages/smimessage.h"

#include "distrib/manager/smi.h"
#include "shr/services/shr_process.h"

#include <bit>

namespace {

constexpr std::array<uint8_t, 6> MAGIC = {'S', 'M', 'I', 'M', 'S', 'G'};
constexpr uint8_t IS_REPLY = 0x1;
constexpr uint8_t SUCCEEDED = 0x2;
constexpr uint8_t MORE_REPLIES = 0x4;
constexpr uint32_t NULL_STRING = 0xFFFFFFFF;

using DecimalWords = std::array<uint16_t, sizeof(ShrDecimal) / sizeof(uint16_t)>;

} // namespace

SMI_MESSAGE::SMI_MESSAGE() : id(shr_next_unique_id()) {
    std::fill_n(getWritePointer(SMI_HEADER_LENGTH), SMI_HEADER_LENGTH, 0);
    rewind();
}

void SMI_MESSAGE::prepare(size_t bytes) {
    rewind();
    reserve(bytes);
}

// --- The header --------------------------------------------------------------------------------------------

void SMI_MESSAGE::initRequest(uint8_t service, uint32_t sequence_number) {
    writeHeader({}, service, sequence_number);
}

void SMI_MESSAGE::initReply(uint8_t service, bool succeeded, uint32_t sequence_number, bool more_replies) {
    writeHeader({true, succeeded, more_replies}, service, sequence_number);
}

void SMI_MESSAGE::writeHeader(SMI_MESSAGE_FLAGS flags, uint8_t service, uint32_t sequence_number) {
    header_ = Header{flags, service, sequence_number ? sequence_number : shr_next_unique_id(),
                     smi_service_manager().getTickCount()};
    position_ = 0;
    writeUShort(SMI_HEADER_LENGTH);
    for (const uint8_t letter : MAGIC)
        writeByte(letter);
    writeByte((flags.is_reply ? IS_REPLY : 0) | (flags.succeeded ? SUCCEEDED : 0) |
              (flags.more_replies ? MORE_REPLIES : 0));
    writeByte(service);
    writeULong(header_->sequence_number);
    writeULong(header_->time_stamp);
}

int32_t SMI_MESSAGE::parseHeader() {
    if (header_)
        return KX_OK;
    if (!hasData())
        return SMI_NO_HEADER;

    SMI_MESSAGE_ITER reader(this);
    if (reader.readUShort() != SMI_HEADER_LENGTH)
        return SMI_BAD_HEADER_LENGTH;
    if (!std::ranges::equal(reader.take(MAGIC.size()), MAGIC))
        return SMI_BAD_MAGIC;
    const uint8_t flags = reader.readByte();
    const Header header = {{(flags & IS_REPLY) != 0, (flags & SUCCEEDED) != 0, (flags & MORE_REPLIES) != 0},
                           reader.readByte(),
                           reader.readULong(),
                           reader.readULong()};
    if (reader.status() == KX_OK)
        header_ = header;
    return reader.status();
}

// --- Writing -----------------------------------------------------------------------------------------------

void SMI_MESSAGE::writeFloat(float value) {
    put(std::bit_cast<uint32_t>(value));
}

void SMI_MESSAGE::writeDouble(double value) {
    put(std::bit_cast<uint64_t>(value));
}

void SMI_MESSAGE::writeString(const char16_t* text) {
    if (!text)
        return writeULong(NULL_STRING);
    const std::span units(text, std::u16string_view(text).size() + 1);
    writeULong(static_cast<uint32_t>(units.size()));
    uint8_t* to = getWritePointer(units.size_bytes());
    for (const char16_t unit : units) {
        *to++ = static_cast<uint8_t>(unit >> 8);
        *to++ = static_cast<uint8_t>(unit);
    }
    setPosition(position_ + units.size_bytes());
}

void SMI_MESSAGE::writeDecimal(const ShrDecimal& value) {
    for (const uint16_t word : std::bit_cast<DecimalWords>(value))
        writeUShort(word);
}

void SMI_MESSAGE::writeBlob(std::span<const uint8_t> bytes) {
    writeULong(static_cast<uint32_t>(bytes.size()));
    std::copy_n(bytes.data(), bytes.size(), getWritePointer(bytes.size()));
    setPosition(position_ + bytes.size());
}

void SMI_MESSAGE::writeDateTime(const ShrDateTime& value) {
    writeULong(value.microsecond);
    writeShort(value.year_from_1900);
    for (const uint8_t part : {value.month_from_0, value.day, value.hour, value.minute, value.second})
        writeByte(part);
}

// --- Reading -----------------------------------------------------------------------------------------------

SMI_MESSAGE_ITER SMI_MESSAGE::createIterator() {
    SMI_MESSAGE_ITER reader(this);
    reader.rewind();
    return reader;
}

void SMI_MESSAGE_ITER::rewind() {
    rest_ = message_->getBuffer();
    status_ = KX_OK;
    if (const int32_t result = message_->parseHeader(); result < 0)
        fail(result);
    skip(SMI_HEADER_LENGTH);
}

void SMI_MESSAGE_ITER::fail(int32_t result, uint32_t unexpected) {
    if (status_ == KX_OK) {
        status_ = result;
        unexpected_ = unexpected;
    }
    rest_ = {};
}

std::span<const uint8_t> SMI_MESSAGE_ITER::take(size_t bytes) {
    if (bytes > rest_.size()) {
        fail(SMI_ENDS_EARLY);
        return {};
    }
    return std::exchange(rest_, rest_.subspan(bytes)).first(bytes);
}

float SMI_MESSAGE_ITER::readFloat() {
    return std::bit_cast<float>(get<uint32_t>());
}

double SMI_MESSAGE_ITER::readDouble() {
    return std::bit_cast<double>(get<uint64_t>());
}

std::optional<std::u16string> SMI_MESSAGE_ITER::readString() {
    const uint32_t count = readULong();
    if (count == NULL_STRING)
        return std::nullopt;
    const std::span<const uint8_t> bytes = take(count * sizeof(char16_t));
    std::u16string text(bytes.size() / sizeof(char16_t), 0);
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = static_cast<char16_t>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
    if (!text.ends_with(u'\0')) {
        fail(SMI_BAD_FORMAT);
        return std::nullopt;
    }
    text.resize(text.find(u'\0'));
    return text;
}

ShrDecimal SMI_MESSAGE_ITER::readDecimal() {
    DecimalWords words;
    for (uint16_t& word : words)
        word = readUShort();
    return std::bit_cast<ShrDecimal>(words);
}

std::span<const uint8_t> SMI_MESSAGE_ITER::readBlob() {
    return take(readULong());
}

ShrDateTime SMI_MESSAGE_ITER::readDateTime() {
    return {readULong(), readShort(), readByte(), readByte(), readByte(), readByte(), readByte(), 0};
}
