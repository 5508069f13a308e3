// What scripts do with the items of a tree.
#include "controls/views/fntreeviewitem.h"
#include "host/descriptors/fnctlcall.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"

namespace {

using TreeItem = fields::treeviewitem;

// Where the handle 0 stands for the whole tree or for no item, one that has gone must not be taken for it.
std::optional<WsTreeHandle> item_or_none(FN_CTLDATA& tree, int32_t handle) {
    // The lookup gives 0 both for the handle 0 and for one without an item, so the handle itself
    // decides between them. 0 gives an optional holding 0, and a handle whose item has gone gives
    // nothing.
    const WsTreeHandle item = FN_TreeViewHandleToItem(tree, handle);
    return item || !handle ? std::optional(item) : std::nullopt;
}

// For functions whose one argument is a handle.
enum class Zero { Refused, Allowed };
// A handle whose item has gone fails in both modes. The handle 0 reaches the action as item 0
// where it is allowed, and the action must then know what to do with it.
uint32_t call_on_item(COB_THIS* ctx, Zero zero,
                      const std::function<bool(FN_CTLDATA&, WsTreeHandle)>& action) {
    return fn_call_control(ctx, [&](FN_CTLDATA& tree, int32_t handle) {
        const std::optional<WsTreeHandle> item = item_or_none(tree, handle);
        // The tests stand before the action, which runs for an accepted item only. Its own result
        // becomes the status.
        return fn_status(item && (*item || zero == Zero::Allowed) && action(tree, *item));
    });
}

// --- The script's structure --------------------------------------------------------------------------------

constexpr FN_STATE_FIELD TREE_ITEM_STATES[] = {
    {TVIS_FOCUSED, TreeItem::hasfocus},
    {TVIS_SELECTED, TreeItem::selected},
    {TVIS_BOLD, TreeItem::bold},
    {TVIS_CUT, TreeItem::cuthighlighted},
    {TVIS_DROPHILITED, TreeItem::drophighlighted},
    {TVIS_EXPANDED, TreeItem::expanded},
    {TVIS_EXPANDEDONCE, TreeItem::expandedonce},
};

// Pictures count from 1 in the structure and from 0 in the control, so 3 becomes 2. A 0 becomes
// -1, which is I_IMAGECALLBACK, and on insertion that lets the pictures of the level take its
// place. The entry holds the data, which the caller passes on or releases.
FN_TREE_VIEW_ENTRY FN_TreeViewItemFromObject(const FN_FIELDS& structure) {
    return {structure.text(TreeItem::label),
            structure.integer(TreeItem::pictureindex) - 1,
            structure.integer(TreeItem::selectedpictureindex) - 1,
            FN_ItemStateFromFields(structure, TREE_ITEM_STATES) |
                ws_overlay_bits(structure.integer(TreeItem::overlaypictureindex)) |
                ws_state_image_bits(structure.integer(TreeItem::statepictureindex)),
            structure.flag(TreeItem::children),
            {structure, TreeItem::data}};
}

int16_t FN_TreeViewItemToObject(FN_CTLDATA& tree, int32_t handle, FnNotNullRef variable) {
    WsTreeItem item = {.mask = TVIF_IMAGE | TVIF_SELECTEDIMAGE | TVIF_STATE | TVIF_CHILDREN,
                       .item = FN_TreeViewHandleToItem(tree, handle),
                       .state_mask = FN_ALL_ITEM_STATES};
    tree.send(TVM_GETITEM, 0, &item);
    // The selected item and the caret item are reported as focused, even if the control's state
    // lacks the bit.
    if (item.state & TVIS_SELECTED || item.item == FN_TreeViewRelative(tree, TVGN_CARET))
        item.state |= TVIS_FOCUSED;
    const std::u16string label = FN_TreeViewLabel(tree, item.item);
    // Looked up after the last message that could sort or change the tree, since a growing list of
    // records moves them in memory. A handle without a record fails here, before the script's
    // structure is touched.
    const fn_tvitem* record = tree.state<FN_TREE_VIEW_ITEMS>().find(handle);
    if (!record)
        return FN_FAILED;

    const FN_FIELDS structure = {tree.context, variable.value().as<OB_OBJECT*>()};
    FN_ItemStateToFields(structure, TREE_ITEM_STATES, item.state);
    structure.set_flag(TreeItem::children, item.children);
    structure.set_long(TreeItem::itemhandle, handle);
    // The depth of a top item is 0, and scripts see it as level 1.
    structure.set_integer(TreeItem::level, shr_treeview_item_depth(tree.hwnd, item.item) + 1);
    structure.set_text(TreeItem::label, label);
    // Image 2 is picture 3. The special values -1 and -2, for a callback and for no image, both
    // come out as 0.
    structure.set_integer(TreeItem::pictureindex, std::max(item.image + 1, 0));
    structure.set_integer(TreeItem::selectedpictureindex, std::max(item.selected_image + 1, 0));
    structure.set_integer(TreeItem::statepictureindex, ws_state_image_of(item.state));
    structure.set_integer(TreeItem::overlaypictureindex, ws_overlay_of(item.state));
    record->data.copy_to(structure, TreeItem::data);
    return fn_status(true);
}

// --- Items -------------------------------------------------------------------------------------------------

int16_t set_tree_item(FN_CTLDATA& tree, int32_t handle, OB_OBJECT* structure) {
    // The entry owns its data from here on, so each way out has to pass the release at the end.
    FN_TREE_VIEW_ENTRY entry = FN_TreeViewItemFromObject({tree.context, structure});
    bool done = false;
    if (fn_tvitem* record = tree.state<FN_TREE_VIEW_ITEMS>().find(handle)) {
        // The swap puts the new data into the record and leaves the old in the entry. The release
        // below thus drops the old data, or the new if the handle has no record.
        std::swap(record->data, entry.data);
        const WsTreeItem item = entry.describe(record->item);
        done = tree.send(TVM_SETITEM, 0, &item);
        // A changed label may belong elsewhere among its siblings, so the next sort by sort type
        // compares this item again.
        FN_TreeViewLoosen(tree, item.item);
        done = done &&
               (!(item.state & TVIS_DROPHILITED) || tree.send(TVM_SELECTITEM, TVGN_DROPHILITE, item.item));
    }
    std::move(entry.data).release(tree.context);
    return fn_status(done);
}

// It takes a label and a picture, or a structure.
int32_t insert(FN_CTLDATA& tree, int32_t parent_handle, WsTreeHandle after, FnValue what,
               std::optional<int16_t> picture) {
    // The parent 0 is the top level, but a parent that has gone is refused, or the item would turn
    // up there. An after of 0 means that its handle led to no item.
    const std::optional<WsTreeHandle> parent = item_or_none(tree, parent_handle);
    if (!parent || !after)
        return FN_FAILED;
    return FN_TreeViewInsert(
        tree, *parent, after,
        picture ? FN_TREE_VIEW_ENTRY{std::u16string(what.as<FnText>()), *picture - 1, *picture - 1}
                : FN_TreeViewItemFromObject({tree.context, what.as<OB_OBJECT*>()}));
}

// For the insertions whose place is fixed. The script passes the parent, then a label and a
// picture, or a structure.
uint32_t insert_at(COB_THIS* ctx, WsTreeHandle place) {
    return fn_call_control(
        ctx, [=](FN_CTLDATA& tree, int32_t parent, FnValue what, std::optional<int16_t> picture) {
            return insert(tree, parent, place, what, picture);
        });
}

int32_t find_item(FN_CTLDATA& tree, enums::treeviewnavigation navigation, int32_t handle) {
    const auto relation = static_cast<uint32_t>(navigation);
    // Some relations, such as the caret or the first visible item, need no item to start from, so
    // an unknown handle is not an error in general.
    const std::optional<WsTreeHandle> from = item_or_none(tree, handle);
    // From item 0 the control would give the first top item as the child. For a handle that has
    // gone that would be a wrong answer, so it fails instead.
    if (!from && relation == TVGN_CHILD)
        return FN_FAILED;
    const int32_t found = FN_TreeViewItemHandle(tree, FN_TreeViewRelative(tree, relation, from.value_or(0)));
    // Handles count from 1, so 0 means that nothing was found.
    return found ? found : FN_FAILED;
}

// The handle 0 is allowed: with no item, the caret or the drop highlight is taken away.
uint32_t select_as(COB_THIS* ctx, WsTreeRelation role) {
    return call_on_item(ctx, Zero::Allowed, [=](FN_CTLDATA& tree, WsTreeHandle item) {
        return tree.send(TVM_SELECTITEM, role, item);
    });
}

// --- Opening and closing -----------------------------------------------------------------------------------
// The control itself tells only of an item's first expansion by a script.

WsTreeItem with_state(FN_CTLDATA& tree, WsTreeHandle item) {
    // The data is asked for as well, so that whoever gets the notification can find the item's
    // handle.
    WsTreeItem asked = {.mask = TVIF_STATE | TVIF_PARAM, .item = item, .state_mask = FN_ALL_ITEM_STATES};
    tree.send(TVM_GETITEM, 0, &asked);
    return asked;
}

// Sends the parent the notification that the control would send itself, with the item's state as
// it is at that moment. The result is the parent's answer, and for TVN_ITEMEXPANDING anything but
// 0 refuses.
intptr_t tell_parent(FN_CTLDATA& tree, int32_t code, uint32_t action, WsTreeHandle item) {
    const WsTreeNotify notice = {.head = {tree.hwnd, ws_window_id(tree.hwnd), code},
                                 .action = action,
                                 .new_item = with_state(tree, item)};
    return ws_send(ws_parent(tree.hwnd), WM_NOTIFY, notice.head.id, ws_address(&notice));
}

// There are three cases. An open item counts as done and brings no event. A first expansion is
// left to the control, which sends both notifications. For a later one the control is silent, so
// they are sent here around the message.
bool expand(FN_CTLDATA& tree, WsTreeHandle item) {
    const uint32_t state = with_state(tree, item).state;
    if (state & TVIS_EXPANDED)
        return true;
    if (!(state & TVIS_EXPANDEDONCE))
        return tree.send(TVM_EXPAND, TVE_EXPAND, item);
    // The parent is asked first, and its refusal keeps the item closed. The second notification
    // goes out only when the control has really opened the item.
    if (tell_parent(tree, TVN_ITEMEXPANDING, TVE_EXPAND, item) || !tree.send(TVM_EXPAND, TVE_EXPAND, item))
        return false;
    tell_parent(tree, TVN_ITEMEXPANDED, TVE_EXPAND, item);
    return true;
}

// The events come afterwards, and so can't refuse.
bool collapse(FN_CTLDATA& tree, WsTreeHandle item) {
    // If the control doesn't collapse the item, no event comes.
    if (!tree.send(TVM_EXPAND, TVE_COLLAPSE, item))
        return false;
    tell_parent(tree, TVN_ITEMEXPANDING, TVE_COLLAPSE, item);
    tell_parent(tree, TVN_ITEMEXPANDED, TVE_COLLAPSE, item);
    return true;
}

} // namespace

