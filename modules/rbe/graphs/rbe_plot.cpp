// Graphs with axes: columns, lines and points. The values run upwards, and the categories to the right: each
// in a slot of its own, or on a scale when they are the numbers, dates or times of points.
#include "rbe/graphs/rbe_picture.h"
#include "rbe/graphs/rbe_scale.h"

#include <algorithm>
#include <set>

namespace rbe {
namespace {

using enum enums::graphobjecttype;
using enum enums::graphtype;

// The length of a major tick in pixels; a minor one has half. It also serves as the clearance
// between neighbouring texts.
constexpr int32_t TICK = 4;
constexpr double SYMBOL_RADIUS = 3.5;
// These are per cents for Picture::ink, so a higher number gives a fainter line.
constexpr int32_t AXIS_PALED = 62, GRID_PALED = 90, MINOR_GRID_PALED = 95;

int32_t pixel(double place) {
    return static_cast<int32_t>(std::lround(place));
}

// A line through any number of points. Of those in one column of pixels the lowest, the highest and the last
// one draw the same, in a fraction of the time.
class Polyline {
public:
    // The waiting column belongs to the line before the gap and must be written before the new
    // start.
    void move_to(WsPathPoint point) {
        end_column();
        path_.move_to(point);
    }

    // Points are held back until one falls into another column of pixels: x of 10.6 and 11.4 share
    // column 11, and 11.6 begins column 12.
    void line_to(WsPathPoint point) {
        if (column_.empty() || pixel(column_.back().x) != pixel(point.x))
            end_column();
        column_.push_back(point);
    }

    // The last column is still waiting when the points end, so the path is complete only after
    // this call. The reference is good for as long as the polyline lives.
    const WsPath& finish() {
        end_column();
        return path_;
    }

private:
    void end_column() {
        // y grows downwards, so the smallest y is the highest point. For an empty column both are
        // the end iterator and nothing is written.
        const auto [highest, lowest] = std::ranges::minmax_element(column_, {}, &WsPathPoint::y);
        // The kept points stay in their order, and the last one is among them so that the line
        // goes on from the right place. Heights of 5, 9, 2, 7 and 6 leave 9, 2 and 6.
        for (auto point = column_.begin(); point != column_.end(); ++point) {
            if (point == highest || point == lowest || point + 1 == column_.end())
                path_.line_to(*point);
        }
        column_.clear();
    }

    WsPath path_;
    std::vector<WsPathPoint> column_;
};

// Draws one graph, once. The constructor sorts the series into columns and others, and lay_out()
// sets rect_, values_ and along_, which the places and all drawing after it rely on. Without
// along_ the categories stand in slots of equal width. Drawing the data also gathers labels_,
// which draw_labels() puts on top at the end.
class Plot {
public:
    explicit Plot(Picture& picture)
        : picture_(picture), graph_(picture.graph), across_(picture.settings.category),
          up_(picture.settings.values), across_text_(picture, across_.text, picture.quiet_ink()),
          up_text_(picture, up_.text, picture.quiet_ink()) {
        for (const int32_t series : picture.series) {
            // A series is a column unless the whole graph shows lines or points or the series is
            // an overlay. Its index in columns_ is later its place within the cluster.
            const bool is_column =
                !graph_.is(graphline) && !graph_.is(graphpoints) && !graph_.data.series(series)->is_overlay;
            (is_column ? columns_ : others_).push_back(series);
        }
    }

    // The axis labels take their strips off the area itself, while lay_out() works on a copy. So
    // area stays the outer limit for the texts and rect_ is the inner part for the data. The order
    // is that of the layers: the grid lies under the columns, the axes over them, and lines and
    // points over the axes.
    void draw(WsRect area) {
        draw_axis_labels(area);
        lay_out(area);
        // A picture that is too small for its texts ends here. Later steps divide by the slot
        // width, which is above 0 once rect_ isn't empty.
        if (rect_.empty())
            return;
        if (up_.shade_back_edge || across_.shade_back_edge)
            ws_fill_color(picture_.dc, rect_, FN_ResGetColor(picture_.settings.shade_color));
        draw_grid();
        draw_value_texts(area);
        along_ ? draw_scale_texts() : draw_category_texts(area);
        for (size_t index = 0; index < columns_.size(); ++index)
            draw_columns(index);
        draw_axes();
        for (const int32_t series : others_)
            draw_points(series);
        draw_labels(area);
    }

private:
    // --- Places --------------------------------------------------------------------------------------------

