/*
 * Runs stream connections over TCP and over AF_UNIX paths with the POSIX socket calls, and sorts
 * errno values into a few outcomes. The connecting and listening calls build a socket in a local
 * object and move it into their own object after the last step has succeeded, so a failed attempt
 * closes its descriptor and leaves the object as it was. Sending and receiving share one loop that
 * tries the call first and polls only when it would block. A time in milliseconds is turned into a
 * fixed end, on which repeats and further addresses all draw.
 */
#include "os/os_socket.h"

#include "os/os_turn.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

using Clock = std::chrono::steady_clock;

// Without a limit of silence a link lives on for hours, too long for somebody who has more to send.
constexpr time_t LONGEST_WAIT_FOR_ROOM_S = 10 * 60;

OsDeadline::OsDeadline(uint32_t ms) {
    if (ms != OS_FOREVER)
        end_ = Clock::now() + std::chrono::milliseconds(ms);
}

uint32_t OsDeadline::remaining() const {
    if (!end_)
        return OS_FOREVER;
    // Rounding up keeps 0 for an end that has really come: 0.3 ms left gives 1. An end passed 2.5
    // ms ago gives -2, which must become 0 before the cast makes a huge number of it.
    const int64_t left = std::chrono::ceil<std::chrono::milliseconds>(*end_ - Clock::now()).count();
    return static_cast<uint32_t>(std::max<int64_t>(left, 0));
}

namespace {

// The default argument reads errno at the moment of the call, so nothing that may change errno can
// stand between the failed system call and this one.
OsSocketResult failure(int code = errno) {
    switch (code) {
    case EPIPE:
    case ECONNRESET:
    case ENOTCONN: return {OsSocketError::Closed, code};
    // EAGAIN gets here when `transfer` has waited in vain, or when the queue of a listening path
    // is full.
    case EAGAIN:
    case ETIMEDOUT: return {OsSocketError::TimedOut, code};
    case ENOENT:
    case ENOTDIR:
    case EHOSTUNREACH:
    case ENETUNREACH: return {OsSocketError::NotFound, code};
    case ECONNREFUSED: return {OsSocketError::Refused, code};
    case EADDRINUSE: return {OsSocketError::InUse, code};
    case EACCES:
    case EPERM: return {OsSocketError::Denied, code};
    default: return {OsSocketError::Other, code};
    }
}

// The size comes from the type of the value, so a caller must pass exactly the type that the
// option expects. The result is dropped: an option that is refused doesn't end the connection.
template <class Value>
void set_option(int descriptor, int level, int option, Value value) {
    setsockopt(descriptor, level, option, &value, sizeof value);
}

// Local sockets have no such options, and refuse them without harm.
void tune_stream(int descriptor) {
    set_option(descriptor, IPPROTO_TCP, TCP_NODELAY, 1);
    set_option(descriptor, SOL_SOCKET, SO_KEEPALIVE, 1);
}

// The system limits a connect by the time allowed for sending, where zero means no limit.
OsSocketResult connect_to(int descriptor, const void* address, socklen_t size, const OsDeadline& deadline) {
    int result;
    do {
        // Computed again for each try, so that signals don't prolong the wait. The extra
        // microsecond keeps a passed deadline from meaning "no limit": 0 ms becomes 1 µs, and 2500
        // ms becomes 2 s and 500,001 µs.
        if (const uint32_t ms = deadline.remaining(); ms != OS_FOREVER)
            set_option(descriptor, SOL_SOCKET, SO_SNDTIMEO, timeval{ms / 1000, ms % 1000 * 1000 + 1});
        result = connect(descriptor, static_cast<const sockaddr*>(address), size);
    } while (result != 0 && errno == EINTR);
    // A connect that exceeds the send limit reports EINPROGRESS, and a repeated one may report
    // EALREADY. Both mean that the time is up.
    if (result != 0)
        return failure(errno == EINPROGRESS || errno == EALREADY ? ETIMEDOUT : errno);
    // The limit belongs to the socket and would otherwise cut off later sends too.
    set_option(descriptor, SOL_SOCKET, SO_SNDTIMEO, timeval{});
    return {};
}

// Where nobody listens, the system may take the very port that a client asks for as the client's own.
bool reaches_itself(int descriptor) {
    sockaddr_in6 own = {}, peer = {}; // has room for both families
    socklen_t own_size = sizeof own, peer_size = sizeof peer;
    // Comparing whole structures works because both began as zeros: an IPv4 address fills only 16
    // of the 28 bytes, and the rest stays equal.
    return getsockname(descriptor, reinterpret_cast<sockaddr*>(&own), &own_size) == 0 &&
           getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &peer_size) == 0 &&
           memcmp(&own, &peer, sizeof own) == 0;
}

