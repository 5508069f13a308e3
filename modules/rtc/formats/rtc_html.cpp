#include "rtc/formats/rtc_formats.h"

#include "shr/services/shr_xml.h"
#include "shr/text/shr_base64.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <charconv>
#include <cmath>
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

// The distance that a length of a page stands for.
std::optional<int32_t> distance_of(std::string_view text) {
    constexpr std::pair<std::string_view, double> UNITS[] = {
        {"", SCREEN_DENSITY}, {"px", SCREEN_DENSITY}, {"pt", 72}, {"in", 1}, {"cm", 2.54}, {"mm", 25.4}};
    double length = 0;
    const std::string_view unit(std::from_chars(text.begin(), text.end(), length).ptr, text.end());
    const auto known = std::ranges::find(UNITS, unit, &std::pair<std::string_view, double>::first);
    if (unit.size() == text.size() || known == std::end(UNITS) || !(std::abs(length) <= INT16_MAX))
        return std::nullopt;
    return static_cast<int32_t>(std::lround(length / known->second * INCH));
}

// What holds inside an element.
struct Scope {
    Style style;
    Format format = {};
    WsSize own_size = {}; // that the element itself asks for
    bool is_hidden = false;
    bool keeps_blanks = false;

    // The margins of elements that lie in each other add up.
    static void take_margin(int32_t& margin, int32_t distance) {
        margin = std::clamp(margin + distance, 0, FARTHEST);
    }

    // A height is relative to the type's: other kinds say nothing of the spacing.
    void take_line_height(std::string_view text) {
        constexpr double ONE_AND_A_HALF = 1.4, DOUBLE = 1.75; // From here on a height counts as that spacing.
        double height = 0;
        const std::string_view unit(std::from_chars(text.begin(), text.end(), height).ptr, text.end());
        if (unit == "%")
            height /= 100;
        if (unit.empty() || unit == "%" || unit == "em")
            format.spacing = height >= DOUBLE           ? RtcSpacing::Double
                             : height >= ONE_AND_A_HALF ? RtcSpacing::OneAndAHalf
                                                        : RtcSpacing::Single;
    }

    void take_distance(std::string_view name, int32_t distance) {
        if (name == "font-size" && distance > 0)
            style.set_size(rescale(distance, INCH, HALF_POINTS_PER_INCH));
        else if (name == "margin-left")
            take_margin(format.left_margin, distance);
        else if (name == "margin-right")
            take_margin(format.right_margin, distance);
        else if (name == "text-indent")
            format.set(RtcParagraphSetting::Indent, distance);
        else if (name == "width" || name == "height")
            (name == "width" ? own_size.width : own_size.height) = distance;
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
        } else if (name == "line-height") {
            take_line_height(value);
        } else if (const std::optional<int32_t> distance = distance_of(value)) {
            take_distance(name, *distance);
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
        own_size = {};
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

    std::optional<Passage> read(const std::vector<ShrHtmlToken>& tokens) {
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
        if (pixels_ > MOST_PIXELS)
            return std::nullopt;
        drop_last_end(passage_);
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
        } else if (opens && token.text == "img") {
            picture(token);
        }
    }

    // Only a picture that lies in the page itself is shown.
    void picture(const ShrHtmlToken& element) {
        constexpr std::string_view ENCODING = ";base64,";
        const auto source = element.attributes.find("src");
        const size_t encoding =
            source == element.attributes.end() || !source->second.starts_with("data:image/")
                ? std::string::npos
                : source->second.find(ENCODING);
        if (encoding == std::string::npos || pixels_ > MOST_PIXELS)
            return;
        std::optional<Picture> picture = Picture::from_bytes(
            shr_from_base64(std::string_view(source->second).substr(encoding + ENCODING.size())));
        if (!picture)
            return;
        pixels_ += picture->pixel_count();
        picture->fit(scopes_.back().own_size);
        put_blank();
        passage_.back().format = scopes_.back().format;
        passage_.back().append(Run(std::move(*picture), scopes_.back().style));
    }

    void put_blank() {
        if (const std::optional<Style> style = std::exchange(blank_, {}); style && !at_start())
            append_text(passage_, u" ", *style);
    }

    // White space is one blank, and none at the ends of a paragraph.
    void text(std::u16string_view units) {
        for (const char16_t& unit : units) {
            if (unit <= u' ' && !scopes_.back().keeps_blanks) {
                blank_ = blank_.value_or(scopes_.back().style);
                continue;
            }
            put_blank();
            if (unit != u'\r')
                put({&unit, 1});
        }
    }

    std::vector<Scope> scopes_;
    Passage passage_;
    std::optional<Style> blank_; // of the one that is due before the next character
    int64_t pixels_ = 0;
};

// --- Writing -----------------------------------------------------------------------------------------------

std::string escaped(std::u16string_view text) {
    std::string result;
    for (const char byte : shr_to_utf8(text))
        result += byte == '<' ? "&lt;" : byte == '>' ? "&gt;" : byte == '&' ? "&amp;" : std::string(1, byte);
    return result;
}

std::string inches(int32_t distance) {
    char text[16];
    return std::string(text, std::to_chars(text, std::end(text), distance / double{INCH}).ptr) + "in";
}

std::string html_of(const Picture& picture) {
    return "<img src=\"data:image/" + std::string(picture.is_jpeg() ? "jpeg" : "png") + ";base64," +
           shr_to_base64(picture.file) + "\" style=\"width:" + inches(picture.size.width) +
           ";height:" + inches(picture.size.height) + "\">";
}

// What a paragraph has beyond the alignment.
std::string properties_of(const Format& format) {
    std::string properties;
    const auto add = [&](const char* name, int32_t distance) {
        if (distance != 0)
            properties.append(";").append(name) += inches(distance);
    };
    add("margin-left:", format.left_margin);
    add("margin-right:", format.right_margin);
    add("text-indent:", format.indent);
    if (format.spacing != RtcSpacing::Single)
        properties += format.spacing == RtcSpacing::Double ? ";line-height:2" : ";line-height:1.5";
    return properties;
}

std::string html_of(const Run& run) {
    std::string html =
        run.picture() ? html_of(*run.picture()) : escaped(run.field() ? run.field()->data : run.text);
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
    std::optional<Passage> passage = tokens ? Reader(style).read(*tokens) : std::nullopt;
    return passage ? std::optional(Document(std::move(*passage), style)) : std::nullopt;
}

std::string write_html(const Passage& passage) {
    std::string html = "<!DOCTYPE html>\n<html>\n<head><meta charset=\"utf-8\"></head>\n<body>\n";
    for (const Paragraph& paragraph : passage) {
        html.append("<p style=\"margin:0;white-space:pre-wrap;text-align:")
            .append(ALIGNMENTS[static_cast<size_t>(paragraph.format.alignment)])
            .append(properties_of(paragraph.format)) += "\">";
        for (const Run& run : paragraph.runs)
            html += html_of(run);
        html += paragraph.runs.empty() ? "<br></p>\n" : "</p>\n";
    }
    return html + "</body>\n</html>\n";
}

} // namespace rtc