    int32_t slot_count() const { return static_cast<int32_t>(picture_.categories.size()); }
    double slot_width() const { return double(rect_.width()) / std::max(slot_count(), 1); }
    // The slot may be a fraction: slot + 0.5 is its middle. With the left edge at 50 and slots 50
    // wide, 2.5 lies at 175.
    double x_of_slot(double slot) const { return rect_.left + slot * slot_width(); }
    double x_of(double place) const { return rect_.left + along_->share(place) * (rect_.width() - 1); }
    // The right and bottom edges lie outside the rectangle, hence the 1. Between a top of 10 and a
    // bottom of 110, a share of 0 gives 109 and a share of 1 gives 10.
    double y_of(double place) const {
        return rect_.bottom - 1 - values_->share(place) * (rect_.height() - 1);
    }
    // What lies beyond the scale is drawn at the edge, so that a column ends there instead of
    // running over the texts.
    int32_t row_of(double place) const { return std::clamp(pixel(y_of(place)), rect_.top, rect_.bottom - 1); }

    static Text mark_text(const Lettering& lettering, const Scale& scale, double mark) {
        return lettering.spell(scale.value_at(mark), scale.decimals(mark));
    }
    Text category_text(int32_t item) const {
        constexpr size_t LONGEST = 200; // No more is ever seen, and measuring it would take long.
        return across_text_.spell(graph_.data.category(item)).substr(0, LONGEST);
    }

    // A format may leave out what tells two marks apart, as "0" does for 78.5 and 79. Then the steps are
    // longer, if that helps.
    static Scale scale_for(const FN_GRAPH_AXIS& axis, const Lettering& lettering, const Extent& extent,
                           int32_t room, bool reaches_zero) {
        const Scale finest(axis, extent, room, reaches_zero);
        // Each round allows one step less, until no two neighbouring marks read the same. If even
        // a single step doesn't help, the finest scale is used after all, as it is at once for a
        // logarithmic one.
        for (Scale scale = finest; !finest.is_logarithmic() && room > 0;
             scale = Scale(axis, extent, --room, reaches_zero)) {
            std::vector<Text> texts;
            for (const double mark : scale.marks())
                texts.push_back(mark_text(lettering, scale, mark));
            if (std::ranges::adjacent_find(texts) == texts.end())
                return scale;
        }
        return finest;
    }

    // Of a long row of them only some are measured.
    int32_t widest_category() const {
        constexpr int32_t SAMPLES = 50;
        int32_t widest = 0;
        // Up to 49 categories are all measured. Of 1000, every 21st is, which makes 48.
        for (int32_t slot = 0; slot < slot_count(); slot += slot_count() / SAMPLES + 1)
            widest = std::max(widest, across_text_.width(category_text(picture_.categories[slot])));
        return widest;
    }

