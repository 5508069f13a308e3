// What tools call of the library functions, and what the library manager shows the engine.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "shr/values/shr_display.h"

// --- Listings ----------------------------------------------------------------------------------------------

// One entry, in either form: `Unit` is char16_t, or char in an ANSI library.
template <class Unit>
struct LIB_DIRENTRY {
    Unit comment[256];
    int64_t time; // seconds since 1970, of the last write
    uint32_t size;
    const Unit* name;
};

struct FN_LIBDIR_CONTEXT {
    bool compiled = false; // Compiled entries are listed too.
    bool extended = false; // Each line ends with the kind of its entry.
    bool ansi = false;     // It tells the form of the records.
    ShrDateFormat date_format = *shr_format_compile_date(u"[DATE]");
    ShrDateFormat time_format = *shr_format_compile_date(u"hh:mm:ss");
    std::u16string text = {};
};

// A line for each entry of that libdirtype; empty when the library can't be read.
std::u16string FN_LibraryListing(const char16_t* path, uint16_t type, FN_LIBDIR_CONTEXT listing);

// Adds the line of a LIB_DIRENTRY to the text, if the entry is one to be listed.
KX_API void FN_LibraryEntryList(const void* record, FN_LIBDIR_CONTEXT* listing);

// --- The library manager -----------------------------------------------------------------------------------
// It reads libraries in the ANSI form. It is no part of the engine: kxmgr126.dll is used if it lies beside
// it.

class KXLibMgr {
public:
    static constexpr uint32_t VERSION = 9;
    static constexpr uint32_t FOR_READING = 1;
    using Visit = void (*)(const void* record, FN_LIBDIR_CONTEXT* listing);

    virtual void Release() = 0;
    virtual void* OpenLibrary(const char16_t* path, uint32_t mode) = 0; // null on failure
    virtual void CloseLibrary(void* library) = 0;
    virtual void Reserved() = 0;
    virtual void EnumerateEntries(void* library, const char16_t* pattern, Visit visit,
                                  FN_LIBDIR_CONTEXT* listing) = 0;

protected:
    ~KXLibMgr() = default;
};

extern "C" __attribute__((visibility("default"))) void KX_LibMgrFactory(KXLibMgr** out, uint32_t version);
