/*
 * Keeps a library of named entries in a file, where it may fill the whole file or stand behind
 * other contents, and finds it through a sealed record in the file's last bytes. Offsets stored
 * inside count from the library's start, so the same layout serves both cases. Calls that read or
 * change the contents lock the file, shared or exclusive, then call refresh, and only then use
 * directory_. A change works on a copy of the directory, picks unused room through SpaceMap and
 * hands the result to commit. Checksums over records, directories and entry bytes tell damage
 * apart from data.
 */
#include "shr/shr_library_file.h"

#include "shr/shr_library.h"
#include "shr/shr_text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <new>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// --- The stored records ------------------------------------------------------------------------------------

constexpr uint64_t PAGE = 4096;           // both roots have a page of their own
constexpr uint64_t DATA_START = 2 * PAGE; // behind them
constexpr uint64_t GRAIN = 64;            // what directories and entries begin on a multiple of
constexpr uint64_t MOST_DIRECTORY_BYTES = 1 << 30;

// The marks are exactly eight characters without a closing zero, so they are compared and copied
// by size and never as C strings.
constexpr char ROOT_MARK[8] = {'k', 'x', 'l', 'r', 'o', 'o', 't', '1'};
constexpr char END_MARK[8] = {'k', 'x', 'l', 'e', 'n', 'd', '0', '1'};

// It has a fixed size, so it can be read from the end of the file before anything else is known;
// its `size` then leads back to the library's start.
struct EndRecord { // the last bytes of the file
    char mark[8];
    uint64_t size; // of the library, this record included
    uint64_t checksum;
};

struct StoredDirectory { // followed by the comment and the entries
    uint32_t entry_count;
    uint32_t comment_units;
};

// The lengths count UTF-16 units, not bytes. Records and texts follow each other without padding,
// so a record can begin at an odd multiple of two and must be copied out, not read in place.
struct StoredEntry { // followed by name and comment
    uint64_t offset;
    uint64_t size;
    uint64_t checksum;
    int64_t time;
    uint32_t name_units;
    uint32_t comment_units;
};

// The records go to the file as raw memory, so their sizes and the byte order are the format
// itself. Padding or a new field would make existing libraries unreadable.
static_assert(sizeof(LibraryRoot) == 48 && sizeof(EndRecord) == 24);
static_assert(sizeof(StoredDirectory) == 8 && sizeof(StoredEntry) == 40);
static_assert(std::endian::native == std::endian::little);

// Gives the next multiple of `step`, or `number` itself when it is one already: with a step of 64,
// 100 becomes 128 and 128 stays 128.
uint64_t round_up(uint64_t number, uint64_t step) {
    return (number + step - 1) / step * step;
}

// A change within any of the words of eight bytes always changes the sum.
uint64_t checksum_of(std::string_view bytes) {
    // Starting with the length tells apart inputs that differ only in zero bytes at the end, since
    // the last word is filled up with zeros.
    uint64_t sum = bytes.size();
    while (!bytes.empty()) {
        uint64_t word = 0;
        const size_t taken = std::min(bytes.size(), sizeof word);
        std::memcpy(&word, bytes.data(), taken);
        // The multiplier is odd and the shift is folded back with xor, so both steps can be undone
        // and different sums stay different. That is why a change in one word cannot vanish in
        // later rounds.
        sum = (sum ^ word) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
        bytes.remove_prefix(taken);
    }
    return sum;
}

template <class Record>
uint64_t record_checksum(const Record& record) {
    // Covers the bytes in front of the `checksum` field, the mark among them. A field placed
    // behind `checksum` would not be protected.
    return checksum_of({reinterpret_cast<const char*>(&record), offsetof(Record, checksum)});
}

template <class Record>
bool is_sealed(const Record& record, const char (&mark)[8]) {
    return std::memcmp(record.mark, mark, sizeof mark) == 0 &&
           record.checksum == record_checksum(record);
}

