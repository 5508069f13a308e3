// The records of a tree's items, for the files of this folder. Scripts know an item by its handle, a small
// number that is used again when the item has gone. The control has it as the item's data.
#pragma once

#include "controls/views/fnitemdata.h"
#include "controls/views/fntreeview.h"

#include <map>
#include <set>

struct fn_tvitem {
    WsTreeHandle item = 0; // It is 0 while the handle is free.
    FN_ITEM_DATA data = {};
};

// The pictures of the items of one level that name none themselves. They count from 1, and 0 is none.
struct FN_LEVEL_PICTURES {
    int32_t picture = 0;
    int32_t selected = 0;
    int32_t state = 0;
    int32_t overlay = 0;
};

// It lies in the class extension. Records move and end: look one up again after every message.
struct FN_TREE_VIEW_ITEMS {
    std::vector<fn_tvitem> records;    // from handle 1 on
    std::vector<int32_t> free_handles; // The last one is given next.
    std::vector<FN_LEVEL_PICTURES> levels;
    std::set<WsTreeHandle> unsorted_parents;
    std::map<WsTreeHandle, WsLooseItems> in_order; // by sort type: the children of these, but for the loose
    enums::grsorttype sort_due = enums::grsorttype::unsorted; // for their children
    bool sorting = false;

    fn_tvitem* find(int64_t handle) {
        return handle >= 1 && handle <= std::ssize(records) && records[handle - 1].item ? &records[handle - 1]
                                                                                        : nullptr;
    }
};

WsTreeHandle FN_TreeViewHandleToItem(FN_CTLDATA& ctl, int32_t handle); // 0 when there is none
WsTreeHandle FN_TreeViewRelative(FN_CTLDATA& ctl, uint32_t relation, WsTreeHandle item = 0);
std::u16string FN_TreeViewLabel(FN_CTLDATA& ctl, WsTreeHandle item);

// An item that has changed may belong elsewhere. The next sort by the tree's sort type looks at it again.
// Call it after the change, before which the tree catches up with a sort that is due.
void FN_TreeViewLoosen(FN_CTLDATA& ctl, WsTreeHandle item);

// An item as a script describes it.
struct FN_TREE_VIEW_ENTRY {
    std::u16string label;
    int32_t image = I_IMAGECALLBACK;
    int32_t selected_image = I_IMAGECALLBACK;
    uint32_t state = 0;
    bool children = false;
    FN_ITEM_DATA data = {};

    WsTreeItem describe(WsTreeHandle item) const; // It borrows the label.
};

// The parent 0 is the top level. It gives the new item's handle, or -1.
int32_t FN_TreeViewInsert(FN_CTLDATA& ctl, WsTreeHandle parent, WsTreeHandle after, FN_TREE_VIEW_ENTRY entry);

// The item 0 stands for all. It is refused while the tree is being sorted.
bool FN_TreeViewDelete(FN_CTLDATA& ctl, WsTreeHandle item);

bool FN_TreeViewSetLevelPictures(FN_CTLDATA& ctl, int32_t level, const FN_LEVEL_PICTURES& pictures);

// False when a script has added items meanwhile, or the tree is being sorted already.
enum class FN_LEVELS { One, All };
bool FN_TreeViewSortChildren(FN_CTLDATA& ctl, WsTreeHandle parent, enums::grsorttype kind, FN_LEVELS levels);
