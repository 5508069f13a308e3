// The broker's messages, against bytes written by hand, and what becomes of a call when its connection fails.
#include "appserver/server_test.h"
#include "os/os_socket.h"

#include <future>

using zepd::Fault;

namespace {

using Wire = ServerTest;

// Spaces group the digits for the reader only. They have to go before bytes are parsed or
// compared, because hex() is compared with text that has none.
std::string without_blanks(std::string text) {
    std::erase(text, ' ');
    return text;
}

// It sends and receives bytes as hexadecimal digits.
struct RawPeer {
    OsSocket socket;

    void send(const std::string& spaced) {
        const std::string digits = without_blanks(spaced);
        std::vector<uint8_t> bytes;
        // Two digits make one byte, so "47494f50" becomes four. A placeholder such as "ID" that is
        // still in the text makes std::stoi throw.
        for (size_t at = 0; at < digits.size(); at += 2)
            bytes.push_back(static_cast<uint8_t>(std::stoi(digits.substr(at, 2), nullptr, 16)));
        EXPECT_EQ(socket.send(bytes).count, bytes.size());
    }

    std::string receive(size_t size) {
        std::vector<uint8_t> bytes;
        // Reading byte by byte lets a closed connection end the loop early. The caller then gets
        // fewer than 2 * size digits, or "" if nothing came.
        for (uint8_t byte; bytes.size() < size && socket.receive({&byte, 1});)
            bytes.push_back(byte);
        return hex(bytes);
    }

