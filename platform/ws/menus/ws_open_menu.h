// One menu while it is open: a window's bar, or a pop-up in a window of its own. Points are on the screen.
#pragma once

#include "ws/menus/ws_menu_layout.h"

// Where a pop-up is wanted: beside a rectangle, or on its other side when the screen ends there.
struct WsMenuAnchor {
    WsRect rect;
    WsDirection side = WsDirection::Down;
    uint32_t alignment = 0; // TPM_... bits
};

class WsOpenMenu {
public:
    explicit WsOpenMenu(WsWindow bar_window);
    WsOpenMenu(WsMenu menu, WsWindow owner, const WsMenuAnchor& anchor, int32_t position_in_parent);
    WsOpenMenu(const WsOpenMenu&) = delete;
    ~WsOpenMenu();

    bool is_bar() const { return !anchor_; }
    const WsMenuLayout& layout() const { return *layout_; }
    int32_t position_in_parent() const { return position_in_parent_; }

    WsRect rect() const;
    WsRect item_rect(int32_t position) const;
    std::optional<int32_t> item_at(WsPoint point) const { return layout_->item_at(point - rect().origin()); }

    std::optional<int32_t> selected() const { return selected_; }
    std::optional<WsMenuItem> selected_item() const;
    void select(std::optional<int32_t> position);

    // The next item in that direction that is no separator, going round at the ends.
    std::optional<int32_t> neighbour(std::optional<int32_t> from, int32_t step) const;

    // Takes over what has changed in the menu. False when it is gone, or no longer the window's bar.
    [[nodiscard]] bool refresh();

    void hide() const;

private:
    void show();

    WsWindow window_ = 0;
    std::optional<WsMenuAnchor> anchor_;
    WsSharedMenuLayout layout_;
    int32_t position_in_parent_ = 0;
    std::optional<int32_t> selected_;
};