uint32_t fnTVInsertItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& tree, int32_t parent, int32_t after, FnValue what,
                                   std::optional<int16_t> picture) {
        // An after of 0, or one whose item has gone, gives item 0 here, which insert() refuses.
        return insert(tree, parent, FN_TreeViewHandleToItem(tree, after), what, picture);
    });
}

uint32_t fnTVInsertItemFirst(COB_THIS* ctx, uint32_t) {
    return insert_at(ctx, TVI_FIRST);
}

uint32_t fnTVInsertItemLast(COB_THIS* ctx, uint32_t) {
    return insert_at(ctx, TVI_LAST);
}

uint32_t fnTVInsertItemSort(COB_THIS* ctx, uint32_t) {
    // In a tree that is sorted by text FN_TreeViewInsert turns this place into the last and leaves
    // the order to the common sort.
    return insert_at(ctx, TVI_SORT);
}

uint32_t fnTVDeleteItem(COB_THIS* ctx, uint32_t) {
    // The handle 0 stands for the whole tree and empties it. This is why a handle whose item has
    // gone must not arrive as 0.
    return call_on_item(ctx, Zero::Allowed, FN_TreeViewDelete);
}

uint32_t fnTVGetItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, FN_TreeViewItemToObject);
}

uint32_t fnTVSetItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_tree_item);
}

