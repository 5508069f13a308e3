// The looks of a graph's items, and the frame of its picture: background, title and legend.
#include "rbe/graphs/rbe_picture.h"

namespace rbe {
namespace {

using enum enums::graphobjecttype;
using enum enums::graphtype;

// --- Looks -------------------------------------------------------------------------------------------------

// The colours come round again, every other time paler.
WsColor usual_color(int32_t number) {
    constexpr uint32_t PALETTE[] = {0x3B7DDD, 0xF2994A, 0x2FB38A, 0xE25C6A, 0x8E6FD8,
                                    0x35B3D0, 0xE3B72F, 0xD772B5, 0x84A33F, 0x8794A6};
    constexpr int32_t COUNT = std::size(PALETTE), PALER = 45;
    // Numbers begin at 1. Number 1 has the first colour as it is, 11 has it mixed with white by
    // 45, and 21 has it unchanged again.
    return ws_mix(ws_hex_color(PALETTE[(number - 1) % COUNT]), ws_hex_color(0xFFFFFF),
                  (number - 1) / COUNT % 2 * PALER);
}

// What the style leaves unset stays as it was in the look. So styles can be applied one after
// another, and the later one wins.
void apply(const Style& style, Look& look) {
    for (size_t kind = 0; kind < look.colors.size(); ++kind)
        look.colors[kind] = style.colors[kind].value_or(look.colors[kind]);
    look.pattern = style.pattern.value_or(look.pattern);
    look.symbol = style.symbol.value_or(look.symbol);
    look.line = style.line.value_or(look.line);
    look.thickness = style.thickness.value_or(look.thickness);
    look.transparency = style.transparency.value_or(look.transparency);
    look.labelled = style.labelled.value_or(look.labelled);
    look.offset = style.offset.value_or(look.offset);
}

// --- The legend --------------------------------------------------------------------------------------------

// It names the series, and in a pie the categories. The label of the series' axis is its heading.
class Legend {
public:
    explicit Legend(Picture& picture)
        : picture_(picture), names_(picture, picture.settings.legend_text, picture.ink(12)),
          heading_(picture, picture.settings.series.label_text, picture.quiet_ink()),
          line_(std::max(names_.height(), heading_.height()) + GRAPH_GAP / 2) {
        // The heading is an entry like the others, but its part is the legend itself, by which
        // draw knows that it has no sample.
        if (const Text& label = picture.settings.series.label; !label.empty())
            entries_.push_back({label, heading_.width(label), {graphlegendpart}});
        if (!picture.graph.is(graphpie)) {
            for (const int32_t series : picture.series)
                add(picture.graph.data.series(series)->name, {graphseriespart, series});
        } else if (!picture.series.empty()) {
            // Without a series a pie gets no categories here, which draw_sample relies on when it
            // takes the first series.
            const Lettering categories(picture, picture.settings.category.text, picture.ink());
            for (const int32_t item :
                 std::span(picture.categories).first(std::min(picture.categories.size(), MOST)))
                add(categories.spell(picture.graph.data.category(item)), {graphcategorypart, 0, item});
        }
    }

    // It takes at most a third of the height, and leaves out what finds no room there.
    void draw_below(WsRect& rest) {
        std::vector<std::span<const Entry>> rows;
        size_t shown = 0;
        // With a height of 200 and lines of 18, a third is 66, which is room for 3 rows.
        for (std::span<const Entry> left = entries_;
             !left.empty() && std::ssize(rows) < rest.height() / 3 / line_;) {
            // A row takes its first entry even if that is too wide, or the loop would never get
            // on. Such an entry is cut to the row's width when it is drawn.
            size_t count = 1;
            while (count < left.size() && width_of(left.first(count + 1)) <= rest.width())
                ++count;
            rows.push_back(left.first(count));
            left = left.subspan(count);
            shown += count;
        }
        // The rows are views of the entries, so the dots show up in them too, and the widths are
        // added up anew below. The list mustn't grow or shrink from here on.
        mark_end(shown);
        WsRect area = cut_bottom(rest, line_ * static_cast<int32_t>(rows.size()));
        cut_bottom(rest, rows.empty() ? 0 : GRAPH_GAP / 2);
        // The whole area is noted before its entries, so the more exact part comes later.
        picture_.note(area, {graphlegendpart});
        for (const std::span<const Entry> entries : rows) {
            WsRect row = cut_top(area, line_).centered({std::min(width_of(entries), rest.width()), line_});
            for (const Entry& entry : entries) {
                draw(entry, cut_left(row, std::min(entry.width, row.width())));
                cut_left(row, BETWEEN);
            }
        }
    }

