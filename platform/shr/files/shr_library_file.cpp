#include "shr/files/shr_library_file.h"

#include "os/os_file.h"
#include "os/os_locks.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <new>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// --- The stored records ------------------------------------------------------------------------------------

constexpr uint64_t PAGE = 4096;
constexpr uint64_t DATA_START = 2 * PAGE; // each root has a page of its own
constexpr uint64_t GRAIN = 64;            // entries and directories begin on a multiple of it
constexpr uint64_t MOST_DIRECTORY_BYTES = 1 << 30;
constexpr uint64_t MIN_POPULATED = 16 * PAGE; // as many as the system maps by itself when one is touched

constexpr char ROOT_MARK[8] = {'k', 'x', 'l', 'r', 'o', 'o', 't', '1'};
constexpr char END_MARK[8] = {'k', 'x', 'l', 'e', 'n', 'd', '0', '1'};

struct EndRecord { // the last bytes of the file
    char mark[8];
    uint64_t size; // of the library, with this record
    uint64_t checksum;
};

struct DirectoryHead { // followed by the comment and the entries
    uint32_t entries;
    uint32_t comment_units;
};

struct EntryHead { // followed by name and comment
    uint64_t offset;
    uint64_t size;
    uint64_t checksum;
    int64_t time;
    uint32_t name_units;
    uint32_t comment_units;
};

static_assert(sizeof(ShrLibRoot) == 48 && sizeof(EndRecord) == 24);
static_assert(sizeof(DirectoryHead) == 8 && sizeof(EntryHead) == 40);
static_assert(std::endian::native == std::endian::little);

uint64_t round_up(uint64_t number, uint64_t step) {
    return (number + step - 1) / step * step;
}

// A change within any one of the words of eight bytes always changes the sum.
uint64_t checksum_of(std::string_view bytes) {
    uint64_t sum = bytes.size();
    const auto take = [&](size_t count) {
        uint64_t word = 0;
        std::memcpy(&word, bytes.data(), count);
        sum = (sum ^ word) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
        bytes.remove_prefix(count);
    };
    while (bytes.size() >= sizeof sum) { // with a constant count the copy is one load
        take(sizeof sum);
    }
    if (!bytes.empty()) {
        take(bytes.size());
    }
    return sum;
}

