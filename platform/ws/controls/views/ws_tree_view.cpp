// The tree view's items, and the messages that reach them.
#include "ws/controls/common/ws_drop_down.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_tree_view_control.h"

namespace {

// Carries out the tree view's messages on a WsTreeModel and tells the parent window what happens.
// The parent window may insert, delete or select items during a notification, so methods hold
// handles across it and look their nodes up again. Deletion marks nodes as closed and then going,
// which insert_item, select and content_of respect. revision_ counts insertions and deletions for
// sorting, and changed() asks for a new layout that settle() brings about before rows are read.
constexpr int32_t MAX_INDENT = 1000;
constexpr WsSize CHECK_IMAGE = {16, 16};

const WsBuiltinClass tree_view_registration(WS_TREE_VIEW_CLASS, ws_control_proc<WsTreeView>, CS_DBLCLKS);

// The root is internal: with a depth of -1 it turns into 0, as null does, so callers see no item
// there.
WsTreeHandle handle_of(const WsTreeNode* node) {
    return node && node->depth >= 0 ? node->handle : 0;
}

} // namespace

bool WsTreeView::on_create(const WsCreation&) {
    tips_ = ws_create_window({.class_name = WS_TOOLTIP_CLASS,
                              .style = WS_POPUP | TTS_NOPREFIX,
                              .ex_style = WS_DROP_DOWN_EX_STYLE,
                              .parent = window()});
    if (has_style(TVS_CHECKBOXES))
        make_check_boxes();
    return true;
}

void WsTreeView::on_destroy() {
    // Must come before the deletion: each item's notification could insert new ones, and
    // insert_item refuses them once this is set.
    closing_ = true;
    delete_branch(TVI_ROOT);
    ws_destroy_window(tips_);
}

void WsTreeView::on_style_changed(uint32_t before) {
    // Only acts when the style is newly set. Taking it away leaves the items' state images as they
    // are.
    if (has_style(TVS_CHECKBOXES) && !(before & TVS_CHECKBOXES))
        make_check_boxes();
    changed();
}

// The list only gives the boxes their room and their numbers. They are painted anew each time, since their
// corners must blend with whatever lies behind them.
void WsTreeView::make_check_boxes() {
    if (!ws_image_list_count(state_images_)) {
        check_boxes_.reset(ws_create_image_list(CHECK_IMAGE));
        // Runs up to and including WS_ITEM_CHECKED, so that a state number is itself a valid index
        // and image 0 stands for none.
        for (int32_t image = 0; image <= WS_ITEM_CHECKED; ++image)
            ws_image_list_add(check_boxes_, WsSurface(CHECK_IMAGE, WS_CLEAR_PIXEL));
        state_images_ = check_boxes_;
    }
    for (Node* node = model_.root().first_child; node; node = node->following(true)) {
        // Items that already have a state image keep it, so setting the style again doesn't clear
        // any ticks.
        if (!ws_state_image_of(node->state))
            node->state |= ws_state_image_bits(WS_ITEM_UNCHECKED);
    }
}

