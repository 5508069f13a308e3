/*
 * Opens libraries and their entries for a context and moves bytes between them and the caller. The
 * context holds one open library at a time, and the calls work on that one: open the library, open
 * an entry, take or write its bytes, close the entry, close the library. Reading hands out
 * pointers into the library's own bytes and advances an offset in the context, while writing goes
 * straight to the library. Bytes taken can be counted by section, in counters that all contexts
 * share.
 */
#include "groups/storage/obentry.h"

#include "kx_log.h"
#include "shr/files/shr_library.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

uint32_t open_library(COB_THIS* ctx, const char16_t* name, ShrLibMode mode) {
    kx_log(ctx, OB_LOG_ENTRIES, u"Library: %s\n", name);
    ShrLibrary* library = shr_lib_open(name, mode);
    if (!library) {
        kx_log(ctx, OB_LOG_ERRORS, u"Failure opening library %s\n", name);
        return OB_ERROR_OPEN;
    }
    // Set only on success; after a failure the context keeps the value it had.
    ctx->open_lib = library;
    return OB_ERROR_NONE;
}

// With offset and size both zero, ob_entry_take() refuses each request for one byte or more until
// an entry is opened for reading again.
void clear_buffer(COB_THIS* ctx) {
    ctx->io_buffer = nullptr;
    ctx->io_offset = ctx->io_size = 0;
}

// Opens the entry without setting up the buffer. The old buffer is dropped first, so a failed open
// can't leave the bytes of the previous entry to be taken.
uint32_t open_for_read(COB_THIS* ctx, const char16_t* entry) {
    kx_log(ctx, OB_LOG_ENTRIES, u"Entry: %s\n", entry);
    clear_buffer(ctx);
    const int32_t result = shr_lib_open_entry(ctx->open_lib, entry, ShrLibMode::Read, nullptr);
    // A missing entry has an error of its own, so that callers can tell it from a library that
    // can't be read, and no failure is logged for it.
    if (result == SHR_LIB_NO_ENTRY)
        return OB_ERROR_NO_ENTRY;
    if (result != 0) {
        kx_log(ctx, OB_LOG_ENTRIES, u"Failure opening library entry for read\n");
        return OB_ERROR_OPEN;
    }
    return OB_ERROR_NONE;
}

// Reads the first `bytes` of the entry just opened, or gives it up.
uint32_t read_first(COB_THIS* ctx, uint8_t* buffer, uint64_t bytes) {
    if (shr_lib_read(ctx->open_lib, buffer, bytes) == bytes)
        return OB_ERROR_NONE;
    // After a short read the entry is given up here, so the caller must close it only on success.
    shr_lib_abandon_entry(ctx->open_lib);
    kx_log(ctx, OB_LOG_ENTRIES, u"Failure on pre-read of opened library entry\n");
    return OB_ERROR_OPEN;
}

// --- Statistics -------------------------------------------------------------------------------------------

struct SectionCount {
    // Atomic because the counters are static and sessions on several threads may add to them.
    std::atomic<uint32_t> reads;
    std::atomic<uint32_t> bytes;
};
// Indexed by OB_SECTION; the size relies on OB_SECTION_EVENTS being the highest section that is
// counted.
SectionCount section_counts[OB_SECTION_EVENTS + 1];

// The order of the printed lines. Each row names its section, so rows can be moved without
// touching the counters. A format takes the reads, the bytes and the percentage, in that order.
constexpr struct {
    OB_SECTION section;
    const char16_t* format;
} SECTION_LINES[] = {
    {OB_SECTION_GROUP, u"Group               %6u  %12lu  %2u%%\n"},
    {OB_SECTION_GLOBALS, u"Global Symtab       %6u  %12lu  %2u%%\n"},
    {OB_SECTION_CONPOOL, u"Conpool\t\t\t\t%6u  %12lu  %2u%%\n"},
    {OB_SECTION_SYMBOLS, u"Symbol Table\t\t%6u  %12lu  %2u%%\n"},
    {OB_SECTION_TYPEDEF, u"Typedef             %6u  %12lu  %2u%%\n"},
    {OB_SECTION_CLASS, u"Class               %6u  %12lu  %2u%%\n"},
    {OB_SECTION_VTABLE, u"VTable              %6u  %12lu  %2u%%\n"},
    {OB_SECTION_IMAGE, u"Instance image      %6u  %12lu  %2u%%\n"},
    {OB_SECTION_ROUTINE, u"Routine             %6u  %12lu  %2u%%\n"},
    {OB_SECTION_PCODE, u"Pcode               %6u  %12lu  %2u%%\n"},
    {OB_SECTION_EVENTS, u"Event Lookup        %6u  %12lu  %2u%%\n"},
};

} // namespace

