#include "os/os_path.h"

#include "kx_settings.h"
#include "os/os_application.h"
#include "os/os_module.h"
#include "os/os_process.h"

#include <algorithm>
#include <chrono>
#include <dirent.h>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <sstream>
#include <sys/stat.h>
#include <vector>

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
    return folder.empty() ? "" : os_from_first_folder(folder) / fs::path(path.substr(2)).relative_path();
}

// --- What lies in a folder ---------------------------------------------------------------------------------
// To find that a name isn't there in any spelling takes all names of its folder, and of those of the search
// path. Whoever asks for many files would read them each time, so they are kept for a moment.

using Clock = std::chrono::system_clock; // that of the files

struct Folder {
    dev_t device;
    ino_t number;
    Clock::time_point changed;

    bool operator==(const Folder&) const = default;
};

struct Listing {
    Folder folder;
    Clock::time_point read;
    std::string names; // each with a zero behind it

    bool is_recent() const {
        constexpr std::chrono::seconds LONGEST_USE{1}; // Not every file system tells of changes at once.
        const Clock::duration age = Clock::now() - read;
        return age >= age.zero() && age < LONGEST_USE;
    }

    // Two changes within one step of the file system's clock look like one, so a folder that had just changed
    // is read again. Some file systems, as sshfs, count only whole seconds.
    bool holds(const Folder& now) const {
        constexpr std::chrono::seconds SECOND{1};
        constexpr std::chrono::milliseconds SHORT_STEP{100}, LONG_STEP{2000};
        const bool counts_seconds = folder.changed.time_since_epoch() % SECOND == Clock::duration::zero();
        return folder == now && folder.changed + (counts_seconds ? LONG_STEP : SHORT_STEP) < read &&
               is_recent();
    }
};

struct Listings {
    std::mutex lock;
    std::vector<std::shared_ptr<const Listing>> kept;
};

std::optional<Folder> state_of(const char* folder) {
    struct stat state;
    if (stat(folder, &state) != 0)
        return std::nullopt;
    const auto changed =
        std::chrono::seconds(state.st_ctim.tv_sec) + std::chrono::nanoseconds(state.st_ctim.tv_nsec);
    return Folder{state.st_dev, state.st_ino, Clock::time_point(changed)};
}

std::shared_ptr<const Listing> read_listing(const char* folder, const Folder& state) {
    auto listing = std::make_shared<Listing>(state, Clock::now());
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder), closedir);
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr)
        listing->names.append(entry->d_name) += '\0';
    return listing;
}

std::shared_ptr<const Listing> listing_of(const char* folder) {
    static Listings& listings = *new Listings; // Other threads may be at work when the process ends.
    const std::optional<Folder> state = state_of(folder);
    if (!state)
        return nullptr;
    {
        const std::lock_guard guard(listings.lock);
        const auto kept =
            std::ranges::find_if(listings.kept, [&](const auto& each) { return each->holds(*state); });
        if (kept != listings.kept.end())
            return *kept;
    }
    std::shared_ptr<const Listing> listing = read_listing(folder, *state);
    const std::lock_guard guard(listings.lock);
    std::erase_if(listings.kept, [&](const auto& each) {
        return !each->is_recent() ||
               (each->folder.device == state->device && each->folder.number == state->number);
    });
    listings.kept.push_back(listing);
    return listing;
}

// Of several spellings the first in byte order; empty when there is none.
std::string present_spelling(const fs::path& folder, const fs::path& name) {
    const std::shared_ptr<const Listing> listing = listing_of(folder.empty() ? "." : folder.c_str());
    std::string_view found;
    // Some folders of the search path have thousands of files, so none gets a path object of its own.
    for (std::string_view rest = listing ? listing->names : std::string_view(); !rest.empty();) {
        const std::string_view present = rest.substr(0, rest.find('\0'));
        rest.remove_prefix(present.size() + 1);
        if (std::ranges::equal(present, name.native(), {}, upper, upper) &&
            (found.empty() || present < found))
            found = present;
    }
    return std::string(found);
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