std::optional<intptr_t> WsTreeView::on_message(const WsMessage& message) {
    const auto wparam = static_cast<uint32_t>(message.wparam);
    const intptr_t lparam = message.lparam;
    const auto item = static_cast<WsTreeHandle>(lparam);
    switch (message.number) {
    case TVM_INSERTITEM:
        return ws_take<WsTreeInsert>(lparam, [&](auto& given) { return insert_item(given); });
    case TVM_GETITEM: return ws_take<WsTreeItem>(lparam, [&](auto& wanted) { return get_item(wanted); });
    case TVM_SETITEM: return ws_take<WsTreeItem>(lparam, [&](auto& given) { return set_item(given); });
    case TVM_DELETEITEM: return delete_branch(item);
    case TVM_GETCOUNT: return model_.count();
    case TVM_GETNEXTITEM: return related(item, wparam);
    // An expansion asked for by message only notifies the parent window the first time the item
    // opens, as Telling::FirstExpansion has it.
    case TVM_EXPAND: return expand(item, wparam & TVE_TOGGLE, Telling::FirstExpansion);
    case TVM_SELECTITEM: return select_as(item, wparam);
    case TVM_ENSUREVISIBLE: return ensure_visible(item);
    case TVM_SORTCHILDRENCB: return ws_take<WsTreeSort>(lparam, [&](auto& how) { return sort(how, wparam); });
    case TVM_EDITLABEL: return edit_label(item);
    case TVM_GETEDITCONTROL: return editor();
    case TVM_GETTOOLTIPS: return tips_;
    case TVM_HITTEST:
        return ws_take<WsTreeHit>(lparam, [&](auto& hit) {
            // The test works in painted coordinates, so the point is converted for it and
            // converted back for the caller.
            hit.point = as_painted(hit.point);
            hit_test(hit);
            hit.point = as_told(hit.point);
            return hit.item;
        });
    case TVM_GETITEMHEIGHT: settle(); return extent_.unit.height;
    case TVM_GETITEMRECT: {
        WsRect* rect = ws_record<WsRect>(lparam);
        // On entry the rectangle's left holds the item's handle, so it is read before the result
        // overwrites it. wparam chooses between the label and the whole row.
        const std::optional<Parts> parts = rect ? parts_of(rect->left) : std::nullopt;
        if (parts)
            *rect = wparam ? parts->label : parts->row;
        return parts.has_value();
    }
    case TVM_GETINDENT: return indent_;
    case TVM_SETINDENT:
        indent_ = std::clamp(static_cast<int32_t>(wparam), MIN_INDENT, MAX_INDENT);
        changed();
        return true;
    case TVM_GETIMAGELIST: return wparam == TVSIL_STATE ? state_images_ : images_;
    case TVM_SETIMAGELIST: return set_images(wparam == TVSIL_STATE ? state_images_ : images_, lparam);
    case TVM_SETCLEAR: invalidate(); return std::exchange(is_clear_, wparam);
    case TVM_GETBKCOLOR: return back_color_;
    case TVM_GETTEXTCOLOR: return text_color_;
    case TVM_SETBKCOLOR: return set_color(back_color_, lparam);
    case TVM_SETTEXTCOLOR: return set_color(text_color_, lparam);
    }
    return WsItemView::on_message(message);
}

// --- Reading -----------------------------------------------------------------------------------------------

WsTreeItem WsTreeView::describe(WsTreeHandle item) {
    // Leaves text out of the mask, since get_item may have to ask the parent window for it through
    // content_of, which calls this method in turn. An unknown item, or 0, gives an empty record.
    WsTreeItem record = {
        .mask = TVIF_HANDLE | TVIF_STATE | TVIF_PARAM, .item = item, .state_mask = WS_ITEM_STATE_BITS};
    return get_item(record) ? record : WsTreeItem{};
}

intptr_t WsTreeView::notify_items(int32_t code, uint32_t action, WsTreeHandle old_item, WsTreeHandle new_item,
                                  WsPoint point) {
    WsTreeNotify record = {{}, action, describe(old_item), describe(new_item), as_told(point)};
    return notify(code, record);
}

// Takes what the node has and asks the parent window for the rest: text that isn't stored, and an
// image set to I_IMAGECALLBACK if there is an image list. After the notification the node isn't
// touched, because it may be gone.
WsTreeView::Content WsTreeView::content_of(WsTreeHandle item) {
    const Node* node = model_.find(item);
    if (!node)
        return {};
    const bool selected = node->state & TVIS_SELECTED;
    Content content = {node->text.value_or(u""), selected ? node->selected_image : node->image};
    const bool asks_image = content.image == I_IMAGECALLBACK && images_;
    const bool asks_text = !node->text;
    // An item whose deletion is being announced isn't asked about; its content stays as stored.
    if ((!asks_image && !asks_text) || node->going)
        return content;

    char16_t buffer[WS_ASKED_TEXT_UNITS] = {};
    WsTreeItemNotify record = {.item = describe(item)};
    record.item.mask = (asks_text ? TVIF_TEXT : 0) | (!asks_image ? 0
                                                      : selected  ? TVIF_SELECTEDIMAGE
                                                                  : TVIF_IMAGE);
    record.item.text = {buffer, WS_ASKED_TEXT_UNITS};
    notify(TVN_GETDISPINFO, record);
    // Ends the text even if the buffer was filled to its last unit.
    buffer[WS_ASKED_TEXT_UNITS - 1] = 0;
    if (asks_text)
        content.text = record.item.text.view();
    if (asks_image)
        content.image = selected ? record.item.selected_image : record.item.image;
    return content;
}

