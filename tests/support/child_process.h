// A program that a test runs. What it writes to standard output and standard error is read as one text. It is
// ended with the object, and with the test program however that ends.
#pragma once

#include <csignal>
#include <fcntl.h>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

class ChildProcess {
public:
    explicit ChildProcess(std::vector<std::string> command) {
        std::vector<char*> arguments;
        for (std::string& word : command)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        int input[2], output[2];
        if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0 || (id_ = fork()) < 0)
            std::abort();
        if (id_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            dup2(input[0], STDIN_FILENO);
            dup2(output[1], STDOUT_FILENO);
            dup2(output[1], STDERR_FILENO);
            execvp(arguments[0], arguments.data());
            _exit(127);
        }
        close(input[0]);
        close(output[1]);
        input_ = input[1];
        output_ = output[0];
    }
    ChildProcess(const ChildProcess&) = delete;
    ~ChildProcess() {
        kill();
        close(input_);
        close(output_);
    }

    // Reads on to a line that has the mark, and gives the rest of it from the mark on; nothing at the end.
    std::string line_from(const std::string& mark) {
        std::string line;
        for (char byte; read(output_, &byte, 1) == 1;) {
            if (byte != '\n')
                line += byte;
            else if (const size_t at = line.find(mark); at != line.npos)
                return line.substr(at);
            else
                line.clear();
        }
        return {};
    }

    // Closes its input and waits for its end. Gives the exit code, and the rest of what it wrote.
    std::pair<int, std::string> finish() {
        close(std::exchange(input_, -1));
        std::string text;
        for (char byte; read(output_, &byte, 1) == 1;)
            text += byte;
        int status = 0;
        waitpid(std::exchange(id_, 0), &status, 0);
        return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, text};
    }

    void kill() {
        if (id_ && ::kill(id_, SIGKILL) == 0)
            waitpid(std::exchange(id_, 0), nullptr, 0);
    }

private:
    pid_t id_ = 0;
    int input_ = -1, output_ = -1;
};
