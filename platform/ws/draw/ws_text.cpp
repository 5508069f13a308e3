#include "ws/draw/ws_text.h"

#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_text_layout.h"

namespace {

constexpr size_t NOWHERE = std::u16string::npos;
constexpr std::u16string_view ELLIPSIS = u"...";

// The characters of one paragraph as they are shown.
struct Label {
    std::u16string text;
    size_t underlined = NOWHERE;
};

struct Paragraph {
    WsTextLayout layout;
    size_t underlined;
};

Label label_of(std::u16string_view source, uint32_t format) {
    Label label;
    label.text.reserve(source.size());
    for (size_t i = 0; i < source.size(); i++) {
        if (source[i] == u'&' && !(format & DT_NOPREFIX)) {
            if (++i == source.size())
                break;
            if (source[i] != u'&' && label.underlined == NOWHERE && !(format & DT_HIDEPREFIX))
                label.underlined = label.text.size();
        }
        label.text += source[i] == u'\t' && !(format & DT_EXPANDTABS) ? u' ' : source[i];
    }
    return label;
}

// Takes off the text up to the end of its first line, and that end too.
std::u16string_view take_line(std::u16string_view& text) {
    const std::u16string_view line = text.substr(0, text.find_first_of(u"\r\n"));
    text.remove_prefix(line.size());
    text.remove_prefix(text.starts_with(u"\r\n") ? 2 : !text.empty());
    return line;
}

// At least one character stays before the ellipsis, which is also shown when more text `follows`. Where
// directions of writing meet, neighbours in the text don't stand side by side, so that each one's own width
// counts.
Paragraph cut_to_fit(WsFont font, const Label& label, const WsTextLayout& whole,
                     const WsLayoutOptions& options, int32_t width, bool follows = false) {
    int32_t room = width - WsTextLayout(font, ELLIPSIS).size().width;
    size_t kept = 0;
    for (size_t next; kept < label.text.size(); kept = next) {
        next = whole.next_position(kept);
        room -= whole.area_of(0, kept, next).bounds().width();
        if (room < 0 && kept > 0)
            break;
    }
    if (kept == label.text.size() && !follows)
        return {whole, label.underlined};
    return {WsTextLayout(font, label.text.substr(0, kept).append(ELLIPSIS), options),
            label.underlined < kept ? label.underlined : NOWHERE};
}

// Adds the first lines of a wrapped paragraph; the last of them is cut.
void add_first_lines(std::vector<Paragraph>& paragraphs, WsFont font, const Label& label,
                     const WsTextLayout& whole, const WsLayoutOptions& options, size_t count) {
    const WsTextLine& last = whole.lines()[count - 1];
    if (last.start)
        paragraphs.push_back({WsTextLayout(font, label.text.substr(0, last.start), options),
                              label.underlined < last.start ? label.underlined : NOWHERE});
    Label rest = {label.text.substr(last.start, last.length)};
    while (rest.text.ends_with(u' '))
        rest.text.pop_back();
    const WsLayoutOptions unwrapped = {.right_to_left = options.right_to_left};
    paragraphs.push_back(
        cut_to_fit(font, rest, {font, rest.text, unwrapped}, unwrapped, options.wrap_width, true));
}

size_t lines_within(int32_t height, const WsTextLayout& layout) {
    return static_cast<size_t>(std::max(height / std::max(layout.line_height(), 1), 1));
}

// Of a paragraph that will be cut, what comes long after the last character in sight needs no layout: for a
// text as long as a book that would take a second at each painting. Here the last line that is laid out may
// differ from that of the whole paragraph, so that it has to lie behind those in sight.
std::u16string_view part_in_reach(WsFont font, std::u16string_view paragraph, uint32_t format,
                                  const WsLayoutOptions& options, WsSize room) {
    constexpr size_t SHORT = 2000;
    constexpr size_t GROWTH = 4;
    for (size_t length = SHORT; length < paragraph.size(); length *= GROWTH) {
        const std::u16string_view part = paragraph.substr(0, length);
        const WsTextLayout layout(font, label_of(part, format).text, options);
        if (options.wrap_width ? layout.lines().size() > lines_within(room.height, layout) + 1
                               : layout.size().width > room.width)
            return part;
    }
    return paragraph;
}

// With an ellipsis a wrapped text has no more lines than there is room for, but one at least.
std::vector<Paragraph> set_text(WsFont font, std::u16string_view text, uint32_t format, WsSize room) {
    const bool wraps = (format & DT_WORDBREAK) && !(format & DT_SINGLELINE);
    const bool is_cut = format & DT_END_ELLIPSIS;
    const WsLayoutOptions options = {.wrap_width = wraps ? room.width : 0,
                                     .right_to_left = bool(format & DT_RTLREADING)};
    std::vector<Paragraph> paragraphs;
    int32_t height_left = room.height;
    do {
        std::u16string_view paragraph = format & DT_SINGLELINE ? std::exchange(text, {}) : take_line(text);
        if (is_cut)
            paragraph = part_in_reach(font, paragraph, format, options, {room.width, height_left});
        const Label label = label_of(paragraph, format);
        const WsTextLayout layout(font, label.text, options);
        if (is_cut && wraps) {
            const size_t fitting = lines_within(height_left, layout);
            const size_t count = layout.lines().size();
            if (count > fitting || (count == fitting && !text.empty())) {
                add_first_lines(paragraphs, font, label, layout, options, fitting);
                break;
            }
            height_left -= layout.size().height;
        }
        if (is_cut && !wraps && layout.size().width > room.width)
            paragraphs.push_back(cut_to_fit(font, label, layout, options, room.width));
        else
            paragraphs.push_back({layout, label.underlined});
    } while (!text.empty());
    return paragraphs;
}

WsSize size_of(const std::vector<Paragraph>& paragraphs) {
    WsSize size;
    for (const Paragraph& paragraph : paragraphs) {
        size.width = std::max(size.width, paragraph.layout.size().width);
        size.height += paragraph.layout.size().height;
    }
    return size;
}

// How far from the start of its room a thing lies.
int32_t aligned(int32_t spare, bool in_middle, bool at_end) {
    if (in_middle)
        return spare / 2;
    return at_end ? spare : 0;
}

void draw_line(WsDc dc, const Paragraph& paragraph, size_t line, WsPoint at) {
    const WsTextLayout& layout = paragraph.layout;
    const WsColor color = ws_text_color(dc);
    if (ws_back_mode(dc) == WsBackMode::Opaque)
        ws_fill_color(dc, WsRect::at(at, {layout.lines()[line].width, layout.line_height()}),
                      ws_back_color(dc));
    layout.draw_line(dc, line, at, color);
    if (paragraph.underlined == NOWHERE)
        return;
    const WsRect letter =
        layout.area_of(line, paragraph.underlined, layout.next_position(paragraph.underlined)).bounds();
    const int32_t y = std::min(ws_font_metrics(ws_dc_font(dc)).ascent + 1, layout.line_height() - 1);
    ws_draw_sides(dc, WsRect{letter.left, y, letter.right, y + 1}.moved(at), color, BF_TOP);
}

} // namespace

