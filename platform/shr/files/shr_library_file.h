// The file of a library: what lies where, and who may write when. docs/library-format.md tells the layout.
//
// Handles in any process may be used at once; one object is used by one thread at a time. Who writes holds a
// lock on the file meanwhile, and fails when another program keeps it. Readers take none, so nobody can hold
// them up. Results are those of shr/files/shr_library.h.
#pragma once

#include "os/os_turn.h"
#include "shr/files/shr_library.h"

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

struct ShrLibStoredEntry : ShrLibEntry {
    uint64_t offset; // from the start of the library
    uint64_t checksum;
};

struct ShrLibDirectory {
    std::u16string comment;
    std::vector<ShrLibStoredEntry> entries; // in the order of shr_compare_names

    const ShrLibStoredEntry* find(const char16_t* name) const;
};

// Tells where the directory of one state of the library lies. The file holds the last two.
struct ShrLibRoot {
    char mark[8];
    uint64_t number; // one more than that of the state before
    uint64_t offset;
    uint64_t size;
    uint64_t directory_checksum;
    uint64_t checksum; // of what stands before it

    bool operator==(const ShrLibRoot&) const = default;
};

// Where a library lies in its file.
struct ShrLibPlace {
    uint64_t start;
    uint64_t size;
    uint64_t file_size;

    bool operator==(const ShrLibPlace&) const = default;
};

// A library that this process is making, under a name of its own until it is complete (ShrDraft). What it
// holds is known here alone: its entries are written one behind the other, its directory once, at the end.
// Any thread may use it, and handles on it fail once it is finished.
class ShrLibDraft {
public:
    // The library that shr_lib_create or shr_lib_append makes there next.
    static std::shared_ptr<ShrLibDraft> announce(const std::string& path);
    static std::shared_ptr<ShrLibDraft> find(const std::string& path); // null for other files

    [[nodiscard]] bool finish(); // the file is a library now, and on the disk

    // For ShrLibFile, with its results.
    int32_t begin(uint64_t start, std::u16string_view comment);
    int32_t read_directory(std::shared_ptr<const ShrLibDirectory>& out);
    int32_t find_names(std::u16string_view beginning, std::vector<std::u16string>& out);
    int32_t read_entry(int file, const char16_t* name, ShrLibEntry& entry, std::unique_ptr<char[]>& bytes);
    int32_t write_entry(int file, const ShrLibEntry& entry, std::string_view bytes);
    int32_t delete_entry(const char16_t* name);

private:
    explicit ShrLibDraft(const std::string& path) : path_(path) {}

    const std::string path_;
    std::mutex mutex_;
    uint64_t start_ = 0;
    uint64_t end_ = 0;                           // of the entries, from the start
    std::unique_ptr<ShrLibDirectory> directory_; // null before and after
};

class ShrLibFile {
public:
    ~ShrLibFile();
    ShrLibFile(const ShrLibFile&) = delete;
    ShrLibFile& operator=(const ShrLibFile&) = delete;

    static int32_t create(const std::string& path, std::u16string_view comment);
    static int32_t append(const std::string& path, std::u16string_view comment);
    static int32_t open(const std::string& path, bool writable, std::unique_ptr<ShrLibFile>& out);
    // Opens a library that nobody writes to, for reading by any threads, and to be kept for good: its file is
    // mapped.
    static int32_t open_lasting(const std::string& path, std::shared_ptr<ShrLibFile>& out);

    bool writable() const { return writable_; }
    bool is_lasting() const { return mapped_; }
    bool stands_alone() const { return place_.start == 0; }
    bool is_same_file(const ShrLibFile& other) const;

    // The present directory. It stays as it is while the library changes.
    int32_t read_directory(std::shared_ptr<const ShrLibDirectory>& out);

    // The names that begin so, whatever the case of their ASCII letters, in order.
    int32_t find_names(std::u16string_view beginning, std::vector<std::u16string>& out);

    // An entry and its bytes.
    int32_t read_entry(const char16_t* name, ShrLibEntry& entry, std::unique_ptr<char[]>& bytes);
    // Only of a lasting library. The bytes stay where they are.
    int32_t view_entry(const char16_t* name, ShrLibEntry& entry, const char*& bytes) const;

    // Takes the place of the entry with that name, if there is one. The entry's size is that of the bytes.
    int32_t write_entry(const ShrLibEntry& entry, std::string_view bytes);
    int32_t delete_entry(const char16_t* name);

private:
    ShrLibFile(int file, bool writable) : file_(file), writable_(writable) {}

    bool look();
    int32_t refresh();
    template <class Read>
    int32_t read_unlocked(Read read);
    int32_t begin_writing(std::optional<OsTurn>& turn);
    int32_t load(const ShrLibRoot& root, std::shared_ptr<const ShrLibDirectory>& out) const;
    int32_t commit(std::shared_ptr<ShrLibDirectory> next, ShrLibStoredEntry* changed, std::string_view bytes);
    [[nodiscard]] bool grow(uint64_t needed);

    int file_;
    bool writable_;
    std::shared_ptr<ShrLibDraft> draft_; // then the rest isn't used
    ShrLibPlace place_ = {};
    std::array<ShrLibRoot, 2> roots_ = {}; // as they stand in the file; one that isn't sound is all zero
    int slot_ = 0;                         // of the present root
    ShrLibRoot root_ = {};                 // that of the directory
    std::shared_ptr<const ShrLibDirectory> directory_;
    const char* mapped_ = nullptr; // the library, if it is a lasting one; then nothing here changes
};
