// What all text fields share: selection, caret, keys, mouse, clipboard, undo, scrolling and the messages of
// ws_edit.h. As it stands it is the class "edit". A field with rules of its own overrides the three ways by
// which text comes in.
#pragma once

#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/common/ws_tab_stops.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/text/ws_text_document.h"

class WsTextField : public WsScrolledControl {
protected:
    enum class Source {
        Typing,  // Characters typed in a row are undone together.
        Command, // paste, cut, delete, and the like
        Program, // It can't be undone, and need not fit the window.
    };

    // --- The ways in ---------------------------------------------------------------------------------------

    virtual void set_text(std::u16string_view text);
    virtual void enter(std::u16string_view text, Source source); // in the place of the selection
    virtual void erase(bool backwards, bool by_word);            // the selection, or beside the caret

    // --- What they work with -------------------------------------------------------------------------------

    const WsTextDocument& document() const { return document_; }
    WsTextRange selection() const { return {std::min(anchor_, caret_), std::max(anchor_, caret_)}; }
    size_t caret() const { return caret_; }
    bool read_only() const { return has_style(ES_READONLY); }
    std::u16string in_case(std::u16string_view text) const;
    void select(size_t anchor, size_t caret);

    // Changes the text as it is told, marks it modified, and reports that. The result is `alive()`.
    bool replace(WsTextRange range, std::u16string_view text, size_t caret, Source source);

    // Shows the same value in another form. That is no change, and nobody is told.
    void restate(std::u16string_view text);

    virtual bool multiline() const { return has_style(ES_MULTILINE); }
    virtual WsRect text_area() const { return client_rect(); } // what the field has of the client area
    virtual WsBrush background(WsDc dc) const;

    // --- Handlers ------------------------------------------------------------------------------------------

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    bool on_create(const WsCreation& creation) override;
    void paint(WsPainter& painter) override;
    void on_resize(WsSize size) override;
    void on_style_changed(uint32_t before) override;
    void on_font_changed() override;
    void on_focus(bool gained, WsWindow other) override;
    uint32_t wanted_keys() const override;
    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t unit) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_drag(WsPoint point) override;
    void on_scroll(WsBar bar, uintptr_t wparam) override;
    bool on_wheel(int32_t notches, const WsMouseEvent& event) override;
    WsCursor cursor_at(WsPoint point) const override;
    void on_timer(uint32_t id) override;

    static constexpr uint32_t CARET_TIMER = WS_FIRST_CONTROL_TIMER;

private:
    // Putting `removed` in the place of `inserted` undoes the last change.
    struct Undo {
        WsTextRange inserted;
        std::u16string removed;
        bool open = false; // More typing joins it.
    };

    // ws_text_field.cpp: the text and the messages
    std::optional<intptr_t> on_line_message(const WsMessage& message);
    intptr_t tell_selection(uint32_t* from, uint32_t* to) const;
    intptr_t copy_line(int32_t index, char16_t* buffer) const;
    intptr_t line_length(int32_t position) const;
    bool would_fit(std::u16string_view text);
    size_t room_for(std::u16string_view text, Source source);
    bool report_change();
    void copy() const;
    void paste();
    bool undo();
    bool on_command_message(uint32_t number);

    // ws_text_field_view.cpp: where things are, and painting
    WsExtent extent() const override;
    WsRect viewport() const override;
    WsBarUse bar_use(WsBar bar) const override;
    void on_scrolled(WsPoint before) override;
    void report_scrolling(WsPoint before) const;
    bool wraps() const;
    WsTextShape wanted_shape() const;
    void reshape();
    int32_t indent(const WsDocumentLine& line) const;
    WsRect caret_at(size_t position) const; // in the content
    size_t position_at(WsPoint content) const;
    void invalidate_text(WsTextRange range) const;
    void place_caret() const;
    void restart_caret();
    void reveal_caret();

    // ws_text_field_input.cpp: keys and mouse
    std::optional<size_t> key_target(const WsKeyEvent& event);
    size_t move_by_lines(int32_t lines);
    uint32_t key_command(const WsKeyEvent& event) const;
    void show_menu(intptr_t where);

    WsTextDocument document_;
    size_t anchor_ = 0;
    size_t caret_ = 0;
    std::optional<int32_t> column_; // the x that Up and Down keep to
    std::optional<Undo> undo_;
    bool modified_ = false;
    size_t limit_ = 0;
    WsTextRange drag_word_;   // the word with which a double click has begun a drag
    char16_t first_half_ = 0; // of a surrogate pair that is being typed

    uint32_t bars_ = 0; // WS_HSCROLL and WS_VSCROLL as the window was created
    int32_t left_margin_ = 2;
    int32_t right_margin_ = 2;
    WsTabStops tab_stops_;
    WsFontMetrics metrics_;
    bool caret_lit_ = false;
    uint32_t blinks_left_ = 0;
};
