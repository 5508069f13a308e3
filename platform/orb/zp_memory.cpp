// The library's memory. Blocks that are tied together belong to one thread at a time.
#include "orb/zp_library.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>

namespace {

// It stands before each block.
struct alignas(std::max_align_t) Header {
    const char* tag;
    size_t size;
    Header* first_child;
    Header* next_sibling;
    Header** link; // This is the pointer that leads here from the parent or the sibling before.
    bool is_remembered;

    std::string description() const { return std::to_string(size) + " bytes of " + tag; }

    void leave_parent() {
        if (link)
            *link = next_sibling;
        if (next_sibling)
            next_sibling->link = link;
        link = nullptr;
        next_sibling = nullptr;
    }
};

std::atomic<size_t> blocks_in_use;
std::atomic<bool> checking, tracing;
std::mutex remembered_lock;
std::set<const Header*>& remembered = *new std::set<const Header*>;

Header* header_of(const void* block) {
    return static_cast<Header*>(const_cast<void*>(block)) - 1;
}

// What only helps to find faults is left undone when memory is short.
void try_to(const auto& work) {
    int32_t ignored;
    zp::guarded(&ignored, work);
}

} // namespace

void* ZepMemory__alloc(const char* tag, size_t size) {
    void* room = size <= PTRDIFF_MAX - sizeof(Header) ? std::calloc(1, sizeof(Header) + size) : nullptr;
    if (!room)
        return nullptr;
    auto* header = new (room) Header{tag, size, nullptr, nullptr, nullptr, checking};
    ++blocks_in_use;
    try_to([&] {
        if (tracing)
            zp::log("allocated " + header->description());
        if (header->is_remembered) {
            const std::scoped_lock lock(remembered_lock);
            remembered.insert(header);
        }
    });
    return header + 1;
}

void ZepMemory__free(void* block, int32_t with_children) {
    if (!block)
        return;
    Header* header = header_of(block);
    header->leave_parent();
    while (Header* child = header->first_child) {
        child->leave_parent();
        if (with_children)
            ZepMemory__free(child + 1, with_children);
    }
    if (header->is_remembered) {
        const std::scoped_lock lock(remembered_lock);
        remembered.erase(header);
    }
    if (tracing)
        try_to([&] { zp::log("freed " + header->description()); });
    --blocks_in_use;
    std::free(header);
}

void ZepMemory_setParent(void* child, void* parent) {
    if (!child)
        return;
    Header* header = header_of(child);
    header->leave_parent();
    if (!parent)
        return;
    header->link = &header_of(parent)->first_child;
    header->next_sibling = std::exchange(*header->link, header);
    if (header->next_sibling)
        header->next_sibling->link = &header->next_sibling;
}

size_t ZepMemory_size(const void* block) {
    return block ? header_of(block)->size : 0;
}

void ZepMemory_checkOn() {
    checking = true;
}

void ZepMemory_checkOff() {
    checking = false;
}

void ZepMemory_traceOn() {
    tracing = true;
}

void ZepMemory_traceOff() {
    tracing = false;
}

void ZepMemory_log() {
    try_to([] { zp::log(std::to_string(blocks_in_use) + " blocks are in use"); });
}

size_t ZepMemory_dump() {
    try_to([] {
        const std::scoped_lock lock(remembered_lock);
        for (const Header* header : remembered)
            zp::log("in use: " + header->description());
    });
    return blocks_in_use;
}

char* ZepString_alloc(uint32_t length) {
    return static_cast<char*>(ZepMemory__alloc("string", size_t{length} + 1));
}

char* ZepString_dup(const char* text) {
    int32_t ignored;
    return text ? zp::guarded(&ignored, [&] { return zp::new_text(text); }) : nullptr;
}

void* zp::new_block(const char* tag, size_t size) {
    void* block = ZepMemory__alloc(tag, size);
    if (!block)
        throw Failure{ZEP_NO_MEMORY};
    return block;
}

char* zp::new_text(std::string_view text) {
    auto* block = static_cast<char*>(new_block("string", text.size() + 1));
    text.copy(block, text.size());
    return block;
}

uint8_t* zp::new_bytes(std::string_view bytes) {
    void* block = new_block("octets", bytes.size());
    bytes.copy(static_cast<char*>(block), bytes.size());
    return static_cast<uint8_t*>(block);
}
