// A program that this process starts, talks to and waits for. Texts are UTF-8.
#pragma once

#include "os/os_socket.h"

#include <vector>

class OsChild {
public:
    // The first argument is the program's path, and no shell sees any. The child inherits the other end of
    // the channel, whose number it finds in the variable of that name.
    [[nodiscard]] bool start(const std::vector<std::string>& arguments, const std::string& channel_variable);

    OsSocket& channel() { return channel_; }

    // Waits for its end, once for each start. There is no exit code when a signal has ended it.
    std::optional<int32_t> wait();

private:
    int32_t id_ = 0;
    OsSocket channel_;
};