template <class Record>
std::string_view bytes_of(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

template <class Record>
uint64_t record_checksum(const Record& record) {
    return checksum_of(bytes_of(record).substr(0, offsetof(Record, checksum)));
}

template <class Record>
Record sealed(Record record, const char (&mark)[8]) {
    std::memcpy(record.mark, mark, sizeof mark);
    record.checksum = record_checksum(record);
    return record;
}

template <class Record>
bool is_sealed(const Record& record, const char (&mark)[8]) {
    return std::memcmp(record.mark, mark, sizeof mark) == 0 && record.checksum == record_checksum(record);
}

// Whether these bytes lie between the roots and the end record of a library of that size.
bool is_data(uint64_t offset, uint64_t size, uint64_t library_size) {
    const uint64_t end = library_size - sizeof(EndRecord);
    return offset >= DATA_START && offset <= end && size <= end - offset;
}

// --- Directories -------------------------------------------------------------------------------------------

class Cursor {
public:
    explicit Cursor(std::string_view bytes) : rest_(bytes) {}

    size_t left() const { return rest_.size(); }

    template <class Record>
    bool take(Record& record) {
        return take(&record, sizeof record);
    }

    bool take_text(std::u16string& text, uint32_t units) {
        if (units > left() / sizeof(char16_t)) {
            return false;
        }
        text.resize(units);
        return take(text.data(), units * sizeof(char16_t));
    }

private:
    bool take(void* to, size_t bytes) {
        if (bytes > left()) {
            return false;
        }
        std::memcpy(to, rest_.data(), bytes);
        rest_.remove_prefix(bytes);
        return true;
    }

    std::string_view rest_;
};

// False when a number leads out of the bytes or the library, or the names aren't in order.
bool parse(std::string_view bytes, uint64_t library_size, ShrLibDirectory& directory) {
    Cursor cursor(bytes);
    DirectoryHead head;
    if (!cursor.take(head) || !cursor.take_text(directory.comment, head.comment_units) ||
        head.entries > cursor.left() / sizeof(EntryHead)) {
        return false;
    }
    directory.entries.resize(head.entries);
    const char16_t* last_name = nullptr;
    for (ShrLibStoredEntry& entry : directory.entries) {
        EntryHead stored;
        if (!cursor.take(stored) || !cursor.take_text(entry.name, stored.name_units) ||
            !cursor.take_text(entry.comment, stored.comment_units) ||
            !is_data(stored.offset, stored.size, library_size) ||
            (last_name && shr_compare_names(last_name, entry.name.c_str()) >= 0)) {
            return false;
        }
        entry.offset = stored.offset;
        entry.size = stored.size;
        entry.checksum = stored.checksum;
        entry.time = stored.time;
        last_name = entry.name.c_str();
    }
    return true;
}

std::string store(const ShrLibDirectory& directory) {
    std::string bytes;
    const auto put_text = [&](const std::u16string& text) {
        bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
    };
    bytes += bytes_of(DirectoryHead{static_cast<uint32_t>(directory.entries.size()),
                                    static_cast<uint32_t>(directory.comment.size())});
    put_text(directory.comment);
    for (const ShrLibStoredEntry& entry : directory.entries) {
        bytes += bytes_of(EntryHead{entry.offset, entry.size, entry.checksum, entry.time,
                                    static_cast<uint32_t>(entry.name.size()),
                                    static_cast<uint32_t>(entry.comment.size())});
        put_text(entry.name);
        put_text(entry.comment);
    }
    return bytes;
}

ShrLibRoot make_root(uint64_t number, uint64_t offset, std::string_view directory) {
    return sealed(ShrLibRoot{{}, number, offset, directory.size(), checksum_of(directory), 0}, ROOT_MARK);
}

template <class Entries>
auto find_place(Entries& entries, const char16_t* name) {
    return std::lower_bound(entries.begin(), entries.end(), name,
                            [](const ShrLibEntry& entry, const char16_t* wanted) {
                                return shr_compare_names(entry.name.c_str(), wanted) < 0;
                            });
}

// The directories that this process used last. Equal roots have equal directories, whatever file they are in.
class DirectoryCache {
public:
    std::shared_ptr<const ShrLibDirectory> find(const ShrLibRoot& root) {
        std::lock_guard lock(mutex_);
        const auto item = find_item(root);
        return item == items_.end() ? nullptr : item->directory;
    }

    // It takes the place of the one with the root `outdated` or, without that, of the one that came first.
    void add(const ShrLibRoot& root, std::shared_ptr<const ShrLibDirectory> directory,
             const ShrLibRoot& outdated) {
        std::lock_guard lock(mutex_);
        auto item = find_item(outdated);
        if (item == items_.end()) {
            item = items_.begin() + next_++ % items_.size();
        }
        *item = {root, std::move(directory)};
    }

private:
    struct Item {
        ShrLibRoot root = {};
        std::shared_ptr<const ShrLibDirectory> directory;
    };
    using Items = std::array<Item, 32>;

    Items::iterator find_item(const ShrLibRoot& root) {
        return std::find_if(items_.begin(), items_.end(),
                            [&](const Item& item) { return item.root == root; });
    }

    std::mutex mutex_;
    Items items_;
    size_t next_ = 0;
};

DirectoryCache directory_cache;

std::vector<std::u16string> names_beginning(const ShrLibDirectory& directory, std::u16string_view beginning) {
    std::vector<std::u16string> names;
    for (auto entry = find_place(directory.entries, std::u16string(beginning).c_str());
         entry != directory.entries.end() &&
         shr_names_equal(std::u16string_view(entry->name).substr(0, beginning.size()), beginning);
         ++entry) {
        names.push_back(entry->name);
    }
    return names;
}

// Takes the place of the entry with that name, if there is one. Where its bytes lie is still to be told.
ShrLibStoredEntry& put_entry(ShrLibDirectory& directory, const ShrLibEntry& entry, std::string_view bytes) {
    auto place = find_place(directory.entries, entry.name.c_str());
    if (place == directory.entries.end() || shr_compare_names(place->name.c_str(), entry.name.c_str()) != 0) {
        place = directory.entries.insert(place, ShrLibStoredEntry());
    }
    static_cast<ShrLibEntry&>(*place) = entry;
    place->size = bytes.size();
    place->checksum = checksum_of(bytes);
    return *place;
}

// --- The file ----------------------------------------------------------------------------------------------

// Reads or writes all the bytes, in as many steps as the system needs.
template <class Transfer, class Bytes>
bool transfer(Transfer step, int file, uint64_t offset, Bytes* at, uint64_t bytes) {
    while (bytes > 0) {
        const ssize_t done = step(file, at, bytes, static_cast<off_t>(offset));
        if (done > 0) {
            at += done;
            offset += static_cast<uint64_t>(done);
            bytes -= static_cast<uint64_t>(done);
        } else if (done == 0 || errno != EINTR) {
            return false;
        }
    }
    return true;
}

bool read_at(int file, uint64_t offset, void* to, uint64_t bytes) {
    return transfer(pread, file, offset, static_cast<char*>(to), bytes);
}

bool write_at(int file, uint64_t offset, std::string_view bytes) {
    return transfer(pwrite, file, offset, bytes.data(), bytes.size());
}

int32_t open_file(const std::string& path, int flags, int& file) {
    file = os_open_beside_locks(path.c_str(),
                                flags | O_CLOEXEC | O_NONBLOCK); // a pipe would wait for its other end
    return file >= 0 ? 0 : errno == ENOENT || errno == ENOTDIR ? SHR_LIB_NO_LIBRARY : SHR_LIB_FAILED;
}

// Makes the name of a new file as safe as its content, on file systems that can.
void sync_folder(const std::string& path) {
    const size_t slash = path.rfind('/');
    const std::string folder = slash == path.npos ? "." : path.substr(0, slash + 1);
    const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file >= 0) {
        fsync(file);
        close(file);
    }
}

