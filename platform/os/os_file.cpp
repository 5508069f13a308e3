#include "os/os_file.h"

#include "os/os_locks.h"
#include "os/os_turn.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <grp.h>
#include <linux/limits.h>
#include <optional>
#include <pwd.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <tuple>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

// At the process's limit for the size of files a write fails, and doesn't end the process. A program that is
// started inherits no handler, but would inherit that the signal is ignored.
class SizeLimitHandler {
public:
    SizeLimitHandler() {
        struct sigaction action = {};
        action.sa_handler = [](int) {
        };
        action.sa_flags = SA_RESTART;
        sigaction(SIGXFSZ, nullptr, &earlier_);
        if (earlier_.sa_handler == SIG_DFL)
            sigaction(SIGXFSZ, &action, nullptr);
    }
    ~SizeLimitHandler() { sigaction(SIGXFSZ, &earlier_, nullptr); }

private:
    struct sigaction earlier_;
};
const SizeLimitHandler size_limit_handler;

// While it lives, this thread's write to a pipe that has lost its reader fails, and doesn't end the process.
class BrokenPipeAllowed {
public:
    BrokenPipeAllowed() {
        sigemptyset(&broken_pipe_);
        sigaddset(&broken_pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &broken_pipe_, &earlier_);
    }
    ~BrokenPipeAllowed() {
        const int error = errno;
        if (constexpr timespec NO_WAIT = {}; !sigismember(&earlier_, SIGPIPE))
            sigtimedwait(&broken_pipe_, nullptr, &NO_WAIT);
        pthread_sigmask(SIG_SETMASK, &earlier_, nullptr);
        errno = error;
    }

private:
    sigset_t broken_pipe_, earlier_;
};

OsError last_error() {
    switch (errno) {
    case ENOENT: return OsError::NoFile;
    case ENOTDIR: return OsError::NoPath;
    case EMFILE:
    case ENFILE: return OsError::TooManyOpen;
    case EACCES:
    case EPERM:
    case EROFS:
    case EBUSY: // as for a file that is itself mounted
    case EISDIR: return OsError::Denied;
    case ETXTBSY: return OsError::Sharing;
    case EEXIST: return OsError::Exists;
    case ENAMETOOLONG: return OsError::NameTooLong;
    case ENOSPC:
    case EDQUOT: return OsError::DiskFull;
    default: return OsError::Other;
    }
}

uint64_t any_number() {
    uint64_t number = 0;
    std::ignore = getentropy(&number, sizeof number);
    return number;
}

// -1 unless the path is that of a standard stream. Opened anew, a redirected one would get a position of its
// own.
int standard_descriptor(std::string_view path) {
    return path == "/dev/stdin" ? 0 : path == "/dev/stdout" ? 1 : path == "/dev/stderr" ? 2 : -1;
}

// --- Sharing -----------------------------------------------------------------------------------------------
// An open file makes up to four claims: it reads, it writes, it denies reading, it denies writing. Each kind
// has a zone of offsets far beyond all data, and a claim is a lock on any one byte in its zone.

using Claims = uint32_t; // one bit for each zone
constexpr int ZONES = 4;
constexpr off_t ZONE_SIZE = off_t{1} << 56;
constexpr off_t FIRST_ZONE = off_t{1} << 62;
// Behind them are single bytes, each locked for a moment:
constexpr off_t TURN = ZONES * ZONE_SIZE; // by writers who first look at what is there
constexpr off_t CONTENT = TURN + 1;       // by `write_over`, and by all readers that want a whole content

constexpr Claims claims_of(OsAccess done, OsAccess denied) {
    return done | denied << 2;
}

struct flock range(short type, off_t start, off_t length) {
    return {.l_type = type, .l_whence = SEEK_SET, .l_start = FIRST_ZONE + start, .l_len = length, .l_pid = 0};
}

constexpr Claims READS = claims_of(OS_READ, OS_NO_ACCESS);
constexpr Claims DENIES_WRITING = claims_of(OS_NO_ACCESS, OS_WRITE);