    // The pie and the legend stand in the middle together.
    void draw_beside_pie(WsRect& rest) {
        const int32_t count = std::min<int32_t>(std::ssize(entries_), rest.height() / line_);
        mark_end(count);
        int32_t width = 0;
        // The widest entry that is shown sets the width, but the legend gets at most half of the
        // room.
        for (const Entry& entry : std::span(entries_).first(count))
            width = std::min(std::max(width, entry.width), rest.width() / 2);
        const int32_t pie = std::min(rest.height(), rest.width() - width - BETWEEN);
        WsRect area = rest.centered({pie + BETWEEN + width, rest.height()});
        // The caller's rectangle becomes the pie's share, and draw_pie then gets just that.
        rest = cut_left(area, pie);
        cut_left(area, BETWEEN);
        area = area.centered({width, count * line_});
        picture_.note(area, {graphlegendpart});
        for (const Entry& entry : std::span(entries_).first(count))
            draw(entry, cut_top(area, line_));
    }

private:
    static constexpr size_t MOST = GraphData::MOST_SERIES;
    static constexpr int32_t SAMPLE = 10, SAMPLE_ROOM = 18, BETWEEN = 2 * GRAPH_GAP;

    // The width includes the sample and its gap. The part chooses the sample, and is also what a
    // point on the entry finds.
    struct Entry {
        Text name;
        int32_t width;
        Part part;
    };

    void add(const Text& name, Part part) {
        // This must add up to what draw cuts off before the name, or names would be clipped.
        entries_.push_back({name, SAMPLE_ROOM + GRAPH_GAP / 2 + names_.width(name), part});
    }

    // Dots take the place of the last one when others find no room.
    void mark_end(size_t shown) {
        constexpr TextView DOTS = u"…";
        // If 8 of 12 entries find room, the eighth becomes the dots and the last four are left
        // out. A single entry stays, as dots alone would say nothing.
        if (shown > 1 && shown < entries_.size())
            entries_[shown - 1] = {Text(DOTS), heading_.width(DOTS), {graphlegendpart}};
    }

    static int32_t width_of(std::span<const Entry> row) {
        // It starts one gap below zero, because gaps stand only between entries: widths of 40 and
        // 60 give 100 and one gap.
        int32_t width = -BETWEEN;
        for (const Entry& entry : row)
            width += entry.width + BETWEEN;
        return width;
    }

    void draw(const Entry& entry, WsRect rect) {
        picture_.note(rect, entry.part);
        if (entry.part.kind == graphlegendpart)
            return heading_.draw(picture_.dc, entry.name, rect, DT_LEFT);
        draw_sample(entry.part, cut_left(rect, SAMPLE_ROOM));
        cut_left(rect, GRAPH_GAP / 2);
        names_.draw(picture_.dc, entry.name, rect, DT_LEFT);
    }

    void draw_sample(Part part, const WsRect& rect) const {
        constexpr double CORNER = 2, RADIUS = 3.5;
        const Graph& graph = picture_.graph;
        // A pie's entries have no series of their own, so they take their look from the first one.
        const int32_t series = part.series ? part.series : picture_.series.front();
        const Look look = graph.look(series, part.item);
        // An overlay series has a line as its sample in the other kinds of graph too, but not in a
        // pie.
        const bool is_line =
            !graph.is(graphpie) && (graph.is(graphline) || graph.data.series(series)->is_overlay);
        if (!is_line && !graph.is(graphpoints))
            return picture_.fill(WsPath().rounded(rect.centered({SAMPLE, SAMPLE}), CORNER, CORNER), look);
        const double y = rect.center().y;
        if (is_line)
            picture_.stroke(WsPath().polyline({{rect.left + 1.0, y}, {rect.right - 1.0, y}}), look);
        const WsPathPoint center = {double(rect.center().x), y};
        picture_.rim(center, RADIUS, look);
        picture_.symbol(center, RADIUS, look);
    }