// Ends a library that is to have this size, and with it the file.
bool write_end(int file, uint64_t start, uint64_t size) {
    return write_at(file, start + size - sizeof(EndRecord),
                    bytes_of(sealed(EndRecord{{}, size, 0}, END_MARK)));
}

// Looks for the last end record. It stands at the end of the file, unless a writer was cut off while it made
// the file longer: then the one before it still stands at the end of a page. False without one.
bool find_library(int file, ShrLibPlace& place) {
    struct stat status;
    if (fstat(file, &status) != 0) {
        return false;
    }
    place.file_size = static_cast<uint64_t>(status.st_size);
    for (uint64_t end = place.file_size; end >= DATA_START + sizeof(EndRecord);
         end = (end - 1) / PAGE * PAGE) {
        EndRecord record;
        if (!read_at(file, end - sizeof record, &record, sizeof record)) {
            return false;
        }
        if (is_sealed(record, END_MARK) && record.size >= DATA_START + sizeof record && record.size <= end) {
            place.start = end - record.size;
            place.size = record.size;
            return true;
        }
    }
    return false;
}

// Waits until the disk has what was written.
bool sync(int file) {
    return fdatasync(file) == 0;
}

// Makes a library at `start`, behind all that the file holds, of entries that are there and end at `end`.
bool write_library(int file, uint64_t start, uint64_t end, const ShrLibDirectory& directory) {
    const std::string bytes = store(directory);
    const uint64_t size = round_up(end + bytes.size() + sizeof(EndRecord), PAGE);
    // The end record makes it a library, so it comes last.
    return bytes.size() <= MOST_DIRECTORY_BYTES &&
           write_at(file, start, bytes_of(make_root(1, end, bytes))) && write_at(file, start + end, bytes) &&
           sync(file) && write_end(file, start, size) && sync(file);
}

bool write_empty(int file, uint64_t start, std::u16string_view comment) {
    return write_library(file, start, DATA_START, {std::u16string(comment), {}});
}

int32_t read_bytes(int file, uint64_t library, const ShrLibStoredEntry& entry,
                   std::unique_ptr<char[]>& bytes) {
    bytes.reset(new (std::nothrow) char[entry.size]);
    if (!bytes) {
        return SHR_LIB_FAILED;
    }
    const bool sound = read_at(file, library + entry.offset, bytes.get(), entry.size) &&
                       checksum_of({bytes.get(), entry.size}) == entry.checksum;
    return sound ? 0 : SHR_LIB_DAMAGED;
}