    // Each step needs the one before. The values decide which texts there are, their heights leave
    // the height for the value scale, the texts of that scale give the left margin, and what is
    // left across gives the number of steps on the category scale.
    void lay_out(WsRect area) {
        constexpr int32_t STEP_HEIGHT = 32, STEP_WIDTH = 70;
        Extent values, categories;
        bool has_scale = graph_.is(graphpoints), has_labels = false, has_labels_below = false;
        for (const int32_t series : picture_.series) {
            for (const int32_t item : picture_.categories) {
                const Value value = picture_.shown_value(series, item);
                if (is_null(value))
                    continue;
                values.take(value);
                const bool is_labelled = graph_.look(series, item).labelled;
                has_labels |= is_labelled;
                has_labels_below |= is_labelled && !columns_.empty() && *plotted(value) < 0;
                // One shown item without a category of its own is enough to put all of them into
                // slots, and the flag can't come back after that.
                has_scale = has_scale && graph_.is_own_category(graph_.data.category_of(series, item));
                if (has_scale)
                    categories.take(graph_.data.category_of(series, item));
            }
        }
        has_scale = has_scale && !categories.empty();
        // A slanted text 100 wide at 30 degrees hangs down by 50. The strip below grows by that,
        // but by no more than a third of the height, and draw_category_texts() cuts what is
        // longer.
        const double slant = has_scale ? 0 : std::sin(across_text_.angle()) * widest_category();
        // Without labels half a text is enough, since the text of the topmost mark is centred on
        // its line.
        cut_top(area, has_labels ? up_text_.height() + TICK : up_text_.height() / 2);
        cut_bottom(area,
                   std::min(pixel(std::ceil(slant)), area.height() / 3) + across_text_.height() + TICK + 1);

        // Lines and points leave out the way to 0 where that would be most of the picture. A height that all
        // have says nothing without it.
        const double distance = std::min(std::abs(values.low), std::abs(values.high));
        // Values from 90 to 100 are 90 away from 0 and span 10, so 0 is left out; values from 20
        // to 100 are 20 away and span 80, so it is shown. Columns show it in any case, as their
        // length would mislead otherwise.
        const bool is_near_zero = distance < values.high - values.low || values.high == values.low;
        // Labels under negative columns need room within the scale. With values from -50 to 150,
        // texts 16 high and 320 pixels, the low end goes down by 10 to -60.
        if (has_labels_below)
            values.low -= (std::max(values.high, 0.0) - values.low) * up_text_.height() / area.height();
        values_ = scale_for(up_, up_text_, values, std::max(area.height() / STEP_HEIGHT, 2),
                            !columns_.empty() || is_near_zero);
        int32_t widest = 0;
        for (const double mark : values_->marks())
            widest = std::max(widest, up_text_.width(mark_text(up_text_, *values_, mark)));
        int32_t left = std::min(widest, area.width() / 2) + GRAPH_GAP;
        if (has_scale) { // Its first and last text stand half outside.
            constexpr double MANY_DAYS = 14;
            // Over a longer span the marks are expected to be whole days, so a date is measured
            // without its time. The width must be estimated here because the number of steps
            // depends on it before there is a scale.
            const bool tells_time = categories.high - categories.low < MANY_DAYS;
            const int32_t longest = across_text_.width(across_text_.spell(
                unplotted(std::round(categories.high),
                          tells_time || !rb_is_moment(categories.type) ? categories.type : RbType::Date),
                0));
            left = std::max(left, longest / 2);
            area.right -= longest / 2;
            // Each step gets 70 pixels or its text with a gap on both sides, whichever is more:
            // texts 80 wide take 96 each, so 600 pixels allow 6 steps.
            along_ = scale_for(across_, across_text_, categories,
                               (area.width() - left) / std::max(STEP_WIDTH, longest + 2 * GRAPH_GAP), false);
        }
        cut_left(area, left);
        rect_ = area;
    }

    // --- Axes ----------------------------------------------------------------------------------------------

    void draw_axis_labels(WsRect& area) const {
        const Lettering up(picture_, up_.label_text, picture_.quiet_ink()),
            across(picture_, across_.label_text, picture_.quiet_ink());
        // The label of the categories is cut off first and has the full width. The upward one is
        // then centred on the height that remains.
        if (!across_.label.empty())
            across.draw(picture_.dc, across_.label, cut_bottom(area, across.height() + TICK));
        if (!up_.label.empty()) {
            up.draw_upwards(picture_.dc, up_.label, cut_left(area, up.height()));
            cut_left(area, TICK);
        }
    }

    // It runs straight across or down, and holds both its ends.
    void rule(WsPoint from, WsPoint to, enums::linestyle style, int32_t paled) const {
        // The fill leaves out its right and bottom edges, so 1 is added to hold both ends: from x
        // 10 to 19 it covers ten pixels.
        if (style == enums::linestyle::continuous)
            return ws_fill_color(picture_.dc, {from.x, from.y, to.x + 1, to.y + 1}, picture_.ink(paled));
        // Half a pixel puts the middle of the stroke on the middle of a row or column of pixels;
        // on the border of two it would smear over both.
        const double x = from.x == to.x ? 0.5 : 0, y = from.y == to.y ? 0.5 : 0;
        // A broken line has less ink and is kept from getting too faint: the 90 of the grid
        // becomes 77. The cast needs the values of linestyle to agree with those of WsPenStyle.
        ws_stroke_path(picture_.dc, WsPath().polyline({{from.x + x, from.y + y}, {to.x + x, to.y + y}}),
                       picture_.ink(std::min(paled, AXIS_PALED + 15)), 1, static_cast<WsPenStyle>(style));
    }
    void rule_across(int32_t y, enums::linestyle style, int32_t paled) const {
        rule({rect_.left, y}, {rect_.right - 1, y}, style, paled);
    }
    void rule_down(int32_t x, enums::linestyle style, int32_t paled) const {
        rule({x, rect_.top}, {x, rect_.bottom - 1}, style, paled);
    }

