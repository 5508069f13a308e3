// What the test server can be made to do wrong. A fault that is armed hits the next calls, whichever they
// are, but for those to the component of the kind "fault". Scripts arm one through that component's function
// `arm(string kind, long number, string text)`, with the names below in lower case.
#pragma once

#include "orb/zpserver.h"

#include <condition_variable>
#include <mutex>
#include <optional>

namespace zepd {

struct Fault {
    enum Kind {
        Hold,      // The call waits for `release`, or for the end of the server.
        Cut,       // The connection closes after `number` bytes of the reply.
        Shorten,   // The reply is a sound message, but has only `number` bytes of values.
        Close,     // So many calls aren't run, and their connections are closed in the orderly way.
        Transient, // So many calls fail with TRANSIENT.
        System,    // The call fails with the code `number`.
        User,      // The call fails with the user exception whose id is `text`, and which has no members.
        Count,     // The reply is a count of four billion.
    } kind;
    int32_t number = 1;
    std::string text = {};
};

class Faults {
public:
    void arm(Fault fault);
    void release();
    void serve(ZepCall& call); // This is the component.

    bool strike(ZepCall& call); // Tells whether the call is still to be run.

private:
    std::optional<Fault> take();

    std::mutex lock_;
    std::condition_variable released_;
    std::optional<Fault> armed_;
    bool is_holding_ = false;
};

} // namespace zepd
