/*
 * Carries the machinery shared by views made of items: delayed layout, presses that become clicks
 * or drags, renaming and sorting. Changes set stale_, and on_message lets settle bring the places
 * up to date before a message that paints, scrolls or takes input. A press lives in press_ from
 * track_press until the capture goes, and both endings give up the capture before they call the
 * derived view. An open editor is moved along when a new layout shifts its item.
 */
#include "ws/controls/views/ws_item_view.h"

#include "shr/memory/shr_containers.h"
#include "ws/ws_screen.h"

#include <cstdlib>
#include <numeric>

namespace {

constexpr int32_t EDITOR_SLACK = 32; // room for typing behind the old label
constexpr int32_t EDITOR_MIN_WIDTH = 80;
constexpr uint8_t CUT_OPACITY = 110;

bool needs_layout(uint32_t number) {
    return number == WM_PAINT || number == WM_PRINT || number == WM_PRINTCLIENT || number == WM_HSCROLL ||
           number == WM_VSCROLL || (number >= WM_KEYFIRST && number <= WM_KEYLAST) ||
           (number >= WM_MOUSEFIRST && number <= WM_MOUSELAST);
}

} // namespace

// Data of {30, 10, 20} compared as numbers gives {1, 2, 0}.
std::optional<std::vector<int32_t>> ws_sorted_order(std::span<const uintptr_t> data, WsItemCompare compare,
                                                    uintptr_t context, const WsLooseItems* loose,
                                                    const uint64_t& revision) {
    const uint64_t before = revision;
    auto by_data = [&](int32_t a, int32_t b) {
        // After a change this answers 0 without calling compare, which lets the sort run to its
        // end; the result is then thrown away.
        return revision == before ? compare(data[a], data[b], context) : 0;
    };
    const ShrCompare by_place = [](const void* a, const void* b, void* comparison) -> int {
        return (*static_cast<decltype(by_data)*>(comparison))(*static_cast<const int32_t*>(a),
                                                              *static_cast<const int32_t*>(b));
    };
    std::vector<int32_t> order(data.size());
    std::iota(order.begin(), order.end(), 0);
    const auto is_loose = [&](int32_t item) {
        return loose->contains(data[item]);
    };
    const auto comes_before = [&](int32_t a, int32_t b) {
        const int32_t result = by_data(a, b);
        return result < 0 || (result == 0 && a < b);
    };
    // loose is tested first because is_loose reads through it; when ws_place_loose doesn't
    // succeed, the whole list is sorted.
    const bool placed = loose && ws_place_loose(order, loose->size(), is_loose, comes_before);
    if (!placed && order.size() > 1 &&
        !shr_sort(order.data(), order.size(), sizeof(int32_t), by_place, &by_data))
        return std::nullopt;
    return revision == before ? std::optional(std::move(order)) : std::nullopt;
}

// --- Layout ------------------------------------------------------------------------------------------------

void WsItemView::changed() {
    stale_ = true;
    invalidate();
}

// A bar that comes or goes changes the room, and with it the layout. Both bars have done so after two rounds.
void WsItemView::settle() {
    constexpr int32_t MOST_ROUNDS = 3;
    // stale_ is cleared before lay_out, so a resize that a bar causes meanwhile can set it again
    // and bring another round. The limit is tested first, which leaves a mark still set after the
    // third round for the next call.
    for (int32_t round = 0; round < MOST_ROUNDS && std::exchange(stale_, false); ++round) {
        lay_out();
        update_scrolling();
        follow_edited_item();
    }
}

// The item with the focus stays in sight.
void WsItemView::on_font_changed() {
    // The place is read before changed() sets stale_, and only from a layout that was still valid;
    // an item out of sight isn't scrolled to.
    const std::optional<WsRect> before = stale_ ? std::nullopt : current_place();
    changed();
    if (!before || !to_client(*before).intersects(viewport()))
        return;
    settle();
    reveal(current_place().value_or(*before));
}

void WsItemView::on_resize(WsSize) {
    changed();
}

std::optional<intptr_t> WsItemView::on_message(const WsMessage& message) {
    if (needs_layout(message.number))
        settle();
    // A second press, a key or the loss of the focus withdraws a rename that rename_soon has set
    // going.
    if (message.number == WM_KEYDOWN || message.number == WM_LBUTTONDOWN ||
        message.number == WM_LBUTTONDBLCLK || message.number == WM_RBUTTONDOWN ||
        message.number == WM_KILLFOCUS)
        ws_timer_kill(window(), RENAME_TIMER);
    return std::nullopt;
}

// --- Input -------------------------------------------------------------------------------------------------

