// The binary word-processing format of 1997 and later, taken apart: one text with all that the document says,
// and lists of properties that tell how its parts look. The text must be whole; of the rest, what can't be
// read counts as nothing.
#pragma once

#include "com/files/com_compound.h"
#include "rtc/document/rtc_text.h"
#include "ws/controls/text/ws_text_places.h"

namespace rtc {

struct DocProperty {
    uint16_t code;
    int32_t value; // the first bytes of what it is set to
};
std::vector<DocProperty> doc_properties(std::string_view list);

// Boundaries in ascending order, and what holds between each and the next.
class DocZones {
public:
    DocZones() = default;
    DocZones(std::string_view bytes, size_t item_size); // as many as there are
    DocZones(std::string_view bytes, size_t item_size, size_t count);

    size_t count() const { return count_; }
    uint32_t bound(size_t index) const; // one more than there are items
    std::string_view item(size_t index) const;
    std::optional<size_t> at(uint32_t place) const;

private:
    std::string_view bytes_;
    size_t item_size_ = 0;
    size_t count_ = 0;
};

class DocFile {
public:
    // Nothing comes of other files, nor of those that are encrypted.
    static std::optional<DocFile> from_bytes(std::string_view bytes);

    // Positions are those of `text`.
    std::u16string text;
    WsTextRange detail, header, footer; // Those of the first section; all may be empty.

    struct Characters {
        size_t to; // They hold for the text up to there.
        std::string_view properties;
    };
    struct Paragraph {
        size_t style;
        std::string_view properties;
    };
    Characters characters_at(size_t position) const;
    Paragraph paragraph_at(size_t position) const;
    std::optional<size_t> section_at(size_t position) const;
    std::string_view section_properties(size_t section) const;

    // What lies at the place that a property of its character tells; of metafiles there is nothing.
    struct Image {
        std::string_view file;
        WsSize size; // in twips
    };
    Image image_at(size_t place) const;

    // What is drawn at a place of the text, beside which it lies: a box with text, or an image. Those of a
    // group have one place.
    struct Shape {
        WsTextRange text;
        Image image;
    };
    std::multimap<size_t, Shape> shapes;

    // Each changes what its base looks like. The first is that of all text that names none.
    struct Style {
        size_t base;
        std::string_view paragraph;
        std::string_view characters;
    };
    std::vector<Style> styles;
    std::vector<std::u16string> fonts;
    int32_t latin_font = 0, asian_font = 0; // of text that names none

private:
    // Text that lies in one place of the file.
    struct Piece {
        size_t from;
        size_t to;
        size_t offset;
        size_t unit_size;
    };

    struct Found {
        size_t to;
        std::string_view list; // with what follows it in its page; empty for none
    };

    std::string_view part(size_t entry) const;
    bool read_text();
    void find_bands();
    bool stands_in_line(size_t position) const;
    void find_shapes();
    std::string_view stored_image(size_t number) const;
    void read_styles();
    void read_fonts();
    Found find(size_t position, const DocZones& pages, size_t item_size) const;

    std::shared_ptr<const ComElement> main_;
    std::shared_ptr<const ComElement> tables_;
    std::shared_ptr<const ComElement> data_;
    std::vector<Piece> pieces_;
    DocZones character_pages_;
    DocZones paragraph_pages_;
};

} // namespace rtc
