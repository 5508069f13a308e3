/*
 * Checks that a TCP client notices a peer gone silent, yet keeps its connection through a short
 * loss of the network. Each case runs in a forked child, which moves into a network namespace of
 * its own, connects a client to a listener over loopback and then takes loopback down. The child
 * hands its Outcome back as exit status, and the parent compares that with the case or skips the
 * test where no such namespace can be had.
 */
#include "os/os_socket.h"

#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

enum Outcome { ENDED, STAYED, NO_NETWORK_OF_ITS_OWN };

constexpr uint32_t PATIENCE_MS = 60'000;

bool switch_loopback(const OsSocket& any, bool on) {
    ifreq request = {};
    // The copy adds no terminator; the zeroed request supplies it.
    std::string("lo").copy(request.ifr_name, IFNAMSIZ);
    request.ifr_flags = on ? IFF_UP : 0;
    return ioctl(any.descriptor(), SIOCSIFFLAGS, &request) == 0;
}

// The system's questions that are without an answer so far.
int open_questions(const OsSocket& socket) {
    tcp_info info = {};
    socklen_t size = sizeof info;
    getsockopt(socket.descriptor(), IPPROTO_TCP, TCP_INFO, &info, &size);
    return info.tcpi_probes;
}

bool has_ended(OsSocket& client, uint32_t ms) {
    uint8_t byte;
    const OsSocketResult received = client.receive({&byte, 1}, ms);
    return received.error == OsSocketError::Other && received.system_error == ETIMEDOUT;
}

struct Silence {
    std::vector<uint32_t> limits; // that are set one after the other
    int lost_questions;           // after which the network comes back, or 0 when it never does
    Outcome outcome;
};

// Runs in a process of its own, whose network nobody else uses.
Outcome lose_the_network(const Silence& silence) {
    OsSocket listener, client, server;
    // A socket belongs to the namespace it is made in, so unshare has to come before listening. A
    // new namespace starts with its loopback down, and no client could connect before it is up.
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0 || !listener.listen_tcp("0.0.0.0", "0") ||
        !switch_loopback(listener, true))
        return NO_NETWORK_OF_ITS_OWN;
    const auto connected = client.connect_tcp("127.0.0.1", std::to_string(listener.local_port()));
    if (!connected || !listener.accept(&server))
        return NO_NETWORK_OF_ITS_OWN;

    for (const uint32_t ms : silence.limits)
        client.limit_silence(ms);
    if (!switch_loopback(listener, false))
        return NO_NETWORK_OF_ITS_OWN;
    if (!silence.lost_questions)
        return has_ended(client, PATIENCE_MS) ? ENDED : STAYED;

    constexpr uint32_t PAUSE_MS = 1;
    while (open_questions(client) < silence.lost_questions) {
        if (has_ended(client, PAUSE_MS))
            return ENDED;
    }
    switch_loopback(listener, true);
    // The count of unanswered probes falls back to zero once the peer answers again, which shows
    // that the connection outlived the gap.
    while (open_questions(client)) {
        if (has_ended(client, PAUSE_MS))
            return ENDED;
    }
    return has_ended(client, 0) ? ENDED : STAYED;
}

} // namespace

TEST(Sockets, NoticeThatTheirPeerHasVanishedButOutliveAMomentWithoutANetwork) {
    const Silence cases[] = {
        {{1000}, 0, ENDED},
        {{8000}, 1, STAYED},
        {{1000, OS_FOREVER}, 3, STAYED},
    };
    std::vector<pid_t> children;
    for (const Silence& silence : cases) {
        // The child leaves through _exit, so it neither forks the remaining cases nor runs the
        // exit handlers it inherited from the test program.
        if (const pid_t child = fork())
            children.push_back(child);
        else
            _exit(lose_the_network(silence));
    }
    for (size_t i = 0; i < std::size(cases); i++) {
        int status = 0;
        ASSERT_EQ(waitpid(children[i], &status, 0), children[i]);
        ASSERT_TRUE(WIFEXITED(status));
        if (WEXITSTATUS(status) == NO_NETWORK_OF_ITS_OWN)
            GTEST_SKIP() << "the system allows no network of one's own";
        EXPECT_EQ(WEXITSTATUS(status), cases[i].outcome) << i;
    }
}