// Takes digits only, and all of the text: "80" gives 80, while "", "+80", "80x" and "4294967296"
// give nothing.
std::optional<uint32_t> whole_number(const std::string& text) {
    uint32_t number = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    return read.ec == std::errc() && read.ptr == end ? std::optional(number) : std::nullopt;
}

using Addresses = std::unique_ptr<addrinfo, void (*)(addrinfo*)>;

// The resolver would take a number that is too large for a port by its low bits.
Addresses resolve(const std::string& host, const std::string& service) {
    // Text made of digits, signs and blanks must pass as a port number: "443" is looked up, but
    // "70000", "+80" and the empty text yield an empty list. Anything else, such as "http", is
    // left to the resolver.
    const bool is_name = service.find_first_not_of("0123456789+- ") != service.npos;
    addrinfo wanted = {};
    // Otherwise the resolver would list an address once for each socket type.
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (is_name || whole_number(service).value_or(UINT32_MAX) <= UINT16_MAX)
        getaddrinfo(host.empty() ? "127.0.0.1" : host.c_str(), service.c_str(), &wanted, &found);
    return {found, freeaddrinfo};
}

bool is_loopback(const addrinfo& address) {
    if (address.ai_family == AF_INET6)
        return IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<const sockaddr_in6*>(address.ai_addr)->sin6_addr);
    const uint32_t number = ntohl(reinterpret_cast<const sockaddr_in*>(address.ai_addr)->sin_addr.s_addr);
    return number >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET;
}

std::optional<sockaddr_un> local_address(const std::string& path) {
    sockaddr_un address = {AF_UNIX, {}};
    // The path needs a zero after it, which the cleared structure supplies. So a path as long as
    // the array is already too long.
    if (path.size() >= sizeof address.sun_path)
        return std::nullopt;
    std::ranges::copy(path, address.sun_path);
    return address;
}

int new_socket(int family) {
    return socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

// Repeats a system call, which is given its flags, until it has moved bytes or has failed for good.
template <class Call>
OsSocketResult transfer(OsSocket& socket, OsSocket::Readiness readiness, uint32_t ms, Call call) {
    const OsDeadline deadline(ms);
    for (;;) {
        // Without a limit the call itself blocks. With one it must return at once, since `wait`
        // keeps the time; even with 0 ms one attempt is made.
        const ssize_t count = call(ms == OS_FOREVER ? 0 : MSG_DONTWAIT);
        if (count > 0)
            return {.count = static_cast<size_t>(count)};
        // This is how `recv` reports that the peer has finished sending. A call with no bytes to
        // move would look the same, and the `_all` loops never make one.
        if (count == 0)
            return {OsSocketError::Closed};
        const int code = errno;
        const bool has_had_no_room = code == EAGAIN && ms == OS_FOREVER; // for LONGEST_WAIT_FOR_ROOM_S
        // Reported as Other, so that TimedOut keeps one meaning here: the caller's own time ran
        // out and the connection may still be good.
        if (code == ETIMEDOUT || has_had_no_room) // The peer has vanished, and that ends the connection.
            return {OsSocketError::Other, ETIMEDOUT};
        // A signal leads straight to another try. After EAGAIN the loop goes on only if the socket
        // became ready, and even then the call may find nothing and wait again for the time that
        // is left.
        if (code != EINTR && (code != EAGAIN || !socket.wait(readiness, deadline.remaining())))
            return failure(code);
    }
}

} // namespace

