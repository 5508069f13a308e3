// The engine's window. It shows one band at a time, or in the preview whole pages.
//
// Whatever changes the document reports that last, since the event's script may change anything again or
// destroy the window. Lines and columns count from 1 here, as at the border.
#pragma once

#include "rtc/document/rtc_pages.h"
#include "shr/printing/shr_print.h"
#include "ws/controls/text/ws_text_editor.h"

#include <deque>

namespace rtc {

// What scripts set and read back as it is.
struct Options {
    int32_t back_color = 0; // Both colours are as scripts know them.
    int32_t field_color = 0;
    int32_t transparency = 0;
    int32_t undo_depth = 0;
    int32_t unit = 0;
    bool horizontal_bar = false;
    bool vertical_bar = false;
    bool word_wrap = false;
    bool modified = false;
    bool display_only = false;
    bool pop_menu = false;
    bool header_footer = false;
    bool control_characters = false;
    bool fields_visible = false;
    bool field_names = false;
    bool pictures_as_frames = false;
    bool ruler_bar = false;
    bool status_bar = false;
    bool toolbar = false;
    std::u16string document_name;
    std::u16string pointer;
};

// The answer to a call that fills a block.
int32_t fill(std::u16string_view text, char16_t* block, size_t capacity);

class Control final : public WsTextEditor {
public:
    const Story& story() const { return stories_[band_]; }

    // --- rtc_view.cpp: options, lines and pages ------------------------------------------------------------

    Options options;
    void apply_options();

    const Paper& paper() const { return paper_; }
    bool set_paper(const Paper& paper);
    const Pages& pages();

    void show_band(RtcBand band);
    bool is_preview() const { return preview_; }
    bool show_preview(bool wanted);

    struct Place {
        int32_t line = 0;
        int32_t column = 0;
    };
    Place place_of(size_t position) const;
    void tell_selection(const RtcSelectionCells& cells) const;
    bool show_selection(WsTextRange range);
    bool move_caret(Place place);
    bool extend_selection(int32_t count, int32_t lines_down);

    int32_t view_top(size_t position) const;
    bool scroll_lines(int32_t count);
    size_t current_page();
    bool turn_page(int32_t step);

    // --- rtc_editing.cpp -----------------------------------------------------------------------------------

    Style current_style() const;
    Format current_format() const;
    bool restyle(const std::function<void(Style&)>& change);
    bool reformat(const std::function<void(Format&)>& change);

    bool replace_selection(std::u16string_view text);
    bool insert(Inset inset);
    bool paste_rtf(std::u16string_view text, RtcBand band);

    // `copy`, `cut` and `clear` give the number of characters.
    int32_t copy() const;
    int32_t cut();
    int32_t clear();
    bool paste();
    bool clear_all();

    bool can_undo() const override { return !history_.empty(); }
    bool undo();

    // Both give the length of what they have found and selected.
    int32_t find(Search search, bool from_caret);
    int32_t find_next();

    // --- rtc_fields.cpp: input fields, and the rows that fill them -----------------------------------------

    const Field* current_field() const; // the selected one, or the one that the caret touches
    const Field* field_named(std::u16string_view name) const;
    bool locate_field(RtcLocation location, std::u16string_view name);
    bool change_field(std::u16string_view name, std::u16string_view data);
    bool delete_field();

    bool share_rows(OsHandle rowboard_object);
    int32_t row() const { return row_; }
    bool show_row(int32_t row);

    // --- rtc_documents.cpp: files and printing -------------------------------------------------------------

    std::u16string rtf(bool selected) const;
    bool insert_document(std::u16string_view file, bool clears, RtcFormat format);
    bool save_document(const std::u16string& file, RtcFormat format);
    bool insert_picture(std::u16string_view file);
    bool insert_picture_bytes(std::string bytes);

private:
    // One change of the document, or what undoes it.
    struct Step {
        std::vector<std::pair<RtcBand, Splice>> splices;
        RtcBand band;          // that is shown afterwards
        WsTextRange selection; // afterwards
    };
    struct BandView {
        WsTextRange selection;
        WsPoint origin;
    };

