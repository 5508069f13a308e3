#include "os/os_application.h"

#include "os/os_module.h"
#include "os/os_path.h"
#include "os/os_trust.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>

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

bool is_own_code(const fs::path& path) {
    return is_file(path) && os_is_trusted(path);
}

fs::path path_beside_program(const std::string& name) {
    return os_path_in(fs::path(os_program_file()).parent_path(), name);
}

// Else a program that shows a new picture each minute would fill the table in the weeks that it runs.
void forget_names_without_file() {
    if (kept_files.size() < crowd)
        return;
    std::erase_if(kept_files, [](const auto& kept) { return !is_file(kept.second); });
    crowd = std::max(crowd, 2 * kept_files.size());
}

std::string find(const std::string& name, OsFileUse use, bool (*counts)(const fs::path&)) {
    if (const std::string beside = path_beside_program(name); counts(beside))
        return beside;
    if (const std::string here = os_full_path(name); counts(here))
        return here;
    if (use == OsFileUse::Once || !has_moved())
        return {};
    const std::string at_first = os_path_in(first_folder, name);
    return counts(at_first) ? at_first : "";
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
        return find(name, use, is_file);
    if (kept == kept_files.end()) {
        forget_names_without_file();
        kept = kept_files.emplace(name, "").first;
    }
    if (!is_file(kept->second))
        kept->second = find(name, OsFileUse::ForGood, is_file);
    return kept->second;
}

std::string os_application_code(const std::string& name, OsFileUse use) {
    const std::string path = os_application_file(name, use);
    if (path.empty() || os_is_rooted(name) || os_is_trusted(path))
        return path;
    const std::scoped_lock guard(lock);
    return find(name, use, is_own_code); // Another one may lie behind that of a stranger.
}

void os_forget_application_file(const std::string& name) {
    const std::scoped_lock guard(lock);
    kept_files.erase(name);
}

std::string os_module_beside_program(const std::string& name) {
    const fs::path file = path_beside_program(name);
    return is_own_code(file) ? file.native() : "";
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