OsSocket::~OsSocket() {
    if (descriptor_ >= 0)
        close(descriptor_);
}

// --- Opening -----------------------------------------------------------------------------------------------

OsSocketResult OsSocket::connect_tcp(const std::string& host, const std::string& service, uint32_t ms,
                                     OsReach reach) {
    const OsDeadline deadline(ms);
    const Addresses addresses = resolve(host, service);
    // Stands if no address is tried: Denied when `reach` ruled all of them out, NotFound when
    // there were none. Each attempt overwrites it.
    OsSocketResult result = failure(addresses ? EACCES : ENOENT);
    for (const addrinfo* at = addresses.get(); at && !result; at = at->ai_next) {
        if (reach == OsReach::ThisComputer && !is_loopback(*at))
            continue;
        OsSocket made(new_socket(at->ai_family));
        result = made.descriptor_ < 0 ? failure()
                                      : connect_to(made.descriptor_, at->ai_addr, at->ai_addrlen, deadline);
        // With no listener on port 40000 of this computer, the client may be given 40000 itself
        // and so reach its own socket. That counts as refused, and the next address gets its turn.
        if (result && reaches_itself(made.descriptor_))
            result = failure(ECONNREFUSED);
        if (result) {
            tune_stream(made.descriptor_);
            // Must follow `connect_to`, which clears this option. It bounds sends that have no
            // limit of their own.
            set_option(made.descriptor_, SOL_SOCKET, SO_SNDTIMEO, timeval{LONGEST_WAIT_FOR_ROOM_S, 0});
            *this = std::move(made);
        }
    }
    return result;
}

OsSocketResult OsSocket::listen_tcp(const std::string& host, const std::string& service) {
    const Addresses addresses = resolve(host, service);
    OsSocketResult result = failure(ENOENT);
    // A port in use ends the search and is reported. After other failures the next address is
    // tried, and the last failure is returned.
    for (const addrinfo* at = addresses.get(); at && result.error != OsSocketError::InUse; at = at->ai_next) {
        OsSocket made(new_socket(at->ai_family));
        if (made.descriptor_ >= 0) {
            // Lets a restarted server bind while connections of its predecessor still linger in
            // TIME_WAIT.
            set_option(made.descriptor_, SOL_SOCKET, SO_REUSEADDR, 1);
            if (bind(made.descriptor_, at->ai_addr, at->ai_addrlen) == 0 &&
                listen(made.descriptor_, SOMAXCONN) == 0) {
                *this = std::move(made);
                return {};
            }
        }
        result = failure();
    }
    return result;
}

OsSocketResult OsSocket::connect_local(const std::string& path, uint32_t ms) {
    const std::optional<sockaddr_un> address = local_address(path);
    if (!address)
        return failure(ENAMETOOLONG);
    OsSocket made(new_socket(AF_UNIX));
    if (made.descriptor_ < 0)
        return failure();
    const OsSocketResult result = connect_to(made.descriptor_, &*address, sizeof *address, OsDeadline(ms));
    if (result)
        *this = std::move(made);
    return result;
}

