#include "os/os_process.h"

#include "kx_settings.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sstream>
#include <strings.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

static std::string quoted(std::string_view argument) {
    if (!argument.empty() && argument.find_first_of(" \t\n\"") == argument.npos)
        return std::string(argument);
    std::string text = "\"";
    size_t backslashes = 0;
    for (const char c : argument) {
        if (c == '"')
            text.append(backslashes + 1, '\\');
        backslashes = c == '\\' ? backslashes + 1 : 0;
        text += c;
    }
    return text.append(backslashes, '\\') + '"';
}

std::string os_command_line(std::span<const char* const> arguments) {
    std::string line;
    for (const char* argument : arguments)
        line.append(line.empty() ? 0 : 1, ' ').append(quoted(argument));
    return line;
}

std::vector<std::string> os_split_command_line(std::string_view line) {
    std::vector<std::string> arguments;
    bool in_argument = false;
    bool in_quotes = false;
    size_t backslashes = 0; // at the end of the last argument
    for (const char c : line) {
        if (!in_quotes && (c == ' ' || c == '\t' || c == '\n')) {
            in_argument = false;
        } else {
            std::string& argument =
                std::exchange(in_argument, true) ? arguments.back() : arguments.emplace_back();
            if (c == '"')
                argument.resize(argument.size() - (backslashes + 1) / 2);
            if (c == '"' && backslashes % 2 == 0)
                in_quotes = !in_quotes;
            else
                argument += c;
        }
        backslashes = c == '\\' ? backslashes + 1 : 0;
    }
    return arguments;
}

static std::optional<rlimit> inherited_limit;

void os_raise_descriptor_limit() {
    rlimit limit;
    if (inherited_limit || getrlimit(RLIMIT_NOFILE, &limit) != 0)
        return;
    inherited_limit = limit;
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

// Where a program of that name may lie. The system's own search would hand a text over to the shell.
static std::vector<std::string> places_of(const std::string& program) {
    if (program.find('/') != program.npos)
        return {program};
    std::istringstream folders(os_environment(settings::search_path).value_or("/bin:/usr/bin"));
    std::vector<std::string> places;
    for (std::string folder; std::getline(folders, folder, ':');)
        places.push_back((folder.empty() ? "." : folder) + '/' + program);
    return places;
}

bool os_start_program(const std::vector<std::string>& arguments) {
    std::vector<char*> vector;
    for (const std::string& argument : arguments)
        vector.push_back(const_cast<char*>(argument.c_str()));
    vector.push_back(nullptr);
    int ends[2]; // The one for writing closes unsaid when the program begins.
    if (arguments.empty() || pipe2(ends, O_CLOEXEC) != 0)
        return false;
    const std::vector<std::string> places = places_of(arguments.front()); // Nothing is made behind the fork.
    const pid_t child = fork();
    if (child == 0) {
        if (inherited_limit)
            setrlimit(RLIMIT_NOFILE, &*inherited_limit);
        for (const std::string& place : places)
            execv(place.c_str(), vector.data());
        constexpr int NOT_STARTED = 127;
        _exit(write(ends[1], "", 1) == 1 ? NOT_STARTED : -1);
    }
    close(ends[1]);
    char failure;
    const bool has_begun = child > 0 && TEMP_FAILURE_RETRY(read(ends[0], &failure, 1)) == 0;
    close(ends[0]);
    if (child < 0)
        return false;
    std::thread([child] { // or its entry would stay in the system's table
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
        }
    })
        .detach();
    return has_begun;
}

std::shared_ptr<std::FILE> os_take_descriptor() {
    return {std::fopen("/dev/null", "re"), [](std::FILE* file) {
                file ? std::fclose(file) : 0;
            }};
}

void os_open_standard_descriptors() {
    for (const int descriptor : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        if (fcntl(descriptor, F_GETFD) < 0)
            open("/dev/null", O_RDWR); // It takes the lowest free number, which is this one.
    }
}

std::optional<std::string> os_environment(const std::string& name) {
    if (const char* value = std::getenv(name.c_str()))
        return value;
    const std::string start = name + '=';
    for (char** variable = environ; *variable; ++variable) {
        if (strncasecmp(*variable, start.c_str(), start.size()) == 0)
            return *variable + start.size();
    }
    return std::nullopt;
}

static thread_local uint64_t random_state = 1;

void os_seed_random(uint32_t seed) {
    random_state = seed;
}

// The state counts on by a fixed odd step; mixing its bits makes the number.
uint32_t os_random() {
    uint64_t bits = random_state += 0x9E3779B97F4A7C15;
    bits = (bits ^ bits >> 30) * 0xBF58476D1CE4E5B9;
    bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
    return static_cast<uint32_t>(bits >> 49);
}
