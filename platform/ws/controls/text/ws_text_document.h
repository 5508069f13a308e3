// The text of a field, and how it falls into lines. An edit costs as much as the paragraphs that it touches,
// however long the rest is. Positions are UTF-16 units.
//
// LF and CR LF end a paragraph. So that an edit stays cheap, a line also ends after some thousand characters
// without either.
#pragma once

#include "ws/controls/text/ws_text_places.h"
#include "ws/draw/ws_text_layout.h"

#include <map>
#include <optional>
#include <string>
#include <unordered_map>

struct WsTextShape {
    WsFont font = 0;
    bool multiline = false;
    bool concealed = false; // Every unit shows as a bullet, and all is one word.
    WsLayoutOptions options = {};
};

// One line as it is shown. It is good until the document changes.
struct WsDocumentLine {
    WsTextRange range; // without its line end
    int32_t width;
    WsTextLayout layout; // of its paragraph, which begins at `base`, and in which it is the line `index`
    size_t base;
    size_t index;

    int32_t x_of(size_t position) const;
    size_t position_at(int32_t x) const;
};

class WsTextDocument final : public WsTextPlaces {
public:
    WsTextDocument();

    const WsTextShape& shape() const { return shape_; }
    void set_shape(WsTextShape shape); // All the text is broken into lines anew.

    size_t length() const override { return total_.position; }
    std::u16string text(WsTextRange range) const;
    std::u16string text() const { return text({0, length()}); }

    // The result is the stretch of the new text whose lines may have changed.
    WsTextRange replace(WsTextRange range, std::u16string_view text);

    // --- Places for the caret ------------------------------------------------------------------------------

    size_t next(size_t position) const override;
    size_t previous(size_t position) const override;
    WsTextRange line_around(size_t position) const override { return line(line_of(position)).range; }

    // --- Lines ---------------------------------------------------------------------------------------------

    int32_t line_count() const { return static_cast<int32_t>(total_.line); } // There is always one.
    int32_t line_of(size_t position) const;
    WsDocumentLine line(int32_t index) const; // The index is cut to the lines there are.

    // Of several paragraphs it is an estimate, which shrinks only when all of them are replaced.
    int32_t widest() const;

private:
    struct Offset {
        size_t position = 0;
        size_t line = 0;
    };
    struct Paragraph {
        std::u16string text; // with its line end
        size_t content_length = 0;
        size_t lines = 1;
        Offset offset = {};

        std::u16string_view content() const { return {text.data(), content_length}; }
    };

    size_t paragraph_count() const { return before_.size() + after_.size(); }
    const Paragraph& paragraph(size_t index) const;
    Offset start_of(size_t index) const;
    size_t paragraph_with(size_t Offset::*measure, size_t value) const;
    void move_gap(size_t index);
    void append(std::u16string_view text);
    void append_paragraph(std::u16string_view text);
    std::optional<int32_t> estimate_width(std::u16string_view content);
    size_t count_lines(std::u16string_view content);
    WsTextLayout lay_out(std::u16string_view content) const;
    WsTextLayout layout(size_t index) const;
    char16_t unit_at(size_t position) const override;
    bool concealed() const override { return shape_.concealed; }

    WsTextShape shape_;

    // The paragraphs lie on both sides of a gap, which is where the last edit was. Those before it know their
    // distance from the start of the text; those after it are in reverse, and know that from its end.
    std::vector<Paragraph> before_;
    std::vector<Paragraph> after_;
    Offset total_;

    std::unordered_map<char16_t, int32_t> advances_;
    mutable std::map<size_t, WsTextLayout> layouts_; // of some paragraphs that were lately asked for
    mutable int32_t widest_ = 0;
};
