#include "mail/mail_folder.h"

#include "os/os_file.h"
#include "os/os_socket.h"

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr std::string_view BEFORE_FLAGS = ":2,";

std::optional<MailEntry> entry_at(const fs::path& path) {
    const std::string name = path.filename();
    struct stat facts;
    if (name.starts_with('.') || stat(path.c_str(), &facts) != 0 || !S_ISREG(facts.st_mode))
        return std::nullopt;
    const size_t mark = name.find(BEFORE_FLAGS);
    const std::chrono::nanoseconds time = std::chrono::seconds(facts.st_mtim.tv_sec);
    return MailEntry{name.substr(0, name.find(':')), path,
                     mark == name.npos ? "" : name.substr(mark + BEFORE_FLAGS.size()),
                     time.count() + facts.st_mtim.tv_nsec};
}

std::string new_id() {
    static std::atomic<uint32_t> count = 0;
    std::string computer = os_computer_name();
    std::erase_if(computer, [](char letter) { return letter == '/' || letter == ':'; });
    return std::to_string(time(nullptr)) + ".P" + std::to_string(getpid()) + 'Q' + std::to_string(++count) +
           '.' + computer;
}

} // namespace

MailResult mail_write_file(const std::string& path, std::string_view bytes) {
    OsDraft draft;
    OsError error = draft.begin(path);
    if (error == OsError::None && fchmod(draft.file.descriptor(), S_IRUSR | S_IWUSR) != 0)
        error = OsError::Other;
    if (error == OsError::None)
        error = draft.write(bytes);
    if (error == OsError::None)
        error = draft.publish(true);
    if (error == OsError::None)
        return MailResult::Success;
    return error == OsError::DiskFull ? MailResult::DiskFull : MailResult::Failure;
}

std::optional<MailFolder> MailFolder::at(const std::string& path) {
    std::error_code error;
    for (const char* part : {"/new", "/cur", "/tmp"}) {
        if (path.empty() || !fs::is_directory(path + part, error))
            return std::nullopt;
    }
    return MailFolder(path);
}

// Messages move from new to cur, so that one which does so meanwhile is seen twice rather than missed.
std::optional<std::vector<MailEntry>> MailFolder::list() {
    known_.clear();
    for (const char* part : {"/new", "/cur"}) {
        std::error_code error;
        for (fs::directory_iterator file(path_ + part, error); !error && file != end(file);
             file.increment(error)) {
            if (const std::optional<MailEntry> entry = entry_at(file->path()))
                known_.insert_or_assign(entry->id, *entry);
        }
        if (error)
            return std::nullopt;
    }
    std::vector<MailEntry> entries;
    for (const auto& [id, entry] : known_)
        entries.push_back(entry);
    std::ranges::stable_sort(entries, {}, &MailEntry::time_ns);
    return entries;
}

std::optional<MailEntry> MailFolder::find(const std::string& id) {
    if (!known_.contains(id) || access(known_.at(id).path.c_str(), F_OK) != 0)
        list();
    return known_.contains(id) ? std::optional(known_.at(id)) : std::nullopt;
}

bool MailFolder::mark_read(MailEntry entry) {
    if (!entry.is_unread())
        return true;
    entry.flags += 'S';
    std::ranges::sort(entry.flags);
    const std::string before =
        std::exchange(entry.path, path_ + "/cur/" + entry.id + std::string(BEFORE_FLAGS) + entry.flags);
    if (rename(before.c_str(), entry.path.c_str()) != 0)
        return false;
    known_.insert_or_assign(entry.id, entry);
    return true;
}

bool MailFolder::remove(const MailEntry& entry) {
    known_.erase(entry.id);
    return unlink(entry.path.c_str()) == 0;
}

MailResult MailFolder::save(std::string& id, std::string_view bytes) {
    const std::optional<MailEntry> old = id.empty() ? std::nullopt : find(id);
    if (!id.empty() && !old)
        return MailResult::InvalidMessage;
    const std::string name = new_id();
    const std::string place = old ? old->path : path_ + "/cur/" + name + std::string(BEFORE_FLAGS) + "DS";
    const MailResult result = mail_write_file(place, bytes);
    if (result == MailResult::Success && !old)
        id = name;
    return result;
}