// Whether `size` bytes from `offset` on lie between the roots and the end record.
bool is_data(uint64_t offset, uint64_t size, uint64_t library_size) {
    // `library_size` must be at least that of an end record, or this wraps. The size is compared
    // with what is left behind `offset` because offset + size could overflow. In a library of
    // 12288 bytes `end` is 12264, so from 12200 on at most 64 bytes fit.
    const uint64_t end = library_size - sizeof(EndRecord);
    return offset >= DATA_START && offset <= end && size <= end - offset;
}

// --- The directory -----------------------------------------------------------------------------------------

class Cursor {
public:
    // Only a view is kept, so the bytes must outlive the cursor. A take that fails leaves the
    // position where it was.
    explicit Cursor(std::string_view bytes) : rest_(bytes) {}

    template <class Record>
    bool take(Record& record) {
        return take(&record, sizeof record);
    }

    bool take_text(std::u16string& text, uint32_t units) {
        // Widened before multiplying, since the byte count of a large 32-bit number of units would
        // not fit 32 bits. Checking it before the resize keeps a damaged count from asking for
        // gigabytes.
        const uint64_t bytes = uint64_t{units} * sizeof(char16_t);
        if (bytes > rest_.size()) {
            return false;
        }
        text.resize(units);
        return take(text.data(), bytes);
    }

    size_t left() const { return rest_.size(); }

private:
    bool take(void* to, uint64_t bytes) {
        if (bytes > rest_.size()) {
            return false;
        }
        std::memcpy(to, rest_.data(), bytes);
        rest_.remove_prefix(bytes);
        return true;
    }

    std::string_view rest_;
};

void put_text(std::string& bytes, const std::u16string& text) {
    bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
}

// The counterpart of parse: head, comment, then for each entry its record, name and comment. The
// entries are written in the order they have, so they must already be sorted or parse will refuse
// the result.
std::string store(const LibraryDirectory& directory) {
    std::string bytes;
    bytes.reserve(directory.entries.size() * (sizeof(StoredEntry) + 40) + 100);
    const StoredDirectory head = {static_cast<uint32_t>(directory.entries.size()),
                                  static_cast<uint32_t>(directory.comment.size())};
    bytes.append(reinterpret_cast<const char*>(&head), sizeof head);
    put_text(bytes, directory.comment);
    for (const LibraryEntry& entry : directory.entries) {
        const StoredEntry stored = {entry.offset,
                                    entry.size,
                                    entry.checksum,
                                    entry.time,
                                    static_cast<uint32_t>(entry.name.size()),
                                    static_cast<uint32_t>(entry.comment.size())};
        bytes.append(reinterpret_cast<const char*>(&stored), sizeof stored);
        put_text(bytes, entry.name);
        put_text(bytes, entry.comment);
    }
    return bytes;
}

// False when a number leads out of the bytes or the library, or the names aren't in order.
bool parse(std::string_view bytes, uint64_t library_size, LibraryDirectory& directory) {
    Cursor cursor(bytes);
    StoredDirectory head;
    // An entry takes at least the 40 bytes of its record, so the bytes left limit the count before
    // memory is reserved for it: 100 bytes can hold no more than 2 entries.
    if (!cursor.take(head) || !cursor.take_text(directory.comment, head.comment_units) ||
        head.entry_count > cursor.left() / sizeof(StoredEntry)) {
        return false;
    }
    directory.entries.reserve(head.entry_count + 1);
    for (uint32_t i = 0; i < head.entry_count; ++i) {
        StoredEntry stored;
        LibraryEntry entry;
        if (!cursor.take(stored) || !cursor.take_text(entry.name, stored.name_units) ||
            !cursor.take_text(entry.comment, stored.comment_units) ||
            !is_data(stored.offset, stored.size, library_size)) {
            return false;
        }
        // Equal names are refused along with wrong order, because find_place searches by halves
        // and relies on each name standing once.
        if (i > 0 && shr_compare_names(directory.entries.back().name.c_str(), entry.name.c_str()) >= 0) {
            return false;
        }
        entry.time = stored.time;
        entry.offset = stored.offset;
        entry.size = stored.size;
        entry.checksum = stored.checksum;
        directory.entries.push_back(std::move(entry));
    }
    return true;
}

