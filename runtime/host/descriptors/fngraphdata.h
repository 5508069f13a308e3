// The class data of a graph: its whole definition, which the row engine draws.
#pragma once

#include "host/descriptors/fnctldata.h"

#include <array>

// How one kind of a graph's texts is shown.
struct FN_DISPATTR {
    FN_COLOR text_color;
    FN_COLOR back_color;
    enums::fillpattern fill_pattern;
    enums::alignment alignment;
    WsLogFont font;
    std::u16string format;
};

struct FN_GRAPH_AXIS {
    std::u16string label;
    bool auto_scale;
    double minimum;
    double maximum;
    double round_to;
    int32_t major_divisions;
    int32_t minor_divisions;
    int32_t scale_type;
    enums::linestyle frame;
    enums::linestyle primary_line;
    enums::linestyle secondary_line;
    enums::linestyle major_grid_line;
    enums::linestyle minor_grid_line;
    enums::linestyle drop_lines;
    enums::linestyle origin_line;
    int32_t major_tic;
    int32_t minor_tic;
    bool shade_back_edge;
    FN_DISPATTR text;
    FN_DISPATTR label_text;
    int32_t data_type;
    int32_t round_to_unit;
    int32_t display_every;
    ShrDateTime minimum_moment;
    ShrDateTime maximum_moment;
};

struct FN_GRAPH_DATA {
    int32_t type;
    bool render_3d;
    FN_COLOR shade_color;
    int32_t overlap_percent;
    int32_t spacing;
    int32_t elevation;
    int32_t rotation;
    int32_t perspective;
    int32_t depth;
    FN_GRAPH_AXIS series;
    FN_GRAPH_AXIS category;
    FN_GRAPH_AXIS values;
    int32_t legend;
    FN_DISPATTR title_text;
    FN_DISPATTR legend_text;
    FN_DISPATTR pie_text;
    bool focus_rectangle;
    enums::grsorttype series_sort;
    enums::grsorttype category_sort;
    int32_t plot_null_data;
};

// The objects in a graph's fields, whose own fields belong to its definition.
enum FN_GRAPH_PART : uint32_t {
    FN_GRAPH_TITLE,
    FN_GRAPH_LEGEND,
    FN_GRAPH_SERIES,
    FN_GRAPH_SERIES_TEXT,
    FN_GRAPH_SERIES_LABEL,
    FN_GRAPH_CATEGORY,
    FN_GRAPH_CATEGORY_TEXT,
    FN_GRAPH_CATEGORY_LABEL,
    FN_GRAPH_VALUES,
    FN_GRAPH_VALUES_TEXT,
    FN_GRAPH_VALUES_LABEL,
    FN_GRAPH_PIE,
    FN_GRAPH_PART_COUNT
};

struct FN_GRAPH_PARTS {
    std::array<WeakHolder, FN_GRAPH_PART_COUNT> objects;
};

// Each takes the fields of such an object, and gives an empty record where there is none.
KX_API FN_DISPATTR FN_FieldGetDispAttr(const FN_FIELDS& attributes);
KX_API FN_GRAPH_AXIS FN_FieldGetGraphAxis(const FN_FIELDS& axis);
