/*
 * Keeps one open menu on the screen, either a window's own bar or a pop-up for which it creates
 * and destroys a window. An empty anchor marks the bar, and selection and clean-up branch on that:
 * the bar's selection shows as a pressed part of the window's frame, a pop-up's through a control
 * that paints the shared layout. Changes to the menu come in through refresh, which puts a changed
 * pop-up in place again.
 */
#include "ws/menus/ws_open_menu.h"

#include "ws/frame/ws_frame_state.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/ws_control.h"
#include "ws/ws_screen.h"

namespace {

constexpr char16_t POPUP_CLASS[] = u"menupopup";

// It only shows; the input goes to the menu's owner, who has the capture.
class Popup final : public WsControl {
public:
    WsSharedMenuLayout layout;
    std::optional<int32_t> selected;

private:
    void paint(WsPainter& painter) override {
        // The copy keeps this layout alive until painting ends, and it is null until show() has
        // handed one over.
        if (const WsSharedMenuLayout held = layout)
            ws_paint_popup_menu(*held, painter, selected);
    }
};

const WsBuiltinClass registration(POPUP_CLASS, ws_control_proc<Popup>, CS_SAVEBITS);

WsRect place(const WsMenuAnchor& anchor, WsSize size) {
    const WsRect screen = ws_work_area_at(anchor.rect);
    const WsRect& beside = anchor.rect;
    WsPoint at = beside.origin();
    if (anchor.side == WsDirection::Down) {
        const bool fits_above = beside.top - size.height >= screen.top;
        const bool fits_below = beside.bottom + size.height <= screen.bottom;
        // Above needs room there, and either no room below or the caller's wish. With a screen
        // from 0 to 900, an anchor from 700 to 720 and a height of 300, below would end at 1020,
        // so the top goes to 400. Without room on either side it goes below, and the last line
        // moves it in.
        const bool above = fits_above && (!fits_below || anchor.alignment & TPM_BOTTOMALIGN);
        at.y = above ? beside.top - size.height : beside.bottom;
        if (anchor.alignment & TPM_RIGHTALIGN)
            at.x = beside.right - size.width;
        else if (anchor.alignment & TPM_CENTERALIGN)
            at.x -= size.width / 2;
    } else {
        const bool fits_left = beside.left - size.width >= screen.left;
        const bool fits_right = beside.right + size.width <= screen.right;
        const bool left = fits_left && (!fits_right || anchor.side == WsDirection::Left);
        at.x = left ? beside.left - size.width : beside.right;
    }
    return WsRect::at(at, size).moved_into(screen);
}

} // namespace

WsOpenMenu::WsOpenMenu(WsWindow bar_window) : window_(bar_window), layout_(ws_bar_layout(bar_window)) {}

WsOpenMenu::WsOpenMenu(WsMenu menu, WsWindow owner, const WsMenuAnchor& anchor, int32_t position_in_parent)
    : anchor_(anchor), layout_(ws_popup_layout(menu, owner, anchor.rect)),
      position_in_parent_(position_in_parent) {
    // It is created without WS_VISIBLE, so nothing appears before show() has set layout and place.
    // WS_EX_NOACTIVATE also gives it the display's Passive role, in which it never gets the keys.
    window_ = ws_create_window({.class_name = POPUP_CLASS,
                                .style = WS_POPUP,
                                .ex_style = WS_EX_NOACTIVATE | WS_EX_TOPMOST | WS_EX_TOOLWINDOW,
                                .parent = owner});
    show();
}

WsOpenMenu::~WsOpenMenu() {
    // The bar's window isn't ours to destroy, so only its pressed part is reset.
    if (is_bar())
        hide();
    else
        ws_destroy_window(window_);
}

void WsOpenMenu::show() {
    if (const auto popup = WsControl::of<Popup>(window_))
        popup->layout = layout_;
    ws_set_window_pos(window_, WS_TO_TOP, place(*anchor_, layout_->size), SWP_NOACTIVATE | SWP_SHOWWINDOW);
    ws_invalidate(window_);
}

void WsOpenMenu::hide() const {
    if (is_bar())
        ws_set_pressed_part(window_, {});
    else
        ws_show_window(window_, SW_HIDE);
}

WsRect WsOpenMenu::rect() const {
    return is_bar() ? ws_bar_screen_rect(window_) : ws_window_rect(window_);
}

WsRect WsOpenMenu::item_rect(int32_t position) const {
    const WsMenuLayout::Cell* cell = layout_->cell(position);
    return cell ? cell->rect.moved(rect().origin()) : WsRect{};
}

std::optional<WsMenuItem> WsOpenMenu::selected_item() const {
    const WsMenuLayout::Cell* cell = layout_->cell(selected_);
    return cell ? std::optional(cell->item) : std::nullopt;
}

void WsOpenMenu::select(std::optional<int32_t> position) {
    const std::optional<int32_t> before = std::exchange(selected_, position);
    if (is_bar())
        return ws_set_pressed_part(window_, position ? WsFramePart{HTMENU, *position} : WsFramePart{});
    if (const auto popup = WsControl::of<Popup>(window_))
        popup->selected = position;
    // Both the item left and the one entered need new paint; an empty position has no cell.
    for (const std::optional<int32_t> changed : {before, position}) {
        if (const WsMenuLayout::Cell* cell = layout_->cell(changed))
            ws_invalidate(window_, cell->rect);
    }
}

std::optional<int32_t> WsOpenMenu::neighbour(std::optional<int32_t> from, int32_t step) const {
    const int32_t count = layout_->cells.size();
    // Without a start, the first step must land on an end: with five items, -1 + 1 gives 0, and 0
    // - 1 + 5 gives 4.
    int32_t position = from.value_or(step > 0 ? -1 : 0);
    // The last try is the start itself, so a lone selectable item finds itself. An empty menu
    // never reaches the division by zero.
    for (int32_t tried = 0; tried < count; tried++) {
        position = (position + step + count) % count;
        const WsMenuItem& item = layout_->cells[position].item;
        // A sheet's buttons are for the mouse; its system menu has the same commands.
        const bool is_button = is_bar() && ws_is_sheet_button(item);
        if (!(item.type & MF_SEPARATOR) && !is_button)
            return position;
    }
    return std::nullopt;
}

bool WsOpenMenu::refresh() {
    const WsMenu menu = layout_->menu;
    if (!ws_is_window(window_) || !ws_is_menu(menu) || (is_bar() && ws_window_menu(window_) != menu))
        return false;
    if (is_bar()) {
        layout_ = ws_bar_layout(window_);
    } else if (layout_->revision != ws_menu_revision(menu)) {
        // The selection stays as a position, even if another item is there now.
        layout_ = ws_popup_layout(menu, layout_->owner, anchor_->rect);
        show();
    }
    return true;
}
