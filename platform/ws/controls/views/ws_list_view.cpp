// The list view's items and columns, and the messages that reach them.
#include "ws/controls/views/ws_list_view_control.h"

namespace {

// selection_ holds these two; Item::state never contains them, and state_of puts both together.
constexpr uint32_t SELECTION_BITS = LVIS_FOCUSED | LVIS_SELECTED;
// The flags of LVM_GETNEXTITEM have the values of the matching item states, so one mask serves
// both.
constexpr uint32_t NEXT_ITEM_STATES = SELECTION_BITS | LVIS_CUT | LVIS_DROPHILITED;
// The fourth entry keeps an index masked with LVCFMT_JUSTIFYMASK, 0 to 3, inside the table.
constexpr uint32_t ALIGNMENTS[] = {DT_LEFT, DT_RIGHT, DT_CENTER, DT_LEFT}; // by LVCFMT_...

const WsBuiltinClass list_view_registration(WS_LIST_VIEW_CLASS, ws_control_proc<WsListView>, CS_DBLCLKS);

// No text stands for one that the parent is asked for each time; text_of does the asking.
std::optional<std::u16string> stored_text(const WsTextBuffer& text) {
    return text.is_callback() ? std::nullopt : std::optional(std::u16string(text.view()));
}

} // namespace

bool WsListView::on_create(const WsCreation&) {
    header_ = of<WsHeader>(
        ws_create_window({.class_name = WS_HEADER_CLASS, .style = WS_CHILD, .parent = window()}));
    if (!header_)
        return false;
    // A script may end the view inside any of these, so each holds it meanwhile.
    header_->on_change = [this] {
        changed();
    };
    header_->on_title_click = [view = window()](int32_t column) {
        if (const auto held = of<WsListView>(view))
            held->notify_item(LVN_COLUMNCLICK, {.sub_item = column});
    };
    header_->on_edge_double_click = [view = window()](int32_t column) {
        ws_send(view, LVM_SETCOLUMNWIDTH, column, LVSCW_AUTOSIZE_USEHEADER);
    };
    return true;
}

void WsListView::on_destroy() {
    // Set first, so that insert_item refuses what the parent tries to add while delete_all tells
    // it of the items going.
    closing_ = true;
    close_editor(false);
    delete_all();
}

void WsListView::on_style_changed(uint32_t before) {
    changed();
    const bool new_view = (before & LVS_TYPEMASK) != view();
    if (new_view || has_style(LVS_AUTOARRANGE))
        forget_positions();
    if (new_view) {
        close_editor(true);
        scroll_to({});
    }
}

// --- Messages ----------------------------------------------------------------------------------------------

std::optional<intptr_t> WsListView::on_message(const WsMessage& message) {
    // Messages can arrive before on_create has made the header, and many cases below use it
    // unchecked.
    if (!header_)
        return std::nullopt;
    const auto index = static_cast<int32_t>(message.wparam);
    const intptr_t lparam = message.lparam;
    auto* const column = ws_record<WsListColumn>(lparam);
    switch (message.number) {
    // back_color would turn WS_NO_COLOR into the window colour, so a view that shows its parent is
    // answered apart.
    case LVM_GETBKCOLOR: return shows_parent_ ? WS_NO_COLOR : back_color();
    case LVM_GETTEXTCOLOR: return text_color();
    case LVM_SETBKCOLOR:
        set_color(back_color_, lparam);
        shows_parent_ = back_color_ == WS_NO_COLOR;
        return true;
    case LVM_SETTEXTCOLOR: set_color(text_color_, lparam); return true;
    case LVM_SETTEXTBKCOLOR: set_color(text_back_color_, lparam); return true;
    case LVM_GETIMAGELIST: return message.wparam <= LVSIL_STATE ? image_lists_[index] : 0;
    case LVM_SETIMAGELIST: return message.wparam <= LVSIL_STATE ? set_images(image_lists_[index], lparam) : 0;
    case LVM_GETEXTENDEDLISTVIEWSTYLE: return extended_;
    case LVM_SETEXTENDEDLISTVIEWSTYLE: {
        const uint32_t before = extended_;
        // A mask of 0 stands for all bits.
        set_extended_style(index ? index : UINT32_MAX, lparam);
        return before;
    }
    case LVM_SETBKIMAGE:
        background_ = ws_take<WsListBackground>(lparam, [](auto& given) { return given; });
        background_pixels_ = ws_bitmap_pixels(background_.bitmap);
        invalidate();
        return true;
    case LVM_GETBKIMAGE:
        if (auto* background = ws_record<WsListBackground>(lparam)) {
            *background = background_;
            return true;
        }
        return false;
    case LVM_INSERTCOLUMN: return column ? insert_column(index, *column) : -1;
    case LVM_GETCOLUMN: return column && get_column(index, *column);
    case LVM_SETCOLUMN: return column && set_column(index, *column);
    case LVM_DELETECOLUMN: return delete_column(index);
    // cell gives an empty rectangle for an unknown column, so the answer is 0.
    case LVM_GETCOLUMNWIDTH: return header_->cell(index, {}).width();
    case LVM_SETCOLUMNWIDTH: return set_column_width(index, lparam);
    case LVM_GETEDITCONTROL: return editor();
    case LVM_EDITLABEL: return edit_label(index);
    }
    // Items and places come before the base class, whose settle is thus not reached for messages
    // answered here; those that need places call settle themselves.
    if (const auto answer = on_item_message(message))
        return answer;
    if (const auto answer = on_place_message(message))
        return answer;
    return WsItemView::on_message(message);
}

