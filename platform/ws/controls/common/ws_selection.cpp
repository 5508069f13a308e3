/*
 * Keeps the selected items as a sorted list of distinct indexes, and finds rows by key or by typed
 * text. Binary search and the set operations rely on that order, so every change to the list has
 * to keep it. `choose` turns a gesture into a range or a single change, and the type-ahead turns
 * characters into calls of `ws_find_item`.
 */
#include "ws/controls/common/ws_selection.h"

#include "shr/text/shr_text.h"
#include "ws/ws_keys.h"
#include "ws/ws_message.h"

#include <algorithm>
#include <numeric>

bool WsSelection::contains(int32_t item) const {
    return std::ranges::binary_search(items_, item);
}

bool WsSelection::set(int32_t item, bool selected) {
    const auto place = std::ranges::lower_bound(items_, item);
    // The lower bound serves both as the test for presence and as the place to insert, which keeps
    // the order and prevents duplicates.
    if (item < 0 || selected == (place != items_.end() && *place == item))
        return false;
    if (selected)
        items_.insert(place, item);
    else
        items_.erase(place);
    return true;
}

void WsSelection::select_range(int32_t first, int32_t last) {
    const int32_t from = std::max(std::min(first, last), 0);
    // The ends may come in either order: 7 and 3 give five items from 3. If both are -1, the size
    // is 0 and the selection empties.
    items_.resize(std::max(std::max(first, last) - from + 1, 0));
    std::iota(items_.begin(), items_.end(), from);
}

void WsSelection::item_inserted(int32_t item) {
    // With 2 and 5 selected, an insertion at 5 leaves 2 and 6; the new item isn't selected.
    for (auto later = std::ranges::lower_bound(items_, item); later != items_.end(); ++later)
        ++*later;
    // The comparison adds 0 or 1, and a mark of -1 stays.
    for (int32_t* mark : {&caret, &anchor})
        *mark += *mark >= item;
}

void WsSelection::item_removed(int32_t item, int32_t items_left) {
    set(item, false);
    // The removed item has to be out of the list first, or it would be moved down onto its
    // neighbour.
    for (auto later = std::ranges::lower_bound(items_, item); later != items_.end(); ++later)
        --*later;
    for (int32_t* mark : {&caret, &anchor})
        *mark = std::min(*mark - (*mark > item), items_left - 1);
}

void WsSelection::choose(int32_t item, WsSelectMode mode, WsGesture gesture) {
    caret = item;
    if (mode == WsSelectMode::Extended && gesture.shift && anchor >= 0) {
        // The anchor stays, so a further Shift gesture spans the range anew from there. With Ctrl
        // the range is added: anchor 2, item 4 and a selection of 0 and 3 give 0, 2, 3, 4.
        const std::vector<int32_t> kept = gesture.control ? items_ : std::vector<int32_t>();
        select_range(anchor, item);
        std::vector<int32_t> both;
        std::ranges::set_union(kept, items_, std::back_inserter(both));
        items_ = std::move(both);
        return;
    }
    const bool toggles =
        mode == WsSelectMode::Multiple || (mode == WsSelectMode::Extended && gesture.control);
    // Only the caret has moved by now; the anchor waits for a click.
    if (toggles && !gesture.by_click)
        return;
    anchor = item;
    if (toggles)
        set(item, !contains(item));
    else
        select_range(item, item);
}

std::vector<int32_t> WsSelection::differences(const WsSelection& other) const {
    std::vector<int32_t> different;
    std::ranges::set_symmetric_difference(items_, other.items_, std::back_inserter(different));
    return different;
}

std::optional<int32_t> ws_row_for_key(uint32_t key, int32_t current, int32_t count, int32_t rows_in_sight) {
    if (count <= 0)
        return std::nullopt;
    // A page is one row less than is in sight, so that one row stays as a link.
    const int32_t page = std::max(rows_in_sight - 1, 1);
    const auto within = [&](int32_t row) {
        return std::clamp(row, 0, count - 1);
    };
    switch (key) {
    case VK_UP: return within(current - 1);
    case VK_DOWN: return within(current + 1);
    case VK_PRIOR: return within(current - page);
    // Without a current row, -1 counts as row 0 here, or the page would fall one short.
    case VK_NEXT: return within(std::max(current, 0) + page);
    case VK_HOME: return 0;
    case VK_END: return count - 1;
    default: return std::nullopt;
    }
}

std::optional<int32_t> ws_find_item(std::u16string_view text, WsMatch match, int32_t after, int32_t count,
                                    const WsItemText& text_of) {
    const int32_t first = after >= 0 && after < count ? after + 1 : 0;
    for (int32_t step = 0; step < count; step++) {
        // After item 2 of 5 the order is 3, 4, 0, 1, 2, so the item itself comes last.
        const int32_t item = (first + step) % count;
        const std::u16string whole = text_of(item);
        // An item shorter than the text isn't cut, and then fails by its length.
        const auto compared =
            std::u16string_view(whole).substr(0, match == WsMatch::Whole ? whole.size() : text.size());
        if (std::ranges::equal(compared, text, {}, shr_lower_unit, shr_lower_unit))
            return item;
    }
    return std::nullopt;
}

bool WsTypeAhead::goes_on() const {
    constexpr uint32_t PAUSE_MS = 1000; // After it a new word begins.
    // The unsigned difference stays right when the clock wraps round.
    return !word_.empty() && ws_message_time() - last_time_ < PAUSE_MS;
}

std::optional<int32_t> WsTypeAhead::find(char16_t typed, int32_t current, int32_t count,
                                         const WsItemText& text_of) {
    // Asked before the time is renewed, or the pause would never show.
    if (!goes_on())
        word_.clear();
    last_time_ = ws_message_time();

    word_ += shr_lower_unit(typed);
    if (word_.find_first_not_of(word_.back()) != word_.npos) {
        // `current - 1` tries the current item first, so a longer word can stay where it is.
        if (const auto item = ws_find_item(word_, WsMatch::Beginning, current - 1, count, text_of))
            return item;
        word_.erase(0, word_.size() - 1);
    }
    // The same letter again moves on from the current item. `word_` keeps the repeats, so "aab" is
    // still searched for as a whole.
    return ws_find_item({&typed, 1}, WsMatch::Beginning, current, count, text_of);
}