OsSocketResult OsSocket::listen_local(const std::string& path) {
    const std::optional<sockaddr_un> address = local_address(path);
    if (!address)
        return failure(ENAMETOOLONG);

    // Testing, unlinking and binding are separate steps, and a socket that another process bound
    // between the first two would be unlinked. The turn lives until the return, so it spans them
    // all.
    const OsTurn turn(std::filesystem::path(path).parent_path());
    std::error_code ignored;
    // Only a refusal shows that the file is left over; a listener with a full queue gives TimedOut
    // and keeps its file. A file of another kind stays too, and `bind` then fails with InUse.
    if (std::filesystem::is_socket(path, ignored) &&
        OsSocket().connect_local(path, 0).error == OsSocketError::Refused)
        unlink(path.c_str());

    constexpr mode_t FOR_EVERYBODY = 0666;
    OsSocket made(new_socket(AF_UNIX));
    // The umask may narrow the mode of the file that `bind` creates, and connecting needs write
    // permission. As `listen` comes last, nobody gets in before the mode is set.
    if (made.descriptor_ < 0 ||
        bind(made.descriptor_, reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0 ||
        chmod(path.c_str(), FOR_EVERYBODY) != 0 || listen(made.descriptor_, SOMAXCONN) != 0)
        return failure();
    *this = std::move(made);
    return {};
}

OsSocketResult OsSocket::accept(OsSocket* client) {
    int descriptor;
    // ECONNABORTED concerns one client that left the queue early, not the listener.
    do
        descriptor = accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC);
    while (descriptor < 0 && (errno == EINTR || errno == ECONNABORTED));
    if (descriptor < 0)
        return failure(errno == EINVAL ? ENOTCONN : errno); // that is how a shut-down socket answers
    tune_stream(descriptor);
    *client = OsSocket(descriptor);
    return {};
}

OsSocketResult OsSocket::connect_pair(OsSocket* other) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return failure(errno);
    *this = OsSocket(ends[0]);
    *other = OsSocket(ends[1]);
    return {};
}

// --- Using -------------------------------------------------------------------------------------------------

OsSocketResult OsSocket::send(Bytes first, Bytes second, uint32_t ms) {
    iovec parts[] = {{const_cast<uint8_t*>(first.data()), first.size()},
                     {const_cast<uint8_t*>(second.data()), second.size()}};
    msghdr message = {};
    message.msg_iov = parts;
    message.msg_iovlen = std::size(parts);
    // The count covers both parts: with 4 and 10 bytes, 9 means the first part and 5 bytes of the
    // second. MSG_NOSIGNAL turns the SIGPIPE of a closed connection into EPIPE, thus Closed.
    return transfer(*this, WRITABLE, ms,
                    [&](int flags) { return sendmsg(descriptor_, &message, flags | MSG_NOSIGNAL); });
}

OsSocketResult OsSocket::receive(std::span<uint8_t> room, uint32_t ms) {
    return transfer(*this, READABLE, ms,
                    [&](int flags) { return recv(descriptor_, room.data(), room.size(), flags); });
}

OsSocketResult OsSocket::send_all(std::string_view bytes, uint32_t ms) {
    const OsDeadline deadline(ms);
    for (Bytes rest(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()); !rest.empty();) {
        const OsSocketResult sent = send(rest, {}, deadline.remaining());
        // The count is 0 here even if earlier rounds sent something, so the caller can't resume in
        // the middle.
        if (!sent)
            return sent;
        rest = rest.subspan(sent.count);
    }
    return {.count = bytes.size()};
}

OsSocketResult OsSocket::receive_all(std::string& bytes, size_t count) {
    // The text has its full length even after a failure; its content counts only on success.
    bytes.resize(count);
    for (std::span rest(reinterpret_cast<uint8_t*>(bytes.data()), count); !rest.empty();) {
        const OsSocketResult received = receive(rest);
        if (!received)
            return received;
        rest = rest.subspan(received.count);
    }
    return {.count = count};
}

bool OsSocket::wait(int readiness, uint32_t ms) {
    const int events = (readiness & READABLE ? POLLIN : 0) | (readiness & WRITABLE ? POLLOUT : 0);
    pollfd wanted = {descriptor_, static_cast<short>(events), 0};
    const OsDeadline deadline(ms);
    for (;;) {
        const uint32_t left = deadline.remaining();
        // `poll` takes an int, and a negative one would mean forever. Longer waits go round the
        // loop again, and a deadline that has passed still gets one look. Errors and hang-ups
        // count as ready, so the next transfer reports them.
        const int ready = poll(&wanted, 1, static_cast<int>(std::min<uint32_t>(left, INT_MAX)));
        if (ready > 0 || (ready < 0 && errno != EINTR) || left == 0)
            return ready > 0;
    }
}

