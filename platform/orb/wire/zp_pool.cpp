/*
 * Reads and writes the text form of addresses, and hands out connections to one of them. A link
 * leaves the idle list when taken and comes back through one of the give_back methods, so no two
 * requests share it. The list is ordered by return, newest last, and the search for a link relies
 * on that. A link posted on is tied to its thread by a weak reference, and becomes free for others
 * when the thread ends.
 */
#include "orb/wire/zp_pool.h"

#include "os/os_thread.h"

#include <charconv>

namespace zp {

namespace {

constexpr std::string_view PLAIN_SCHEME = "iiop://", SECURE_SCHEME = "iiops://";

bool take_prefix(std::string_view& text, std::string_view prefix) {
    const bool found = same_word(text.substr(0, prefix.size()), prefix);
    if (found)
        text.remove_prefix(prefix.size());
    return found;
}

// It stands for the calling thread, and ends with it. What ends with the thread too may still call, so it is
// made anew for who comes later.
const std::shared_ptr<const void>& this_thread() {
    // A plain pointer has no destructor, so it can still be used while the thread is ending.
    static thread_local const std::shared_ptr<const void>* own = nullptr;
    if (!own) {
        own = new std::shared_ptr<const void>(std::make_shared<char>());
        // The pointer is emptied before the deletion, so a later call makes a new object and
        // registers it again.
        os_at_thread_end([](void*) { delete std::exchange(own, nullptr); }, nullptr);
    }
    return *own;
}

bool is_location(std::string_view text) {
    return take_prefix(text, PLAIN_SCHEME) || take_prefix(text, SECURE_SCHEME);
}

Address parse_address(std::string_view text, bool secure) {
    if (take_prefix(text, SECURE_SCHEME))
        secure = true;
    else if (take_prefix(text, PLAIN_SCHEME))
        secure = false;

    // The last colon counts, since an IPv6 host has some of its own: "[::1]:2809" gives "::1" and
    // 2809.
    const size_t colon = text.rfind(':');
    if (colon == text.npos)
        throw Failure{ZEP_BAD_PARAM};
    std::string_view host = text.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']'))
        host = host.substr(1, host.size() - 2);
    uint16_t port = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data() + colon + 1, end, port);
    // Refuses an empty port, "80x" and 70000, and through the slash any unknown scheme.
    if (read.ec != std::errc() || read.ptr != end || host.empty() || host.find('/') != host.npos)
        throw Failure{ZEP_BAD_PARAM};
    return {std::string(host), port, secure};
}

} // namespace

std::string Address::text() const {
    // The brackets let parse_address find host and port again.
    const bool has_colons = host.find(':') != host.npos;
    return std::string(secure ? SECURE_SCHEME : PLAIN_SCHEME) + (has_colons ? '[' + host + ']' : host) + ':' +
           std::to_string(port);
}

std::vector<Address> parse_location(std::string_view location) {
    if (!is_location(location))
        throw Failure{ZEP_BAD_PARAM};
    std::vector<Address> addresses;
    for (const std::string& item : split(location, ';'))
        addresses.push_back(parse_address(item, !addresses.empty() && addresses.back().secure));
    return addresses;
}

std::unique_ptr<Link> Pool::take_idle() {
    const std::scoped_lock lock(lock_);
    auto chosen = idle_.end();
    for (auto idle = idle_.begin(); idle != idle_.end(); ++idle) {
        const std::shared_ptr<const void> thread = idle->kept_for.lock();
        // Later links overwrite earlier ones, so the newest wins that is free or whose thread has
        // ended. The search stops at the oldest that is kept for this thread: of free A, own B and
        // free C, it takes B. Links of other running threads are passed over.
        if (!thread || thread == this_thread())
            chosen = idle;
        if (thread == this_thread())
            break;
    }
    if (chosen == idle_.end())
        return nullptr;
    std::unique_ptr<Link> link = std::move(chosen->link);
    idle_.erase(chosen);
    return link;
}

std::unique_ptr<Link> Pool::take() {
    // A link that isn't quiet is dropped and closes; the loop ends at the latest when the list has
    // no more to offer.
    while (std::unique_ptr<Link> link = take_idle()) {
        if (link->is_quiet()) {
            link->socket.limit_silence(OS_REPLY_SILENCE_MS);
            return link;
        }
    }
    auto link = std::make_unique<Link>();
    const OsReach reach = address.secure || allow_plain_ ? OsReach::Anywhere : OsReach::ThisComputer;
    const OsSocketResult result =
        link->socket.connect_tcp(address.host, std::to_string(address.port), CONNECT_LIMIT_MS, reach);
    if (!result)
        throw Failure{result.error == OsSocketError::Denied ? ZEP_NO_PERMISSION : ZEP_COMM_FAILURE};
    // Tls refers to the socket inside the link, which stays in place on the heap when the pointer
    // moves.
    if (address.secure)
        link->tls = Tls::connect(link->socket, address.host, address.port, CONNECT_LIMIT_MS);
    link->socket.limit_silence(OS_REPLY_SILENCE_MS);
    return link;
}

void Pool::put(Idle idle) {
    // The limit on silence holds only while a request has the link.
    idle.link->socket.limit_silence(OS_FOREVER);
    const std::scoped_lock lock(lock_);
    idle_.push_back(std::move(idle));
}

void Pool::give_back(std::unique_ptr<Link> link) {
    // `put` takes the lock itself, so it must run before the lock below.
    put({std::move(link), {}});
    std::unique_ptr<Link> replaced; // It closes outside the lock.
    const std::scoped_lock lock(lock_);
    // This link has carried a reply, so the one given up is no longer needed.
    replaced = std::move(given_up_);
}

void Pool::give_back_posted(std::unique_ptr<Link> link) {
    // No reply has come yet, so a link given up stays open.
    put({std::move(link), this_thread()});
}

// One is enough, and the first one is the surest to have been heard.
void Pool::give_up(std::unique_ptr<Link> link) {
    link->socket.limit_silence(OS_FOREVER);
    const std::scoped_lock lock(lock_);
    // When one is held already, the new link closes on return.
    if (!given_up_)
        given_up_ = std::move(link);
}

} // namespace zp