// --- Libraries --------------------------------------------------------------------------------------------

uint32_t ob_open_lib_for_read(COB_THIS* ctx, const char16_t* library) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_open_lib_for_read");
    return open_library(ctx, library, ShrLibMode::Read);
}

uint32_t ob_open_lib_for_write(COB_THIS* ctx, const char16_t* library) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_open_lib_for_write");
    return open_library(ctx, library, ShrLibMode::Update);
}

void ob_close_lib(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_close_lib");
    clear_buffer(ctx); // it is the library's
    // The context loses its pointer before the library is closed, so it never refers to a closed
    // one.
    shr_lib_close(std::exchange(ctx->open_lib, nullptr));
}

// Takes the open library and the reading position out of the context, so that another library can
// be opened in between without disturbing the entry being read.
LibraryAside::LibraryAside(COB_THIS* ctx)
    : ctx_(ctx), library_(std::exchange(ctx->open_lib, nullptr)), buffer_(ctx->io_buffer),
      offset_(ctx->io_offset), size_(ctx->io_size) {
    clear_buffer(ctx);
}

// Overwrites whatever the context holds by then, so a library opened in the meantime must be
// closed before this object goes out of scope.
LibraryAside::~LibraryAside() {
    ctx_->open_lib = library_;
    ctx_->io_buffer = buffer_;
    ctx_->io_offset = offset_;
    ctx_->io_size = size_;
}

// --- Entries ----------------------------------------------------------------------------------------------

uint32_t ob_open_entry_for_read(COB_THIS* ctx, const char16_t* entry) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_open_entry_for_read");
    if (const uint32_t error = open_for_read(ctx, entry))
        return error;
    // Nothing is copied: the buffer is the library's view of the entry, and pointers from
    // ob_entry_take() point into it.
    const std::span<const uint8_t> bytes = shr_lib_entry_bytes(ctx->open_lib);
    ctx->io_buffer = const_cast<uint8_t*>(bytes.data()); // which nobody writes to
    ctx->io_size = static_cast<uint32_t>(bytes.size());
    return OB_ERROR_NONE;
}

// Reads only the first 8 bytes into the caller's array. The context's buffer stays empty, so
// ob_entry_take() has nothing to give for an entry opened this way. On success the entry is left
// open.
uint32_t ob_open_entry_header_for_read(COB_THIS* ctx, const char16_t* entry, uint8_t header[8]) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_open_entry_header_for_read");
    const uint32_t error = open_for_read(ctx, entry);
    return error ? error : read_first(ctx, header, 8);
}

uint32_t ob_open_entry_for_write(COB_THIS* ctx, const char16_t* entry, const char16_t* comment) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_open_entry_for_write");
    kx_log(ctx, OB_LOG_ENTRIES, u"Entry: %s\n", entry);
    if (shr_lib_open_entry(ctx->open_lib, entry, ShrLibMode::Update, comment) != 0) {
        kx_log(ctx, OB_LOG_ERRORS, u"Failure opening library entry for write\n");
        return OB_ERROR_OPEN;
    }
    return OB_ERROR_NONE;
}

// Drops the buffer before the entry it belongs to. The result matters after writing, as a failed
// close is reported as a write error.
uint32_t ob_close_entry(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_close_entry");
    clear_buffer(ctx);
    return shr_lib_close_entry(ctx->open_lib) == 0 ? OB_ERROR_NONE : OB_ERROR_WRITE;
}

// A short write counts as a failure. The entry is left open then, and the caller decides how to
// end it, as with ob_refuse_write().
uint32_t ob_write(COB_THIS* ctx, const void* record, uint32_t length) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_write");
    kx_log(ctx, OB_LOG_ENTRIES, u"Record length = %ld\n", length);
    if (shr_lib_write(ctx->open_lib, record, length) != length) {
        kx_log(ctx, OB_LOG_ERRORS, u"Failure writing library entry\n");
        return OB_ERROR_WRITE;
    }
    return OB_ERROR_NONE;
}

