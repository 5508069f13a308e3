// Lists with a cursor, hash tables with duplicate keys, and growable arrays, all kept in a sub-pool. They
// hold addresses and never free what these point to. Destroying none (null) is allowed.
#pragma once

#include "shr/memory/shr_memory.h"

// --- Lists -----------------------------------------------------------------------------------------------
// The cursor stands on a node, or before the first one when it is null. Callers may walk the nodes directly.

struct ShrListNode {
    ShrListNode* previous;
    ShrListNode* next;
    void* element;
};

struct ShrList {
    ShrListNode* first;
    ShrListNode* last;
    ShrListNode* cursor;
    ShrHeap* heap;
    ShrSubpool subpool;
    uint32_t count;
};

using ShrListCursor = ShrListNode*;
using ShrCompare = int (*)(const void* a, const void* b, void* data);

ShrList* shr_list_create(ShrHeap* heap, ShrSubpool subpool);
void shr_list_destroy(ShrList* list);

[[nodiscard]] bool shr_list_add(ShrList* list, void* element);       // behind the last one
[[nodiscard]] bool shr_list_add_first(ShrList* list, void* element); // before the first one
[[nodiscard]] bool shr_list_insert(ShrList* list,
                                   void* element); // before the cursor's node; at the end without one

void* shr_list_first(ShrList* list);   // sets the cursor on the first element; null when empty
void* shr_list_next(ShrList* list);    // moves it on; null at the end, where the cursor returns to the start
void* shr_list_current(ShrList* list); // null when the cursor stands on no element
void* shr_list_find(ShrList* list, const void* element); // leaves the cursor on its find, or at the start

// Takes the element under the cursor out of the list and returns it; shr_list_next then gives its successor.
void* shr_list_remove_current(ShrList* list);
void* shr_list_replace_current(ShrList* list, void* element); // returns the old element
uint32_t shr_list_count(const ShrList* list);

// Adding, inserting and sorting leave the cursor on its node. A saved cursor is good while its node is.
ShrListCursor shr_list_save_cursor(const ShrList* list);
void shr_list_restore_cursor(ShrList* list, ShrListCursor cursor);

// Stable, and bounded also when `compare` contradicts itself, as comparisons written in scripts can. It gets
// the elements and must leave the list alone.
void shr_list_sort(ShrList* list, ShrCompare compare, void* data);

// The elements of a list, which may be null, for a range-for that leaves the cursor alone:
//     for (OB_LIBRARY* library : ShrElements<OB_LIBRARY>(ctx->lib_list))
// The body must not take the element that it is given out of the list.
template <class T>
class ShrElements {
public:
    struct Iterator {
        const ShrListNode* node;

        T* operator*() const { return static_cast<T*>(node->element); }
        void operator++() { node = node->next; }
        bool operator==(const Iterator&) const = default;
    };

    explicit ShrElements(const ShrList* list) : first_(list ? list->first : nullptr) {}
    Iterator begin() const { return {first_}; }
    Iterator end() const { return {nullptr}; }

private:
    const ShrListNode* first_;
};

// --- Hash tables -----------------------------------------------------------------------------------------
// An entry's key is a run of bytes that the key function finds from the entry and the table's owner. Keys are
// equal when all bytes are. Entries with equal keys are found in the order in which they came. The table
// grows with its entries, whatever the bucket count at creation.

struct ShrKey {
    const void* data;
    uint32_t size;
};

ShrKey shr_text_key(const char16_t* text); // the characters without the terminator

using ShrKeyFunction = ShrKey (*)(const void* entry, const void* owner);

struct ShrHash;

constexpr uint32_t SHR_HASH_FULL = 0; // no memory
constexpr uint32_t SHR_HASH_ADDED = 1;
constexpr uint32_t SHR_HASH_PRESENT = 2;

ShrHash* shr_hash_create(ShrHeap* heap, ShrSubpool subpool, uint32_t buckets, ShrKeyFunction key,
                         const void* owner);
void shr_hash_destroy(ShrHash* hash);

uint32_t shr_hash_insert(ShrHash* hash, void* entry);     // refuses a key that is there already
uint32_t shr_hash_insert_dup(ShrHash* hash, void* entry); // takes any key

// Finds the first entry of that key and changes nothing, so that threads may share the table.
void* shr_hash_lookup(const ShrHash* hash, ShrKey key);

// The same, but the table remembers the find for the three calls below it.
void* shr_hash_find(ShrHash* hash, ShrKey key);
void* shr_hash_find_next(ShrHash* hash);                // the next entry with the key found last
void* shr_hash_remove_found(ShrHash* hash);             // returns the entry; find_next then goes on behind it
bool shr_hash_remove(ShrHash* hash, const void* entry); // this very entry

uint32_t shr_hash_count(const ShrHash* hash);
// Calls `visit` for each entry until it returns false; the entry visited may be removed.
void shr_hash_for_each(ShrHash* hash, bool (*visit)(void* entry, void* data), void* data);

// --- Growable arrays -------------------------------------------------------------------------------------
// Elements move when the array grows. The record may be embedded in another one.

struct ShrArray {
    uint8_t* data;
    uint32_t count;
    uint32_t capacity;
    uint32_t growth;
    uint32_t element_size;
    ShrHeap* heap;
    ShrSubpool subpool;
};

constexpr uint32_t SHR_ARRAY_FULL = 0xFFFFFFFF;

void shr_array_init(ShrArray* array, ShrHeap* heap, ShrSubpool subpool, uint32_t growth,
                    uint32_t element_size);
void shr_array_clear(ShrArray* array); // frees the elements; the array can be used again
ShrArray* shr_array_create(ShrHeap* heap, ShrSubpool subpool, uint32_t growth, uint32_t element_size);
void shr_array_destroy(ShrArray* array); // one made by shr_array_create

uint32_t shr_array_append(ShrArray* array, const void* element); // its index, or SHR_ARRAY_FULL
[[nodiscard]] bool shr_array_store(ShrArray* array, uint32_t index,
                                   const void* element);   // grows with zeroed elements
void* shr_array_at(const ShrArray* array, uint32_t index); // null beyond the last element
void shr_array_remove(ShrArray* array, uint32_t index);
void* shr_array_take(ShrArray* array); // the elements, now the caller's; leaves the array empty

// Sorts an array by merging: stable, and bounded when `compare` contradicts itself. It gets the elements'
// addresses; they move only when all comparing is done. False, and nothing changed, without memory.
[[nodiscard]] bool shr_sort(void* elements, uint32_t count, uint32_t element_size, ShrCompare compare,
                            void* data);
