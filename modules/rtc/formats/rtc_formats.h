// Documents as bytes. What is read is data from outside: a reader gives a whole document or nothing, and
// follows no link. `style` is for the text of which the bytes say nothing.
#pragma once

#include "rtc/document/rtc_text.h"

namespace rtc {

constexpr int32_t TWIPS_PER_INCH = 1440;
constexpr int64_t MOST_PIXELS = 128 << 20; // of all pictures of a document that is read

// RTF holds all that a document holds, and is written in 7 bits.
std::optional<Document> read_rtf(std::string_view bytes, const Style& style);
std::string write_rtf(const Document& document);

// HTML holds the detail band's text, pictures and look; a field becomes its data.
std::optional<Document> read_html(std::string_view bytes, const Style& style);
std::string write_html(const Passage& passage);

// Nothing comes of a format that can't be read or written.
std::optional<Document> read_document(std::string_view bytes, RtcFormat format, const Style& style);
std::optional<std::string> write_document(const Document& document, RtcFormat format);

// As RTF and as text.
void put_on_clipboard(const Passage& passage);
std::optional<Passage> take_from_clipboard(const Style& style, const Format& format);

} // namespace rtc