    Picture& picture_;
    const Lettering names_, heading_;
    // It is worked out from both letterings, so it has to be declared after them.
    const int32_t line_;
    std::vector<Entry> entries_;
};

// --- The whole ---------------------------------------------------------------------------------------------

void draw_title(Picture& picture, WsRect& rest) {
    // The alignment is the index, so the order must be that of its enumeration.
    constexpr uint32_t ALIGNMENTS[] = {DT_LEFT, DT_CENTER, DT_RIGHT};
    const FN_DISPATTR& attributes = picture.settings.title_text;
    const Lettering lettering(picture, attributes, picture.ink(), {.height = -14, .weight = FW_BOLD});
    const WsRect line = cut_top(rest, lettering.height());
    cut_top(rest, GRAPH_GAP);
    lettering.draw(picture.dc, picture.graph.description.title, line,
                   ALIGNMENTS[static_cast<size_t>(attributes.alignment)]);
    picture.note(line, {graphtitlepart});
}

// Title, legend and plot each cut their room off the rest, so the order settles who gets space
// first. part_at runs this as well, without a device context, so whatever a point should find has
// to be noted while drawing.
void draw_all(Picture& picture, const WsRect& rect) {
    constexpr int32_t SIDE_MARGIN = 14, MARGIN = 10;
    const BGR_DESCRIPTION& description = picture.graph.description;
    const WsPainter::Clip clip(picture.dc, rect);
    if (!FN_IsTransparent(description.back_color))
        ws_fill_color(picture.dc, rect, description.back_color);
    WsRect rest = rect.inset(SIDE_MARGIN, MARGIN);
    if (!description.title.empty())
        draw_title(picture, rest);
    const bool is_pie = picture.graph.is(graphpie);
    if (picture.settings.legend && !rest.empty()) {
        Legend legend(picture);
        // A pie in a wide room has the legend at its side, where the space would be empty anyway.
        // All else has it below.
        is_pie&& rest.width() > rest.height() ? legend.draw_beside_pie(rest) : legend.draw_below(rest);
    }
    if (!rest.empty())
        is_pie ? draw_pie(picture, rest) : draw_plot(picture, rest);
}

} // namespace

int32_t Graph::put(int32_t series, Value value, const Value& category) {
    // Such an item carries its category with it, and the shared list of categories isn't touched.
    if (is_own_category(category))
        return data.add_item(series, {std::move(value), category});
    // This comes before the category is added, so that an unknown series leaves no empty category
    // behind. The 0 tells the caller that there is no item.
    if (!data.series(series))
        return 0;
    if (!data.find_category(category))
        data.name_slots_of(series);
    return data.set_item(series, data.add_category(category), std::move(value));
}

// The slices of a pie have the colours of their categories.
Look Graph::look(int32_t series, int32_t item) const {
    // The order decides: first the usual colour, then the series' style, then a slice's colour,
    // and last the item's own style. So a slice drops the fore colour of its series but keeps the
    // rest of that style. The series must exist, and item 0 stands for the series as a whole.
    Look look = {{usual_color(series), FN_COLOR_TRANSPARENT, FN_COLOR_TRANSPARENT}};
    apply(data.series(series)->style, look);
    if (is(graphpie) && item)
        look.colors[Look::Fore] = usual_color(item);
    if (const Datum* datum = data.item(series, item); datum && datum->style)
        apply(*datum->style, look);
    return look;
}

void Graph::draw(WsDc dc, const WsRect& rect) const {
    Picture picture(*this, dc);
    draw_all(picture, rect);
}

// It goes through the same drawing with a point in place of a device context, so what is found
// can't differ from what is shown. The place must be up to date, and a point outside it finds
// nothing.
Part Graph::part_at(WsPoint point) const {
    Picture picture(*this, OS_NO_HANDLE, point);
    if (place.contains(point))
        draw_all(picture, place);
    return picture.found;
}

} // namespace rbe
