// The server's side of a call. Each connection has a thread, which serves its requests one after the other.
#include "orb/zp_orb.h"
#include "orb/zp_stream.h"
#include "orb/zpserver.h"

#include <atomic>
#include <list>
#include <thread>

using namespace zp;

namespace {

constexpr char LOOPBACK[] = "127.0.0.1";

// These go out as 32-bit numbers in the order given, Unknown as 0 and Here as 1, so reordering
// them changes the message.
enum class LocateStatus : uint32_t { Unknown, Here };
enum class Completion : uint32_t { Yes, No, Maybe };

// Its thread and the server hold references to it while it is in use, so it must not move once it
// is in the list.
struct Connection {
    Link link;
    Address address;
    std::optional<uint64_t> client; // The first request tells it.
    std::atomic<bool> has_ended = false;
    // It stands last so that it is destroyed first: its end joins the thread before the link,
    // address and flag that the thread uses are gone.
    std::jthread thread;
};

struct Call final : ZepCall {
    explicit Call(Connection& from) : connection(from) {}

    void divert_result_sets(std::function<void()> announce) override {
        static_cast<Stream*>(stream)->divert_result_sets(std::move(announce));
    }
    // The connection's own thread is busy in `serve` while the servant asks this, so the link
    // itself has to be looked at for a sign from the caller.
    bool is_awaited() override {
        return !static_cast<Stream*>(stream)->skip_reply && connection.link.is_quiet();
    }

    Connection& connection;
};

// An accepting thread for each open door hands sockets to `admit`, which starts a thread for each
// connection. That thread runs `converse`, which passes requests to `serve` until one of them or a
// failure ends the conversation. Servants therefore run at the same time for different
// connections, but one after the other within a connection.
class Server final : public ZepServer {
public:
    Server(ZepService& service, const ZepServerSecurity& security) : service_(service) {
        listen(plain_, false);
        if (!security.certificate_file.empty()) {
            // The identity must be there before the secure door opens, because a connection's
            // thread uses it without checking. Without a certificate file the secure door stays
            // shut.
            identity_ = Tls::server_identity(security.certificate_file, security.client_issuers);
            listen(secure_, true);
        }
    }

    ~Server() override {
        // The doors stop first, so that no thread adds to the list while it is walked here without
        // its lock.
        plain_.stop();
        secure_.stop();
        // All sockets are shut down before the first join, so that the threads wind up side by
        // side. Clearing the list then waits for each thread, including a servant that is still at
        // work.
        for (Connection& connection : connections_)
            connection.link.socket.shut_down();
        connections_.clear();
    }

    uint16_t port() const override { return plain_.address.port; }
    uint16_t secure_port() const override { return secure_.address.port; }

private:
    struct Door {
        OsSocket socket;
        Address address;
        std::thread thread;

        // If the constructor of the server throws, the server's destructor doesn't run. This one
        // still joins the thread, since destroying a joinable std::thread ends the process.
        ~Door() { stop(); }
        void stop() {
            // This covers a door that was never opened, and a second stop, as when the server's
            // destructor has already called it.
            if (!thread.joinable())
                return;
            // The shutdown makes the waiting `accept` give up. Without it the join would wait for
            // ever.
            socket.shut_down();
            thread.join();
        }
    };

    void listen(Door& door, bool secure) {
        // Port 0 lets the system choose a free port, which is read back below. The address is
        // complete before the thread starts, because the thread passes it to `admit`.
        if (!door.socket.listen_tcp(LOOPBACK, "0"))
            throw Failure{ZEP_COMM_FAILURE};
        door.address = {LOOPBACK, door.socket.local_port(), secure};
        door.thread = std::thread([this, &door] {
            int32_t ignored;
            guarded(&ignored, [&] {
                for (OsSocket socket; door.socket.accept(&socket);)
                    admit(std::move(socket), door.address);
            });
        });
    }

    void admit(OsSocket socket, const Address& address) {
        const std::scoped_lock lock(connections_lock_);
        // Ended connections are cleared away only when a new one comes. Removing one joins its
        // thread under this lock, so a connection's thread must not take the lock itself.
        connections_.remove_if([](const Connection& old) { return old.has_ended.load(); });
        Connection& connection = connections_.emplace_back();
        connection.link.socket = std::move(socket);
        connection.address = address;
        // The thread starts last, since it uses the socket and the address at once.
        connection.thread = std::jthread([this, &connection] {
            int32_t ignored;
            guarded(&ignored, [&] { converse(connection); });
            connection.link.socket.shut_down();
            // No client is set if the connection ended before its first request, and then nothing
            // was counted. With two connections of one client, the first to end gets 1 and the
            // second 0, so only the second reports the client as gone.
            if (connection.client && count_connection(*connection.client, -1) == 0)
                service_.client_gone(*connection.client);
            // This must stay the last step: from here on `admit` may remove the connection, and
            // its join is short.
            connection.has_ended = true;
        });
    }

    int count_connection(uint64_t client, int change) {
        const std::scoped_lock lock(clients_lock_);
        // A new client starts from 0, so its first connection gives 1. Change and result belong
        // under one lock, or two ending threads could both see 0.
        const int count = connections_of_[client] += change;
        if (count == 0)
            connections_of_.erase(client);
        return count;
    }