// What entries and directories leave free.
class Space {
public:
    void take(const ShrLibRoot& root, const ShrLibDirectory& directory) {
        taken_.push_back({root.offset, root.size});
        for (const ShrLibStoredEntry& entry : directory.entries) {
            taken_.push_back({entry.offset, entry.size});
        }
    }

    void sort() {
        std::sort(taken_.begin(), taken_.end(), [](Extent a, Extent b) { return a.offset < b.offset; });
    }

    // Takes the first gap that is large enough; behind the last extent there is always one.
    uint64_t find_room(uint64_t size) {
        uint64_t at = DATA_START;
        auto next = taken_.begin();
        for (; next != taken_.end() && (next->offset < at || next->offset - at < size); ++next) {
            at = std::max(at, round_up(next->offset + next->size, GRAIN));
        }
        taken_.insert(next, {at, size});
        return at;
    }

private:
    struct Extent {
        uint64_t offset;
        uint64_t size;
    };

    std::vector<Extent> taken_;
};

// Who can't have the lock doesn't write: two who did so at once would damage the library.
int32_t refuse_writer(int file, const OsTurn& turn) {
    std::error_code error;
    const std::string path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), error);
    std::fprintf(stderr, "The library %s can't be written: %s\n", path.c_str(),
                 turn.state() == OsLockState::Taken ? "another program has locked it"
                                                    : "its file system has no locks");
    return SHR_LIB_FAILED;
}

} // namespace

const ShrLibStoredEntry* ShrLibDirectory::find(const char16_t* name) const {
    const auto place = find_place(entries, name);
    return place != entries.end() && shr_compare_names(place->name.c_str(), name) == 0 ? &*place : nullptr;
}

// --- Drafts ------------------------------------------------------------------------------------------------

namespace {

struct Drafts {
    std::mutex mutex;
    std::vector<std::weak_ptr<ShrLibDraft>> list;
};
Drafts drafts;

std::string normal_form(const std::string& path) {
    return std::filesystem::path(path).lexically_normal();
}

} // namespace

std::shared_ptr<ShrLibDraft> ShrLibDraft::announce(const std::string& path) {
    const std::shared_ptr<ShrLibDraft> draft(new ShrLibDraft(normal_form(path)));
    std::lock_guard lock(drafts.mutex);
    std::erase_if(drafts.list, [](const auto& known) { return known.expired(); });
    drafts.list.push_back(draft);
    return draft;
}

std::shared_ptr<ShrLibDraft> ShrLibDraft::find(const std::string& path) {
    std::lock_guard lock(drafts.mutex);
    for (const std::weak_ptr<ShrLibDraft>& known : drafts.list) {
        if (const std::shared_ptr<ShrLibDraft> draft = known.lock();
            draft && draft->path_ == normal_form(path)) {
            return draft;
        }
    }
    return nullptr;
}

int32_t ShrLibDraft::begin(uint64_t start, std::u16string_view comment) {
    std::lock_guard lock(mutex_);
    if (directory_) {
        return SHR_LIB_EXISTS;
    }
    directory_.reset(new ShrLibDirectory{std::u16string(comment), {}});
    start_ = start;
    end_ = DATA_START;
    return 0;
}

bool ShrLibDraft::finish() {
    std::lock_guard lock(mutex_);
    const std::unique_ptr<ShrLibDirectory> directory = std::move(directory_);
    const int file = directory ? open(path_.c_str(), O_WRONLY | O_CLOEXEC) : -1;
    const bool written = file >= 0 && write_library(file, start_, end_, *directory);
    return file >= 0 && close(file) == 0 && written;
}

int32_t ShrLibDraft::read_directory(std::shared_ptr<const ShrLibDirectory>& out) {
    std::lock_guard lock(mutex_);
    out = directory_ ? std::make_shared<const ShrLibDirectory>(*directory_) : nullptr;
    return out ? 0 : SHR_LIB_FAILED;
}

int32_t ShrLibDraft::find_names(std::u16string_view beginning, std::vector<std::u16string>& out) {
    std::lock_guard lock(mutex_);
    if (!directory_) {
        return SHR_LIB_FAILED;
    }
    out = names_beginning(*directory_, beginning);
    return 0;
}

