#include "rtc/formats/rtc_html_text.h"

#include "rtc/formats/rtc_formats.h"
#include "rtc/formats/rtc_style_sheets.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <charconv>

namespace rtc {

namespace {

constexpr uint32_t EUC_JP = 51932;

// Programs use the names of some encodings for a code page that has more letters. A page whose head can be
// read byte by byte isn't UTF-16, whatever it says. The names have '-' for each '_'.
constexpr std::pair<std::string_view, uint32_t> PAGE_ENCODINGS[] = {
    {"utf-8", SHR_UTF8},    {"utf8", SHR_UTF8},   {"utf-16", SHR_UTF8},    {"shift-jis", 932},
    {"sjis", 932},          {"x-sjis", 932},      {"windows-31j", 932},    {"ms-kanji", 932},
    {"euc-jp", EUC_JP},     {"x-euc-jp", EUC_JP}, {"gb2312", 54936},       {"gb-2312-80", 54936},
    {"gbk", 54936},         {"x-gbk", 54936},     {"gb18030", 54936},      {"big5", 950},
    {"big5-hkscs", 951},    {"euc-kr", 949},      {"ks-c-5601-1987", 949}, {"ksc5601", 949},
    {"us-ascii", 1252},     {"ascii", 1252},      {"latin1", 1252},        {"iso-8859-1", 1252},
    {"iso8859-1", 1252},    {"iso-8859-9", 1254}, {"iso-8859-11", 874},    {"tis-620", 874},
    {"koi8-r", 20866},      {"koi8-u", 21866},    {"macintosh", 10000},    {"x-mac-cyrillic", 10007},
    {"iso-8859-8-i", 28598}};

// Others have a number of their own behind these.
constexpr std::pair<std::string_view, uint32_t> NUMBERED[] = {
    {"windows-", 0}, {"cp", 0}, {"x-cp", 0}, {"ibm", 0}, {"iso-8859-", 28590}, {"iso8859-", 28590}};

// Nothing comes of a name that nobody knows.
std::optional<uint32_t> code_page_of(std::string told) {
    std::ranges::replace(told, '_', '-');
    const std::string_view name = told;
    const auto known = std::ranges::find(PAGE_ENCODINGS, name, &std::pair<std::string_view, uint32_t>::first);
    if (known != std::end(PAGE_ENCODINGS))
        return known->second;
    for (const auto& [start, base] : NUMBERED) {
        uint32_t number = 0;
        if (name.starts_with(start) &&
            std::from_chars(name.data() + start.size(), name.end(), number).ptr == name.end() &&
            shr_bytes_to_wide("a", base + number))
            return base + number;
    }
    return std::nullopt;
}

// The value of that attribute, or of what looks like one within another attribute.
std::string_view value_in(std::string_view tag, std::string_view name) {
    constexpr std::string_view BLANKS = " \t\r\n\f", ENDS = " \t\r\n\f\"';/>";
    for (size_t at = tag.find(name); at != tag.npos; at = tag.find(name, at + 1)) {
        std::string_view rest = tag.substr(at + name.size());
        rest.remove_prefix(std::min(rest.find_first_not_of(BLANKS), rest.size()));
        if (!rest.starts_with('='))
            continue;
        rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n\f\"'", 1), rest.size()));
        return rest.substr(0, rest.find_first_of(ENDS));
    }
    return {};
}

// As the page's head says it, which may also be long.
std::optional<uint32_t> told_code_page(std::string_view bytes) {
    constexpr std::string_view COMMENT = "<!--", COMMENT_END = "-->";
    constexpr size_t LONGEST_TAG = 1000; // of those that say it
    for (size_t at = bytes.find('<'); at != bytes.npos; at = bytes.find('<', at + 1)) {
        const std::string_view rest = bytes.substr(at, LONGEST_TAG);
        const std::string tag = lowered(rest.substr(0, rest.find_first_of("<>", 1)));
        if (rest.starts_with(COMMENT))
            at = std::min(bytes.find(COMMENT_END, at + COMMENT.size()), bytes.size() - 1);
        else if (tag.starts_with("<body"))
            break;
        else if (const std::string_view name = tag.starts_with("<meta")   ? value_in(tag, "charset")
                                               : tag.starts_with("<?xml") ? value_in(tag, "encoding")
                                                                          : std::string_view();
                 !name.empty())
            return code_page_of(std::string(name));
    }
    return std::nullopt;
}