    // The grid line stays inside the rectangle, and the tick begins in the first row below it. A
    // tick of 0 means none.
    void mark_across(int32_t x, enums::linestyle grid, int32_t paled, int32_t tick) const {
        rule_down(x, grid, paled);
        if (tick)
            rule({x, rect_.bottom}, {x, rect_.bottom + tick - 1}, enums::linestyle::continuous, AXIS_PALED);
    }
    void mark_up(int32_t y, enums::linestyle grid, int32_t paled, int32_t tick) const {
        rule_across(y, grid, paled);
        if (tick)
            rule({rect_.left - tick, y}, {rect_.left - 1, y}, enums::linestyle::continuous, AXIS_PALED);
    }

    void draw_grid() const {
        // The minor lines come first, so that a major one at the same place covers them.
        for (const double mark : values_->minor_marks())
            mark_up(row_of(mark), up_.minor_grid_line, MINOR_GRID_PALED, up_.minor_tic ? TICK / 2 : 0);
        for (const double mark : along_ ? along_->minor_marks() : std::vector<double>())
            mark_across(pixel(x_of(mark)), across_.minor_grid_line, MINOR_GRID_PALED,
                        across_.minor_tic ? TICK / 2 : 0);
        for (const double mark : values_->marks())
            mark_up(row_of(mark), up_.major_grid_line, GRID_PALED, up_.major_tic ? TICK : 0);
        const int32_t tick = across_.major_tic ? TICK : 0;
        for (const double mark : along_ ? along_->marks() : std::vector<double>())
            mark_across(pixel(x_of(mark)), across_.major_grid_line, GRID_PALED, tick);
        // One line more than there are slots closes the last one. It would fall on the right edge,
        // just outside, and is pulled in by a pixel. Slots narrower than 4 pixels get no lines,
        // which would merge into a surface.
        for (int32_t slot = 0; !along_ && slot <= slot_count() && slot_width() >= TICK; ++slot)
            mark_across(std::min(pixel(x_of_slot(slot)), rect_.right - 1), across_.major_grid_line,
                        GRID_PALED, tick);
    }

    void draw_axes() const {
        // Both frames are drawn before the single lines, so that a primary or secondary line lies
        // over the frame on its side.
        for (const enums::linestyle frame : {across_.frame, up_.frame}) {
            for (const int32_t y : {rect_.top, rect_.bottom - 1})
                rule_across(y, frame, AXIS_PALED);
            for (const int32_t x : {rect_.left, rect_.right - 1})
                rule_down(x, frame, AXIS_PALED);
        }
        rule_across(rect_.bottom - 1, across_.primary_line, AXIS_PALED);
        rule_across(rect_.top, across_.secondary_line, AXIS_PALED);
        rule_down(rect_.left, up_.primary_line, AXIS_PALED);
        rule_down(rect_.right - 1, up_.secondary_line, AXIS_PALED);
        // row_of() would put a 0 that is beyond the scale at the edge, hence the check.
        if (values_->shows_origin())
            rule_across(row_of(0), up_.origin_line, AXIS_PALED);
        if (along_ && along_->shows_origin())
            rule_down(pixel(x_of(0)), across_.origin_line, AXIS_PALED);
    }

    // Where they crowd, some are left out.
    void draw_value_texts(const WsRect& area) const {
        const std::vector<double> marks = values_->marks();
        int32_t free_above = area.bottom;
        // At least 1 is added, or a setting of 0 would never end the loop.
        for (size_t index = 0; index < marks.size(); index += std::max(up_.display_every, 1)) {
            const int32_t top = row_of(marks[index]) - up_text_.height() / 2;
            // The marks are taken from the bottom upwards, and free_above is the top of the last
            // text drawn. With texts 14 high, marks in rows 200 and 190 give tops of 193 and 183;
            // the second would reach 197 and is left out.
            if (top + up_text_.height() > free_above)
                continue;
            free_above = top;
            up_text_.draw(picture_.dc, mark_text(up_text_, *values_, marks[index]),
                          {area.left, top, rect_.left - GRAPH_GAP, top + up_text_.height()}, DT_RIGHT);
        }
    }

    // The text is centred on x and begins a pixel below the end of a major tick.
    WsRect place_below(double x, int32_t width) const {
        return WsRect::at({pixel(x - width / 2.0), rect_.bottom + TICK + 1}, {width, across_text_.height()});
    }

