// The process's one table of 32-bit handles. Scripts keep handles of windows, files, menus and the like in a
// LONG, so they are small numbers and never addresses: 0x10000 and up, not negative, and not soon used again.
// All calls may come from any thread; what a handle stands for is kept alive by its owner, who closes the
// handle first. A million can be open at a time.
#pragma once

#include <atomic>
#include <cstdint>

using OsHandle = uint32_t;

// Who a handle belongs to. Modules add their kinds here.
enum class OsHandleKind : uint16_t {
    None,
    Test,
    Subpool,
    Window,
    Dc,
    Menu,
    Accelerators,
    Icon,
    Cursor,
    Bitmap,
    Brush,
    Pen,
    Font,
    ImageList,
    Picture,
    PrintJob,
    TransferBlock,
    MailSession,
};

constexpr OsHandle OS_NO_HANDLE = 0;

// OS_NO_HANDLE when the table is full. The object isn't null.
OsHandle os_handle_open(OsHandleKind kind, void* object);

// The object, or null when the handle is closed, was never open or is of another kind. Takes no lock.
inline void* os_handle_object(OsHandle handle, OsHandleKind kind);

// Gives the object back to its owner; null as above.
void* os_handle_close(OsHandle handle, OsHandleKind kind);

// Calls `visit` for every open handle of a kind. No handle is opened or closed meanwhile by any thread, so
// `visit` must be short and can do neither.
void os_handle_for_each(OsHandleKind kind, void (*visit)(OsHandle handle, void* object, void* data),
                        void* data);

// --- The table, here because memory and messages look handles up all the time ------------------------------

struct OsHandleSlot {
    std::atomic<uint64_t> name;    // handle and kind; 0 while free
    std::atomic<uintptr_t> object; // inverted: a leak checker must not take the table for an owner
};

constexpr uint32_t OS_HANDLE_SLOTS = 1 << 20; // a handle's slot is its number modulo this
extern OsHandleSlot os_handle_slots[OS_HANDLE_SLOTS] __attribute__((visibility("hidden")));

inline void* os_handle_object(OsHandle handle, OsHandleKind kind) {
    const OsHandleSlot& slot = os_handle_slots[handle % OS_HANDLE_SLOTS];
    const uint64_t name = static_cast<uint64_t>(kind) << 32 | handle;
    if (handle == OS_NO_HANDLE || slot.name.load(std::memory_order_acquire) != name)
        return nullptr;
    return reinterpret_cast<void*>(~slot.object.load(std::memory_order_relaxed));
}
