// A field of plain text: clipboard, undo, its lines and the messages of ws_edit.h. As it stands it is the
// class "edit". A field with rules of its own overrides the three ways by which text comes in.
#pragma once

#include "ws/controls/common/ws_tab_stops.h"
#include "ws/controls/text/ws_text_document.h"
#include "ws/controls/text/ws_text_editor.h"

class WsTextField : public WsTextEditor {
public:
    std::optional<std::u16string> take_added_text(); // as ws_take_added_text

protected:
    // --- The ways in ---------------------------------------------------------------------------------------

    virtual void set_text(std::u16string_view text);
    void enter(std::u16string_view text, Source source) override;
    void erase(bool backwards, bool by_word) override;

    // --- What they work with -------------------------------------------------------------------------------

    const WsTextDocument& document() const { return document_; }
    bool read_only() const override { return has_style(ES_READONLY); }
    bool modified() const { return modified_; }
    std::u16string in_case(std::u16string_view text) const;

    // Changes the text as it is told, marks it modified, and reports that. The result is `alive()`.
    bool replace(WsTextRange range, std::u16string_view text, size_t caret, Source source);

    // Shows the same value in another form. That is no change, and nobody is told.
    void restate(std::u16string_view text);

    virtual bool report_change(); // The result is `alive()`.
    void set_bars(uint32_t bars); // WS_HSCROLL and WS_VSCROLL

    bool multiline() const override { return has_style(ES_MULTILINE); }
    bool composes() const override { return WsTextEditor::composes() && !has_style(ES_FIGURES); }
    virtual WsRect text_area() const { return client_rect(); } // what the field has of the client area
    WsBrush background(WsDc dc) const override;

    // --- Handlers ------------------------------------------------------------------------------------------

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    bool on_create(const WsCreation& creation) override;
    void paint(WsPainter& painter) override;
    void on_resize(WsSize size) override;
    void on_style_changed(uint32_t before) override;
    void on_font_changed() override;
    void on_focus(bool gained, WsWindow other) override;
    WsCursor cursor_at(WsPoint point) const override;

private:
    // Putting `removed` in the place of `inserted` undoes the last change.
    struct Undo {
        WsTextRange inserted;
        std::u16string removed;
        bool open = false; // More typing joins it.

        // False when a key's change doesn't go on from here. It is told with what it has removed.
        bool join(WsTextRange range, std::u16string_view gone, size_t added);
    };

    // ws_text_field.cpp: the text and the messages
    const WsTextPlaces& places() const override { return document_; }
    bool is_secret() const override { return has_style(ES_PASSWORD); }
    bool can_undo() const override { return undo_.has_value(); }
    void on_selected() override;
    std::optional<intptr_t> on_line_message(const WsMessage& message);
    intptr_t tell_selection(uint32_t* from, uint32_t* to) const;
    intptr_t copy_line(int32_t index, std::span<char16_t> buffer) const;
    intptr_t line_length(int32_t position) const;
    bool would_fit(std::u16string_view text);
    size_t room_for(std::u16string_view text, Source source);
    void copy() const;
    void paste();
    bool undo();
    bool on_command_message(uint32_t number);

    // ws_text_field_view.cpp: where things are, and painting
    WsExtent extent() const override;
    WsRect viewport() const override;
    WsBarUse bar_use(WsBar bar) const override;
    bool is_aligned_right() const;
    bool begins_at_right() const override { return multiline() && is_aligned_right(); }
    void report_scrolling(WsPoint before) const override;
    bool wraps() const;
    WsTextShape wanted_shape() const;
    void reshape();
    int32_t indent(const WsDocumentLine& line) const;
    WsRect caret_at(size_t position) const override;
    size_t position_at(WsPoint content) const override;
    void invalidate_text(WsTextRange range) const override;
    WsRect with_accents(const WsRect& lines) const;
    void reveal_caret() override;

    WsTextDocument document_;
    std::optional<Undo> undo_;
    bool modified_ = false;
    size_t limit_ = 0;
    std::optional<size_t> taken_; // All before this position is as it was told.

    uint32_t bars_ = 0; // At first they are those with which the window was created.
    int32_t left_margin_ = 2;
    int32_t right_margin_ = 2;
    WsTabStops tab_stops_;
    WsFontMetrics metrics_;
};
