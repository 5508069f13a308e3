/*
 * Frames GIOP messages and moves them over a socket or its TLS. A writer comes from begin_message
 * with an empty size, gets its body, and is finished by end_message; insert_beside has to come
 * before that, as it lengthens the message. Receiving goes through an inbox that may already hold
 * the start of the next message. One deadline covers all the partial transfers of a message.
 */
#include "orb/wire/zp_link.h"

namespace zp {

namespace {

// The length is given because the text contains a zero, at which it would otherwise end.
constexpr std::string_view MAGIC_AND_VERSION{"GIOP\1\0", 6};
constexpr size_t ORDER_AT = 6, KIND_AT = 7, SIZE_AT = 8, HEADER_SIZE = 12;
constexpr size_t USUAL_SIZE = 1024; // Most messages fit into this, and so come with one call of the system.

void check(const OsSocketResult& result) {
    if (!result)
        throw Failure{result.error == OsSocketError::TimedOut ? ZEP_NO_RESPONSE : ZEP_COMM_FAILURE};
}

} // namespace

CdrWriter begin_message(MessageKind kind, ByteOrder order) {
    CdrWriter message(order);
    message.bytes.reserve(USUAL_SIZE);
    message.bytes += MAGIC_AND_VERSION;
    message.put(order);
    message.put(kind);
    message.put<uint32_t>(0);
    return message;
}

void end_message(CdrWriter& message) {
    // The size leaves out the header: a message of 40 bytes enters 28.
    if (message.bytes.size() > UINT32_MAX)
        throw Failure{ZEP_IMP_LIMIT};
    message.patch(SIZE_AT, static_cast<uint32_t>(message.bytes.size() - HEADER_SIZE));
}

// The size of the context keeps every alignment.
size_t insert_beside(CdrWriter& message, uint32_t other_contexts, std::span<const uint32_t> numbers) {
    // The body must begin with the count of contexts. Two numbers make a sequence of 16 bytes
    // (order 1, padding 3, count 4, numbers 8), and with id and length a context of 24. Three make
    // 20, padded to 24, and so 32. A shift by a multiple of 8 leaves what follows aligned.
    constexpr size_t COUNT_AT = HEADER_SIZE, FIRST_CONTEXT_AT = COUNT_AT + 4, WIDEST = 8;
    if (numbers.empty())
        return 0;
    CdrWriter sequence = CdrWriter::encapsulation(message.order());
    sequence.put_count(numbers.size());
    for (const uint32_t number : numbers)
        sequence.put(number);
    sequence.bytes.resize(sequence.bytes.size() + padding(sequence.bytes.size(), WIDEST));
    CdrWriter context(message.order());
    context.put(BESIDE_CONTEXT);
    context.put_octets(sequence.bytes);
    message.patch(COUNT_AT, other_contexts + 1);
    message.bytes.insert(FIRST_CONTEXT_AT, context.bytes);
    return context.bytes.size();
}

std::vector<uint32_t> read_beside(std::string_view context) {
    CdrReader sequence = CdrReader::encapsulation(context);
    std::vector<uint32_t> numbers;
    // Padding after the last number is ignored; a count beyond the data fails with MARSHAL.
    for (uint32_t left = sequence.get_count(); left; --left)
        numbers.push_back(sequence.get<uint32_t>());
    return numbers;
}

void Link::send(std::string_view message, const OsDeadline& deadline) {
    OsSocket::Bytes rest(reinterpret_cast<const uint8_t*>(message.data()), message.size());
    while (!rest.empty()) {
        const uint32_t ms = deadline.remaining();
        const OsSocketResult result = tls ? tls->send(rest, ms) : socket.send(rest, {}, ms);
        check(result);
        rest = rest.subspan(result.count);
    }
}

OsSocketResult Link::receive_some(std::span<uint8_t> room, uint32_t ms) {
    return tls ? tls->receive(room, ms) : socket.receive(room, ms);
}

// The room grows with what has really come, not with what a header promises.
void Link::fill_inbox(size_t size, const OsDeadline& deadline) {
    size_t filled = inbox_.size();
    while (filled < size) {
        // A message of 5000 bytes grows the room from 1024 to 2048, 4096 and 5000 as each fills
        // up.
        if (filled == inbox_.size())
            inbox_.resize(std::max(USUAL_SIZE, std::min(size, 2 * filled)));
        const std::span room(reinterpret_cast<uint8_t*>(inbox_.data()), inbox_.size());
        const OsSocketResult result = receive_some(room.subspan(filled), deadline.remaining());
        check(result);
        filled += result.count;
    }
    // Cuts off unused room, so that the inbox holds received bytes only.
    inbox_.resize(filled);
}

Message Link::receive(uint32_t size_limit, const OsDeadline& deadline) {
    fill_inbox(HEADER_SIZE, deadline);
    const auto order = static_cast<ByteOrder>(inbox_[ORDER_AT]);
    const auto kind = static_cast<MessageKind>(inbox_[KIND_AT]);
    if (!inbox_.starts_with(MAGIC_AND_VERSION) || order > ByteOrder::Little || kind > MessageKind::Error) {
        int32_t ignored;
        // The bare header is a complete message, as its size is 0. It gets no time to wait, and
        // its failure mustn't replace the one below.
        guarded(&ignored, [&] { send(begin_message(MessageKind::Error, OWN_ORDER).bytes, OsDeadline(0)); });
        throw Failure{ZEP_COMM_FAILURE};
    }
    const size_t size =
        HEADER_SIZE + CdrReader(inbox_.substr(SIZE_AT, sizeof(uint32_t)), order).get<uint32_t>();
    // The limit includes the header, and is checked before the body is waited for.
    if (size > size_limit)
        throw Failure{ZEP_IMP_LIMIT};

    fill_inbox(size, deadline);
    // With 100 bytes in the inbox and a size of 60, the last 40 stay for the next call.
    std::string bytes = std::exchange(inbox_, inbox_.substr(size));
    bytes.resize(size);
    Message message{kind, CdrReader(std::move(bytes), order)};
    // Skipped rather than cut off, because alignment counts from the start of the message.
    message.body.take(HEADER_SIZE);
    return message;
}

bool Link::is_quiet() {
    uint8_t byte;
    // Only a timeout means open and silent. A byte that did come is lost here.
    return inbox_.empty() && receive_some({&byte, 1}, 0).error == OsSocketError::TimedOut;
}

} // namespace zp
