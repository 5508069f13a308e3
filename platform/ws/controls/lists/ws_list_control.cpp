/*
 * Keeps an ordered list of items and shows, scrolls and selects them in one column of equal rows.
 * Messages enter by on_message, which serves the items itself and hands what is left to
 * on_selection_message; keys, characters and the mouse meet in choose. A change to items_ has to
 * be followed by the same change to selection_ and then by content_changed, or indices and scroll
 * range no longer fit. Messages to the parent run its code, which may change or destroy the list,
 * so earlier counts can't be relied on after them.
 */
#include "ws/controls/lists/ws_list_control.h"

#include "shr/text/shr_text.h"
#include "ws/draw/ws_text_layout.h"
#include "ws/ws_screen.h"

namespace {

// CS_DBLCLKS is what makes double clicks arrive, which on_mouse_down reports as LBN_DBLCLK.
const WsBuiltinClass registration(WS_LIST_BOX_CLASS, ws_control_proc<WsListControl>, CS_DBLCLKS | CS_HREDRAW);

constexpr uint32_t BARS = WS_HSCROLL | WS_VSCROLL;
constexpr int32_t HIGHEST_ITEM = 1024;
// That is 1048575 items, which at 1024 pixels each are 1073740800 pixels high and still fit an
// int32_t.
constexpr int32_t MOST_ITEMS = INT32_MAX / 2 / HIGHEST_ITEM; // The height of all must remain a number.

// The answers to WM_VKEYTOITEM that aren't an item.
constexpr intptr_t KEY_AS_USUAL = -1;
constexpr intptr_t KEY_TAKEN = -2;

} // namespace

// The index must lie in 0 to count(), which the caller checks. A freed slot is used again before
// slots_ grows; only order_ shifts, so texts stay where they are.
void WsListItems::insert(int32_t index, Item item) {
    if (free_slots_.empty()) {
        free_slots_.push_back(static_cast<uint32_t>(slots_.size()));
        slots_.emplace_back();
    }
    slots_[free_slots_.back()] = std::move(item);
    order_.insert(order_.begin() + index, free_slots_.back());
    free_slots_.pop_back();
}

// The slot is left with an empty item and goes to free_slots_ before order_ forgets its number.
// The index must exist.
WsListItems::Item WsListItems::take(int32_t index) {
    Item item = std::exchange((*this)[index], {});
    free_slots_.push_back(order_[index]);
    order_.erase(order_.begin() + index);
    return item;
}

// --- Life --------------------------------------------------------------------------------------------------

int32_t WsListControl::row_height(WsFont font) {
    constexpr int32_t LEADING = 2;
    return std::min(ws_font_metrics(font).height + LEADING, HIGHEST_ITEM);
}

bool WsListControl::on_create(const WsCreation& creation) {
    bars_ = creation.style & BARS;
    // The list's own row height is the proposal, and it stands if the owner leaves the record
    // alone.
    WsMeasureItem measure = {item_type(), ws_window_id(speaker()), 0, {0, row_height(font())}};
    if (owner_drawn())
        tell_owner(WM_MEASUREITEM, measure);
    // The height is a divisor in many places, so it must never be 0.
    item_height_ = std::clamp(measure.size.height, 1, HIGHEST_ITEM);
    update_scrolling();

    // With a client height of 105 and items of 18, the 15 pixels of the sixth, partial row are cut
    // off at the bottom. A list no higher than one item keeps its size.
    if (const int32_t height = client_rect().height();
        !has_style(LBS_NOINTEGRALHEIGHT) && height > item_height_) {
        WsRect rect = ws_rect_in_parent(window());
        rect.bottom -= height % item_height_;
        ws_move_window(window(), rect);
    }
    return true;
}

void WsListControl::on_destroy() {
    // The owner of a drawn list still gets WM_DELETEITEM for the items that are left.
    remove_all();
}

// --- Items -------------------------------------------------------------------------------------------------

WsListItems::Item WsListControl::item_from(intptr_t lparam) const {
    if (!has_strings())
        return {.data = static_cast<uintptr_t>(lparam)};
    return {std::u16string(ws_text(lparam))};
}