// Gives the first entry whose name is not less than `name`: the entry itself if it exists, else
// the place to insert it. Callers must compare the name to know which. As a template it yields a
// const or a changeable iterator to suit the entries.
template <class Entries>
auto find_place(Entries& entries, const char16_t* name) {
    return std::lower_bound(entries.begin(), entries.end(), name, [](const LibraryEntry& entry, const char16_t* n) {
        return shr_compare_names(entry.name.c_str(), n) < 0;
    });
}

// The directories used last in this process. Equal roots have equal directories, whatever file they stand in.
class DirectoryCache {
public:
    std::shared_ptr<const LibraryDirectory> find(const LibraryRoot& root) {
        std::lock_guard lock(mutex_);
        for (const Item& item : items_) {
            // An unused item has a root of zeros, so the directory is tested too; otherwise such a
            // root would seem to be found.
            if (item.directory && item.root == root) {
                return item.directory;
            }
        }
        return nullptr;
    }

    // Takes the place of the one with the root `outdated`, or of the one that came first.
    void add(const LibraryRoot& root, std::shared_ptr<const LibraryDirectory> directory,
             const LibraryRoot& outdated) {
        std::lock_guard lock(mutex_);
        // Replacing the outdated item keeps one busy library from pushing out the others. `next_`
        // moves on only when no item matches, and goes round the 32 places: the value 32 leads to
        // place 0 again.
        auto place = std::find_if(items_.begin(), items_.end(), [&](const Item& item) { return item.root == outdated; });
        if (place == items_.end()) {
            place = items_.begin() + next_++ % items_.size();
        }
        *place = {root, std::move(directory)};
    }

private:
    struct Item {
        LibraryRoot root = {};
        std::shared_ptr<const LibraryDirectory> directory;
    };

    std::mutex mutex_;
    std::array<Item, 32> items_;
    size_t next_ = 0;
};

// Created at the first call, which C++ makes exclusive among threads, and shared by the whole
// process.
DirectoryCache& directory_cache() {
    static DirectoryCache cache;
    return cache;
}

// --- Free space --------------------------------------------------------------------------------------------

struct Extent {
    uint64_t offset;
    uint64_t size;
};

// Collects the extents in use and finds room between them. All calls of take come first, then
// sort, then find_room; the extents may overlap or repeat, as when two directories list the same
// entry.
class SpaceMap {
public:
    void take(const LibraryRoot& root, const LibraryDirectory& directory) {
        taken_.push_back({root.offset, root.size});
        for (const LibraryEntry& entry : directory.entries) {
            taken_.push_back({entry.offset, entry.size});
        }
    }

    void sort() {
        std::sort(taken_.begin(), taken_.end(), [](Extent a, Extent b) { return a.offset < b.offset; });
    }

    // Takes the first gap that is large enough; the last one has no end.
    uint64_t find_room(uint64_t size) {
        // With 100 bytes taken at 8192 and 50 at 8448, a size of 64 moves `at` to 8320, where the
        // gap of 128 is enough. A size of 200 doesn't fit there and ends up at 8512, behind the
        // last extent.
        uint64_t at = DATA_START;
        auto next = taken_.begin();
        // Testing `next->offset < at` first keeps the unsigned subtraction from wrapping when
        // extents overlap.
        for (; next != taken_.end() && (next->offset < at || next->offset - at < size); ++next) {
            // An extent that lies within an earlier one ends before `at`; the maximum keeps the
            // search from going back into taken space.
            at = std::max(at, round_up(next->offset + next->size, GRAIN));
        }
        // Inserted where the search stopped, the new extent keeps the order, so find_room can be
        // called again without sorting and won't give out the same room twice.
        taken_.insert(next, {at, size});
        return at;
    }

private:
    std::vector<Extent> taken_;
};

