/*
 * Divides the detail story into pages for one size of paper, and paints them with header and
 * footer. The constructor does the whole division: it lays out the areas, then walks through the
 * lines and notes in starts_ where each page begins. Looking up a page and painting it rest on
 * those starts, so both agree on the breaks. The stories and the typesetter are held by reference
 * and have to outlive the object.
 */
#include "rtc/document/rtc_pages.h"

namespace rtc {

namespace {

Paragraph with_page_numbers(Paragraph paragraph, size_t page, size_t count) {
    for (Run& run : paragraph.runs) {
        if (const PageNumber* number = run.page_number()) {
            const std::string shown = std::to_string(number->is_last ? count : page + 1);
            // Page 2 of 5 shows 3, or 5 where is_last is set. The new run is complete before it
            // replaces the old one, to which number still points. The paragraph is a copy, so the
            // story keeps its own.
            run = Run(PageNumber{number->is_last, {shown.begin(), shown.end()}}, run.style);
        }
    }
    return paragraph;
}

} // namespace

// Header and footer begin halfway into their margins, and push the text aside where they need more room.
Pages::Pages(const ByBand<Story>& stories, const Paper& paper, Typesetter& typesetter,
             std::vector<Start> begun)
    : stories_(stories), typesetter_(typesetter), size_{typesetter.pixels(paper.size.width),
                                                        typesetter.pixels(paper.size.height)},
      starts_(std::move(begun)) {
    // Two margins take at most four fifths of a side: of 1000 pixels 400 each, which leaves 200.
    const auto margin = [&](int32_t wanted, int32_t side) {
        return std::min(typesetter.pixels(wanted), side * 2 / 5); // Some room is always left for the text.
    };
    WsRect& detail = areas_[RtcBand::Detail];
    detail = {margin(paper.margins.left, size_.width), margin(paper.margins.top, size_.height),
              size_.width - margin(paper.margins.right, size_.width),
              size_.height - margin(paper.margins.bottom, size_.height)};
    // The detail area has to be filled in before height_of is called, since room_for takes the
    // width of every band from it. With a top margin of 200 the header begins at 100; if it is 180
    // high, the text moves down from 200 to 280.
    const int32_t top = detail.top / 2;
    const int32_t bottom = (detail.bottom + size_.height) / 2;
    areas_[RtcBand::Header] = {detail.left, top, detail.right, top + height_of(RtcBand::Header)};
    areas_[RtcBand::Footer] = {detail.left, bottom - height_of(RtcBand::Footer), detail.right, bottom};
    detail.top = std::max(detail.top, areas_[RtcBand::Header].bottom);
    detail.bottom = std::min(detail.bottom, areas_[RtcBand::Footer].top);

    const Story& story = stories[RtcBand::Detail];
    // There must be at least one start in `begun`; the division goes on from the last. It is
    // copied because push_back may move the vector's contents.
    const Start last = starts_.back();
    // Where the current paragraph begins, counted from the top of the text area. It is negative if
    // the page begins within the paragraph, so that the page's first line lands at 0.
    int32_t y = -last.top;
    for (size_t paragraph = last.paragraph; paragraph < story.paragraph_count(); paragraph++) {
        const Setting& set = setting(RtcBand::Detail, paragraph);
        for (size_t index = paragraph == last.paragraph ? last.line : 0; index < set.lines.size(); index++) {
            const Setting::Line& line = set.lines[index];
            // With a height of 1000, a paragraph at 900 and a line of 50 at 60 in it, the line
            // would end at 1010. So it begins a page, and y becomes -60.
            const bool is_full = y + line.top + line.height > detail.height();
            const bool is_due = is_full || (index == 0 && story.paragraph(paragraph).format.begins_page);
            // A line that already begins the page doesn't begin another. So a line higher than the
            // page still gets its place, and a page break in the first paragraph makes no empty
            // page.
            if (is_due && !starts_.back().is_at(paragraph, index)) {
                starts_.push_back({paragraph, index, story.start_of(paragraph) + line.from, line.top});
                y = -line.top;
            }
        }
        y += set.height();
    }
}

std::vector<Pages::Start> Pages::begun_after(size_t page) const {
    return {starts_.begin(), starts_.begin() + static_cast<ptrdiff_t>(std::min(page + 2, count()))};
}

// A header or a footer gets a quarter of the page at most.
WsSize Pages::room_for(RtcBand band) const {
    const WsRect& detail = areas_[RtcBand::Detail];
    return {detail.width(), band == RtcBand::Detail ? detail.height() : size_.height / 4};
}

const Setting& Pages::setting(RtcBand band, size_t paragraph) const {
    return stories_[band].on_paper(paragraph, typesetter_, room_for(band));
}

// Of a header or a footer.
int32_t Pages::height_of(RtcBand band) const {
    // An empty band takes no room at all, though it has a paragraph.
    const int32_t most = stories_[band].length() > 0 ? room_for(band).height : 0;
    int64_t height = 0;
    for (size_t paragraph = 0; paragraph < stories_[band].paragraph_count() && height < most; paragraph++)
        height += setting(band, paragraph).height();
    return static_cast<int32_t>(std::min<int64_t>(height, most));
}

size_t Pages::page_of(size_t position) const {
    // The last start that isn't behind the position: with starts at 0, 500 and 900, position 499
    // is on page 0 and 500 on page 1. The first start has to be at 0.
    return std::ranges::upper_bound(starts_, position, {}, &Start::position) - starts_.begin() - 1;
}

void Pages::paint_detail(WsDc dc, size_t page) const {
    const Story& story = stories_[RtcBand::Detail];
    const WsRect& area = areas_[RtcBand::Detail];
    const Start& start = starts_[page];
    int32_t y = area.top - start.top;
    for (size_t paragraph = start.paragraph; paragraph < story.paragraph_count(); paragraph++) {
        const Setting& set = setting(RtcBand::Detail, paragraph);
        for (size_t index = paragraph == start.paragraph ? start.line : 0; index < set.lines.size();
             index++) {
            const Setting::Line& line = set.lines[index];
            // The page ends where the next was found to begin, not where the area is full, so
            // breaks that were asked for and those of `begun` hold too.
            if (page + 1 < count() && starts_[page + 1].is_at(paragraph, index))
                return;
            typesetter_.paint(dc, {area.left, y + line.top}, story.paragraph(paragraph), set, line);
        }
        y += set.height();
    }
}

// A header or a footer, which is set anew for the numbers of the page.
void Pages::paint_margin_band(WsDc dc, RtcBand band, size_t page) const {
    const WsRect& area = areas_[band];
    int32_t y = area.top;
    for (size_t index = 0; index < stories_[band].paragraph_count(); index++) {
        const Paragraph paragraph = with_page_numbers(stories_[band].paragraph(index), page, count());
        // Not taken from setting(), whose result is kept in the story and shared by all pages.
        Setting set = typesetter_.measure(paragraph);
        typesetter_.break_lines_to_fit(paragraph, set, room_for(band));
        for (const Setting::Line& line : set.lines) {
            const bool is_first = index == 0 && &line == &set.lines.front();
            // The first line is painted even if it is too high for the area. After it, painting
            // stops at the first line that wouldn't fit whole.
            if (!is_first && y + line.top + line.height > area.bottom)
                return;
            typesetter_.paint(dc, {area.left, y + line.top}, paragraph, set, line);
        }
        y += set.height();
    }
}

void Pages::paint(WsDc dc, size_t page, bool with_header, bool with_footer) const {
    if (with_header)
        paint_margin_band(dc, RtcBand::Header, page);
    paint_detail(dc, page);
    if (with_footer)
        paint_margin_band(dc, RtcBand::Footer, page);
}

} // namespace rtc