    void converse(Connection& connection) {
        Link& link = connection.link;
        // The handshake runs on the connection's own thread, so a slow client doesn't keep the
        // door from accepting others.
        if (connection.address.secure)
            link.tls = Tls::accept(link.socket, *identity_, CONNECT_LIMIT_MS);
        thread_role().hosting_server = plain_.address;
        for (bool goes_on = true; goes_on;) {
            Message message = link.receive(DEFAULT_MESSAGE_LIMIT, OsDeadline());
            if (message.kind == MessageKind::Request)
                goes_on = serve(connection, std::move(message.body));
            else if (message.kind == MessageKind::LocateRequest)
                locate(link, message.body);
            else
                goes_on = message.kind == MessageKind::Cancel; // Its call has been answered by now.
        }
    }

    void locate(Link& link, CdrReader& in) {
        // The reply takes the byte order of the request. The request id is read and echoed before
        // the key, as the two follow each other in the message.
        CdrWriter reply = begin_message(MessageKind::LocateReply, in.order());
        reply.put(in.get<uint32_t>());
        reply.put(service_.has_object(std::string(in.get_octets())) ? LocateStatus::Here
                                                                    : LocateStatus::Unknown);
        end_message(reply);
        link.send(reply.bytes, OsDeadline());
    }

    // A caller who doesn't say who he is counts as a client of his own, with one thread.
    void read_contexts(Connection& connection, CdrReader& in, std::vector<uint32_t>& beside) {
        std::optional<uint64_t> client;
        // Reading the octets moves past a context even if its tag is unknown, so the cursor ends
        // at the request id whatever the caller sent.
        for (uint32_t contexts = in.get_count(); contexts; --contexts) {
            const auto tag = in.get<uint32_t>();
            const std::string_view bytes = in.get_octets();
            if (tag == CALLER_CONTEXT) {
                CdrReader caller = CdrReader::encapsulation(bytes);
                thread_role().control = caller.get<uint64_t>();
                client = caller.get<uint64_t>();
            } else if (tag == BESIDE_CONTEXT) {
                beside = read_beside(bytes);
            }
        }
        // The first request settles the client for good, and later ids are ignored. So each
        // connection is counted once, which matches the single decrement when its thread ends.
        if (!connection.client) {
            connection.client = client ? *client : random_id();
            count_connection(*connection.client, +1);
        }
    }

    // Tells whether the connection stays open.
    bool serve(Connection& connection, CdrReader in) {
        const StreamPtr stream = new_stream(default_orb(), false);
        read_contexts(connection, in, stream->beside_in);
        const auto request_id = in.get<uint32_t>();
        // The message says whether a reply is wanted, and the stream keeps the opposite.
        stream->skip_reply = !in.get<bool>();
        Call call(connection);
        call.stream = stream.get();
        call.key = in.get_octets();
        call.operation = in.get_string();
        in.get_octets(); // This is the principal.
        call.location = connection.address.text();
        call.client = *connection.client;
        call.control = thread_role().control;

        // `reply` is the stream's own buffer, so the servant's results land right behind the
        // header that is written here.
        CdrWriter& reply = stream->out = begin_message(MessageKind::Reply, in.order());
        reply.put_count(0); // There is no service context so far.
        reply.put(request_id);
        // The status is written before the outcome is known, and its place is kept for patching it
        // later.
        const size_t status_at = reply.put(ReplyStatus::Normal);
        stream->in = std::move(in);

        // `run` turns whatever is thrown in here into a code, so an unknown key ends as a system
        // exception in the reply and the connection goes on.
        const ZepCode outcome = stream->run([&] {
            if (!service_.has_object(call.key))
                throw Failure{ZEP_OBJECT_NOT_EXIST};
            service_.serve(call);
        });
        // A one-way call ends here even if it failed, and `before_sending` isn't asked.
        if (stream->skip_reply)
            return true;
        if (outcome == ZEP_USER_EXCEPTION) {
            reply.patch(status_at, ReplyStatus::UserException);
        } else if (outcome != ZEP_OK) {
            reply.patch(status_at, ReplyStatus::SystemException);
            // Results that were written before the failure are cut off, so that the exception's id
            // follows the status directly.
            reply.bytes.resize(stream->reply_at);
            reply.put_string(system_exception_id(outcome));
            reply.put<uint32_t>(0); // This is the minor code.
            reply.put(Completion::Maybe);
            stream->beside_out.clear();
        }
        // This waits until the servant is done, because only then are the numbers complete, and it
        // comes after the patches, which rely on places in the message as it was.
        insert_beside(reply, 0, stream->beside_out);
        end_message(reply);
        // The hook sees the finished message and may still change it, so it runs before the
        // sending. Its answer takes effect only afterwards, when `converse` leaves its loop.
        const bool stays_open = !call.before_sending || call.before_sending(reply.bytes);
        connection.link.send(reply.bytes, OsDeadline());
        return stays_open;
    }

    ZepService& service_;
    std::shared_ptr<Tls::Identity> identity_;
    std::mutex clients_lock_;
    std::map<uint64_t, int> connections_of_;
    std::mutex connections_lock_;
    // A list keeps its elements in place when others come and go, which the references held by the
    // threads need.
    std::list<Connection> connections_;
    // The doors stand last and are destroyed first, so their threads have ended before the list
    // and the locks that `admit` uses are gone.
    Door plain_, secure_;
};

} // namespace

// The server keeps a reference to the service, which must outlive it. Null for the security means
// a plain port only.
ZepServer* new_ZepServer(int32_t* code, ZepService* service, const ZepServerSecurity* security) {
    return guarded(code, [&] { return new Server(*service, security ? *security : ZepServerSecurity{}); });
}

char* ZepServer_hashPassword(int32_t* code, const char* salt, const char* password) {
    return guarded(code, [&] { return new_text(to_hex(password_hash(salt, password))); });
}
