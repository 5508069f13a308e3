// Documents as bytes. What is read is data from outside: a reader gives a whole document or nothing, and
// follows no link. `style` is for the text of which the bytes say nothing.
#pragma once

#include "rtc/document/rtc_text.h"

namespace rtc {

constexpr int64_t MOST_PIXELS = 128 << 20; // of all pictures of a document that is read

constexpr std::string_view RTF_MARK = "{\\rtf";

// RTF holds all that a document holds, and is written in 7 bits.
std::optional<Document> read_rtf(std::string_view bytes, const Style& style);
std::string write_rtf(const Document& document);

// The binary format of word processors. It is only read: under its name, they open RTF as well.
std::optional<Document> read_doc(std::string_view bytes, const Style& style);

// HTML holds the detail band's text, pictures and look; a field becomes its data.
std::optional<Document> read_html(std::string_view bytes, const Style& style);
std::string write_html(const Passage& passage);

// Nothing comes of a format that can't be read or written.
std::optional<Document> read_document(std::string_view bytes, RtcFormat format, const Style& style);
std::optional<std::string> write_document(const Document& document, RtcFormat format);

// --- What the formats of word processors have in common ----------------------------------------------------

constexpr int32_t TWIPS_PER_INCH = 1440;
constexpr int32_t SINGLE_SPACING = 240;

constexpr int32_t from_twips(int32_t twips) {
    return rescale(twips, TWIPS_PER_INCH, INCH);
}

RtcSpacing spacing_of(int32_t line_height);
std::u16string field_name(std::u16string_view instruction); // empty unless it makes an input field
void drop_last_end(Passage& passage);                       // Files end their last paragraph too.

// --- The clipboard -----------------------------------------------------------------------------------------

// As RTF and as text.
void put_on_clipboard(const Passage& passage);
std::optional<Passage> take_from_clipboard(const Style& style, const Format& format);

} // namespace rtc
