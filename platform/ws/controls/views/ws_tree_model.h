// The items of a tree view and their links. Nothing here knows a window, and nothing recurses, since a tree
// may be of any depth.
#pragma once

#include "ws/controls/views/ws_tree_view.h"

#include <map>
#include <unordered_map>

struct WsTreeNode {
    WsTreeHandle handle = TVI_ROOT;
    WsTreeNode* parent = nullptr;
    WsTreeNode* first_child = nullptr;
    WsTreeNode* last_child = nullptr;
    WsTreeNode* previous = nullptr;
    WsTreeNode* next = nullptr;
    int32_t depth = -1; // The top level has 0.
    int32_t row = -1;   // as of the last layout that showed it

    std::optional<std::u16string> text = u""; // Without it, the parent window is asked.
    int32_t image = I_IMAGENONE;
    int32_t selected_image = I_IMAGENONE;
    uint32_t state = 0;
    uintptr_t data = 0;
    std::optional<bool> claims_children; // It overrules the facts.
    bool going = false;                  // Its parent window is being told that it goes.
    bool is_closed = false;              // It will go with all that is below it, so nothing comes into it.

    bool has_children() const { return claims_children.value_or(first_child != nullptr); }
    bool expanded() const { return state & TVIS_EXPANDED; }
    bool is_within(const WsTreeNode& branch) const; // That includes the branch itself.
    bool is_in_closed_branch() const;

    // The next node depth first; null at the end of `branch`, or of the tree.
    WsTreeNode* following(bool into_children, const WsTreeNode* branch = nullptr) const;
    WsTreeNode* next_visible() const { return following(expanded()); }
    WsTreeNode* previous_visible() const;
};

class WsTreeModel {
public:
    WsTreeNode& root() { return root_; }
    size_t count() const { return nodes_.size(); }

    WsTreeNode* find(WsTreeHandle item);
    WsTreeNode* find_parent(WsTreeHandle item) { return !item || item == TVI_ROOT ? &root_ : find(item); }

    WsTreeNode& add(WsTreeNode& parent, WsTreeNode* after); // With null it becomes the first child.
    // Adds it behind the last child whose text isn't greater, without regard to case.
    WsTreeNode& add_in_order(WsTreeNode& parent, const std::u16string& text);
    void set_text(WsTreeNode& node, std::optional<std::u16string> text);
    void remove(WsTreeNode& node); // What is still below it goes too.
    void reorder(WsTreeNode& parent, std::span<WsTreeNode* const> children);

    static std::vector<WsTreeHandle> branch(const WsTreeNode& top); // Parents come before their children.

private:
    static constexpr WsTreeHandle FIRST_HANDLE = 0x10000000;

    struct ComesBefore {
        bool operator()(const std::u16string& a, const std::u16string& b) const;
    };
    // The children whose text is less than all that follow them. The last one that isn't greater than a text
    // is always among them.
    using Steps = std::map<std::u16string, WsTreeNode*, ComesBefore>;

    static void link(WsTreeNode& node, WsTreeNode* after);
    static Steps steps_among(const WsTreeNode& parent);
    WsTreeNode& make(WsTreeNode& parent, WsTreeNode* after);

    WsTreeNode root_;
    std::unordered_map<WsTreeHandle, WsTreeNode> nodes_;
    WsTreeHandle next_handle_ = FIRST_HANDLE;

    // Of the parents whose last change was a child that came in order. They are only reckoned for the second
    // one in a row.
    std::unordered_map<WsTreeHandle, Steps> steps_;
};