std::optional<intptr_t> WsListView::on_item_message(const WsMessage& message) {
    const auto index = static_cast<int32_t>(message.wparam);
    const intptr_t lparam = message.lparam;
    WsListItem* item = ws_record<WsListItem>(lparam);
    switch (message.number) {
    case LVM_GETITEMCOUNT: return count();
    case LVM_GETSELECTEDCOUNT: return selection_.count();
    case LVM_INSERTITEM: return item ? insert_item(*item) : -1;
    case LVM_GETITEM: return item && get_item(*item);
    case LVM_SETITEM: return item && set_item(*item);
    case LVM_GETITEMTEXT: return item ? item->text.receive(text_of(index, item->sub_item)) : 0;
    case LVM_SETITEMTEXT:
        return item &&
               set_item({.mask = LVIF_TEXT, .item = index, .sub_item = item->sub_item, .text = item->text});
    case LVM_GETITEMSTATE: return exists(index) ? state_of(index) & lparam : 0;
    case LVM_SETITEMSTATE:
        // Index -1 addresses all items, but needs a record; a missing one answers false, whatever
        // the index.
        if (!item || index != -1)
            return item && set_state(index, item->state, item->state_mask);
        set_all_states(item->state, item->state_mask);
        return true;
    case LVM_DELETEITEM: return delete_item(index);
    case LVM_DELETEALLITEMS: delete_all(); return true;
    case LVM_UPDATE: changed(); return exists(index);
    case LVM_GETNEXTITEM: return next_item(index, lparam);
    case LVM_FINDITEM:
        return ws_take<WsListFind>(
            lparam, [&](auto& what) { return find_item(index, what); }, -1);
    case LVM_SORTITEMS: return ws_take<const WsListSort>(lparam, [&](auto& how) { return sort(how); });
    }
    return std::nullopt;
}

std::optional<intptr_t> WsListView::on_place_message(const WsMessage& message) {
    const auto index = static_cast<int32_t>(message.wparam);
    const intptr_t lparam = message.lparam;
    switch (message.number) {
    case LVM_SETITEMPOSITION: return set_position(index, ws_unpack_point(lparam));
    case LVM_SETITEMPOSITION32:
        return ws_take<WsPoint>(lparam, [&](auto& point) { return set_position(index, point); });
    case LVM_GETHEADER: settle(); return header_->window();
    case LVM_ARRANGE: arrange(); return true;
    case LVM_HITTEST: {
        settle();
        return ws_take<WsListHit>(
            lparam,
            [&](auto& hit) {
                // The caller's point is turned into painted coordinates for the test and back
                // again, so that the record keeps the caller's own.
                hit.point = as_painted(hit.point);
                hit_test(hit);
                hit.point = as_told(hit.point);
                return hit.item;
            },
            -1);
    }
    case LVM_GETTOPINDEX: {
        settle();
        const std::vector<int32_t> shown = items_in(viewport());
        return shown.empty() ? 0 : shown.front();
    }
    case LVM_GETORIGIN:
        settle();
        if (auto* origin = shows_icons() ? ws_record<WsPoint>(lparam) : nullptr) {
            *origin = scroll_origin();
            return true;
        }
        return false;
    case LVM_ENSUREVISIBLE:
        settle();
        if (exists(index))
            reveal(place_to_reveal(index));
        return exists(index);
    case LVM_GETITEMRECT:
    case LVM_GETITEMPOSITION:
        settle();
        if (!exists(index))
            return false;
        if (message.number == LVM_GETITEMRECT)
            return ws_take<WsRect>(lparam, [&](auto& rect) {
                rect = to_client(item_rect(index));
                return true;
            });
        return ws_take<WsPoint>(lparam, [&](auto& point) {
            // The position stays in coordinates of the content, while the rectangle above is moved
            // to those of the client area.
            point = item_rect(index).origin();
            return true;
        });
    }
    return std::nullopt;
}