uint32_t fnTVFindItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, find_item);
}

uint32_t fnTVGetItemAtPointer(COB_THIS* ctx, uint32_t) {
    // The call has no arguments to unpack, so the control is fetched directly. Without one the
    // result is -1, while a pointer that is over no item gives 0.
    const FN_CTLREF tree = FN_ActObjFromInstance(ctx, ctx->curr_instance);
    return fn_return(ctx, tree ? FN_TreeViewHitTestAtCursor(*tree) : -1);
}

uint32_t fnTVEditLabel(COB_THIS* ctx, uint32_t) {
    return call_on_item(ctx, Zero::Refused, [](FN_CTLDATA& tree, WsTreeHandle item) {
        // The control begins a label edit only while it has the focus.
        ws_set_focus(tree.hwnd);
        return tree.send(TVM_EDITLABEL, 0, item);
    });
}

uint32_t fnTVSelectItem(COB_THIS* ctx, uint32_t) {
    return select_as(ctx, TVGN_CARET);
}

uint32_t fnTVSetDropHighlight(COB_THIS* ctx, uint32_t) {
    return select_as(ctx, TVGN_DROPHILITE);
}

uint32_t fnTVSetFirstVisible(COB_THIS* ctx, uint32_t) {
    return select_as(ctx, TVGN_FIRSTVISIBLE);
}

