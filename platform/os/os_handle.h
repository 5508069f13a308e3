// The process's one table of 32-bit handles. Scripts keep handles of windows, files, menus and the like in a
// LONG, so they are small numbers and never addresses: 0x10000 and up, not soon used again. All calls may
// come from any thread; what a handle stands for is kept alive by its owner, who closes the handle first.
#pragma once

#include <cstdint>

using OsHandle = uint32_t;

// Who a handle belongs to. Modules add their kinds here.
enum class OsHandleKind : uint16_t { None, Test };

constexpr OsHandle OS_NO_HANDLE = 0;

OsHandle os_handle_open(OsHandleKind kind, void* object);

// The object, or null when the handle is closed, was never open or is of another kind.
void* os_handle_object(OsHandle handle, OsHandleKind kind);

// Gives the object back to its owner; null as above.
void* os_handle_close(OsHandle handle, OsHandleKind kind);
