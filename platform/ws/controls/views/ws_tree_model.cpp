#include "ws/controls/views/ws_tree_model.h"

bool WsTreeNode::is_within(const WsTreeNode& branch) const {
    const WsTreeNode* node = this;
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
    node.next = std::exchange(after ? after->next : node.parent->first_child, &node);
    (node.next ? node.next->previous : node.parent->last_child) = &node;
}

WsTreeNode& WsTreeModel::add(WsTreeNode& parent, WsTreeNode* after) {
    WsTreeNode& node = nodes_[next_handle_];
    node.handle = next_handle_++;
    node.parent = &parent;
    node.depth = parent.depth + 1;
    link(node, after);
    return node;
}

void WsTreeModel::remove(WsTreeNode& node) {
    (node.previous ? node.previous->next : node.parent->first_child) = node.next;
    (node.next ? node.next->previous : node.parent->last_child) = node.previous;
    for (const WsTreeHandle item : branch(node))
        nodes_.erase(item);
}

void WsTreeModel::reorder(WsTreeNode& parent, std::span<WsTreeNode* const> children) {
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