// --- The file ----------------------------------------------------------------------------------------------

bool read_at(int file, uint64_t offset, void* to, uint64_t bytes) {
    // pread may deliver less than asked for, so this goes on until all is there. The end of the
    // file counts as a failure, and a call interrupted by a signal is repeated.
    for (char* out = static_cast<char*>(to); bytes > 0;) {
        const ssize_t done = pread(file, out, bytes, static_cast<off_t>(offset));
        if (done == 0 || (done < 0 && errno != EINTR)) {
            return false;
        }
        if (done > 0) {
            out += done;
            offset += static_cast<uint64_t>(done);
            bytes -= static_cast<uint64_t>(done);
        }
    }
    return true;
}

bool write_at(int file, uint64_t offset, const void* from, uint64_t bytes) {
    for (const char* in = static_cast<const char*>(from); bytes > 0;) {
        const ssize_t done = pwrite(file, in, bytes, static_cast<off_t>(offset));
        if (done < 0 && errno != EINTR) {
            return false;
        }
        if (done > 0) {
            in += done;
            offset += static_cast<uint64_t>(done);
            bytes -= static_cast<uint64_t>(done);
        }
    }
    return true;
}

// Holds flock for the life of the object; callers must test it, as locking can fail. The lock
// belongs to the opened file, so two handles in one process also exclude each other. A second
// FileLock on the same descriptor would not nest: its end would release the lock of the first.
class FileLock {
public:
    FileLock(int file, int kind) : file_(file) {
        do {
            held_ = flock(file, kind) == 0;
        } while (!held_ && errno == EINTR);
    }
    ~FileLock() { flock(file_, LOCK_UN); }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    explicit operator bool() const { return held_; }

private:
    int file_;
    bool held_;
};

// The record comes by value and its mark and checksum are filled in here, so callers leave them
// blank. The mark goes in first because the checksum covers it.
template <class Record>
bool write_record(int file, uint64_t offset, const char (&mark)[8], Record record) {
    std::memcpy(record.mark, mark, sizeof mark);
    record.checksum = record_checksum(record);
    return write_at(file, offset, &record, sizeof record);
}

// Puts an empty library at `start`, which is the end of the file.
bool write_empty(int file, uint64_t start, std::u16string_view comment) {
    const std::string directory = store({std::u16string(comment), {}});
    // The first state has number 1 and its root in the first page. The second root page is not
    // written and reads as zeros, which is_sealed does not accept as a root.
    const LibraryRoot root = {{}, 1, DATA_START, directory.size(), checksum_of(directory), 0};
    // An empty comment gives a directory of 8 bytes: 8192 + 8 + 24 rounds up to 12288, with the
    // end record at 12264. The directory is synced before that record is written, so a crash
    // cannot leave a sealed end in front of lost contents.
    const uint64_t size = round_up(DATA_START + directory.size() + sizeof(EndRecord), PAGE);
    // The end record makes it a library, so it comes last.
    return directory.size() <= MOST_DIRECTORY_BYTES && write_record(file, start, ROOT_MARK, root) &&
           write_at(file, start + DATA_START, directory.data(), directory.size()) && fdatasync(file) == 0 &&
           write_record(file, start + size - sizeof(EndRecord), END_MARK, EndRecord{{}, size, 0}) &&
           fsync(file) == 0;
}

// The start of the library that ends with the file; false without one.
bool find_library(int file, uint64_t& start) {
    struct stat status;
    EndRecord end;
    if (fstat(file, &status) != 0 || status.st_size < static_cast<off_t>(DATA_START + sizeof end)) {
        return false;
    }
    const uint64_t file_size = static_cast<uint64_t>(status.st_size);
    // The limits on `end.size` keep the subtraction below from wrapping and leave room for both
    // root pages. A file of 20480 bytes whose library has 12288 gives a start of 8192.
    if (!read_at(file, file_size - sizeof end, &end, sizeof end) || !is_sealed(end, END_MARK) ||
        end.size > file_size || end.size < DATA_START + sizeof end) {
        return false;
    }
    start = file_size - end.size;
    return true;
}

