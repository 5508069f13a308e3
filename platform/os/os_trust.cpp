/*
 * Judges a path by who could have put its entries there: root, the effective user and the owner of
 * the running program count as insiders. The walk follows links itself and looks at the owner of
 * each entry; for anybody else's entry it also asks whether others can write the folder that holds
 * it. Both public functions end in this walk, and the one for a remembered folder counts groups as
 * others on the whole way.
 */
#include "os/os_trust.h"

#include "os/os_module.h"

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

enum class Others { Everybody, AlsoGroups };

bool others_can_write(const struct stat& folder, Others others) {
    const bool is_own_group = folder.st_gid == folder.st_uid; // A user's own group has his number.
    // With AlsoGroups, mode 0775 counts as writable by others for user 1000 and group 100, but not
    // when both numbers are 1000.
    return folder.st_mode & (others == Others::Everybody || is_own_group ? S_IWOTH : S_IWGRP | S_IWOTH);
}

bool is_insider(uid_t owner) {
    struct stat program;
    return owner == 0 || owner == geteuid() ||
           (stat(OS_RUNNING_PROGRAM, &program) == 0 && owner == program.st_uid);
}

// Goes from the root to the file as the system does, link by link.
bool is_way_trusted(const fs::path& path, Others others) {
    constexpr int MOST_LINKS = 40; // as many as the system follows
    std::vector<fs::path> names;   // those that are still to come, the next one last
    // Pushes the names backwards, so that "/a/b" leaves "/" at the back, to be taken first.
    const auto add = [&](const fs::path& way) {
        for (auto name = way.end(); name != way.begin();)
            names.push_back(*--name);
    };
    fs::path folder;
    add(path);
    for (int links = 0; !names.empty() && links <= MOST_LINKS;) {
        const fs::path name = std::move(names.back());
        names.pop_back();
        if (name == "/")
            folder = name;
        else if (name == "..")
            folder = folder.parent_path();
        if (name.empty() || name == "/" || name == "." || name == "..")
            continue;
        fs::path found = folder / name;
        struct stat entry, place;
        if (lstat(found.c_str(), &entry) != 0)
            return false;
        if (!is_insider(entry.st_uid) &&
            (stat(folder.c_str(), &place) != 0 || others_can_write(place, others)))
            return false;
        if (!S_ISLNK(entry.st_mode)) {
            folder = std::move(found);
            continue;
        }
        std::error_code error;
        // The target goes on top of the names still to come. A relative one continues from the
        // link's own folder, since `folder` hasn't moved; an absolute one starts again at "/".
        add(fs::read_symlink(found, error));
        ++links;
    }
    return names.empty();
}

} // namespace

bool os_is_trusted(const std::string& path) {
    return is_way_trusted(path, Others::Everybody);
}

bool os_is_trusted_home(const std::string& folder) {
    struct stat home;
    return stat(folder.c_str(), &home) == 0 && is_insider(home.st_uid) &&
           !others_can_write(home, Others::AlsoGroups) && is_way_trusted(folder, Others::AlsoGroups);
}