void WsItemView::on_focus(bool gained, WsWindow) {
    notify(gained ? NM_SETFOCUS : NM_KILLFOCUS);
}

intptr_t WsItemView::notify_key(int32_t code, uint32_t key) const {
    WsKeyNotify record = {.key = key};
    return notify(code, record);
}

void WsItemView::track_press(const WsMouseEvent& event, bool may_drag) {
    ws_set_capture(window());
    press_ = event;
    may_drag_ = may_drag;
}

void WsItemView::on_mouse_move(const WsMouseEvent& event) {
    WsScrolledControl::on_mouse_move(event);
    if (!press_ || !may_drag_)
        return;
    // A copy is needed, as on_capture_lost empties press_ when the capture is given up.
    const WsMouseEvent press = *press_;
    const WsPoint moved = event.point - press.point;
    // The button may have come up inside a script's modal window.
    if (!ws_key_is_down(press.button == WsButton::Left ? VK_LBUTTON : VK_RBUTTON))
        return ws_release_capture();
    // The longer of the two axes counts, and a move of exactly WS_DRAG_DISTANCE is still a click.
    if (std::max(std::abs(moved.x), std::abs(moved.y)) <= WS_DRAG_DISTANCE)
        return;
    ws_release_capture();
    on_item_drag(press);
}

void WsItemView::on_mouse_up(const WsMouseEvent& event) {
    WsScrolledControl::on_mouse_up(event);
    if (!press_ || press_->button != event.button)
        return;
    const WsMouseEvent press = *press_;
    ws_release_capture();
    on_click(press);
}

void WsItemView::on_capture_lost() {
    WsScrolledControl::on_capture_lost();
    press_.reset();
}

void WsItemView::on_timer(uint32_t id) {
    if (id != RENAME_TIMER)
        return WsScrolledControl::on_timer(id);
    // The timer would fire again by itself, so it is ended before the rename begins.
    ws_timer_kill(window(), id);
    on_rename_due();
}

// --- Editing labels ----------------------------------------------------------------------------------------

void WsItemView::rename_soon() {
    ws_timer_set(window(), RENAME_TIMER, WS_DOUBLE_CLICK_MS);
}

WsWindow WsItemView::open_editor(const WsRect& label, std::u16string_view text) {
    // A text 20 wide gets the minimum of 80, one 100 wide gets 132. The right side is still cut
    // off at the client area.
    const int32_t width = std::max(ws_text_extent(font(), text).width + EDITOR_SLACK, EDITOR_MIN_WIDTH);
    WsRect place = label.centered({label.width(), line_height() + 2 * WS_EDGE_WIDTH});
    place.left = std::max(place.left, 0);
    place.right = std::min(place.left + width, client_rect().right);
    editor_place_ = edited_place();
    return editor_.open(*this, place, text, WS_BORDER,
                        [this](const char16_t* edited) { on_label_edited(edited); });
}

void WsItemView::follow_edited_item() {
    const std::optional<WsPoint> place = editor() ? edited_place() : std::nullopt;
    // While the item isn't shown the editor stays put and editor_place_ keeps its old value, so
    // the whole shift is made up once the item is back. From (10, 40) to (10, 58) it moves down by
    // 18.
    if (!place || !editor_place_ || *place == *editor_place_)
        return;
    const WsPoint by = *place - *std::exchange(editor_place_, place);
    ws_move_window(editor(), as_told(as_painted(ws_rect_in_parent(editor())).moved(by)));
}

// --- Looks -------------------------------------------------------------------------------------------------

WsColor WsItemView::set_color(WsColor& member, intptr_t color) {
    invalidate();
    return std::exchange(member, static_cast<WsColor>(color));
}

WsImageList WsItemView::set_images(WsImageList& member, intptr_t list) {
    // Images can have another size, which changes places; a colour only needs a repaint.
    changed();
    return std::exchange(member, static_cast<WsImageList>(list));
}

WsOwned WsItemView::font_variant(bool bold, bool underlined) const {
    WsLogFont description = ws_font_description(font());
    if (bold)
        description.weight = FW_BOLD;
    description.underline |= underlined;
    return WsOwned(ws_create_font(description));
}

void WsItemView::paint_image(WsPainter& painter, WsImageList list, int32_t image, const WsRect& place,
                             bool cut, int32_t overlay) const {
    const WsImageStyle style = {enabled() ? WsImageLook::Normal : WsImageLook::Grey,
                                cut ? CUT_OPACITY : WS_OPAQUE};
    if (image >= 0)
        ws_image_list_draw(list, image, painter.dc(), place.centered(ws_image_list_size(list)).origin(),
                           style, overlay);
}
