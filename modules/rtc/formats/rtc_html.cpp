#include "rtc/formats/rtc_formats.h"

#include "shr/services/shr_xml.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <charconv>
#include <cstdio>

namespace rtc {

namespace {

// Of two for one effect the first is written.
constexpr std::pair<std::string_view, Effect> EFFECT_TAGS[] = {
    {"b", BOLD},          {"i", ITALIC},         {"s", STRIKEOUT},  {"sub", SUBSCRIPT},
    {"sup", SUPERSCRIPT}, {"u", UNDERLINED},     {"strong", BOLD},  {"th", BOLD},
    {"em", ITALIC},       {"strike", STRIKEOUT}, {"del", STRIKEOUT}};
constexpr std::string_view ALIGNMENTS[] = {"left", "right", "center", "justify"};

// --- Reading -----------------------------------------------------------------------------------------------

constexpr std::string_view BLOCKS[] = {"p",      "div",        "li", "tr", "pre",
                                       "center", "blockquote", "dt", "dd", "hr"};
constexpr std::string_view HIDDEN[] = {"head", "script", "style", "object", "template"};
constexpr std::string_view HEADINGS[] = {"h1", "h2", "h3", "h4", "h5", "h6"};
constexpr int32_t HEADING_SIZES[] = {48, 36, 28, 24, 20, 16};
constexpr std::pair<std::string_view, uint32_t> COLOR_NAMES[] = {
    {"black", 0x000000}, {"white", 0xFFFFFF},  {"gray", 0x808080},    {"silver", 0xC0C0C0},
    {"red", 0xFF0000},   {"maroon", 0x800000}, {"lime", 0x00FF00},    {"green", 0x008000},
    {"blue", 0x0000FF},  {"navy", 0x000080},   {"yellow", 0xFFFF00},  {"olive", 0x808000},
    {"aqua", 0x00FFFF},  {"teal", 0x008080},   {"fuchsia", 0xFF00FF}, {"purple", 0x800080}};

std::optional<size_t> index_in(std::span<const std::string_view> names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    return found == names.end() ? std::nullopt : std::optional<size_t>(found - names.begin());
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view AROUND = " \t\r\n'\"";
    text.remove_prefix(std::min(text.find_first_not_of(AROUND), text.size()));
    return text.substr(0, text.find_last_not_of(AROUND) + 1);
}

std::string lowered(std::string_view text) {
    std::string result(trimmed(text));
    std::ranges::transform(result, result.begin(),
                           [](uint8_t byte) { return static_cast<char>(shr_lower_ascii(byte)); });
    return result;
}

std::optional<WsColor> color_of(std::string text) {
    for (const auto& [name, rgb] : COLOR_NAMES) {
        if (text == name)
            return ws_hex_color(rgb);
    }
    if (text.size() == std::size("rgb"))
        text = {text[0], text[1], text[1], text[2], text[2], text[3], text[3]};
    uint32_t rgb = 0;
    const char* end = text.data() + text.size();
    const bool is_hex = text.size() == std::size("rrggbb") && text[0] == '#' &&
                        std::from_chars(&text[1], end, rgb, 16).ptr == end;
    return is_hex ? std::optional(ws_hex_color(rgb)) : std::nullopt;
}

// What holds inside an element.
struct Scope {
    Style style;
    Format format = {};
    bool is_hidden = false;
    bool keeps_blanks = false;

    void take_size(std::string_view text) {
        double size = 0;
        const std::string_view unit(std::from_chars(text.begin(), text.end(), size).ptr, text.end());
        if ((unit == "pt" || unit == "px") && size > 0 && size < INT16_MAX)
            style.set_size(
                static_cast<int32_t>(unit == "pt" ? size * 2 : size * HALF_POINTS_PER_INCH / SCREEN_DENSITY));
    }

    // An attribute, or a property of its style.
    void take_property(std::string_view name, std::string_view as_written) {
        const std::string value = lowered(as_written);
        if (name == "color") {
            style.color = color_of(value).value_or(style.color);
        } else if (name == "face" || name == "font-family") {
            WsLogFont font;
            font.set_face(shr_from_utf8(trimmed(as_written.substr(0, as_written.find(',')))));
            style.face = font.face();
        } else if (name == "font-size") {
            take_size(value);
        } else if (name == "font-weight") {
            style.set(BOLD, value.starts_with("bold") || (value >= "600" && value <= "900"));
        } else if (name == "font-style") {
            style.set(ITALIC, value != "normal");
        } else if (name == "text-decoration") {
            style.set(UNDERLINED, value.find("underline") != value.npos);
            style.set(STRIKEOUT, value.find("line-through") != value.npos);
        } else if (name == "white-space") {
            keeps_blanks = value == "pre" || value == "pre-wrap";
        } else if (name == "align" || name == "text-align") {
            format.alignment = static_cast<RtcAlignment>(index_in(ALIGNMENTS, value).value_or(0));
        }
    }

    void take_style(std::string_view properties) {
        while (!properties.empty()) {
            const std::string_view one = properties.substr(0, properties.find(';'));
            if (const size_t colon = one.find(':'); colon != one.npos)
                take_property(lowered(one.substr(0, colon)), one.substr(colon + 1));
            properties.remove_prefix(std::min(one.size() + 1, properties.size()));
        }
    }