// The letters of Japanese mail have seven bits, and escapes choose what they mean. With the eighth bit set
// they are those of another encoding, which also has what mail programs add.
constexpr std::string_view MAIL_ESCAPES[] = {"\x1B$", "\x1B(I"};

std::string euc_of_mail(std::string_view bytes) {
    constexpr char HIGH_BIT = '\x80';
    struct Letters {
        std::string_view escape;
        std::string_view lead; // before each letter of the other encoding
        size_t size;           // 0 for ASCII
    };
    constexpr Letters ALL[] = {{"\x1B(B", "", 0}, {"\x1B(J", "", 0},     {"\x1B$@", "", 2},
                               {"\x1B$B", "", 2}, {"\x1B(I", "\x8E", 1}, {"\x1B$(D", "\x8F", 2}};
    std::string euc;
    for (const Letters* current = ALL; !bytes.empty();) {
        const Letters* chosen = std::ranges::find_if(
            ALL, [&](const Letters& letters) { return bytes.starts_with(letters.escape); });
        if (chosen != std::end(ALL)) {
            current = chosen;
            bytes.remove_prefix(chosen->escape.size());
            continue;
        }
        const std::string_view letter = bytes.substr(0, std::max<size_t>(current->size, 1));
        const bool is_wide =
            current->size && std::ranges::all_of(letter, [](char byte) { return byte > ' '; });
        if (is_wide)
            euc += current->lead;
        for (const char byte : letter.substr(0, is_wide ? letter.size() : 1))
            euc += static_cast<char>(is_wide ? byte | HIGH_BIT : byte);
        bytes.remove_prefix(is_wide ? letter.size() : 1);
    }
    return euc;
}

std::u16string decoded(std::string_view bytes) {
    const ShrEncoding marked = ShrEncoding::marked_in(bytes);
    if (marked.kind() != ShrEncoding::ANSI)
        return marked.decode(marked.without_mark(bytes));
    if (std::ranges::any_of(MAIL_ESCAPES,
                            [&](std::string_view escape) { return bytes.find(escape) != bytes.npos; }))
        return shr_to_wide(euc_of_mail(bytes), EUC_JP);
    if (const std::optional<uint32_t> told = told_code_page(bytes))
        return shr_to_wide(bytes, *told);
    if (std::optional<std::u16string> text = shr_bytes_to_wide(bytes, SHR_UTF8))
        return std::move(*text);
    return shr_to_wide(bytes, unnamed_code_page());
}

// Word processors mark what only others are to show by "<![if ...]>" and "<![endif]>", which the parser would
// take for text. So zeros stand in their place, also within comments. It would take "o:p" for a paragraph.
void hide_additions(std::u16string& text) {
    constexpr size_t LONGEST = 200;
    constexpr std::u16string_view END = u"]>";
    for (size_t at = 0; (at = text.find(u"<![", at)) != text.npos; at++) {
        const std::u16string_view mark = std::u16string_view(text).substr(at, LONGEST);
        const size_t end = mark.find(END);
        if (end < mark.find(u'>') && (mark.starts_with(u"<![if ") || mark.starts_with(u"<![endif]")))
            std::fill_n(text.begin() + static_cast<ptrdiff_t>(at), end + END.size(), u'\0');
    }
    for (const std::u16string_view tag : {u"<o:p", u"</o:p"}) {
        for (size_t at = 0; (at = text.find(tag, at)) != text.npos; at++)
            text[at + tag.find(u':')] = u'-';
    }
}

} // namespace

std::string html_text(std::string_view bytes) {
    std::u16string text = decoded(bytes);
    hide_additions(text);
    std::erase(text, u'\0');
    shr_replace_halves(text);
    return shr_to_utf8(text);
}

} // namespace rtc
