// The tree view's class, for the two files that make it: items and messages, and what the user sees and does.
// Items are held by handle across every notification, and looked up again after it.
#pragma once

#include "ws/controls/views/ws_item_view.h"
#include "ws/controls/views/ws_tree_model.h"

class WsTreeView : public WsItemView {
public:
    int32_t depth_of(WsTreeHandle item);
    void expand_all(WsTreeHandle item);

private:
    using Node = WsTreeNode;
    enum class Telling { FirstExpansion, Always };

    // All are in the client area.
    struct Parts {
        WsRect row;
        WsRect button;
        WsRect state_image;
        WsRect image;
        WsRect label;
    };

    // What a row shows, with all that the parent had to be asked for.
    struct Content {
        std::u16string text;
        int32_t image = I_IMAGENONE;
    };

    // --- Items ---
    std::optional<intptr_t> on_message(const WsMessage& message) override;
    bool on_create(const WsCreation&) override;
    void on_destroy() override;
    void on_style_changed(uint32_t before) override;

    WsTreeItem describe(WsTreeHandle item);
    intptr_t notify_items(int32_t code, uint32_t action, WsTreeHandle old_item, WsTreeHandle new_item,
                          WsPoint point = {});
    Content content_of(WsTreeHandle item);
    WsTreeHandle related(WsTreeHandle item, uint32_t relation);
    WsTreeHandle insert_item(const WsTreeInsert& from);
    bool get_item(WsTreeItem& into);
    bool set_item(const WsTreeItem& from);
    bool delete_branch(WsTreeHandle item);
    void delete_one(WsTreeHandle item);
    bool expand(WsTreeHandle item, uint32_t action, Telling telling);
    bool select(WsTreeHandle item, uint32_t cause);
    bool select_as(WsTreeHandle item, uint32_t role);
    void move_mark(WsTreeHandle& mark, WsTreeHandle item, uint32_t bit);
    void open_ancestors(WsTreeHandle item);
    bool ensure_visible(WsTreeHandle item);
    bool sort(const WsTreeSort& how, bool all_levels);
    bool sort_children(WsTreeHandle parent, const WsTreeSort& how);
    void make_check_boxes();

    // --- Layout and painting ---
    void lay_out() override;
    WsRect place_of_row(int32_t row) const;
    std::optional<WsRect> current_place() override;
    WsExtent extent() const override { return extent_; }
    void on_scrolled(WsPoint before) override;
    int32_t row_of(WsTreeHandle item); // -1 when it isn't shown
    WsTreeHandle item_in_row(int32_t row) const;
    int32_t content_left(const Node& node) const;
    int32_t top_of(const Node& node) const { return node.row * extent_.unit.height - scroll_origin().y; }
    Parts parts_of(const Node& node, const Content& content) const;
    std::optional<Parts> parts_of(WsTreeHandle item);
    WsTreeHandle hit_test(WsTreeHit& hit);
    void invalidate_item(WsTreeHandle item);
    WsBrush background(WsDc dc) const override;
    void paint(WsPainter& painter) override;
    void paint_item(WsPainter& painter, WsTreeHandle item);
    void paint_lines(WsPainter& painter, const Node& node, const Parts& parts, bool has_button) const;

    // --- Input ---
    void choose(WsTreeHandle item, uint32_t cause);
    void toggle_check(WsTreeHandle item);
    void set_hot(WsTreeHandle item);
    WsWindow edit_label(WsTreeHandle item);
    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t typed) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_hover(bool inside) override;
    void on_click(const WsMouseEvent& press) override;
    void on_item_drag(const WsMouseEvent& press) override;
    void on_rename_due() override { edit_label(caret_); }
    void on_label_edited(const char16_t* text) override;
    std::optional<WsPoint> edited_place() override;

    static constexpr int32_t MIN_INDENT = 18;

    WsTreeModel model_;
    int32_t deletions_ = 0; // that are in progress
    uint64_t revision_ = 0; // It counts the items that come and go.
    WsTreeHandle caret_ = 0;
    WsTreeHandle drop_target_ = 0;
    WsTreeHandle hot_ = 0;
    WsTreeHandle edited_ = 0;
    WsTreeHandle pressed_ = 0;
    bool click_renames_ = false;
    bool closing_ = false;

    WsImageList images_ = 0;
    WsImageList state_images_ = 0;
    WsOwned check_boxes_;
    WsWindow tips_ = 0;

    std::vector<WsTreeHandle> rows_;
    WsExtent extent_;
    int32_t indent_ = MIN_INDENT;
    bool is_clear_ = false;
};
