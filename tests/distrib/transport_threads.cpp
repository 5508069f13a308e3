// Connections, listeners and drivers: one table of cases for every driver that has two ends, then what is
// special to each.
#include "distrib/manager/smimanager.h"
#include "distrib/manager/smireplies.h"
#include "host/run/obprocess.h"
#include "journal_file.h"
#include "os/os_module.h"
#include "os/os_socket.h"
#include "os/os_thread.h"
#include "support/running_session.h"
#include "support/working_folder.h"
#include "watching.h"

#include <csignal>
#include <future>
#include <gtest/gtest.h>
#include <random>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>

namespace {

using Bytes = std::vector<uint8_t>;
using Connection = Counted<SMI_ICONNECTION>;

// These tests put one service on both ends of a connection and send it orders, which it echoes,
// ignores, refuses, or answers by closing or stopping the server. A fixture owns the listener and
// the clients, gives both ends the same driver and name, and on its way out ends the links and
// counts what is left. Cases that need a peer with bad manners drop to a bare socket and write the
// frames by hand. The services work on other threads for most drivers, so tests learn what
// happened from shared atomic counters and poll them. A test has to start the listener before it
// connects, because over TCP the port is chosen at that moment.
constexpr uint8_t SERVICE = 3;
// Messages of this size are meant to keep a sender blocked in the middle of a write until its peer
// reads, which several tests need in order to catch a link at that moment.
constexpr size_t BEYOND_SOCKET_BUFFERS = 6'000'000;
enum Order : uint8_t { ECHO, IGNORE, FAIL, ECHO_AND_CLOSE, STOP_SERVER };

// Above 2000 bytes it fills just some bytes and leaves the rest zero, so that big patterns cost
// little: 70'000 bytes are written in steps of 36, and 6'000'000 in steps of 3001. The seed shifts
// the written values, so two callers with different seeds notice if they get each other's reply.
Bytes pattern(size_t size, unsigned seed = 0) {
    Bytes bytes(size);
    for (size_t i = 0; i < size; i += 1 + size / 2000)
        bytes[i] = static_cast<uint8_t>(i % 251 + seed);
    return bytes;
}

// The test for emptiness keeps memcmp away from the null pointers that empty spans may carry.
bool same(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    return a.size() == b.size() && (a.empty() || memcmp(a.data(), b.data(), a.size()) == 0);
}

// The order is the first byte after the message's header and the blob follows it.
// Echo::processRequest reads them in this sequence, and TenThousandDamagedMessages relies on the
// place of the order.
Counted<SMI_MESSAGE> request(Order order, const Bytes& bytes = {}) {
    const Counted message = new SMI_MESSAGE;
    message->initRequest(SERVICE);
    message->writeByte(order);
    message->writeBlob(bytes);
    return message;
}

// KX_OK when the bytes have come back, else the failure at this end or the one that the peer has sent.
int32_t call(SMI_ICONNECTION& connection, Order order, const Bytes& bytes = {}) {
    const Counted message = request(order, bytes);
    Counted<SMI_MESSAGE> reply;
    int32_t result = connection.sendMessage(*message, SMI_SEND::Synchronous);
    // The sequence number is what ties the reply to this request, so several threads can call over
    // one connection at the same time.
    if (result < 0 || (result = connection.waitReply(message->getSequenceNumber(), &reply)) < 0)
        return result;
    SMI_MESSAGE_ITER in = reply->createIterator();
    // A failure that processRequest returns at the far end arrives as a reply of the error service
    // with the code as its first long. That is how the order FAIL comes back as SMI_NO_SESSION.
    if (reply->getServiceId() == SMI_ERROR_SERVICE)
        return in.readLong();
    return same(in.readBlob(), bytes) ? KX_OK : SMI_BAD_FORMAT;
}

// What the services of a test have seen, and how they behave.
struct Tally {
    // Services at both ends count here from their own threads, hence the atomics. The counters run
    // on through a whole test unless it resets one, so a loop has to compare with the running
    // total.
    std::atomic<int> services, ignored, broken, closed_by_peer, lost_by_clients, shutdowns, idle_votes;
    std::atomic<bool> agrees_to_close = true;
    std::atomic<bool> closes_at_shutdown = true;
};

// Like the protocol's own service it holds its connection, and closes it at the end.
class Echo final : public KX_COUNTED<SMI_ISERVICE> {
public:
    // The reference to the tally requires that the factory, which contains it, outlives the
    // services. The fixture holds the factory and checks that no service is left before it goes.
    Echo(SMI_ICONNECTION& connection, Tally& tally) : connection_(&connection), tally_(tally) {
        ++tally.services;
    }
    ~Echo() override { --tally_.services; }

