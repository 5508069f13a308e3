/*
 * Cuts, joins and reads formatted text held as plain values. Text enters a paragraph through the
 * append of a single run, which keeps runs filled and merged, so that the other methods can count
 * on that. Raw text comes in through append_text, which splits it at its control characters, and
 * leaves through plain_text, which joins paragraphs with CR LF. Offsets count stored units, where
 * an inset is one.
 */
#include "rtc/document/rtc_text.h"

namespace rtc {

void Style::set_size(int32_t wanted) {
    constexpr int32_t SMALLEST = 2, LARGEST = 1000;
    half_points = std::clamp(wanted, SMALLEST, LARGEST);
}

void Style::set(Effect effect, bool is_on) {
    // Both are cleared before the new one is set below, so at most one stays on: with subscript
    // on, setting superscript turns 8 into 0 and then into 16. Switching one off leaves the other
    // alone.
    if (is_on && effect & (SUBSCRIPT | SUPERSCRIPT))
        effects &= ~(SUBSCRIPT | SUPERSCRIPT);
    effects = is_on ? effects | effect : effects & ~effect;
}

std::u16string_view Run::shown() const {
    const Field* as_field = field();
    const PageNumber* as_number = page_number();
    return as_field ? as_field->data : as_number ? as_number->text : text;
}

// --- Paragraphs --------------------------------------------------------------------------------------------

int32_t* Format::setting(RtcParagraphSetting which) {
    switch (which) {
    case RtcParagraphSetting::RightMargin: return &right_margin;
    case RtcParagraphSetting::LeftMargin: return &left_margin;
    case RtcParagraphSetting::Indent: return &indent;
    default: return nullptr;
    }
}

bool Format::set(RtcParagraphSetting which, int32_t value) {
    int32_t* place = setting(which);
    // Only the indent may be negative, down to minus 24 inches. A value out of range is refused,
    // not clamped.
    if (!place || value > FARTHEST || value < (place == &indent ? -FARTHEST : 0))
        return false;
    *place = value;
    return true;
}

Format Format::after_line_break() const {
    Format format = *this;
    format.indent = format.space_above = 0;
    format.begins_page = false;
    return format;
}

size_t Paragraph::length() const {
    size_t length = 0;
    for (const Run& run : runs)
        length += run.text.size();
    return length;
}

std::u16string Paragraph::text() const {
    std::u16string text;
    for (const Run& run : runs)
        text += run.text;
    return text;
}

std::u16string Paragraph::shown() const {
    std::u16string text;
    for (const Run& run : runs)
        text += run.shown();
    return text;
}

const Run* Paragraph::run_at(size_t offset) const {
    for (const Run& run : runs) {
        if (offset < run.text.size())
            return &run;
        offset -= run.text.size();
    }
    return nullptr;
}

void Paragraph::append(Run run) {
    // An inset is never merged, since it must stay a run of its own. An empty text adds nothing.
    if (!runs.empty() && !runs.back().inset && !run.inset && runs.back().style == run.style)
        runs.back().text += run.text;
    else if (!run.text.empty())
        runs.push_back(std::move(run));
}

void Paragraph::append(const Paragraph& other, size_t from, size_t to) {
    size_t start = 0;
    for (const Run& run : other.runs) {
        const size_t end = start + run.text.size();
        // Runs "abc" and "de" cut from 2 to 4 give "c" and "d". An inset is one unit long, so it
        // is taken whole or not at all.
        if (const size_t first = std::max(from, start), last = std::min(to, end); first < last)
            append(run.inset
                       ? run
                       : Run(std::u16string_view(run.text).substr(first - start, last - first), run.style));
        start = end;
    }
}

Paragraph Paragraph::part(size_t from, size_t to) const {
    Paragraph result = {format, mark};
    result.append(*this, from, to);
    return result;
}

// --- Passages ----------------------------------------------------------------------------------------------

void append_text(Passage& passage, std::u16string_view text, const Style& style) {
    while (!text.empty()) {
        const auto control =
            std::ranges::find_if(text, [](char16_t unit) { return unit < u' ' && unit != u'\t'; });
        passage.back().append(Run(std::u16string_view(text.begin(), control), style));
        text = {control, text.end()};
        if (text.starts_with(u'\r') || text.starts_with(u'\n')) {
            passage.push_back({passage.back().format, style});
            passage.back().format.begins_page = false;
        } else if (text.starts_with(PAGE_BREAK)) {
            const Paragraph& last = passage.back();
            // An empty paragraph that a line end has just begun takes the break itself, so "a", CR
            // LF, page break, "b" gives two paragraphs, not three. The first paragraph of the
            // passage can't, even when it is empty, and a second break in a row begins another
            // page.
            if (passage.size() == 1 || !last.runs.empty() || last.format.begins_page)
                passage.push_back({last.format, style});
            passage.back().format.begins_page = true;
        } else if (text.starts_with(LINE_BREAK)) {
            Format& format = passage.back().format;
            // Copied before the space below is cleared, so that this space moves on to the last
            // line of the broken paragraph.
            const Format next = format.after_line_break();
            format.space_below = 0;
            passage.push_back({next, style});
        }
        // CR LF goes as one, so that it begins a single paragraph. Nothing is removed once the
        // text has run out.
        text.remove_prefix(text.starts_with(PARAGRAPH_END) ? PARAGRAPH_END.size() : !text.empty());
    }
}

Passage passage_of(std::u16string_view text, const Style& style, const Format& format) {
    Passage passage = {{format, style}};
    append_text(passage, text, style);
    return passage;
}

std::u16string plain_text(const Passage& passage) {
    std::u16string text;
    for (const Paragraph& paragraph : passage) {
        if (&paragraph != &passage.front())
            text += PARAGRAPH_END;
        for (const Run& run : paragraph.runs)
            text += run.picture() ? u" " : run.shown();
    }
    return text;
}

// --- Documents ---------------------------------------------------------------------------------------------

std::vector<const Picture*> Document::pictures() const {
    std::vector<const Picture*> pictures;
    for (const Passage& band : bands) {
        for (const Paragraph& paragraph : band) {
            for (const Run& run : paragraph.runs) {
                if (run.picture())
                    pictures.push_back(run.picture());
            }
        }
    }
    return pictures;
}

WsSize Paper::text_size() const {
    // The default paper leaves 6268 by 9693. Margins that meet or cross still leave 200 each way.
    constexpr int32_t LEAST = INCH / 5;
    return {std::max(size.width - margins.left - margins.right, LEAST),
            std::max(size.height - margins.top - margins.bottom, LEAST)};
}

} // namespace rtc
