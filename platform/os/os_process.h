// The process as applications see it: one command line, an exit code, the environment, random numbers.
// Texts are UTF-8.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The arguments as one text. Those that are empty or have blanks or quotes stand in quotes; there a quote has
// a backslash before it, and backslashes before a quote are doubled.
std::string os_command_line(std::span<const char* const> arguments);
std::vector<std::string> os_split_command_line(std::string_view line); // the other way round

// Starts the program that the first argument names, by its path or on the search path, and doesn't wait for
// it. No shell sees the arguments. False when it can't be started.
[[nodiscard]] bool os_start_program(const std::vector<std::string>& arguments);

// Lets the process open as many files and connections as the system allows it. By itself a process can open
// 1,024, for the sake of old programs. So those that it starts get the limit that it had.
void os_raise_descriptor_limit();

// Keeps one of the process's descriptors until the last holder goes. Null when none is left.
std::shared_ptr<std::FILE> os_take_descriptor();

// Gives each of the three standard descriptors that is closed the null device. Or the next file that is
// opened would take its number, and what is meant for a terminal.
void os_open_standard_descriptors();

// What `main` returns for an application's exit code: only 8 bits get through, and no failure may become 0.
constexpr int os_exit_status(int32_t exit_code) {
    return exit_code && !(exit_code & 0xFF) ? 1 : exit_code & 0xFF;
}

// The variable of exactly that name, else one whose name differs in case alone.
std::optional<std::string> os_environment(const std::string& name);

// Random numbers from 0 to 32767. Each thread has its own sequence, which begins as with the seed 1.
void os_seed_random(uint32_t seed);
uint32_t os_random();
