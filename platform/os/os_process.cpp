#include "os/os_process.h"

#include <cstdlib>
#include <strings.h>
#include <unistd.h>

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
        line += (line.empty() ? "" : " ") + quoted(argument);
    return line;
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