// By others. On a file system without locks nobody has claims. A program that isn't ours locks the whole
// file, and shares that with others if it only reads: then it claims what `readers_claims` says.
bool is_claimed(int file, Claims claims, Claims readers_claims) {
    for (int zone = 0; zone < ZONES; ++zone) {
        struct flock lock = range(F_WRLCK, zone * ZONE_SIZE, ZONE_SIZE);
        if (!(claims >> zone & 1) || fcntl(file, F_OFD_GETLK, &lock) != 0 || lock.l_type == F_UNLCK)
            continue;
        const bool is_readers = lock.l_type == F_RDLCK && lock.l_start < FIRST_ZONE;
        if (!is_readers || readers_claims >> zone & 1)
            return true;
    }
    return false;
}

// Two who claim at the same moment see each other: both step back for a while.
//
// Such a reader's lock hides all claims that are made after it. So while it lasts nobody else may write in
// place, and then nothing is lost by what can't be seen.
bool claim(int file, OsAccess access, OsAccess denied, Claims readers_claims = DENIES_WRITING) {
    const Claims conflicting = claims_of(denied, access);
    while (!is_claimed(file, conflicting, readers_claims)) {
        const uint64_t chance = any_number();
        for (int zone = 0; zone < ZONES; ++zone) {
            const struct flock lock = range(access & OS_READ ? F_RDLCK : F_WRLCK,
                                            zone * ZONE_SIZE + static_cast<off_t>(chance % ZONE_SIZE), 1);
            if (claims_of(access, denied) >> zone & 1)
                fcntl(file, F_OFD_SETLK, &lock);
        }
        if (!is_claimed(file, conflicting, readers_claims))
            return true;
        const struct flock all = range(F_UNLCK, 0, ZONES * ZONE_SIZE);
        fcntl(file, F_OFD_SETLK, &all);
        usleep(static_cast<useconds_t>(chance % 1000));
    }
    return false;
}

// While it lives, others wait who lock the byte for writing; for writing, all others. Another program may
// have locked it for long, so they go on after a while.
//
// The turn is locked by writers alone, who would lose what another of them is writing. So they wait for him
// also on a slow disk, and for no other program.
class ByteLock {
public:
    ByteLock(int file, off_t byte, short type) : file_(file), byte_(byte) {
        struct flock lock = range(type, byte, 1);
        const auto is_strangers = [&] { // who don't lock a single byte there
            struct flock other = lock;
            return fcntl(file, F_OFD_GETLK, &other) == 0 && other.l_type != F_UNLCK &&
                   other.l_start != lock.l_start;
        };
        const bool is_turn = byte == TURN;
        // Those who read all the time leave only short gaps.
        constexpr std::chrono::microseconds LONGEST_PAUSE{50};
        os_wait_for_lock([&] { return fcntl(file, F_OFD_SETLK, &lock) == 0 || (is_turn && is_strangers()); },
                         is_turn ? OS_WRITER_PATIENCE_MS : OS_LOCK_PATIENCE_MS, LONGEST_PAUSE);
    }
    ByteLock(const ByteLock&) = delete;
    ~ByteLock() {
        const int error = errno;
        struct flock lock = range(F_UNLCK, byte_, 1);
        fcntl(file_, F_OFD_SETLK, &lock);
        errno = error;
    }

private:
    const int file_;
    const off_t byte_;
};

bool is_in_use(const std::string& path) {
    std::error_code error;
    const int file = fs::is_regular_file(fs::symlink_status(path, error))
                         ? os_open_beside_locks(path.c_str(), O_RDONLY | O_CLOEXEC)
                         : -1;
    if (file < 0)
        return false;
    const bool in_use = is_claimed(file, claims_of(OS_READ_WRITE, OS_NO_ACCESS), READS);
    os_close_beside_locks(file);
    return in_use;
}

int open_flags(OsAccess access, OsCreation creation) {
    if (creation == OsCreation::Nameless)
        return O_CLOEXEC | O_RDWR | O_TMPFILE;
    return O_CLOEXEC | O_NOCTTY |
           (access == OS_READ    ? O_RDONLY
            : access == OS_WRITE ? O_WRONLY
                                 : O_RDWR) |
           (creation != OsCreation::Never && creation != OsCreation::Replaced ? O_CREAT : 0) |
           (creation == OsCreation::OnlyIfMissing ? O_EXCL : 0);
}

} // namespace

