// A graph: what a graph control and a Rowboard's chart both are.
#pragma once

#include "rbe/graphs/rbe_series.h"
#include "rbe/object/rbe_items.h"
#include "rowboard/fngraphentries.h"

namespace rbe {

// The look of a series or an item, with all that no script has said filled in.
struct Look {
    enum ColorKind { Fore, Back, Outline };

    std::array<FN_COLOR, 3> colors;
    enums::fillpattern pattern = enums::fillpattern::solid;
    enums::graphsymboltype symbol = enums::graphsymboltype::symbolcircle;
    enums::linestyle line = enums::linestyle::continuous;
    int16_t thickness = 2;
    int16_t transparency = 0;
    bool labelled = false;
    int16_t offset = 0;

    bool operator==(const Look&) const = default;
};

// What lies at a point of the picture.
struct Part {
    enums::graphobjecttype kind = enums::graphobjecttype::graphnothing;
    int32_t series = 0;
    int32_t item = 0; // or the category
};

struct Graph {
    BGR_DESCRIPTION description = {};
    int32_t transparency = 0;
    WsRect place; // in the window of the description
    GraphData data;
    const Culture* culture = &user_culture(); // of its numbers and dates

    bool is(enums::graphtype type) const { return description.data.type == static_cast<int32_t>(type); }

    // Among points, a category that lies on a scale belongs to its item alone.
    bool is_own_category(const Value& category) const {
        return is(enums::graphtype::graphpoints) && !is_null(category) && type_of(category) != RbType::String;
    }

    // Gives the series that value in that category, and tells the item's number or 0.
    int32_t put(int32_t series, Value value, const Value& category);

    // The series exists. An item that doesn't, like the item 0, has nothing of its own.
    Look look(int32_t series, int32_t item) const;

    // It paints the background too, unless that is transparent. No script runs.
    void draw(WsDc dc, const WsRect& rect) const;
    Part part_at(WsPoint point) const; // in its place
};

// A graph stays in memory for whoever holds it, whatever scripts do meanwhile.
using GraphPtr = std::shared_ptr<Graph>;

GraphPtr graph_of_control(BGR_HANDLE handle); // null for a dead one

} // namespace rbe
