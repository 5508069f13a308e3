// The list view's class, for the three files that make it: items and messages, layout and painting, input.
#pragma once

#include "ws/controls/views/ws_header.h"
#include "ws/controls/views/ws_item_view.h"
#include "ws/controls/views/ws_list_view.h"

#include <deque>

class WsListView : public WsItemView {
    struct Cell {
        std::optional<std::u16string> text; // Without it, the parent is asked.
        int32_t image = WS_NO_IMAGE;
    };

    struct Item {
        uint64_t serial = 0; // It finds the item again after a notification.
        Cell label;
        std::vector<Cell> sub_items; // from column 1 on, as far as any was set
        uintptr_t data = 0;
        uint32_t state = 0;              // without focus and selection, which `selection_` keeps
        std::optional<WsPoint> position; // Without it, the item has the cell of its index.
        bool going = false;
    };

    // All are in the client area.
    struct Parts {
        WsRect whole;
        WsRect state_image;
        WsRect image;
        WsRect label; // the room for it
    };

    // --- Items and columns ---
    std::optional<intptr_t> on_message(const WsMessage& message) override;
    std::optional<intptr_t> on_item_message(const WsMessage& message);
    std::optional<intptr_t> on_place_message(const WsMessage& message);
    bool on_create(const WsCreation&) override;
    void on_destroy() override;
    void on_style_changed(uint32_t before) override;

    int32_t count() const { return static_cast<int32_t>(items_.size()); }
    bool exists(int32_t item) const { return item >= 0 && item < count(); }
    int32_t index_of(uint64_t serial, int32_t likely) const;
    uint32_t state_of(int32_t item) const;
    Cell cell_of(int32_t item, int32_t sub_item) const;
    std::u16string text_of(int32_t item, int32_t sub_item = 0) const;
    intptr_t notify_item(int32_t code, WsListNotify record) const;

    int32_t insert_item(const WsListItem& from);
    bool get_item(WsListItem& into) const;
    bool set_item(const WsListItem& from);
    bool set_state(int32_t item, uint32_t state, uint32_t mask);
    void set_all_states(uint32_t state, uint32_t mask);
    void unselect_others(int32_t item);
    bool delete_item(int32_t item);
    void delete_all();
    bool sort(const WsListSort& how);
    int32_t next_item(int32_t from, uint32_t flags);
    int32_t find_item(int32_t after, const WsListFind& what) const;
    void set_extended_style(uint32_t mask, uint32_t bits);

    int32_t insert_column(int32_t index, const WsListColumn& from);
    bool get_column(int32_t index, WsListColumn& into) const;
    bool set_column(int32_t index, const WsListColumn& from);
    bool set_column_width(int32_t index, int32_t width);
    bool delete_column(int32_t index);

    // --- Layout and painting ---
    uint32_t view() const { return style() & LVS_TYPEMASK; }
    bool shows_icons() const { return view() == LVS_ICON || view() == LVS_SMALLICON; }
    bool has_extended(uint32_t bits) const { return extended_ & bits; }
    bool full_rows() const { return view() == LVS_REPORT && has_extended(LVS_EX_FULLROWSELECT); }
    WsImageList images() const { return image_lists_[view() == LVS_ICON ? LVSIL_NORMAL : LVSIL_SMALL]; }
    WsSize state_image_size() const;
    int32_t header_height() const;
    int32_t widest_text(int32_t sub_item) const;
    int32_t label_indent() const;

    void lay_out() override;
    WsExtent extent() const override { return extent_; }
    WsRect viewport() const override;
    WsBarUse bar_use(WsBar bar) const override;
    void on_scrolled(WsPoint before) override;

    WsPoint grid_place(int32_t slot) const;
    WsRect item_rect(int32_t item) const;       // in the content
    WsRect place_to_reveal(int32_t item) const; // of a row only its beginning
    std::optional<WsRect> current_place() override;
    std::vector<int32_t> items_in(const WsRect& client) const;
    Parts parts_of(int32_t item) const;
    uint32_t label_format() const;
    WsRect label_box(const Parts& parts, std::u16string_view text) const;
    int32_t hit_test(WsListHit& hit) const;
    int32_t neighbour(int32_t item, WsDirection direction) const;
    bool set_position(int32_t item, WsPoint position);
    void forget_positions();
    void arrange();
    void invalidate_item(int32_t item);

    WsBrush background(WsDc dc) const override;
    void on_enable(bool) override { ws_invalidate(header_->window()); } // Its titles are grey too.
    void paint(WsPainter& painter) override;
    void paint_item(WsPainter& painter, int32_t item);
    void paint_sub_items(WsPainter& painter, int32_t item, const WsRect& row, WsColor color);
    void paint_grid(WsPainter& painter) const;

    // --- Input ---
    void choose(int32_t item, WsGesture gesture);
    void choose_by_key(int32_t item, WsGesture gesture);
    void select_exactly(const WsSelection& wanted);
    void toggle_check(int32_t item);
    int32_t item_for_key(uint32_t key) const;
    WsWindow edit_label(int32_t item);
    void set_hot(int32_t item);

    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t typed) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_hover(bool inside) override;
    void on_timer(uint32_t id) override;
    void on_click(const WsMouseEvent& press) override;
    void on_item_drag(const WsMouseEvent& press) override;
    void on_drag(WsPoint client) override;
    void on_drag_end() override;
    void on_capture_lost() override;
    void on_rename_due() override;
    void on_label_edited(const char16_t* text) override;
    std::optional<WsPoint> edited_place() override;

    std::deque<std::unique_ptr<Item>> items_; // Scripts delete from its head, too.
    uint64_t last_serial_ = 0;
    uint64_t revision_ = 0; // It counts the items that come and go, and the sorts.
    WsSelection selection_; // Its caret is the item with the focus.
    std::shared_ptr<WsHeader> header_;
    WsImageList image_lists_[LVSIL_STATE + 1] = {};
    uint32_t extended_ = 0;
    WsColor text_back_color_ = WS_NO_COLOR;
    bool shows_parent_ = false;
    bool closing_ = false;
    WsListBackground background_;
    WsSurface background_pixels_;

    WsExtent extent_;
    WsSize cell_ = {1, 1};
    int32_t cells_in_line_ = 1; // of a row, but in the list of a column
    bool any_positioned_ = false;

    struct Press {
        WsListHit hit;
        bool was_selected = false;
        bool was_alone_in_focus = false;
    } pressed_;
    WsPoint band_start_; // in the content, as is the band that selects what it touches
    WsRect band_;
    WsSelection before_band_;
    int32_t hot_ = -1;
    uint64_t edited_ = 0;
};
