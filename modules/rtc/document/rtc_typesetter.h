// Measures paragraphs, breaks them into lines and paints those, for a DC of one density. Runs are shaped by
// the window layer; all distances here are pixels.
#pragma once

#include "rtc/document/rtc_text.h"
#include "ws/controls/text/ws_text_places.h"
#include "ws/draw/ws_text_layout.h"

#include <map>
#include <optional>

namespace rtc {

// What a paragraph's units measure, and where they lie. Measuring is the costly part, and outlasts a change
// of the width.
//
// A field is one unit of the paragraph, but has a cell for each that it shows, and so can go over several
// lines. Of these the caret can stand in the first, before the field, and in the last, behind it.
struct Setting {
    struct Cell : WsTextLayout::Unit {
        int32_t ascent = 0;
        int32_t descent = 0;
        int32_t x = 0;
    };
    struct Line {
        size_t from; // A line that begins within a field has the offset behind that.
        size_t to;
        WsTextRange cells;
        int32_t top; // from that of the paragraph, which may have space above its first line
        int32_t height;
        int32_t ascent;
        int32_t right; // where its last unit ends
    };

    std::vector<Cell> cells; // one for each unit that is shown, and one for the end
    std::vector<Line> lines;
    int32_t column_width = 0; // for which the lines were made
    int32_t tallest = 0;      // likewise
    int32_t widest = 0;       // with the margins
    int32_t space_below = 0;

    int32_t height() const { return lines.back().top + lines.back().height + space_below; }
    size_t length() const { return offset_of(cells.size() - 1); } // of the paragraph
    size_t line_of(size_t offset) const; // An offset at a break belongs to the later line.
    int32_t x_of(const Line& line, size_t offset) const { return x_of_cell(line, cell_of(offset)); }
    int32_t x_of_cell(const Line& line, size_t cell) const {
        return cell < line.cells.to ? cells[std::max(cell, line.cells.from)].x : line.right;
    }

    size_t cell_of(size_t offset) const;
    size_t offset_of(size_t cell) const; // the one behind the field for all cells of that but the first

    // The paragraph with what its fields show in their place, if it has any.
    std::optional<Paragraph> filled;

    // From these places on, up to the next field, offsets and cells go side by side.
    struct Mark {
        size_t offset = 0;
        size_t cell = 0;
    };
    std::vector<Mark> marks = {{}};
};

// What the screen shows beside the text, or in its place. Paper has none of it.
struct Aids {
    bool field_names = false;
    WsColor field_color = WS_NO_COLOR;
    bool pictures_as_frames = false;
    bool control_characters = false;
};

class Typesetter {
public:
    explicit Typesetter(int32_t density) : density_(density) {}

    Aids aids; // When `field_names` changes, all must be measured anew.
    PicturePixels pictures;
    bool shows_all_pixels = false; // of pictures, also where they are shown small

    int32_t pixels(int32_t thousandths) const { return rescale(thousandths, INCH, density_); }
    WsSize size_of(const Picture& picture) const {
        return {std::max(pixels(picture.size.width), 1), std::max(pixels(picture.size.height), 1)};
    }

    Setting measure(const Paragraph& paragraph);
    void break_lines(const Paragraph& paragraph, Setting& setting, int32_t column_width, bool wraps) const;
    // On paper, which nobody can scroll, larger pictures are made to fit.
    void break_lines_to_fit(const Paragraph& paragraph, Setting& setting, WsSize room) const;

    // The corner is the column's left edge and the line's top. What is selected has its colour already; but
    // pictures cover that, and are tinted.
    void paint(WsDc dc, WsPoint corner, const Paragraph& paragraph, const Setting& setting,
               const Setting::Line& line, WsTextRange selected = {});

private:
    struct Font {
        WsOwned handle;
        WsFontMetrics metrics;
        int32_t rise; // of its baseline over the line's
    };

    struct Column {
        int32_t first; // where a paragraph's first line begins
        int32_t left;
        int32_t right;
    };

    const Font& font(const Style& style);
    Column column_of(const Format& format, int32_t width, bool wraps) const;
    std::u16string label(const Run& run) const;
    void fill(const Paragraph& paragraph, Setting& setting) const;
    void measure_run(const Run& run, const WsTextLayout& whole, bool is_whole, Setting& setting);
    size_t fill_line(std::u16string_view text, Setting& setting, size_t from, int32_t left, int32_t margin,
                     int32_t limit) const;

    void paint_text(WsDc dc, WsPoint baseline, std::u16string_view text, const Style& style);
    // A box reaches from the first unit of a run to its last, and down to the baseline.
    void paint_picture(WsDc dc, const WsRect& box, const Picture& picture, bool is_selected);
    void paint_strokes(WsDc dc, const WsRect& box, const Style& style);

    int32_t density_;
    std::map<Style, Font> fonts_;
};

} // namespace rtc
