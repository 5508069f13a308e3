/*
 * Cuts an object's rows into pages for paper and draws them one at a time. The constructor does
 * the cutting: it measures rows that need more than one line, divides the width into strips and
 * the height into stretches, and keeps a page for each pair that has something to show. draw then
 * looks a page up by number and paints it from top to bottom. Both ask groups_going_on_at for the
 * group lines repeated at the top, so that the room set aside matches what is painted. Charts
 * follow the last rows or get a page of their own.
 */
#include "rbe/files/rbe_pages.h"

#include "rbe/graphs/rbe_chart.h"
#include "rbe/grid/rbe_look.h"
#include "rbe/object/rbe_items.h"

namespace rbe {
namespace {

// The most that charts get; a lower page gives them its whole height.
constexpr int32_t CHART_HEIGHT = 320;
constexpr int32_t CHART_GAP = 16;

// A script that changes the object ends this, and then the printing.
Lines::Heights heights_of_rows(Object& object, const Columns& columns) {
    const Object::Stamp stamp = object.stamp();
    const DefinitionPtr definition = object.kept_definition();
    Lines::Heights heights;
    for (const Place& place : columns.of({})) {
        const Item& item = definition->item(place.item);
        if (!takes_more_lines(item))
            continue;
        // The stamp is compared before each row, so a change ends the measuring with the heights
        // found so far.
        for (int32_t row = 1; object.stamp() == stamp && row <= object.rows().count(); ++row) {
            const Text text = shown_text(object, place.item, item_value(object, row, place.item));
            const int32_t height = height_for(item, text, place.right - place.left);
            // Only rows higher than one line are entered. A new entry starts at 0, so the highest
            // item of a row decides.
            if (height > line_height())
                heights[row] = std::max(heights[row], height);
        }
    }
    return heights;
}

} // namespace

// --- Cutting -----------------------------------------------------------------------------------------------

Pages::Pages(Object& object, const WsRect& room)
    : object_(object), room_(room), columns_(object, room.width(), Columns::For::Paper),
      heights_(heights_of_rows(object, columns_)), lines_(object, heights_) {
    const std::vector<Stretch> all_strips = strips();
    const int32_t foot = band_height(Band::Foot);
    // Counted in the height of all lines laid end to end, not in places on the paper.
    Stretch down = {0, 0};
    int32_t left_over = 0;
    size_t first_across = 0;
    for (bool is_last = false; !is_last;) {
        // Asked anew for each page, since the number of repeated group lines depends on where it
        // starts.
        const int32_t room_down = room_for_lines(down.to);
        down = {down.to, end_of_page(down.to, 0)};
        // With room for 100, a foot of 20 and nine lines of 10 left, the lines fit but the foot
        // doesn't. The page is cut again at 80, and the ninth line moves on with the foot.
        if (down.to == lines_height() && down.to - down.from > room_down - foot)
            down.to = end_of_page(down.from, foot); // The foot isn't left alone: the last line goes with it.
        left_over = room_down - (down.to - down.from) - foot;
        // A single line may be too high to leave room for the foot. Then one more round runs with
        // an empty stretch, for the foot alone, and the last condition ends the loop.
        is_last = down.to == lines_height() && (left_over >= 0 || !foot || down.from == down.to);
        first_across = pages_.size();
        // Strips without any item of the foot would be blank here and are left out. The very first
        // page is made even without lines.
        const bool has_only_foot = first_across && down.from == down.to;
        for (const Stretch& across : all_strips) {
            if (!has_only_foot || has_foot_within(across))
                pages_.push_back({across, down, true, is_last && foot, false});
        }
    }
    if (charts().empty())
        return;
    // Charts go below the rows on the leftmost page of the last stretch, if they and the gap fit
    // there.
    if (left_over >= charts_height() + CHART_GAP)
        pages_[first_across].has_charts = true;
    else
        pages_.push_back({{}, {}, false, false, true});
}

// Only an item that is wider than the page is cut.
std::vector<Pages::Stretch> Pages::strips() const {
    std::vector<Stretch> strips;
    int32_t from = 0;
    // It runs at least once, so there is a strip even where the columns have no width.
    do {
        int32_t to = std::min(from + room_.width(), columns_.width());
        // The edge moves left to the start of the item it would cut, and is tested again, as
        // another item may cross it there. With a width of 500 and an item from 450 to 550, the
        // strip ends at 450. An item that starts at `from` can't be moved further and is cut.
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
    const int32_t limit = from + std::max(room_for_lines(from) - reserved, 0);
    // `cut` is the line that the limit falls on. Without one, everything that is left fits.
    const std::optional<Line> first = lines_.at(from), cut = lines_.at(limit);
    if (!cut || !lines_height())
        return lines_height();
    // Steps back over group lines that belong to the row being cut. If a row starts at 50 with its
    // group's line at 40, a limit of 55 ends the page at 40.
    for (int32_t end = cut->top; end > from;) {
        const Line last = *lines_.at(end - 1);
        if (!last.level || last.row != cut->row)
            return end;
        end = last.top;
    }
    // Reached only when the group lines and the row fill the page from its start. The row is then
    // cut within its text or, failing that, the page takes the first line whole.
    const int32_t end = end_within_text(*cut, limit);
    return end > from ? end : std::max(cut->top, first->bottom);
}

// The end of the last line of text above the limit. A row that a script has made so high isn't cut: most of
// it may be empty.
int32_t Pages::end_within_text(const Line& row, int32_t limit) const {
    const auto text = heights_.find(row.row);
    // Its own top as the answer means that there is no place to cut inside.
    if (row.level || text == heights_.end() || text->second != row.bottom - row.top)
        return row.top;
    const int32_t top = row.top + text_top(), height = ws_font_metrics(0).height;
    // Counted from the top of the row even if it began on an earlier page, so a cut always falls
    // between two lines of text. With the text at 12, a limit of 60 and lines of 15, three fit and
    // the end is 57.
    return top + std::max(limit - top, 0) / height * height;
}

bool Pages::has_foot_within(Stretch across) const {
    return std::ranges::any_of(columns_.of({Band::Foot}), [&](const Place& place) {
        // Touching an edge isn't enough: the item must reach into the strip.
        return place.left < across.to && place.right > across.from;
    });
}

int32_t Pages::band_height(Band::Kind kind) const {
    return columns_.of({kind}).empty() ? 0 : line_height();
}

int32_t Pages::room_for_lines(int32_t from) const {
    const int32_t repeated = static_cast<int32_t>(groups_going_on_at(from).size()) * line_height();
    return room_below_titles() - repeated;
}

int32_t Pages::room_below_titles() const {
    return room_.height() - band_height(Band::Head) - band_height(Band::Row);
}

// Where they would take most of a low page there are none.
std::vector<Line> Pages::groups_going_on_at(int32_t from) const {
    std::vector<Line> groups;
    const std::optional<Line> first = lines_.at(from);
    // The levels around the first line: for a group's line those above its own, for a row all of
    // them.
    const int32_t inner = !first         ? 0
                          : first->level ? first->level - 1
                                         : static_cast<int32_t>(object_.definition().groups.size());
    for (int32_t level = 1; level <= inner; ++level) {
        const int32_t row = object_.group_of(first->row, level).first;
        // A group is repeated if it began with an earlier row, or if the page starts in the middle
        // of a line.
        if (row < first->row || first->top < from)
            groups.push_back({row, level, 0, line_height()});
    }
    // With a room of 100 and lines of 20, two are repeated, but three would take 60 and are
    // dropped.
    if (std::ssize(groups) * line_height() > room_below_titles() / 2)
        groups.clear();
    return groups;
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
    // Pages are numbered from 1.
    const Page& page = pages_[number - 1];
    if (!page.has_rows)
        return draw_charts(painter, room_.top);

    WsRect rect = {room_.left, room_.top, room_.left + page.across.to - page.across.from, room_.top};
    // Moves the rectangle down: its old bottom becomes the top. After the last call rect.bottom is
    // the end of what was drawn, where the frame closes and charts may follow.
    const auto next = [&](int32_t height) {
        rect.top = std::exchange(rect.bottom, rect.bottom + height);
        return rect;
    };
    const std::vector<Line> going_on = groups_going_on_at(page.down.from);
    // Keeps a line that is higher than the page from running past it, but leaves at least one
    // line's height.
    const int32_t highest = std::max(room_for_lines(page.down.from), line_height());
    // Shifted so that the left edge of the strip falls on the left edge of the room.
    const LinePainter lines(object_, columns_, painter, room_.left - page.across.from);
    {
        // It ends with this block, since charts use the whole width of the room and not just that
        // of the strip.
        const WsPainter::Clip clip = painter.clip_to({rect.left, room_.top, rect.right, room_.bottom});
        if (const int32_t height = band_height(Band::Head))
            lines.summary(next(height), Band::Head);
        if (const int32_t height = band_height(Band::Row))
            lines.titles(next(height));
        for (const Line& group : going_on)
            lines.group_again(next(line_height()), group);
        for (int32_t y = page.down.from; y < page.down.to;) {
            const Line line = *lines_.at(y);
            const int32_t end = std::min(line.bottom, page.down.to);
            const WsRect part = next(std::min(end - y, highest));
            const WsPainter::Clip within_part = painter.clip_to(part);
            // The line is given its full height and the clip shows a part of it. A line of 90 cut
            // at 60 starts at the part's top on the first page and 60 above it on the second, so
            // its text runs on without a break.
            lines.line({part.left, part.top - (y - line.top), part.right, part.bottom + line.bottom - end},
                       line);
            y = end;
        }
        if (page.has_foot)
            lines.summary(next(band_height(Band::Foot)), Band::Foot);
        painter.frame({rect.left, room_.top, rect.right, rect.bottom}, ws_color(COLOR_LINE));
    }
    // Once the lines are outdated the charts are left out as well.
    if (page.has_charts && !lines.is_outdated())
        draw_charts(painter, rect.bottom + CHART_GAP);
}

void Pages::draw_charts(const WsPainter& painter, int32_t top) const {
    const std::vector<RbColumn> all = charts();
    // Charts share the width equally. There is at least one, or the constructor would have made no
    // page for them.
    const int32_t width = room_.width() / static_cast<int32_t>(all.size());
    WsRect rect = WsRect::at({room_.left, top}, {width, charts_height()});
    for (const RbColumn chart : all) {
        const WsPainter::Clip clip = painter.clip_to(rect);
        draw_chart(object_, chart, painter, rect);
        rect.left = std::exchange(rect.right, rect.right + width);
    }
}

} // namespace rbe