// An owner who compares may change the list meanwhile.
int32_t WsListControl::sorted_place(const WsListItems::Item& item) const {
    const auto comes_before = [&](int32_t index) {
        if (has_strings())
            return shr_collate(item.text.c_str(), items_[index].text.c_str()) < 0;
        WsCompareItem pair = {item_type(), ws_window_id(speaker()), speaker(), -1, item.data,
                              index,       items_[index].data};
        return static_cast<int32_t>(tell_owner(WM_COMPAREITEM, pair)) < 0;
    };
    // A binary search for the first item that the new one comes before, so an equal item goes
    // after those already there. Adding "b" to "a", "b", "c" gives 2.
    int32_t low = 0;
    // The upper end is cut to the present count after each comparison, so that the next one can't
    // ask about an item that has gone.
    for (int32_t high = items_.count(); low < high; high = std::min(high, items_.count())) {
        const int32_t middle = low + (high - low) / 2;
        if (comes_before(middle))
            high = middle;
        else
            low = middle + 1;
    }
    return std::min(low, items_.count());
}

void WsListControl::content_changed() {
    invalidate();
    update_scrolling();
}

int32_t WsListControl::insert(int32_t index, WsListItems::Item item) {
    if (index < 0 || index > items_.count())
        return LB_ERR;
    if (items_.count() == MOST_ITEMS) {
        command(LBN_ERRSPACE);
        return LB_ERRSPACE;
    }
    items_.insert(index, std::move(item));
    // The selection holds indices, so those from here on have to move along with the items.
    selection_.item_inserted(index);
    content_changed();
    return index;
}

void WsListControl::report_deleted(int32_t index, uintptr_t data) const {
    WsDeleteItem gone = {item_type(), ws_window_id(speaker()), index, speaker(), data};
    if (owner_drawn())
        tell_owner(WM_DELETEITEM, gone);
}

int32_t WsListControl::remove(int32_t index) {
    if (!items_.has(index))
        return LB_ERR;
    // The data is kept aside because the owner is told last, when items, selection and scroll
    // range agree again.
    const uintptr_t data = items_.take(index).data;
    selection_.item_removed(index, items_.count());
    content_changed();
    report_deleted(index, data);
    return items_.count();
}

void WsListControl::remove_all() {
    // The items are moved out first, so an owner that asks during WM_DELETEITEM meets an empty
    // list. Repainting is left to the caller, as on_destroy needs none.
    const WsListItems gone = std::exchange(items_, {});
    selection_ = {};
    hot_ = -1;
    for (int32_t index = gone.count() - 1; index >= 0 && owner_drawn(); index--)
        report_deleted(index, gone[index].data);
}

int32_t WsListControl::find(int32_t after, intptr_t wanted, WsMatch match) const {
    const WsListItems::Item sought = item_from(wanted);
    if (has_strings()) {
        const auto text_of = [&](int32_t item) {
            return items_[item].text;
        };
        // An empty beginning would fit every item, so it finds nothing. An empty whole text is
        // still looked for.
        return sought.text.empty() && match == WsMatch::Beginning
                   ? LB_ERR
                   : ws_find_item(sought.text, match, after, items_.count(), text_of).value_or(LB_ERR);
    }
    // Data is compared for equality whichever match is asked for. After item 2 of 5 the order is
    // 3, 4, 0, 1, 2; an index that doesn't exist starts at 0.
    for (int32_t step = 0; step < items_.count(); step++) {
        const int32_t item = ((items_.has(after) ? after + 1 : 0) + step) % items_.count();
        if (items_[item].data == sought.data)
            return item;
    }
    return LB_ERR;
}

intptr_t WsListControl::copy_text(int32_t index, intptr_t buffer) const {
    const std::span<char16_t> room = ws_buffer(buffer);
    return items_.has(index) && !room.empty() ? ws_copy_text(items_[index].text, room) : LB_ERR;
}

