// The row of titles over a list view's report. It keeps the columns; the user sizes them at their right
// edges, clicks them, and drags them into another order.
#pragma once

#include "ws/ws_control.h"

#include <functional>

constexpr char16_t WS_HEADER_CLASS[] = u"SysHeader32";

struct WsColumn {
    std::u16string title;
    int32_t width = 0;
    uint32_t alignment = DT_LEFT;
};

class WsHeader : public WsControl {
public:
    static constexpr int32_t PADDING = 6; // on either side of a column's text

    // The view sets what its header may do, and whom it tells.
    bool clickable = true;
    bool reorderable = false;
    std::function<void(int32_t column)> on_title_click;
    std::function<void(int32_t column)> on_edge_double_click;
    std::function<void()> on_change;

    int32_t count() const { return static_cast<int32_t>(columns_.size()); }
    WsColumn* column(int32_t index) { return index >= 0 && index < count() ? &columns_[index] : nullptr; }
    void insert(int32_t index);
    void remove(int32_t index);
    void set_width(int32_t index, int32_t width);
    void set_offset(int32_t offset); // how far the view has scrolled

    // The column's place in a row whose left edge is that of the first column. It is empty for no column.
    WsRect cell(int32_t index, const WsRect& row) const;
    int32_t total_width() const;

private:
    enum class Drag { None, Pressing, Sizing, Moving };

    WsRect title_rect(int32_t index) const { return cell(index, client_rect().moved({-offset_, 0})); }
    int32_t title_at(WsPoint point) const;
    int32_t edge_at(WsPoint point) const;
    void move_column(int32_t index, int32_t onto);

    void paint(WsPainter& painter) override;
    WsCursor cursor_at(WsPoint point) const override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_hover(bool) override { invalidate(); }
    void on_capture_lost() override;

    std::vector<WsColumn> columns_;
    std::vector<int32_t> order_; // the columns from left to right
    int32_t offset_ = 0;
    int32_t hot_ = -1;
    int32_t held_ = -1;
    int32_t grip_x_ = 0; // where the drag began, less the column's width when it is sized
    Drag drag_ = Drag::None;
};