bool WsTreeView::get_item(WsTreeItem& into) {
    const Node* node = model_.find(into.item);
    if (!node)
        return false;
    if (into.mask & TVIF_STATE)
        into.state = node->state;
    if (into.mask & TVIF_PARAM)
        into.data = node->data;
    if (into.mask & TVIF_IMAGE)
        into.image = node->image;
    if (into.mask & TVIF_SELECTEDIMAGE)
        into.selected_image = node->selected_image;
    if (into.mask & TVIF_CHILDREN)
        into.children = node->has_children();
    // The text comes last, because content_of may notify the parent window and node may not
    // outlive that.
    if (into.mask & TVIF_TEXT)
        into.text.receive(node->text ? *node->text : content_of(into.item).text);
    return true;
}

// The first group of relations needs no item. For the others an unknown item gives 0, but
// TVGN_CHILD also takes 0 or TVI_ROOT and then gives the first item of the top level.
WsTreeHandle WsTreeView::related(WsTreeHandle item, uint32_t relation) {
    switch (relation) {
    case TVGN_ROOT: return handle_of(model_.root().first_child);
    case TVGN_CARET: return caret_;
    case TVGN_DROPHILITE: return drop_target_;
    // Settled first, so that offset and row height belong to the current layout: an offset of 60
    // with rows of 20 is row 3.
    case TVGN_FIRSTVISIBLE: settle(); return item_in_row(scroll_origin().y / extent_.unit.height);
    }
    const Node* node = relation == TVGN_CHILD ? model_.find_parent(item) : model_.find(item);
    if (!node)
        return 0;
    switch (relation) {
    case TVGN_NEXT: return handle_of(node->next);
    case TVGN_PREVIOUS: return handle_of(node->previous);
    case TVGN_PARENT: return handle_of(node->parent);
    case TVGN_CHILD: return handle_of(node->first_child);
    case TVGN_NEXTVISIBLE: return handle_of(node->next_visible());
    case TVGN_PREVIOUSVISIBLE: return handle_of(node->previous_visible());
    }
    return 0;
}

int32_t WsTreeView::depth_of(WsTreeHandle item) {
    const Node* node = model_.find(item);
    return node ? node->depth : -1;
}

// --- Coming and going --------------------------------------------------------------------------------------

WsTreeHandle WsTreeView::insert_item(const WsTreeInsert& from) {
    Node* parent = model_.find_parent(from.parent);
    // Refuses an unknown parent, and any insertion once the view is closing. While a deletion
    // runs, a branch that is about to go takes no new items either, or the deletion might never
    // come to an end.
    if (closing_ || !parent || (deletions_ && parent->is_in_closed_branch()))
        return 0;
    // A sibling counts only if it has the same parent. Anything else that is neither TVI_FIRST nor
    // TVI_SORT puts the item at the end.
    Node* after = from.after == TVI_FIRST ? nullptr : parent->last_child;
    if (Node* sibling = model_.find(from.after); sibling && sibling->parent == parent)
        after = sibling;
    Node& node = from.after == TVI_SORT ? model_.add_in_order(*parent, std::u16string(from.item.text.view()))
                                        : model_.add(*parent, after);
    // True only if the parent was expressly said to have no children. An unset claim stays unset,
    // and from here on the facts count.
    if (parent->claims_children == false)
        parent->claims_children.reset();
    WsTreeItem content = from.item;
    content.item = node.handle;
    // For TVI_SORT the text is already in the node. Setting the same text again returns early in
    // the model, so the steps for the next sorted insertion are kept.
    set_item(content);
    if (has_style(TVS_CHECKBOXES) && !ws_state_image_of(node.state))
        node.state |= ws_state_image_bits(WS_ITEM_UNCHECKED);
    ++revision_;
    return node.handle;
}

