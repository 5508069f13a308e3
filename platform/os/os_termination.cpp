#include "os/os_termination.h"

#include <cerrno>
#include <csignal>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

static std::atomic<int> news = -1; // the descriptor that wakes the watcher

static void on_signal(int) {
    const int error = errno;
    eventfd_write(news, 1);
    errno = error;
}

OsTermination::OsTermination(std::function<void()> notice, std::chrono::milliseconds limit)
    : notice_(std::move(notice)), limit_(limit) {
    struct sigaction action = {};
    sigaction(SIGTERM, nullptr, &action);
    if (action.sa_handler != SIG_DFL || (wake_ = eventfd(0, EFD_CLOEXEC)) < 0)
        return;
    news = wake_;
    // An std::thread frees memory when it ends. The C library would make a heap for it, at the end of every
    // run.
    const auto run = [](void* self) -> void* {
        static_cast<OsTermination*>(self)->watch();
        return nullptr;
    };
    if (pthread_create(&watcher_, nullptr, run, this) != 0) {
        watcher_ = 0;
        close(wake_);
        return;
    }
    action.sa_handler = on_signal;
    action.sa_flags = SA_RESTART;
    sigaction(SIGTERM, &action, nullptr);
    struct sigaction hangup = {};
    sigaction(SIGHUP, nullptr, &hangup);
    hears_hangup_ = hangup.sa_handler == SIG_DFL; // nohup has it ignored
    if (hears_hangup_)
        sigaction(SIGHUP, &action, nullptr);
}

OsTermination::~OsTermination() {
    if (!watcher_)
        return;
    std::signal(SIGTERM, SIG_DFL);
    if (hears_hangup_)
        std::signal(SIGHUP, SIG_DFL);
    is_over_ = true;
    eventfd_write(wake_, 1);
    pthread_join(watcher_, nullptr);
    close(wake_);
}

// False when nothing has come in that time.
bool OsTermination::wait(int ms) {
    pollfd source = {wake_, POLLIN, 0};
    while (poll(&source, 1, ms) < 0 && errno == EINTR) {
    }
    eventfd_t count;
    return source.revents && eventfd_read(wake_, &count) == 0;
}

void OsTermination::watch() {
    using Clock = std::chrono::steady_clock;
    wait(-1);
    if (is_over_)
        return;
    notice_();
    const Clock::time_point end = Clock::now() + limit_;
    while (!is_over_) { // The signal may come again.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        if (left.count() > 0 && wait(static_cast<int>(left.count())))
            continue;
        std::signal(SIGTERM, SIG_DFL);
        kill(getpid(), SIGTERM);
        pause();
    }
}
