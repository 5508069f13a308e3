// What all editors of text share, be it plain or formatted: selection, caret, keys, mouse and the pop-up
// menu. The text itself, its lines and its painting are the derived class's. Keys and menu send the editor
// WM_CUT, WM_COPY, WM_PASTE, WM_CLEAR, WM_UNDO and EM_SETSEL, which it must answer.
#pragma once

#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/text/ws_text_places.h"

class WsTextEditor : public WsScrolledControl {
public:
    WsTextRange selection() const { return {std::min(anchor_, caret_), std::max(anchor_, caret_)}; }
    size_t anchor() const { return anchor_; }
    size_t caret() const { return caret_; }
    void select(size_t anchor, size_t caret);

protected:
    enum class Source {
        Typing,  // Characters typed or erased in a row are undone together.
        Command, // paste, cut, delete, and the like
        Program, // It can't be undone, and need not fit the window.
    };

    static constexpr int32_t CARET_WIDTH = 1;
    static constexpr uint32_t CARET_TIMER = WS_FIRST_CONTROL_TIMER;

    // --- What it needs -------------------------------------------------------------------------------------

    virtual const WsTextPlaces& places() const = 0;
    virtual bool multiline() const = 0;
    virtual bool read_only() const = 0;
    virtual bool can_undo() const = 0;
    virtual bool is_secret() const { return false; }
    virtual bool composes() const { return !read_only() && !is_secret(); } // with an input method

    virtual WsRect caret_at(size_t position) const = 0; // in the content, and as high as its line
    virtual size_t position_at(WsPoint content) const = 0;
    virtual void invalidate_text(WsTextRange range) const = 0;

    virtual void enter(std::u16string_view text, Source source) = 0; // in the place of the selection
    virtual void erase(bool backwards, bool by_word) = 0;            // the selection, or beside the caret
    virtual void on_selected() = 0;

    // The user may have scrolled from there.
    virtual void report_scrolling(WsPoint before) const = 0;

    // --- What it offers ------------------------------------------------------------------------------------

    void put_selection(size_t anchor, size_t caret); // after the text has changed; nothing is made invalid
    WsTextRange range_to_erase(bool backwards, bool by_word) const;
    virtual void reveal_caret() { reveal(caret_at(caret_)); }
    void restart_caret();
    void paint_caret(const WsPainter& painter, WsColor color) const;
    void show_menu(intptr_t where);

    uint32_t wanted_keys() const override;
    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t unit) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_drag(WsPoint point) override;
    void on_scroll(WsBar bar, uintptr_t wparam) override;
    void on_scrolled(WsPoint before) override;
    bool on_wheel(int32_t notches, const WsMouseEvent& event) override;
    void on_timer(uint32_t id) override;
    void place_caret() const; // tells the input method

private:
    std::optional<size_t> key_target(const WsKeyEvent& event);
    size_t move_to_height(int32_t y);
    uint32_t key_command(const WsKeyEvent& event) const;

    size_t anchor_ = 0;
    size_t caret_ = 0;
    std::optional<int32_t> column_;  // the x that Up and Down keep to
    WsTextRange drag_word_;          // the word with which a double click has begun a drag
    char16_t first_half_ = 0;        // of a surrogate pair that is being typed
    bool backspace_is_done_ = false; // The key has erased, so its character doesn't.
    bool caret_lit_ = false;
    uint32_t blinks_left_ = 0;
};