bool WsTreeView::set_item(const WsTreeItem& from) {
    Node* node = model_.find(from.item);
    if (!node)
        return false;
    if (from.mask & TVIF_TEXT)
        model_.set_text(*node, from.text.is_callback() ? std::nullopt
                                                       : std::optional(std::u16string(from.text.view())));
    if (from.mask & TVIF_STATE)
        node->state ^= (node->state ^ from.state) & from.state_mask & WS_ITEM_STATE_BITS;
    if (from.mask & TVIF_PARAM)
        node->data = from.data;
    if (from.mask & TVIF_IMAGE)
        node->image = from.image;
    if (from.mask & TVIF_SELECTEDIMAGE)
        node->selected_image = from.selected_image;
    if (from.mask & TVIF_CHILDREN)
        node->claims_children = from.children != 0;
    changed();
    return true;
}

// One that is going too would hand the selection back, if its events delete what is selected.
static const WsTreeNode* neighbour_that_stays(const WsTreeNode& node) {
    // Looks forward first, then backward, and passes over siblings that are closed. If none is
    // left the parent gets the selection, and for the top level that is the root, which handle_of
    // turns into no selection.
    for (auto way : {&WsTreeNode::next, &WsTreeNode::previous}) {
        const WsTreeNode* sibling = node.*way;
        while (sibling && sibling->is_closed)
            sibling = sibling->*way;
        if (sibling)
            return sibling;
    }
    return node.parent;
}

// Deletes a branch from its leaves up, one item per pass, because each notification can change the
// tree. Handle 0 or TVI_ROOT empties the whole tree. An item already being deleted gives false,
// which ends a nested call for the same one.
bool WsTreeView::delete_branch(WsTreeHandle item) {
    Node* top = model_.find_parent(item);
    if (!top || top->going)
        return false;
    // The root isn't marked, since it stays and may take new items.
    top->is_closed = top->depth >= 0;
    // The selection passes to a neighbour first, while the parent window can still read both items.
    if (const Node* caret = model_.find(caret_); caret && caret->is_within(*top) && top->depth >= 0)
        select(handle_of(neighbour_that_stays(*top)), TVC_UNKNOWN);

    // Whatever comes to the top level meanwhile stays there.
    Node* const branch = model_.find_parent(item);
    // The selection's notifications may have deleted the item already, and then the work is done.
    if (!branch)
        return true;
    // Marks the children that are there now. When the whole tree is emptied, this is what tells
    // them from items that arrive at the top level later.
    for (Node* child = branch->first_child; child; child = child->next)
        child->is_closed = true;
    // A counter and not a flag, because a notification can start another deletion inside this one.
    ++deletions_;
    const auto stays = [](const Node& node) {
        // Items that are going belong to a deletion further out, which will remove them itself.
        return node.going || (node.depth == 0 && !node.is_closed);
    };
    WsTreeHandle start = item;
    while ((top = model_.find_parent(item))) {
        // Resumes at the parent of the item just deleted, so the way down isn't walked from the
        // top each time. If that parent has gone meanwhile, it starts from the top.
        const Node* leaf = model_.find(start) ? model_.find(start) : top;
        for (const Node* child = leaf->first_child; child;) {
            if (!stays(*child))
                leaf = child;
            child = stays(*child) ? child->next : child->first_child;
        }
        // Reaching the root means that nothing is left to delete under it. A leaf that is already
        // going is left to the call that is announcing it.
        if (leaf->depth < 0 || leaf->going)
            break;
        // For A with children B and D, and C below B, the order is C, B, D, A: after C it resumes
        // at B, and after B at A. Once A is gone, the loop's lookup fails and ends it.
        start = leaf == top ? item : leaf->parent->handle;
        delete_one(leaf->handle);
    }
    --deletions_;
    return true;
}

