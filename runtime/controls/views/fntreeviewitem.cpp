// The records of a tree's items, their order, and what the control's notifications do with them.
#include "controls/views/fntreeviewitem.h"

#include "host/descriptors/fnclassdata.h"
#include "host/events/fnfire.h"
#include "shr/text/shr_text.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

#include <unordered_map>

namespace {

using enum enums::grsorttype;

// --- Handles -----------------------------------------------------------------------------------------------

int32_t FN_TreeViewAllocHandle(FN_TREE_VIEW_ITEMS& items) {
    // A handle is the record's index plus 1, so 0 stays free to mean no item. With two records and
    // none free the new handle is 3. Handles given back are used again, the latest first.
    if (items.free_handles.empty()) {
        items.records.emplace_back();
        return static_cast<int32_t>(items.records.size());
    }
    const int32_t handle = items.free_handles.back();
    items.free_handles.pop_back();
    return handle;
}

void FN_TreeViewFreeHandle(FN_CTLDATA& ctl, int32_t handle) {
    auto& items = ctl.state<FN_TREE_VIEW_ITEMS>();
    items.free_handles.push_back(handle);
    // The record is emptied before its old data is released, so whoever looks it up meanwhile
    // finds no item in it. The handle must be one that is in use, since it isn't tested here.
    std::exchange(items.records[handle - 1], {}).data.release(ctl.context);
}

// A script's own messages can give an item any data.
int32_t handle_of(FN_CTLDATA& ctl, const WsTreeItem& item) {
    // The data counts as a handle if the record it leads to names this very item. If a script
    // gives another item the data 5, record 5 still names its own item, and the result is 0. This
    // keeps foreign data from freeing or changing a record.
    const fn_tvitem* record = ctl.state<FN_TREE_VIEW_ITEMS>().find(item.data);
    return record && record->item == item.item ? static_cast<int32_t>(item.data) : 0;
}

// --- Pictures ----------------------------------------------------------------------------------------------

void FN_TreeViewApplyLevelPictures(FN_CTLDATA& ctl, WsTreeHandle parent, FN_TREE_VIEW_ENTRY& entry) {
    const auto& levels = ctl.state<FN_TREE_VIEW_ITEMS>().levels;
    // Without a parent the item is at depth 0, and under a top item at depth 1. The depth is also
    // the index into the levels.
    const size_t depth = parent ? shr_treeview_item_depth(ctl.hwnd, parent) + 1 : 0;
    if (depth >= levels.size())
        return;
    const FN_LEVEL_PICTURES& level = levels[depth];
    // The pictures of the level fill in what the entry leaves open, and what it names itself
    // stays. A level picture of 4 becomes image 3, and one of 0 gives -1, the same value as
    // before.
    if (entry.image == I_IMAGECALLBACK)
        entry.image = level.picture - 1;
    if (entry.selected_image == I_IMAGECALLBACK)
        entry.selected_image = level.selected - 1;
    // A state image or overlay of 0 means that none was chosen, so the bits are still clear and
    // can simply be added.
    if (!ws_state_image_of(entry.state))
        entry.state |= ws_state_image_bits(level.state);
    if (!ws_overlay_of(entry.state))
        entry.state |= ws_overlay_bits(level.overlay);
}

// --- Order -------------------------------------------------------------------------------------------------

// The comparison of one sort. It reads each label once.
class Comparison {
public:
    // Made anew for each sort, so that labels changed since the last one are read again.
    Comparison(FN_CTLDATA& ctl, enums::grsorttype kind) : ctl_(ctl), kind_(kind) {}

