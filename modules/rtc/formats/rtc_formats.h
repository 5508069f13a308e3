// Documents as bytes. What is read is data from outside: a reader gives a whole document or nothing, and of
// the files that it names gets only those that its caller gives out. `style` is for the text of which the
// bytes say nothing.
#pragma once

#include "rtc/document/rtc_text.h"

#include <functional>

namespace rtc {

constexpr std::string_view RTF_MARK = "{\\rtf";

// A file always ends its last paragraph too. A piece does so only where that end belongs to it, so that
// pieces can be put together.
enum class RtfKind { File, Piece };

// RTF holds all that a document holds, and is written in 7 bits.
std::optional<Document> read_rtf(std::string_view bytes, const Style& style, RtfKind kind);
std::string write_rtf(const Document& document, RtfKind kind);

// The binary format of word processors. It is only read: under its name, they open RTF as well.
std::optional<Document> read_doc(std::string_view bytes, const Style& style);

// The files that a page names by their places relative to its own. Each function gives an empty text for
// none.
struct PageFiles {
    std::function<std::string(const std::string& name)> find; // its path, however it is named
    std::function<std::string(const std::string& path)> read;
};

// HTML holds the detail band's text, pictures and look; a field becomes its data.
std::optional<Document> read_html(std::string_view bytes, const Style& style, const PageFiles& files);
std::string write_html(const Passage& passage);

// Nothing comes of a format that can't be read or written, or can't hold all of the text.
std::optional<Document> read_document(std::string_view bytes, RtcFormat format, const Style& style,
                                      const PageFiles& files);
std::optional<std::string> write_document(const Document& document, RtcFormat format);

// The code page of bytes whose document names none. What such programs write is never UTF-8.
constexpr uint32_t WESTERN_CODE_PAGE = 1252;
uint32_t unnamed_code_page();

// --- What the formats of word processors have in common ----------------------------------------------------

constexpr int32_t TWIPS_PER_INCH = 1440;
constexpr int32_t SINGLE_SPACING = 240;

constexpr int32_t from_twips(int32_t twips) {
    return rescale(twips, TWIPS_PER_INCH, INCH);
}

RtcSpacing spacing_of(int32_t line_height);

// The frame shows only a part of a cropped image. All of that gets the room that this part takes there. What
// is hidden at each side is told in parts of the whole, and below 0 the frame is larger than the image.
WsSize uncropped_size(WsSize frame, const WsRect& hidden, WsSize whole = {1 << 16, 1 << 16});

void drop_last_end(Passage& passage); // Files end their last paragraph too.

// What a field becomes that last showed that text. Nothing comes of one that stays text.
std::optional<Inset> inset_of(std::u16string_view instruction, std::u16string shown = {});

// Symbol fonts show signs in the place of letters. We lack them, and take the signs themselves.
bool is_symbol_font(std::u16string_view face);
char16_t symbol_of(std::u16string_view face, char16_t unit);

// What the instruction itself says to show, since such fields often last showed no text: a sign, or the words
// that have their reading above them.
std::u16string text_in(std::u16string_view instruction);

// --- The clipboard -----------------------------------------------------------------------------------------

// As RTF and as text.
void put_on_clipboard(const Passage& passage);
std::optional<Passage> take_from_clipboard(const Style& style, const Format& format);

} // namespace rtc