int32_t ShrLibDraft::read_entry(int file, const char16_t* name, ShrLibEntry& entry,
                                std::unique_ptr<char[]>& bytes) {
    std::lock_guard lock(mutex_);
    const ShrLibStoredEntry* found = directory_ ? directory_->find(name) : nullptr;
    if (!found) {
        return directory_ ? SHR_LIB_NO_ENTRY : SHR_LIB_FAILED;
    }
    entry = *found;
    return read_bytes(file, start_, *found, bytes);
}

int32_t ShrLibDraft::write_entry(int file, const ShrLibEntry& entry, std::string_view bytes) {
    std::lock_guard lock(mutex_);
    if (!directory_ || !write_at(file, start_ + end_, bytes)) {
        return SHR_LIB_FAILED;
    }
    put_entry(*directory_, entry, bytes).offset = end_;
    end_ = round_up(end_ + bytes.size(), GRAIN);
    return 0;
}

int32_t ShrLibDraft::delete_entry(const char16_t* name) {
    std::lock_guard lock(mutex_);
    const ShrLibStoredEntry* found = directory_ ? directory_->find(name) : nullptr;
    if (!found) {
        return directory_ ? SHR_LIB_NO_ENTRY : SHR_LIB_FAILED;
    }
    directory_->entries.erase(directory_->entries.begin() + (found - directory_->entries.data()));
    return 0;
}

// --- Files -------------------------------------------------------------------------------------------------

ShrLibFile::~ShrLibFile() {
    os_close_beside_locks(file_);
}

int32_t ShrLibFile::create(const std::string& path, std::u16string_view comment) {
    if (const std::shared_ptr<ShrLibDraft> draft = ShrLibDraft::find(path)) {
        const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        return file >= 0 && close(file) == 0 ? draft->begin(0, comment) : SHR_LIB_FAILED;
    }
    // The file gets its name when it is complete. Until then it has one that no other thread uses.
    const std::string unfinished = path + "." + std::to_string(gettid()) + ".new";
    const int file = ::open(unfinished.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0) {
        return SHR_LIB_FAILED;
    }
    const bool is_written = write_empty(file, 0, comment);
    const OsError error = close(file) == 0 && is_written ? os_move_file(unfinished, path) : OsError::Other;
    if (error == OsError::None) {
        sync_folder(path);
        return 0;
    }
    unlink(unfinished.c_str());
    return error == OsError::Exists ? SHR_LIB_EXISTS : SHR_LIB_FAILED;
}

int32_t ShrLibFile::append(const std::string& path, std::u16string_view comment) {
    int file;
    if (const int32_t error = open_file(path, O_RDWR, file)) {
        return error;
    }
    const ShrLibFile closed_at_return(file, true);
    const std::shared_ptr<ShrLibDraft> draft = ShrLibDraft::find(path);
    std::optional<OsTurn> turn;
    if (!draft) { // which is nobody else's
        turn.emplace(file);
    }
    struct stat status;
    ShrLibPlace place;
    if (turn && turn->state() != OsLockState::Held) {
        return refuse_writer(file, *turn);
    }
    if (fstat(file, &status) != 0) {
        return SHR_LIB_FAILED;
    }
    if (find_library(file, place)) {
        return SHR_LIB_EXISTS;
    }
    const uint64_t start = round_up(static_cast<uint64_t>(status.st_size), PAGE);
    if (draft) {
        return draft->begin(start, comment);
    }
    if (write_empty(file, start, comment)) {
        return 0;
    }
    [[maybe_unused]] const int cut = ftruncate(file, status.st_size);
    return SHR_LIB_FAILED;
}

int32_t ShrLibFile::open(const std::string& path, bool writable, std::unique_ptr<ShrLibFile>& out) {
    int file;
    if (const int32_t error = open_file(path, writable ? O_RDWR : O_RDONLY, file)) {
        return error;
    }
    std::unique_ptr<ShrLibFile> library(new ShrLibFile(file, writable));
    library->draft_ = ShrLibDraft::find(path);
    const int32_t error = library->draft_ ? 0 : library->read_unlocked([] { return 0; });
    if (!error) {
        out = std::move(library);
    }
    return error;
}

