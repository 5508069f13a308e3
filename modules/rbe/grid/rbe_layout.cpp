/*
 * Works out where the grid's content lies: Columns divides the width into a place for each item
 * shown, and Lines stacks group lines and rows from the top down. Both do all their measuring and
 * adding in the constructor, and the other methods then search the sorted results by binary search
 * or a plain scan. Row columns are laid first, because items of other bands are fitted into the
 * columns' edges. Lines keeps runs of equal rows as one stretch, so a long table without special
 * heights costs a single entry.
 */
#include "rbe/grid/rbe_layout.h"

#include "host/descriptors/fnunits.h"
#include "rbe/definition/rbe_expression.h"
#include "rbe/grid/rbe_presentation.h"
#include "ws/draw/ws_text.h"

namespace rbe {
namespace {

constexpr int32_t WIDEST_COLUMN = 1 << 14;
constexpr int32_t LINE_AIR = 9;

bool has_place(const Item& item) {
    return item.kind != ItemKind::Chart && !item.hidden;
}

bool is_column(const Item& item) {
    return item.band.kind == Band::Row;
}

// The texts of a child's rows can be as long as any.
bool stretches(const Item& item) {
    return !item.width && (item.source || (item.type == RbType::String && !item.has_choices()));
}

// Counted in widths of the digit 0. A field with choices counts as text whatever its type, so a
// Long with choices gets 16 and not 8.
int32_t usual_digits(const Item& item) {
    constexpr int32_t TEXT = 16, MOMENT = 23, DAY = 14, FRACTION = 12, WHOLE = 8;
    switch (item.has_choices() ? RbType::String : item.type) {
    case RbType::None: return 0;
    case RbType::String: return TEXT;
    case RbType::DateTime: return MOMENT;
    case RbType::Date: return DAY;
    case RbType::Long:
    case RbType::ULong: return WHOLE;
    default: return FRACTION;
    }
}

// A width set on the item wins, held between 1 and 16384 pixels. Otherwise the wider of title and
// usual value decides, so a type with no usual value is as wide as its title needs.
int32_t width_of(const Item& item) {
    if (item.width)
        return std::clamp(fn_pixels_across(item.width), 1, WIDEST_COLUMN);
    const int32_t title = ws_text_extent(ws_bold_font(), item.title).width + 2 * CELL_PADDING;
    const int32_t value = usual_digits(item) * ws_text_extent(0, u"0").width;
    return std::min(std::max(title, value) + 2 * CELL_PADDING, WIDEST_COLUMN);
}

// Searches depth first from the left, so for item 3 times item 5 it gives 3. It gives 0 when the
// expression names no item.
RbColumn first_item_in(const Node& node) {
    if (node.kind == Node::Item)
        return node.number;
    for (const Node& operand : node.operands) {
        if (const RbColumn found = first_item_in(operand))
            return found;
    }
    return 0;
}

} // namespace

int32_t line_height() {
    return ws_font_metrics(0).height + LINE_AIR;
}

// The last pixel down is the grid line's.
int32_t text_top() {
    // Of the 9 pixels of air, 4 go above the text, 4 below it and 1 to the line.
    return (LINE_AIR - 1) / 2;
}

// --- Across ------------------------------------------------------------------------------------------------

Columns::Columns(Object& object, int32_t room, For use) {
    const Definition& definition = object.definition();
    const std::optional<Indicator>& indicator = presentation(object).indicator;
    width_ = indicator && use == For::Screen ? indicator->room() : 0;
    std::vector<RbColumn> placed = definition.layout;
    std::erase_if(placed, [&](RbColumn number) {
        const Item& item = definition.item(number);
        return !has_place(item) || (item.kind == ItemKind::Button && use == For::Paper);
    });

    int32_t spare = room - width_, sharers = 0;
    for (const RbColumn number : placed) {
        const Item& item = definition.item(number);
        spare -= is_column(item) ? width_of(item) : 0;
        sharers += is_column(item) && stretches(item);
    }
    std::vector<Place>& columns = bands_[{Band::Row, 0}];
    for (const RbColumn number : placed) {
        const Item& item = definition.item(number);
        if (!is_column(item))
            continue;
        // Dividing what is left by the sharers that are left loses no pixel to rounding: 100 among
        // three gives 33, 33 and 34. When the columns already fill the room, nobody gets a share
        // and nothing is shrunk.
        const int32_t share = spare > 0 && stretches(item) ? spare / sharers-- : 0;
        spare -= share;
        columns.push_back({number, width_, width_ + width_of(item) + share});
        width_ = columns.back().right;
    }
    // These come last, since they look for their place among the finished columns.
    for (const RbColumn number : placed) {
        if (!is_column(definition.item(number)))
            place_in_band(definition, number, room);
    }
}

// What has no column of its own takes the last free one in sight, if possible one that is wide enough, or
// else one beyond. Where none is free, the band grows.
void Columns::place_in_band(const Definition& definition, RbColumn number, int32_t room) {
    const Item& item = definition.item(number);
    // A column is taken once something in the same band covers its left edge. Other bands don't
    // count, so a title and a total may share a column.
    const auto is_free = [&](const Place* column) {
        return column && !at(item.band, column->left);
    };
    const std::span<const Place> columns = of({});
    // The column of the first item in the expression is preferred. If it is free, the passes below
    // change nothing.
    const Place* column = item.value ? find(first_item_in(*item.value.tree)) : nullptr;
    // Each pass runs from the right. With a room of 500, columns ending at 100, 400 and 600, and
    // an item 150 wide, the first pass tries the one from 100 to 400, the second also the one up
    // to 100, and the third the one beyond the room.
    for (const auto& [limit, least] : {std::pair(room, width_of(item)), {room, 0}, {width_, 0}}) {
        for (auto next = columns.rbegin(); next != columns.rend() && !is_free(column); ++next)
            column = next->right <= limit && next->right - next->left >= least ? &*next : column;
    }
    const Place place = is_free(column) ? Place{number, column->left, column->right}
                                        : Place{number, width_, width_ + width_of(item)};
    width_ = std::max(width_, place.right);
    std::vector<Place>& band = bands_[{item.band.kind, item.band.level}];
    // Keeps the band sorted by its left edges, which the binary search in `at` relies on.
    band.insert(std::ranges::upper_bound(band, place.left, {}, &Place::left), place);
}

std::span<const Place> Columns::of(Band band) const {
    const auto found = bands_.find({band.kind, band.level});
    return found == bands_.end() ? std::span<const Place>() : found->second;
}

const Place* Columns::find(RbColumn item) const {
    const std::span<const Place> columns = of({});
    const auto found = std::ranges::find(columns, item, &Place::item);
    return found == columns.end() ? nullptr : &*found;
}

// A place holds its left edge but not its right one, so at x = 100 the column from 100 to 400 is
// found and not the one that ends there.
const Place* Columns::at(Band band, int32_t x) const {
    const std::span<const Place> places = of(band);
    const auto found = std::ranges::upper_bound(places, x, {}, &Place::right);
    return found != places.end() && found->left <= x ? &*found : nullptr;
}

// Looks through all bands for places with x strictly inside, and gives the one that starts
// furthest right. An x on a left edge cuts nothing there.
const Place* Columns::cut_by(int32_t x) const {
    const Place* last = nullptr;
    for (const auto& [band, places] : bands_) {
        const Place* place = at({band.first, band.second}, x);
        if (place && place->left < x && (!last || place->left > last->left))
            last = place;
    }
    return last;
}

// --- Down --------------------------------------------------------------------------------------------------

Lines::Lines(Object& object, const Heights& needed) {
    add_groups(object, needed, {1, object.rows().count()}, 1);
}

void Lines::add_groups(Object& object, const Heights& needed, RowRange range, int32_t level) {
    if (level > std::ssize(object.definition().groups))
        return add_rows(object, needed, range);
    for (int32_t row = range.first; row <= range.last;) {
        const RowRange group = object.group_of(row, level);
        // The group's own line stays when it is folded; only what lies below it is left out.
        add(row, 1, level, usual_);
        if (!is_folded(object, {row, level}))
            add_groups(object, needed, group, level + 1);
        row = group.last + 1;
    }
}

void Lines::add_rows(Object& object, const Heights& needed, RowRange range) {
    const Presentation& looks = presentation(object);
    const Rows& rows = object.rows();
    // Heights of the rows' own count only while their epoch matches that of the rows. They are
    // kept by row id, whereas `needed` goes by row number.
    const bool has_own = looks.heights_epoch == rows.epoch();
    if (!has_own && needed.empty())
        return add(range.first, range.last - range.first + 1, 0, usual_);
    const auto found_in = [](const Heights& heights, int32_t key) {
        const auto found = heights.find(key);
        return found == heights.end() ? std::nullopt : std::optional(found->second);
    };
    for (int32_t row = range.first; row <= range.last; ++row) {
        const std::optional<int32_t> own =
            has_own ? found_in(looks.heights, rows.id(rows.slot(row))) : std::nullopt;
        add(row, 1, 0, own ? *own : found_in(needed, row).value_or(usual_));
    }
}

// What would lie beyond the reach of a coordinate is left out.
void Lines::add(int32_t first, int32_t count, int32_t level, int32_t height) {
    constexpr int32_t HIGHEST = INT32_MAX - (1 << 20);
    // Keeps `height_` from overflowing. A height of 0 adds nothing, so such a row counts as not
    // shown and `at` never divides by zero.
    count = height ? std::min(count, (HIGHEST - height_) / height) : 0;
    if (count <= 0)
        return;
    // Only rows that follow on directly are joined: after rows 1 to 3, row 4 of the same height
    // extends the stretch, but row 5 begins a new one if row 4 was left out.
    if (!level && !all_.empty() && !all_.back().level && all_.back().height == height &&
        all_.back().last() + 1 == first) {
        rows_.back().count = all_.back().count += count;
    } else {
        all_.push_back({height_, height, first, count, level});
        if (!level)
            rows_.push_back(all_.back());
    }
    height_ += count * height;
}

std::optional<Line> Lines::at(int32_t y) const {
    if (y < 0 || y >= height_)
        return std::nullopt;
    // The first stretch starts at 0, so one always lies before the bound. In a stretch with top
    // 100 and height 20, y = 145 gives index 2.
    const Stretch& stretch = std::ranges::upper_bound(all_, y, {}, &Stretch::top)[-1];
    return stretch.line((y - stretch.top) / stretch.height);
}

std::optional<Line> Lines::of_row(int32_t row) const {
    const auto found = std::ranges::lower_bound(rows_, row, {}, &Stretch::last);
    return found != rows_.end() && found->first <= row ? std::optional(found->line(row - found->first))
                                                       : std::nullopt;
}

// With rows 1 to 3 and 8 to 9 shown, 5 gives 8, and 10 gives 0 for none.
int32_t Lines::shown_from(int32_t row) const {
    const auto found = std::ranges::lower_bound(rows_, row, {}, &Stretch::last);
    return found == rows_.end() ? 0 : std::max(row, found->first);
}

// The counterpart upwards: 5 gives 3, 0 gives 0, and INT32_MAX gives the last row shown.
int32_t Lines::shown_up_to(int32_t row) const {
    const auto after = std::ranges::upper_bound(rows_, row, {}, &Stretch::first);
    return after == rows_.begin() ? 0 : std::min(row, after[-1].last());
}

} // namespace rbe
