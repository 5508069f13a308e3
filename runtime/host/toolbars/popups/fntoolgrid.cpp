#include "host/toolbars/popups/fntoolgrid.h"

#include "ws/ws_screen.h"

namespace {

constexpr int32_t MARK_REACH = 2; // A cell may draw this far beyond its rectangle.

// A grid that would leave the work area ends where the item ends.
WsPoint corner_beside(const WsRect& item, FN_DROPSIDE side, WsSize size) {
    const WsRect room = ws_work_area_at(item);
    const int32_t x = item.left + size.width > room.right ? item.right - size.width : item.left;
    const int32_t y = item.top + size.height > room.bottom ? item.bottom - size.height : item.top;
    switch (side) {
    case FN_DROPSIDE::Left: return {item.left - size.width, y};
    case FN_DROPSIDE::Above: return {x, item.top - size.height};
    case FN_DROPSIDE::Right: return {item.right, y};
    default: return {x, item.bottom};
    }
}

} // namespace

// --- The pop-up --------------------------------------------------------------------------------------------

// Its creation parameter is its anchor, which keeps the focus.
class FN_TOOLGRID::Popup : public WsControl {
    bool on_create(const WsCreation& creation) override {
        if (creation.parameter)
            grid = of<FN_TOOLGRID>(static_cast<FN_TOOLGRID*>(creation.parameter)->window());
        return grid != nullptr;
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        if (grid && message.number >= WM_MOUSEFIRST && message.number <= WM_MOUSELAST)
            ws_send(grid->toolbar->tooltip, TTM_RELAYEVENT, 0, ws_address(&message));
        return std::nullopt;
    }

    void paint(WsPainter& painter) override {
        const std::optional<KXContempToolBar>& renderer = grid->toolbar->renderer;
        painter.fill(client_rect(), renderer ? FN_ResMapColor(renderer->back) : ws_color(COLOR_BTNFACE));
        for (size_t cell = 0; const WsRect& rect : grid->cells_) {
            if (painter.visible(rect.inset(-MARK_REACH)))
                grid->paint_cell(painter, cell, rect,
                                 {.disabled = !grid->is_enabled(cell),
                                  .hot = grid->hot_ == cell,
                                  .selected = grid->selected == cell});
            cell++;
        }
        painter.frame(client_rect(), ws_color(COLOR_BTNSHADOW));
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (const auto cell = grid->cell_at(event.point); cell && event.button == WsButton::Left) {
            ws_set_capture(window());
            grid->press(*cell);
        }
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        const std::optional<size_t> cell = grid->cell_at(event.point);
        if (!captured())
            grid->mark(grid->hot_, cell);
        else if (cell && cell != grid->selected)
            grid->press(*cell);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left || !captured())
            return;
        ws_release_capture();
        ws_post(grid->window(), WM_CLOSE);
        grid->on_release(grid->cell_at(event.point));
    }

    void on_hover(bool inside) override {
        if (!inside)
            grid->mark(grid->hot_, std::nullopt);
    }

    std::shared_ptr<FN_TOOLGRID> grid;
};

std::optional<size_t> FN_TOOLGRID::cell_at(WsPoint point) const {
    const size_t cell =
        std::ranges::find_if(cells_, [=](const WsRect& rect) { return rect.contains(point); }) -
        cells_.begin();
    return cell < cells_.size() && is_enabled(cell) ? std::optional(cell) : std::nullopt;
}

void FN_TOOLGRID::mark(std::optional<size_t>& which, std::optional<size_t> cell) {
    if (which == cell)
        return;
    for (const std::optional<size_t> changed : {std::exchange(which, cell), cell}) {
        if (changed && *changed < cells_.size())
            ws_invalidate(popup_, cells_[*changed].inset(-MARK_REACH));
    }
}

void FN_TOOLGRID::press(size_t cell) {
    mark(hot_, std::nullopt);
    mark(selected, cell);
    on_press(cell);
}

// --- The anchor --------------------------------------------------------------------------------------------

bool FN_TOOLGRID::take_source(const FN_DROPSOURCE& given) {
    source = given;
    toolbar = given.toolbar ? given.toolbar->shared_from_this() : nullptr;
    return toolbar != nullptr;
}