    int32_t compare(int32_t first_handle, int32_t second_handle) {
        // The control hands over the data of two items, which are their handles. The records lead
        // from there to the items.
        const WsTreeHandle first = FN_TreeViewHandleToItem(ctl_, first_handle);
        const WsTreeHandle second = FN_TreeViewHandleToItem(ctl_, second_handle);
        switch (kind_) {
        case ascending: return shr_compare_lowered(label(first), label(second));
        // The arguments are exchanged rather than the result negated.
        case descending: return shr_compare_lowered(label(second), label(first));
        case userdefinedsort: {
            // The event gets the two items as the old and the new one of a notification, and its
            // value is used as the result: negative puts the first before the second.
            const WsTreeNotify notice = {.old_item = {.item = first}, .new_item = {.item = second}};
            return FN_CtlTriggerEvent(ctl_, events::kxm_tvnsort, 0, ws_address(&notice)).value;
        }
        default: return 0;
        }
    }

private:
    const char16_t* label(WsTreeHandle item) {
        // A sort asks for the same label many times, and reading it costs messages. The pointer
        // stays good while further labels come in, because an unordered_map leaves its elements
        // where they are. compare() depends on this, as it holds two at once.
        const auto [entry, is_new] = labels_.try_emplace(item);
        if (is_new)
            entry->second = FN_TreeViewLabel(ctl_, item);
        return entry->second.c_str();
    }

    FN_CTLDATA& ctl_;
    const enums::grsorttype kind_;
    std::unordered_map<WsTreeHandle, std::u16string> labels_;
};

// The control's callback. The context is the address of the Comparison in sort_now, which outlives
// the message.
int32_t FN_TreeViewCompare(uintptr_t first, uintptr_t second, uintptr_t comparison) {
    return reinterpret_cast<Comparison*>(comparison)
        ->compare(static_cast<int32_t>(first), static_cast<int32_t>(second));
}

// Both ways of sorting a tree end here. It gives false when a sort is already running, for
// instance when the comparing event asks for one, or when the control fails. With loose null all
// children are compared.
bool sort_now(FN_CTLDATA& ctl, WsTreeHandle parent, enums::grsorttype kind, FN_LEVELS levels,
              const WsLooseItems* loose = nullptr) {
    bool& sorting = ctl.state<FN_TREE_VIEW_ITEMS>().sorting;
    if (std::exchange(sorting, true))
        return false;
    Comparison comparison(ctl, kind);
    const WsTreeSort sort = {parent, FN_TreeViewCompare, reinterpret_cast<uintptr_t>(&comparison), loose};
    // The message orders the children of one parent, so going through the levels below is left to
    // the helper.
    const bool sorted = levels == FN_LEVELS::All ? shr_treeview_sort(ctl.hwnd, sort)
                                                 : ctl.send(TVM_SORTCHILDRENCB, false, &sort);
    sorting = false;
    return sorted;
}

// After the first time only what has come or changed since is compared with the others. A script may go on
// changing items meanwhile, so they are noted from the start.
void sort_by_type(FN_CTLDATA& ctl, WsTreeHandle parent, enums::grsorttype kind) {
    auto& in_order = ctl.state<FN_TREE_VIEW_ITEMS>().in_order;
    // The old set is taken out and an empty one put in before the sort, so FN_TreeViewLoosen can
    // note changes that the event makes meanwhile. The node keeps the old set alive until the end
    // of the function.
    const auto before = in_order.extract(parent);
    in_order.try_emplace(parent);
    // A parent not yet known has no set, and then all its children are compared. If the sort fails
    // the parent is forgotten, and its next sort is a full one too.
    if (!sort_now(ctl, parent, kind, FN_LEVELS::One, before ? &before.mapped() : nullptr))
        in_order.erase(parent);
}

void sort_if_due(FN_CTLDATA& ctl) {
    auto& items = ctl.state<FN_TREE_VIEW_ITEMS>();
    // While a sort is running, the parents stay noted for a later call.
    if (items.sorting || items.unsorted_parents.empty())
        return;
    // The set is emptied before the first sort. A call from within finds nothing due, and a parent
    // noted meanwhile goes into the new set without disturbing this loop.
    for (const WsTreeHandle parent : std::exchange(items.unsorted_parents, {}))
        sort_by_type(ctl, parent, items.sort_due);
}

void sort_soon(FN_CTLDATA& ctl, WsTreeHandle parent) {
    const enums::grsorttype kind = ctl.data<FN_TREE_DATA>().sort_type;
    auto& items = ctl.state<FN_TREE_VIEW_ITEMS>();
    // A sort by event isn't put off, but what waits from before is done first. A text sort just
    // notes the parent: 100 items inserted under one parent leave one entry, and so cost one sort.
    if (kind == userdefinedsort) {
        sort_if_due(ctl);
        sort_by_type(ctl, parent, kind);
    } else if (kind != unsorted) {
        items.sort_due = kind;
        items.unsorted_parents.insert(parent);
    }
}

} // namespace