    int32_t processRequest(SMI_MESSAGE& message) override {
        SMI_MESSAGE_ITER in = message.createIterator();
        const uint8_t order = in.readByte();
        const std::span<const uint8_t> bytes = in.readBlob();
        if (in.status() < 0)
            return in.status();
        // This returns before the peer is marked as admitted. A peer that sends nothing but FAIL
        // therefore stays a stranger to the listener, and the limits on logging in go on applying
        // to it.
        if (order == FAIL)
            return connection_->setErrorV(SMI_NO_SESSION, 1);
        // From here on the listener's LoginSize and LoginTime no longer hold for this peer. With a
        // LoginSize of 1000, a first small echo is what lets a following one of 90'000 bytes
        // through.
        connection_->setPeer(SMI_PEER::Admitted);
        if (order == IGNORE) {
            ++tally_.ignored;
            return KX_OK;
        }
        const Counted reply = connection_->createMessage();
        reply->initReply(SERVICE, true, message.getSequenceNumber());
        reply->writeBlob(bytes);
        // The reply is handed over before the orders to close or stop are carried out, and the
        // callers of ECHO_AND_CLOSE and STOP_SERVER expect to receive it although the link ends
        // right behind it.
        connection_->sendMessage(*reply, SMI_SEND::Asynchronous);
        if (order == ECHO_AND_CLOSE)
            connection_->close();
        if (order == STOP_SERVER) {
            // Listening ends first, so that no new client slips in while the existing connections
            // are told to close. This connection is among them, and the call runs inside its own
            // request.
            connection_->getListener()->stopListening();
            connection_->getListener()->closeAllConnections();
        }
        return KX_OK;
    }
    // Both ends report here, and is_client adds 1 for a client and 0 for a server. An end that
    // closes its own link is not expected to report, so the counters show what the other side did.
    void connectionLost(bool is_client, SMI_LINK_END how) override {
        tally_.lost_by_clients += is_client;
        ++(how == SMI_LINK_END::Broken ? tally_.broken : tally_.closed_by_peer);
        // Nobody else closes a server's end, and this service holds a reference to it. A client's
        // end is left to the test that owns it, which may want to connect it again.
        if (!is_client)
            connection_->close();
    }
    void shutdown(const char16_t*) override {
        ++tally_.shutdowns;
        // A test can switch this off to hold a connection in the state between being told to close
        // and being closed.
        if (tally_.closes_at_shutdown)
            connection_->close();
    }
    bool canCloseIdle(uint32_t) override {
        // The answer is read before the vote is counted. A test waits for the count and then
        // changes the answer, and in the other order the new answer could slip into a vote that
        // had already been counted.
        const bool agrees = tally_.agrees_to_close;
        ++tally_.idle_votes;
        return agrees;
    }

private:
    const Connection connection_;
    Tally& tally_;
};

// The manager asks the same factory for the services of clients and of servers, so one tally sees
// both ends.
struct EchoFactory final : KX_COUNTED<SMI_ISERVICE_FACTORY> {
    Counted<SMI_ISERVICE> createService(SMI_ICONNECTION& connection) override {
        return new Echo(connection, tally);
    }
    Tally tally;
};

// Every test ends as a run does, and must leave no thread, socket or service behind.
class Transport : public testing::Test {
protected:
    Transport() {
        manager.registerServiceFactory(SERVICE, factory.get());
        // The limit lies far above BEYOND_SOCKET_BUFFERS, so that big first messages pass although
        // their sender has not been admitted yet. Tests of the limits set their own values before
        // they listen.
        listener->putProperty(u"LoginSize", u"100000000");
        listener->putProperty(u"LoginTime", u"3600000"); // Nobody logs in here, and machines can be busy.
    }
    // The order matters: the listener goes first so that nothing new arrives, then the links end
    // and the clients are closed and released, and then the threads are joined. After that no
    // thread can still hold a service or a socket, so the two counts at the end are final. The
    // factory is taken out of the manager because the manager is shared by the tests and would
    // otherwise keep it.
    ~Transport() override {
        manager.releaseListener(listener);
        smi_end_all_links();
        for (const Connection& connection : clients)
            connection->close();
        clients.clear();
        os_threads_join_all();
        manager.registerServiceFactory(SERVICE, nullptr);
        EXPECT_EQ(tally.services, 0);
        EXPECT_EQ(open_descriptors(), descriptors_before);
    }

    // Both ends get the same three properties, which is how they find each other. The folder is
    // relative and so lies in the test's own working folder.
    void address(SMI_ICOMMON& end) {
        end.putProperty(SMI_DRIVER_NAME, driver.c_str());
        end.putProperty(SMI_APPLICATION_NAME, name.c_str());
        end.putProperty(u"PipeFolder", u"pipes");
    }

    // This compares the exact spelling, so a test that wants the TCP branches of the helpers has
    // to write the driver's name this way, although the manager itself ignores case.
    bool over_tcp() const { return driver == u"Winsock"; }

    void choose_free_port() {
        // The probe gives its port back when it leaves this function, and the listener or a client
        // can then use the number as its application name.
        OsSocket probe;
        EXPECT_TRUE(probe.listen_tcp("", "0"));
        name = shr_format(u"%u", probe.local_port());
    }

    // Another process may take a port between the look and the use.
    void listen(uint32_t idle_timeout_ms = 0) {
        // For TCP each round picks a new port and addresses the listener again. The failure at the
        // end leaves this helper but not the test that called it.
        for (int tries = 0; tries < 20; ++tries) {
            if (over_tcp())
                choose_free_port();
            address(*listener);
            if (listener->startListening(idle_timeout_ms) == KX_OK)
                return;
        }
        FAIL() << shr_to_utf8(listener->getErrorText());
    }

    Connection unconnected(const char16_t* options = u"") {
        // The fixture keeps a reference of its own, so that its destructor can close the
        // connection even if the test has dropped it. The vector is not locked, so connections
        // have to be made on the test's main thread.
        const Connection connection = clients.emplace_back(manager.createConnection());
        address(*connection);
        connection->setProperty(SMI_OPTIONS, options);
        return connection;
    }
    Connection connect(const char16_t* options = u"") {
        const Connection connection = unconnected(options);
        EXPECT_EQ(connection->connect(), KX_OK) << shr_to_utf8(connection->getErrorText());
        return connection;
    }

    size_t served() { return listener->createConnectionIterator().size(); }
    // For tests with exactly one connection. It polls because the server's end may turn up in the
    // listener's list later than the client's connect returns.
    Connection server_end() {
        EXPECT_TRUE(eventually([&] { return served() == 1; }));
        return listener->createConnectionIterator().at(0);
    }

    const WorkingFolder folder;
    // Members are initialised in the order of their declaration. The count is taken after the
    // working folder exists and before the listener does, so descriptors that belong to the
    // transport show up as a difference at the end.
    const size_t descriptors_before = open_descriptors();
    SMI_SERVICE_MANAGER& manager = SMI_SERVICE_MANAGER::instance();
    const Counted<EchoFactory> factory = new EchoFactory;
    Tally& tally = factory->tally;
    SMI_ILISTENER* listener = manager.createListener();
    std::vector<Connection> clients;
    std::u16string driver = u"Inproc";
    std::u16string name = u"shop";
};

class AnyDriver : public Transport, public testing::WithParamInterface<const char*> {
protected:
    // The base has already created the listener, but that has no address until listen(), so
    // setting the driver here is early enough.
    AnyDriver() { driver = shr_from_utf8(GetParam()); }
};

// For the drivers with a socket under them, where a test can be the peer itself.
class StreamDriver : public AnyDriver {
protected:
    using Header = std::array<uint32_t, 6>;

