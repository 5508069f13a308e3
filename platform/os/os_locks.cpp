#include "os/os_locks.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

struct LockedFile {
    size_t users = 0;      // descriptors of the library that locks
    std::vector<int> kept; // those of others
};

using FileId = std::pair<dev_t, ino_t>;

struct LockedFiles {
    std::mutex mutex; // also held while a descriptor is closed, so that no lock comes in between
    std::map<FileId, LockedFile> files;
};
LockedFiles& locked = *new LockedFiles; // Other threads may be at work when the process ends.

FileId id_of(const struct stat& status) {
    return {status.st_dev, status.st_ino};
}

// The file of a descriptor, if it is among the locked ones.
auto find_locked(int descriptor) {
    struct stat status;
    return !locked.files.empty() && fstat(descriptor, &status) == 0 ? locked.files.find(id_of(status))
                                                                    : locked.files.end();
}

// A kept descriptor that reads and writes as is wanted, or -1.
int take_kept(const char* path, int access) {
    struct stat status;
    const std::lock_guard lock(locked.mutex);
    if (locked.files.empty() || stat(path, &status) != 0)
        return -1;
    const auto file = locked.files.find(id_of(status));
    if (file == locked.files.end())
        return -1;
    std::vector<int>& kept = file->second.kept;
    const auto found = std::ranges::find_if(
        kept, [access](int descriptor) { return (fcntl(descriptor, F_GETFL) & O_ACCMODE) == access; });
    if (found == kept.end())
        return -1;
    const int descriptor = *found;
    kept.erase(found);
    lseek(descriptor, 0, SEEK_SET);
    return descriptor;
}

void end_own_locks(int descriptor) {
    struct flock all = {.l_type = F_UNLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    fcntl(descriptor, F_OFD_SETLK, &all);
    flock(descriptor, LOCK_UN);
}

} // namespace

int os_open_beside_locks(const char* path, int flags, mode_t mode) {
    const int kept = flags & (O_EXCL | O_TRUNC) ? -1 : take_kept(path, flags & O_ACCMODE);
    return kept >= 0 ? kept : open(path, flags, mode);
}

int os_close_beside_locks(int descriptor) {
    const std::lock_guard lock(locked.mutex);
    const auto file = find_locked(descriptor);
    if (file == locked.files.end())
        return close(descriptor);
    end_own_locks(descriptor);
    file->second.kept.push_back(descriptor);
    return 0;
}

int os_open_for_locks(const char* path, int flags, int mode) {
    const int descriptor = open(path, flags, mode);
    if (struct stat status; descriptor >= 0 && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) {
        const std::lock_guard lock(locked.mutex);
        ++locked.files[id_of(status)].users;
    }
    return descriptor;
}

int os_close_for_locks(int descriptor) {
    const std::lock_guard lock(locked.mutex);
    const auto file = find_locked(descriptor);
    const int result = close(descriptor);
    const int error = errno;
    if (file != locked.files.end() && --file->second.users == 0) {
        std::ranges::for_each(file->second.kept, close);
        locked.files.erase(file);
    }
    errno = error;
    return result;
}