// --- Open files --------------------------------------------------------------------------------------------

OsError OsFile::open(const std::string& path, OsAccess access, OsAccess denied, OsCreation creation) {
    const auto fail = [&](OsError error) {
        close();
        return error;
    };
    close();
    const int standard = standard_descriptor(path);
    descriptor_ = standard >= 0 ? fcntl(standard, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)
                                : os_open_beside_locks(path.c_str(), open_flags(access, creation), 0666);
    struct stat status;
    if (descriptor_ < 0 || fstat(descriptor_, &status) != 0)
        return fail(last_error());
    if (S_ISDIR(status.st_mode))
        return fail(OsError::Denied);
    is_stream_ = standard >= 0 || !S_ISREG(status.st_mode);
    is_only_writer_ = !is_stream_ && denied & OS_WRITE;
    if (is_stream_)
        return OsError::None;
    if (!claim(descriptor_, access, denied, creation == OsCreation::Replaced ? 0 : DENIES_WRITING))
        return fail(OsError::Sharing);
    if (creation == OsCreation::Anew && ftruncate(descriptor_, 0) != 0)
        return fail(last_error());
    return OsError::None;
}

bool OsFile::close() {
    unread_.clear();
    return descriptor_ >= 0 && os_close_beside_locks(std::exchange(descriptor_, -1)) == 0;
}

bool OsFile::read_some(std::string& bytes, size_t most) {
    if (!unread_.empty()) {
        bytes.append(unread_, 0, most);
        unread_.erase(0, most);
        return true;
    }
    const size_t had = bytes.size();
    bytes.resize(had + most);
    const ssize_t count = TEMP_FAILURE_RETRY(::read(descriptor_, bytes.data() + had, most));
    bytes.resize(had + static_cast<size_t>(std::max<ssize_t>(count, 0)));
    return count >= 0;
}

bool OsFile::read(std::string& bytes, size_t most) {
    constexpr size_t LARGEST_STEP = 1 << 16;
    size_t step = 1 << 12; // Most files are small, and the room for a step is cleared before it is read.
    for (size_t count = 1; count && most; most -= count) {
        const size_t had = bytes.size();
        if (!read_some(bytes, std::min(most, step)))
            return false;
        count = bytes.size() - had;
        step = std::min(2 * step, LARGEST_STEP);
    }
    return true;
}

bool OsFile::read_whole(std::string& bytes) {
    const ByteLock unchanged(descriptor_, CONTENT, F_RDLCK);
    return read(bytes);
}

void OsFile::unread(std::string_view bytes) {
    if (is_stream_)
        unread_.insert(0, bytes);
    else if (!bytes.empty())
        seek(-std::ssize(bytes), OsOrigin::Current);
}

// What could not be written is left over.
static bool write_all(int file, std::string_view& bytes) {
    while (!bytes.empty()) {
        const ssize_t count = TEMP_FAILURE_RETRY(::write(file, bytes.data(), bytes.size()));
        if (count <= 0)
            return false;
        bytes.remove_prefix(static_cast<size_t>(count));
    }
    return true;
}

bool OsFile::write_whole(std::string_view bytes) {
    const int64_t old_size = size();
    std::string_view rest = bytes;
    if (write_all(descriptor_, rest))
        return true;
    const int error = errno;
    if (rest.size() < bytes.size()) {
        seek(std::ssize(rest) - std::ssize(bytes), OsOrigin::Current);
        if (is_only_writer_ && size() > old_size)
            std::ignore = ftruncate(descriptor_, old_size);
    }
    errno = error;
    return false;
}

bool OsFile::write_head(std::string_view bytes) {
    const ByteLock turn(descriptor_, TURN, F_WRLCK);
    return size() > 0 || write(bytes);
}

bool OsFile::write(std::string_view bytes) {
    if (!is_stream_)
        return write_whole(bytes);
    const bool is_written = [&] {
        const BrokenPipeAllowed allowed;
        return write_all(descriptor_, bytes);
    }();
    // A command ends when nobody reads its output any more.
    if (!is_written && errno == EPIPE && (is_at("/dev/stdout") || is_at("/dev/stderr")))
        raise(SIGPIPE);
    return is_written;
}

