// Where an object's items and lines lie, in pixels from the corner of all that there is to show. It knows no
// window, and runs no script.
#pragma once

#include "rbe/object/rbe_object.h"
#include "ws/ws_geometry.h"

#include <unordered_map>

namespace rbe {

constexpr int32_t CELL_PADDING = 6;

int32_t line_height();
int32_t text_top(); // of the text in a line

// --- Across ------------------------------------------------------------------------------------------------

struct Place {
    RbColumn item;
    int32_t left, right;
};

// The items of the rows make the columns. One of another band stands in the column of the first item that it
// is computed from, and else in the last free one in sight.
class Columns {
public:
    enum class For { Screen, Paper }; // Paper has no buttons, and marks no row.

    // Texts whose width is left to the grid share what the others leave of the room.
    Columns(Object& object, int32_t room, For use = For::Screen);

    int32_t width() const { return width_; }
    std::span<const Place> of(Band band) const; // from left to right
    const Place* find(RbColumn item) const;     // among the columns
    const Place* at(Band band, int32_t x) const;
    const Place* cut_by(int32_t x) const; // of all items that go on there, the last to begin

private:
    void place_in_band(const Definition& definition, RbColumn item, int32_t room);

    std::map<std::pair<Band::Kind, int32_t>, std::vector<Place>> bands_;
    int32_t width_ = 0;
};

// --- Down --------------------------------------------------------------------------------------------------

struct Line {
    int32_t row;   // A group's line has its first.
    int32_t level; // of a group; 0 for a row
    int32_t top, bottom;

    Band band() const { return {level ? Band::Group : Band::Row, level}; }
};

// The lines of the rows and groups that aren't folded away. Like rows are kept as one stretch, so without
// groups and heights of their own nothing here depends on how many there are.
class Lines {
public:
    // Of rows that need more than the usual one, by their numbers. What a script has set comes first.
    using Heights = std::unordered_map<int32_t, int32_t>;

    explicit Lines(Object& object, const Heights& needed = {});

    int32_t height() const { return height_; }
    std::optional<Line> at(int32_t y) const;
    std::optional<Line> of_row(int32_t row) const; // nothing for one that is hidden

    // The nearest row that is shown, from that one on or backwards; 0 when there is none.
    int32_t shown_from(int32_t row) const;
    int32_t shown_up_to(int32_t row) const;

private:
    struct Stretch {
        int32_t top, height, first, count, level;

        int32_t last() const { return first + count - 1; }
        Line line(int32_t index) const {
            return {first + index, level, top + index * height, top + (index + 1) * height};
        }
    };

    void add_groups(Object& object, const Heights& needed, RowRange range, int32_t level);
    void add_rows(Object& object, const Heights& needed, RowRange range);
    void add(int32_t first, int32_t count, int32_t level, int32_t height);

    std::vector<Stretch> all_;
    std::vector<Stretch> rows_; // those of them that have rows
    int32_t height_ = 0;
    const int32_t usual_ = line_height();
};

} // namespace rbe