// --- Reading items -----------------------------------------------------------------------------------------

int32_t WsListView::index_of(uint64_t serial, int32_t likely) const {
    // A serial stays with its item for life, while the index moves as others are inserted, deleted
    // or sorted. The likely index is tried first, which spares the search unless something has
    // moved; -1 means that the item is gone.
    if (exists(likely) && items_[likely]->serial == serial)
        return likely;
    const auto found = std::ranges::find(items_, serial, &Item::serial);
    return found == items_.end() ? -1 : static_cast<int32_t>(found - items_.begin());
}

uint32_t WsListView::state_of(int32_t item) const {
    return items_[item]->state | (selection_.caret == item ? LVIS_FOCUSED : 0) |
           (selection_.contains(item) ? LVIS_SELECTED : 0);
}

WsListView::Cell WsListView::cell_of(int32_t item, int32_t sub_item) const {
    // Text that is present, though empty, keeps text_of from asking the parent about a place that
    // doesn't exist.
    if (!exists(item) || sub_item < 0)
        return {u""};
    const Item& found = *items_[item];
    if (sub_item == 0)
        return found.label;
    // Column 1 lies in sub_items[0]. The row may be shorter than the header, and a cell past its
    // end reads as a default Cell.
    const Cell cell = sub_item <= std::ssize(found.sub_items) ? found.sub_items[sub_item - 1] : Cell{};
    // A sub-item without text is left to the parent only if the label is too; next to a stored
    // label it reads as empty.
    return cell.text || !found.label.text ? cell : Cell{u"", cell.image};
}

std::u16string WsListView::text_of(int32_t item, int32_t sub_item) const {
    // The cell is a copy, so its text can be moved out. Beyond this line the item exists, since
    // cell_of gives a text for every bad index.
    if (Cell cell = cell_of(item, sub_item); cell.text)
        return std::move(*cell.text);
    // The parent may already have freed the data of an item that it has been told is going.
    if (items_[item]->going)
        return {};
    char16_t buffer[WS_ASKED_TEXT_UNITS] = {};
    WsListItemNotify record = {.item = {.mask = LVIF_TEXT,
                                        .item = item,
                                        .sub_item = sub_item,
                                        .text = {buffer, WS_ASKED_TEXT_UNITS},
                                        .data = items_[item]->data}};
    notify(LVN_GETDISPINFO, record);
    // The parent may have filled the buffer to the brim; the zero keeps the reading within it. The
    // text is then read through the record, because the parent may have pointed that at a string
    // of its own.
    buffer[WS_ASKED_TEXT_UNITS - 1] = 0;
    return std::u16string(record.item.text.view());
}

intptr_t WsListView::notify_item(int32_t code, WsListNotify record) const {
    if (exists(record.item))
        record.data = items_[record.item]->data;
    record.point = as_told(record.point);
    return notify(code, record);
}

bool WsListView::get_item(WsListItem& into) const {
    if (!exists(into.item) || into.sub_item < 0)
        return false;
    if (into.mask & LVIF_STATE)
        into.state = state_of(into.item) & into.state_mask;
    if (into.mask & LVIF_PARAM)
        into.data = items_[into.item]->data;
    if (into.mask & LVIF_IMAGE)
        into.image = cell_of(into.item, into.sub_item).image;
    // The text comes last, as it may ask the parent, whose handler could change the items.
    if (into.mask & LVIF_TEXT)
        into.text.receive(text_of(into.item, into.sub_item));
    return true;
}

