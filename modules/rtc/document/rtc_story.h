// The text of one band, and how it falls into lines on the screen. Positions are UTF-16 units, and the end of
// a paragraph counts as CR LF. An edit costs as much as the paragraphs that it touches, however long the rest
// is.
#pragma once

#include "rtc/document/rtc_typesetter.h"
#include "ws/controls/text/ws_text_places.h"

namespace rtc {

// Other paragraphs in the place of `count` paragraphs. Every change of a story is one.
struct Splice {
    size_t first;
    size_t count;
    Passage paragraphs;
};

struct Search {
    std::u16string text;
    bool forwards;
    bool ignores_case;
    bool whole_word;
};

class Story final : public WsTextPlaces {
public:
    explicit Story(Typesetter& screen);

    // --- Reading -------------------------------------------------------------------------------------------

    size_t paragraph_count() const { return blocks_.size(); }
    const Paragraph& paragraph(size_t index) const { return blocks_[index].paragraph; }
    size_t paragraph_at(size_t position) const { return block_with(&Offset::position, position); }
    size_t start_of(size_t index) const { return offset_of(index).position; }

    Passage passage(WsTextRange range) const; // A page break before it is no part of it.
    Passage passage() const { return passage({0, length()}); }
    std::u16string text(WsTextRange range) const; // with what fields show, so that it may be longer
    const Run* run_at(size_t position) const;
    Style style_of(WsTextRange range) const; // that of its first character, or of the one before a caret

    // The nearest find that lies wholly on that side of the position. None goes over a paragraph's end, and
    // one in what a field shows takes in the whole field.
    std::optional<WsTextRange> find(const Search& search, size_t position) const;

    size_t length() const override { return total_.position - PARAGRAPH_END.size(); }
    char16_t unit_at(size_t position) const override;
    size_t next(size_t position) const override;
    size_t previous(size_t position) const override;
    WsTextRange line_around(size_t position) const override { return line(line_of(position)); }

    // --- Changing ------------------------------------------------------------------------------------------

    Splice apply(Splice splice); // The result undoes it.

    // A change is first told as a splice, which is then applied.
    Splice replacing(WsTextRange range, Passage passage) const;
    Splice restyling(WsTextRange range, const std::function<void(Style&)>& change) const;
    Splice reformatting(WsTextRange range, const std::function<void(Format&)>& change) const;

    // --- Lines, which count from 0 -------------------------------------------------------------------------

    void set_column(int32_t width, bool wraps);
    void measure_anew();

    WsSize size() const; // The width shrinks only when the column is set.
    size_t line_count() const { return total_.line; }
    size_t line_of(size_t position) const;
    size_t line_at_height(int32_t y) const;
    WsTextRange line(size_t number) const; // empty within a long field
    int32_t top_of_line(size_t number) const;

    WsRect box_of(size_t position) const; // without a width, and as high as its line
    size_t position_at(WsPoint point) const;
    std::optional<size_t> inset_at(WsPoint point) const;

    void paint(WsDc dc, WsPoint origin, WsTextRange selection, WsColor selection_color) const;

    // A paragraph as it is set on paper; that too is kept until the paragraph changes.
    const Setting& on_paper(size_t index, Typesetter& paper, WsSize room) const;

private:
    struct Offset {
        size_t position = 0;
        size_t line = 0;
        size_t y = 0;

        Offset operator+(const Offset& other) const {
            return {position + other.position, line + other.line, y + other.y};
        }
        Offset operator-(const Offset& other) const {
            return {position - other.position, line - other.line, y - other.y};
        }
    };
    struct Block {
        Paragraph paragraph;
        Setting screen;
        mutable std::optional<Setting> paper = {};

        size_t length() const { return screen.length(); }
        Offset extent() const {
            return {length() + PARAGRAPH_END.size(), screen.lines.size(), size_t(screen.height())};
        }
    };
    struct PlacedLine {
        const Block& block;
        const Setting::Line& line;
        size_t base; // where the paragraph begins
        int32_t top;
    };

    void break_lines(Block& block);
    Offset offset_of(size_t index) const;
    size_t block_with(size_t Offset::*measure, size_t value) const;
    PlacedLine placed(size_t number) const;

    Typesetter& screen_;
    std::vector<Block> blocks_;
    Offset total_;
    int32_t column_width_ = 0;
    bool wraps_ = false;
    int32_t widest_ = 0;

    // Where the blocks begin. An edit drops those behind it, and they are summed up only as far as is asked.
    mutable std::vector<Offset> offsets_ = {{}};
};

} // namespace rtc
