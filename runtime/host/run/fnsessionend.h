// What SIGTERM does to an application: the user's session ends, and so does the run, in order. The windows
// hear their close events; scripts of an application without windows are stopped, as by a halt. Then comes
// the application's close event. An application that takes too long is ended by the signal. One that is
// ending already only has its questions refused.
#pragma once

#include "kx_context.h"
#include "os/os_termination.h"

#include <mutex>

class FN_SESSION_END {
public:
    // Between these two calls the run can be ended. Both are for its own thread.
    void watch(COB_THIS* ctx);
    void leave(); // Scripts run again afterwards, if they have been stopped.

private:
    static constexpr std::chrono::seconds LIMIT{8}; // Container managers allow 10.

    void hear();
    void endRun();

    std::mutex lock_;
    COB_THIS* ctx_ = nullptr;
    bool has_come_ = false;
    bool is_ending_ = false; // The run has been left.
    bool has_stopped_ = false;
    OsTermination termination_{[this] { hear(); }, LIMIT};
};