int32_t WsListView::next_item(int32_t from, uint32_t flags) {
    if (from < -1 || from >= count())
        return -1;
    const uint32_t wanted = flags & NEXT_ITEM_STATES;
    const auto fits = [&](int32_t item) {
        // Each wanted state must be present; with none wanted, every item fits.
        return (state_of(item) & wanted) == wanted;
    };
    for (const auto& [bit, direction] : {std::pair{LVNI_ABOVE, WsDirection::Up},
                                         {LVNI_BELOW, WsDirection::Down},
                                         {LVNI_TOLEFT, WsDirection::Left},
                                         {LVNI_TORIGHT, WsDirection::Right}}) {
        if (!(flags & bit))
            continue;
        // neighbour works from places, so the layout must be valid. If several directions are
        // given, the first in the table wins.
        settle();
        int32_t item = neighbour(from, direction);
        while (item >= 0 && !fits(item))
            item = neighbour(item, direction);
        return item;
    }
    // Only one item can have the focus, so no search is needed.
    if (wanted & LVIS_FOCUSED)
        return selection_.caret > from && fits(selection_.caret) ? selection_.caret : -1;
    if (wanted & LVIS_SELECTED) {
        const auto selected = selection_.items();
        // upper_bound relies on the selected items being in ascending order; the search starts
        // behind from.
        const auto found = std::find_if(std::ranges::upper_bound(selected, from), selected.end(), fits);
        return found == selected.end() ? -1 : *found;
    }
    for (int32_t item = from + 1; item < count(); ++item) {
        if (fits(item))
            return item;
    }
    return -1;
}

int32_t WsListView::find_item(int32_t after, const WsListFind& what) const {
    // With 5 items and after at 2, the search covers 3 and 4, and with LVFI_WRAP goes on to 0, 1
    // and 2 itself. An empty list gives searched as 0, so item_at never divides by zero.
    const int32_t first = std::clamp(after, -1, count() - 1) + 1;
    const int32_t total = count();
    const int32_t searched = what.flags & LVFI_WRAP ? total : total - first;
    const auto item_at = [&](int32_t step) {
        return (first + step) % total;
    };
    if (what.flags & LVFI_PARAM) {
        for (int32_t step = 0; step < searched; ++step) {
            if (items_[item_at(step)]->data == what.data)
                return item_at(step);
        }
        return -1;
    }
    if (!what.text)
        return -1;
    const auto step = ws_find_item(what.text, what.flags & LVFI_PARTIAL ? WsMatch::Beginning : WsMatch::Whole,
                                   -1, searched, [&](int32_t at) { return text_of(item_at(at)); });
    return step ? item_at(*step) : -1;
}

// --- Changing items ----------------------------------------------------------------------------------------

int32_t WsListView::insert_item(const WsListItem& from) {
    if (closing_ || from.item < 0 || from.sub_item != 0)
        return -1;
    const int32_t index = std::min(from.item, count());
    const uint32_t state = from.mask & LVIF_STATE ? from.state & from.state_mask & WS_ITEM_STATE_BITS : 0;
    const uint64_t serial = ++last_serial_;
    Item& item = **items_.insert(items_.begin() + index, std::make_unique<Item>());
    item.serial = serial;
    item.label = {from.mask & LVIF_TEXT ? stored_text(from.text) : u"",
                  from.mask & LVIF_IMAGE ? from.image : WS_NO_IMAGE};
    item.data = from.mask & LVIF_PARAM ? from.data : 0;
    // The focus and the selection are left to set_state below, which tells the parent and takes
    // them from other items.
    item.state = state & ~SELECTION_BITS;
    if (has_extended(LVS_EX_CHECKBOXES) && !ws_state_image_of(state))
        item.state |= ws_state_image_bits(WS_ITEM_UNCHECKED);
    selection_.item_inserted(index);
    ++revision_;
    changed();
    notify_item(LVN_INSERTITEM, {.item = index});
    // The parent may have moved or deleted the item while being told, so it is found again by its
    // serial; for -1 set_state does nothing.
    if (state & SELECTION_BITS)
        set_state(index_of(serial, index), state, SELECTION_BITS);
    return index;
}

bool WsListView::set_item(const WsListItem& from) {
    // The upper limit bounds the resize below, which creates a cell for each column up to
    // sub_item.
    if (!exists(from.item) || from.sub_item < 0 || from.sub_item > INT16_MAX)
        return false;
    Item& item = *items_[from.item];
    if (from.mask & (LVIF_TEXT | LVIF_IMAGE)) {
        if (from.sub_item > std::ssize(item.sub_items))
            item.sub_items.resize(from.sub_item);
        Cell& cell = from.sub_item ? item.sub_items[from.sub_item - 1] : item.label;
        if (from.mask & LVIF_TEXT)
            cell.text = stored_text(from.text);
        if (from.mask & LVIF_IMAGE)
            cell.image = from.image;
        changed();
    }
    if (from.mask & LVIF_PARAM)
        item.data = from.data;
    // The state comes last: set_state tells the parent, which then sees the new data and may even
    // delete the item, so the reference mustn't be used afterwards.
    return !(from.mask & LVIF_STATE) || set_state(from.item, from.state, from.state_mask);
}