bool FN_TOOLGRID::open(const char16_t* popup_class, const Shape& shape,
                       std::span<const std::u16string> tips) {
    const auto count = static_cast<int32_t>(tips.size());
    const int32_t columns = shape.columns > 0 ? shape.columns : std::max(count, 1);
    const auto corner_of = [&](int32_t column, int32_t row) {
        return WsPoint{shape.margin + column * (shape.cell.width + shape.gap),
                       shape.margin + row * (shape.cell.height + shape.gap)};
    };
    for (int32_t cell = 0; cell < count; cell++)
        cells_.push_back(WsRect::at(corner_of(cell % columns, cell / columns), shape.cell));
    const WsPoint end = corner_of(columns, (count + columns - 1) / columns);
    const WsSize size = {end.x - shape.gap + shape.margin, end.y - shape.gap + shape.margin};

    // From now on the toolbar ends the grid when it releases an item.
    FN_ToolBarClosePopup(*toolbar);
    FN_ToolBarSetDropDown(*toolbar, window());
    focus_before_ = ws_focus();
    ws_show_window(window(), SW_SHOWNA); // No hidden window can have the focus.
    ws_set_focus(window());
    if (!focused())
        return false;
    popup_ = ws_create_window({.class_name = popup_class,
                               .parameter = this,
                               .style = WS_POPUP,
                               .ex_style = WS_EX_TOOLWINDOW | WS_EX_TOPMOST | WS_EX_NOACTIVATE,
                               .rect = WsRect::at(corner_beside(source.item_rect, source.side, size), size),
                               .parent = parent()});
    for (uint32_t cell = 0; popup_ && cell < tips.size(); cell++) {
        const WsToolInfo tool = {0, popup_, cell, cells_[cell], tips[cell].c_str()};
        if (!tips[cell].empty())
            ws_send(FN_ToolBarTipsControl(*toolbar), TTM_ADDTOOL, 0, ws_address(&tool));
    }
    ws_show_window(popup_, SW_SHOWNA);
    return popup_;
}

// An anchor that is told to close gives the focus back.
std::optional<intptr_t> FN_TOOLGRID::on_message(const WsMessage& message) {
    if (message.number != WM_CLOSE)
        return std::nullopt;
    if (!std::exchange(closing_, true)) {
        if (focused())
            ws_set_focus(focus_before_);
        ws_destroy_window(window());
    }
    return 0;
}

bool FN_TOOLGRID::on_key(const WsKeyEvent& event) {
    return event.key == VK_ESCAPE && ws_post(window(), WM_CLOSE);
}

void FN_TOOLGRID::on_focus(bool gained, WsWindow) {
    if (!gained && !std::exchange(closing_, true))
        ws_destroy_window(window());
}

void FN_TOOLGRID::on_destroy() {
    closing_ = true;
    if (!toolbar)
        return;
    if (toolbar->dropdown == window())
        FN_ToolBarSetDropDown(*toolbar, 0);
    for (uint32_t cell = 0; cell < cells_.size(); cell++) {
        const WsToolInfo tool = {0, popup_, cell};
        ws_send(toolbar->tooltip, TTM_DELTOOL, 0, ws_address(&tool));
    }
    ws_destroy_window(popup_);
}

intptr_t KXWellChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<FN_TOOLGRID::Popup>(window, number, wparam, lparam);
}

intptr_t KXCPaletteChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<FN_TOOLGRID::Popup>(window, number, wparam, lparam);
}

intptr_t KXButtonDDChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<FN_TOOLGRID::Popup>(window, number, wparam, lparam);
}

// --- The classes -------------------------------------------------------------------------------------------

void FN_GRIDCLASSES::add() const {
    ws_register_class({anchor, procedure, 0, CS_GLOBALCLASS});
    ws_register_class({popup, popup_procedure, 0, CS_GLOBALCLASS | CS_SAVEBITS});
}

void FN_GRIDCLASSES::remove() const {
    ws_unregister_class(anchor);
    ws_unregister_class(popup);
}

uint32_t FN_ColorCtlRegisterAll() {
    FN_WellRegister();
    FN_CPaletteRegister();
    FN_ButtonDDRegister();
    return 1;
}

uint32_t FN_ColorCtlUnregisterAll() {
    FN_ButtonDDUnregister();
    FN_CPaletteUnregister();
    FN_WellUnregister();
    return 0;
}
