// Library entries read and written. A session has one library open at a time, and one entry in it.
//
// An entry is read whole; its sections are then taken from the buffer one by one, and a section that the
// entry is too short for ends the reading. Results are 0 or an OB_LAST_ERROR.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <bit>
#include <utility>

static_assert(std::endian::native == std::endian::little, "stored records are read and written as they are");

KX_API uint32_t ob_open_lib_for_read(COB_THIS* ctx, const char16_t* library);
KX_API uint32_t ob_open_lib_for_write(COB_THIS* ctx, const char16_t* library);
KX_API void ob_close_lib(COB_THIS* ctx);

// Sets aside what the session has open, as a builder's output, for who opens and closes a library of his own.
class LibraryAside {
public:
    explicit LibraryAside(COB_THIS* ctx);
    ~LibraryAside();
    LibraryAside(const LibraryAside&) = delete;
    LibraryAside& operator=(const LibraryAside&) = delete;

private:
    COB_THIS* ctx_;
    ShrLibrary* library_;
    uint8_t* buffer_;
    uint32_t offset_;
    uint32_t size_;
};

KX_API uint32_t ob_open_entry_for_read(COB_THIS* ctx, const char16_t* entry);
uint32_t ob_open_entry_header_for_read(COB_THIS* ctx, const char16_t* entry, uint8_t header[8]);
KX_API uint32_t ob_open_entry_for_write(COB_THIS* ctx, const char16_t* entry, const char16_t* comment);
// What was written takes effect now, and not at all after a failure.
KX_API uint32_t ob_close_entry(COB_THIS* ctx);
KX_API uint32_t ob_write(COB_THIS* ctx, const void* record, uint32_t length);
// For a section that can't be written: gives up the whole entry, so that closing it fails too, and returns
// the error to pass on.
uint32_t ob_refuse_write(COB_THIS* ctx);

// An entry open for reading, beside what the session had open.
class EntryReader {
public:
    EntryReader(COB_THIS* ctx, const char16_t* library, const char16_t* entry) : ctx_(ctx), aside_(ctx) {
        library_error = ob_open_lib_for_read(ctx, library);
        entry_error = library_error ? library_error : ob_open_entry_for_read(ctx, entry);
    }
    ~EntryReader() {
        if (!entry_error)
            ob_close_entry(ctx_);
        if (!library_error)
            ob_close_lib(ctx_);
    }
    EntryReader(const EntryReader&) = delete;
    EntryReader& operator=(const EntryReader&) = delete;

    uint32_t library_error;
    uint32_t entry_error; // that of the library when this one can't be opened

private:
    COB_THIS* ctx_;
    LibraryAside aside_;
};

// The kinds of section in the I/O statistics.
enum OB_SECTION : uint32_t {
    OB_SECTION_GROUP = 0,
    OB_SECTION_GLOBALS = 1,
    OB_SECTION_CONPOOL = 2,
    OB_SECTION_SYMBOLS = 3,
    OB_SECTION_TYPEDEF = 5,
    OB_SECTION_CLASS = 6,
    OB_SECTION_VTABLE = 7,
    OB_SECTION_IMAGE = 8,
    OB_SECTION_ROUTINE = 9,
    OB_SECTION_PCODE = 10,
    OB_SECTION_EVENTS = 11,
    OB_SECTION_NONE = 999,
};

// The next `bytes` of the entry, of any alignment, or null when fewer are left. They belong to the buffer.
const uint8_t* ob_entry_take(COB_THIS* ctx, uint64_t bytes, OB_SECTION section);
// Whether what is taken stays where it is as long as the process lives.
bool ob_entry_stays(const COB_THIS* ctx);
// The same copied into a record.
template <class T>
bool ob_entry_read(COB_THIS* ctx, T* record, OB_SECTION section) {
    static_assert(std::is_trivially_copyable_v<T>);
    const uint8_t* bytes = ob_entry_take(ctx, sizeof(T), section);
    if (bytes)
        __builtin_memcpy(record, bytes, sizeof(T));
    return bytes;
}
// An array copied into a new block of the sub-pool; null when the entry is too short or memory ran out.
// `count` is not 0.
template <class T>
T* ob_entry_read_array(COB_THIS* ctx, uint32_t count, ShrSubpool subpool, OB_SECTION section) {
    static_assert(std::is_trivially_copyable_v<T>);
    const uint64_t size = uint64_t{count} * sizeof(T);
    const uint8_t* bytes = ob_entry_take(ctx, size, section);
    T* array = bytes ? shr_alloc_array<T>(ctx->heap, count, subpool) : nullptr;
    if (array)
        __builtin_memcpy(array, bytes, size);
    return array;
}

KX_API uint32_t ob_lib_entry_delete(COB_THIS* ctx, const char16_t* entry);

bool ob_io_stat_wanted(const COB_THIS* ctx); // whether the log asks for them
void ob_io_stat_reset();
uint32_t ob_io_stat_add(OB_SECTION section, uint32_t bytes);
void ob_io_stat_dump(COB_THIS* ctx);
