// The two roads on which the classes that a module describes become entries of a library. Both write a source
// for each class and compile that, so they give the same prototypes and method numbers.
#pragma once

#include "kx_export.h"

#include <cstdint>

struct COB_THIS;

enum OB_CONVERT_STATUS : int32_t {
    OB_CONVERTED = 0,
    OB_CONVERT_NO_MODULE = 1,
    OB_CONVERT_NO_DESCRIPTION = 2,
    OB_CONVERT_BAD_DESCRIPTION = 3,
    OB_CONVERT_NOT_COMPILED = 4, // The session's error list tells why. Other classes may be in the library.
};

// The library must be on the session's list. The classes name the module as it is given.
KX_API OB_CONVERT_STATUS ob_convert_kxx_to_native_groups(COB_THIS* ctx, const char16_t* library,
                                                         const char16_t* module);

// A command with a session of its own, whose arguments are `[+] LIBRARY PATTERN...` from index 1 on. It tells
// of its progress on the standard output. Without the "+" the library is made anew; the old one is replaced
// at the end, unless no module could be imported.
KX_API void ob_save_dll_to_kxd(int32_t count, const char16_t* const* arguments);