    // The pipe's path is fixed, so tests with a raw client leave the name at "shop". For TCP the
    // name is the port that listen() has chosen.
    OsSocket raw_client() {
        OsSocket socket;
        EXPECT_TRUE(over_tcp() ? socket.connect_tcp("", shr_to_utf8(name))
                               : socket.connect_local("pipes/shop"));
        return socket;
    }
    OsSocket raw_server() {
        std::filesystem::create_directory("pipes");
        // No listener prepares the folder here, and the driver refuses a folder that is open to
        // others, so the rights are narrowed by hand.
        std::filesystem::permissions("pipes", std::filesystem::perms::owner_all);
        OsSocket socket;
        EXPECT_TRUE(over_tcp() ? socket.listen_tcp("", "0") : socket.listen_local("pipes/shop"));
        // The system picks the port, and the name follows it, so that connect() afterwards reaches
        // this socket and not a listener.
        if (over_tcp())
            name = shr_format(u"%u", socket.local_port());
        return socket;
    }

    // The header goes out as six numbers in the machine's own byte order, the length of the body
    // first. Header and body are not compared, so a test can promise more than it sends.
    static void write(OsSocket& socket, Header header, std::span<const uint8_t> body = {}) {
        const auto stored = std::bit_cast<std::array<uint8_t, sizeof header>>(header);
        EXPECT_EQ(socket.send(stored, body).count, stored.size() + body.size());
    }
    static void write(OsSocket& socket, std::span<const uint8_t> message) {
        write(socket, {static_cast<uint32_t>(message.size()), 1}, message);
    }
    // A link that was reset gives zeros as well, because recv then writes nothing into the header.
    // Callers can therefore use the zero header as the sign that the server has ended the link,
    // and without a timeout they wait until it does.
    static Header read_header(OsSocket& socket) { // all zero at the end
        Header header = {};
        recv(socket.descriptor(), header.data(), sizeof header, MSG_WAITALL);
        return header;
    }
    static Bytes read_body(OsSocket& socket, size_t length) {
        Bytes bytes(length);
        EXPECT_EQ(recv(socket.descriptor(), bytes.data(), length, MSG_WAITALL), ssize_t(length));
        return bytes;
    }
};

std::string name_of(const testing::TestParamInfo<const char*>& info) {
    return info.param;
}
INSTANTIATE_TEST_SUITE_P(, AnyDriver, testing::Values("Inproc", "NamedPipes", "Winsock"), name_of);
INSTANTIATE_TEST_SUITE_P(, StreamDriver, testing::Values("NamedPipes", "Winsock"), name_of);

} // namespace

// --- Every driver ------------------------------------------------------------------------------------------

