#include "rtc/document/rtc_pages.h"

namespace rtc {

// Header and footer begin halfway into their margins, and push the text aside where they need more room.
Pages::Pages(const ByBand<Story>& stories, const Paper& paper, Typesetter& typesetter)
    : stories_(stories), typesetter_(typesetter), size_{typesetter.pixels(paper.size.width),
                                                        typesetter.pixels(paper.size.height)} {
    const auto margin = [&](int32_t wanted, int32_t side) {
        return std::min(typesetter.pixels(wanted), side * 2 / 5); // Some room is always left for the text.
    };
    WsRect& detail = areas_[RtcBand::Detail];
    detail = {margin(paper.margins.left, size_.width), margin(paper.margins.top, size_.height),
              size_.width - margin(paper.margins.right, size_.width),
              size_.height - margin(paper.margins.bottom, size_.height)};
    const int32_t top = detail.top / 2;
    const int32_t bottom = (detail.bottom + size_.height) / 2;
    areas_[RtcBand::Header] = {detail.left, top, detail.right, top + height_of(RtcBand::Header)};
    areas_[RtcBand::Footer] = {detail.left, bottom - height_of(RtcBand::Footer), detail.right, bottom};
    detail.top = std::max(detail.top, areas_[RtcBand::Header].bottom);
    detail.bottom = std::min(detail.bottom, areas_[RtcBand::Footer].top);

    const Story& story = stories[RtcBand::Detail];
    int32_t filled = 0;
    for (size_t paragraph = 0; paragraph < story.paragraph_count(); paragraph++) {
        const auto& lines = setting(RtcBand::Detail, paragraph).lines;
        for (size_t line = 0; line < lines.size(); line++) {
            if (filled > 0 && filled + lines[line].height > detail.height()) {
                starts_.push_back({paragraph, line, story.start_of(paragraph) + lines[line].from});
                filled = 0;
            }
            filled += lines[line].height;
        }
    }
}

const Setting& Pages::setting(RtcBand band, size_t paragraph) const {
    return stories_[band].on_paper(paragraph, typesetter_, areas_[RtcBand::Detail].width());
}

// Of a header or a footer, which gets a quarter of the page at most.
int32_t Pages::height_of(RtcBand band) const {
    const int32_t most = stories_[band].length() > 0 ? size_.height / 4 : 0;
    int64_t height = 0;
    for (size_t paragraph = 0; paragraph < stories_[band].paragraph_count() && height < most; paragraph++)
        height += setting(band, paragraph).height();
    return static_cast<int32_t>(std::min<int64_t>(height, most));
}

size_t Pages::page_of(size_t position) const {
    return std::ranges::upper_bound(starts_, position, {}, &Start::position) - starts_.begin() - 1;
}

void Pages::paint_band(WsDc dc, RtcBand band, Start start) const {
    const WsRect& area = areas_[band];
    int32_t y = area.top;
    for (size_t paragraph = start.paragraph; paragraph < stories_[band].paragraph_count(); paragraph++) {
        const Setting& set = setting(band, paragraph);
        for (const Setting::Line& line : std::span(set.lines).subspan(std::exchange(start.line, 0))) {
            if (y > area.top && y + line.height > area.bottom)
                return;
            typesetter_.paint(dc, {area.left, y}, stories_[band].paragraph(paragraph), set, line);
            y += line.height;
        }
    }
}

void Pages::paint(WsDc dc, size_t page, bool with_header, bool with_footer) const {
    if (with_header)
        paint_band(dc, RtcBand::Header, {});
    paint_band(dc, RtcBand::Detail, starts_[page]);
    if (with_footer)
        paint_band(dc, RtcBand::Footer, {});
}

} // namespace rtc