int32_t ShrLibFile::open_lasting(const std::string& path, std::shared_ptr<ShrLibFile>& out) {
    std::unique_ptr<ShrLibFile> library;
    if (const int32_t error = open(path, false, library)) {
        return error;
    }
    const ShrLibPlace& place = library->place_;
    void* file = mmap(nullptr, place.start + place.size, PROT_READ, MAP_PRIVATE, library->file_, 0);
    if (file == MAP_FAILED) {
        return SHR_LIB_FAILED;
    }
    library->mapped_ = static_cast<const char*>(file) + place.start;
    out = std::move(library);
    return 0;
}

bool ShrLibFile::is_same_file(const ShrLibFile& other) const {
    struct stat mine, theirs;
    return fstat(file_, &mine) == 0 && fstat(other.file_, &theirs) == 0 && mine.st_dev == theirs.st_dev &&
           mine.st_ino == theirs.st_ino;
}

int32_t ShrLibFile::read_directory(std::shared_ptr<const ShrLibDirectory>& out) {
    if (draft_) {
        return draft_->read_directory(out);
    }
    const int32_t error = read_unlocked([] { return 0; });
    out = directory_;
    return error;
}

int32_t ShrLibFile::find_names(std::u16string_view beginning, std::vector<std::u16string>& out) {
    if (draft_) {
        return draft_->find_names(beginning, out);
    }
    const int32_t error = read_unlocked([] { return 0; });
    if (!error) {
        out = names_beginning(*directory_, beginning);
    }
    return error;
}

int32_t ShrLibFile::read_entry(const char16_t* name, ShrLibEntry& entry, std::unique_ptr<char[]>& bytes) {
    if (draft_) {
        return draft_->read_entry(file_, name, entry, bytes);
    }
    return read_unlocked([&]() -> int32_t {
        const ShrLibStoredEntry* found = directory_->find(name);
        if (!found) {
            return SHR_LIB_NO_ENTRY;
        }
        entry = *found;
        return read_bytes(file_, place_.start, *found, bytes);
    });
}

int32_t ShrLibFile::view_entry(const char16_t* name, ShrLibEntry& entry, const char*& bytes) const {
    const ShrLibStoredEntry* found = directory_->find(name);
    if (!found) {
        return SHR_LIB_NO_ENTRY;
    }
    entry = *found;
    bytes = mapped_ + found->offset;
    if (found->size >= MIN_POPULATED) { // All of it is read at once.
        const uint64_t begin = (place_.start + found->offset) % PAGE;
        madvise(const_cast<char*>(bytes) - begin, found->size + begin, MADV_POPULATE_READ);
    }
    return checksum_of({bytes, found->size}) == found->checksum ? 0 : SHR_LIB_DAMAGED;
}

int32_t ShrLibFile::write_entry(const ShrLibEntry& entry, std::string_view bytes) {
    if (draft_) {
        return draft_->write_entry(file_, entry, bytes);
    }
    std::optional<OsTurn> turn;
    if (const int32_t error = begin_writing(turn)) {
        return error;
    }
    auto next = std::make_shared<ShrLibDirectory>(*directory_);
    ShrLibStoredEntry& changed = put_entry(*next, entry, bytes);
    return commit(std::move(next), &changed, bytes);
}

int32_t ShrLibFile::delete_entry(const char16_t* name) {
    if (draft_) {
        return draft_->delete_entry(name);
    }
    std::optional<OsTurn> turn;
    if (const int32_t error = begin_writing(turn)) {
        return error;
    }
    const ShrLibStoredEntry* found = directory_->find(name);
    if (!found) {
        return SHR_LIB_NO_ENTRY;
    }
    auto next = std::make_shared<ShrLibDirectory>(*directory_);
    next->entries.erase(next->entries.begin() + (found - directory_->entries.data()));
    return commit(std::move(next), nullptr, {});
}

// Finds the library and its roots in the file as it is now.
bool ShrLibFile::look() {
    const bool is_found = find_library(file_, place_);
    for (int slot = 0; slot < 2; ++slot) {
        if (!is_found || !read_at(file_, place_.start + slot * PAGE, &roots_[slot], sizeof(ShrLibRoot)) ||
            !is_sealed(roots_[slot], ROOT_MARK)) {
            roots_[slot] = {};
        }
    }
    slot_ = roots_[1].number > roots_[0].number;
    return is_found;
}