std::optional<intptr_t> WsListControl::on_message(const WsMessage& message) {
    const auto index = static_cast<int32_t>(message.wparam);
    const intptr_t lparam = message.lparam;
    switch (message.number) {
    case LB_ADDSTRING: {
        WsListItems::Item item = item_from(lparam);
        const int32_t place = has_style(LBS_SORT) ? sorted_place(item) : items_.count();
        return insert(place, std::move(item));
    }
    case LB_INSERTSTRING: return insert(index == -1 ? items_.count() : index, item_from(lparam));
    case LB_DELETESTRING: return remove(index);
    case LB_RESETCONTENT:
        remove_all();
        content_changed();
        return LB_OKAY;
    case LB_GETCOUNT: return items_.count();
    case LB_GETTEXT: return copy_text(index, lparam);
    case LB_GETTEXTLEN: return items_.has(index) ? std::ssize(items_[index].text) : LB_ERR;
    case LB_GETITEMDATA: return items_.has(index) ? static_cast<intptr_t>(items_[index].data) : LB_ERR;
    case LB_SETITEMDATA:
        if (!items_.has(index))
            return LB_ERR;
        items_[index].data = lparam;
        // An owner may draw from the data, so the item is painted anew.
        invalidate(to_client(item_rect(index)));
        return true;
    case LB_FINDSTRING: return find(index, lparam, WsMatch::Beginning);
    case LB_FINDSTRINGEXACT: return find(index, lparam, WsMatch::Whole);

    case LB_GETTOPINDEX: return scroll_origin().y / item_height_;
    case LB_SETTOPINDEX:
        if (!items_.has(index))
            return LB_ERR;
        scroll_to({scroll_origin().x, item_rect(index).top});
        return LB_OKAY;
    case LB_GETITEMRECT:
        if (auto* rect = items_.has(index) ? ws_record<WsRect>(lparam) : nullptr) {
            *rect = to_client(item_rect(index));
            return true;
        }
        return LB_ERR;
    case LB_GETITEMHEIGHT: return item_height_;
    case LB_SETBARS:
        bars_ = static_cast<uint32_t>(index) & BARS;
        update_scrolling();
        return LB_OKAY;
    case LB_SETITEMHEIGHT:
        if (lparam < 1 || lparam > HIGHEST_ITEM)
            return LB_ERR;
        item_height_ = static_cast<int32_t>(lparam);
        content_changed();
        return LB_OKAY;
    case LB_GETHORIZONTALEXTENT: return content_width_;
    case LB_SETHORIZONTALEXTENT:
        content_width_ = std::clamp(index, 0, INT16_MAX);
        content_changed();
        return LB_OKAY;
    case LB_SETTABSTOPS:
        tab_stops_.set(message.wparam, lparam);
        invalidate();
        return has_style(LBS_USETABSTOPS);
    default: return on_selection_message(message);
    }
}

// --- Selection ---------------------------------------------------------------------------------------------

WsSelectMode WsListControl::mode() const {
    if (has_style(LBS_EXTENDEDSEL))
        return WsSelectMode::Extended;
    return has_style(LBS_MULTIPLESEL) ? WsSelectMode::Multiple : WsSelectMode::Single;
}

int32_t WsListControl::select_only(int32_t item) {
    // -1 passes and leaves nothing selected; another wrong index is refused before the old
    // selection is lost.
    if (item != -1 && !items_.has(item))
        return LB_ERR;
    selection_.clear();
    selection_.set(item, true);
    selection_.caret = selection_.anchor = item;
    hot_ = -1;
    invalidate();
    reveal_item(item);
    return item;
}

int32_t WsListControl::set_selected(int32_t item, bool selected) {
    if (item == -1 && selected)
        selection_.select_range(-1, items_.count() - 1);
    else if (item == -1)
        selection_.clear();
    else if (items_.has(item))
        selection_.set(item, selected);
    else
        return LB_ERR;
    // Only selecting one item sets caret and anchor here; deselecting it leaves both in place.
    if (selected && item != -1)
        selection_.caret = selection_.anchor = item;
    invalidate();
    return LB_OKAY;
}