TEST_P(AnyDriver, CarriesMessagesOfAnySizeInPiecesOfAnySize) {
    listen();
    // The smallest buffer is shorter than the 23 bytes of an empty request, so even a message's
    // own header has to be put together from pieces.
    for (const char16_t* options : {u"", u"BufSize=512", u"BufSize=7"}) {
        const Connection client = connect(options);
        for (const size_t size : {0, 1300, 8192, 70'000})
            EXPECT_EQ(call(*client, ECHO, pattern(size)), KX_OK) << size;
        EXPECT_EQ(call(*client, FAIL), SMI_NO_SESSION);
    }
    // One connection was made for each of the three options, and the earlier ones stay open
    // because the fixture holds them.
    EXPECT_EQ(listener->getStatistics().get(SMI_STATISTICS::CONNECTIONS_OPENED), 3u);
}

// Both readers answer while both senders still write, and no socket holds that much.
TEST_P(AnyDriver, RequestsCrossWithoutStandingStill) {
    listen();
    // The server's end can send requests too. Callers 0 and 2 use the client's end, 1 and 3 the
    // server's, so both directions carry two big requests and two big replies at once.
    const Connection ends[] = {connect(), server_end()};
    std::vector<std::jthread> callers;
    for (unsigned i = 0; i < 4; ++i) {
        callers.emplace_back([&, i] {
            // Each caller has its own seed, so a reply that reached the wrong caller would come
            // out as SMI_BAD_FORMAT. The rounds that follow begin with an empty blob and grow by
            // one byte.
            EXPECT_EQ(call(*ends[i % 2], ECHO, pattern(BEYOND_SOCKET_BUFFERS, i)), KX_OK);
            for (unsigned round = 0; round < 100; ++round)
                EXPECT_EQ(call(*ends[i % 2], ECHO, pattern(round, i)), KX_OK);
        });
    }
}

TEST_P(AnyDriver, WhatWasSentArrivesBeforeTheClose) {
    listen();
    // The long timeout keeps a slow machine from cutting the disconnect short while the 50
    // requests are still being worked through.
    const Connection client = connect(u"TimeOut=100000");
    for (int i = 0; i < 50; ++i)
        EXPECT_EQ(client->sendMessage(*request(IGNORE), SMI_SEND::Asynchronous), KX_OK);
    EXPECT_EQ(client->disconnect(), KX_OK);
    ASSERT_TRUE(eventually([&] { return tally.closed_by_peer == 1 && served() == 0; }));
    EXPECT_EQ(tally.ignored, 50);
    // The client left of its own accord, so its service hears of no loss, and the server sees an
    // orderly close and not a broken link.
    EXPECT_EQ(tally.lost_by_clients + tally.broken, 0);
    EXPECT_EQ(call(*client, ECHO), SMI_NOT_CONNECTED);
    EXPECT_EQ(client->getErrorNumber(), 57);

    // The other way round, and on the server's own reader thread. The connection serves again afterwards.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(client->connect(), KX_OK);
        EXPECT_EQ(call(*server_end(), ECHO), KX_OK);
        // The service closes the connection on the thread that is still handling this request. The
        // 1300 bytes have to come back whole before the client sees the end.
        EXPECT_EQ(call(*client, ECHO_AND_CLOSE, pattern(1300)), KX_OK);
        EXPECT_EQ(client->waitForDisconnect(), KX_OK);
        ASSERT_TRUE(eventually([&] { return served() == 0; }));
    }
}

TEST_P(AnyDriver, AServerThatKeepsTheLinkOpenDoesNotKeepTheClient) {
    listen();
    const Connection client = connect(u"TimeOut=100");
    EXPECT_EQ(call(*client, ECHO), KX_OK);
    // Nobody at the server closes anything, so the client waits its 100 milliseconds, ends the
    // link itself and still reports success. The server then sees an orderly close.
    EXPECT_EQ(client->waitForDisconnect(), KX_OK);
    EXPECT_TRUE(eventually([&] { return tally.closed_by_peer == 1 && served() == 0; }));
}

TEST_P(AnyDriver, AnEndAtEitherSideFreesTheCaller) {
    listen();
    for (const bool by_server : {true, false}) {
        // The counter is reset because both rounds wait for it to reach 1, which shows that the
        // request is at the server and its caller is waiting for a reply that won't come.
        tally.ignored = 0;
        const Connection client = connect();
        auto waiting = std::async(std::launch::async, [&] { return call(*client, IGNORE); });
        ASSERT_TRUE(eventually([&] { return tally.ignored == 1; }));
        (by_server ? server_end() : client)->close();
        EXPECT_EQ(waiting.get(), KX_FAIL);
        // The losses are a running total: the first round brings the client's count to 1, and the
        // second must leave it there, since a client that closes its own end has lost nothing.
        ASSERT_TRUE(eventually([&] { return tally.lost_by_clients == 1 && served() == 0; }));
    }
}

TEST_P(AnyDriver, AServerStopsWhileBusy) {
    listen();
    std::atomic<int> busy = 0;
    std::vector<std::jthread> callers;
    for (int i = 0; i < 8; ++i) {
        // The connection is made in the capture, and so on the main thread, because connect()
        // appends to the fixture's unlocked vector.
        callers.emplace_back([&, client = connect()] {
            int32_t result = call(*client, ECHO);
            // The thread counts as busy after its first call, so the server is stopped when all
            // eight have been through one.
            for (++busy; result == KX_OK;)
                result = call(*client, ECHO, pattern(1300));
            // A call may fail in several ways when the server stops, but a reply that did arrive
            // must not hold the wrong bytes.
            EXPECT_NE(result, SMI_BAD_FORMAT);
        });
    }
    EXPECT_TRUE(eventually([&] { return busy == 8; }));
    EXPECT_EQ(call(*connect(), STOP_SERVER), KX_OK);
    callers.clear();
    // Eight callers and the connection that gave the order make nine services that were told to
    // shut down.
    EXPECT_TRUE(eventually([&] { return tally.shutdowns == 9 && served() == 0; }));
    if (!over_tcp()) { // a port that is free again may be anybody's
        EXPECT_EQ(unconnected()->connect(), SMI_SERVER_NOT_FOUND);
    }

    // The same listener can start again after a stop. For TCP it gets a new port, and the new
    // client is addressed after that.
    listen();
    EXPECT_EQ(call(*connect(), ECHO), KX_OK);
}

TEST_P(AnyDriver, TwoHundredClientsAtOnce) {
    listen();
    for (int i = 0; i < 200; ++i)
        connect();
    // The calls start when the 200 connections are open, and the connection's number serves as
    // seed so that replies can be told apart.
    for (const Connection& client : clients)
        EXPECT_EQ(call(*client, ECHO, pattern(100, client->getId())), KX_OK);
    EXPECT_EQ(served(), 200u);
}

// Nothing holds either end, so each goes on whichever thread lets go of it last.
TEST_P(AnyDriver, ConnectionsThatNobodyHoldsEndThemselves) {
    listen();
    // Without a factory no service is created, and so none holds its connection. The client is
    // also made directly from the manager, because unconnected() would keep a reference in the
    // fixture.
    manager.registerServiceFactory(SERVICE, nullptr);
    for (int i = 0; i < 30; ++i) {
        const Connection client = manager.createConnection();
        address(*client);
        EXPECT_EQ(client->connect(), KX_OK);
        // With no service to take the request the call has to fail, but it must return.
        EXPECT_LT(call(*client, ECHO), 0);
        // Listing the server's ends here gives this thread a chance to be the one that lets go of
        // a connection last.
        served();
    }
}

// --- Peers that die or lie ---------------------------------------------------------------------------------

TEST_P(StreamDriver, SpeaksItsFrame) {
    listen();
    OsSocket peer = raw_client();
    write(peer, {0, 0, 2, 12345}); // an acknowledgement of nothing
    // A control frame of an unknown kind has to be skipped: the request behind it is still
    // answered.
    write(peer, {0, 0, 9});
    write(peer, request(ECHO, pattern(1278))->getBuffer());
    EXPECT_EQ(read_header(peer), (Header{1300, 1}));
    // A reply has 22 bytes before its data, so 1278 bytes of pattern make the 1300 that the header
    // announces.
    EXPECT_TRUE(same(std::span<const uint8_t>(read_body(peer, 1300)).subspan(22), pattern(1278)));
    // A control frame with 1 in its third field asks for an acknowledgement and gives a number.
    // The answer has 2 there and the same number, and then the server ends the link.
    write(peer, {0, 0, 1, 77});
    EXPECT_EQ(read_header(peer), (Header{0, 0, 2, 77}));
    EXPECT_EQ(read_header(peer), Header{});
}

TEST_P(StreamDriver, AClientDiesAtEveryByte) {
    listen();
    const Counted message = request(ECHO, pattern(5));
    const auto header = std::bit_cast<std::array<uint8_t, 24>>(Header{uint32_t(message->getLength()), 1});
    Bytes frame(header.begin(), header.end());
    frame.insert(frame.end(), message->getBuffer().begin(), message->getBuffer().end());
    // The message has 28 bytes, 23 and the 5 of the pattern, so the frame has 52 and there are 52
    // clients. The last one sends its frame whole but goes without a farewell, and so counts as
    // broken too.
    for (size_t length = 1; length <= frame.size(); ++length)
        EXPECT_TRUE(raw_client().send(std::span(frame).first(length)));

    OsSocket boaster = raw_client(), stranger = raw_client();
    // The length promises the largest number that fits while 100 bytes follow. The stranger's
    // header has an unknown number in its second field. These two are the 2 that are added to the
    // count below.
    write(boaster, {0xFFFFFFFF, 1}, pattern(100));
    boaster.shut_down();
    write(stranger, {5, 7});
    EXPECT_TRUE(eventually([&] { return tally.broken == int(frame.size()) + 2 && served() == 0; }));
    EXPECT_EQ(call(*connect(), ECHO), KX_OK);
}

TEST_P(StreamDriver, AServerIsKilledInTheMiddle) {
    OsSocket server = raw_server();
    // A real process is needed because the link has to end as the system ends it, without any code
    // of this library running at the server's side.
    const pid_t child = fork();
    if (child == 0) {
        OsSocket peer;
        // The child waits for the first header, promises 1300 bytes and sends 4. The client is
        // then still writing its big request and is also in the middle of reading a reply.
        if (server.accept(&peer) && read_header(peer) != Header{})
            write(peer, {1300, 1}, OsSocket::Bytes(reinterpret_cast<const uint8_t*>("part"), 4));
        // The signal ends the child at once, so it runs no destructors and doesn't go on with the
        // parent's test.
        raise(SIGKILL);
    }
    // The parent gives up its copy of the listening socket. Otherwise the port or pipe would live
    // on after the child's death.
    server = {};
    const Connection client = connect();
    EXPECT_LT(call(*client, ECHO, pattern(BEYOND_SOCKET_BUFFERS)), 0);
    waitpid(child, nullptr, 0);
    EXPECT_TRUE(eventually([&] { return tally.broken == 1; }));
    EXPECT_EQ(tally.lost_by_clients, 1);
    EXPECT_EQ(call(*client, ECHO), SMI_NOT_CONNECTED);
}

TEST_P(StreamDriver, APeerThatNeverReadsIsGivenUp) {
    OsSocket server = raw_server(), peer;
    // The connection succeeds before anybody accepts it, since the system queues it for the
    // listening socket.
    const Connection client = connect(u"TimeOut=100");
    ASSERT_TRUE(server.accept(&peer));
    auto sending =
        std::async(std::launch::async, [&] { return call(*client, ECHO, pattern(BEYOND_SOCKET_BUFFERS)); });
    // The header shows that the sender has begun. Nothing is read after it, so the sender stays
    // blocked until disconnect gives up after the timeout and frees it.
    read_header(peer);
    EXPECT_EQ(client->disconnect(), KX_OK);
    EXPECT_LT(sending.get(), 0);
}

TEST_P(StreamDriver, StrangersCanSendLittleAndHaveLittleTime) {
    listener->putProperty(u"LoginSize", u"1000");
    listener->putProperty(u"MessageSize", u"100000");
    listen();
    OsSocket boaster = raw_client();
    // One byte over LoginSize is refused on the strength of the header, without waiting for the
    // body. LoginTime is still an hour here, so it can't be what ended the link.
    write(boaster, {1001, 1});
    EXPECT_EQ(read_header(boaster), Header{});
    const Connection known = connect();
    EXPECT_EQ(call(*known, ECHO), KX_OK);
    EXPECT_EQ(call(*known, ECHO, pattern(90'000)), KX_OK);

    // The new time works on a listener that is already running. The known client has been admitted
    // by its first echo and outlives it.
    listener->putProperty(u"LoginTime", u"50");
    OsSocket silent = raw_client();
    EXPECT_EQ(read_header(silent), Header{});
    OsSocket deaf = raw_client(); // It asks on and on, and reads no answer.
    const Counted question = request(FAIL);
    const auto header = std::bit_cast<std::array<uint8_t, 24>>(Header{uint32_t(question->getLength()), 1});
    // The loop ends when the server drops the link and sending fails. FAIL does not admit the
    // peer, so its login time runs out although it keeps talking.
    while (deaf.send(header, question->getBuffer())) {
    }
    EXPECT_TRUE(eventually([&] { return served() == 1; }));
    EXPECT_EQ(call(*known, ECHO), KX_OK);
    // Admitted peers are still bound by MessageSize, here 100'000.
    EXPECT_LT(call(*known, ECHO, pattern(100'001)), 0);
}

// As a computer that sleeps: what is meant for it would pile up at the server.
TEST_P(StreamDriver, WhereIdleClientsGoADeafOneGoesToo) {
    // The service votes against closing idle connections, so an ordinary idle check can't be what
    // removes this one. The peer is admitted by its request, so the login time doesn't remove it
    // either.
    tally.agrees_to_close = false;
    listen(100);
    OsSocket deaf = raw_client();
    write(deaf, request(IGNORE)->getBuffer());
    ASSERT_TRUE(eventually([&] { return tally.ignored == 1; }));
    const Counted news = request(ECHO, pattern(BEYOND_SOCKET_BUFFERS));
    // Even an asynchronous send has to end with a failure when the peer takes nothing, and must
    // not block the server's thread for good.
    EXPECT_LT(server_end()->sendMessage(*news, SMI_SEND::Asynchronous), 0);
    EXPECT_TRUE(eventually([&] { return served() == 0; }));
}

TEST_P(StreamDriver, TheSilentMakeRoomWhenManyWantToLogIn) {
    listener->putProperty(u"Logins", u"2");
    listen();
    const Connection known = connect();
    EXPECT_EQ(call(*known, ECHO), KX_OK);
    OsSocket silent[] = {raw_client(), raw_client()};
    // The known client has logged in and takes no place among the two logins. The silent ones fill
    // both, and the next client makes one too many.
    ASSERT_TRUE(eventually([&] { return served() == 3; }));

    const Connection next = connect();
    // The manager's clock is moved instead of waiting. Two connections must remain, and the calls
    // below show that they are the known client and the newest one.
    manager.advanceClock(2001);
    ASSERT_TRUE(eventually([&] { return served() == 2; }));
    EXPECT_EQ(call(*next, ECHO), KX_OK);
    EXPECT_EQ(call(*known, ECHO), KX_OK);
    for (OsSocket& gone : silent)
        EXPECT_EQ(read_header(gone), Header{});
}

TEST_P(StreamDriver, TenThousandDamagedMessages) {
    listen();
    OsSocket peer = raw_client();
    // The replies have to be read while the requests are written, or both ends would come to stand
    // still with full sockets.
    std::jthread drain([&] {
        while (const uint32_t length = read_header(peer)[0])
            read_body(peer, length);
    });
    // The generator keeps its default seed, so a run that fails can be repeated with the same
    // damage.
    std::mt19937 random;
    const Counted sound = request(ECHO, pattern(9));
    for (int i = 0; i < 10'000; ++i) {
        Bytes bytes(sound->getBuffer().begin(), sound->getBuffer().end());
        // The byte behind the message's header is the order. It stays ECHO, because a random one
        // could close the connection, stop the server or be counted as ignored.
        if (const size_t at = random() % bytes.size(); at != SMI_HEADER_LENGTH) // the order stays
            bytes[at] = static_cast<uint8_t>(random());
        // Odd rounds keep the 32 bytes of the message, even ones cut it to between 1 and 32. The
        // frame's length is computed afterwards and is right, so the damage lies in the message
        // and the stream stays in step.
        bytes.resize(i % 2 ? bytes.size() : 1 + random() % bytes.size());
        write(peer, bytes);
    }
    write(peer, request(IGNORE)->getBuffer());
    EXPECT_TRUE(eventually([&] { return tally.ignored == 1; }));
    // The acknowledgement has a length of 0, which ends the draining loop. The thread is joined
    // before the socket goes, as it was declared after it.
    write(peer, {0, 0, 1});
}

// --- Pipes -------------------------------------------------------------------------------------------------

TEST_F(Transport, PipesTellTheirFailuresApart) {
    driver = u"namedpipes";
    const Connection client = unconnected(u"TimeOut=10");
    // Both failures give the same code, so they are told apart by the text at the end of the
    // message.
    const auto fails_with = [&](uint32_t text) {
        return client->connect() == SMI_COMMUNICATION && client->getErrorText().ends_with(kx_message(text));
    };
    EXPECT_EQ(client->connect(), SMI_SERVER_NOT_FOUND);
    std::filesystem::create_directory("pipes");
    std::filesystem::permissions("pipes", std::filesystem::perms::owner_all);
    {
        // The server accepts nobody and its queue is cut to the minimum, so the first client fills
        // it and the next one finds the server busy. The same live socket also keeps the listener
        // from taking over the name.
        OsSocket server, first;
        ASSERT_TRUE(server.listen_local("pipes/shop"));
        ::listen(server.descriptor(), 0);
        ASSERT_TRUE(first.connect_local("pipes/shop"));
        EXPECT_EQ(client->connect(), SMI_SERVER_BUSY);
        address(*listener);
        EXPECT_EQ(listener->startListening(0), SMI_COMMUNICATION);
    }
    EXPECT_EQ(client->connect(), SMI_SERVER_NOT_FOUND); // the dead server's file is still there
    // The listener has to replace the file that the dead server has left behind.
    listen();
    EXPECT_EQ(listener->startListening(0), SMI_ALREADY_LISTENING);

    client->putProperty(SMI_LOCATION, u"some other computer");
    EXPECT_TRUE(fails_with(21006));
    // These names for this computer are accepted in any case of letters, while another computer's
    // name is refused above.
    for (const char16_t* here : {u".", u"LocalHost", u"127.0.0.1"}) {
        client->putProperty(SMI_LOCATION, here);
        EXPECT_EQ(client->connect(), KX_OK);
    }
    client->putProperty(SMI_APPLICATION_NAME, nullptr);
    EXPECT_TRUE(fails_with(21009));
}

TEST_F(Transport, PipesStayInAGuardedFolderAndAdmitByAccount) {
    driver = u"NamedPipes";
    // The name tries to climb out of the folder, is longer than a socket's path may be and has a
    // letter outside ASCII. It still has to become one file inside the folder.
    name = u"../" + std::u16string(300, u'x') + u"店";
    // Neither entry fits the account that runs the test: one is a name that nobody should have,
    // the other is the test's own number plus 1.
    listener->putProperty(u"Accounts", shr_format(u"no-such-user %u", os_own_user() + 1).c_str());
    listen();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("pipes"), {}), 1);
    // The connect itself succeeds, and the refusal shows at the first call. A refused peer isn't
    // counted as an opened connection.
    EXPECT_LT(call(*connect(), ECHO), 0);
    EXPECT_EQ(listener->getStatistics().get(SMI_STATISTICS::CONNECTIONS_OPENED), 0u);
    // The two long names differ in their last letter alone and must still lead to different files.
    name.back() = u'!';
    EXPECT_EQ(unconnected()->connect(), SMI_SERVER_NOT_FOUND);

    listener->stopListening();
    EXPECT_TRUE(std::filesystem::is_empty("pipes"));
    // Once others can write to the folder, both ends refuse to use it.
    std::filesystem::permissions("pipes", std::filesystem::perms::all);
    EXPECT_EQ(listener->startListening(0), SMI_COMMUNICATION);
    EXPECT_EQ(unconnected()->connect(), SMI_COMMUNICATION);
}

// --- Sockets -----------------------------------------------------------------------------------------------

// The port stays taken, so it can't become anybody's.
TEST_F(Transport, ASocketClientNamesTheServerThatDoesNotListen) {
    driver = u"Winsock";
    OsSocket silent;
    ASSERT_TRUE(silent.listen_tcp("", "0"));
    // Shut down but not closed, the socket keeps its port and answers nobody.
    silent.shut_down();
    name = shr_format(u"%u", silent.local_port());
    const Connection client = unconnected();
    for (const std::u16string host : {u"", u"127.0.0.1"}) {
        client->putProperty(SMI_LOCATION, host.c_str());
        EXPECT_EQ(client->connect(), SMI_SERVER_NOT_FOUND);
        const std::u16string server = host.empty() ? name : host + u':' + name;
        EXPECT_NE(client->getErrorText().find(u'\'' + server + u'\''), std::u16string::npos);
    }
}

// The system gives even ports to clients, one after the other, and so in the end the one that is asked for.
TEST(Sockets, AClientThatInsistsDoesNotReachItself) {
    // This many even ports are taken as the system's round, and three rounds are tried, so that
    // the wanted port comes up as the client's own.
    constexpr int CLIENTS_PORTS = 15'000;
    OsSocket probe;
    ASSERT_TRUE(probe.listen_tcp("", "0"));
    // An odd port is rounded down to the even one below it, for example 40001 to 40000, because
    // clients get even ones.
    const int port = probe.local_port() & ~1;
    probe = {};
    for (int i = 0; i < 3 * CLIENTS_PORTS; ++i) {
        OsSocket client;
        const bool has_connected = bool(client.connect_tcp("", std::to_string(port)));
        // A TCP socket whose own port is the port it calls can connect to itself. Reaching some
        // other process there is allowed, so both conditions are needed.
        ASSERT_FALSE(has_connected && client.local_port() == port) << "after " << i << " others";
    }
}

// --- The manager and the listener --------------------------------------------------------------------------

TEST_F(Transport, TheLocalDriverServesOnTheSendingThread) {
    driver = u"Local";
    const Connection client = connect();
    EXPECT_EQ(client->sendMessage(*request(IGNORE), SMI_SEND::Asynchronous), KX_OK);
    // No polling is needed: the request has been served by the time the send returns.
    EXPECT_EQ(tally.ignored, 1);
    EXPECT_EQ(call(*client, ECHO, pattern(1300)), KX_OK);
    address(*listener);
    EXPECT_EQ(listener->startListening(0), SMI_NO_LISTENER_DRIVER);
}

TEST_F(Transport, DriversComeFromModulesButNotFromTheWorkingFolder) {
    const auto module = std::filesystem::path(os_program_path()).parent_path() / "libdistrib_module.so";
    std::filesystem::copy_file(module, "near.so");
    // These have to come before the module is loaded, since the bare name is known afterwards. A
    // path relative to the working folder is refused with or without "./".
    for (const char16_t* unknown : {u"Mirror", u"Mirror@./near.so", u"Mirror@near.so"}) {
        driver = unknown;
        EXPECT_EQ(unconnected()->connect(), SMI_NO_CONNECTION_DRIVER);
    }
    // The full path loads the module and registers its driver. The second round finds it by name
    // alone, in other letters.
    for (const std::u16string& known : {u"Mirror@" + module.u16string(), std::u16string(u"MIRROR")}) {
        driver = known;
        const Connection client = connect();
        EXPECT_EQ(call(*client, ECHO), SMI_CHARACTER_SETS_DIFFER);
        // A peer with a different character set ends the connection, so the second call finds
        // none.
        EXPECT_EQ(call(*client, ECHO), SMI_NOT_CONNECTED);
    }
    // That the answer is "replaced" shows that the lower-case name means the same entry.
    EXPECT_EQ(manager.registerDriver(u"mirror", nullptr, nullptr), SMI_DRIVER_REPLACED);
}

TEST_F(Transport, ConnectionsThatAreBeingClosedRefuseRequests) {
    listen();
    // The service doesn't close when it is told to, so the connection stays in the closing state.
    // Otherwise the client would see a lost link and not a refusal.
    tally.closes_at_shutdown = false;
    const Connection client = connect();
    const uint32_t id = server_end()->getId();
    EXPECT_EQ(listener->findConnection(id), server_end());
    listener->closeAllConnections();
    EXPECT_FALSE(listener->findConnection(id));
    EXPECT_EQ(call(*client, ECHO), SMI_SERVER_REFUSES);
}

TEST_F(Transport, IdleConnectionsGoWhenTheirServicesAgree) {
    constexpr uint32_t HOUR = 3'600'000;
    tally.agrees_to_close = false;
    listen(HOUR);
    const Connection old = connect();
    // After the jump the old connection has been idle for longer than the limit, and the vote of
    // its service alone keeps it.
    manager.advanceClock(HOUR + 1);
    ASSERT_TRUE(eventually([&] { return tally.idle_votes > 0; }));
    EXPECT_EQ(tally.shutdowns, 0);

    const Connection fresh = connect();
    tally.agrees_to_close = true;
    // The old connection has now been idle for more than an hour, the fresh one for about 10
    // seconds, so the agreement of the services removes just the first.
    manager.advanceClock(10'000);
    ASSERT_TRUE(eventually([&] { return tally.lost_by_clients == 1; }));
    EXPECT_EQ(call(*old, ECHO), SMI_NOT_CONNECTED);
    EXPECT_EQ(call(*fresh, ECHO), KX_OK);
}

TEST_F(Transport, AConnectionWorksWithTheObjectsOfItsOwner) {
    listen();
    const auto error = std::make_shared<SMI_ERROR>();
    const auto properties = std::make_shared<SMI_PROPERTY>();
    const Counted journal = new SMI_JOURNAL;
    journal->open(u"All=1,Log=log");
    const Connection client = unconnected();
    client->shareObjects(nullptr, error, properties, *journal);

    // The shared properties are still empty and have replaced those that unconnected() has set, so
    // there is no driver to connect with. The error lands in the owner's object.
    EXPECT_EQ(client->connect(), SMI_NO_CONNECTION_DRIVER);
    EXPECT_EQ(error->getErrorNumber(), 50);
    properties->putProperty(SMI_DRIVER_NAME, u"Loopback");
    EXPECT_EQ(client->connect(), KX_OK);
    EXPECT_EQ(call(*client, ECHO), KX_OK);
    EXPECT_EQ(error->getErrorCode(), KX_OK);
    // The request has one byte more than the reply, the order: 23 against 22.
    EXPECT_EQ(client->getStatistics().get(SMI_STATISTICS::BYTES_SENT), 23u);
    EXPECT_EQ(client->getStatistics().get(SMI_STATISTICS::BYTES_RECEIVED), 22u);

    const std::string log = journal_file("log");
    for (const char* part :
         {"ERROR OCCURRED", "driverName(Loopback). SUCCEEDED (00000000)", "IPRC 23 ", "IPRC 22 ",
          "Synchronous. ... (00000000)", "Received Reply", "AddRef  SMI_CONNECTION"})
        EXPECT_NE(log.find(part), log.npos) << part;
    EXPECT_EQ(log.find('?'), log.npos) << "a line lacks an argument";
}

TEST_F(Transport, TheEndOfARunSendsClientsAwayAndEndsAllThreads) {
    driver = u"NamedPipes";
    listen(60'000);
    // The capture connects on the main thread and keeps the connection alive for the call.
    auto waiting = std::async(std::launch::async, [client = connect()] { return call(*client, IGNORE); });
    EXPECT_TRUE(eventually([&] { return tally.ignored == 1; }));
    ob_process_mgr().Shutdown();
    EXPECT_EQ(waiting.get(), KX_FAIL);
    EXPECT_EQ(tally.shutdowns, 1);
    // The losses are those of clients alone. The server's end was told to shut down and closed by
    // itself.
    EXPECT_EQ(tally.broken + tally.closed_by_peer, tally.lost_by_clients) << "the server's end was cut off";
}

class Server : public testing::Test, public RunningSession {};

TEST_F(Server, MakesSessionsLikeTheMainOne) {
    SMI_ILISTENER* listener = smi_service_manager().createListener();
    Counted<OB_LOCAL_SESSION> session;
    // Without a running application there is no main session to model a new one on, and the call
    // has to fail and not crash.
    EXPECT_EQ(listener->createSession(&session), KX_FAIL);
    start_application();
    EXPECT_EQ(FN_ProcessRegisterMain(ctx), 1u);
    EXPECT_EQ(listener->createSession(&session), KX_OK);
    EXPECT_TRUE(session && !session->isClosed());
    ob_destroy_process_mgr();
    FN_ProcessMgrDelete();
    smi_service_manager().releaseListener(listener);
}

TEST_F(Transport, ReportsOfDriversBecomeErrors) {
    // A driver object that adds nothing of its own, so the reports below have to do without any
    // text from the driver.
    struct Wordless final : KX_COUNTED<SMI_IDRIVER_OBJECT> {};
    const Counted wordless = new Wordless;
    const auto report = [&](uint32_t kind, std::vector<ShrValue> arguments) {
        return listener->reportDriverError(*wordless, kind, arguments);
    };
    // The numbers are shown in hexadecimal: 1004 is 3EC and 872 is 368.
    EXPECT_EQ(report(SMI_DRIVER_NUMBERS, {1004, 872}), SMI_COMMUNICATION);
    EXPECT_TRUE(listener->getErrorText().ends_with(u": (000003EC) (00000368)"));
    EXPECT_EQ(report(1004, {872}), SMI_COMMUNICATION);
    EXPECT_TRUE(listener->getErrorText().ends_with(u": "));
    // A single number that is one of the library's own codes is handed through as the result and
    // not turned into the general failure.
    EXPECT_EQ(report(SMI_DRIVER_NUMBERS, {SMI_NOT_CONNECTED}), SMI_NOT_CONNECTED);
    report(SMI_DRIVER_NO_ERROR, {});
    EXPECT_EQ(listener->getErrorCode(), KX_OK);
}

TEST_F(Transport, KeptObjectsGoWithTheirLastEntry) {
    const Connection keeper = unconnected();
    for (int round = 0; round < 2; ++round) {
        // The object has no other holder, so its life depends on the keeper's entries. The second
        // service in the count is the keeper's own, made by the factory.
        KX_UNKNOWN& object = *new Echo(*keeper, tally);
        keeper->addObject(object);
        keeper->addObject(object);
        keeper->removeObject(object);
        EXPECT_EQ(tally.services, 2);
        // Two entries were added and one removed, so the object has survived so far. The first
        // round clears the list, the second removes the last entry by itself.
        round ? keeper->removeObject(object) : keeper->removeAllObjects();
        EXPECT_EQ(tally.services, 1);
    }
}

TEST(Replies, ReachTheirWaitsInAnyOrder) {
    const Counted handler = new SMI_DEFAULT_REPLY_HANDLER;
    const Counted<SMI_MESSAGE> parts[] = {new SMI_MESSAGE, new SMI_MESSAGE};
    const auto next = [&](uint32_t sequence_number) {
        Counted<SMI_MESSAGE> reply;
        const int32_t result = handler->waitReply(sequence_number, &reply);
        // A reply comes with success and a failure comes without one; the two must not mix.
        EXPECT_EQ(result, reply ? KX_OK : KX_FAIL);
        return reply;
    };
    for (const uint32_t sequence_number : {1, 2, 3, 4})
        handler->beginWait(sequence_number);
    // Once its wait is forgotten, a reply to number 4 has nowhere to go and is turned away.
    handler->forgetWait(4);
    EXPECT_EQ(handler->deliverReply(4, false, *parts[0]), SMI_REPLY_NOT_AWAITED);
    // The flag says that more parts follow. Number 1 gets both parts and ends with the second, and
    // number 2 is left open after its first.
    handler->deliverReply(1, true, *parts[0]);
    handler->deliverReply(1, false, *parts[1]);
    handler->deliverReply(2, true, *parts[1]);
    EXPECT_EQ(next(1), parts[0]);
    EXPECT_EQ(next(1), parts[1]);
    EXPECT_FALSE(next(1));

    handler->cancelAll();
    // Cancelling doesn't throw away what has already arrived: number 2 still gives its part and
    // then fails. Number 3 got nothing and fails at once, where it would otherwise wait without
    // end.
    EXPECT_EQ(next(2), parts[1]);
    EXPECT_FALSE(next(2));
    EXPECT_FALSE(next(3));
}
