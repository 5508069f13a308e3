#include "os/os_path.h"

#include "kx_settings.h"
#include "os/os_module.h"
#include "os/os_process.h"

#include <algorithm>
#include <dirent.h>
#include <filesystem>
#include <memory>
#include <sstream>

namespace fs = std::filesystem;

namespace {

char upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

bool is_there(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

bool has_drive(std::string_view path) {
    return path.size() >= 2 && path[1] == ':' && upper(path[0]) >= 'A' && upper(path[0]) <= 'Z';
}

std::string without_drive(const std::string& path) {
    const char drive = upper(path[0]);
    const std::string folder =
        os_environment(settings::drive + std::string(1, drive)).value_or(drive == 'C' ? "/" : "");
    return folder.empty() ? "" : fs::path(folder) / fs::path(path.substr(2)).relative_path();
}

// Of several spellings the first in byte order; empty when there is none.
std::string present_spelling(const fs::path& folder, const fs::path& name) {
    std::string found;
    // Some folders of the search path have thousands of files, so none gets a path object of its own.
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder.empty() ? "." : folder.c_str()),
                                                      closedir);
    while (const dirent* entry = listing ? readdir(listing.get()) : nullptr) {
        const std::string_view present = entry->d_name;
        if (std::ranges::equal(present, name.native(), {}, upper, upper) &&
            (found.empty() || present < found))
            found = present;
    }
    return found;
}

fs::path present_name(const fs::path& folder, const fs::path& name) {
    if (is_there(folder / name))
        return name;
    if (const std::string present = present_spelling(folder, name); !present.empty())
        return present;
    const size_t end = name.native().find_last_not_of('.') + 1;
    return end && end < name.native().size() ? present_name(folder, name.native().substr(0, end)) : name;
}

bool says_where(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return os_is_rooted(path) || path.starts_with("./") || path.starts_with("../");
}

} // namespace

std::string os_native_path(std::string path) {
    if (path.starts_with('/') && is_there(path))
        return path;
    std::ranges::replace(path, '\\', '/');
    return os_path_in("", has_drive(path) ? without_drive(path) : path);
}

std::string os_path_in(const std::string& folder, std::string name) {
    std::ranges::replace(name, '\\', '/');
    fs::path found = folder;
    if (is_there(found / name))
        return found / name;
    for (const fs::path& part : fs::path(name))
        found /= present_name(found, part);
    return found;
}

bool os_is_rooted(std::string_view path) {
    return has_drive(path) || path.starts_with('/') || path.starts_with('\\');
}

std::string os_full_path(const std::string& path) {
    std::error_code error;
    return fs::absolute(os_native_path(path), error);
}

std::string os_search_path(const std::string& path) {
    if (const std::string here = os_full_path(path); is_there(here))
        return here;
    if (path.empty() || says_where(path))
        return {};
    std::string folder = fs::path(os_program_file()).parent_path();
    std::istringstream others(os_environment(settings::search_path).value_or(""));
    do {
        const std::string there = folder.starts_with('/') ? os_path_in(folder, path) : "";
        if (is_there(there))
            return there;
    } while (std::getline(others, folder, ':'));
    return {};
}
