// The transaction pool: connections that stay open between DISCONNECT and the next CONNECT with the same
// login. A top-level runtime and its child runtimes share it, each on its own thread.
//
// Every connection in use holds one unit of the semaphore, and idle ones make room for new ones. So there are
// never more connections than the maximum.
#pragma once

#include "db/dbi.h"
#include "os/os_semaphore.h"

class RTDB_TRANS_POOL : public std::enable_shared_from_this<RTDB_TRANS_POOL> {
public:
    using Connect = DbiConnectionPtr (*)(const DBI_LOGIN&);

    RTDB_TRANS_POOL(uint32_t minimum, uint32_t maximum, std::chrono::seconds timeout)
        : minimum_(minimum), maximum_(maximum), timeout_(timeout), units_(maximum) {}

    // Gives an idle connection or a new one, whose status tells whether it is good; or null when none came
    // free in time. The pointer's end gives it back.
    std::shared_ptr<DBI_CONNECTION> rtdb_pool_take(const DBI_LOGIN& login, Connect connect);
    // Releases the idle connections, and from now on those that come back.
    void close();
    bool is_full();

private:
    DbiConnectionPtr take_idle_or_make_room(const DBI_LOGIN& login);
    void rtdb_pool_give_back(DbiConnectionPtr connection, bool is_as_made);

    uint32_t minimum_;
    const uint32_t maximum_;
    const std::chrono::seconds timeout_;
    OsSemaphore units_;
    std::mutex mutex_;
    std::vector<DbiConnectionPtr> idle_;
    uint32_t size_ = 0; // This counts the idle connections, those in use and those being made.
};