void OsSocket::shut_down() {
    shutdown(descriptor_, SHUT_RDWR);
}

// The system asks an idle peer's computer for a sign of life, and one that has data to confirm it anyway. Any
// question can be lost, or meet a network that is away for a moment, so the next ones follow soon. The limit
// itself is switched with each call, so that is one option; the questions then go on.
void OsSocket::limit_silence(uint32_t ms) {
    constexpr uint32_t SECOND = 1000, HOURS = 3 * 60 * 60 * SECOND;
    const uint32_t limit_ms = std::min(ms, HOURS);
    // The questions only ever become more frequent. A limit of 60 s asks after 15 s of silence and
    // then every 5 s; a later limit of three hours keeps that pace and changes only the time-out
    // below.
    if (probed_ms_ == 0 || limit_ms < probed_ms_) {
        probed_ms_ = limit_ms;
        const int limit_s = static_cast<int>(limit_ms / SECOND);
        // Below 12 s the division gives 0, which the system refuses.
        set_option(descriptor_, IPPROTO_TCP, TCP_KEEPINTVL, std::max(1, limit_s / 12));
        set_option(descriptor_, IPPROTO_TCP, TCP_KEEPIDLE, std::max(1, limit_s / 4));
    }
    set_option(descriptor_, IPPROTO_TCP, TCP_USER_TIMEOUT, limit_ms);
}

// --- Asking ------------------------------------------------------------------------------------------------

uint16_t OsSocket::local_port() const {
    sockaddr_in6 address = {}; // both families have the port in the same place
    socklen_t size = sizeof address;
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&address), &size);
    // If the question fails, the cleared structure gives port 0.
    return ntohs(address.sin6_port);
}

std::optional<uint32_t> OsSocket::peer_user() const {
    ucred peer = {};
    socklen_t size = sizeof peer;
    // A socket without a known peer process, such as a TCP one, answers with the user -1.
    if (getsockopt(descriptor_, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid == uid_t(-1))
        return std::nullopt;
    return peer.uid;
}

std::optional<uint32_t> os_guarded_folder_owner(const std::string& path) {
    struct stat status;
    // `lstat` doesn't follow a symbolic link, so a link to a folder is turned down. Mode 0755
    // passes; 0775 and 1777 don't, for the sticky bit makes no difference here.
    if (lstat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) || status.st_mode & (S_IWGRP | S_IWOTH))
        return std::nullopt;
    return status.st_uid;
}

uint32_t os_own_user() {
    // The effective user is also the one that a peer sees through `peer_user`.
    return geteuid();
}

std::string os_own_user_name() {
    passwd entry;
    passwd* found = nullptr;
    char texts[4096];
    getpwuid_r(os_own_user(), &entry, texts, sizeof texts, &found);
    // The name lies in `texts`, so it must be copied into the result before the return.
    return found ? found->pw_name : "";
}

std::optional<uint32_t> os_find_user(const std::string& name_or_number) {
    // A number is taken as it is, whether or not such a user exists, and goes before a name made
    // of digits.
    if (const std::optional<uint32_t> number = whole_number(name_or_number))
        return number;
    passwd entry;
    passwd* found = nullptr;
    char texts[4096];
    getpwnam_r(name_or_number.c_str(), &entry, texts, sizeof texts, &found);
    return found ? std::optional(found->pw_uid) : std::nullopt;
}

std::string os_computer_name() {
    char name[HOST_NAME_MAX + 1] = {};
    // The last byte is never offered to the system, so the name ends in a zero even at full
    // length.
    return gethostname(name, HOST_NAME_MAX) == 0 ? name : "";
}