uint32_t fnTVExpandItem(COB_THIS* ctx, uint32_t) {
    return call_on_item(ctx, Zero::Refused, expand);
}

uint32_t fnTVCollapseItem(COB_THIS* ctx, uint32_t) {
    return call_on_item(ctx, Zero::Refused, collapse);
}

uint32_t fnTVExpandAll(COB_THIS* ctx, uint32_t) {
    return call_on_item(ctx, Zero::Refused, [](FN_CTLDATA& tree, WsTreeHandle item) {
        // The expansion works on the window, so a sort that was put off is done before the items
        // are shown.
        FN_TreeViewCatchUp(tree, TVM_EXPAND);
        shr_treeview_expand_all(tree.hwnd, item);
        return true;
    });
}

uint32_t fnTVSetLevelPictures(COB_THIS* ctx, uint32_t) {
    // The level and the pictures count from 1. A picture of 0 stands for none, and a negative one
    // or a level below 1 makes the call fail.
    return fn_call_control(ctx, [](FN_CTLDATA& tree, int16_t level, int16_t picture, int16_t selected,
                                   int16_t state, int16_t overlay) {
        return fn_status(FN_TreeViewSetLevelPictures(tree, level, {picture, selected, state, overlay}));
    });
}

uint32_t fnTVSort(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& tree, int32_t handle, enums::grsorttype kind) {
        // The handle 0 sorts the top items among themselves, while one whose item has gone is
        // refused.
        const std::optional<WsTreeHandle> parent = item_or_none(tree, handle);
        return fn_status(parent && FN_TreeViewSortChildren(tree, *parent, kind, FN_LEVELS::One));
    });
}

uint32_t fnTVSortAll(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& tree, int32_t handle, enums::grsorttype kind) {
        // Unlike fnTVSort, this refuses the handle 0 as well: the sort through all levels needs an
        // item to start below.
        const WsTreeHandle top = FN_TreeViewHandleToItem(tree, handle);
        return fn_status(top && FN_TreeViewSortChildren(tree, top, kind, FN_LEVELS::All));
    });
}
