#include "os/os_socket.h"

#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

enum Outcome { NOTICED, NOT_NOTICED, NO_NETWORK_OF_ITS_OWN };

bool switch_loopback(const OsSocket& any, bool on) {
    ifreq request = {};
    std::string("lo").copy(request.ifr_name, IFNAMSIZ);
    request.ifr_flags = on ? IFF_UP : 0;
    return ioctl(any.descriptor(), SIOCSIFFLAGS, &request) == 0;
}

// Runs in a process of its own, whose network nobody else uses.
Outcome lose_the_peer() {
    OsSocket listener, client, server;
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0 || !listener.listen_tcp("0.0.0.0", "0") ||
        !switch_loopback(listener, true))
        return NO_NETWORK_OF_ITS_OWN;
    const auto connected = client.connect_tcp("127.0.0.1", std::to_string(listener.local_port()));
    if (!connected || !listener.accept(&server))
        return NO_NETWORK_OF_ITS_OWN;

    constexpr uint32_t SILENCE_MS = 1000, PATIENCE_MS = 60'000;
    client.limit_silence(SILENCE_MS);
    if (!switch_loopback(listener, false))
        return NO_NETWORK_OF_ITS_OWN;
    uint8_t byte;
    const OsSocketResult received = client.receive({&byte, 1}, PATIENCE_MS);
    return received.error == OsSocketError::Other && received.system_error == ETIMEDOUT ? NOTICED
                                                                                        : NOT_NOTICED;
}

} // namespace

TEST(Sockets, NoticeThatTheirPeerHasVanished) {
    const pid_t child = fork();
    if (child == 0)
        _exit(lose_the_peer());
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFEXITED(status));
    if (WEXITSTATUS(status) == NO_NETWORK_OF_ITS_OWN)
        GTEST_SKIP() << "the system allows no network of one's own";
    EXPECT_EQ(WEXITSTATUS(status), NOTICED);
}
