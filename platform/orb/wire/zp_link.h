// A connection that carries the messages of GIOP 1.0, in the clear or through TLS. After a failure it is of
// no more use: the code is NO_RESPONSE when time ran out, IMP_LIMIT for a message that is too long, and else
// COMM_FAILURE.
#pragma once

#include "orb/security/zp_tls.h"
#include "orb/wire/zp_cdr.h"

#include <memory>
#include <span>
#include <vector>

namespace zp {

enum class MessageKind : uint8_t {
    Request,
    Reply,
    Cancel,
    LocateRequest,
    LocateReply,
    CloseConnection,
    Error
};
enum class ReplyStatus : uint32_t { Normal, UserException, SystemException, Forward };

// Our service context is an encapsulation of two 64-bit numbers: the control id and the client's id.
constexpr uint32_t CALLER_CONTEXT = 0x5A455000;
// A second one, of requests and replies, has the numbers that go beside the values, as a sequence.
constexpr uint32_t BESIDE_CONTEXT = 0x5A455001;

constexpr uint32_t DEFAULT_MESSAGE_LIMIT = 64 << 20;
constexpr uint32_t CONNECT_LIMIT_MS = 10'000;

inline std::string system_exception_id(int32_t code) {
    return std::string("IDL:omg.org/CORBA/") + zep_exception_name(code) + ":1.0";
}

CdrWriter begin_message(MessageKind kind, ByteOrder order);
void end_message(CdrWriter& message); // Enters the size into the header.

// The numbers are known only when all values have been written, so their context is put in before the others
// that the message has. Gives by how much those and all that follows have moved.
size_t insert_beside(CdrWriter& message, uint32_t other_contexts, std::span<const uint32_t> numbers);
std::vector<uint32_t> read_beside(std::string_view context);

struct Message {
    MessageKind kind;
    CdrReader body;
};

class Link {
public:
    OsSocket socket;
    std::unique_ptr<Tls> tls;

    void send(std::string_view message, const OsDeadline& deadline);
    // What is no message of our version is answered with an error message, and fails.
    Message receive(uint32_t size_limit, const OsDeadline& deadline);
    // Whether the peer has neither closed the connection nor sent anything. If he has, it is of no more use.
    bool is_quiet();

private:
    OsSocketResult receive_some(std::span<uint8_t> room, uint32_t ms);
    void fill_inbox(size_t size, const OsDeadline& deadline);

    std::string inbox_; // It holds what has come and hasn't been handed out.
};

} // namespace zp
