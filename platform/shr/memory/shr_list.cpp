/*
 * Links nodes in both directions, each with the address of one element, and keeps a single cursor
 * in the list itself. Adding goes through insert_before, whatever the place. A walk starts with
 * shr_list_first or a null cursor and moves by shr_list_next. Since walks share the cursor, code
 * that starts one inside another must save and restore it.
 */
#include "shr/memory/shr_containers.h"

#include <utility>

ShrList* shr_list_create(ShrHeap* heap, ShrSubpool subpool) {
    auto* list = shr_new_record<ShrList>(heap, subpool);
    if (list) {
        // The other fields must come zeroed from shr_new_record: null links and a count of 0 are
        // an empty list.
        list->heap = heap;
        list->subpool = subpool;
    }
    return list;
}

void shr_list_destroy(ShrList* list) {
    if (!list)
        return;
    for (ShrListNode* node = list->first; node;) {
        // Read before the node is freed, since its memory is then open to reuse.
        ShrListNode* next = node->next;
        shr_subpool_free(list->heap, node);
        node = next;
    }
    shr_subpool_free(list->heap, list);
}

// Without a place the element goes to the end.
static bool insert_before(ShrList* list, ShrListNode* place, void* element) {
    auto* node = shr_new_record<ShrListNode>(list->heap, list->subpool);
    if (!node)
        return false;
    // The link that will lead back to the new node. The node copies the old neighbour from it
    // first, so it is set only after that.
    ShrListNode*& back_link = place ? place->previous : list->last;
    *node = {back_link, place, element};
    (node->previous ? node->previous->next : list->first) = node;
    back_link = node;
    ++list->count;
    return true;
}

bool shr_list_add(ShrList* list, void* element) {
    return insert_before(list, nullptr, element);
}

bool shr_list_add_first(ShrList* list, void* element) {
    // In an empty list `first` is null, and adding at the end is then the same.
    return insert_before(list, list->first, element);
}

bool shr_list_insert(ShrList* list, void* element) {
    return insert_before(list, list->cursor, element);
}

void* shr_list_current(ShrList* list) {
    return list->cursor ? list->cursor->element : nullptr;
}

void* shr_list_first(ShrList* list) {
    list->cursor = list->first;
    return shr_list_current(list);
}

void* shr_list_next(ShrList* list) {
    // After the end the cursor is null, so one more call starts over.
    list->cursor = list->cursor ? list->cursor->next : list->first;
    return shr_list_current(list);
}

void* shr_list_find(ShrList* list, const void* element) {
    // Compares addresses, not contents, and stops at the first match.
    list->cursor = list->first;
    while (list->cursor && list->cursor->element != element)
        list->cursor = list->cursor->next;
    return shr_list_current(list);
}

void* shr_list_remove_current(ShrList* list) {
    ShrListNode* node = list->cursor;
    if (!node)
        return nullptr;
    (node->previous ? node->previous->next : list->first) = node->next;
    (node->next ? node->next->previous : list->last) = node->previous;
    // Steps back so that shr_list_next reaches the successor. When the first node goes, the cursor
    // becomes null, which leads to the new first.
    list->cursor = node->previous;
    --list->count;
    void* element = node->element;
    shr_subpool_free(list->heap, node);
    return element;
}

void* shr_list_replace_current(ShrList* list, void* element) {
    // Without a cursor the new element is not stored.
    return list->cursor ? std::exchange(list->cursor->element, element) : nullptr;
}

uint32_t shr_list_count(const ShrList* list) {
    return list->count;
}

ShrListCursor shr_list_save_cursor(const ShrList* list) {
    return list->cursor;
}

void shr_list_restore_cursor(ShrList* list, ShrListCursor cursor) {
    // The node isn't checked and must still be in this list; null puts the cursor before the
    // first.
    list->cursor = cursor;
}
