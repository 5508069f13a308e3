// One paragraph, shaped and broken into lines, for editors and for whatever needs tab stops. Positions are
// UTF-16 units from the start of the text; coordinates count from the top left corner of the first line, and
// every line starts at x = 0. CR and LF break nothing here and show as blanks.
//
// A layout costs some 30 microseconds and a few kilobytes a line: keep those of the paragraphs in sight.
// Copies share their work.
#pragma once

#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_font.h"

struct WsLayoutOptions {
    int32_t wrap_width = 0; // Lines break between words, or within one that is too long; 0 is for never.

    // In pixels and rising. The last distance repeats; without any, stops lie 8 average characters apart.
    std::vector<int32_t> tab_stops = {};
    bool right_to_left = false;
};

struct WsTextLine {
    size_t start = 0;
    size_t length = 0; // with the blanks at which it was broken
    int32_t width = 0;

    size_t end() const { return start + length; }
};

class WsShapedText;

class WsTextLayout {
public:
    WsTextLayout(WsFont font, std::u16string_view text, const WsLayoutOptions& options = {});

    std::span<const WsTextLine> lines() const; // There is always one.
    int32_t line_height() const { return height; }
    WsSize size() const;

    // A position at a break belongs to the later line.
    size_t line_of(size_t position) const;
    WsPoint point_of(size_t position) const;          // the top of the caret
    int32_t x_of(size_t line, size_t position) const; // The position is cut to that line.

    // What the characters between two positions cover of a line, from that line's own corner.
    WsRegion area_of(size_t line, size_t from, size_t to) const;

    // The nearest place for the caret on the line of that point; points outside count as on the nearest line.
    // Beyond the end of a broken line that is its last place but one, which still belongs to it.
    size_t position_at(WsPoint point) const;

    // The caret's neighbouring places: never inside a surrogate pair, nor between a letter and its accent.
    size_t next_position(size_t position) const;
    size_t previous_position(size_t position) const;

    // For those who make their own lines. Both units of a surrogate pair have the character's width.
    struct Unit {
        int32_t width = 0;
        bool caret_stop = false;
        bool may_begin_line = false;
    };
    Unit unit(size_t position) const;

    // Only the characters are drawn, never a background.
    void draw(WsDc dc, WsPoint at, WsColor color) const;
    void draw_line(WsDc dc, size_t line, WsPoint at, WsColor color) const; // `at` is that line's own corner.

    // The same with the positions from `from` to `to` shown as selected.
    struct Selection {
        size_t from = 0;
        size_t to = 0;
        WsColor text = ws_color(COLOR_HIGHLIGHTTEXT);
        WsColor back = ws_color(COLOR_HIGHLIGHT);
    };
    void draw_line(WsDc dc, size_t line, WsPoint at, WsColor color, const Selection& selection) const;

    // The first line, turned against the clock round its top left corner.
    void draw_turned(WsDc dc, WsPoint at, WsColor color, double degrees) const;

private:
    std::shared_ptr<const WsShapedText> shaped;
    int32_t height = 0;
};