// Abandons the open entry instead of closing it. It returns the write error, so a caller can log,
// give up and pass on the error in one return statement.
uint32_t ob_refuse_write(COB_THIS* ctx) {
    kx_log(ctx, OB_LOG_ERRORS, u"Failure writing library entry\n");
    shr_lib_abandon_entry(ctx->open_lib);
    return OB_ERROR_WRITE;
}

// False also when no library is open.
bool ob_entry_stays(const COB_THIS* ctx) {
    return ctx->open_lib && shr_lib_entry_stays(ctx->open_lib);
}

// Hands out the next bytes of the entry without copying, or null if fewer are left; the position
// then stays where it was. With size 100 and offset 90, a request for 12 gives null, and one for
// 10 moves the offset to 100.
const uint8_t* ob_entry_take(COB_THIS* ctx, uint64_t bytes, OB_SECTION section) {
    // The offset never passes the size, so the difference can't wrap, whereas adding a damaged
    // length to the offset could. The length is compared in 64 bits, before it is narrowed.
    if (bytes > ctx->io_size - ctx->io_offset)
        return nullptr;
    const uint8_t* taken = ctx->io_buffer + ctx->io_offset;
    ctx->io_offset += static_cast<uint32_t>(bytes);
    if (ob_io_stat_wanted(ctx)) [[unlikely]]
        ob_io_stat_add(section, static_cast<uint32_t>(bytes));
    return taken;
}

// --- Whole objects ----------------------------------------------------------------------------------------

uint32_t ob_lib_entry_delete(COB_THIS* ctx, const char16_t* entry) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_lib_entry_delete");
    kx_log(ctx, OB_LOG_ENTRIES, u"Entry: %s\n", entry);
    if (shr_lib_delete_entry(ctx->open_lib, entry) != 0) {
        kx_log(ctx, OB_LOG_ENTRIES, u"Failure deleting library entry %s\n", entry);
        return 0;
    }
    return 1;
}

// --- Statistics -------------------------------------------------------------------------------------------

bool ob_io_stat_wanted(const COB_THIS* ctx) {
    return shr_log_wanted(ctx->log) && shr_log_category_on(ctx->log, OB_LOG_ENTRY_BYTES);
}

void ob_io_stat_reset() {
    // The counters are cleared one by one, so a read on another thread meanwhile may be counted in
    // part.
    for (SectionCount& count : section_counts)
        count.reads = count.bytes = 0;
}

uint32_t ob_io_stat_add(OB_SECTION section, uint32_t bytes) {
    // A section outside the table is ignored. Relaxed order is enough, since the counters guard no
    // other data.
    if (section < std::size(section_counts)) {
        section_counts[section].reads.fetch_add(1, std::memory_order_relaxed);
        section_counts[section].bytes.fetch_add(bytes, std::memory_order_relaxed);
    }
    return 0;
}

void ob_io_stat_dump(COB_THIS* ctx) {
    uint32_t reads = 0;
    uint64_t bytes = 0;
    // The total is summed first because each line needs it for its percentage. It is 64 bits wide,
    // so the 32-bit counters can't overflow it.
    for (const SectionCount& count : section_counts) {
        reads += count.reads;
        bytes += count.bytes;
    }
    kx_log(ctx, OB_LOG_ENTRY_BYTES, u"IO Source           Count   Size           PCT\n\n");
    for (const auto& line : SECTION_LINES) {
        const SectionCount& count = section_counts[line.section];
        const uint64_t part = count.bytes;
        // Percentages are rounded down, so they may add up to less than 100: three sections of 50
        // bytes each show 33%. With nothing read, 0 is printed instead of dividing by zero.
        kx_log(ctx, OB_LOG_ENTRY_BYTES, line.format, count.reads.load(), part,
               bytes ? part * 100 / bytes : 0);
    }
    kx_log(ctx, OB_LOG_ENTRY_BYTES, u"\n");
    kx_log(ctx, OB_LOG_ENTRY_BYTES, u"Total               %6lu  %12lu\n\n\n", reads, bytes);
}
