/*
 * Gives objects numbers and keeps them in a fixed array, where a number's remainder picks the
 * slot. Opening, closing and walking share one lock, while lookups take none and go by the slot's
 * name alone.
 */
#include "os/os_handle.h"

#include <mutex>

constexpr OsHandle FIRST_HANDLE = 0x10000;
constexpr OsHandle LAST_HANDLE = 0x7FFFFFFF;

OsHandleSlot os_handle_slots[OS_HANDLE_SLOTS];

static std::mutex table_lock; // for opening and closing
static uint32_t open_handles;
static OsHandle last_handle = FIRST_HANDLE - 1;

OsHandle os_handle_open(OsHandleKind kind, void* object) {
    std::lock_guard guard(table_lock);
    // Without a free slot the search below would never end.
    if (open_handles == OS_HANDLE_SLOTS)
        return OS_NO_HANDLE;

    // Numbers whose slot is still taken are passed over.
    OsHandleSlot* slot;
    do {
        // Handles 0x10000 and 0x110000 share slot 0x10000, so a reused slot gets another number
        // and the old handle no longer matches.
        last_handle = last_handle == LAST_HANDLE ? FIRST_HANDLE : last_handle + 1;
        slot = &os_handle_slots[last_handle % OS_HANDLE_SLOTS];
    } while (slot->name.load(std::memory_order_relaxed));

    slot->object.store(~reinterpret_cast<uintptr_t>(object), std::memory_order_relaxed);
    // Stored last, with release: a lookup that sees this name also sees its object.
    slot->name.store(static_cast<uint64_t>(kind) << 32 | last_handle, std::memory_order_release);
    ++open_handles;
    return last_handle;
}

void* os_handle_close(OsHandle handle, OsHandleKind kind) {
    std::lock_guard guard(table_lock);
    void* object = os_handle_object(handle, kind);
    if (object) {
        os_handle_slots[handle % OS_HANDLE_SLOTS].name.store(0, std::memory_order_relaxed);
        --open_handles;
    }
    return object;
}

void os_handle_for_each(OsHandleKind kind, void (*visit)(OsHandle handle, void* object, void* data),
                        void* data) {
    std::lock_guard guard(table_lock);
    // Counts handles of all kinds, so the walk ends at the last taken slot.
    uint32_t left = open_handles;
    for (OsHandle number = FIRST_HANDLE; left; ++number) {
        const uint64_t name = os_handle_slots[number % OS_HANDLE_SLOTS].name.load(std::memory_order_relaxed);
        if (!name)
            continue;
        --left;
        // The cast drops the kind in the upper half.
        const auto handle = static_cast<OsHandle>(name);
        if (void* object = os_handle_object(handle, kind))
            visit(handle, object, data);
    }
}
