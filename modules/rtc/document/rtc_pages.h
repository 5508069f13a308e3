// A document divided into pages. The preview, PDF files and printers all get them from here.
#pragma once

#include "rtc/document/rtc_story.h"

namespace rtc {

constexpr int32_t PAPER_DENSITY = 2 * HALF_POINTS_PER_INCH; // Every size of type is a whole number of pixels.

// It is good until a story changes. Pages count from 0.
class Pages {
public:
    struct Start {
        size_t paragraph = 0;
        size_t line = 0;
        size_t position = 0;
        int32_t top = 0; // of the line in its paragraph; what lies above it isn't on the page

        bool is_at(size_t a_paragraph, size_t a_line) const {
            return paragraph == a_paragraph && line == a_line;
        }
    };

    // What was printed before header or footer got another height stays on its page: `begun` has the starts
    // of those pages, and of the one that follows them.
    Pages(const ByBand<Story>& stories, const Paper& paper, Typesetter& typesetter, std::vector<Start> begun);
    std::vector<Start> begun_after(size_t page) const;

    size_t count() const { return starts_.size(); }
    WsSize size() const { return size_; }
    size_t page_of(size_t position) const; // in the detail band
    size_t start_of(size_t page) const { return starts_[page].position; }

    void paint(WsDc dc, size_t page, bool with_header = true, bool with_footer = true) const;

private:
    WsSize room_for(RtcBand band) const;
    const Setting& setting(RtcBand band, size_t paragraph) const;
    int32_t height_of(RtcBand band) const;
    void paint_detail(WsDc dc, size_t page) const;
    void paint_margin_band(WsDc dc, RtcBand band, size_t page) const;

    const ByBand<Story>& stories_;
    Typesetter& typesetter_;
    WsSize size_;
    ByBand<WsRect> areas_;
    std::vector<Start> starts_;
};

} // namespace rtc