// Marked as going before the notification, so that meanwhile the item can't be selected, asked for
// its text or deleted a second time. The node itself stays until afterwards, because the
// notification describes it.
void WsTreeView::delete_one(WsTreeHandle item) {
    model_.find(item)->going = true;
    ++revision_;
    if (edited_ == item)
        close_editor(false);
    notify_items(TVN_DELETEITEM, 0, item, 0);
    // Cleared after the notification, which may have moved these marks, so that neither keeps the
    // handle of a removed item.
    for (WsTreeHandle* mark : {&caret_, &drop_target_}) {
        if (*mark == item)
            *mark = 0;
    }
    if (Node* node = model_.find(item))
        model_.remove(*node);
    // Counted a second time, so that a sort begun during the notification also sees a change.
    ++revision_;
    changed();
}

// --- Opening and selecting ---------------------------------------------------------------------------------

bool WsTreeView::expand(WsTreeHandle item, uint32_t action, Telling telling) {
    Node* node = model_.find(item);
    if (!node || !action || !(node->has_children() || node->first_child))
        return false;
    const bool opens = action == TVE_TOGGLE ? !node->expanded() : action == TVE_EXPAND;
    if (opens == node->expanded())
        return opens;
    action = opens ? TVE_EXPAND : TVE_COLLAPSE;
    // Once TVIS_EXPANDEDONCE is set, Telling::FirstExpansion stays silent for that item; closing
    // it tells the parent window only under Telling::Always.
    const bool tells = telling == Telling::Always || (opens && !(node->state & TVIS_EXPANDEDONCE));
    if (tells && notify_items(TVN_ITEMEXPANDING, action, 0, item))
        return false;
    // The parent window can fill the item in during TVN_ITEMEXPANDING, or delete it, so it is
    // looked up anew.
    node = model_.find(item);
    if (!node)
        return false;
    changed();
    if (opens && !node->first_child) {
        node->claims_children.reset(); // The parent window has found nothing to put in.
        return false;
    }
    node->state = opens ? node->state | TVIS_EXPANDED | TVIS_EXPANDEDONCE : node->state & ~TVIS_EXPANDED;
    // The selection must not stay hidden in a closed branch, so it moves up to the item that
    // closes.
    if (const Node* caret = model_.find(caret_); !opens && caret && caret->is_within(*node))
        select(item, TVC_UNKNOWN);
    if (!opens)
        close_editor(true); // Its item may be out of sight now.
    // Selecting and closing the editor can both run the parent window's code, so the item may no
    // longer exist.
    if (tells && model_.find(item))
        notify_items(TVN_ITEMEXPANDED, action, 0, item);
    return true;
}

// Visits the branch depth first and takes the next node only after expanding the current one, so
// children put in during that expansion are opened too. It stops if the current item or the top
// one has gone.
void WsTreeView::expand_all(WsTreeHandle item) {
    const Node* node = model_.find_parent(item);
    while (node) {
        const WsTreeHandle current = node->handle;
        expand(current, TVE_EXPAND, Telling::FirstExpansion);
        const Node* top = model_.find_parent(item);
        node = model_.find_parent(current);
        node = top && node ? node->following(true, top) : nullptr;
    }
}

void WsTreeView::move_mark(WsTreeHandle& mark, WsTreeHandle item, uint32_t bit) {
    // The old mark is cleared before the new one is set, so marking the same item again leaves its
    // bit on. Item 0 only takes the mark away.
    if (Node* before = model_.find(std::exchange(mark, item)))
        before->state &= ~bit;
    if (Node* now = model_.find(item))
        now->state |= bit;
    invalidate();
}

// Item 0 selects nothing. A nonzero answer to TVN_SELCHANGING prevents the change, and
// selectable() is asked again after each step that can delete the item.
bool WsTreeView::select(WsTreeHandle item, uint32_t cause) {
    const auto selectable = [&] {
        return !item || (model_.find(item) && !model_.find(item)->going);
    };
    if (!selectable())
        return false;
    const bool differs = item != caret_;
    // Selecting the current item again notifies nobody, but still scrolls it into view.
    if (differs && (notify_items(TVN_SELCHANGING, cause, caret_, item) || !selectable()))
        return false;
    const WsTreeHandle before = caret_;
    move_mark(caret_, item, TVIS_SELECTED);
    if (cause != TVC_BYMOUSE) // Scrolling would put another item under the pointer, for the second press too.
        ensure_visible(item);
    if (differs && selectable())
        notify_items(TVN_SELCHANGED, cause, before, item);
    return true;
}

