/*
 * Sets a paragraph in lines and paints them. First measure gives each shown unit a cell with its
 * width and height, then break_lines or break_lines_to_fit places the cells and gathers them into
 * lines, and paint draws one such line. Fields and page numbers may show more than the one unit
 * they are stored as, so a filled copy of the paragraph is kept in the setting, and its marks
 * translate between stored offsets and cells. Lines can be broken again at another width without
 * measuring anew.
 */
#include "rtc/document/rtc_typesetter.h"

#include "ws/draw/ws_text.h"

namespace rtc {

namespace {

constexpr int32_t TAB_DISTANCE = INCH / 2;
constexpr int32_t LONGEST_LINE =
    1 << 22;                         // Even without word wrap a line ends there, so that no sum overflows.
constexpr char16_t LINE_END = u'\n'; // within what a field shows
constexpr WsColor AID_COLOR = ws_hex_color(0x8A94A0);

// A tab is not among them: it doesn't hang over the limit, counts as ink at a line's end and isn't
// stretched when a line is justified.
bool is_blank(char16_t unit) {
    return unit == u' ' || unit == u'\u3000' || unit == LINE_END;
}

// A picture, or a field without data.
bool has_no_text(const Run& run) {
    // A filled run has a label in place of its stored character, so only a label that came out
    // empty still matches.
    return run.inset && run.text.size() == 1 && run.text.front() == INSET_CHARACTER;
}

// Each step in the value of the spacing adds half the height, rounded down: 15 with a value of 1
// gives 22.
int32_t spaced(int32_t height, RtcSpacing spacing) {
    return height + height * static_cast<int32_t>(spacing) / 2;
}

// Moves the units of a line that was set flush left. The blanks at its end take no part.
void align(std::u16string_view text, std::span<Setting::Cell> cells, RtcAlignment alignment, int32_t spare,
           bool is_last) {
    // The text lacks the blanks at the line's end, but the cells include them and the one behind
    // the line, and those take the last shift. With 10 to spare and three gaps, what follows each
    // gap moves by 3, 6 and 10, so rounding never leaves a rest at the margin.
    const auto gaps = std::ranges::count_if(text, is_blank);
    const bool stretches = alignment == RtcAlignment::Justify && !is_last && gaps > 0;
    int32_t shift = alignment == RtcAlignment::Right    ? spare
                    : alignment == RtcAlignment::Center ? spare / 2
                                                        : 0;
    int64_t gaps_passed = 0;
    for (size_t index = 0; index < cells.size(); index++) {
        cells[index].x += shift;
        if (stretches && index < text.size() && is_blank(text[index]))
            shift = static_cast<int32_t>(spare * ++gaps_passed / gaps);
    }
}

} // namespace

size_t Setting::line_of(size_t offset) const {
    // The last line that begins at or before the offset. Lines within a long field share one
    // beginning, and then the last of them is found.
    return std::ranges::upper_bound(lines, offset, {}, &Line::from) - lines.begin() - 1;
}

size_t Setting::cell_of(size_t offset) const {
    // The nearest mark at or before the offset tells how far cells have run ahead. If a field at
    // offset 2 shows ten units, its mark pairs offset 3 with cell 12, so offset 4 is cell 13.
    const Mark& mark = std::ranges::upper_bound(marks, offset, {}, &Mark::offset)[-1];
    return mark.cell + offset - mark.offset;
}

size_t Setting::offset_of(size_t cell) const {
    const auto next = std::ranges::upper_bound(marks, cell, {}, &Mark::cell);
    const size_t offset = next[-1].offset + cell - next[-1].cell;
    // A cell inside a field, past its first, has no offset of its own and gets the one behind the
    // field. In the example above, cells 3 to 12 all give offset 3.
    return next == marks.end() ? offset : std::min(offset, next->offset);
}

// --- Measuring ---------------------------------------------------------------------------------------------

const Typesetter::Font& Typesetter::font(const Style& style) {
    // Color, underline and strikeout are left out of the key, because they are applied in painting
    // and need no font of their own.
    const Style key = {style.face, style.half_points, 0, style.effects & ~(UNDERLINED | STRIKEOUT)};
    if (const auto known = fonts_.find(key); known != fonts_.end())
        return known->second;
    // 20 half points at 96 pixels to the inch give 13.
    const int32_t size = std::max(rescale(style.half_points, HALF_POINTS_PER_INCH, density_), 2);
    const int32_t rise = style.effects & SUPERSCRIPT ? size / 3 : style.effects & SUBSCRIPT ? -size / 6 : 0;
    // A negative height asks for the size of the characters without internal leading. Raised and
    // lowered text is two thirds as large: 13 becomes 8, raised by 4 or lowered by 2.
    WsLogFont description = {.height = style.effects & (SUBSCRIPT | SUPERSCRIPT) ? -size * 2 / 3 : -size,
                             .weight = style.effects & BOLD ? FW_BOLD : FW_NORMAL,
                             .italic = (style.effects & ITALIC) != 0,
                             .charset = DEFAULT_CHARSET};
    description.set_face(style.face);
    const WsFont made = ws_create_font(description);
    return fonts_.emplace(key, Font{WsOwned(made), ws_font_metrics(made), rise}).first->second;
}

// What a field without data shows is no character, but has a width.
std::u16string Typesetter::label(const Run& run) const {
    std::u16string text(run.shown());
    if (aids.field_names && run.field())
        text = u"{" + run.field()->name + u"}";
    // CR LF is replaced before a lone CR, or it would count as two line ends. Each end is then one
    // cell.
    for (size_t end = 0; (end = text.find(PARAGRAPH_END, end)) != text.npos;)
        text.replace(end, PARAGRAPH_END.size(), 1, LINE_END);
    std::ranges::replace(text, u'\r', LINE_END);
    return text.empty() ? std::u16string(1, INSET_CHARACTER) : text;
}

void Typesetter::fill(const Paragraph& paragraph, Setting& setting) const {
    const auto is_filled = [](const Run& run) {
        return run.inset && !run.picture();
    };
    if (std::ranges::none_of(paragraph.runs, is_filled))
        return;
    setting.filled = paragraph;
    Setting::Mark end;
    for (Run& run : setting.filled->runs) {
        // The offset grows by the stored length and the cell by the label's, so the label must be
        // put in between the two sums. After "ab" and a field that shows "12345", the mark pairs
        // offset 3 with cell 7.
        end.offset += run.text.size();
        if (is_filled(run))
            run.text = label(run);
        end.cell += run.text.size();
        if (is_filled(run))
            setting.marks.push_back(end);
    }
}

// `whole` is the paragraph's text in its first font, which tells where lines and carets may stand.
void Typesetter::measure_run(const Run& run, const WsTextLayout& whole, bool is_whole, Setting& setting) {
    const Font& used = font(run.style);
    // The rise goes from the descent to the ascent, so that raised text makes room for itself
    // above the baseline.
    Setting::Cell cell = {{0, true, true}, used.metrics.ascent + used.rise, used.metrics.descent - used.rise};
    if (const Picture* picture = run.picture()) {
        // A picture stands on the baseline, and keeps the descent of its run's font below it.
        cell.width = size_of(*picture).width;
        cell.ascent = size_of(*picture).height;
    } else if (has_no_text(run)) {
        cell.width = used.metrics.average_width;
    }
    if (has_no_text(run))
        return setting.cells.push_back(cell);

    // Widths come from the run's own font. A single run is already shaped in that font as the
    // whole, so it isn't shaped twice.
    const WsTextLayout shaped = is_whole ? whole : WsTextLayout(used.handle, run.text);
    for (size_t index = 0; index < run.text.size(); index++) {
        // The count of cells so far is also the unit's index in the whole text, as long as runs
        // are measured in order. Ascent and descent stay those of the run.
        static_cast<WsTextLayout::Unit&>(cell) = whole.unit(setting.cells.size());
        cell.width = ws_is_low_surrogate(run.text[index]) && !cell.caret_stop ? 0 : shaped.unit(index).width;
        setting.cells.push_back(cell);
    }
}

Setting Typesetter::measure(const Paragraph& paragraph) {
    Setting setting;
    fill(paragraph, setting);
    const Paragraph& shown = setting.filled ? *setting.filled : paragraph;
    setting.cells.reserve(shown.length() + 1);
    if (paragraph.runs.empty()) {
        const WsFontMetrics& metrics = font(paragraph.mark).metrics;
        // The one cell of an empty paragraph gives its line a height, from the font in which
        // typing would begin.
        setting.cells.push_back({{0, true, true}, metrics.ascent, metrics.descent});
        return setting;
    }
    const WsTextLayout whole(font(shown.runs.front().style).handle, shown.text());
    for (const Run& run : shown.runs) {
        const size_t first = setting.cells.size();
        measure_run(run, whole, shown.runs.size() == 1, setting);
        // A caret can stand before an inset even where shaping has joined it to the text in front.
        setting.cells[first].caret_stop |= run.inset != nullptr;
    }
    // The end has a cell too, which break_lines needs behind the last line.
    setting.cells.push_back({{0, true, true}});
    return setting;
}

// --- Lines -------------------------------------------------------------------------------------------------

// Places units from the left, and gives where the next line begins. Blanks may hang over the limit. Before
// the margin, which is where the later lines begin, a tab ends there at the latest.
size_t Typesetter::fill_line(std::u16string_view text, Setting& setting, size_t from, int32_t left,
                             int32_t margin, int32_t limit) const {
    const int32_t tab = pixels(TAB_DISTANCE);
    size_t between_words = from;
    size_t between_characters = from;
    int32_t x = left;
    for (size_t index = from; index < text.size(); index++) {
        Setting::Cell& cell = setting.cells[index];
        // Both are noted before the width is tested, so that the unit that doesn't fit can itself
        // begin the next line.
        between_words = cell.may_begin_line ? index : between_words;
        between_characters = cell.caret_stop ? index : between_characters;
        if (text[index] == LINE_END) {
            cell.x = x;
            cell.width = 0;
            return index + 1;
        }
        // With stops 48 apart, a tab at 60 reaches 96, but only 72 if the margin lies there.
        if (text[index] == u'\t')
            cell.width = std::min(tab - x % tab, x < margin ? margin - x : tab);
        // A line takes at least one character, however narrow the column, or breaking would never
        // get on. A word is split only if no later word begins in the line.
        if (x + cell.width > (is_blank(text[index]) ? LONGEST_LINE : limit) && between_characters > from)
            return between_words > from ? between_words : between_characters;
        cell.x = x;
        x = std::min(x + cell.width, LONGEST_LINE);
    }
    return text.size();
}

// Margins that are too wide for the column leave a quarter of it to the text.
Typesetter::Column Typesetter::column_of(const Format& format, int32_t width, bool wraps) const {
    const int32_t least = width / 4;
    const int32_t right_margin = pixels(format.right_margin);
    // In a column of 400, a right margin of 350 is cut to 300, so the right edge is 100 and the
    // text begins at 0. Without wrapping, margins hold in full.
    const int32_t right = width - (wraps ? std::min(right_margin, width - least) : right_margin);
    const auto start_at = [&](int32_t distance) {
        const int32_t wanted = std::max(pixels(distance), 0);
        return wraps ? std::min(wanted, right - least) : wanted;
    };
    return {start_at(format.left_margin + format.indent), start_at(format.left_margin), right};
}

void Typesetter::break_lines(const Paragraph& paragraph, Setting& setting, int32_t column_width,
                             bool wraps) const {
    const std::u16string text = (setting.filled ? *setting.filled : paragraph).text();
    const Format& format = paragraph.format;
    const Column column = column_of(format, column_width, wraps);
    setting.lines.clear();
    setting.column_width = column_width;
    setting.widest = 0;
    setting.space_below = pixels(format.space_below);
    int32_t top = pixels(format.space_above);
    size_t from = 0;
    do {
        const int32_t left = from == 0 ? column.first : column.left;
        const size_t to =
            fill_line(text, setting, from, left, column.left, wraps ? column.right : LONGEST_LINE);
        // It reads places that align moves later, so it must be asked before that.
        const auto end_of = [&](size_t end) {
            return end > from ? setting.cells[end - 1].x + setting.cells[end - 1].width : left;
        };
        // Blanks at the end are left out of the spare room, or they would push right-aligned or
        // centered text to the left.
        size_t inked = to;
        while (inked > from && is_blank(text[inked - 1]))
            inked--;
        setting.widest = std::max(setting.widest, end_of(to) + column_width - column.right);

        // The cell behind the line stands in for its end; the next line places that cell anew.
        const std::span<Setting::Cell> cells = std::span(setting.cells).subspan(from, to - from + 1);
        cells.back().x = end_of(to);
        align(std::u16string_view(text).substr(from, inked - from), cells, format.alignment,
              std::max(column.right - end_of(inked), 0), to == text.size() || text[to - 1] == LINE_END);

        // The cell behind the line belongs to the next one and mustn't raise this one, unless the
        // line is empty and has no other.
        const std::span<Setting::Cell> own = cells.first(std::max<size_t>(to - from, 1));
        const int32_t ascent = std::ranges::max(own, {}, &Setting::Cell::ascent).ascent;
        const int32_t descent = std::ranges::max(own, {}, &Setting::Cell::descent).descent;
        // The ascent stays as it was, so wider spacing adds its room below the text.
        const int32_t height = std::max(spaced(ascent + descent, format.spacing), 1);
        setting.lines.push_back({setting.offset_of(from),
                                 setting.offset_of(to),
                                 {from, to},
                                 top,
                                 height,
                                 ascent,
                                 cells.back().x});
        top += height;
        from = to;
    } while (from < text.size());
}

void Typesetter::break_lines_to_fit(const Paragraph& paragraph, Setting& setting, WsSize room) const {
    const Column column = column_of(paragraph.format, room.width, true);
    // The narrower of the first and the later lines, so that a picture fits on either.
    const int32_t width = column.right - std::max(column.first, column.left);
    size_t cell = 0;
    for (const Run& run : (setting.filled ? *setting.filled : paragraph).runs) {
        if (const Picture* picture = run.picture()) {
            Setting::Cell& box = setting.cells[cell];
            const WsSize own = size_of(*picture);
            box.width = std::clamp(own.width, 1, std::max(width, 1));
            // An 800 by 600 picture in a width of 400 becomes 300 high. If only 200 are left above
            // the descent, it shrinks again to 267 by 200. Both steps start from its own size, so
            // repeated calls don't add up.
            box.ascent = std::max(rescale(own.height, own.width, box.width), 1);
            if (const int32_t height = std::max(room.height - box.descent, 1); box.ascent > height) {
                box.width = std::max(rescale(box.width, box.ascent, height), 1);
                box.ascent = height;
            }
        }
        cell += run.text.size();
    }
    break_lines(paragraph, setting, room.width, true);
    setting.tallest = room.height;
}

// --- Painting ----------------------------------------------------------------------------------------------

void Typesetter::paint_text(WsDc dc, WsPoint baseline, std::u16string_view text, const Style& style) {
    const Font& used = font(style);
    if (!text.empty())
        WsTextLayout(used.handle, text)
            .draw(dc, baseline - WsPoint{0, used.metrics.ascent + used.rise}, style.color);
}

void Typesetter::paint_picture(WsDc dc, const WsRect& box, const Picture& picture, bool is_selected) {
    if (!ws_rect_visible(dc, box))
        return;
    const WsSize size = shows_all_pixels ? picture.outline.size : box.size();
    const WsSurface* image = aids.pictures_as_frames ? nullptr : pictures.of(picture, size);
    if (image)
        ws_draw_surface(dc, box, *image, {is_selected ? WsImageLook::Selected : WsImageLook::Normal});
    else // It also stands for what has no pixels, or none yet.
        ws_draw_sides(dc, box, AID_COLOR);
}

void Typesetter::paint_strokes(WsDc dc, const WsRect& box, const Style& style) {
    const Font& used = font(style);
    const int32_t thickness = std::max(used.metrics.ascent / 14, 1);
    const auto stroke = [&](int32_t below_baseline) {
        // The bottom of the box is the baseline here, and the strokes follow text that is raised
        // or lowered.
        const int32_t y = box.bottom - used.rise + below_baseline;
        ws_fill_color(dc, {box.left, y, box.right, y + thickness}, style.color);
    };
    if (style.effects & UNDERLINED)
        stroke(thickness);
    if (style.effects & STRIKEOUT)
        stroke(-used.metrics.ascent / 3);
}

void Typesetter::paint(WsDc dc, WsPoint corner, const Paragraph& paragraph, const Setting& setting,
                       const Setting::Line& line, WsTextRange selected) {
    const auto baseline_at = [&](size_t cell) {
        return corner + WsPoint{setting.x_of_cell(line, cell), line.ascent};
    };
    const auto paint_aid = [&](size_t cell, std::u16string_view sign, const Style& style) {
        if (aids.control_characters)
            paint_text(dc, baseline_at(cell), sign, {style.face, style.half_points, AID_COLOR});
    };
    // Words are painted one by one wherever the gaps between them aren't the font's own.
    const bool by_words = paragraph.format.alignment == RtcAlignment::Justify || aids.control_characters;

    size_t end = 0;
    for (const Run& run : (setting.filled ? *setting.filled : paragraph).runs) {
        const size_t start = std::exchange(end, end + run.text.size());
        // Only the part of the run on this line is painted; a run may go over several.
        const size_t from = std::max(start, line.cells.from);
        const size_t to = std::min(end, line.cells.to);
        if (from >= to)
            continue;
        const WsPoint left = baseline_at(from);
        const Setting::Cell& first = setting.cells[from];
        const WsRect box = {left.x, left.y - first.ascent, baseline_at(to).x, left.y};
        // The first cell decides for the whole piece, which is enough for an inset, since a
        // selection holds all of its cells or none.
        const bool is_selected =
            from >= setting.cell_of(selected.from) && from < setting.cell_of(selected.to);
        if (run.field() && !is_selected)
            ws_fill_color(dc, {box.left, box.top, box.right, box.bottom + first.descent}, aids.field_color);
        if (run.picture())
            paint_picture(dc, box, *run.picture(), is_selected);
        const std::u16string_view text = std::u16string_view(run.text).substr(from - start, to - from);
        for (size_t done = 0; !has_no_text(run) && done < text.size();) {
            // Tabs and line ends always part the pieces, because their widths are set by
            // break_lines and not by the font.
            const size_t gap =
                std::min(text.find_first_of(by_words ? u"\t\n \u3000" : u"\t\n", done), text.size());
            paint_text(dc, baseline_at(from + done), text.substr(done, gap - done), run.style);
            if (gap < text.size() && text[gap] != LINE_END)
                paint_aid(from + gap, text[gap] == u'\t' ? u"→" : u"·", run.style);
            done = gap + 1;
        }
        if (!run.picture())
            paint_strokes(dc, box, run.style);
    }
    // Lines are compared by address, so the line passed in must be the setting's own and not a
    // copy.
    if (&line == &setting.lines.back())
        paint_aid(line.cells.to, u"¶", paragraph.runs.empty() ? paragraph.mark : paragraph.runs.back().style);
}

} // namespace rtc