// The parent may refuse the change. What the item takes from others, the focus or the only selection, they
// lose before it gets it.
bool WsListView::set_state(int32_t item, uint32_t state, uint32_t mask) {
    if (!exists(item))
        return false;
    // Only bits that are in the mask and really change go on. A selected item told to be focused
    // instead, state 1 under mask 3, differs in 3, with new_state 1 and old_state 2.
    const uint32_t differing = (state_of(item) ^ state) & mask & WS_ITEM_STATE_BITS;
    if (!differing)
        return true;
    const uint64_t serial = items_[item]->serial;
    WsListNotify record = {
        .item = item, .new_state = state & differing, .old_state = ~state & differing, .changed = LVIF_STATE};
    if (notify_item(LVN_ITEMCHANGING, record))
        return false;
    if (record.new_state & LVIS_SELECTED && has_style(LVS_SINGLESEL))
        unselect_others(index_of(serial, item));
    if (record.new_state & LVIS_FOCUSED)
        set_state(selection_.caret, 0, LVIS_FOCUSED);
    // Each notification above can run the parent's code, so the index is looked up again, and the
    // state below is read afresh.
    item = record.item = index_of(serial, item);
    if (item < 0)
        return false;

    const uint32_t now = (state_of(item) & ~differing) | record.new_state;
    // Another selection may remain because the parent refused to lose it, or may have come
    // meanwhile; the whole change is then dropped, and the call succeeds only if the item is
    // selected already.
    if (record.new_state & LVIS_SELECTED && has_style(LVS_SINGLESEL) && selection_.count() > 0)
        return selection_.contains(item);
    items_[item]->state = now & ~SELECTION_BITS;
    selection_.set(item, now & LVIS_SELECTED);
    if (differing & LVIS_FOCUSED) {
        invalidate_item(selection_.caret);
        selection_.caret = now & LVIS_FOCUSED ? item : -1;
    }
    invalidate_item(item);
    notify_item(LVN_ITEMCHANGED, record);
    return true;
}

void WsListView::set_all_states(uint32_t state, uint32_t mask) {
    // The end is fixed beforehand, so items added by the parent meanwhile don't prolong the loop;
    // set_state rejects an index that has gone.
    for (int32_t item = 0, end = count(); item < end; ++item)
        set_state(item, state, mask);
}

void WsListView::unselect_others(int32_t item) {
    const std::vector<int32_t> selected(selection_.items().begin(), selection_.items().end());
    for (auto other = selected.rbegin(); other != selected.rend(); ++other) {
        if (*other != item)
            set_state(*other, 0, LVIS_SELECTED);
    }
}

bool WsListView::delete_item(int32_t item) {
    if (!exists(item) || items_[item]->going)
        return false;
    const uint64_t serial = items_[item]->serial;
    // From here a second delete of the same item is refused, so it is still there for the erase,
    // wherever the parent has moved it.
    items_[item]->going = true;
    if (edited_ == serial)
        close_editor(false);
    notify_item(LVN_DELETEITEM, {.item = index_of(serial, item)});
    item = index_of(serial, item);
    items_.erase(items_.begin() + item);
    selection_.item_removed(item, count());
    ++revision_;
    changed();
    return true;
}

// The items go from the last to the first, which moves none. Those that come meanwhile stay.
void WsListView::delete_all() {
    if (items_.empty())
        return;
    const uint64_t last = last_serial_;
    notify_item(LVN_DELETEALLITEMS, {});
    for (int32_t item = count() - 1; item >= 0; --item) {
        // A plain delete raises revision_ by one, say from 10 to 11. If it reaches 12, the parent
        // has changed the items too, and the walk starts again at the end, passing over those with
        // later serials.
        const uint64_t expected = revision_ + 1;
        if (items_[item]->serial <= last && delete_item(item) && revision_ != expected)
            item = count();
    }
}