    // Whole numbers of up to four digits are mostly years, which have no groups.
    void draw_scale_texts() const {
        constexpr double BEYOND_YEARS = 10'000;
        const std::vector<double> marks = along_->marks();
        // The largest mark decides for the whole axis, so that the style doesn't change along it:
        // if it is 10,000, the 9,000 before it has its group as well.
        const bool may_be_years = !marks.empty() && marks.back() < BEYOND_YEARS;
        // The lowest number there is lets the first text through wherever it stands.
        int32_t free_from = INT32_MIN;
        for (size_t index = 0; index < marks.size(); index += std::max(across_.display_every, 1)) {
            const double mark = marks[index];
            const Text text = may_be_years && !along_->decimals(mark)
                                  ? across_text_.spell(along_->value_at(mark))
                                  : mark_text(across_text_, *along_, mark);
            const WsRect place = place_below(x_of(marks[index]), across_text_.width(text));
            if (place.left < free_from)
                continue;
            free_from = place.right + TICK;
            across_text_.draw(picture_.dc, text, place);
        }
    }

    // Of "2024-01" and "2024-02" a cut may leave the same.
    bool are_told_apart_when_cut() const {
        const int32_t room = room_for_text(1);
        const int32_t room_before_dots = std::max(room - across_text_.width(u"..."), 0);
        std::set<Text> seen;
        for (const int32_t item : picture_.categories) {
            Text text = category_text(item);
            // The cut is estimated from the average width of a letter instead of measuring again.
            // Ten letters of width 100 in a room of 60, with 10 for the dots, keep five.
            if (const int32_t width = across_text_.width(text); width > room)
                text.resize(text.size() * room_before_dots / width);
            seen.insert(std::move(text));
        }
        // More than half of the cut texts must differ: of 12 categories at least 7.
        return 2 * seen.size() > picture_.categories.size();
    }

    // Texts that are centred so far apart never touch, however their places are rounded.
    int32_t room_for_text(int32_t slots) const { return static_cast<int32_t>(slot_width() * slots) - TICK; }

    // Long texts are cut while that leaves something to read. Where they crowd more, only every second, third
    // or later one is shown, and whole.
    int32_t slots_between_texts(const WsRect& area) const {
        constexpr int32_t LONGEST_KEPT = 40, WIDEST_PART = 3;
        // A fixed setting is followed, but raised where slots are so narrow that the texts would
        // touch: at half a pixel per slot at least every 8th is taken.
        if (across_.display_every > 0)
            return std::max(across_.display_every, pixel(std::ceil(TICK / slot_width())));
        // The first category stands for all of them. Only strings may be cut, since the rest of a
        // number or date would read as another one.
        const bool may_cut = slot_count() && type_of(graph_.data.category(1)) == RbType::String;
        // Slanted texts lie side by side, so each needs only its height across.
        const int32_t whole = across_text_.angle() > 0 ? across_text_.height() : widest_category() + TICK;
        if (whole <= slot_width() ||
            (may_cut && LONGEST_KEPT + TICK <= slot_width() && are_told_apart_when_cut()))
            return 1;
        const int32_t shown = may_cut ? std::min(whole, rect_.width() / WIDEST_PART) : whole;
        // A wide first text can't reach beyond the area and is moved right, towards the next one.
        // Shown 120 wide with its middle 50 from the edge, it moves by 10; slots of 20 then need
        // 130 / 20, so every 7th is shown.
        const int32_t first_moved =
            across_text_.angle() > 0 ? 0 : std::max(area.left + shown / 2 - pixel(x_of_slot(0.5)), 0);
        return std::max(pixel(std::ceil((shown + first_moved) / slot_width())), 1);
    }

