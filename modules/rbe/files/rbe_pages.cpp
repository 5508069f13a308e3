#include "rbe/files/rbe_pages.h"

#include "rbe/graphs/rbe_chart.h"
#include "rbe/grid/rbe_look.h"

namespace rbe {
namespace {

constexpr int32_t CHART_HEIGHT = 320;
constexpr int32_t CHART_GAP = 16;

} // namespace

// --- Cutting -----------------------------------------------------------------------------------------------

Pages::Pages(Object& object, const WsRect& room)
    : object_(object), room_(room), columns_(object, room.width(), Columns::For::Paper), lines_(object) {
    const std::vector<Stretch> all_strips = strips();
    const int32_t foot = band_height(Band::Foot);
    Stretch down = {0, 0};
    int32_t left_over = 0;
    size_t first_across = 0;
    for (bool is_last = false; !is_last;) {
        down = {down.to, end_of_page(down.to, 0)};
        if (down.to == lines_height() && down.to - down.from > room_for_lines() - foot)
            down.to = end_of_page(down.from, foot); // The foot isn't left alone: the last line goes with it.
        left_over = room_for_lines() - (down.to - down.from) - foot;
        is_last = down.to == lines_height() && (left_over >= 0 || !foot || down.from == down.to);
        first_across = pages_.size();
        const bool has_only_foot = first_across && down.from == down.to;
        for (const Stretch& across : all_strips) {
            if (!has_only_foot || has_foot_within(across))
                pages_.push_back({across, down, true, is_last && foot, false});
        }
    }
    if (charts().empty())
        return;
    if (left_over >= charts_height() + CHART_GAP)
        pages_[first_across].has_charts = true;
    else
        pages_.push_back({{}, {}, false, false, true});
}

// Only an item that is wider than the page is cut.
std::vector<Pages::Stretch> Pages::strips() const {
    std::vector<Stretch> strips;
    int32_t from = 0;
    do {
        int32_t to = std::min(from + room_.width(), columns_.width());
        for (const Place* cut = columns_.cut_by(to); cut && cut->left > from; cut = columns_.cut_by(to))
            to = cut->left;
        strips.push_back({from, to});
        from = to;
    } while (from < columns_.width());
    return strips;
}

// Rows that have no column take no paper: their charts may be all that there is to see.
int32_t Pages::lines_height() const {
    return columns_.of({}).empty() && object_.definition().groups.empty() ? 0 : lines_.height();
}

// A group's line stays with its first row. A page has at least one line, however high that is.
int32_t Pages::end_of_page(int32_t from, int32_t reserved) const {
    const std::optional<Line> first = lines_.at(from),
                              cut = lines_.at(from + std::max(room_for_lines() - reserved, 0));
    if (!cut || !lines_height())
        return lines_height();
    for (int32_t end = cut->top; end > from;) {
        const Line last = *lines_.at(end - 1);
        if (!last.level || last.row != cut->row)
            return end;
        end = last.top;
    }
    return std::max(cut->top, first->bottom);
}

bool Pages::has_foot_within(Stretch across) const {
    return std::ranges::any_of(columns_.of({Band::Foot}), [&](const Place& place) {
        return place.left < across.to && place.right > across.from;
    });
}

int32_t Pages::band_height(Band::Kind kind) const {
    return columns_.of({kind}).empty() ? 0 : line_height();
}

int32_t Pages::room_for_lines() const {
    return room_.height() - band_height(Band::Head) - band_height(Band::Row);
}

std::vector<RbColumn> Pages::charts() const {
    std::vector<RbColumn> charts = object_.definition().layout;
    std::erase_if(charts,
                  [&](RbColumn item) { return object_.definition().item(item).kind != ItemKind::Chart; });
    return charts;
}

int32_t Pages::charts_height() const {
    return std::min(CHART_HEIGHT, room_.height());
}

// --- Drawing -----------------------------------------------------------------------------------------------

void Pages::draw(int32_t number, const WsPainter& painter) const {
    const Page& page = pages_[number - 1];
    if (!page.has_rows)
        return draw_charts(painter, room_.top);

    WsRect rect = {room_.left, room_.top, room_.left + page.across.to - page.across.from, room_.top};
    const auto next = [&](int32_t height) {
        rect.top = std::exchange(rect.bottom, rect.bottom + height);
        return rect;
    };
    const LinePainter lines(object_, columns_, painter, room_.left - page.across.from);
    {
        const WsPainter::Clip clip = painter.clip_to({rect.left, room_.top, rect.right, room_.bottom});
        if (const int32_t height = band_height(Band::Head))
            lines.summary(next(height), Band::Head);
        if (const int32_t height = band_height(Band::Row))
            lines.titles(next(height));
        const int32_t highest = std::max(room_for_lines(), line_height());
        for (int32_t y = page.down.from; y < page.down.to;) {
            const Line line = *lines_.at(y);
            lines.line(next(std::min(line.bottom - line.top, highest)), line);
            y = line.bottom;
        }
        if (page.has_foot)
            lines.summary(next(band_height(Band::Foot)), Band::Foot);
        painter.frame({rect.left, room_.top, rect.right, rect.bottom}, ws_color(COLOR_LINE));
    }
    if (page.has_charts && !lines.is_outdated())
        draw_charts(painter, rect.bottom + CHART_GAP);
}

void Pages::draw_charts(const WsPainter& painter, int32_t top) const {
    const std::vector<RbColumn> all = charts();
    const int32_t width = room_.width() / static_cast<int32_t>(all.size());
    WsRect rect = WsRect::at({room_.left, top}, {width, charts_height()});
    for (const RbColumn chart : all) {
        const WsPainter::Clip clip = painter.clip_to(rect);
        draw_chart(object_, chart, painter, rect);
        rect.left = std::exchange(rect.right, rect.right + width);
    }
}

} // namespace rbe