// --- Items -------------------------------------------------------------------------------------------------

WsTreeItem FN_TREE_VIEW_ENTRY::describe(WsTreeHandle item) const {
    // The text points into this entry's label, so the entry must outlive the message. The item's
    // data isn't in the mask, so a change leaves the handle in place, and an insertion has to add
    // it.
    return {.mask = TVIF_TEXT | TVIF_IMAGE | TVIF_SELECTEDIMAGE | TVIF_STATE | TVIF_CHILDREN,
            .item = item,
            .state = state,
            .state_mask = FN_ALL_ITEM_STATES,
            .text = WsTextBuffer::to_set(label.c_str()),
            .image = image,
            .selected_image = selected_image,
            .children = children};
}

WsTreeHandle FN_TreeViewHandleToItem(FN_CTLDATA& ctl, int32_t handle) {
    const fn_tvitem* record = ctl.state<FN_TREE_VIEW_ITEMS>().find(handle);
    return record ? record->item : 0;
}

int32_t FN_TreeViewItemHandle(FN_CTLDATA& ctl, WsTreeHandle item) {
    WsTreeItem asked = {.mask = TVIF_PARAM, .item = item};
    // An item that the control doesn't know, 0 among them, fails the question and gives the handle
    // 0.
    return ctl.send(TVM_GETITEM, 0, &asked) ? handle_of(ctl, asked) : 0;
}

WsTreeHandle FN_TreeViewRelative(FN_CTLDATA& ctl, uint32_t relation, WsTreeHandle item) {
    // Siblings, children and visible items depend on the order, so a sort that was put off is done
    // first.
    sort_if_due(ctl);
    return static_cast<WsTreeHandle>(ctl.ask(TVM_GETNEXTITEM, relation, item));
}

std::u16string FN_TreeViewLabel(FN_CTLDATA& ctl, WsTreeHandle item) {
    // FN_ReadWholeText gets the reading as a function that takes the buffer. If the text can't be
    // read, the label is empty.
    const auto read = [&](WsTextBuffer buffer) {
        WsTreeItem asked = {.mask = TVIF_TEXT, .item = item, .text = buffer};
        return ctl.send(TVM_GETITEM, 0, &asked);
    };
    return FN_ReadWholeText(read).value_or(u"");
}

int32_t FN_TreeViewInsert(FN_CTLDATA& ctl, WsTreeHandle parent, WsTreeHandle after,
                          FN_TREE_VIEW_ENTRY entry) {
    const enums::grsorttype kind = ctl.data<FN_TREE_DATA>().sort_type;
    // The control's own sorted insertion would compare the item at once, in its own way. In a tree
    // that is sorted by text the common sort would repeat that work.
    if (after == TVI_SORT && (kind == ascending || kind == descending))
        after = TVI_LAST; // It is sorted with the others.
    // Behind a certain item, or at a sorted place, the position depends on the present order, so a
    // waiting sort goes first. The first and last places can do without, which is what lets a tree
    // be filled with a single sort.
    if (after != TVI_FIRST && after != TVI_LAST)
        sort_if_due(ctl);
    FN_TreeViewApplyLevelPictures(ctl, parent, entry);
    auto& items = ctl.state<FN_TREE_VIEW_ITEMS>();
    // The handle is needed before the item exists, since the item carries it as data from the
    // start. Until the record names the item, handle_of gives 0 for it.
    const int32_t handle = FN_TreeViewAllocHandle(items);
    items.records[handle - 1].data = std::move(entry.data);
    WsTreeInsert insert = {parent, after, entry.describe(0)};
    insert.item.mask |= TVIF_PARAM;
    insert.item.data = handle;
    const auto item = static_cast<WsTreeHandle>(ctl.send(TVM_INSERTITEM, 0, &insert));
    // An event may have destroyed the control during the message, and then its state must not be
    // touched.
    if (!ctl.alive())
        return -1;
    if (!item) {
        // The control has refused the item, so the handle and the data moved into the record are
        // given back.
        FN_TreeViewFreeHandle(ctl, handle);
        return -1;
    }
    // The record is reached by its index again, as notifications during the message may have made
    // the list grow and moved its records.
    items.records[handle - 1].item = item;
    // This goes before the sort, which would otherwise not know that the new item needs a place.
    FN_TreeViewLoosen(ctl, item);
    sort_soon(ctl, parent);
    if (entry.state & TVIS_DROPHILITED)
        ctl.send(TVM_SELECTITEM, TVGN_DROPHILITE, item);
    return handle;
}