std::optional<intptr_t> WsListControl::on_selection_message(const WsMessage& message) {
    const auto index = static_cast<int32_t>(message.wparam);
    const bool single = mode() == WsSelectMode::Single;
    switch (message.number) {
    case LB_GETSEL: return items_.has(index) ? selection_.contains(index) : LB_ERR;
    case LB_GETCURSEL:
        // The inner minimum is -1 for an empty list and 0 otherwise. So with no caret yet, a list
        // of three items answers 0 and an empty one -1.
        return single ? selected() : std::max(selection_.caret, std::min(items_.count() - 1, 0));
    case LB_SETCURSEL: return single ? select_only(index) : LB_ERR;
    case LB_SETSEL:
        return single ? LB_ERR : set_selected(static_cast<int32_t>(message.lparam), message.wparam);
    case LB_SELECTSTRING: {
        const int32_t item = find(index, message.lparam, WsMatch::Beginning);
        return item == LB_ERR ? LB_ERR : select_only(item);
    }
    case LB_GETSELCOUNT: return single ? LB_ERR : selection_.count();
    case LB_GETSELITEMS: {
        if (single || !message.lparam)
            return LB_ERR;
        const std::span room = ws_records<int32_t>(message.lparam);
        // The count asked for is cut to what is selected and to the room given: 10 asked with 3
        // selected copies 3. A negative count copies none. The comparison is in 64 bits because
        // the room's size may exceed an int32_t.
        const int32_t count =
            std::clamp<int64_t>(index, 0, std::min<int64_t>(selection_.count(), room.size()));
        std::ranges::copy(selection_.items().first(count), room.begin());
        return count;
    }
    case LB_GETCARETINDEX: return std::max(selection_.caret, 0);
    case LB_SETCARETINDEX:
        if (!items_.has(index))
            return LB_ERR;
        selection_.caret = index;
        invalidate();
        reveal_item(index);
        return LB_OKAY;
    default: return std::nullopt;
    }
}

// The common path of keys, characters, clicks and drags. It reports nothing; each caller decides
// whether and when LBN_SELCHANGE is due.
void WsListControl::choose(int32_t item, WsGesture gesture) {
    selection_.choose(item, mode(), gesture);
    invalidate();
    reveal_item(item);
}

void WsListControl::report(uint32_t code) const {
    // The focus codes and LBN_ERRSPACE call command directly and so don't depend on this style.
    if (has_style(LBS_NOTIFY))
        command(code);
}

// --- Keys --------------------------------------------------------------------------------------------------

std::optional<int32_t> WsListControl::item_for_key(uint32_t key) const {
    // In a single column left means up and right means down.
    const uint32_t upright = key == VK_LEFT ? VK_UP : key == VK_RIGHT ? VK_DOWN : static_cast<WsKey>(key);
    return ws_row_for_key(upright, selection_.caret, items_.count(), rows_in_sight());
}

std::optional<int32_t> WsListControl::item_for_char(char16_t typed) {
    if (typed < u' ')
        return std::nullopt;
    return type_ahead_.find(typed, selection_.caret, items_.count(),
                            [&](int32_t item) { return items_[item].text; });
}

bool WsListControl::on_key(const WsKeyEvent& event) {
    if (event.alt)
        return false;
    intptr_t answer = KEY_AS_USUAL;
    // The parent may answer with an item to go to, or with one of the two negative codes above.
    if (has_style(LBS_WANTKEYBOARDINPUT))
        answer = ws_send(parent(), WM_VKEYTOITEM, ws_pack(event.key, selection_.caret), window());
    // The parent may have destroyed the list while it answered, and then no member may be used any
    // more.
    if (answer == KEY_TAKEN || !alive())
        return true;
    // The style has this bit only while the bar is shown; otherwise the two keys move by items.
    if ((event.key == VK_LEFT || event.key == VK_RIGHT) && has_style(WS_HSCROLL)) {
        on_scroll(WsBar::Horizontal, event.key == VK_LEFT ? SB_LINEUP : SB_LINEDOWN);
        return true;
    }

    // In single selection the space bar picks the caret's item only while nothing is selected.
    const bool space = event.key == VK_SPACE && (mode() != WsSelectMode::Single || selected() < 0);
    int32_t item = space ? std::max(selection_.caret, 0) : item_for_key(event.key).value_or(-1);
    // An item from the parent overrides the key's own target; one out of range is refused below.
    if (answer >= 0)
        item = static_cast<int32_t>(answer);
    if (!items_.has(item))
        return false;
    // A copy is compared afterwards, so a key that leaves the selection as it was isn't reported.
    const WsSelection before = selection_;
    choose(item, {space, event.shift, event.control});
    if (!selection_.differences(before).empty())
        report(LBN_SELCHANGE);
    return true;
}