    void draw_category_texts(const WsRect& area) {
        constexpr double UPRIGHT = 0.01; // Such a text needs no room on its left.
        const double angle = across_text_.angle();
        const int32_t every = slots_between_texts(area);
        int32_t free_from = INT32_MIN;
        for (int32_t slot = 0; slot < slot_count(); slot += every) {
            const int32_t item = picture_.categories[slot];
            const Text text = category_text(item);
            const double x = x_of_slot(slot + 0.5);
            // A text may take up all the slots up to the next one that is shown, and no more.
            WsRect place = place_below(x, std::min(room_for_text(every), across_text_.width(text)));
            // A text that would stick out on either side is pushed back inside.
            place =
                place.moved({std::max(area.left - place.left, 0) + std::min(area.right - place.right, 0), 0});
            if (angle > 0) {
                // Both limits are measured along the slanted text, which ends at its tick and
                // comes from the lower left. At 60 degrees, 100 pixels to the left allow 200, but
                // 60 pixels downwards allow only 69, so the smaller one holds.
                const double room = std::min((x - area.left) / std::max(std::cos(angle), UPRIGHT),
                                             (area.bottom - place.bottom) / std::sin(angle));
                across_text_.draw_slanted(picture_.dc, text, {pixel(x), place.top}, pixel(room));
            } else if (place.left >= free_from) { // At an edge one may have been moved inwards.
                across_text_.draw(picture_.dc, text, place);
                free_from = place.right + TICK;
            }
            // The place is noted even if its text was left out, so the probe still finds the
            // category. It belongs to no series, hence the 0.
            picture_.note(place, {graphcategorypart, 0, item});
        }
    }

    // --- Data ----------------------------------------------------------------------------------------------

    // The gap between two categories and the overlap within one are per cents of a column's width.
    std::pair<int32_t, int32_t> sides_of_column(int32_t slot, size_t index) const {
        constexpr double USUAL_GAP = 0.45, MORE_GAP = 0.2, WIDEST = 64, WIDE = 8;
        const bool is_automatic = graph_.description.automatic_spacing;
        // This is the distance from one column to the next, in column widths. An overlap of 0
        // gives 1, side by side; 100 gives 0, all in one place; -100 gives 2, a column's width
        // between them.
        const double advance = 1 - std::clamp(picture_.settings.overlap_percent, -100, 100) / 100.0;
        const double cluster = 1 + (columns_.size() - 1) * advance;
        // Three columns side by side have a cluster of 3 and an automatic gap of 0.85, so a slot
        // of 77 gives columns 20 wide. Larger clusters get wider gaps, so that they stay apart as
        // groups.
        const double gap = is_automatic ? USUAL_GAP + (cluster - 1) * MORE_GAP
                                        : std::max(picture_.settings.spacing, 0) / 100.0;
        double width = std::min(slot_width() / (cluster + gap), is_automatic ? WIDEST : HUGE_VAL);
        // Touching columns lose a pixel on each side. Narrow ones can't spare it, and the rounded
        // width keeps all of them equal.
        const bool has_seam = is_automatic && advance == 1 && width >= WIDE;
        width = has_seam ? std::round(width) : width;
        // The cluster is centred on the middle of the slot, and index counts the columns from its
        // left.
        const double left = x_of_slot(slot + 0.5) + (index * advance - cluster / 2) * width;
        // The right side is exclusive. It is at least a pixel beyond the left, so a column stays
        // visible however narrow its slot is.
        return {pixel(left) + has_seam, std::max(pixel(left + width) - has_seam, pixel(left) + 1)};
    }

    // The end that is away from the base line has round corners.
    static WsPath column_shape(const WsRect& column, bool hangs) {
        const double left = column.left, right = column.right;
        const double base = hangs ? column.top : column.bottom, end = hangs ? column.bottom : column.top;
        // Whole-number division leaves narrow columns square: a width of 12 gives a radius of 2,
        // and a width of 4 gives 0. The height limits it so that a low column doesn't curve past
        // its base.
        const double radius = std::min({3, column.width() / 5, column.height()});
        const double shoulder = hangs ? end - radius : end + radius;
        WsPath shape;
        shape.move_to({left, base})
            .line_to({left, shoulder})
            .curve_to({left, end}, {left, end}, {left + radius, end});
        shape.line_to({right - radius, end}).curve_to({right, end}, {right, end}, {right, shoulder});
        return shape.line_to({right, base}).close();
    }