bool WsTreeView::select_as(WsTreeHandle item, uint32_t role) {
    if (item && !model_.find(item))
        return false;
    switch (role) {
    case TVGN_CARET: return select(item, TVC_UNKNOWN);
    case TVGN_DROPHILITE: move_mark(drop_target_, item, TVIS_DROPHILITED); return true;
    case TVGN_FIRSTVISIBLE: {
        // The row is only read after this, since an item in a closed branch has none and opening
        // moves the rows below.
        open_ancestors(item);
        const int32_t row = row_of(item);
        if (row >= 0)
            scroll_to({scroll_origin().x, row * extent_.unit.height});
        return row >= 0;
    }
    }
    return false;
}

// Collects the ancestors from the item upwards and opens them from the top down. It keeps handles
// because each expansion may notify the parent window.
void WsTreeView::open_ancestors(WsTreeHandle item) {
    std::vector<WsTreeHandle> ancestors;
    for (item = related(item, TVGN_PARENT); item; item = related(item, TVGN_PARENT))
        ancestors.push_back(item);
    for (auto ancestor = ancestors.rbegin(); ancestor != ancestors.rend(); ++ancestor)
        expand(*ancestor, TVE_EXPAND, Telling::FirstExpansion);
}

// Gives false if the item still has no row, for example because the parent window refused to open
// an ancestor.
bool WsTreeView::ensure_visible(WsTreeHandle item) {
    open_ancestors(item);
    const int32_t row = row_of(item);
    if (row >= 0)
        reveal(place_of_row(row));
    return row >= 0;
}

// --- Sorting -----------------------------------------------------------------------------------------------

bool WsTreeView::sort(const WsTreeSort& how, bool all_levels) {
    const Node* top = model_.find_parent(how.parent);
    if (!top || !how.compare)
        return false;
    const auto parents = all_levels ? WsTreeModel::branch(*top) : std::vector{top->handle};
    // Stops at the first parent whose children can't be sorted; those sorted before it keep their
    // new order.
    return std::ranges::all_of(parents, [&](WsTreeHandle parent) { return sort_children(parent, how); });
}

bool WsTreeView::sort_children(WsTreeHandle parent, const WsTreeSort& how) {
    Node* node = model_.find_parent(parent);
    std::vector<Node*> children;
    std::vector<uintptr_t> data;
    for (Node* child = node->first_child; child; child = child->next) {
        children.push_back(child);
        data.push_back(child->data);
    }
    // The comparison is the caller's code, and the node pointers collected above only hold while
    // no item goes. revision_ is passed along because it counts such changes. Without a result the
    // children stay as they were.
    const auto order = ws_sorted_order(data, how.compare, how.context, how.loose, revision_);
    if (!order)
        return false;
    std::vector<Node*> sorted;
    // The order lists old indexes: 2, 0, 1 puts the third child first.
    for (const int32_t old : *order)
        sorted.push_back(children[old]);
    model_.reorder(*node, sorted);
    changed();
    return true;
}

// --- Whole branches ----------------------------------------------------------------------------------------

int32_t shr_treeview_item_depth(WsWindow tree, WsTreeHandle item) {
    // A window that isn't a tree view gives -1, the same as an unknown item; the top level gives
    // 0.
    const auto view = WsControl::of<WsTreeView>(tree);
    return view ? view->depth_of(item) : -1;
}

void shr_treeview_expand_all(WsWindow tree, WsTreeHandle item) {
    if (const auto view = WsControl::of<WsTreeView>(tree))
        view->expand_all(item);
}

bool shr_treeview_sort(WsWindow tree, const WsTreeSort& sort) {
    // Sent as a message with true for all levels, so the whole branch below the given parent is
    // sorted.
    return ws_send(tree, TVM_SORTCHILDRENCB, true, ws_address(&sort));
}