bool WsListControl::on_char(char16_t unit) {
    // on_key has already dealt with this space, so it must neither search nor beep.
    if (unit == u' ' && mode() != WsSelectMode::Single)
        return true;
    const std::optional<int32_t> item = item_for_char(unit);
    if (!item && unit > u' ')
        ws_beep(); // Who looks at paper must hear that it is no choice.
    if (item && *item != selection_.caret) {
        choose(*item, {});
        // Nothing is compared here as on_key does: the item is known to differ from the caret's.
        if (mode() != WsSelectMode::Multiple)
            report(LBN_SELCHANGE);
    }
    return true;
}

void WsListControl::on_focus(bool gained, WsWindow) {
    command(gained ? LBN_SETFOCUS : LBN_KILLFOCUS);
}

// --- The mouse ---------------------------------------------------------------------------------------------

std::optional<int32_t> WsListControl::item_at(WsPoint client) const {
    // The division rounds towards zero, so 5 pixels above an unscrolled list would give item 0.
    // The viewport test rules that out, and has() rules out the space below the last item.
    const int32_t item = to_content(client).y / item_height_;
    return viewport().contains(client) && items_.has(item) ? std::optional(item) : std::nullopt;
}

void WsListControl::set_hot_item(int32_t item) {
    if (item == hot_)
        return;
    // hot_ has its new value before the loop begins. The selected item is painted too, so a
    // derived item_look can make its look depend on the hot one.
    for (const int32_t changed : {std::exchange(hot_, item), item, selected()}) {
        if (items_.has(changed))
            invalidate(to_client(item_rect(changed)));
    }
}

void WsListControl::on_mouse_move(const WsMouseEvent& event) {
    set_hot_item(dragging() ? -1 : item_at(event.point).value_or(-1));
    WsScrolledControl::on_mouse_move(event);
}

void WsListControl::on_hover(bool inside) {
    if (!inside)
        set_hot_item(-1);
}

void WsListControl::on_mouse_down(const WsMouseEvent& event) {
    if (event.button != WsButton::Left)
        return;
    // Taking the focus notifies the parent, so the item is looked up afterwards and alive() is
    // asked before going on.
    ws_set_focus(speaker());
    const std::optional<int32_t> item = item_at(event.point);
    if (!item || !alive())
        return;
    // The first click of the pair has already chosen the item.
    if (event.double_click)
        return report(LBN_DBLCLK);
    choose(*item, {true, event.shift, event.control});
    // A plain click is a drag as well, and is reported once, by on_drag_end.
    begin_drag(event.point);
}

void WsListControl::on_drag(WsPoint point) {
    // A point above the content counts as the first item and one below as the last. With 5 items
    // of 18 pixels, y = 200 gives row 11 and so item 4. An empty list gives -1.
    const int32_t item = std::min(std::max(to_content(point).y, 0) / item_height_, items_.count() - 1);
    if (item >= 0 && item != selection_.caret)
        choose(item, {.shift = true, .control = ws_modifiers().control});
}

void WsListControl::on_drag_end() {
    // Sent even if the selection ended as it began.
    report(LBN_SELCHANGE);
}

// --- Looks -------------------------------------------------------------------------------------------------

WsExtent WsListControl::extent() const {
    return {{std::max(content_width_, viewport().width()), items_.count() * item_height_}, {1, item_height_}};
}

WsBarUse WsListControl::bar_use(WsBar bar) const {
    // bars_ is asked and not the style, since a bar that is hidden for now must be able to return.
    if (!(bars_ & (bar == WsBar::Horizontal ? WS_HSCROLL : WS_VSCROLL)))
        return WsBarUse::Never;
    return has_style(LBS_DISABLENOSCROLL) ? WsBarUse::Always : WsBarUse::WhenNeeded;
}

