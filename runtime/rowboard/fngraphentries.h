// The entries by which the row engine serves graph controls. They are found by their names.
#pragma once

#include "host/descriptors/fngraphdata.h"

using BGR_HANDLE = OsHandle; // 0 is none, and with a dead one an entry does nothing.

// The engine keeps a copy, with its texts.
struct BGR_DESCRIPTION {
    WsWindow window;
    WsSize size;
    std::u16string title;
    WsColor text_color;
    FN_COLOR back_color;    // It is mapped, unless it is transparent.
    bool automatic_spacing; // The spacing is then 0.
    FN_GRAPH_DATA data;     // Its type is that of FN_OwnerGraphType.
};

constexpr int16_t BGR_AUTOMATIC_SPACING = -1;

enum class BGR_AXIS { Series, Category, Values };
enum class BGR_TEXT {
    Title = 1,
    SeriesLabel,
    CategoryLabel,
    ValuesLabel,
    Series,
    Category,
    Values,
    Legend,
    Pie
};

// A window that has a graph keeps it with its data, and only the description changes.
KX_API BGR_HANDLE BGR_ReCreateGraph(COB_THIS* ctx, const BGR_DESCRIPTION* description);

// All the others, each with what it takes after the handle.
// clang-format off
#define BGR_FOR_EACH_ENTRY(X) \
    X(DestroyGraph) \
    X(ShowGraph, WsDc dc, int32_t x, int32_t y, int32_t width, int32_t height) \
    X(SetAxisValues, BGR_AXIS which, const FN_GRAPH_AXIS& axis) \
    X(SetBkColor, FN_COLOR color) \
    X(SetCategorySort, enums::grsorttype sort) \
    X(SetColor, WsColor color) \
    X(SetDepth, int32_t depth) \
    X(SetDisplayAttributes, BGR_TEXT which, const FN_DISPATTR& attributes) \
    X(SetElevation, int32_t elevation) \
    X(SetGap, int16_t percent) \
    X(SetGraphType, int32_t type) \
    X(SetLegend, int32_t legend) \
    X(SetNew3DRendering, bool on) \
    X(SetNullDataPlotOption, int32_t option) \
    X(SetOverlap, int16_t percent) \
    X(SetPerspective, int32_t perspective) \
    X(SetRotation, int32_t rotation) \
    X(SetSeriesSort, enums::grsorttype sort) \
    X(SetShadeColor, WsColor color) \
    X(SetTitle, const std::u16string& title) \
    X(SetTransparency, int32_t percent)
// clang-format on

#define BGR_ENTRY(name, ...) KX_API void BGR_##name(BGR_HANDLE graph __VA_OPT__(, ) __VA_ARGS__);
BGR_FOR_EACH_ENTRY(BGR_ENTRY)
#undef BGR_ENTRY

// Their addresses, of which any may be null.
struct BGR_ENTRIES {
#define BGR_ENTRY(name, ...) decltype(&BGR_##name) name;
    BGR_ENTRY(ReCreateGraph)
    BGR_FOR_EACH_ENTRY(BGR_ENTRY)
#undef BGR_ENTRY
};
