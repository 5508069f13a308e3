// The control behind the class "listbox", and the base of a combo box's list.
#pragma once

#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/common/ws_selection.h"
#include "ws/controls/common/ws_tab_stops.h"
#include "ws/controls/lists/ws_list_box.h"

// The items in their order. Only small numbers move when one is inserted, so a long list sorts quickly.
class WsListItems {
public:
    struct Item {
        std::u16string text = {};
        uintptr_t data = 0;
    };

    int32_t count() const { return static_cast<int32_t>(order_.size()); }
    bool has(int32_t index) const { return index >= 0 && index < count(); }
    Item& operator[](int32_t index) { return slots_[order_[index]]; }
    const Item& operator[](int32_t index) const { return slots_[order_[index]]; }

    void insert(int32_t index, Item item);
    Item take(int32_t index);

private:
    std::vector<Item> slots_;
    std::vector<uint32_t> free_slots_;
    std::vector<uint32_t> order_;
};

class WsListControl : public WsScrolledControl {
public:
    static constexpr int32_t TEXT_INDENT = 4;
    static int32_t row_height(WsFont font); // of a list that draws its items itself

    const WsListItems& items() const { return items_; }
    int32_t selected() const { return selection_.first(); }
    int32_t item_height() const { return item_height_; }
    bool owner_drawn() const { return has_style(LBS_OWNERDRAWFIXED); }

    // The item that a key or a typed character leads to from the caret.
    std::optional<int32_t> item_for_key(uint32_t key) const;
    std::optional<int32_t> item_for_char(char16_t typed);

    void ask_owner_to_draw(WsDc dc, int32_t item, const WsRect& rect, uint32_t state) const;

protected:
    // The control in whose name the list speaks to that control's parent.
    virtual WsWindow speaker() const { return window(); }
    WsBrush background(WsDc dc) const override { return ask_colors(dc, WM_CTLCOLORLISTBOX); }
    virtual WsLook item_look(int32_t item) const;

    std::optional<int32_t> item_at(WsPoint client) const;
    int32_t hot_item() const { return hot_; }
    void set_hot_item(int32_t item);

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    bool on_create(const WsCreation& creation) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_hover(bool inside) override;

private:
    // Items
    bool has_strings() const { return !owner_drawn() || has_style(LBS_HASSTRINGS); }
    uint32_t item_type() const { return speaker() == window() ? ODT_LISTBOX : ODT_COMBOBOX; }
    template <class Record>
    intptr_t tell_owner(uint32_t message, const Record& record) const {
        return ws_send(ws_parent(speaker()), message, ws_window_id(speaker()), ws_address(&record));
    }
    WsListItems::Item item_from(intptr_t lparam) const;
    int32_t sorted_place(const WsListItems::Item& item) const;
    int32_t insert(int32_t index, WsListItems::Item item);
    void report_deleted(int32_t index, uintptr_t data) const;
    int32_t remove(int32_t index);
    void remove_all();
    int32_t find(int32_t after, intptr_t wanted, WsMatch match) const;
    intptr_t copy_text(int32_t index, intptr_t buffer) const;
    void content_changed();
    void on_destroy() override;

    // Selection
    WsSelectMode mode() const;
    std::optional<intptr_t> on_selection_message(const WsMessage& message);
    int32_t select_only(int32_t item);
    int32_t set_selected(int32_t item, bool selected);
    void choose(int32_t item, WsGesture gesture);
    void report(uint32_t code) const;

    // Input
    uint32_t wanted_keys() const override { return DLGC_WANTARROWS | DLGC_WANTCHARS; }
    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t unit) override;
    void on_drag(WsPoint point) override;
    void on_drag_end() override;
    void on_focus(bool gained, WsWindow other) override;

    // Looks
    WsExtent extent() const override;
    WsBarUse bar_use(WsBar bar) const override;
    bool begins_at_right() const override { return has_ex_style(WS_EX_RIGHT | WS_EX_LAYOUTRTL); }
    WsRect item_rect(int32_t item) const; // in the content
    void reveal_item(int32_t item);
    void on_scrolled(WsPoint) override { hot_ = -1; }
    void on_style_changed(uint32_t before) override;
    void on_font_changed() override;
    void paint(WsPainter& painter) override;
    void paint_item(const WsPainter& painter, int32_t item) const;

    WsListItems items_;
    WsSelection selection_;
    WsTypeAhead type_ahead_;
    WsTabStops tab_stops_;
    uint32_t bars_ = 0; // WS_HSCROLL and WS_VSCROLL as they are wanted; the style says which are shown
    int32_t item_height_ = 1;
    int32_t content_width_ = 0;
    int32_t hot_ = -1;
};
