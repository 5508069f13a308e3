// The file of a library: what lies where, and who may write when. docs/library-format.md tells the layout.
//
// Each call holds a lock on the file while it runs, so that handles in any process may be used at once; one
// object is used by one thread at a time. Results are those of shr/files/shr_library.h.
#pragma once

#include "shr/files/shr_library.h"

#include <memory>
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
};

class ShrFileLock;

class ShrLibFile {
public:
    ~ShrLibFile();
    ShrLibFile(const ShrLibFile&) = delete;
    ShrLibFile& operator=(const ShrLibFile&) = delete;

    static int32_t create(const std::string& path, std::u16string_view comment);
    static int32_t append(const std::string& path, std::u16string_view comment);
    static int32_t open(const std::string& path, bool writable, std::unique_ptr<ShrLibFile>& out);

    bool writable() const { return writable_; }
    bool stands_alone() const { return place_.start == 0; }
    bool is_same_file(const ShrLibFile& other) const;

    // The present directory. It stays as it is while the library changes.
    int32_t read_directory(std::shared_ptr<const ShrLibDirectory>& out);

    // An entry and its bytes.
    int32_t read_entry(const char16_t* name, ShrLibEntry& entry, std::unique_ptr<char[]>& bytes);

    // Takes the place of the entry with that name, if there is one. The entry's size is that of the bytes.
    int32_t write_entry(const ShrLibEntry& entry, std::string_view bytes);
    int32_t delete_entry(const char16_t* name);

private:
    ShrLibFile(int file, bool writable, bool is_draft)
        : file_(file), writable_(writable), is_draft_(is_draft) {}

    int32_t refresh(const ShrFileLock& lock);
    int32_t load(const ShrLibRoot& root, std::shared_ptr<const ShrLibDirectory>& out) const;
    int32_t commit(std::shared_ptr<ShrLibDirectory> next, ShrLibStoredEntry* changed, std::string_view bytes);
    [[nodiscard]] bool grow(uint64_t needed);
    [[nodiscard]] bool sync() const;

    int file_;
    bool writable_;
    bool is_draft_;
    ShrLibPlace place_ = {};
    int slot_ = 0; // of the present root
    ShrLibRoot root_ = {};
    ShrLibRoot old_root_ = {}; // of the state before; all zero without one
    std::shared_ptr<const ShrLibDirectory> directory_;
};
