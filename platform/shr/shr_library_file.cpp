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

constexpr char ROOT_MARK[8] = {'k', 'x', 'l', 'r', 'o', 'o', 't', '1'};
constexpr char END_MARK[8] = {'k', 'x', 'l', 'e', 'n', 'd', '0', '1'};

struct EndRecord { // the last bytes of the file
    char mark[8];
    uint64_t size; // of the library, this record included
    uint64_t checksum;
};

struct StoredDirectory { // followed by the comment and the entries
    uint32_t entry_count;
    uint32_t comment_units;
};

struct StoredEntry { // followed by name and comment
    uint64_t offset;
    uint64_t size;
    uint64_t checksum;
    int64_t time;
    uint32_t name_units;
    uint32_t comment_units;
};

static_assert(sizeof(LibraryRoot) == 48 && sizeof(EndRecord) == 24);
static_assert(sizeof(StoredDirectory) == 8 && sizeof(StoredEntry) == 40);
static_assert(std::endian::native == std::endian::little);

// A change within any of the words of eight bytes always changes the sum.
uint64_t checksum_of(const void* data, uint64_t size) {
    const char* at = static_cast<const char*>(data);
    uint64_t sum = size;
    for (uint64_t left = size; left > 0;) {
        uint64_t word = 0;
        const uint64_t bytes = std::min<uint64_t>(left, sizeof word);
        std::memcpy(&word, at, bytes);
        sum = (sum ^ word) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
        at += bytes;
        left -= bytes;
    }
    return sum;
}

template <class Record>
void seal(Record& record) {
    record.checksum = checksum_of(&record, offsetof(Record, checksum));
}

template <class Record>
bool is_sealed(const Record& record, const char (&mark)[8]) {
    return std::memcmp(record.mark, mark, sizeof mark) == 0 &&
           record.checksum == checksum_of(&record, offsetof(Record, checksum));
}

// Whether `size` bytes from `offset` on lie between the roots and the end record.
bool is_data(uint64_t offset, uint64_t size, uint64_t library_size) {
    const uint64_t end = library_size - sizeof(EndRecord);
    return offset >= DATA_START && offset <= end && size <= end - offset;
}

// --- The directory -----------------------------------------------------------------------------------------

class Cursor {
public:
    explicit Cursor(std::string_view bytes) : rest_(bytes) {}

    template <class Record>
    bool take(Record& record) {
        return take(&record, sizeof record);
    }

    bool take_text(std::u16string& text, uint32_t units) {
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

DirectoryCache& directory_cache() {
    static DirectoryCache cache;
    return cache;
}

// --- Free space --------------------------------------------------------------------------------------------

struct Extent {
    uint64_t offset;
    uint64_t size;
};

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
        uint64_t at = DATA_START;
        auto next = taken_.begin();
        for (; next != taken_.end() && (next->offset < at || next->offset - at < size); ++next) {
            at = std::max(at, (next->offset + next->size + GRAIN - 1) / GRAIN * GRAIN);
        }
        taken_.insert(next, {at, size});
        return at;
    }

private:
    std::vector<Extent> taken_;
};

// --- The file ----------------------------------------------------------------------------------------------

bool read_at(int file, uint64_t offset, void* to, uint64_t bytes) {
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

// Puts an empty library at `start`, which is the end of the file.
bool write_empty(int file, uint64_t start, std::u16string_view comment) {
    const std::string directory = store({std::u16string(comment), {}});
    if (directory.size() > MOST_DIRECTORY_BYTES) {
        return false;
    }
    LibraryRoot root = {{}, 1, DATA_START, directory.size(), checksum_of(directory.data(), directory.size()), 0};
    std::memcpy(root.mark, ROOT_MARK, sizeof root.mark);
    seal(root);
    const uint64_t size = round_up(DATA_START + directory.size() + sizeof(EndRecord), PAGE);
    // The end record makes it a library, so it comes last.
    return write_at(file, start, &root, sizeof root) &&
           write_at(file, start + DATA_START, directory.data(), directory.size()) && fdatasync(file) == 0 &&
           write_end(file, start, size) && fsync(file) == 0;
}

// The start of the library that ends with the file; false without one.
bool find_library(int file, uint64_t& start) {
    struct stat status;
    EndRecord end;
    if (fstat(file, &status) != 0 || status.st_size < static_cast<off_t>(DATA_START + sizeof end)) {
        return false;
    }
    const uint64_t file_size = static_cast<uint64_t>(status.st_size);
    if (!read_at(file, file_size - sizeof end, &end, sizeof end) || !is_sealed(end, END_MARK) ||
        end.size > file_size || end.size < DATA_START + sizeof end) {
        return false;
    }
    start = file_size - end.size;
    return true;
}

int32_t open_file(const std::string& path, int flags, int& file) {
    file = open(path.c_str(), flags | O_CLOEXEC);
    if (file < 0) {
        return errno == ENOENT || errno == ENOTDIR ? SHR_LIB_NO_LIBRARY : SHR_LIB_FAILED;
    }
    return 0;
}

} // namespace

const LibraryEntry* LibraryDirectory::find(const char16_t* name) const {
    const auto place = find_place(entries, name);
    return place != entries.end() && shr_compare_names(place->name.c_str(), name) == 0 ? &*place : nullptr;
}