int32_t ws_draw_text(WsDc dc, std::u16string_view text, const WsRect& rect, uint32_t format) {
    if (!ws_is_dc(dc))
        return 0;
    const WsRect box = ws_within_reach(rect);
    const std::vector<Paragraph> paragraphs = set_text(ws_dc_font(dc), text, format, box.size());
    const int32_t height = size_of(paragraphs).height;

    const WsSavedDc saved(dc);
    if (!(format & DT_NOCLIP))
        ws_intersect_clip(dc, box);
    int32_t y = box.top + aligned(box.height() - height, format & DT_VCENTER, format & DT_BOTTOM);
    for (const Paragraph& paragraph : paragraphs) {
        for (size_t line = 0; line < paragraph.layout.lines().size(); line++) {
            const int32_t spare = box.width() - paragraph.layout.lines()[line].width;
            draw_line(dc, paragraph, line,
                      {box.left + aligned(spare, format & DT_CENTER, format & DT_RIGHT), y});
            y += paragraph.layout.line_height();
        }
    }
    return height;
}

WsSize ws_measure_text(WsFont font, std::u16string_view text, uint32_t format, int32_t width) {
    return size_of(set_text(font, text, format & ~DT_END_ELLIPSIS, {width, 0}));
}

void ws_text_out(WsDc dc, WsPoint at, std::u16string_view text) {
    constexpr double TENTHS_PER_DEGREE = 10;
    if (!ws_is_dc(dc))
        return;
    const WsFont font = ws_dc_font(dc);
    const Paragraph paragraph = set_text(font, text, DT_SINGLELINE | DT_NOPREFIX, {}).front();
    if (const int32_t escapement = ws_font_description(font).escapement)
        paragraph.layout.draw_turned(dc, at, ws_text_color(dc), escapement / TENTHS_PER_DEGREE);
    else
        draw_line(dc, paragraph, 0, ws_within_reach(at));
}

WsSize ws_text_extent(WsFont font, std::u16string_view text) {
    return ws_measure_text(font, text, DT_SINGLELINE | DT_NOPREFIX);
}

char16_t ws_mnemonic(std::u16string_view text) {
    const Label label = label_of(text, 0);
    return label.underlined == NOWHERE ? 0 : label.text[label.underlined];
}