// Finds out what the library holds now.
int32_t ShrLibFile::refresh() {
    if (!look()) {
        return SHR_LIB_NO_LIBRARY;
    }
    if (directory_ && roots_[slot_] == root_) {
        return 0;
    }
    root_ = roots_[slot_];
    return load(root_, directory_);
}

// Others may write meanwhile. They leave the last two states as they are, so whoever finds something wrong
// has been overtaken by a newer state, and reads that; without one the file is damaged.
template <class Read>
int32_t ShrLibFile::read_unlocked(Read read) {
    if (is_lasting()) {
        return read();
    }
    for (;;) {
        int32_t error = refresh();
        if (!error) {
            error = read();
        }
        if (error != SHR_LIB_DAMAGED && error != SHR_LIB_NO_LIBRARY) {
            return error;
        }
        const ShrLibPlace place = place_;
        const std::array<ShrLibRoot, 2> roots = roots_;
        look();
        if (place_ == place && roots_ == roots) {
            return error;
        }
    }
}

// Takes the file's lock. Others who write are waited for, however many they are; but not somebody who only
// keeps the lock.
int32_t ShrLibFile::begin_writing(std::optional<OsTurn>& turn) {
    ShrLibRoot before;
    int32_t error;
    do {
        before = root_;
        turn.emplace(file_);
        error = refresh();
    } while (turn->state() == OsLockState::Taken && root_ != before);
    return turn->state() == OsLockState::Held ? error : refuse_writer(file_, *turn);
}

int32_t ShrLibFile::load(const ShrLibRoot& root, std::shared_ptr<const ShrLibDirectory>& out) const {
    out = nullptr;
    if (!is_data(root.offset, root.size, place_.size) || root.size > MOST_DIRECTORY_BYTES) {
        return SHR_LIB_DAMAGED;
    }
    out = directory_cache.find(root);
    if (out) {
        return 0;
    }
    std::string bytes(root.size, '\0');
    auto directory = std::make_shared<ShrLibDirectory>();
    if (!read_at(file_, place_.start + root.offset, bytes.data(), bytes.size()) ||
        checksum_of(bytes) != root.directory_checksum || !parse(bytes, place_.size, *directory)) {
        return SHR_LIB_DAMAGED;
    }
    directory_cache.add(root, directory, {});
    out = directory;
    return 0;
}

// Makes `next` the directory of the library, with `bytes` as those of the changed entry. Nothing is written
// over what this state or the one before uses: whatever is lost of the writes, one of the two stands.
int32_t ShrLibFile::commit(std::shared_ptr<ShrLibDirectory> next, ShrLibStoredEntry* changed,
                           std::string_view bytes) {
    Space space;
    space.take(root_, *directory_);
    std::shared_ptr<const ShrLibDirectory> old_directory;
    const ShrLibRoot& old_root = roots_[1 - slot_];
    if (old_root.number != 0 && load(old_root, old_directory) == 0) {
        space.take(old_root, *old_directory);
    }
    space.sort();

    uint64_t needed = 0;
    if (changed) {
        changed->offset = space.find_room(bytes.size());
        needed = changed->offset + bytes.size();
    }
    const std::string directory = store(*next);
    const ShrLibRoot root = make_root(root_.number + 1, space.find_room(directory.size()), directory);
    needed = std::max(needed, root.offset + root.size) + sizeof(EndRecord);
    const bool fits = needed <= place_.size && place_.start + place_.size == place_.file_size;
    if (directory.size() > MOST_DIRECTORY_BYTES || (!fits && !grow(needed))) {
        return SHR_LIB_FAILED;
    }
    if ((changed && !write_at(file_, place_.start + changed->offset, bytes)) ||
        !write_at(file_, place_.start + root.offset, directory) || !sync(file_) ||
        !write_at(file_, place_.start + (1 - slot_) * PAGE, bytes_of(root)) || !sync(file_)) {
        return SHR_LIB_FAILED;
    }
    directory_cache.add(root, next, old_root);
    return 0;
}

// Makes the file longer, by a little more than needed so that it doesn't happen each time. The new end record
// must be safe before anything is written over the old one.
bool ShrLibFile::grow(uint64_t needed) {
    const uint64_t end = round_up(std::max(place_.start + needed + needed / 8, place_.file_size), PAGE);
    return write_end(file_, place_.start, end - place_.start) && sync(file_);
}
