// The entries of the graph control. A graph is known by its window, whose number is its handle.
#include "host/procedures/fntranslucent.h"
#include "rbe/graphs/rbe_graph.h"
#include "rbe/rbe_operations.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_position.h"

#include <mutex>

namespace rbe {
namespace {

// The lock is for the list alone: a graph is used on its session's thread only.
struct Controls {
    std::mutex lock;
    // The list shares its graphs, so one that is erased lives on until its last user lets go of
    // it.
    std::map<WsWindow, GraphPtr> graphs;
} controls;

// What shows through a transparent or translucent graph is fetched for every painting.
void show(const Graph& graph, WsDc dc, const WsRect& rect) {
    // Neither a transparent background nor a translucent graph covers all that was there, so the
    // backdrop must be painted before the graph.
    if (graph.transparency > 0 || FN_IsTransparent(graph.description.back_color))
        FN_PaintBackdrop(graph.description.window, dc);
    if (graph.transparency <= 0)
        return graph.draw(dc, rect);
    const WsOffscreen front(rect.size(), dc);
    const WsRect whole = WsRect::of(rect.size());
    // The offscreen picture starts as a copy of what is below. A graph with a transparent
    // background leaves pixels untouched, and without the copy the blend would bring in whatever
    // the bitmap held.
    ws_copy_bits(front.dc(), whole, dc, rect.origin());
    graph.draw(front.dc(), whole);
    ws_blend_bits(dc, rect, front.dc(), whole, FN_Opacity(graph.transparency));
}

// All but the series and category axes are taken for the values axis.
FN_GRAPH_AXIS& axis_of(FN_GRAPH_DATA& data, BGR_AXIS which) {
    return which == BGR_AXIS::Series     ? data.series
           : which == BGR_AXIS::Category ? data.category
                                         : data.values;
}

FN_DISPATTR& attributes_of(FN_GRAPH_DATA& data, BGR_TEXT which) {
    switch (which) {
    case BGR_TEXT::SeriesLabel: return data.series.label_text;
    case BGR_TEXT::CategoryLabel: return data.category.label_text;
    case BGR_TEXT::ValuesLabel: return data.values.label_text;
    case BGR_TEXT::Series: return data.series.text;
    case BGR_TEXT::Category: return data.category.text;
    case BGR_TEXT::Values: return data.values.text;
    case BGR_TEXT::Legend: return data.legend_text;
    case BGR_TEXT::Pie: return data.pie_text;
    // Other values than those above mean the title.
    default: return data.title_text;
    }
}

// An unknown handle is ignored. The lock is already free when the work runs, and the pointer keeps
// the graph alive even if the work destroys its control.
void with_graph(BGR_HANDLE handle, auto work) {
    if (const GraphPtr graph = graph_of_control(handle))
        guarded([&] { work(*graph); });
}

} // namespace

GraphPtr graph_of_control(BGR_HANDLE handle) {
    // The window is asked before the lock is taken, so that no other thread waits for that call.
    // Each lookup refreshes the place, which Graph::part_at needs to find what is under a point.
    const WsRect place = ws_client_rect(handle);
    const std::lock_guard locked(controls.lock);
    const auto found = controls.graphs.find(handle);
    if (found == controls.graphs.end())
        return nullptr;
    found->second->place = place;
    return found->second;
}

} // namespace rbe

using namespace rbe;

BGR_HANDLE BGR_ReCreateGraph(COB_THIS*, const BGR_DESCRIPTION* description) {
    BGR_HANDLE handle = 0;
    guarded([&] {
        // graph_of_control takes the lock itself, and the mutex can't be locked twice by one
        // thread, so the lock below comes only after it.
        const GraphPtr known = graph_of_control(description->window);
        const GraphPtr graph = known ? known : std::make_shared<Graph>();
        // A known graph keeps its data and its transparency, but the setters' changes to the
        // description are replaced.
        graph->description = *description;
        const std::lock_guard locked(controls.lock);
        // Without a window the graph isn't listed, and the handle stays 0. For a known window,
        // try_emplace leaves the entry alone and just gives back its key.
        if (description->window)
            handle = controls.graphs.try_emplace(description->window, graph).first->first;
    });
    return handle;
}

// Only the list's share goes. A graph that is being used is freed when that use ends.
void BGR_DestroyGraph(BGR_HANDLE handle) {
    const std::lock_guard locked(controls.lock);
    controls.graphs.erase(handle);
}

void BGR_ShowGraph(BGR_HANDLE handle, WsDc dc, int32_t x, int32_t y, int32_t width, int32_t height) {
    // The graph is drawn into the rectangle given, which need not be the place that the lookup has
    // just stored.
    with_graph(handle, [&](const Graph& graph) { show(graph, dc, WsRect::at({x, y}, {width, height})); });
}

void BGR_SetAxisValues(BGR_HANDLE handle, BGR_AXIS which, const FN_GRAPH_AXIS& axis) {
    with_graph(handle, [&](Graph& graph) { axis_of(graph.description.data, which) = axis; });
}

void BGR_SetDisplayAttributes(BGR_HANDLE handle, BGR_TEXT which, const FN_DISPATTR& attributes) {
    with_graph(handle, [&](Graph& graph) { attributes_of(graph.description.data, which) = attributes; });
}

void BGR_SetGap(BGR_HANDLE handle, int16_t percent) {
    with_graph(handle, [&](Graph& graph) {
        // The special value turns automatic spacing on and stores a gap of 0. Any other turns it
        // off and is stored itself, so 50 gives a spacing of 50.
        graph.description.automatic_spacing = percent == BGR_AUTOMATIC_SPACING;
        graph.description.data.spacing = graph.description.automatic_spacing ? 0 : percent;
    });
}

void BGR_SetGraphType(BGR_HANDLE handle, int32_t type) {
    with_graph(handle, [&](Graph& graph) {
        // The type is stored first, because the test below is about the new one.
        graph.description.data.type = type;
        if (!graph.is(enums::graphtype::graphpoints))
            graph.data.share_places();
    });
}

// The member is a path from the graph, so it may lie deep in the description. The setter stores
// the value and paints nothing: it shows with the next BGR_ShowGraph.
#define BGR_SETTER(name, Type, member)                                                                       \
    void BGR_##name(BGR_HANDLE handle, Type value) {                                                         \
        with_graph(handle, [&](Graph& graph) { graph.member = value; });                                     \
    }

BGR_SETTER(SetBkColor, FN_COLOR, description.back_color)
BGR_SETTER(SetCategorySort, enums::grsorttype, description.data.category_sort)
BGR_SETTER(SetColor, WsColor, description.text_color)
BGR_SETTER(SetDepth, int32_t, description.data.depth)
BGR_SETTER(SetElevation, int32_t, description.data.elevation)
BGR_SETTER(SetLegend, int32_t, description.data.legend)
BGR_SETTER(SetNew3DRendering, bool, description.data.render_3d)
BGR_SETTER(SetNullDataPlotOption, int32_t, description.data.plot_null_data)
BGR_SETTER(SetOverlap, int16_t, description.data.overlap_percent)
BGR_SETTER(SetPerspective, int32_t, description.data.perspective)
BGR_SETTER(SetRotation, int32_t, description.data.rotation)
BGR_SETTER(SetSeriesSort, enums::grsorttype, description.data.series_sort)
BGR_SETTER(SetShadeColor, WsColor, description.data.shade_color)
BGR_SETTER(SetTitle, const std::u16string&, description.title)
BGR_SETTER(SetTransparency, int32_t, transparency)
