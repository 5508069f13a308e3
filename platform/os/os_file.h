// Open files, and what is done to files by name. Paths are the system's own (os_path.h).
//
// Who opens a file says what he does and what he denies to others; an open that conflicts with an earlier one
// fails, and an open file can be neither deleted nor moved. That holds among all threads and processes that
// come through here, and ends with the process however it ends. Other programs aren't kept out, and those
// that lock a file only to read it keep nobody from reading.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

// By the numbers that applications know.
enum class OsError : uint16_t {
    None = 0,
    NoFile = 2,
    NoPath = 3,
    TooManyOpen = 4,
    Denied = 5,
    Other = 31,
    Sharing = 32,
    Exists = 80,
    NameTooLong = 111,
    DiskFull = 112,
};

enum OsAccess : uint32_t { OS_NO_ACCESS = 0, OS_READ = 1, OS_WRITE = 2, OS_READ_WRITE = 3 };
enum class OsCreation {
    Never,
    IfMissing,
    Anew,
    OnlyIfMissing,
    Replaced, // Never by this; its next content comes as a new file, so programs that read it don't mind.
    Nameless, // a file that goes with its last user; the path is that of a folder on the same disk
};
enum class OsOrigin : uint16_t { Beginning, Current, End };

class OsFile {
public:
    OsFile() = default;
    OsFile(OsFile&& other) noexcept
        : descriptor_(std::exchange(other.descriptor_, -1)), is_stream_(other.is_stream_),
          is_only_writer_(other.is_only_writer_), unread_(std::move(other.unread_)) {}
    OsFile& operator=(OsFile&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        std::swap(is_stream_, other.is_stream_);
        std::swap(is_only_writer_, other.is_only_writer_);
        std::swap(unread_, other.unread_);
        return *this;
    }
    ~OsFile() { close(); }

    [[nodiscard]] OsError open(const std::string& path, OsAccess access, OsAccess denied = OS_NO_ACCESS,
                               OsCreation creation = OsCreation::Never);
    bool close();

    int descriptor() const { return descriptor_; }
    // Pipes, devices, and /dev/stdin, /dev/stdout and /dev/stderr wherever they lead. They have no position
    // and no size, are shared with everybody, and are never emptied.
    bool is_stream() const { return is_stream_; }

    // Reading appends to `bytes`: nothing at the end of the file. `read_some` takes what a stream has ready.
    [[nodiscard]] bool read_some(std::string& bytes, size_t most);
    [[nodiscard]] bool read(std::string& bytes, size_t most = SIZE_MAX);
    // What others write over in place is read before or after that, never in between.
    [[nodiscard]] bool read_whole(std::string& bytes);
    void unread(std::string_view bytes); // the last ones read are the next again
    // A write that fails, as on a full disk, can be tried again: the position is as before, and unless others
    // may write there too, the file is no longer than before.
    [[nodiscard]] bool write(std::string_view bytes);
    // Of several who begin an empty file at once, only one writes the head. The others wait for that.
    [[nodiscard]] bool write_head(std::string_view bytes);

    // -1 on failure.
    int64_t seek(int64_t offset, OsOrigin origin);
    int64_t position() { return seek(0, OsOrigin::Current); }
    int64_t size() const;
    bool is_at(const std::string& path) const; // It no longer is when another file has taken its place.

private:
    bool write_whole(std::string_view bytes);

    int descriptor_ = -1;
    bool is_stream_ = false;
    bool is_only_writer_ = false; // It denies writing to others.
    std::string unread_;          // of a stream
};

// A file that is written out of sight, and appears at its place when it is whole. Until then, and when that
// fails, the old file stays as it is; a draft that isn't published leaves nothing behind, also when its
// process is killed.
class OsDraft {
public:
    OsDraft() = default;
    OsDraft(const OsDraft&) = delete;
    OsDraft& operator=(const OsDraft&) = delete;
    ~OsDraft();

    // The new file has the owner, the group, the rights and the users' attributes of the old one, if there is
    // one. It may become this user's where everybody keeps his rights, as in a team that shares its files.
    // Else this is denied, and the old one can only be written in place. The new one denies others what is
    // said here from before they can find it. The old one's users aren't asked.
    [[nodiscard]] OsError begin(const std::string& path, OsAccess denied = OS_NO_ACCESS);
    [[nodiscard]] OsError write(std::string_view bytes);
    [[nodiscard]] OsError sync(); // What was written lasts; no more can follow.
    // Denied where the system lets nobody replace the old one, as a file that is itself mounted.
    [[nodiscard]] OsError publish(bool replace);

    OsFile file; // It is open for reading and writing, also after it was published.

private:
    class Turn;

    std::string path_;
    std::string name_; // only where the file system has no nameless files
    bool is_synced_ = false;
};

bool os_is_stream(const std::string& path);
// The first bytes of a file, whatever others deny; none of a stream or of what can't be read.
std::string os_file_head(const std::string& path, size_t count);

[[nodiscard]] OsError os_delete_file(const std::string& path);
// A new file gets the rights of its source; one that is replaced keeps its own.
[[nodiscard]] OsError os_copy_file(const std::string& from, const std::string& to, bool replace);
[[nodiscard]] OsError os_move_file(const std::string& from,
                                   const std::string& to); // or a folder; nothing is replaced

// Puts a new file with that content at the path, as a draft. `next` becomes the new file; after a failure it
// is as it was.
[[nodiscard]] OsError os_replace_file(const std::string& path, std::string_view content, OsFile* next,
                                      OsAccess denied);

// The same in place, for whoever has the file open but may not replace it.
[[nodiscard]] OsError os_write_over(OsFile& file, std::string_view content);

// Saves a whole file for a user, as a draft, or in place where that is denied. Who denies writing to the old
// one is obeyed, be it by its rights or by having it open. A stream just gets the content.
[[nodiscard]] OsError os_save_file(const std::string& path, std::string_view content);

// Has `edit` change the content of a file, unless it answers false; once more when another program has
// written the file meanwhile. Edits take turns, and readers find the old content or the new one, whole. Where
// the file can't be replaced it is written over in place: there only `read_whole` is sure of that.
[[nodiscard]] bool os_edit_file(const std::string& path,
                                const std::function<bool(std::string& content)>& edit);
