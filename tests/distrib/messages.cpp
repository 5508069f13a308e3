// The bytes of a message, and what is made of damaged ones.
#include "distrib/messages/smimessage.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

// The first fourteen bytes all differ, so their order can be checked. In EVERY_ITEM each pair is
// turned round: 1, 2, 3, 4 travels as 2, 1, 4, 3.
const ShrDecimal DECIMAL = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}, 1, 2};
// In EVERY_ITEM the 250000 microseconds come first, as 0x0003D090. The year counts from 1900, so
// 2024 is 124, and the month from 0, so February is 1.
const ShrDateTime MOMENT = shr_datetime_set(2024, 2, 29, 13, 5, 9, 250000);
// The zero in the middle would cut the blob short if it were handled as text.
const Bytes BLOB = {0xCA, 0x00, 0xFE};

// clang-format off
const Bytes EVERY_ITEM = {
    0x00, 0x12, 'S', 'M', 'I', 'M', 'S', 'G', 0x07, 3, 0, 0, 0, 5, 0, 0, 0, 0,
    0xAB, 1, 0x12, 0x34, 0xFF, 0xFE, 0x89, 0xAB, 0xCD, 0xEF, 0xFF, 0xFF, 0xFF, 0xFD,
    0x3F, 0x80, 0, 0, 0x3F, 0xF0, 0, 0, 0, 0, 0, 0, 0x30, 0x42,
    0, 0, 0, 3, 0, 'a', 0, 'b', 0, 0,   0, 0, 0, 1, 0, 0,   0xFF, 0xFF, 0xFF, 0xFF,
    2, 1, 4, 3, 6, 5, 8, 7, 10, 9, 12, 11, 14, 13, 2, 1,
    0, 0, 0, 3, 0xCA, 0x00, 0xFE,   0, 0, 0, 0,
    0, 0x03, 0xD0, 0x90, 0, 124, 1, 29, 13, 5, 9};
// clang-format on

Counted<SMI_MESSAGE> received(std::span<const uint8_t> bytes) {
    // The bytes are copied straight into the buffer, so the position must be set by hand to give
    // the message its length. An empty span is fine and is used below.
    const Counted message = new SMI_MESSAGE;
    message->clear();
    std::ranges::copy(bytes, message->getWritePointer(bytes.size()));
    message->setPosition(bytes.size());
    return message;
}

// Reads every item whatever becomes of it, and tells whether all had their values.
bool read_every_item(SMI_MESSAGE_ITER& in) {
    const auto same = [](const auto& a, const auto& b) {
        return memcmp(&a, &b, sizeof a) == 0;
    };
    // A braced list is evaluated from left to right, so the items are read in their order. Joining
    // the reads with && would stop at the first wrong item and leave the later ones unread.
    const bool results[] = {in.readByte() == 0xAB,
                            in.readBool(),
                            in.readUShort() == 0x1234,
                            in.readShort() == -2,
                            in.readULong() == 0x89ABCDEF,
                            in.readLong() == -3,
                            in.readFloat() == 1,
                            in.readDouble() == 1,
                            in.readChar() == u'あ',
                            in.readString() == u"ab",
                            in.readString() == u"",
                            !in.readString(),
                            same(in.readDecimal(), DECIMAL),
                            std::ranges::equal(in.readBlob(), BLOB),
                            in.readBlob().empty(),
                            same(in.readDateTime(), MOMENT)};
    return !std::ranges::count(results, false);
}

} // namespace

TEST(Messages, EveryItemHasItsBytes) {
    const Counted message = new SMI_MESSAGE;
    message->initReply(3, true, 5, true);
    message->writeByte(0xAB);
    message->writeBool(true);
    message->writeUShort(0x1234);
    message->writeShort(-2);
    message->writeULong(0x89ABCDEF);
    message->writeLong(-3);
    message->writeFloat(1);
    message->writeDouble(1);
    message->writeChar(u'あ');
    message->writeString(u"ab");
    message->writeString(u"");
    // Null and empty stay different: u"ab" is sent with the length 3, which counts the closing
    // zero, u"" with 1, and null as FFFFFFFF with nothing behind it.
    message->writeString(nullptr);
    message->writeDecimal(DECIMAL);
    message->writeBlob(BLOB);
    message->writeBlob({});
    message->writeDateTime(MOMENT);

    Bytes bytes(message->getBuffer().begin(), message->getBuffer().end());
    EXPECT_EQ(received(bytes)->getTimeStamp(), message->getTimeStamp());
    // The time stamp, bytes 14 to 17, differs from run to run. It is compared before this and then
    // wiped to match the zeros in EVERY_ITEM.
    std::fill_n(&bytes[14], 4, 0);
    EXPECT_EQ(bytes, EVERY_ITEM);
}

TEST(Messages, EachReaderBeginsAtTheFirstItem) {
    const Counted message = received(EVERY_ITEM);
    const SMI_MESSAGE_FLAGS flags = message->getFlags();
    EXPECT_TRUE(flags.is_reply && flags.succeeded && flags.more_replies);
    EXPECT_EQ(message->getServiceId(), 3);
    EXPECT_EQ(message->getSequenceNumber(), 5u);
    for (int round = 0; round < 2; ++round) {
        SMI_MESSAGE_ITER in = message->createIterator();
        EXPECT_TRUE(read_every_item(in));
        EXPECT_EQ(in.status(), KX_OK);
        // One read past the last item is enough to set the status. The rewound iterator must read
        // everything again in spite of it.
        in.readByte();
        EXPECT_EQ(in.status(), SMI_ENDS_EARLY);
        in.rewind();
        EXPECT_TRUE(read_every_item(in));
    }
}

TEST(Messages, RequestsGetNumbersOfTheirOwn) {
    const Counted first = new SMI_MESSAGE, second = new SMI_MESSAGE;
    EXPECT_EQ(first->parseHeader(), SMI_NO_HEADER);
    first->initRequest(3);
    second->initRequest(3);
    EXPECT_EQ(first->getLength(), SMI_HEADER_LENGTH);
    EXPECT_FALSE(received(first->getBuffer())->getFlags().is_reply);
    EXPECT_NE(first->getSequenceNumber(), second->getSequenceNumber());
}

TEST(Messages, DamageIsAFailureAndNeverACrash) {
    for (size_t length = 0; length < EVERY_ITEM.size(); ++length) {
        // The message is a temporary, so the iterator goes on reading after this statement's
        // pointer to it is gone. Lengths below 18 cut into the header itself.
        SMI_MESSAGE_ITER in = received(std::span(EVERY_ITEM).first(length))->createIterator();
        EXPECT_FALSE(read_every_item(in)) << length;
        EXPECT_LT(in.status(), 0) << length;
    }
    for (size_t at = 0; at < EVERY_ITEM.size(); ++at) {
        Bytes bytes = EVERY_ITEM;
        bytes[at] ^= 0xFF;
        const Counted message = received(bytes);
        // Bytes 0 and 1 are the header's length and 2 to 7 its magic. The rest of the header isn't
        // checked when it is parsed.
        EXPECT_EQ(message->parseHeader(), at < 2 ? SMI_BAD_HEADER_LENGTH : at < 8 ? SMI_BAD_MAGIC : KX_OK);
        SMI_MESSAGE_ITER in = message->createIterator();
        // Header bytes from 8 on don't affect the items. The boolean 1 turned into 0xFE is still
        // not zero and reads as true. A change to a byte of another item must show.
        const bool is_harmless = (at >= 8 && at < SMI_HEADER_LENGTH) || at == 19; // 19 is the boolean
        EXPECT_EQ(read_every_item(in), is_harmless) << at;
    }
}
