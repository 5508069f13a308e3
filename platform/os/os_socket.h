// Stream sockets: over TCP, and between the processes of this computer by a path. Texts are UTF-8.
//
// One thread may receive while another sends, and any thread may shut a socket down, which ends their waits.
// The descriptor is closed by the destructor alone, so nobody ever uses a number that has gone to another
// file. No call raises a signal, and no child process inherits a socket. Times are milliseconds, or
// OS_FOREVER.
#pragma once

#include "os/os_event.h"

#include <chrono>
#include <optional>
#include <string>
#include <utility>

// One limit for several waits.
class OsDeadline {
public:
    explicit OsDeadline(uint32_t ms = OS_FOREVER);
    uint32_t remaining() const; // 0 when it has passed

private:
    std::optional<std::chrono::steady_clock::time_point> end_;
};

enum class OsSocketError {
    None,
    Closed,   // by the peer, or shut down here
    TimedOut, // when connecting to a path: too many wait there already
    NotFound, // no such host, service or path, or no way there
    Refused,  // the place exists, but nobody listens
    InUse,
    Denied,
    Other,
};

enum class OsReach { Anywhere, ThisComputer }; // The second allows loopback addresses only.

struct [[nodiscard]] OsSocketResult {
    OsSocketError error = OsSocketError::None;
    int32_t system_error = 0; // for messages
    size_t count = 0;         // of the bytes moved

    explicit operator bool() const { return error == OsSocketError::None; }
};

// The usual limit for a computer from which a reply is awaited (`limit_silence`).
constexpr uint32_t OS_REPLY_SILENCE_MS = 60'000;

class OsSocket {
public:
    using Bytes = std::span<const uint8_t>;

    OsSocket() = default;
    OsSocket(OsSocket&& other) noexcept
        : descriptor_(std::exchange(other.descriptor_, -1)), probed_ms_(other.probed_ms_) {}
    OsSocket& operator=(OsSocket other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        std::swap(probed_ms_, other.probed_ms_);
        return *this;
    }
    ~OsSocket();

    // --- Opening ---

    // The service is a name or a port number, and the empty host is the loopback address. Each address of the
    // host is tried in turn. Small writes go out at once, and a peer that has vanished is noticed in the end.
    // A host that has no address within reach is denied, and nothing is sent to it.
    OsSocketResult connect_tcp(const std::string& host, const std::string& service, uint32_t ms = OS_FOREVER,
                               OsReach reach = OsReach::Anywhere);
    OsSocketResult listen_tcp(const std::string& host, const std::string& service); // port 0: any free one

    OsSocketResult connect_local(const std::string& path, uint32_t ms = OS_FOREVER);
    // Replaces a socket file at which nobody listens any more. Everybody who reaches the file may connect, so
    // ask for `peer_user`. The caller removes the file before he shuts the socket down.
    OsSocketResult listen_local(const std::string& path);

    OsSocketResult accept(OsSocket* client);      // waits for the next one
    OsSocketResult connect_pair(OsSocket* other); // The two are connected to each other.

    // --- Using ---

    // One transfer moves at least one byte, or fails. The two parts of a send go out as if they were one.
    OsSocketResult send(Bytes first, Bytes second = {}, uint32_t ms = OS_FOREVER);
    OsSocketResult receive(std::span<uint8_t> room, uint32_t ms = OS_FOREVER);

    // The `_all` forms move all the bytes, or fail. What is received replaces the content of `bytes`.
    OsSocketResult send_all(std::string_view bytes, uint32_t ms = OS_FOREVER);
    OsSocketResult receive_all(std::string& bytes, size_t count);

    enum Readiness { READABLE = 1, WRITABLE = 2 };
    // Whether one of the given kinds of transfer would now succeed or fail without waiting.
    bool wait(int readiness, uint32_t ms);

    void shut_down(); // what has been sent still arrives

    // A TCP peer from whose computer nothing comes for so long counts as gone, however busy he may be
    // otherwise. With OS_FOREVER that takes hours, so that a link outlives the times when a computer has no
    // network. By default only a link without traffic does, for the system gives up data that nobody confirms
    // after a quarter of an hour. A client's `send` fails when it has had no room for minutes.
    void limit_silence(uint32_t ms);

    // --- Asking ---

    int descriptor() const { return descriptor_; }
    uint16_t local_port() const;               // of a TCP socket
    std::optional<uint32_t> peer_user() const; // of a local socket

private:
    explicit OsSocket(int descriptor) : descriptor_(descriptor) {}

    int descriptor_ = -1;
    uint32_t probed_ms_ = 0; // the shortest limit of silence so far
};

// Whether the folder is one in which nobody but its owner can put or replace a socket file; then that owner.
std::optional<uint32_t> os_guarded_folder_owner(const std::string& path);

uint32_t os_own_user();
std::string os_own_user_name(); // empty when it has none
std::optional<uint32_t> os_find_user(const std::string& name_or_number);
std::string os_computer_name(); // empty when it is unknown
