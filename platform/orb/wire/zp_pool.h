// The connections of one ORB to one address. A request has a connection to itself until its reply has come,
// so nested and parallel calls simply take another. The references to the address own the pool: with the last
// of them its connections close, and by that the server knows that the client has gone.
#pragma once

#include "orb/wire/zp_link.h"

#include <mutex>
#include <vector>

namespace zp {

struct Address {
    std::string host;
    uint16_t port = 0;
    bool secure = false;

    std::string text() const;
    auto operator<=>(const Address&) const = default;
};

// Reads "iiop://host:port;iiops://[::1]:port;host:port", where a missing scheme is that of the address
// before.
std::vector<Address> parse_location(std::string_view location);

class Pool {
public:
    Pool(Address to, bool allow_plain) : address(std::move(to)), allow_plain_(allow_plain) {}

    // Gives the connection that was used last, or a new one. What this thread has posted comes first: its
    // next request takes the same way, and can't overtake it.
    std::unique_ptr<Link> take();
    void give_back(std::unique_ptr<Link> link);
    // The last request wants no reply, so the connection is kept for the calling thread while that runs.
    void give_back_posted(std::unique_ptr<Link> link);
    // No reply that came over it can be read any more. But it may be the only one by which the server knows
    // the client, so it stays open until another one has carried a reply.
    void give_up(std::unique_ptr<Link> link);

    const Address address;
    const uint64_t client_id = random_id();

private:
    struct Idle {
        std::unique_ptr<Link> link;
        std::weak_ptr<const void> kept_for; // It ends with the thread.
    };

    std::unique_ptr<Link> take_idle();
    void put(Idle idle);

    const bool allow_plain_; // Without it only this computer is reached in the clear.
    std::mutex lock_;
    std::vector<Idle> idle_;
    std::unique_ptr<Link> given_up_;
};

} // namespace zp