int64_t OsFile::seek(int64_t offset, OsOrigin origin) {
    static_assert(SEEK_SET == 0 && SEEK_CUR == 1 && SEEK_END == 2);
    return is_stream_ || origin > OsOrigin::End ? -1 : lseek(descriptor_, offset, static_cast<int>(origin));
}

int64_t OsFile::size() const {
    struct stat status;
    return !is_stream_ && fstat(descriptor_, &status) == 0 ? status.st_size : -1;
}

bool OsFile::is_at(const std::string& path) const {
    struct stat own, named;
    return fstat(descriptor_, &own) == 0 && stat(path.c_str(), &named) == 0 && own.st_dev == named.st_dev &&
           own.st_ino == named.st_ino;
}

// --- Files by name -----------------------------------------------------------------------------------------

bool os_is_stream(const std::string& path) {
    std::error_code error;
    return standard_descriptor(path) >= 0 || fs::is_other(path, error);
}

std::string os_file_head(const std::string& path, size_t count) {
    const int file = os_is_stream(path) ? -1 : os_open_beside_locks(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return {};
    std::string head(count, '\0');
    head.resize(static_cast<size_t>(std::max<ssize_t>(read(file, head.data(), count), 0)));
    os_close_beside_locks(file);
    return head;
}

OsError os_delete_file(const std::string& path) {
    if (is_in_use(path))
        return OsError::Sharing;
    return unlink(path.c_str()) == 0 ? OsError::None : last_error();
}

// The file keeps its size, if the file system can do that: its process may be killed before it writes.
static int reserve(int file, int64_t size) {
    if (TEMP_FAILURE_RETRY(fallocate(file, FALLOC_FL_KEEP_SIZE, 0, size)) == 0)
        return 0;
    return errno == EOPNOTSUPP ? posix_fallocate(file, 0, size) : errno;
}

// Where the folder takes no new file. The room is there before anything is overwritten.
static OsError write_over(OsFile& file, int64_t size, const std::function<bool()>& write) {
    const ByteLock changing(file.descriptor(), CONTENT, F_WRLCK);
    const int64_t old_size = file.size();
    if (size > old_size && (errno = reserve(file.descriptor(), size)) != 0) {
        const OsError error = last_error();
        std::ignore = ftruncate(file.descriptor(), old_size);
        return error;
    }
    return file.seek(0, OsOrigin::Beginning) == 0 && write() &&
                   ftruncate(file.descriptor(), file.position()) == 0
               ? OsError::None
               : last_error();
}

// Whoever has the file open would find half of the old content in it, and half of the new. And when another
// file has taken its place meanwhile, nobody would find anything.
static OsError write_over_alone(OsFile& file, const std::string& path, int64_t size,
                                const std::function<bool()>& write) {
    return file.is_at(path) && claim(file.descriptor(), OS_WRITE, OS_READ_WRITE)
               ? write_over(file, size, write)
               : OsError::Sharing;
}

constexpr char ACCESS_LIST[] = "system.posix_acl_access";

static bool has_access_list(const std::string& path) {
    return getxattr(path.c_str(), ACCESS_LIST, nullptr, 0) > 0;
}

static bool copy_content(OsFile& source, OsFile& target) {
    std::string bytes;
    do {
        bytes.clear();
        if (!source.read_some(bytes, 1 << 18) || !target.write(bytes))
            return false;
    } while (!bytes.empty());
    return true;
}

// Nobody else can write into the old file until the new one has taken its place. Who only reads finds the old
// content meanwhile.
OsError os_copy_file(const std::string& from, const std::string& to, bool replace) {
    std::error_code unknown;
    if (fs::equivalent(from, to, unknown))
        return OsError::Sharing;
    OsFile source, old;
    if (const OsError error = source.open(from, OS_READ); error != OsError::None)
        return error;
    if (!replace && fs::exists(to, unknown) && standard_descriptor(to) < 0)
        return OsError::Exists;
    const OsError opened = old.open(to, OS_WRITE, OS_WRITE);
    if (opened != OsError::None && opened != OsError::NoFile)
        return opened;
    if (opened == OsError::None && !old.is_stream() &&
        is_claimed(old.descriptor(), claims_of(OS_READ_WRITE, OS_NO_ACCESS), READS))
        return OsError::Sharing;
    const auto copy_to = [&](OsFile& target) {
        return copy_content(source, target) ? OsError::None : last_error();
    };
    if (old.is_stream())
        return copy_to(old);

    OsDraft copy;
    OsError error = copy.begin(to);
    OsFile& whole = error == OsError::None ? copy.file : source; // A pipe can't be read again.
    if (error == OsError::None) {
        struct stat status;
        const bool is_file = !source.is_stream() && fstat(source.descriptor(), &status) == 0;
        if (is_file && opened == OsError::NoFile) // An old one keeps its own rights.
            fchmod(copy.file.descriptor(), status.st_mode & ACCESSPERMS);
        if (const OsError copied = copy_to(copy.file); copied != OsError::None)
            return copied;
        if (is_file) {
            const timespec times[] = {status.st_atim, status.st_mtim};
            futimens(copy.file.descriptor(), times);
        }
        error = copy.publish(replace);
    }
    // The folder takes no new file, or somebody would lose the old one.
    if (error == OsError::Denied && opened == OsError::None) {
        whole.seek(0, OsOrigin::Beginning);
        return write_over_alone(old, to, whole.size(), [&] { return copy_content(whole, old); });
    }
    return error;
}

// Replaces nothing.
static bool rename_anew(const std::string& from, const std::string& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL) // that of a file system that doesn't know the flag
        return false;
    if (link(from.c_str(), to.c_str()) == 0) {
        if (unlink(from.c_str()) == 0)
            return true;
        const int error = errno;
        unlink(to.c_str());
        errno = error;
        return false;
    }
    if (access(to.c_str(), F_OK) != 0) // A folder has no second name, nor has a file on some file systems.
        return rename(from.c_str(), to.c_str()) == 0;
    errno = EEXIST;
    return false;
}

