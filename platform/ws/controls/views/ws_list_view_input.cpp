// What the list view does with keys and the mouse.
#include "ws/controls/views/ws_list_view_control.h"

namespace {

constexpr uint32_t HOVER_SELECT_MS = 400;

} // namespace

// --- Selecting ---------------------------------------------------------------------------------------------

void WsListView::choose(int32_t item, WsGesture gesture) {
    if (!exists(item))
        return;
    WsSelection wanted = selection_;
    wanted.choose(item, has_style(LVS_SINGLESEL) ? WsSelectMode::Single : WsSelectMode::Extended, gesture);
    selection_.anchor = wanted.anchor;
    select_exactly(wanted);
}

// The keys lead to items out of sight. The mouse doesn't, and scrolling for the sake of an item that is cut
// by a pixel would put another one under the pointer before the button is released.
void WsListView::choose_by_key(int32_t item, WsGesture gesture) {
    if (!exists(item))
        return;
    choose(item, gesture);
    send(LVM_ENSUREVISIBLE, selection_.caret);
}

// Items lose their selection before others get it, and the caret's item gets focus and selection at once.
// When the parent adds or removes items meanwhile, the indexes mean nothing any more.
void WsListView::select_exactly(const WsSelection& wanted) {
    const uint64_t before = revision_;
    const std::vector<int32_t> differing = selection_.differences(wanted);
    for (const bool selected : {false, true}) {
        for (const int32_t item : differing) {
            if (revision_ == before && item != wanted.caret && wanted.contains(item) == selected)
                set_state(item, selected ? LVIS_SELECTED : 0, LVIS_SELECTED);
        }
    }
    if (revision_ == before)
        set_state(wanted.caret, LVIS_FOCUSED | (wanted.contains(wanted.caret) ? LVIS_SELECTED : 0),
                  LVIS_FOCUSED | LVIS_SELECTED);
}

void WsListView::toggle_check(int32_t item) {
    if (!exists(item) || !has_extended(LVS_EX_CHECKBOXES))
        return;
    const bool checked = ws_state_image_of(items_[item]->state) == WS_ITEM_CHECKED;
    set_state(item, ws_state_image_bits(checked ? WS_ITEM_UNCHECKED : WS_ITEM_CHECKED), WS_STATE_IMAGE_MASK);
}

// --- Keys --------------------------------------------------------------------------------------------------

int32_t WsListView::item_for_key(uint32_t key) const {
    const int32_t caret = selection_.caret;
    if (key == VK_END || items_.empty())
        return count() - 1;
    if (key == VK_HOME || caret < 0)
        return 0;
    if (key == VK_PRIOR || key == VK_NEXT) {
        const int32_t lines =
            view() == LVS_LIST ? viewport().width() / cell_.width : viewport().height() / cell_.height - 1;
        const int32_t page = std::max(lines, 1) * cells_in_line_;
        return std::clamp(caret + (key == VK_NEXT ? page : -page), 0, count() - 1);
    }
    // The list is read down its columns, so there the two keys go on into the next.
    if (view() == LVS_LIST && (key == VK_UP || key == VK_DOWN))
        return std::clamp(caret + (key == VK_DOWN ? 1 : -1), 0, count() - 1);
    const int32_t next = neighbour(caret, static_cast<WsDirection>(key - VK_LEFT));
    return next < 0 ? caret : next;
}

bool WsListView::on_key(const WsKeyEvent& event) {
    if (event.alt)
        return false;
    notify_key(LVN_KEYDOWN, event.key);
    settle();
    if (view() == LVS_REPORT && (event.key == VK_LEFT || event.key == VK_RIGHT)) {
        on_scroll(WsBar::Horizontal, event.key == VK_LEFT ? SB_LINEUP : SB_LINEDOWN);
    } else if (event.key >= VK_PRIOR && event.key <= VK_DOWN) {
        choose_by_key(item_for_key(event.key), {false, event.shift, event.control});
    } else if (event.key == VK_SPACE && !type_ahead_.goes_on()) {
        toggle_check(selection_.caret);
        choose_by_key(selection_.caret, {true, event.shift, event.control});
    } else if (event.key == VK_RETURN) {
        notify(NM_RETURN);
        if (selection_.contains(selection_.caret))
            notify_item(LVN_ITEMACTIVATE, {.item = selection_.caret});
    } else if (event.key == VK_F2 && has_style(LVS_EDITLABELS)) {
        edit_label(selection_.caret);
    } else if (event.key == 'A' && event.control && !has_style(LVS_SINGLESEL)) {
        set_all_states(LVIS_SELECTED, LVIS_SELECTED);
    } else {
        return false;
    }
    return true;
}

bool WsListView::on_char(char16_t typed) {
    if (typed < u' ' || (typed == u' ' && !type_ahead_.goes_on()))
        return false;
    const auto found =
        type_ahead_.find(typed, selection_.caret, count(), [this](int32_t item) { return text_of(item); });
    choose_by_key(found.value_or(-1), {});
    return true;
}

// --- The mouse ---------------------------------------------------------------------------------------------

