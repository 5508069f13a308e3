/*
 * Starts a program that holds one end of a socket pair and learns its number from the environment.
 * `start` stores the process id that `wait` needs, so it must have succeeded first.
 */
#include "os/os_child.h"

#include <cerrno>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

bool OsChild::start(const std::vector<std::string>& arguments, const std::string& channel_variable) {
    OsSocket far_end;
    if (!channel_.connect_pair(&far_end))
        return false;

    std::vector<char*> vector;
    for (const std::string& argument : arguments)
        vector.push_back(const_cast<char*>(argument.c_str()));
    vector.push_back(nullptr);

    // With the '=' in it, the prefix for A drops an inherited A=1 but keeps AB=1.
    const std::string prefix = channel_variable + '=';
    std::string variable = prefix + std::to_string(far_end.descriptor());
    std::vector<char*> environment = {variable.data()};
    for (char** each = environ; *each; ++each) {
        if (!std::string_view(*each).starts_with(prefix))
            environment.push_back(*each);
    }
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // With equal numbers this clears the close-on-exec flag, and in the child alone.
    posix_spawn_file_actions_adddup2(&actions, far_end.descriptor(), far_end.descriptor()); // It stays open.
    const int error = posix_spawn(&id_, vector[0], &actions, nullptr, vector.data(), environment.data());
    posix_spawn_file_actions_destroy(&actions);
    return error == 0;
}

std::optional<int32_t> OsChild::wait() {
    int status = 0;
    while (waitpid(id_, &status, 0) < 0) {
        // A signal's handler may interrupt the wait, which then goes on.
        if (errno != EINTR)
            return std::nullopt;
    }
    return WIFEXITED(status) ? std::optional(WEXITSTATUS(status)) : std::nullopt;
}
