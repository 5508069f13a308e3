// An ORB is a set of options, and the pools of the connections that were made under them.
#pragma once

#include "orb/wire/zp_pool.h"

#include <map>
#include <optional>

namespace zp {

struct Options {
    std::string name_service;
    bool allow_plain = false;
    uint32_t reply_limit_ms = OS_FOREVER;
    uint32_t message_limit = DEFAULT_MESSAGE_LIMIT;
    ByteOrder order = OWN_ORDER;
    std::string identity; // Connections that were made under another one aren't used again.

    auto operator<=>(const Options&) const = default;
};

ZepORB* default_orb();

// On whose behalf a thread works. While it serves a call, both are those of that call.
struct ThreadRole {
    uint64_t control = random_id();
    std::optional<Address> hosting_server;
};
ThreadRole& thread_role();

} // namespace zp

struct ZepORB {
    explicit ZepORB(zp::Options given) : options(std::move(given)) {}

    std::shared_ptr<zp::Pool> pool_for(const zp::Address& address);

    const zp::Options options;

private:
    std::mutex lock_;
    std::map<zp::Address, std::weak_ptr<zp::Pool>> pools_;
    size_t sweep_at_ = 0; // At this size the entries of the pools that have gone are removed.
};