// On success the caller owns the descriptor. A path that leads through something other than a
// directory counts as having no library, just like a missing file.
int32_t open_file(const std::string& path, int flags, int& file) {
    file = open(path.c_str(), flags | O_CLOEXEC);
    if (file < 0) {
        return errno == ENOENT || errno == ENOTDIR ? SHR_LIB_NO_LIBRARY : SHR_LIB_FAILED;
    }
    return 0;
}

} // namespace

// The pointer leads into `entries`, so it lasts only as long as this directory lives and its
// entries are not changed.
const LibraryEntry* LibraryDirectory::find(const char16_t* name) const {
    const auto place = find_place(entries, name);
    return place != entries.end() && shr_compare_names(place->name.c_str(), name) == 0 ? &*place : nullptr;
}

LibraryFile::~LibraryFile() {
    close(file_);
}

int32_t LibraryFile::create(const std::string& path, std::u16string_view comment) {
    // The file gets its name when it is complete; until then it has one that no other thread uses.
    const std::string unfinished = path + "." + std::to_string(gettid()) + ".new";
    const int file = open(unfinished.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0) {
        return SHR_LIB_FAILED;
    }
    int32_t result = SHR_LIB_FAILED;
    if (write_empty(file, 0, comment)) {
        // Unlike a rename, link fails when the name is taken, so an existing file is never
        // replaced, even if it appears while this one is being written.
        result = link(unfinished.c_str(), path.c_str()) == 0 ? 0 : errno == EEXIST ? SHR_LIB_EXISTS : SHR_LIB_FAILED;
    }
    close(file);
    // Removes only the temporary name, after success and failure alike; a linked file lives on
    // under `path`.
    unlink(unfinished.c_str());
    return result;
}

int32_t LibraryFile::append(const std::string& path, std::u16string_view comment) {
    int file;
    if (const int32_t error = open_file(path, O_RDWR, file)) {
        return error;
    }
    // Closes the descriptor on every return from here on. It is declared before the lock so that
    // it is destroyed after it, while unlocking still needs an open descriptor.
    const LibraryFile closer(file, true);
    const FileLock lock(file, LOCK_EX);
    struct stat status;
    uint64_t start;
    if (!lock || fstat(file, &status) != 0) {
        return SHR_LIB_FAILED;
    }
    // Looked up under the exclusive lock, so of two callers appending at once the second finds the
    // library of the first.
    if (find_library(file, start)) {
        return SHR_LIB_EXISTS;
    }
    // The library begins on a page of the file: behind 5000 bytes it starts at 8192, and the bytes
    // between read as zeros.
    if (!write_empty(file, round_up(static_cast<uint64_t>(status.st_size), PAGE), comment)) {
        // A failed attempt is cut off again to give the file its old length. Only when that fails
        // too is the file reported as damaged.
        return ftruncate(file, status.st_size) == 0 ? SHR_LIB_FAILED : SHR_LIB_DAMAGED;
    }
    return 0;
}

int32_t LibraryFile::open(const std::string& path, bool writable, std::unique_ptr<LibraryFile>& out) {
    int file;
    if (const int32_t error = open_file(path, writable ? O_RDWR : O_RDONLY, file)) {
        return error;
    }
    // The object owns the descriptor from here, so early returns close it. `out` is set only when
    // everything has succeeded.
    std::unique_ptr<LibraryFile> library(new LibraryFile(file, writable));
    const FileLock lock(file, LOCK_SH);
    if (!lock) {
        return SHR_LIB_FAILED;
    }
    if (!find_library(file, library->start_)) {
        return SHR_LIB_NO_LIBRARY;
    }
    if (const int32_t error = library->refresh()) {
        return error;
    }
    out = std::move(library);
    return 0;
}

