// Builders of executables: the session's application, with all the groups and resources that it leads to,
// behind a launcher program. groups/storage/obexeinfo.h tells how such a file starts.
//
// 1 when the output file was written. After a failure the file of that name is what it was before.
#pragma once

#include "groups/building/obbuild.h"
#include "groups/storage/obexeinfo.h"

// The flags are the compiler's, for machine code.
KX_API uint32_t ob_create_executable(COB_THIS* ctx, OB_BUILD_RECORD* build, void* unused, uint32_t flags);

struct OB_LAUNCHER_OBJECT {
    const char16_t* library;
    const char16_t* name;
    uint32_t unused;
    uint32_t system_class; // others than windows and Rowboard objects are passed over
};
// The same with a list of such objects as well, and never with machine code.
KX_API uint32_t ob_create_launcher(COB_THIS* ctx, OB_BUILD_RECORD* build, const ShrList* objects);