    // The message is expected in big-endian order.
    std::string receive_message() {
        const std::string header = receive(12);
        // Digits 16 to 23 are bytes 8 to 11, the size of what follows: "00000014" asks for 20 more
        // bytes. A header cut short is returned as it is, since substr and stoul would throw on
        // it.
        return header.size() < 24 ? header : header + receive(std::stoul(header.substr(16), nullptr, 16));
    }
};

// The test plays the server: it gets the request, and gives the reply, in which "ID" stands for the request's
// id.
std::string exchange(const char* operation, const std::string& reply,
                     const std::function<void(ZepStream*)>& caller) {
    // A byte offset into the request, doubled wherever it indexes digits. The id stands before the
    // operation's name, so the length of that name doesn't move it.
    constexpr size_t ID_AT = 48;
    OsSocket listener;
    EXPECT_TRUE(listener.listen_tcp("", "0"));
    // The byte order is fixed so that the expected digits hold on a machine of either order.
    const char* options[] = {"-ORBByteOrder big"};
    const CORBA_Object target = zepd::reference_to(
        "iiop://127.0.0.1:" + std::to_string(listener.local_port()), "K", "", CORBA_ORB_init(options));
    // The server's side needs its own thread: a deferred task would start only at get(), while the
    // caller was already waiting for its reply. It borrows the listener and the reply by
    // reference, which holds because get() comes before the return.
    auto request = std::async(std::launch::async, [&] {
        RawPeer peer;
        EXPECT_TRUE(listener.accept(&peer.socket));
        const std::string message = peer.receive_message();
        std::string answer = reply;
        // Only the first "ID" is replaced. A reply without one goes out unchanged, which lets a
        // test answer with a wrong id or with no id at all.
        if (const size_t at = answer.find("ID"); at != answer.npos)
            answer.replace(at, 2, message.substr(2 * ID_AT, 8));
        peer.send(answer);
        return message.substr(2 * (ID_AT + 4));
    });
    caller(zep_new_request(target, operation).get());
    return request.get();
}

TEST_F(Wire, WideNumbersAreAlignedFromTheStartOfTheMessage) {
    // Offsets count from the first byte of the header. The status ends at byte 36, so four bytes
    // of padding bring the double to 40. Counted from the body, it would need none there. The
    // padding is ee, not zero, to show that its content is ignored.
    const std::string reply = "47494f50 01000001 00000024 00000001 00000009 00000001 77eeeeee ID 00000000 "
                              "eeeeeeee 3ff8000000000000";
    // The length includes the final zero. With "abcd" the name fills bytes 68 to 76 and the empty
    // field behind it ends at 80, where the int64 can start. With "abcdefgh" that field ends at
    // 84, so four more zeros lead to 88.
    const std::pair<const char*, const char*> cases[] = {
        {"a", "00000002 61000000 00000000 00000000"},
        {"abc", "00000004 61626300 00000000 00000000"},
        {"abcd", "00000005 61626364 00000000 00000000"},
        {"abcdefg", "00000008 61626364 65666700 00000000"},
        {"abcdefgh", "00000009 61626364 65666768 00000000 00000000 00000000"},
    };
    for (const auto& [operation, expected] : cases) {
        const std::string request = exchange(operation, reply, [](ZepStream* stream) {
            zep_write(stream, int64_t{0x0102030405060708});
            zep_write(stream, 1.5f);
            zep_write(stream, -2.0);
            stream->invoke(stream);
            EXPECT_EQ(zep_read<double>(stream), 1.5);
        });
        // The float takes four bytes, and four zeros follow it to align the double to eight again.
        EXPECT_EQ(request, without_blanks(std::string("01000000 00000001 4b000000") + expected +
                                          "0102030405060708 3fc00000 00000000 c000000000000000"));
    }
}

TEST_F(Wire, RepliesThatMakeNoSense) {
    // ee6b2800 is 4,000,000,000. As a count of contexts in a body of 12 bytes it is a marshalling
    // error; as the size of the whole body it exceeds a limit. An id that belongs to no call,
    // another version and a wrong start count as failures of the connection.
    const std::pair<const char*, ZepCode> cases[] = {
        {"47494f50 01000001 0000000c 00000000 ID 00000003", ZEP_IMP_LIMIT}, // It forwards the call.
        {"47494f50 01000001 0000000c 00000000 ID 00000009", ZEP_MARSHAL},
        {"47494f50 01000001 0000000c 00000000 ffffffff 00000000", ZEP_COMM_FAILURE},
        {"47494f50 01000001 0000000c ee6b2800 ID 00000000", ZEP_MARSHAL},
        {"47494f50 01000001 0000001c 00000000 ID 00000002 00000002 58000000 00000000 00000000", ZEP_UNKNOWN},
        {"47494f50 01000001 ee6b2800", ZEP_IMP_LIMIT},
        {"47494f50 01020001 00000000", ZEP_COMM_FAILURE},
        {"47494f50 01000006 00000000", ZEP_COMM_FAILURE},
        {"48545450 2f312e31 20343030", ZEP_COMM_FAILURE},
    };
    for (const auto& [reply, code] : cases) {
        exchange("f", reply, [&](ZepStream* stream) {
            stream->invoke(stream);
            // The code is taken out and reset, since a code that is still set would make the read
            // below do nothing. That read must give null without setting a new one.
            EXPECT_EQ(std::exchange(stream->code, ZEP_OK), code) << reply;
            EXPECT_TRUE(zep_read<ZepString>(stream).is_null());
            EXPECT_EQ(stream->code, ZEP_OK);
        });
    }
}

TEST_F(Wire, TheServerAnswersHandWrittenMessages) {
    server.publish("K", {""},
                   [](ZepCall& call) { zep_write(call.stream, zep_read<double>(call.stream) * 2); });
    RawPeer peer;
    ASSERT_TRUE(peer.socket.connect_tcp("", port_of(server.location())));
    // Two messages come at once: a request, and the question where an unknown object is.
    peer.send("47494f50 01000000 0000002c 00000000 00000007 01eeeeee 00000001 4beeeeee 00000002 6600eeee "
              "00000000 eeeeeeee 3ff8000000000000"
              "47494f50 01000003 00000009 00000008 00000001 4c");
    // The double 1.5 comes back as 3. It follows 24 bytes of header and reply fields, so it needs
    // no padding.
    EXPECT_EQ(peer.receive_message(),
              without_blanks("47494f50 01000001 00000014 00000000 00000007 00000000 4008000000000000"));
    EXPECT_EQ(peer.receive_message(), without_blanks("47494f50 01000004 00000008 00000008 00000000"));
    peer.send("47494f50 01020000 00000000");
    // Only the type and the size of zero are compared. The empty read that follows shows that the
    // server then closes the connection.
    EXPECT_TRUE(peer.receive_message().ends_with("0600000000"));
    EXPECT_EQ(peer.receive(1), "");
}

TEST_F(Wire, TheCodeSticks) {
    const AnyObject witness = create("tests/witness");
    server.take_notes();
    ZepStreamPtr stream = zep_new_request(witness, "f__QHH");
    // These two bytes set the conversion error. The later write, the call and the read leave it in
    // place, and kept stays 5. The notes at the end show that this call didn't reach the server.
    stream->ops->write_char(stream.get(), "\x82\xa0", 2);
    stream->ops->write_char(stream.get(), "a", 1);
    stream->invoke(stream.get());
    int32_t kept = 5;
    zep_read(stream.get(), kept);
    EXPECT_EQ(stream->code, ZEP_DATA_CONVERSION);
    EXPECT_EQ(kept, 5);

    stream = zep_new_request(witness, "f__QH", true);
    stream->ops->write_char(stream.get(), "b", 1);
    stream->invoke(stream.get());
    EXPECT_EQ(stream->code, ZEP_OK);
    EXPECT_TRUE(stream->skip_reply);
    // The string becomes a child of the stream, so nothing here frees it separately.
    zep_library().ZepMemory_setParent(zep_library().ZepString_dup("goes with the stream"), stream.get());
    stream->invoke(stream.get());
    EXPECT_EQ(stream->code, ZEP_BAD_INV_ORDER);
    // The call before it has no reply to wait for. This one is waited for, and its note must stand
    // behind the other's.
    witness.call<void>("g__Q");
    EXPECT_EQ(server.take_notes(), (Texts{"f__QH", "f('b')", "g__Q", "g()"}));
}

TEST_F(Wire, OnlyAnOrderlyCloseHasARequestSentAgain) {
    std::atomic<int> runs = 0;
    const AnyObject counter = served_by([&](ZepCall& call) { zep_write(call.stream, ++runs); });
    // 12 bytes of header, 12 of context count, id and status, and 4 of the result. The loop thus
    // cuts the reply at every length short of the whole.
    constexpr int REPLY_SIZE = 28;
    for (int size = 0; size < REPLY_SIZE; ++size) {
        server.faults.arm({Fault::Cut, size});
        EXPECT_RAISES(counter.call<int32_t>("count", "an argument"), "CORBA::COMM_FAILURE");
    }
    EXPECT_EQ(take_log(), Texts(REPLY_SIZE, "count at " + server.location() + ": COMM_FAILURE"));
    server.faults.arm({Fault::Close, 2});
    // The 28 cut calls each ran once, and so does this one after two closes, which gives 29. A
    // repeated cut call would make the number higher. After three closes the caller gives up.
    EXPECT_EQ(counter.call<int32_t>("count"), REPLY_SIZE + 1);
    server.faults.arm({Fault::Close, 3});
    EXPECT_RAISES(counter.call<int32_t>("count"), "CORBA::TRANSIENT");
}

TEST_F(Wire, LimitsOfTimeAndSize) {
    server.publish("K", {""}, [](ZepCall& call) {
        OctetSeq bytes;
        bytes.set_length(zep_read<uint32_t>(call.stream));
        zep_write(call.stream, bytes);
    });
    const auto under = [&](const char* option) {
        return AnyObject::_assume(zepd::reference_to(server.location(), "K", "", orb_with({option})));
    };
    EXPECT_EQ(under("").call<OctetSeq>("f", 5'000'000).length(), 5'000'000u);
    // The 200 bytes of the result alone reach the limit, and the reply's header goes on top. In
    // the next call the reply would be small, but the request is too large.
    EXPECT_RAISES(under("-ORBMaxMessageSize 200").call<void>("f", 200), "CORBA::IMP_LIMIT");
    EXPECT_RAISES(under("-ORBMaxMessageSize 200").call<void>("f", 1, std::string(200, 'x').c_str()),
                  "CORBA::IMP_LIMIT");
    server.faults.arm({Fault::Hold});
    EXPECT_RAISES(under("-ORBReplyTimeout 20").call<void>("f", 1), "CORBA::NO_RESPONSE");
}

TEST_F(Wire, AddressesAreTriedInTurnAndPlainOnesOnlyOnThisComputer) {
    const std::string port = ':' + port_of(server.location());
    // The first address fails by itself, as the next line shows, so success here means that the
    // second was tried.
    EXPECT_FALSE(log_in("iiop://127.0.0.1:1; localhost" + port).is_nil());
    EXPECT_RAISES(log_in("iiop://127.0.0.1:1"), "CORBA::COMM_FAILURE");
    // This is no loopback address, and yet the system takes it for this computer.
    EXPECT_RAISES(log_in("iiop://0.0.0.0" + port), "CORBA::NO_PERMISSION");
    EXPECT_FALSE(log_in("iiop://0.0.0.0" + port, orb_with({"-ORBAllowPlain", "1"})).is_nil());
}

} // namespace
