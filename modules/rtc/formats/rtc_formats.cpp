/*
 * Chooses the reader or writer for a format, and does the work for plain text itself. It also
 * holds what readers share: how field instructions become insets or text, how line heights become
 * spacings, and how the size of a cropped picture is found. The clipboard goes through the same
 * RTF code as files, but as a piece instead of a whole file. A format that can't be handled gives
 * no result.
 */
#include "rtc/formats/rtc_formats.h"

#include "shr/files/shr_cut.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"
#include "ws/ws_clipboard.h"

#include <charconv>

namespace rtc {

namespace {

// Has a value for plain text only, which is how read_document() and write_document() tell those
// formats from others.
std::optional<ShrEncoding> encoding_of(RtcFormat format) {
    switch (format) {
    case RtcFormat::Ansi: return ShrEncoding::ANSI;
    case RtcFormat::Utf8: return ShrEncoding::UTF8;
    case RtcFormat::Utf16Le: return ShrEncoding::UTF16LE;
    case RtcFormat::Utf16Be: return ShrEncoding::UTF16BE;
    default: return std::nullopt;
    }
}

std::u16string_view keyword_of(std::u16string_view instruction) {
    return instruction.substr(0, instruction.find_first_of(u" \\"));
}

// An argument may be in quotes.
std::u16string first_argument(std::u16string_view arguments) {
    arguments = shr_str_trim(arguments, true);
    // Without quotes the argument ends at the first space.
    if (!arguments.starts_with(u'"'))
        return std::u16string(arguments.substr(0, arguments.find(u' ')));
    // The closing quote is the first that a space follows, or else the last one, so quotes inside
    // a name can stay. In "First Name" \* MERGEFORMAT it is at 11, which gives 10 characters. If
    // it is missing, the length wraps round and all the rest is taken.
    return std::u16string(
        arguments.substr(1, std::min(arguments.find(u"\" ", 1), arguments.rfind(u'"')) - 1));
}

} // namespace

std::optional<Document> read_document(std::string_view bytes, RtcFormat format, const Style& style,
                                      const PageFiles& files) {
    // A file named as a word-processing document may really hold RTF, so its first bytes decide.
    if (format == RtcFormat::Rtf || (format == RtcFormat::Doc && bytes.starts_with(RTF_MARK)))
        return read_rtf(bytes, style, RtfKind::File);
    if (format == RtcFormat::Doc)
        return read_doc(bytes, style);
    if (format == RtcFormat::Html)
        return read_html(bytes, style, files);
    if (!encoding_of(format))
        return std::nullopt;
    const ShrEncoding marked = ShrEncoding::marked_in(bytes);
    // A mark in the bytes outweighs the format asked for. ANSI means here that none was found.
    const ShrEncoding encoding = marked.kind() == ShrEncoding::ANSI ? *encoding_of(format) : marked;
    return Document(passage_of(encoding.decode(encoding.without_mark(bytes)), style), style);
}

std::optional<std::string> write_document(const Document& document, RtcFormat format) {
    const Passage& detail = document.bands[RtcBand::Detail];
    // The binary format is only read; a document saved under it is written as RTF, which
    // read_document() recognizes again.
    if (format == RtcFormat::Rtf || format == RtcFormat::Doc)
        return write_rtf(document, RtfKind::File);
    // From here on only the detail band is written, without header and footer.
    if (format == RtcFormat::Html)
        return write_html(detail);
    if (format == RtcFormat::Ansi) // A character that it lacks would be lost.
        return shr_wide_to_bytes(plain_text(detail), shr_code_page());
    if (const std::optional<ShrEncoding> encoding = encoding_of(format))
        return std::string(encoding->mark()) + encoding->encode(plain_text(detail));
    return std::nullopt;
}

uint32_t unnamed_code_page() {
    return shr_code_page() == SHR_UTF8 ? WESTERN_CODE_PAGE : shr_code_page();
}

RtcSpacing spacing_of(int32_t line_height) {
    // A height of 360 gives one and a half, and 240 gives single, as do 0 and negative heights.
    constexpr int32_t ONE_AND_A_HALF = 320, DOUBLE = 420; // From here on a height counts as that spacing.
    return line_height >= DOUBLE           ? RtcSpacing::Double
           : line_height >= ONE_AND_A_HALF ? RtcSpacing::OneAndAHalf
                                           : RtcSpacing::Single;
}

WsSize uncropped_size(WsSize frame, const WsRect& hidden, WsSize whole) {
    constexpr int64_t MOST = 16; // times as large or as small, so that no damaged file gives a huge picture
    const auto side = [](int32_t shown, int64_t before, int64_t behind, int32_t all) {
        // `part` is what of the whole is visible: with 100 hidden on either side of 400, it is
        // 200, so the full picture is twice as wide as its frame. Negative hidden sides make it
        // larger than the whole. The sides of `whole` must be above 0, or the lower limit would
        // exceed the upper.
        const int64_t part = std::clamp(all - before - behind, all / MOST + 1, all * MOST);
        return rescale(shown, static_cast<int32_t>(std::min<int64_t>(part, INT32_MAX)), all);
    };
    return {side(frame.width, hidden.left, hidden.right, whole.width),
            side(frame.height, hidden.top, hidden.bottom, whole.height)};
}

std::optional<Inset> inset_of(std::u16string_view instruction, std::u16string shown) {
    instruction = shr_str_trim(instruction, true);
    const std::u16string_view keyword = keyword_of(instruction);
    const bool counts_pages = shr_names_equal(keyword, u"NUMPAGES");
    // Without a shown text the page number keeps its default one.
    if (counts_pages || shr_names_equal(keyword, u"PAGE"))
        return PageNumber{counts_pages, shown.empty() ? PageNumber().text : std::move(shown)};
    std::u16string name =
        shr_names_equal(keyword, u"MERGEFIELD") ? first_argument(instruction.substr(keyword.size())) : u"";
    return name.empty() ? std::nullopt : std::optional<Inset>(Field{std::move(name), std::move(shown)});
}

// Such as "EQ \o\ad(\s\up 9(reading),words)".
static std::u16string words_with_reading(std::u16string_view equation) {
    constexpr std::u16string_view BETWEEN = u"),";
    const size_t end = equation.rfind(u')'), between = equation.rfind(BETWEEN);
    // Also covers a missing "),", as npos is never below `end`. Past this check `end` lies behind
    // the comma, so the length below can't be negative.
    if (between >= end || equation.find(u"\\s\\up") == equation.npos)
        return u"";
    const size_t start = between + BETWEEN.size();
    return std::u16string(equation.substr(start, end - start));
}

std::u16string text_in(std::u16string_view instruction) {
    instruction = shr_str_trim(instruction, true);
    const std::u16string_view keyword = keyword_of(instruction);
    if (shr_names_equal(keyword, u"EQ"))
        return words_with_reading(instruction);
    if (!shr_names_equal(keyword, u"SYMBOL"))
        return u"";
    const std::string number = shr_to_utf8(first_argument(instruction.substr(keyword.size())));
    const bool is_hex = number.starts_with("0x") || number.starts_with("0X");
    uint16_t code = 0;
    // from_chars() doesn't accept the "0x" itself, so it is skipped: "0xB7" and "183" give the
    // same code.
    std::from_chars(number.data() + (is_hex ? 2 : 0), number.data() + number.size(), code, is_hex ? 16 : 10);
    constexpr std::u16string_view FONT = u"\\f ";
    // With a font named, the code is a place in that font and has to be translated; otherwise it
    // is taken as a character.
    if (const size_t font = instruction.find(FONT); font != instruction.npos)
        code = symbol_of(first_argument(instruction.substr(font + FONT.size())), code);
    return std::u16string(1, code);
}

void drop_last_end(Passage& passage) {
    // One paragraph has to remain, and an empty one that begins a page is kept because the page
    // break would go with it.
    if (passage.size() > 1 && passage.back().runs.empty() && !passage.back().format.begins_page)
        passage.pop_back();
}

void put_on_clipboard(const Passage& passage) {
    ws_set_clipboard_text(plain_text(passage), write_rtf(Document(passage), RtfKind::Piece));
}

std::optional<Passage> take_from_clipboard(const Style& style, const Format& format) {
    // RTF comes first since it keeps the looks. `format` is used only for plain text, which has
    // none of its own.
    if (std::optional<Document> document = read_rtf(ws_clipboard_rtf(), style, RtfKind::Piece))
        return std::move(document->bands[RtcBand::Detail]);
    const std::u16string text = ws_clipboard_text();
    return text.empty() ? std::nullopt : std::optional(passage_of(text, style, format));
}

} // namespace rtc
