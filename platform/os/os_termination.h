// SIGTERM, by which a service manager, or a desktop whose user leaves, asks a process to end. SIGHUP means
// the same: a system that shuts down sends it to the user's processes right after the other, and it comes
// alone when a terminal closes.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <pthread.h>

// One at a time. A process that was started with the signal ignored goes on ignoring it.
class OsTermination {
public:
    // `notice` runs when the signal comes, on a thread of this object. A process that is still there after
    // the limit is ended by the signal.
    OsTermination(std::function<void()> notice, std::chrono::milliseconds limit);
    ~OsTermination();
    OsTermination(const OsTermination&) = delete;
    OsTermination& operator=(const OsTermination&) = delete;

private:
    bool wait(int ms);
    void watch();

    const std::function<void()> notice_;
    const std::chrono::milliseconds limit_;
    int wake_ = -1;
    bool hears_hangup_ = false;
    std::atomic<bool> is_over_ = false;
    pthread_t watcher_ = 0;
};
