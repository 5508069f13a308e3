/*
 * Keeps a record for each thread, allocates the memory and length-prefixed texts that interfaces
 * hand out, and makes error objects. The record comes into being on the first call of com_thread
 * and holds the entry count, the factories, the running objects, the last error and the message
 * filter. com_enter and com_leave count entries in it; when the count returns to zero the held
 * objects go but the record stays, and the thread's end drops both. Texts and names share one
 * allocator, so what com_alloc gave must go back through com_free.
 */
#include "com/com_base.h"

#include "com/com_thread.h"
#include "com/com_transfer.h"
#include "os/os_thread.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// --- Threads -----------------------------------------------------------------------------------------------

// Objects that end with the thread may still use the layer, so this is no thread_local with a destructor: it
// is made anew for who comes after its end.
static thread_local ComThread* own_thread = nullptr;

// Releasing an object can run its destructor, which may call back into this layer. The record must
// therefore still be reachable through own_thread while this runs.
static void drop_objects(ComThread& thread) {
    com_clipboard_flush();
    thread.factories.clear();
    thread.running.clear();
    thread.error = nullptr;
}

ComThread& com_thread() {
    if (!own_thread) {
        own_thread = new ComThread;
        os_at_thread_end(
            [](void*) {
                // The pointer is cleared only after the objects are dropped, so their destructors
                // find this record and not a fresh one. It is cleared before the delete, so a
                // later caller makes a new record and registers its end again.
                drop_objects(*own_thread);
                delete std::exchange(own_thread, nullptr);
            },
            nullptr);
    }
    return *own_thread;
}

int32_t com_enter() {
    // The old count decides: 0 gives S_OK, and 1 or more gives S_FALSE.
    return com_thread().entries++ ? S_FALSE : S_OK;
}

void com_leave() {
    // Asking first avoids making a record just to leave it, and keeps an unmatched leave from
    // wrapping the count below zero.
    if (com_is_entered() && --own_thread->entries == 0)
        drop_objects(*own_thread);
}

bool com_is_entered() {
    return own_thread && own_thread->entries;
}

IMessageFilter* com_register_message_filter(IMessageFilter* filter) {
    return std::exchange(com_thread().filter, filter);
}

uint32_t ComRegistrations::add(const KX_GUID& class_id, std::string path, KX_UNKNOWN* object) {
    entries_.push_back({++last_cookie_, class_id, std::move(path), object});
    return last_cookie_;
}

bool ComRegistrations::remove(uint32_t cookie) {
    const auto entry = std::ranges::find(entries_, cookie, &ComRegistration::cookie);
    if (entry == entries_.end())
        return false;
    const Counted<KX_UNKNOWN> leaving = std::move(entry->object); // Its end may change the list.
    entries_.erase(entry);
    return true;
}

Counted<KX_UNKNOWN> ComRegistrations::find(const KX_GUID& class_id, std::string_view path) const {
    // With duplicates of class and path, the one registered first wins until it is removed.
    for (const ComRegistration& entry : entries_) {
        if (entry.class_id == class_id && entry.path == path)
            return entry.object;
    }
    return nullptr;
}

void ComRegistrations::clear() {
    // Each release may add or remove entries, so the list is looked at anew every round instead of
    // being iterated.
    while (!entries_.empty())
        remove(entries_.back().cookie);
}

// --- Memory and texts --------------------------------------------------------------------------------------

void* com_alloc(size_t size) {
    return std::malloc(size);
}

void com_free(void* block) {
    std::free(block);
}

static char16_t* copy_terminated(std::u16string_view text, char16_t* to) {
    *std::ranges::copy(text, to).out = 0;
    return to;
}

char16_t* com_alloc_name(std::u16string_view name) {
    void* block = com_alloc((name.size() + 1) * sizeof(char16_t));
    return block ? copy_terminated(name, static_cast<char16_t*>(block)) : nullptr;
}

ComText com_text_make(std::u16string_view text) {
    const size_t bytes = text.size() * sizeof(char16_t);
    // The length before the text has 32 bits and counts bytes, so 0x80000000 characters, being 4
    // GiB, are already too many.
    if (!std::in_range<uint32_t>(bytes))
        return nullptr;
    // For "ab" this is 4 + 4 + 2 = 10 bytes: the length 4, two characters and the terminator,
    // which the length leaves out. The result points behind the length, at offset 4.
    auto* head = static_cast<uint32_t*>(com_alloc(sizeof(uint32_t) + bytes + sizeof(char16_t)));
    if (!head)
        return nullptr;
    *head = static_cast<uint32_t>(bytes);
    return copy_terminated(text, reinterpret_cast<char16_t*>(head + 1));
}

uint32_t com_text_length(const char16_t* text) {
    return text ? reinterpret_cast<const uint32_t*>(text)[-1] / sizeof(char16_t) : 0;
}

void com_text_free(ComText text) {
    // The block starts at the length, four bytes before the text, and that address is the one to
    // free.
    if (text)
        com_free(reinterpret_cast<uint32_t*>(text) - 1);
}

// --- Errors ------------------------------------------------------------------------------------------------

namespace {

class ErrorInfo final : public ComObject<IErrorInfo> {
public:
    explicit ErrorInfo(ComError error) : error_(std::move(error)) {}

    int32_t GetGUID(KX_GUID* interface) override {
        *interface = error_.interface;
        return S_OK;
    }
    int32_t GetSource(ComText* out) override { return give(error_.source, out); }
    int32_t GetDescription(ComText* out) override { return give(error_.description, out); }
    int32_t GetHelpFile(ComText* out) override { return give(error_.help_file, out); }
    int32_t GetHelpContext(uint32_t* out) override {
        *out = error_.help_context;
        return S_OK;
    }

private:
    static int32_t give(const std::u16string& text, ComText* out) {
        *out = com_text_make(text);
        // An empty text still gets a block of its own, so null here means that making it failed.
        return *out ? S_OK : E_OUTOFMEMORY;
    }

    const ComError error_;
};

} // namespace

Counted<IErrorInfo> com_make_error(ComError error) {
    return new ErrorInfo(std::move(error));
}

void com_set_error(IErrorInfo* error) {
    com_thread().error = error;
}

Counted<IErrorInfo> com_take_error() {
    return std::move(com_thread().error);
}