    // Each call draws one series through all slots, so where columns overlap, a later series lies
    // over the earlier ones.
    void draw_columns(size_t index) {
        const int32_t series = columns_[index], base = row_of(values_->base());
        for (int32_t slot = 0; slot < slot_count(); ++slot) {
            const int32_t item = picture_.categories[slot];
            const Value value = picture_.shown_value(series, item);
            if (is_null(value))
                continue;
            const auto [left, right] = sides_of_column(slot, index);
            const int32_t end = row_of(*plotted(value));
            const bool hangs = end > base;
            // The row of the base stays free on both sides. With the base at 200, a column that
            // ends at 150 fills rows 150 to 199, and one that ends at 230 fills 201 to 230. A
            // value at the base gives a rectangle without height.
            const WsRect column = {left, hangs ? base + 1 : end, right, hangs ? end + 1 : base};
            const Look look = graph_.look(series, item);
            picture_.fill(column_shape(column, hangs), look);
            picture_.note(column, {graphdatapart, series, item});
            // The label is only stored here, with the point from which it extends away from the
            // column.
            if (look.labelled)
                labels_.push_back({value, {column.center().x, hangs ? end + 1 : end - 1}, hangs});
        }
    }

    struct Point {
        int32_t item;
        WsPathPoint at;
        bool follows; // There is no gap before it.
    };

    std::vector<Point> points_of(int32_t series) const {
        std::vector<Point> points;
        bool follows = false;
        for (int32_t slot = 0; slot < slot_count(); ++slot) {
            const int32_t item = picture_.categories[slot];
            const std::optional<double> y = plotted(picture_.shown_value(series, item));
            // On a scale the item's own category gives the place, in a slot it is the middle.
            const std::optional<double> x =
                along_ ? plotted(graph_.data.category_of(series, item)) : slot + 0.5;
            // The halves lead from the corner of a pixel to its middle; middle_of() takes them off
            // again.
            if (x && y)
                points.push_back({item, {along_ ? x_of(*x) + 0.5 : x_of_slot(*x), y_of(*y) + 0.5}, follows});
            // A missing category breaks the line just as a missing value does.
            follows = x && y;
        }
        return points;
    }

    // An item's look is that of the piece that leads to it.
    void draw_line(int32_t series, std::span<const Point> points) const {
        // Unlike columns, lines aren't held at the edge but run on towards points beyond it and
        // are clipped. The extra pixel keeps the full thickness of a line along the edge.
        const WsPainter::Clip clip(picture_.dc, rect_.inset(-1));
        // Each round draws a run of points with the same look, starting from the point before it
        // so that the pieces join. With looks A, A, B, B the first piece leads from point 0 to 1
        // in A and the second from 1 to 3 in B. The inner loop takes at least one point, so the
        // outer one ends.
        for (size_t index = 1; index < points.size();) {
            const Look look = graph_.look(series, points[index].item);
            Polyline line;
            line.move_to(points[index - 1].at);
            for (; index < points.size() && graph_.look(series, points[index].item) == look; ++index)
                points[index].follows ? line.line_to(points[index].at) : line.move_to(points[index].at);
            picture_.stroke(line.finish(), look);
        }
    }

    static WsPoint middle_of(const Point& point) {
        return {pixel(point.at.x - 0.5), pixel(point.at.y - 0.5)};
    }

    // Half a million symbols take many seconds. But where there are so many, most lie beneath others: those
    // for which a later one of the same look has its middle in the same small square.
    std::vector<bool> covered_points(int32_t series, std::span<const Point> points) const {
        constexpr size_t MANY = 10'000;
        constexpr int32_t SQUARE = 2;
        std::vector<bool> covered(points.size());
        if (points.size() <= MANY)
            return covered;
        // The extra square takes the odd pixel at the edge.
        const int32_t width = rect_.width() / SQUARE + 1;
        std::vector<int32_t> uppermost(size_t(width) * (rect_.height() / SQUARE + 1)); // 0 for none
        // The last symbol drawn lies on top, so the walk goes backwards: what is already in a
        // square will lie over the current point.
        for (size_t index = points.size(); index-- > 0;) {
            const WsPoint at = middle_of(points[index]);
            if (!rect_.contains(at))
                continue;
            int32_t& item =
                uppermost[size_t(at.y - rect_.top) / SQUARE * width + (at.x - rect_.left) / SQUARE];
            const Look look = graph_.look(series, points[index].item);
            // A transparent symbol still adds to what is seen and isn't left out. A covered point
            // leaves the square to the one above it, which is really drawn.
            covered[index] = item && !look.transparency && graph_.look(series, item) == look;
            if (!covered[index])
                item = points[index].item;
        }
        return covered;
    }