    void take_element(const ShrHtmlToken& element) {
        for (const auto& [tag, effect] : EFFECT_TAGS) {
            if (element.text == tag)
                style.set(effect, true);
        }
        if (const auto level = index_in(HEADINGS, element.text)) {
            style.set(BOLD, true);
            style.set_size(HEADING_SIZES[*level]);
        }
        is_hidden |= index_in(HIDDEN, element.text).has_value();
        keeps_blanks |= element.text == "pre";
        format.alignment = element.text == "center" ? RtcAlignment::Center : format.alignment;
        for (const auto& [name, value] : element.attributes)
            name == "style" ? take_style(value) : take_property(name, value);
    }
};

class Reader {
public:
    explicit Reader(const Style& style) : scopes_{{style}}, passage_(passage_of({}, style)) {}

    Passage read(const std::vector<ShrHtmlToken>& tokens) {
        for (const ShrHtmlToken& token : tokens) {
            if (token.kind == ShrHtmlToken::Open) {
                scopes_.push_back(scopes_.back());
                scopes_.back().take_element(token);
            }
            if (!scopes_.back().is_hidden)
                token.kind == ShrHtmlToken::Text ? text(shr_from_utf8(token.text)) : tag(token);
            if (token.kind == ShrHtmlToken::Close)
                scopes_.pop_back();
        }
        if (passage_.size() > 1 && at_start())
            passage_.pop_back();
        return std::move(passage_);
    }

private:
    bool at_start() const { return passage_.back().runs.empty(); }

    void put(std::u16string_view units) {
        passage_.back().format = scopes_.back().format;
        append_text(passage_, units, scopes_.back().style);
    }

    void tag(const ShrHtmlToken& token) {
        const bool opens = token.kind == ShrHtmlToken::Open;
        const bool is_block = index_in(BLOCKS, token.text) || index_in(HEADINGS, token.text);
        if ((is_block && !at_start()) || (opens && token.text == "br")) {
            append_text(passage_, PARAGRAPH_END, scopes_.back().style);
            blank_.reset();
        } else if (opens && (token.text == "td" || token.text == "th") && !at_start()) {
            put(u"\t");
        }
    }

    // White space is one blank, and none at the ends of a paragraph.
    void text(std::u16string_view units) {
        for (const char16_t& unit : units) {
            if (unit <= u' ' && !scopes_.back().keeps_blanks) {
                blank_ = blank_.value_or(scopes_.back().style);
                continue;
            }
            if (const std::optional<Style> style = std::exchange(blank_, {}); style && !at_start())
                append_text(passage_, u" ", *style);
            if (unit != u'\r')
                put({&unit, 1});
        }
    }

    std::vector<Scope> scopes_;
    Passage passage_;
    std::optional<Style> blank_; // of the one that is due before the next character
};

// --- Writing -----------------------------------------------------------------------------------------------

std::string escaped(std::u16string_view text) {
    std::string result;
    for (const char byte : shr_to_utf8(text))
        result += byte == '<' ? "&lt;" : byte == '>' ? "&gt;" : byte == '&' ? "&amp;" : std::string(1, byte);
    return result;
}

std::string html_of(const Run& run) {
    std::string html = escaped(run.field() ? run.field()->data : run.picture() ? u"" : run.text);
    uint32_t effects = run.style.effects;
    for (const auto& [tag, effect] : EFFECT_TAGS) {
        if (std::exchange(effects, effects & ~effect) & effect)
            html = "<" + std::string(tag) + ">" + html + "</" + std::string(tag) + ">";
    }
    std::u16string face = run.style.face; // Nothing in it may end the property.
    std::erase_if(face, [](char16_t unit) {
        return unit < u' ' || std::u16string_view(u"\"';\\").find(unit) != std::u16string_view::npos;
    });
    char rest[64];
    std::snprintf(rest, sizeof rest, "font-size:%d%spt;color:#%06x", run.style.half_points / 2,
                  run.style.half_points % 2 ? ".5" : "", ws_hex_color(run.style.color));
    return "<span style=\"font-family:'" + escaped(face) + "';" + rest + "\">" + html + "</span>";
}

} // namespace

std::optional<Document> read_html(std::string_view bytes, const Style& style) {
    const ShrEncoding marked = ShrEncoding::marked_in(bytes);
    std::optional<std::vector<ShrHtmlToken>> tokens;
    if (marked.kind() == ShrEncoding::ANSI && shr_bytes_to_wide(bytes, SHR_UTF8))
        tokens = shr_html_read(bytes, true);
    else if (marked.kind() == ShrEncoding::ANSI && lowered(bytes).find("charset") != bytes.npos)
        tokens = shr_html_read(bytes, false);
    else
        tokens = shr_html_read(shr_to_utf8(marked.decode(marked.without_mark(bytes))), true);
    return tokens ? std::optional(Document(Reader(style).read(*tokens), style)) : std::nullopt;
}

std::string write_html(const Passage& passage) {
    std::string html = "<!DOCTYPE html>\n<html>\n<head><meta charset=\"utf-8\"></head>\n<body>\n";
    for (const Paragraph& paragraph : passage) {
        html.append("<p style=\"margin:0;white-space:pre-wrap;text-align:")
            .append(ALIGNMENTS[static_cast<size_t>(paragraph.format.alignment)]) += "\">";
        for (const Run& run : paragraph.runs)
            html += html_of(run);
        html += paragraph.runs.empty() ? "<br></p>\n" : "</p>\n";
    }
    return html + "</body>\n</html>\n";
}

} // namespace rtc
