// The file of a library: what lies where, who may write when. docs/library-format.md tells the layout.
//
// Each call takes the file's lock for as long as it runs, so that handles in any process may be used at once;
// one object is used by one thread at a time. Results are those of shr/shr_library.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct LibraryEntry {
    std::u16string name;
    std::u16string comment;
    int64_t time;
    uint64_t offset; // of its bytes, from the start of the library
    uint64_t size;
    uint64_t checksum;
};

struct LibraryDirectory {
    std::u16string comment;
    std::vector<LibraryEntry> entries; // in the order of shr_compare_names

    const LibraryEntry* find(const char16_t* name) const;
};

// Where the directory of one state of the library lies. The last two such records stand in the file.
struct LibraryRoot {
    char mark[8];
    uint64_t number; // each state's is one more than the one before it
    uint64_t offset;
    uint64_t size;
    uint64_t directory_checksum;
    uint64_t checksum; // of what stands before it

    bool operator==(const LibraryRoot&) const = default;
};

class LibraryFile {
public:
    ~LibraryFile();
    LibraryFile(const LibraryFile&) = delete;
    LibraryFile& operator=(const LibraryFile&) = delete;

    static int32_t create(const std::string& path, std::u16string_view comment);
    static int32_t append(const std::string& path, std::u16string_view comment);
    static int32_t open(const std::string& path, bool writable, std::unique_ptr<LibraryFile>& out);

    bool writable() const { return writable_; }
    bool is_same_file(const LibraryFile& other) const;

    // The directory as it is now. It stays as it is while others change the library.
    int32_t read_directory(std::shared_ptr<const LibraryDirectory>& out);

    // The entry and all its bytes, in one state.
    int32_t read_entry(const char16_t* name, LibraryEntry& entry, std::unique_ptr<char[]>& bytes);

    // Puts an entry in the place of the one with its name, or adds it. Only name, comment and time are given.
    int32_t write_entry(LibraryEntry entry, std::string_view bytes);
    int32_t delete_entry(const char16_t* name);

private:
    LibraryFile(int file, bool writable) : file_(file), writable_(writable) {}

    int32_t find_start();
    int32_t refresh();
    int32_t load(const LibraryRoot& root, std::shared_ptr<const LibraryDirectory>& out) const;
    int32_t commit(std::shared_ptr<LibraryDirectory> next, LibraryEntry* entry, std::string_view bytes);
    bool grow(uint64_t needed);
    bool read(uint64_t offset, void* to, uint64_t bytes) const;
    bool write(uint64_t offset, const void* from, uint64_t bytes) const;

    int file_;
    bool writable_;
    uint64_t start_ = 0; // of the library in the file
    uint64_t size_ = 0;  // of the library
    int slot_ = 0;       // where the present state's root stands
    LibraryRoot root_ = {};
    LibraryRoot last_root_ = {}; // of the state before, all zero without one
    std::shared_ptr<const LibraryDirectory> directory_;
};
