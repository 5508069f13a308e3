// How the script functions of graphs are written. The body is as for fn_call, and gets the graph first: that
// of the control, or of a Rowboard or DataStore the chart that the first argument names. A body that takes it
// as one to be changed has it shown anew. Without a graph the result is -1, or an empty text.
#pragma once

#include "engine/calls/fncall.h"
#include "host/windows/fngraphaccess.h"
#include "rbe/graphs/rbe_chart.h"
#include "rbe/graphs/rbe_graph.h"
#include "rbe/rbe_operations.h"
#include "rowboard/fnrowboard.h"
#include "ws/ws_paint.h"

namespace rbe {

// `SeriesAt` stands for the arguments that tell a series, `ItemAt` for those that tell an item of one.
struct SeriesAt {
    static constexpr int32_t item = 0;
    int32_t series;
};
struct ItemAt {
    int32_t series, item;
};

template <class T>
T next_graph_argument(FnArguments& arguments) {
    if constexpr (std::same_as<T, SeriesAt>)
        return {arguments.next<int32_t>()};
    else if constexpr (std::same_as<T, ItemAt>)
        return {arguments.next<int32_t>(), arguments.next<int32_t>()};
    else
        return arguments.next<T>();
}

template <class Result>
Result without_graph() {
    if constexpr (std::same_as<Result, Text> || std::is_enum_v<Result>)
        return {};
    else
        return Result(RB_FAILED);
}

// All arguments are read before the graph is fetched, since that may run scripts.
template <class Result, class Subject, class... Parameters>
uint32_t graph_call(COB_THIS* ctx, Result (*body)(Subject&, Parameters...)) {
    Result result = without_graph<Result>();
    const BGR_HANDLE control = GR_GetPGraph(ctx, ctx->curr_instance);
    const bool has_charts = GR_IsRowboard(ctx, ctx->curr_instance);
    const Hold object(has_charts ? Object::of(FN_RowboardEngineObject(ctx, ctx->curr_instance)) : nullptr);
    if (!control && !object)
        return fn_return(ctx, result);

    FnArguments arguments(ctx);
    const RbColumn chart = object ? object->definition().number_of(arguments.next<FnText>()) : 0;
    const std::tuple<Parameters...> values{next_graph_argument<Parameters>(arguments)...};
    if (arguments.met_null())
        return fn_return(ctx, result, true);
    guarded([&] {
        const GraphPtr graph = object ? graph_of_chart(*object, chart) : graph_of_control(control);
        if (!graph)
            return;
        if (!std::is_const_v<Subject>)
            ws_invalidate(graph->description.window, graph->place);
        result = std::apply([&](const auto&... all) { return body(*graph, all...); }, values);
    });
    return fn_return(ctx, result);
}

// What scripts get for a number that is 0 when there is none.
constexpr int32_t number_or_failure(int32_t number) {
    return number ? number : RB_FAILED;
}

} // namespace rbe

#define RBE_GRAPH_FUNCTION(name, ...)                                                                        \
    KX_API uint32_t fngr##name(COB_THIS* ctx, uint32_t) {                                                    \
        return rbe::graph_call(ctx, __VA_ARGS__);                                                            \
    }