bool FN_TreeViewDelete(FN_CTLDATA& ctl, WsTreeHandle item) {
    // An event that compares items could ask for this, and the sort still holds the items it is
    // ordering.
    return !ctl.state<FN_TREE_VIEW_ITEMS>().sorting && ctl.send(TVM_DELETEITEM, 0, item);
}

bool FN_TreeViewSetLevelPictures(FN_CTLDATA& ctl, int32_t level, const FN_LEVEL_PICTURES& pictures) {
    // The level counts from 1. A picture of 0 stands for none, so the least of the four may be 0
    // but not below.
    if (level < 1 || std::min({pictures.picture, pictures.selected, pictures.state, pictures.overlay}) < 0)
        return false;
    auto& items = ctl.state<FN_TREE_VIEW_ITEMS>();
    // The list grows but doesn't shrink. Setting level 3 first makes three entries, and levels 1
    // and 2 hold their defaults.
    items.levels.resize(std::max<size_t>(items.levels.size(), level));
    items.levels[level - 1] = pictures;

    WsTreeItem change = {.mask = TVIF_IMAGE | TVIF_SELECTEDIMAGE | TVIF_STATE,
                         .state = ws_overlay_bits(pictures.overlay) | ws_state_image_bits(pictures.state),
                         .state_mask = WS_OVERLAY_MASK | WS_STATE_IMAGE_MASK,
                         .image = pictures.picture - 1,
                         .selected_image = pictures.selected - 1};
    // Items that exist already get the pictures too, including those that were given their own.
    // Level 1 is depth 0.
    for (size_t index = 0; index < items.records.size(); ++index) {
        change.item = items.records[index].item;
        if (shr_treeview_item_depth(ctl.hwnd, change.item) == level - 1)
            ctl.send(TVM_SETITEM, 0, &change);
    }
    return true;
}

void FN_TreeViewLoosen(FN_CTLDATA& ctl, WsTreeHandle item) {
    auto& in_order = ctl.state<FN_TREE_VIEW_ITEMS>().in_order;
    // When no parent is known to be in order there is nothing to note, and filling such a tree is
    // spared the two questions below.
    if (in_order.empty())
        return;
    // The control is asked directly, because FN_TreeViewRelative would carry out the sort that is
    // being put off. A top item has the parent 0, under which sort_by_type keeps the top level as
    // well.
    const auto parent = static_cast<WsTreeHandle>(ctl.ask(TVM_GETNEXTITEM, TVGN_PARENT, item));
    const int32_t handle = FN_TreeViewItemHandle(ctl, item);
    // A parent that isn't known gets no entry, since its next sort compares all its children
    // anyway.
    if (const auto known = in_order.find(parent); known != in_order.end())
        known->second.insert(handle);
}

// --- Sorting -----------------------------------------------------------------------------------------------

bool FN_TreeViewSortChildren(FN_CTLDATA& ctl, WsTreeHandle parent, enums::grsorttype kind, FN_LEVELS levels) {
    // Done first, so that the waiting sort can't come later and undo this order. After that the
    // parents no longer count as ordered by sort type, and their next such sort is a full one.
    sort_if_due(ctl);
    ctl.state<FN_TREE_VIEW_ITEMS>().in_order.clear();
    return sort_now(ctl, parent, kind, levels);
}

void FN_TreeViewSort(FN_CTLDATA& ctl) {
    sort_if_due(ctl);
    ctl.state<FN_TREE_VIEW_ITEMS>().in_order.clear();
    // An unsorted tree keeps the order it has.
    if (const enums::grsorttype kind = ctl.data<FN_TREE_DATA>().sort_type; kind != unsorted)
        sort_now(ctl, TVI_ROOT, kind, FN_LEVELS::All);
}

