#include "os/os_application.h"

#include "os/os_module.h"
#include "os/os_path.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::recursive_mutex lock; // for what follows; a path with a drive may ask for the first folder under it
std::map<std::string, std::string> kept_files; // by name; empty for a name that has meant no file yet
size_t crowd = 1000;     // With so many of them, those that mean no file now are forgotten.
fs::path first_folder;   // the working folder before the application's first change of it
fs::path entered_folder; // the one after its last change

// A folder is no file.
bool is_file(const fs::path& path) {
    std::error_code error;
    const fs::file_status status = fs::status(path, error);
    return fs::exists(status) && !fs::is_directory(status);
}

fs::path working_folder() {
    std::error_code error;
    return fs::current_path(error);
}

bool has_moved() {
    return !entered_folder.empty() && working_folder() == entered_folder;
}

// False when the file, or what leads to it, has been put into the folder by somebody who is neither root nor
// the user nor the program's owner.
bool is_own_file(const fs::path& folder, const fs::path& file) {
    struct stat place, owned, started;
    if (stat(folder.c_str(), &place) != 0 || !(place.st_mode & S_ISVTX) || !(place.st_mode & S_IWOTH))
        return true;
    const fs::path first = file.lexically_normal().lexically_relative(folder.lexically_normal());
    if (first.empty() || *first.begin() == "..")
        return !first.empty();
    return lstat((folder / *first.begin()).c_str(), &owned) == 0 &&
           stat(os_program_file().c_str(), &started) == 0 &&
           (owned.st_uid == 0 || owned.st_uid == geteuid() || owned.st_uid == started.st_uid);
}

// Else a program that shows a new picture each minute would fill the table in the weeks that it runs.
void forget_names_without_file() {
    if (kept_files.size() < crowd)
        return;
    std::erase_if(kept_files, [](const auto& kept) { return !is_file(kept.second); });
    crowd = std::max(crowd, 2 * kept_files.size());
}

std::string find(const std::string& name, OsFileUse use) {
    if (const std::string beside = os_file_beside_program(name); !beside.empty())
        return beside;
    if (const std::string here = os_full_path(name); is_file(here))
        return here;
    if (use == OsFileUse::Once || !has_moved())
        return {};
    const std::string at_first = os_path_in(first_folder, name);
    return is_file(at_first) ? at_first : "";
}

} // namespace

std::string os_application_file(const std::string& name, OsFileUse use) {
    if (name.empty())
        return {};
    if (os_is_rooted(name)) {
        const std::string path = os_full_path(name);
        return is_file(path) ? path : "";
    }
    const std::scoped_lock guard(lock);
    auto kept = kept_files.find(name);
    if (kept == kept_files.end() && use == OsFileUse::Once)
        return find(name, use);
    if (kept == kept_files.end()) {
        forget_names_without_file();
        kept = kept_files.emplace(name, "").first;
    }
    if (!is_file(kept->second))
        kept->second = find(name, OsFileUse::ForGood);
    return kept->second;
}

std::string os_application_code(const std::string& name, OsFileUse use) {
    const std::string path = os_application_file(name, use);
    const std::scoped_lock guard(lock);
    const bool is_trusted =
        os_is_rooted(name) || (is_own_file(working_folder(), path) && is_own_file(first_folder, path));
    return is_trusted ? path : "";
}

void os_forget_application_file(const std::string& name) {
    const std::scoped_lock guard(lock);
    kept_files.erase(name);
}

std::string os_file_beside_program(const std::string& name) {
    const fs::path folder = fs::path(os_program_file()).parent_path();
    const fs::path file = os_path_in(folder, name);
    return is_file(file) && is_own_file(folder, file) ? file.native() : "";
}

bool os_change_working_folder(const std::string& folder) {
    const std::scoped_lock guard(lock);
    const fs::path before = working_folder();
    std::error_code error;
    fs::current_path(folder, error);
    if (error)
        return false;
    if (before != entered_folder)
        first_folder = before;
    entered_folder = working_folder();
    return true;
}

std::string os_first_folder() {
    const std::scoped_lock guard(lock);
    return has_moved() ? first_folder : working_folder();
}

std::string os_from_first_folder(const std::string& path) {
    return os_is_rooted(path) ? fs::path(path) : os_first_folder() / fs::path(path);
}
