#include "rtc/formats/rtc_formats.h"

#include "shr/files/shr_cut.h"
#include "shr/text/shr_encoding.h"
#include "ws/ws_clipboard.h"

namespace rtc {

namespace {

std::optional<ShrEncoding> encoding_of(RtcFormat format) {
    switch (format) {
    case RtcFormat::Ansi: return ShrEncoding::ANSI;
    case RtcFormat::Utf8: return ShrEncoding::UTF8;
    case RtcFormat::Utf16Le: return ShrEncoding::UTF16LE;
    case RtcFormat::Utf16Be: return ShrEncoding::UTF16BE;
    default: return std::nullopt;
    }
}

} // namespace

std::optional<Document> read_document(std::string_view bytes, RtcFormat format, const Style& style) {
    if (format == RtcFormat::Rtf || (format == RtcFormat::Doc && bytes.starts_with(RTF_MARK)))
        return read_rtf(bytes, style);
    if (format == RtcFormat::Doc)
        return read_doc(bytes, style);
    if (format == RtcFormat::Html)
        return read_html(bytes, style);
    if (!encoding_of(format))
        return std::nullopt;
    const ShrEncoding marked = ShrEncoding::marked_in(bytes);
    const ShrEncoding encoding = marked.kind() == ShrEncoding::ANSI ? *encoding_of(format) : marked;
    return Document(passage_of(encoding.decode(encoding.without_mark(bytes)), style), style);
}

std::optional<std::string> write_document(const Document& document, RtcFormat format) {
    const Passage& detail = document.bands[RtcBand::Detail];
    if (format == RtcFormat::Rtf || format == RtcFormat::Doc)
        return write_rtf(document);
    if (format == RtcFormat::Html)
        return write_html(detail);
    if (const std::optional<ShrEncoding> encoding = encoding_of(format))
        return std::string(encoding->mark()) + encoding->encode(plain_text(detail));
    return std::nullopt;
}

RtcSpacing spacing_of(int32_t line_height) {
    constexpr int32_t ONE_AND_A_HALF = 320, DOUBLE = 420; // From here on a height counts as that spacing.
    return line_height >= DOUBLE           ? RtcSpacing::Double
           : line_height >= ONE_AND_A_HALF ? RtcSpacing::OneAndAHalf
                                           : RtcSpacing::Single;
}

std::u16string field_name(std::u16string_view instruction) {
    constexpr std::u16string_view KEYWORD = u"MERGEFIELD ";
    instruction = shr_str_trim(instruction, true);
    if (!instruction.starts_with(KEYWORD))
        return {};
    const std::u16string_view rest = shr_str_trim(instruction.substr(KEYWORD.size()), true);
    if (!rest.starts_with(u'"'))
        return std::u16string(rest.substr(0, rest.find(u' ')));
    return std::u16string(rest.substr(1, std::min(rest.find(u"\" ", 1), rest.rfind(u'"')) - 1));
}

void drop_last_end(Passage& passage) {
    if (passage.size() > 1 && passage.back().runs.empty())
        passage.pop_back();
}

void put_on_clipboard(const Passage& passage) {
    ws_set_clipboard_text(plain_text(passage), write_rtf(Document(passage)));
}

std::optional<Passage> take_from_clipboard(const Style& style, const Format& format) {
    if (std::optional<Document> document = read_rtf(ws_clipboard_rtf(), style))
        return std::move(document->bands[RtcBand::Detail]);
    const std::u16string text = ws_clipboard_text();
    return text.empty() ? std::nullopt : std::optional(passage_of(text, style, format));
}

} // namespace rtc
