// The handles of objects that live in modules. They are opened and closed like all others (os_handle.h).
#pragma once

#include "os/os_handle.h"

// The modules' kinds of handles lie beyond the engine's own.
constexpr OsHandleKind OS_ROW_OBJECT_HANDLE{0x100};

// The same as os_handle_object, whose table a module can't see.
void* os_module_handle_object(OsHandle handle, OsHandleKind kind);