    // The symbols of a crowded line are left out, but for a point that stands alone.
    void draw_points(int32_t series) {
        // REACH is how far from a point the probe still finds it, and how high above it its label
        // stands. CROWDED is the slot width below which a line loses its symbols.
        constexpr int32_t REACH = 5, CROWDED = 14;
        const std::vector<Point> points = points_of(series);
        const bool is_line = graph_.is(graphline) || graph_.data.series(series)->is_overlay;
        if (is_line)
            draw_line(series, points);
        const double radius = is_line ? SYMBOL_RADIUS : SYMBOL_RADIUS + 1;
        const std::vector<bool> covered = covered_points(series, points);
        const auto has_symbol = [&](size_t index) {
            // With a gap or an end on both sides no piece of line touches the point, and without a
            // symbol it would not be seen at all.
            const bool is_alone =
                !points[index].follows && (index + 1 == points.size() || !points[index + 1].follows);
            return !covered[index] && (!is_line || is_alone || slot_width() >= CROWDED);
        };
        const auto for_each_in_sight = [&](auto draw) {
            for (size_t index = 0; index < points.size(); ++index) {
                const WsPathPoint exact = points[index].at;
                const WsPoint at = middle_of(points[index]);
                if (rect_.contains(at))
                    draw(at, exact, points[index].item, has_symbol(index));
            }
        };
        // The rims of crowded points would else cover the points before them.
        for_each_in_sight([&](WsPoint at, WsPathPoint exact, int32_t item, bool has_symbol) {
            // The drop lines run from the point down to the bottom and left to the axis. In this
            // first round they stay beneath all symbols of the series.
            rule(at, {at.x, rect_.bottom - 1}, across_.drop_lines, AXIS_PALED);
            rule({rect_.left, at.y}, at, up_.drop_lines, AXIS_PALED);
            if (has_symbol)
                picture_.rim(exact, radius, graph_.look(series, item));
        });
        for_each_in_sight([&](WsPoint at, WsPathPoint exact, int32_t item, bool has_symbol) {
            const Look look = graph_.look(series, item);
            if (has_symbol)
                picture_.symbol(exact, radius, look);
            // One pixel widened by 5 on each side gives a square of 11, which is noted for points
            // without a symbol too.
            picture_.note(WsRect::at(at, {1, 1}).inset(-REACH), {graphdatapart, series, item});
            if (look.labelled)
                labels_.push_back({picture_.shown_value(series, item), {at.x, at.y - REACH}, false});
        });
    }

    // They are drawn last, over all else.
    struct Label {
        Value value;
        // Across it is the middle of the text; downwards it is the lower edge, or the upper one if
        // the label is below.
        WsPoint at;
        bool is_below;
    };

    // A number that is cut, or has digits of another one on it, would read as a third. So they stay between
    // the axis and the edge, and where they crowd, some are left out.
    void draw_labels(const WsRect& area) const {
        const Lettering lettering(picture_, up_.text, picture_.ink());
        const int32_t height = lettering.height();
        std::vector<WsRect> taken;
        for (const auto& [value, at, is_below] : labels_) {
            const Text text = lettering.spell_datum(value);
            const int32_t width = lettering.width(text);
            // The right limit is applied first and the left one last, so a text that is too wide
            // starts beside the axis.
            const int32_t left = std::max(std::min(at.x - width / 2, area.right - width), rect_.left + 1);
            const WsRect place = WsRect::at({left, is_below ? at.y : at.y - height}, {width, height});
            // Only the middle half of the height counts as taken, so lines of text may stand close
            // as long as their digits don't meet. The labels stored first win: those of columns,
            // then those of lines and points.
            const WsRect digits = place.inset(0, height / 4);
            if (std::ranges::any_of(taken,
                                    [&](const WsRect& other) { return !other.intersected(digits).empty(); }))
                continue;
            taken.push_back(digits);
            lettering.draw(picture_.dc, text, place);
        }
    }

    Picture& picture_;
    const Graph& graph_;
    const FN_GRAPH_AXIS &across_, &up_;
    // These are made after across_ and up_, whose text attributes they keep referring to, so the
    // order of the declarations matters.
    const Lettering across_text_, up_text_;
    std::vector<int32_t> columns_, others_; // series
    WsRect rect_;                           // between the axes
    // Both are empty until lay_out(). After it values_ is set, and along_ only if the categories
    // lie on a scale.
    std::optional<Scale> values_, along_;
    std::vector<Label> labels_;
};

} // namespace

// Each drawing needs a new Plot, since labels_ only grows.
void draw_plot(Picture& picture, WsRect area) {
    Plot(picture).draw(area);
}

} // namespace rbe