void WsListView::on_mouse_down(const WsMouseEvent& event) {
    if (event.button == WsButton::Middle)
        return;
    const bool left = event.button == WsButton::Left;
    const bool had_focus = focused();
    ws_set_focus(window());
    settle();
    WsListHit hit = {event.point};
    const int32_t item = hit_test(hit);
    if (left && hit.flags == LVHT_ONITEMSTATEICON && has_extended(LVS_EX_CHECKBOXES)) {
        toggle_check(item);
        pressed_ = {hit};
        return track_press(event, false);
    }
    if (event.double_click) {
        notify_item(left ? NM_DBLCLK : NM_RDBLCLK, {.item = item, .point = event.point});
        if (left && exists(item) && !has_extended(LVS_EX_ONECLICKACTIVATE))
            notify_item(LVN_ITEMACTIVATE, {.item = item, .point = event.point});
        return;
    }

    const bool selected = selection_.contains(item);
    pressed_ = {hit, selected, had_focus && selected && selection_.count() == 1};
    // A press on a selected item keeps the others, since it may begin a drag of them all.
    if (item < 0 && !event.control && !event.shift)
        unselect_others(-1);
    else if (!selected || (left && (event.shift || event.control)))
        choose(item, {true, event.shift, event.control});
    if (alive())
        track_press(event, item >= 0 || (left && !has_style(LVS_SINGLESEL)));
}

void WsListView::on_click(const WsMouseEvent& press) {
    const Press was = pressed_;
    const int32_t item = was.hit.item;
    const bool plain = press.button == WsButton::Left && !press.shift && !press.control;
    if (plain && was.was_selected)
        choose(item, {.by_click = true});
    notify_item(press.button == WsButton::Left ? NM_CLICK : NM_RCLICK, {.item = item, .point = press.point});
    if (!plain || !exists(item) || was.hit.flags == LVHT_ONITEMSTATEICON)
        return;
    if (has_extended(LVS_EX_ONECLICKACTIVATE) || (was.was_selected && has_extended(LVS_EX_TWOCLICKACTIVATE)))
        notify_item(LVN_ITEMACTIVATE, {.item = item, .point = press.point});
    else if (was.was_alone_in_focus && was.hit.flags == LVHT_ONITEMLABEL && has_style(LVS_EDITLABELS))
        rename_soon();
}

void WsListView::on_item_drag(const WsMouseEvent& press) {
    if (pressed_.hit.item >= 0) {
        notify_item(press.button == WsButton::Left ? LVN_BEGINDRAG : LVN_BEGINRDRAG,
                    {.item = pressed_.hit.item, .point = press.point});
        return;
    }
    band_start_ = to_content(press.point);
    before_band_ = selection_;
    const WsPoint pointer = ws_message_position() - ws_client_screen_rect(window()).origin();
    begin_drag(pointer);
    on_drag(pointer);
}

void WsListView::on_drag(WsPoint client) {
    const WsPoint end = to_content(client);
    reveal(WsRect::at(end, {1, 1}));
    band_ = WsRect::at(band_start_, {1, 1}).united(WsRect::at(end, {1, 1}));
    WsSelection wanted = before_band_;
    for (const int32_t item : items_in(to_client(band_)))
        wanted.set(item, true);
    wanted.caret = selection_.caret;
    invalidate();
    select_exactly(wanted);
}

void WsListView::on_drag_end() {
    if (selection_.caret < 0)
        set_state(selection_.first(), LVIS_FOCUSED, LVIS_FOCUSED);
}

void WsListView::on_capture_lost() {
    WsItemView::on_capture_lost();
    invalidate(to_client(std::exchange(band_, {})));
}

void WsListView::set_hot(int32_t item) {
    if (item == hot_)
        return;
    invalidate_item(std::exchange(hot_, item));
    invalidate_item(hot_);
    if (item >= 0 && has_extended(LVS_EX_TRACKSELECT))
        ws_timer_set(window(), FIRST_VIEW_TIMER, HOVER_SELECT_MS);
}

void WsListView::on_mouse_move(const WsMouseEvent& event) {
    WsItemView::on_mouse_move(event);
    WsListHit hit = {event.point};
    set_hot(captured() ? -1 : hit_test(hit));
}

void WsListView::on_hover(bool inside) {
    if (!inside)
        set_hot(-1);
}

void WsListView::on_timer(uint32_t id) {
    if (id != FIRST_VIEW_TIMER)
        return WsItemView::on_timer(id);
    ws_timer_kill(window(), id);
    if (!editor())
        choose(hot_, {.by_click = true});
}

// --- Editing labels ----------------------------------------------------------------------------------------

void WsListView::on_rename_due() {
    edit_label(selection_.caret);
}

WsWindow WsListView::edit_label(int32_t item) {
    close_editor(true);
    if (!has_style(LVS_EDITLABELS) || !send(LVM_ENSUREVISIBLE, item))
        return 0;
    const std::u16string text = text_of(item);
    if (!exists(item))
        return 0;
    edited_ = items_[item]->serial;
    WsListItemNotify record = {.item = {.mask = LVIF_TEXT | LVIF_PARAM,
                                        .item = item,
                                        .text = WsTextBuffer::to_set(text.c_str()),
                                        .data = items_[item]->data}};
    if (notify(LVN_BEGINLABELEDIT, record))
        return 0;
    settle();
    item = index_of(edited_, item);
    if (item < 0 || editor())
        return 0;
    invalidate_item(item);
    return open_editor(label_box(parts_of(item), text), text);
}

std::optional<WsPoint> WsListView::edited_place() {
    const int32_t item = index_of(edited_, selection_.caret);
    return item < 0 ? std::nullopt : std::optional(parts_of(item).label.origin());
}

void WsListView::on_label_edited(const char16_t* text) {
    const uint64_t serial = edited_;
    int32_t item = index_of(serial, selection_.caret);
    if (item < 0)
        return;
    invalidate_item(item);
    WsListItemNotify record = {.item = {.mask = LVIF_TEXT | LVIF_PARAM,
                                        .item = item,
                                        .text = WsTextBuffer::to_set(text),
                                        .data = items_[item]->data}};
    if (!notify(LVN_ENDLABELEDIT, record) || !text)
        return;
    item = index_of(serial, item);
    if (item >= 0 && items_[item]->label.text)
        items_[item]->label.text = text;
    changed();
}