WsRect WsListControl::item_rect(int32_t item) const {
    return WsRect::at({0, item * item_height_}, {extent().content.width, item_height_});
}

void WsListControl::reveal_item(int32_t item) {
    // The rectangle has no width and lies at the present x, so the list scrolls only up or down.
    if (items_.has(item))
        reveal(WsRect::at({scroll_origin().x, item_rect(item).top}, {0, item_height_}));
}

void WsListControl::on_style_changed(uint32_t before) {
    // Only the bits that changed are taken over, since the style lacks wanted bars that are
    // hidden. If both are wanted, only the vertical one is shown and that is now cleared, the
    // horizontal one stays wanted.
    const uint32_t changed = (before ^ style()) & BARS;
    bars_ = (bars_ & ~changed) | (style() & changed);
    update_scrolling();
}

// An owner whose items need more says so again. The item with the selection stays in sight.
void WsListControl::on_font_changed() {
    // The rows in sight have to be noted before the height changes.
    const Rows seen = rows_in(viewport());
    // The exchange yields the old height, so this is the old top item. An origin of 90 with rows
    // of 18 gives item 5, and rows of 24 then scroll to 120.
    const int32_t top = scroll_origin().y / std::exchange(item_height_, row_height(font()));
    update_scrolling();
    scroll_to({scroll_origin().x, top * item_height_});
    if (selected() >= seen.first && selected() < seen.end)
        reveal_item(selected());
}

WsLook WsListControl::item_look(int32_t item) const {
    // The speaker's state counts, so a list that speaks for another control looks disabled along
    // with it.
    return {.disabled = !ws_is_enabled(speaker()),
            .hot = item == hot_,
            .focused = focused(),
            .selected = selection_.contains(item)};
}

void WsListControl::ask_owner_to_draw(WsDc dc, int32_t item, const WsRect& rect, uint32_t state) const {
    // Whatever the owner changes in the device context is undone before the next item is drawn.
    const WsSavedDc saved(dc);
    WsDrawItem record = {item_type(),
                         ws_window_id(speaker()),
                         item,
                         ODA_DRAWENTIRE,
                         state,
                         speaker(),
                         dc,
                         rect,
                         items_.has(item) ? items_[item].data : 0};
    tell_owner(WM_DRAWITEM, record);
}

void WsListControl::paint_item(const WsPainter& painter, int32_t item) const {
    const WsRect rect = to_client(item_rect(item));
    const WsLook look = item_look(item);
    // Without a caret the first item stands in for it, as in LB_GETCARETINDEX.
    const bool has_caret = focused() && item == std::max(selection_.caret, 0);
    if (owner_drawn()) {
        return ask_owner_to_draw(painter.dc(), item, rect,
                                 (look.selected ? ODS_SELECTED : 0) | (look.disabled ? ODS_DISABLED : 0) |
                                     (has_caret ? ODS_FOCUS : 0));
    }

    const WsColor color = painter.item(rect, look, painter.text_color());
    // A copy, because tabs may be replaced for display while the item keeps them.
    std::u16string text = items_[item].text;
    if (!has_style(LBS_USETABSTOPS))
        std::ranges::replace(text, u'\t', u' ');
    const WsTextLayout layout(font(), text,
                              {0, tab_stops_.in_pixels(font()), has_ex_style(WS_EX_RTLREADING)});
    const int32_t left =
        begins_at_right() ? rect.right - TEXT_INDENT - layout.size().width : rect.left + TEXT_INDENT;
    layout.draw(painter.dc(), {left, rect.centered(layout.size()).top}, color);
    // A sole selected item shows the caret by its own colour; the ring is needed once the two can
    // be told apart.
    if (has_caret && (!look.selected || selection_.count() > 1))
        painter.focus_ring(rect);
}

void WsListControl::paint(WsPainter& painter) {
    paint_background(painter);
    const Rows rows = rows_in(painter.clip_box());
    // An owner that draws may remove items or destroy the list, so both are checked again before
    // each item.
    for (int32_t item = rows.first; item < rows.end && items_.has(item) && alive(); item++)
        paint_item(painter, item);
}
