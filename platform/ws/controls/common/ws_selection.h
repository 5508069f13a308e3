// What lists, views and trees share in finding and choosing items. Items count from 0, and -1 is none.
// Nothing here knows a window.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum class WsSelectMode {
    Single,
    Multiple, // A click toggles an item, and keys only move the caret.
    Extended, // Shift selects from the anchor; with Ctrl a click toggles, and keys only move the caret.
};

// How the user has come to an item. Space counts as a click on the caret's.
struct WsGesture {
    bool by_click = false;
    bool shift = false;
    bool control = false;
};

// Its work grows with the number of selected items, never with the length of the list.
class WsSelection {
public:
    int32_t caret = -1;  // the item that the keyboard is on
    int32_t anchor = -1; // where a range begins

    std::span<const int32_t> items() const { return items_; } // in rising order
    int32_t count() const { return static_cast<int32_t>(items_.size()); }
    int32_t first() const { return items_.empty() ? -1 : items_.front(); }
    bool contains(int32_t item) const;

    bool set(int32_t item, bool selected);          // It tells whether that is a change.
    void select_range(int32_t first, int32_t last); // Nothing else stays selected.
    void clear() { items_.clear(); }

    // The selection follows the list's own changes. A caret whose item goes passes to its neighbour.
    void item_inserted(int32_t item);
    void item_removed(int32_t item, int32_t items_left);

    // Moves caret and anchor, and selects as the gesture asks.
    void choose(int32_t item, WsSelectMode mode, WsGesture gesture);

    // The items that are selected in one of the two only. A control whose owner may refuse each change lets a
    // copy `choose`, and then makes these changes one by one.
    std::vector<int32_t> differences(const WsSelection& other) const;

private:
    std::vector<int32_t> items_;
};

// The row to which Up, Down, Home, End or a page key leads; nothing for other keys and in an empty list.
std::optional<int32_t> ws_row_for_key(uint32_t key, int32_t current, int32_t count, int32_t rows_in_sight);

using WsItemText = std::function<std::u16string(int32_t item)>;

enum class WsMatch { Beginning, Whole };

// Searches without case, from behind the item `after` round to it; from the start if that is no item.
std::optional<int32_t> ws_find_item(std::u16string_view text, WsMatch match, int32_t after, int32_t count,
                                    const WsItemText& text_of);

// Finds items by what the user types. Characters in quick succession make a word; the same one again, or one
// with which no item goes on, leads to the next item that begins with it.
class WsTypeAhead {
public:
    std::optional<int32_t> find(char16_t typed, int32_t current, int32_t count, const WsItemText& text_of);
    bool goes_on() const; // The next character belongs to the word.

private:
    std::u16string word_;
    uint32_t last_time_ = 0;
};
