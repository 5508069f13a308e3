// The records of a list view's items, for the files of this folder. Items and columns count from 0.
#pragma once

#include "controls/views/fnitemdata.h"
#include "controls/views/fnlistview.h"

#include <unordered_map>

// An item's texts are one string, with a tab between its fields. Field n is what column n shows.
class FN_COLUMN_TEXTS {
public:
    FN_COLUMN_TEXTS(std::u16string label, int32_t columns); // Tabs in the label fill further columns.

    int32_t count() const;
    std::u16string_view field(int32_t index) const;  // It is empty when there is no such field.
    const char16_t* from_field(int32_t index) const; // the same, with all that follows it

    bool replace(int32_t index, std::u16string text); // A tab in the text becomes a blank.
    void set_label(std::u16string_view label);        // Tabs in it fill further columns; the others stay.
    void insert_field(int32_t index);
    void remove_field(int32_t index);
    void keep_label() { joined_.resize(field(0).size()); }

private:
    size_t start_of(int32_t index) const;

    std::u16string joined_;
};

struct fn_lvitem {
    FN_COLUMN_TEXTS texts;
    FN_ITEM_DATA data = {};
};

// It lies in the class extension. The control has an item's key as its data, and so whatever a script's own
// messages put there leads to no record. A record ends only with its item's LVN_DELETEITEM: look it up again
// after every message.
struct FN_LIST_VIEW_ITEMS {
    std::unordered_map<uintptr_t, fn_lvitem> records;
    uintptr_t last_key = 0;
    uintptr_t arriving = 0; // This item is being inserted, and no sort that was put off may move it.
    enums::grsorttype sort_due = enums::grsorttype::unsorted;
    std::optional<WsLooseItems> in_order; // All but these are, by sort type.
    bool sorting = false;

    // An item that has come or changed may belong elsewhere. The next sort by sort type looks at it again.
    void loosen(uintptr_t key) {
        if (in_order && key)
            in_order->insert(key);
    }

    fn_lvitem* find(uintptr_t key) {
        const auto found = records.find(key);
        return found == records.end() ? nullptr : &found->second;
    }
};

// The key of an item, and nothing when there is no such item.
std::optional<uintptr_t> FN_ListViewItemKey(FN_CTLDATA& ctl, int32_t item);
fn_lvitem* FN_ListViewItem(FN_CTLDATA& ctl, int32_t item);

int32_t FN_ListViewColumnCount(FN_CTLDATA& ctl);
int32_t FN_ListViewNextItem(FN_CTLDATA& ctl, int32_t after, uint32_t flags);

// An item as a script describes it.
struct FN_LIST_VIEW_ENTRY {
    std::u16string label;
    int32_t image = WS_NO_IMAGE;
    uint32_t state = 0;
    WsPoint position = {};
    FN_ITEM_DATA data = {};
};

// It gives the item's index, or -1, and doesn't sort.
int32_t FN_ListViewInsert(FN_CTLDATA& ctl, int32_t index, FN_LIST_VIEW_ENTRY entry);

// Both are false when the items have kept their order, since the view is being sorted already or has gone. A
// script may add and delete items while its event orders them: the new ones end up behind the others.
bool FN_ListViewTextSort(FN_CTLDATA& ctl, enums::grsorttype kind, int32_t column);
bool FN_ListViewUserSort(FN_CTLDATA& ctl, int32_t column);

// The comparisons of the two. They take the items and the order that each of them hands over.
KX_API int32_t FN_ListViewCompare(uintptr_t first, uintptr_t second, uintptr_t context);
KX_API int FN_ListViewCompare2(const void* first, const void* second, void* context);

void FN_ListViewSortSoon(FN_CTLDATA& ctl); // by its sort type
void FN_ListViewSortIfDue(FN_CTLDATA& ctl);