OsError os_move_file(const std::string& from, const std::string& to) {
    if (is_in_use(from))
        return OsError::Sharing;
    if (from == to || rename_anew(from, to))
        return OsError::None;
    if (errno != EXDEV)
        return last_error();
    OsError error = os_copy_file(from, to, false);
    if (error == OsError::None && (error = os_delete_file(from)) != OsError::None)
        unlink(to.c_str());
    return error;
}

// --- Drafts ------------------------------------------------------------------------------------------------

static std::string name_beside(const fs::path& path, uint64_t number) {
    return path.parent_path() / (".kx-new-" + std::to_string(number));
}

// While a nameless file takes another's place it has a name. Usually that depends on the name of the other
// alone, so that the next one finds what a killed process has left. For that it must have the folder to
// itself; who hasn't doesn't wait, since the folder may be locked for as long as the application runs. In a
// folder such as /tmp, what another user's process has left can't be removed.
class OsDraft::Turn : OsTurn {
public:
    explicit Turn(const fs::path& path)
        : OsTurn(path.parent_path(), 0),
          text(name_beside(path, state() == OsLockState::Held ? std::hash<std::string>()(path.filename())
                                                              : any_number())) {
        if (unlink(text.c_str()) != 0 && errno != ENOENT)
            text = name_beside(path, any_number());
    }

    std::string text;
};