bool WsListView::sort(const WsListSort& how) {
    // A copy, as compare may run code that changes items_ while the sort reads.
    std::vector<uintptr_t> data;
    for (const auto& item : items_)
        data.push_back(item->data);
    const auto order = ws_sorted_order(data, how.compare, how.context, how.loose, revision_);
    if (!order)
        return false;

    std::deque<std::unique_ptr<Item>> sorted;
    WsSelection selection;
    for (const int32_t old : *order) {
        const auto place = static_cast<int32_t>(sorted.size());
        selection.set(place, selection_.contains(old));
        if (selection_.caret == old)
            selection.caret = place;
        if (selection_.anchor == old)
            selection.anchor = place;
        // The parent is told of nothing until items_ has been replaced, so it can't come upon a
        // list whose pointers are moved out.
        sorted.push_back(std::move(items_[old]));
    }
    items_ = std::move(sorted);
    selection_ = std::move(selection);
    ++revision_;
    changed();
    return true;
}

void WsListView::set_extended_style(uint32_t mask, uint32_t bits) {
    const uint32_t differing = (extended_ ^ bits) & mask;
    // Flipping the differing bits sets those in the mask and keeps the rest: 0101 with bits 0011
    // and mask 0110 becomes 0011.
    extended_ ^= differing;
    if (differing & LVS_EX_CHECKBOXES) {
        // Turning the boxes on or off resets every item's state image, without telling the parent.
        const uint32_t box = has_extended(LVS_EX_CHECKBOXES) ? ws_state_image_bits(WS_ITEM_UNCHECKED) : 0;
        for (const auto& item : items_)
            item->state = (item->state & ~WS_STATE_IMAGE_MASK) | box;
    }
    changed();
}

// --- Columns -----------------------------------------------------------------------------------------------
// The labels stay where they are when column 0 comes or goes.

int32_t WsListView::insert_column(int32_t index, const WsListColumn& from) {
    if (index < 0)
        return -1;
    index = std::min(index, header_->count());
    header_->insert(index);
    for (const auto& item : items_) {
        // Cells from this column onwards shift with it. A row with 2 sub-items gets a new cell for
        // index 1 or 2; for 3 it is too short to need one.
        if (index > 0 && index <= std::ssize(item->sub_items))
            item->sub_items.emplace(item->sub_items.begin() + index - 1);
    }
    // This ends in the header's set_width, whose on_change marks the layout; insert alone doesn't.
    set_column(index, from);
    return index;
}

bool WsListView::delete_column(int32_t index) {
    if (!header_->column(index))
        return false;
    header_->remove(index);
    for (const auto& item : items_) {
        if (index > 0 && index <= std::ssize(item->sub_items))
            item->sub_items.erase(item->sub_items.begin() + index - 1);
    }
    changed();
    return true;
}

bool WsListView::get_column(int32_t index, WsListColumn& into) const {
    const WsColumn* column = header_->column(index);
    if (!column)
        return false;
    // DT_LEFT stands twice in the table; the search stops at the first, so format 3 reads back as
    // 0.
    if (into.mask & LVCF_FMT)
        into.format = std::ranges::find(ALIGNMENTS, column->alignment) - ALIGNMENTS;
    if (into.mask & LVCF_WIDTH)
        into.width = column->width;
    if (into.mask & LVCF_TEXT)
        into.text.receive(column->title);
    if (into.mask & LVCF_SUBITEM)
        into.sub_item = index;
    return true;
}

bool WsListView::set_column(int32_t index, const WsListColumn& from) {
    WsColumn* column = header_->column(index);
    if (!column)
        return false;
    if (from.mask & LVCF_FMT)
        column->alignment = ALIGNMENTS[from.format & LVCFMT_JUSTIFYMASK];
    // The title is set before the width, which may be LVSCW_AUTOSIZE_USEHEADER and then measures
    // it. Without a new width the old one is passed on, so that a changed title or alignment still
    // leads to a repaint.
    if (from.mask & LVCF_TEXT)
        column->title = from.text.view();
    return set_column_width(index, from.mask & LVCF_WIDTH ? from.width : column->width);
}

bool WsListView::set_column_width(int32_t index, int32_t width) {
    const WsColumn* column = header_->column(index);
    if (!column)
        return false;
    if (width == LVSCW_AUTOSIZE || width == LVSCW_AUTOSIZE_USEHEADER) {
        const int32_t title = width == LVSCW_AUTOSIZE ? 0 : ws_text_extent(font(), column->title).width;
        // With text 40 wide and a title 60 wide, column 1 becomes 52 or, with the title counted,
        // 72; column 0 adds the indent of its labels.
        width = std::max(title, widest_text(index) + (index ? 0 : label_indent())) + 2 * WsHeader::PADDING;
    }
    // Any other negative width ends as 0 in set_width.
    header_->set_width(index, width);
    return true;
}