// Compares device and inode, so two paths or hard links to one file count as the same, wherever
// they lead from.
bool LibraryFile::is_same_file(const LibraryFile& other) const {
    struct stat mine, theirs;
    return fstat(file_, &mine) == 0 && fstat(other.file_, &theirs) == 0 && mine.st_dev == theirs.st_dev &&
           mine.st_ino == theirs.st_ino;
}

int32_t LibraryFile::read_directory(std::shared_ptr<const LibraryDirectory>& out) {
    const FileLock lock(file_, LOCK_SH);
    if (!lock) {
        return SHR_LIB_FAILED;
    }
    const int32_t error = refresh();
    // Shares the directory instead of copying it. It doesn't change under the reader because
    // write_entry and delete_entry alter a copy. `out` is set on an error too, so the result must
    // be looked at first.
    out = directory_;
    return error;
}

int32_t LibraryFile::read_entry(const char16_t* name, LibraryEntry& entry, std::unique_ptr<char[]>& bytes) {
    {
        // The lock covers the lookup and the reading, so no writer using it can reuse the room in
        // between. It ends with the block, as the checksum needs only the memory.
        const FileLock lock(file_, LOCK_SH);
        if (!lock) {
            return SHR_LIB_FAILED;
        }
        if (const int32_t error = refresh()) {
            return error;
        }
        const LibraryEntry* found = directory_->find(name);
        if (!found) {
            return SHR_LIB_NO_ENTRY;
        }
        entry = *found;
        // The size comes from the file and may be more than memory allows; that becomes a result
        // instead of an exception. An entry of 0 bytes still gets a pointer that isn't null.
        bytes.reset(new (std::nothrow) char[entry.size]);
        if (!bytes || !read_at(file_, start_ + entry.offset, bytes.get(), entry.size)) {
            return SHR_LIB_FAILED;
        }
    }
    // On a mismatch `entry` and `bytes` are already filled, so callers must not use them before
    // looking at the result.
    return checksum_of({bytes.get(), entry.size}) == entry.checksum ? 0 : SHR_LIB_DAMAGED;
}

int32_t LibraryFile::write_entry(LibraryEntry entry, std::string_view bytes) {
    const FileLock lock(file_, LOCK_EX);
    if (!lock) {
        return SHR_LIB_FAILED;
    }
    if (const int32_t error = refresh()) {
        return error;
    }
    SpaceMap space = map_space();
    // The room is marked as taken in `space`, which goes on to commit, so a further search there
    // cannot return the same bytes.
    entry.offset = space.find_room(bytes.size());
    entry.size = bytes.size();
    entry.checksum = checksum_of(bytes);
    // Kept apart because `entry` is moved from before commit needs the offset.
    const uint64_t offset = entry.offset;

    // The present directory may be in the hands of readers, so the change is made to a copy.
    // Replacing or inserting at `place` keeps the names sorted and unique.
    auto next = std::make_shared<LibraryDirectory>(*directory_);
    const auto place = find_place(next->entries, entry.name.c_str());
    if (place != next->entries.end() && shr_compare_names(place->name.c_str(), entry.name.c_str()) == 0) {
        *place = std::move(entry);
    } else {
        next->entries.insert(place, std::move(entry));
    }
    return commit(std::move(next), space, offset, bytes);
}

int32_t LibraryFile::delete_entry(const char16_t* name) {
    const FileLock lock(file_, LOCK_EX);
    if (!lock) {
        return SHR_LIB_FAILED;
    }
    if (const int32_t error = refresh()) {
        return error;
    }
    const LibraryEntry* found = directory_->find(name);
    if (!found) {
        return SHR_LIB_NO_ENTRY;
    }
    auto next = std::make_shared<LibraryDirectory>(*directory_);
    // `found` points into the present directory, not the copy. Its distance from the first entry
    // is the index of the same entry in the copy, as both are still alike here.
    next->entries.erase(next->entries.begin() + (found - directory_->entries.data()));
    SpaceMap space = map_space();
    return commit(std::move(next), space, DATA_START, {});
}