static bool give_name(const OsFile& nameless, const std::string& name) {
    const std::string link = "/proc/self/fd/" + std::to_string(nameless.descriptor());
    return linkat(AT_FDCWD, link.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// Copies the access list, and what users have noted at the file. The new one may have a list from its folder.
static bool copy_attributes(const std::string& from, int to) {
    std::string names(listxattr(from.c_str(), nullptr, 0) > 0 ? XATTR_LIST_MAX : 0, '\0');
    if (!names.empty())
        names.resize(
            static_cast<size_t>(std::max<ssize_t>(listxattr(from.c_str(), names.data(), names.size()), 0)));
    fremovexattr(to, ACCESS_LIST);
    for (const char* name = names.c_str(); *name; name += std::strlen(name) + 1) {
        if (name != std::string_view(ACCESS_LIST) && !std::string_view(name).starts_with("user."))
            continue;
        std::string value(XATTR_SIZE_MAX, '\0');
        const ssize_t size = getxattr(from.c_str(), name, value.data(), value.size());
        if (size < 0 || fsetxattr(to, name, value.data(), static_cast<size_t>(size), 0) != 0)
            return false;
    }
    return true;
}

static bool is_member(uid_t user, gid_t group) {
    passwd entry;
    passwd* found = nullptr;
    char texts[4096];
    getpwuid_r(user, &entry, texts, sizeof texts, &found);
    std::vector<gid_t> groups(NGROUPS_MAX);
    int count = NGROUPS_MAX;
    return found && getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) >= 0 &&
           std::ranges::count(groups.begin(), groups.begin() + count, group);
}

// Whether nobody loses a right by the new file's owner and group. The old one's owner is now a member of the
// group, or anybody, and has only what an access list gives to these.
static bool is_shared_alike(const std::string& path, const struct stat& old, const struct stat& now) {
    const mode_t owner = old.st_mode >> 6 & S_IRWXO;
    const mode_t group = old.st_mode >> 3 & S_IRWXO;
    const mode_t others = old.st_mode & S_IRWXO;
    const bool keeps_owner = now.st_uid == old.st_uid;
    const bool keeps_group = now.st_gid == old.st_gid;
    return !has_access_list(path) && (keeps_owner || owner == group) &&
           (group == others || (keeps_group && (keeps_owner || is_member(old.st_uid, old.st_gid))));
}

// Gives a new file what the old one says about who may use it.
static bool copy_rights(const std::string& from, const struct stat& old, int to) {
    // Not everybody may give a file away, but to a group of one's own.
    if (fchown(to, old.st_uid, old.st_gid) != 0) {
        std::ignore = fchown(to, static_cast<uid_t>(-1), old.st_gid);
        struct stat now;
        if (fstat(to, &now) != 0 || !is_shared_alike(from, old, now))
            return false;
    }
    return copy_attributes(from, to) && fchmod(to, old.st_mode & ACCESSPERMS) == 0;
}

OsDraft::~OsDraft() {
    if (!name_.empty())
        unlink(name_.c_str());
}

OsError OsDraft::begin(const std::string& linked_path, OsAccess denied) {
    // The system doesn't follow each link, as not those of strangers in a folder for temporary files.
    struct stat old;
    const bool replaces = stat(linked_path.c_str(), &old) == 0;
    if (!replaces && errno == EACCES)
        return OsError::Denied;
    std::error_code unknown;
    path_ = fs::weakly_canonical(fs::absolute(linked_path, unknown), unknown);
    while (fs::is_symlink(path_, unknown)) // The file to which it leads isn't there yet.
        path_ =
            fs::weakly_canonical(fs::path(path_).parent_path() / fs::read_symlink(path_, unknown), unknown);
    if (path_.empty() || os_is_stream(path_))
        return OsError::NoPath;
    OsError error = file.open(fs::path(path_).parent_path(), OS_READ_WRITE, denied, OsCreation::Nameless);
    if (error == OsError::Other) { // The file system has no nameless files.
        const std::string name = name_beside(path_, any_number());
        error = file.open(name, OS_READ_WRITE, denied, OsCreation::OnlyIfMissing);
        if (error == OsError::None)
            name_ = name;
    }
    if (error == OsError::None && replaces && !copy_rights(path_, old, file.descriptor()))
        return OsError::Denied;
    return error;
}

OsError OsDraft::write(std::string_view bytes) {
    return file.write(bytes) ? OsError::None : last_error();
}

OsError OsDraft::sync() {
    is_synced_ = is_synced_ || fdatasync(file.descriptor()) == 0;
    return is_synced_ ? OsError::None : last_error();
}

OsError OsDraft::publish(bool replace) {
    if (const OsError error = replace ? sync() : OsError::None; error != OsError::None)
        return error;
    if (name_.empty()) {
        if (give_name(file, path_))
            return OsError::None;
        if (errno != EEXIST || !replace)
            return last_error();
        const Turn name(path_);
        if (give_name(file, name.text) && rename(name.text.c_str(), path_.c_str()) == 0)
            return OsError::None;
        const OsError error = last_error();
        unlink(name.text.c_str());
        return error;
    }
    if (replace ? rename(name_.c_str(), path_.c_str()) != 0 : !rename_anew(name_, path_))
        return last_error();
    name_.clear();
    return OsError::None;
}

OsError os_replace_file(const std::string& path, std::string_view content, OsFile* next, OsAccess denied) {
    OsDraft draft;
    OsError error = draft.begin(path, denied);
    if (error == OsError::None)
        error = draft.write(content);
    if (error == OsError::None)
        error = draft.publish(true);
    if (error == OsError::None)
        *next = std::move(draft.file);
    return error;
}

OsError os_write_over(OsFile& file, std::string_view content) {
    return write_over(file, std::ssize(content), [&] { return file.write(content); });
}

OsError os_save_file(const std::string& path, std::string_view content) {
    OsFile old, written;
    const OsError opened = old.open(path, OS_WRITE, OS_NO_ACCESS, OsCreation::Replaced);
    if (opened != OsError::None && opened != OsError::NoFile)
        return opened;
    if (old.is_stream())
        return old.write(content) ? OsError::None : last_error();
    const ByteLock turn(old.descriptor(), TURN, F_WRLCK); // An edit waits, and finds the new file.
    const OsError error = os_replace_file(path, content, &written, OS_NO_ACCESS);
    if (error == OsError::Denied && opened == OsError::None) // as in `os_copy_file`
        return write_over_alone(old, path, std::ssize(content), [&] { return old.write(content); });
    return error;
}

// Opens the file and takes a turn at it, or goes on without one when somebody else keeps it. Who had it
// before may have put another file in its place. The path is that behind all links, if the system follows
// them.
static bool open_in_turn(const std::string& linked_path, OsFile& file, std::optional<OsTurn>& turn,
                         std::string& path) {
    do {
        turn.reset();
        if (file.open(linked_path, OS_READ_WRITE, OS_NO_ACCESS, OsCreation::Replaced) != OsError::None ||
            file.is_stream())
            return false;
        turn.emplace(file.descriptor());
        std::error_code unknown;
        path = fs::canonical(linked_path, unknown);
    } while (!file.is_at(linked_path));
    return true;
}

// Programs that know nothing of turns, such as editors, write the file in place or put another there.
static bool is_unchanged(OsFile& file, const std::string& path, std::string_view content) {
    std::string now;
    return file.seek(0, OsOrigin::Beginning) == 0 && file.read(now) && now == content && file.is_at(path);
}

bool os_edit_file(const std::string& linked_path, const std::function<bool(std::string&)>& edit) {
    constexpr int MOST_TRIES = 100;
    for (int i = 0; i < MOST_TRIES; ++i) {
        OsFile file;
        std::optional<OsTurn> turn; // It ends before the file is closed.
        std::string path, old;
        if (!open_in_turn(linked_path, file, turn, path) || !file.read(old))
            return false;
        std::string content = old;
        if (!edit(content))
            return false;

        OsDraft next;
        OsError error = next.begin(path);
        if (error == OsError::None)
            error = next.write(content);
        if (error == OsError::None)
            error = next.sync(); // This takes longest, so others are looked for behind it.
        // Those who have got no turn come here at the same time.
        const ByteLock alone(file.descriptor(), TURN, F_WRLCK);
        if (!is_unchanged(file, path, old))
            continue;
        if (error == OsError::None)
            error = next.publish(true);
        // The folder takes no new file, or somebody would lose the old one.
        if (error == OsError::Denied) {
            error = write_over(file, std::ssize(content), [&] {
                // Who is killed before the file is cut leaves empty lines, and nothing of the old text.
                const int64_t size = std::ssize(content);
                content.resize(std::max(content.size(), old.size()), '\n');
                return file.write(content) && file.seek(size, OsOrigin::Beginning) == size;
            });
        }
        return error == OsError::None;
    }
    return false;
}
