// Files found, opened and deleted by the name that an application gives and a word of style bits.
#pragma once

#include "os/os_file.h"

enum ShrOpenStyle : uint32_t {
    SHR_OPEN_READ = 0x0,
    SHR_OPEN_WRITE = 0x1,
    SHR_OPEN_READ_WRITE = 0x2,

    SHR_DENY_ALL = 0x10,
    SHR_DENY_WRITE = 0x20,
    SHR_DENY_READ = 0x30,
    SHR_DENY_NONE = 0x40, // as without any of these

    // Resolving, deleting and creating take the name from the working folder; opening looks for it along the
    // search path (os_path.h).
    SHR_OPEN_RESOLVE = 0x100, // gives the path alone
    SHR_OPEN_DELETE = 0x200,
    SHR_OPEN_CREATE = 0x1000, // an empty file, in place of one that is there; it can be written

    SHR_OPEN_EXISTS = 0x4000, // gives the path alone
};

struct ShrOpened {
    OsError error = OsError::None;
    std::string path; // the system's own, from the root; it has at most 259 characters
    OsFile file;

    explicit operator bool() const { return error == OsError::None; }
};

[[nodiscard]] ShrOpened shr_open_file(std::u16string_view name, uint32_t style);

std::string shr_native_path(std::u16string_view name); // as os_native_path
