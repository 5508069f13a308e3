// Formatted text as plain values, which know nothing of windows or lines. Distances are thousandths of an
// inch.
#pragma once

#include "rtc/document/rtc_pictures.h"
#include "rtc/rtc.h"
#include "ws/draw/ws_font.h"
#include "ws/ws_screen.h"

#include <variant>

namespace rtc {

constexpr int32_t INCH = 1000;
constexpr int32_t FARTHEST = 24 * INCH; // No paper, margin or picture is larger.
constexpr int32_t HALF_POINTS_PER_INCH = 144;

constexpr std::u16string_view PARAGRAPH_END = u"\r\n";
constexpr char16_t INSET_CHARACTER = u'\uFFFC';

// From so many units to the inch to so many others, rounded.
constexpr int32_t rescale(int32_t value, int32_t from, int32_t to) {
    const int64_t scaled = (int64_t{value} * to + (value < 0 ? -from : from) / 2) / from;
    return static_cast<int32_t>(std::clamp<int64_t>(scaled, INT32_MIN, INT32_MAX));
}

// --- Characters --------------------------------------------------------------------------------------------

enum Effect : uint32_t {
    BOLD = 1,
    ITALIC = 2,
    STRIKEOUT = 4,
    SUBSCRIPT = 8,
    SUPERSCRIPT = 16,
    UNDERLINED = 32
};

struct Style {
    std::u16string face{WS_DEFAULT_FACE};
    int32_t half_points = 20;
    WsColor color = ws_rgb(0, 0, 0);
    uint32_t effects = 0;

    auto operator<=>(const Style&) const = default;
    void set_size(int32_t wanted);       // in half points; it is cut to what can be drawn
    void set(Effect effect, bool is_on); // Subscript and superscript end each other.
};

struct Field {
    std::u16string name;
    std::u16string data = {};
};

// The number of the page that it stands on, or of the last one. The detail band, and whatever has no pages,
// shows the text instead.
struct PageNumber {
    bool is_last = false;
    std::u16string text = u"1";
};

// It stands in the text as one character.
using Inset = std::variant<Field, PageNumber, Picture>;

struct Run {
    Run(std::u16string_view characters, Style look) : text(characters), style(std::move(look)) {}
    Run(Inset content, Style look)
        : text(1, INSET_CHARACTER), style(std::move(look)),
          inset(std::make_shared<const Inset>(std::move(content))) {}

    const Field* field() const { return std::get_if<Field>(inset.get()); }
    const PageNumber* page_number() const { return std::get_if<PageNumber>(inset.get()); }
    const Picture* picture() const { return std::get_if<Picture>(inset.get()); }
    std::u16string_view shown() const; // what is read there: a field's data, say

    std::u16string text;
    Style style;
    std::shared_ptr<const Inset> inset;
};

// --- Paragraphs --------------------------------------------------------------------------------------------

// `begins_page` tells how a paragraph is parted from the one before it. The next one doesn't take that over.
struct Format {
    RtcAlignment alignment = RtcAlignment::Left;
    RtcSpacing spacing = RtcSpacing::Single;
    int32_t indent = 0; // of the first line, from the left margin; it may be negative
    int32_t left_margin = 0;
    int32_t right_margin = 0;
    int32_t space_above = 0;
    int32_t space_below = 0; // It adds to what the next paragraph has above it.
    bool begins_page = false;

    int32_t* setting(RtcParagraphSetting which);        // null for none
    bool set(RtcParagraphSetting which, int32_t value); // False leaves it as it is.
    Format after_line_break() const; // for a line that goes on with the last one's paragraph
};

struct Paragraph {
    Format format = {};
    Style mark = {};            // what is typed while it is empty
    std::vector<Run> runs = {}; // None is empty, and neighbouring texts differ in style.

    size_t length() const; // without its end
    std::u16string text() const;
    std::u16string shown() const;
    const Run* run_at(size_t offset) const; // null from the end on

    void append(Run run);
    void append(const Paragraph& other, size_t from = 0, size_t to = SIZE_MAX);
    Paragraph part(size_t from, size_t to = SIZE_MAX) const;
};

// One paragraph at least; the last one has no end.
using Passage = std::vector<Paragraph>;

// A line break ends a line, but not what its writer took for a paragraph.
constexpr char16_t LINE_BREAK = u'\v';
constexpr char16_t PAGE_BREAK = u'\f';

// Each line end begins a paragraph like the last, and after a line break no space parts the two. A page break
// that no text comes before in its paragraph is that one's own. Other control characters but the tab are
// dropped.
void append_text(Passage& passage, std::u16string_view text, const Style& style);
Passage passage_of(std::u16string_view text, const Style& style, const Format& format = {});

std::u16string plain_text(const Passage& passage); // as it is shown, but with a blank for a picture

// --- Documents ---------------------------------------------------------------------------------------------

struct Paper {
    static constexpr int32_t SMALLEST = INCH;

    WsSize size = {8268, 11693}; // as it is read: wider than high for landscape
    WsRect margins = {INCH, INCH, INCH, INCH};

    bool is_landscape() const { return size.width > size.height; }
    WsSize text_size() const; // between the margins; some room is always left
};

constexpr RtcBand BANDS[] = {RtcBand::Detail, RtcBand::Header, RtcBand::Footer};

template <class T>
struct ByBand : std::array<T, std::size(BANDS)> {
    T& operator[](RtcBand band) { return this->at(static_cast<size_t>(band)); }
    const T& operator[](RtcBand band) const { return this->at(static_cast<size_t>(band)); }
};

// What a file holds.
struct Document {
    explicit Document(Passage detail, const Style& style = {})
        : bands{{std::move(detail), passage_of({}, style), passage_of({}, style)}} {}

    std::vector<const Picture*> pictures() const; // They live as long as the bands have them.

    ByBand<Passage> bands;
    std::optional<Paper> paper;
};

} // namespace rtc
