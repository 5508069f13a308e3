// The counters of a connection or listener. Any thread may count and read; they wrap at 32 bits.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

class SMI_STATISTICS {
public:
    // A listener counts the first, the in-process driver the others. The numbers without a name are free for
    // other drivers.
    enum Counter : uint8_t {
        CONNECTIONS_OPENED = 0,
        SENDS = 5,
        RECEIVES = 6,
        MESSAGES_RECEIVED = 7,
        MESSAGES_SENT = 8,
        BYTES_RECEIVED = 9,
        BYTES_SENT = 10,
        COUNTERS = 15,
    };

    uint32_t add(Counter counter, uint32_t amount = 1) { return counters_[counter] += amount; }
    uint32_t get(Counter counter) const { return counters_[counter]; }

private:
    std::array<std::atomic<uint32_t>, COUNTERS> counters_ = {};
};
