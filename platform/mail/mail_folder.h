// A Maildir. A message's id is the name of its file without the flags, and is only ever looked up in the
// listing. Other programs may deliver, mark and delete messages at any time.
#pragma once

#include "mail/mail.h"

#include <map>
#include <optional>

struct MailEntry {
    std::string id;
    std::string path;
    std::string flags;
    int64_t time_ns; // of its delivery

    bool is_unread() const { return flags.find('S') == flags.npos; }
    bool is_draft() const { return flags.find('D') != flags.npos; }
};

class MailFolder {
public:
    static std::optional<MailFolder> at(const std::string& path);

    std::optional<std::vector<MailEntry>> list(); // the oldest first
    std::optional<MailEntry> find(const std::string& id);

    [[nodiscard]] bool mark_read(MailEntry entry);
    [[nodiscard]] bool remove(const MailEntry& entry);

    // It takes the place of the message of that id; with the empty id it is a new draft, and gets one.
    MailResult save(std::string& id, std::string_view bytes);

private:
    explicit MailFolder(std::string path) : path_(std::move(path)) {}

    std::string path_;
    std::map<std::string, MailEntry> known_; // from the last listing
};

// Only its owner can read the file. After a failure, which is DiskFull or Failure, there is the old one or
// none.
MailResult mail_write_file(const std::string& path, std::string_view bytes);
