// The grid: what shows an object in its control, and lets people work in it.
//
// The object's notices may run no script, but a scroll bar that comes or an editor that takes the focus can.
// So a notice only marks what is out of date. `settle` catches up: after and before each input, and else by a
// posted message. A thousand changes by a script thus cost one.
#pragma once

#include "rbe/grid/rbe_editor.h"
#include "rbe/grid/rbe_look.h"
#include "ws/controls/common/ws_scrolled_control.h"

namespace rbe {

// What lies at a point.
struct Hit {
    std::optional<Band> band = {};
    int32_t row = 0; // In a group's line it is the first.
    RbColumn item = 0;
    WsRect rect = {}; // of the item
    bool is_title = false;
    bool is_button = false;
    bool is_fold_sign = false;

    bool is_in_row() const { return band == Band{}; }
    int32_t event_row() const { return is_in_row() ? row : 0; }
    RbColumn event_item() const { return item ? item : NO_ITEM; }
};

class Grid final : public View, public WsScrolledControl {
public:
    explicit Grid(Object& object);

    static Grid* of(Object& object) { return static_cast<Grid*>(object.view.get()); } // null without a view

    void set_bars(uint32_t style);
    Hit hit_at(WsPoint point) const;
    WsRect chart_rect(RbColumn chart) const;
    bool has_editor();

private:
    // The parts of the client area, from the top down. Only the rows scroll both ways.
    struct Areas {
        WsRect head, titles, rows, foot, charts;
    };
    enum class Reveal { Nothing, Row, Cell };

    // --- Following the object (rbe_grid.cpp) ---------------------------------------------------------------

    void rows_changed(const RowChange& change) override;
    void definition_changed() override;
    void groups_changed() override;
    void cursor_moved() override;
    void uncover_cursor() override;
    void edit_changed() override;
    std::optional<intptr_t> message(const WsMessage& message) override;
    std::optional<intptr_t> own_message(const WsMessage& message);

    void unsettle(Reveal reveal = Reveal::Nothing);
    void settle();
    void reveal_cursor(Reveal what);
    void settle_editor();
    void update_editor(const Item& field);
    void place_editor();
    void focus_moved(WsWindow to);

    const Columns& columns() const;
    const Lines& lines() const;
    Areas areas() const;
    std::vector<Place> chart_places(const WsRect& area) const;
    WsRect cursor_rect() const;        // It is empty while the current row is hidden.
    const Item* current_field() const; // null unless there is a cell that can be edited

    WsExtent extent() const override;
    WsRect viewport() const override { return areas().rows; }
    WsBarUse bar_use(WsBar bar) const override;
    void on_scroll(WsBar bar, uintptr_t wparam) override;
    void on_scrolled(WsPoint before) override;
    void on_resize(WsSize size) override;
    void on_focus(bool gained, WsWindow other) override;
    void on_destroy() override { list_.close(); }
    void paint(WsPainter& painter) override;

    // --- Keys and editing (rbe_keys.cpp) -------------------------------------------------------------------
    // Those that give a truth tell whether the key is used up.

    int32_t scroll(RbScroll how, int32_t row) override;
    bool is_free_to_go();
    bool go_to(int32_t row, RbColumn column = 0); // With 0 the column stays.
    int32_t turn_page(int32_t direction);
    void go_to_end(uint32_t message);
    void finish_typing() override;
    bool has_typed_choice() const override { return list_.typed().has_value(); }
    bool key_down(const WsMessage& message);
    bool alt_key_down(uint32_t key);
    bool list_key(const WsMessage& message);
    bool is_for_editor(uint32_t key) const;
    bool move_by_key(uint32_t key);
    void step_down(int32_t direction);
    void step_across(int32_t direction);
    bool tab(int32_t direction);
    bool leave(RbEvent event);
    bool enter();
    bool character(const WsMessage& message);
    bool mnemonic(char16_t character);

    void typed(const Text& text);
    void close_list(); // keeping what has been typed into it
    void take(std::optional<Text> stored);
    void choose(std::optional<Text> stored); // and accepts it
    bool press_drop_button();                // false when the cell has none
    void drop_down();
    void choose_day();

    // --- The mouse (rbe_mouse.cpp) -------------------------------------------------------------------------

    int32_t report(RbEvent event, WsPoint point, const Hit& hit);
    const Place* edge_at(WsPoint point) const;
    Spot button_at(WsPoint point) const;
    WsPoint before_scrolling(WsPoint point) const;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_hover(bool inside) override;
    void on_capture_lost() override;
    WsCursor cursor_at(WsPoint point) const override;
    void press(const WsMouseEvent& event, const Hit& hit, bool had_list);
    void press_cell(const WsMouseEvent& event, const Hit& hit, bool had_list);
    void begin_sizing(const Place& column, WsPoint point);
    void on_drag(WsPoint point) override;
    void click_button(Spot spot);
    bool show_edit_menu(const WsMessage& message);

    Object& object_;
    mutable std::optional<Columns> columns_;
    mutable std::optional<Lines> lines_;
    uint32_t bars_; // WS_HSCROLL and WS_VSCROLL as they are wanted; the style says which are shown
    WsSize outer_size_;

    bool is_settled_ = true;
    bool is_posted_ = false;
    Reveal reveal_ = Reveal::Nothing;
    bool has_focus_ = false; // It or its editor has.

    CellEditor editor_;
    ChoiceList list_;
    RowMark edited_row_; // The editor and the list were opened for this row and this column.
    RbColumn edited_column_ = 0;
    char16_t mnemonic_ = 0;

    struct Press {
        WsPoint point, origin; // where it was, and what was scrolled to then
    };
    Press press_; // the last one that wasn't the second of a double click
    Spot hot_, pressed_;
    RbColumn sized_ = 0;      // the column whose edge is being dragged
    int32_t sizing_base_ = 0; // Its width is the pointer's x less this.
};

} // namespace rbe
