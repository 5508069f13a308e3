// A library file that lives as long as the test, and entries given as bytes.
#pragma once

#include "groups/storage/obentry.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Owns a folder of its own under /tmp with one empty library in it, and takes both away at the
// end. `write` goes through the engine's session, while `add`, `read` and `entries` open the file
// directly. Each of them closes it again, so a test can mix them in any order.
class LibraryFile {
public:
    LibraryFile() {
        // mkdtemp puts the real name over the six X's, so this has to be a writable array and not
        // a pointer to a literal.
        char folder[] = "/tmp/kxtestXXXXXX";
        folder_ = mkdtemp(folder);
        path_ = shr_from_utf8((folder_ / "test.kxl").string());
        EXPECT_EQ(shr_lib_create(path_.c_str(), nullptr), 0);
    }
    ~LibraryFile() { std::filesystem::remove_all(folder_); }
    LibraryFile(const LibraryFile&) = delete;
    LibraryFile& operator=(const LibraryFile&) = delete;

    const char16_t* path() const { return path_.c_str(); }

    // Writes an entry as the engine does; `write` gives its error. The result is that of closing the entry.
    template <class Write>
    uint32_t write(COB_THIS* ctx, const char16_t* entry, Write write) {
        EXPECT_EQ(ob_open_lib_for_write(ctx, path()), 0u);
        EXPECT_EQ(ob_open_entry_for_write(ctx, entry, nullptr), 0u);
        write();
        const uint32_t error = ob_close_entry(ctx);
        ob_close_lib(ctx);
        return error;
    }

    // Entries that only have to be there.
    void add(std::initializer_list<const char16_t*> entries) {
        ShrLibrary* library = shr_lib_open(path(), ShrLibMode::Update);
        for (const char16_t* entry : entries) {
            EXPECT_EQ(shr_lib_open_entry(library, entry, ShrLibMode::Update, nullptr), 0);
            // The content is the first UTF-16 unit of the entry's own name: "a.fun" stores the two
            // bytes of 'a'.
            EXPECT_EQ(shr_lib_write(library, entry, 2), 2u);
            EXPECT_EQ(shr_lib_close_entry(library), 0);
        }
        shr_lib_close(library);
    }

    Bytes read(const char16_t* entry) const {
        ShrLibrary* library = shr_lib_open(path(), ShrLibMode::Read);
        Bytes bytes;
        ShrLibEntry info;
        // An entry that can't be opened gives no bytes, just like one of size 0, so an empty
        // result doesn't prove that the entry exists.
        if (shr_lib_open_entry(library, entry, ShrLibMode::Read, nullptr) == 0 &&
            shr_lib_entry_info(library, entry, &info) == 0) {
            bytes.resize(info.size);
            EXPECT_EQ(shr_lib_read(library, bytes.data(), info.size), info.size);
        }
        shr_lib_close(library);
        return bytes;
    }

    std::vector<std::u16string> entries() const {
        std::vector<std::u16string> names;
        ShrLibrary* library = shr_lib_open(path(), ShrLibMode::Read);
        // The lambda captures nothing; the list of names reaches it through `data`.
        const auto visit = [](const ShrLibEntry& entry, void* data) {
            static_cast<std::vector<std::u16string>*>(data)->push_back(entry.name);
            return true;
        };
        EXPECT_EQ(shr_lib_enumerate(library, u".*", visit, &names), 0);
        shr_lib_close(library);
        return names;
    }

private:
    std::filesystem::path folder_;
    std::u16string path_;
};

// Makes the bytes the entry that the session reads. They have a block of their own, so that the sanitizer
// sees a reader that goes beyond them.
class OpenEntry {
public:
    OpenEntry(COB_THIS* ctx, std::span<const uint8_t> bytes) : ctx_(ctx), bytes_(new uint8_t[bytes.size()]) {
        std::copy(bytes.begin(), bytes.end(), bytes_.get());
        ctx->io_buffer = bytes_.get();
        ctx->io_offset = 0;
        ctx->io_size = static_cast<uint32_t>(bytes.size());
    }
    // The body runs before `bytes_` is freed, so the session never keeps a pointer to freed
    // memory.
    ~OpenEntry() {
        ctx_->io_buffer = nullptr;
        ctx_->io_offset = ctx_->io_size = 0;
    }
    OpenEntry(const OpenEntry&) = delete;
    OpenEntry& operator=(const OpenEntry&) = delete;

    // True only if the reader stopped exactly at the end; stopping short and going beyond both
    // give false.
    bool is_read() const { return ctx_->io_offset == ctx_->io_size; }

private:
    COB_THIS* ctx_;
    std::unique_ptr<uint8_t[]> bytes_;
};

// Takes two digits for a byte, without separators: "0aff" gives 0x0A and 0xFF. An odd last digit
// is dropped, so "0af" gives 0x0A alone.
inline Bytes from_hex(std::string_view digits) {
    Bytes bytes;
    for (size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.push_back(static_cast<uint8_t>(std::stoul(std::string(digits.substr(i, 2)), nullptr, 16)));
    return bytes;
}
