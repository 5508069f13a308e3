// The process's one table of 32-bit handles. Scripts keep handles of windows, files, menus and the like in a
// LONG, so they are small numbers and never addresses: 0x10000 and up, never negative, and counted on, so that
// a number comes back only after two thousand million others. All calls may come from any thread; what a
// handle stands for is kept alive by its owner, who closes the handle first. A million can be open at a time.
#pragma once

#include <cstdint>

using OsHandle = uint32_t;

// Who a handle belongs to. Modules add their kinds here.
enum class OsHandleKind : uint16_t { None, Test, Subpool };

constexpr OsHandle OS_NO_HANDLE = 0;

// OS_NO_HANDLE when the table is full.
OsHandle os_handle_open(OsHandleKind kind, void* object);

// The object, or null when the handle is closed, was never open or is of another kind. Takes no lock.
void* os_handle_object(OsHandle handle, OsHandleKind kind);

// Gives the object back to its owner; null as above.
void* os_handle_close(OsHandle handle, OsHandleKind kind);

// Calls `visit` for every open handle of a kind. None is opened or closed meanwhile, by any thread: `visit`
// must be short and may do neither.
void os_handle_for_each(OsHandleKind kind, void (*visit)(OsHandle handle, void* object, void* data), void* data);