    // rtc_editing.cpp
    Step apply(Step step);
    bool change(Step step, Source source = Source::Command);
    bool replace(WsTextRange range, Passage passage, Source source = Source::Command);
    void load(Document document);
    void enter(std::u16string_view text, Source source) override;
    void erase(bool backwards, bool by_word) override;
    void on_selected() override;

    // rtc_fields.cpp
    using FieldData = std::function<std::optional<std::u16string>(const Field&)>;
    std::optional<size_t> current_field_position() const;
    static std::optional<Paragraph> filled(const Paragraph& paragraph, const FieldData& data_of);
    Step filling_fields(const FieldData& data_of) const;
    void fill_from_row(Passage& passage) const;

    // rtc_documents.cpp
    Document document() const;
    std::optional<std::string> readable_file(RtcFormat format) const;
    void begin_paper();
    void end_paper();
    std::optional<std::string> pdf();
    bool print(const RichTextPrintRequest& request);
    bool print_page(ShrPrintJob job, size_t page);

    // rtc_view.cpp
    const WsTextPlaces& places() const override { return story(); }
    bool multiline() const override { return true; }
    bool read_only() const override { return options.display_only || preview_; }
    WsRect viewport() const override;
    WsExtent extent() const override;
    WsBarUse bar_use(WsBar bar) const override;
    WsRect caret_at(size_t position) const override;
    size_t position_at(WsPoint content) const override { return story().position_at(content); }
    void invalidate_text(WsTextRange range) const override;
    void reveal_caret() override;
    void on_scrolled(WsPoint before) override;
    void on_resize(WsSize size) override;
    void refresh();
    void forget_pages();
    void paint(WsPainter& painter) override;
    void on_timer(uint32_t id) override;
    void paint_text(const WsPainter& painter);
    void paint_preview(const WsPainter& painter);

    // rtc_window.cpp
    intptr_t report(RtcEvent event, std::initializer_list<intptr_t> arguments = {}) const;
    void report_scrolling(WsPoint before) const override;
    void report_inset(WsPoint point);
    bool on_create(const WsCreation& creation) override;
    std::optional<intptr_t> on_message(const WsMessage& message) override;
    std::optional<intptr_t> on_edit_message(const WsMessage& message);
    void on_font_changed() override;
    void on_focus(bool gained, WsWindow other) override;
    bool on_key(const WsKeyEvent& event) override;
    bool on_preview_key(uint32_t key);
    void pass_field(bool selects);
    bool on_char(char16_t unit) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    WsCursor cursor_at(WsPoint point) const override;

    Typesetter screen_{WS_DENSITY_DOWN};
    Typesetter printer_{PAPER_DENSITY};
    ByBand<Story> stories_ = {{Story(screen_), Story(screen_), Story(screen_)}};
    Paper paper_;
    Style base_style_;

    RtcBand band_ = RtcBand::Detail;
    ByBand<BandView> views_ = {}; // of the bands that aren't shown
    bool preview_ = false;
    std::optional<Pages> pages_;
    std::vector<Pages::Start> begun_pages_ = {{}};          // while they are printed
    std::optional<Paper> printed_paper_;                    // likewise, whatever events change
    std::optional<std::pair<size_t, WsSurface>> previewed_; // the page that was last shown

    std::deque<Step> history_;
    bool is_typing_ = false;            // More typing joins the last step.
    std::optional<Style> typing_style_; // chosen while nothing was selected
    std::optional<Search> search_;

    OsHandle rows_ = 0;
    int32_t row_ = 0;

    mutable const intptr_t* event_record_ = nullptr;
    bool drops_characters_ = false; // of a key that a script has refused
    bool withholds_menu_ = false;
};

} // namespace rtc