void FN_TreeViewCatchUp(FN_CTLDATA& ctl, uint32_t message) {
    // An insertion is what the sort is put off for, and reading an item goes by its handle,
    // whatever the order. FN_TreeViewInsert itself does the sort first where the place depends on
    // it.
    if (message != TVM_INSERTITEM && message != TVM_GETITEM)
        sort_if_due(ctl);
}

// --- Notifications -----------------------------------------------------------------------------------------

int32_t FN_TreeViewHitTestAtCursor(FN_CTLDATA& ctl) {
    WsTreeHit hit = {ws_screen_to_client(ctl.hwnd, ws_message_position())};
    ctl.send(TVM_HITTEST, 0, &hit);
    // A miss leaves no item, and the result is the handle 0.
    return FN_TreeViewItemHandle(ctl, hit.item);
}

uint32_t FN_TreeViewItemExpanding(FN_CTLDATA& ctl, const WsTreeNotify& notice, uint32_t event) {
    using namespace events;
    const uint32_t state = notice.new_item.state;
    // A toggle says nothing about its direction, so the state decides: an item that is open is
    // about to close. The expanding event then becomes the collapsing one, and the other becomes
    // the collapsed one.
    if (notice.action == TVE_COLLAPSE || (notice.action == TVE_TOGGLE && state & TVIS_EXPANDED))
        return event == kxm_tvnitemexpanding ? kxm_tvnitemcollapsing : kxm_tvnitemcollapsed;
    // Before an item opens for the first time, a further event lets the script fill in its
    // children. It comes ahead of the expanding event, which the caller gets back unchanged.
    if (event == kxm_tvnitemexpanding && !(state & TVIS_EXPANDEDONCE)) {
        FN_ResetMessageResult(ctl.context);
        FN_CtlTriggerEvent(ctl, kxm_tvnitempopulate, notice.head.id, ws_address(&notice));
    }
    return event;
}

// Only items without a picture are asked about.
void FN_TreeViewGetDispInfo(WsTreeItemNotify& notice) {
    notice.item.image = notice.item.selected_image = I_IMAGENONE;
}

void FN_TreeViewKeyDown(FN_CTLDATA& ctl, uint32_t key) {
    if (key != VK_DELETE || !ctl.data<FN_TREE_DATA>().delete_items)
        return;
    // The key deletes the caret item, if there is one. During a sort FN_TreeViewDelete refuses.
    if (const WsTreeHandle item = FN_TreeViewRelative(ctl, TVGN_CARET))
        FN_TreeViewDelete(ctl, item);
}

void FN_TreeViewEndLabelEdit(FN_CTLDATA& ctl, const WsTreeItemNotify& notice) {
    const WsTreeItem change = {.mask = TVIF_TEXT, .item = notice.item.item, .text = notice.item.text};
    // The text is null when the edit was cancelled. Otherwise it is stored in the control, which
    // holds a tree's labels itself, and once that has worked the item is marked for the next sort.
    if (change.text.text && ctl.send(TVM_SETITEM, 0, &change))
        FN_TreeViewLoosen(ctl, change.item);
}

void FN_TreeViewDeleteItem(FN_CTLDATA& ctl, const WsTreeNotify& notice) {
    const WsTreeHandle item = notice.old_item.item;
    // A top item has no parent whose button would need a change.
    if (const WsTreeHandle parent = FN_TreeViewRelative(ctl, TVGN_PARENT, item)) {
        const bool has_siblings =
            FN_TreeViewRelative(ctl, TVGN_NEXT, item) || FN_TreeViewRelative(ctl, TVGN_PREVIOUS, item);
        const WsTreeItem change = {.mask = TVIF_CHILDREN, .item = parent, .children = has_siblings};
        ctl.send(TVM_SETITEM, 0, &change);
    }
    // The control may give the same value to a later item, which must not inherit this one's list
    // of ordered children.
    ctl.state<FN_TREE_VIEW_ITEMS>().in_order.erase(item);
    // An item with foreign data gives 0, and then no other item's record is freed.
    if (const int32_t handle = handle_of(ctl, notice.old_item))
        FN_TreeViewFreeHandle(ctl, handle);
}
