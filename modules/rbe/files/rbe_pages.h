// An object cut into pages, which look as its grid does. But nobody can open a cell on paper, so rows are as
// high as their texts. Each page has the titles, and the names of the groups that go on there. Columns that
// don't fit go to the next page, before the next rows come, and only a text that is longer than a page is
// cut.
#pragma once

#include "rbe/grid/rbe_layout.h"
#include "ws/draw/ws_painter.h"

namespace rbe {

// They are good as long as the object's stamp stays the same.
class Pages {
public:
    // The room is that within the margins, in pixels, and isn't empty. The scripts of formulas may run.
    Pages(Object& object, const WsRect& room);

    int32_t columns_width() const { return columns_.width(); }
    int32_t count() const { return static_cast<int32_t>(pages_.size()); }
    void draw(int32_t number, const WsPainter& painter) const; // from 1; scripts may run

private:
    struct Stretch {
        int32_t from, to;
    };
    struct Page {
        Stretch across, down; // of the columns, and of the lines
        bool has_rows, has_foot, has_charts;
    };

    std::vector<Stretch> strips() const;
    int32_t lines_height() const;
    int32_t end_of_page(int32_t from, int32_t reserved) const; // for what follows the lines
    int32_t end_within_text(const Line& row, int32_t limit) const;
    bool has_foot_within(Stretch across) const;
    int32_t band_height(Band::Kind kind) const;
    int32_t room_below_titles() const;
    int32_t room_for_lines(int32_t from) const; // on the page that begins there
    std::vector<Line> groups_going_on_at(int32_t from) const;
    std::vector<RbColumn> charts() const;
    int32_t charts_height() const;
    void draw_charts(const WsPainter& painter, int32_t top) const;

    Object& object_;
    WsRect room_;
    Columns columns_;
    Lines::Heights heights_; // of the rows' texts
    Lines lines_;
    std::vector<Page> pages_;
};

} // namespace rbe
