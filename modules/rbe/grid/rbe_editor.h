// The two windows with which a cell is changed: the edit that lies over it, and the list that drops down from
// it. Both leave all decisions to the grid, which is their parent.
#pragma once

#include "rbe/definition/rbe_definition.h"
#include "ws/ws_numbers.h"
#include "ws/ws_window.h"

namespace rbe {

// The editor sends this when it has got or lost the focus; wparam is the window that has it now.
constexpr uint32_t GRID_FOCUS_MOVED = WM_USER + 0x1F0;

// It has the focus for the grid, and sends it the keys. The mouse passes through it, so that all clicks take
// the control's road. The grid gives back what is the edit's own.
class CellEditor {
public:
    WsWindow window() const { return window_; }
    bool is_open() const { return is_open_; }

    // Another text than it has, or the same one `anew`, is selected whole. It stays where it is. The kind is
    // made of ES_RIGHT and ES_FIGURES.
    void open(WsWindow grid, const Text& text, uint32_t kind, bool anew);
    // What a script makes of the text while a person types: the caret keeps its distance from the end.
    void correct(const Text& text);
    const Text& text() const { return text_; }
    bool reads_right_to_left() const;
    void set_look(bool wraps, bool reads_right_to_left) const;
    void close() { is_open_ = false; }
    void place(const WsRect& rect) const; // With an empty one it is out of sight.
    WsRect rect() const;

    // The text, when that WM_COMMAND tells that a person has changed it.
    std::optional<Text> take_change(const WsMessage& command);

    struct Selection {
        uint32_t start = 0, end = 0, length = 0;

        bool is_whole() const { return start == 0 && end == length; }
    };
    Selection selection() const;

    intptr_t give(uint32_t number, uintptr_t wparam, intptr_t lparam) const; // as to a plain edit

private:
    WsWindow window_ = 0;
    Text text_;
    bool is_open_ = false;
    bool is_being_set_ = false;
};

// It never has the focus. A click on a choice is reported to the grid as WM_COMMAND from its window.
class ChoiceList {
public:
    WsWindow window() const { return window_; }
    bool is_open() const { return window_; }

    void open(WsWindow grid, const WsRect& cell, std::vector<Choice> choices, TextView stored);
    void close();
    void press(const WsMessage& key);

    std::optional<Text> marked() const; // its stored text
    std::optional<Text> typed() const;  // the same, if a key has marked it and not the mouse

private:
    WsWindow window_ = 0;
    std::vector<Choice> choices_;
    std::optional<intptr_t> typed_; // the one that a key has marked
};

} // namespace rbe
