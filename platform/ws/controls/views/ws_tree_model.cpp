/*
 * Keeps the nodes in a map by handle and links them to parents, children and siblings by pointers,
 * which stay valid because an unordered_map doesn't move its elements. Each change goes through
 * link or remove, which keep both directions and the parent's first and last child in step.
 * Changes that may break the sorted insertion's shortcut, steps_, drop the parent's entry.
 */
#include "ws/controls/views/ws_tree_model.h"

#include "shr/text/shr_text.h"

bool WsTreeNode::is_within(const WsTreeNode& branch) const {
    const WsTreeNode* node = this;
    // The root has depth -1, less than any other, so the climb ends before parent could be null.
    while (node->depth > branch.depth)
        node = node->parent;
    return node == &branch;
}

bool WsTreeNode::is_in_closed_branch() const {
    const WsTreeNode* node = this;
    while (node && !node->is_closed)
        node = node->parent;
    return node;
}

WsTreeNode* WsTreeNode::following(bool into_children, const WsTreeNode* branch) const {
    if (into_children && first_child)
        return first_child;
    // Climbs to the nearest ancestor that has a next sibling, and stops at branch before its own
    // siblings are tried.
    for (const WsTreeNode* node = this; node && node != branch; node = node->parent) {
        if (node->next)
            return node->next;
    }
    return nullptr;
}

WsTreeNode* WsTreeNode::previous_visible() const {
    if (!previous)
        return depth > 0 ? parent : nullptr;
    WsTreeNode* node = previous;
    // The row above is the last one shown in the previous sibling's branch, so this goes down
    // through open last children.
    while (node->expanded() && node->last_child)
        node = node->last_child;
    return node;
}

WsTreeNode* WsTreeModel::find(WsTreeHandle item) {
    const auto found = nodes_.find(item);
    return found == nodes_.end() ? nullptr : &found->second;
}

void WsTreeModel::link(WsTreeNode& node, WsTreeNode* after) {
    node.previous = after;
    // The exchange puts the node in and yields the one that used to be there. node.parent must
    // already be set.
    node.next = std::exchange(after ? after->next : node.parent->first_child, &node);
    (node.next ? node.next->previous : node.parent->last_child) = &node;
}

WsTreeNode& WsTreeModel::make(WsTreeNode& parent, WsTreeNode* after) {
    WsTreeNode& node = nodes_[next_handle_];
    node.handle = next_handle_++;
    node.parent = &parent;
    node.depth = parent.depth + 1;
    link(node, after);
    return node;
}

WsTreeNode& WsTreeModel::add(WsTreeNode& parent, WsTreeNode* after) {
    steps_.erase(parent.handle);
    return make(parent, after);
}

bool WsTreeModel::ComesBefore::operator()(const std::u16string& a, const std::u16string& b) const {
    return shr_compare_lowered(a.c_str(), b.c_str()) < 0;
}

WsTreeModel::Steps WsTreeModel::steps_among(const WsTreeNode& parent) {
    Steps steps;
    for (WsTreeNode* child = parent.last_child; child; child = child->previous) {
        const std::u16string text = child->text.value_or(u"");
        // Going backwards through b, a, d, c keeps c and a. A new "b" then goes behind a, and a
        // new "d" behind c.
        if (steps.empty() || ComesBefore()(text, steps.begin()->first))
            steps.emplace_hint(steps.begin(), text, child);
    }
    return steps;
}

WsTreeNode& WsTreeModel::add_in_order(WsTreeNode& parent, const std::u16string& text) {
    const auto [kept, is_first] = steps_.try_emplace(parent.handle);
    Steps& steps = kept->second;
    WsTreeNode* after = parent.last_child;
    if (is_first) {
        // The first ordered child is placed by a plain search from the end. The empty entry it
        // leaves makes the next one build the steps.
        while (after && ComesBefore()(text, after->text.value_or(u"")))
            after = after->previous;
    } else {
        if (steps.empty())
            steps = steps_among(parent);
        const auto greater = steps.upper_bound(text);
        after = greater == steps.begin() ? nullptr : std::prev(greater)->second;
    }
    WsTreeNode& node = make(parent, after);
    node.text = text;
    if (!is_first)
        steps.insert_or_assign(text, &node);
    return node;
}

void WsTreeModel::set_text(WsTreeNode& node, std::optional<std::u16string> text) {
    if (node.text == text)
        return;
    steps_.erase(node.parent->handle);
    node.text = std::move(text);
}

void WsTreeModel::remove(WsTreeNode& node) {
    (node.previous ? node.previous->next : node.parent->first_child) = node.next;
    (node.next ? node.next->previous : node.parent->last_child) = node.previous;
    steps_.erase(node.parent->handle);
    // The handles are collected before anything is erased, since the walk needs the links. The
    // first pass already destroys node itself.
    for (const WsTreeHandle item : branch(node)) {
        steps_.erase(item);
        nodes_.erase(item);
    }
}

// The span must hold each of the parent's children once; one left out would stay in the map
// without being linked.
void WsTreeModel::reorder(WsTreeNode& parent, std::span<WsTreeNode* const> children) {
    steps_.erase(parent.handle);
    parent.first_child = parent.last_child = nullptr;
    for (WsTreeNode* child : children)
        link(*child, parent.last_child);
}

std::vector<WsTreeHandle> WsTreeModel::branch(const WsTreeNode& top) {
    std::vector<WsTreeHandle> items;
    for (const WsTreeNode* node = &top; node; node = node->following(true, &top))
        items.push_back(node->handle);
    return items;
}
