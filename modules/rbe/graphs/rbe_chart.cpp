/*
 * Turns an object's rows into the graph of one of its chart items, and draws it. graph_of_chart is
 * the way in: it sends the GraphCreate event, refills the kept graph when the object's stamp has
 * changed, and then sets its window and place. For a refill, a Filler sorts the rows into groups
 * by series and item and works out one value for each group. Scripts may run in the event and in
 * the expressions, so a new graph replaces the old one only if the stamp held until the last row.
 */
#include "rbe/graphs/rbe_chart.h"

#include "rbe/definition/rbe_expression.h"
#include "rbe/graphs/rbe_graph.h"
#include "rbe/grid/rbe_grid.h"
#include "rbe/object/rbe_items.h"

namespace rbe {
namespace {

// The pointer stays the same when the graph is refilled, so whoever holds it sees the new
// contents. The stamp is that of the last try, even if it gave up.
struct Chart {
    GraphPtr graph = std::make_shared<Graph>();
    std::optional<Object::Stamp> filled;
};

// A map keeps its elements in place, so graph_of_chart can hold on to its Chart while a script has
// another one added.
struct Charts {
    std::map<RbColumn, Chart> all;
    std::optional<Object::Stamp> announced;
    bool is_announcing = false;
};

// The field or formula that is the whole expression, or 0.
RbColumn item_of(const Expression& expression) {
    return expression && expression.tree->kind == Node::Item ? expression.tree->number : 0;
}

// Node::Sum and the kinds after it count as totals, so the order of that enumeration matters here.
// The expression must not be empty.
bool has_total(const Expression& expression) {
    bool found = false;
    walk(*expression.tree, [&](const Node& node) { found |= node.kind >= Node::Sum; });
    return found;
}

// Reads the rows into a graph. A global function may change them, and then it gives up.
class Filler {
public:
    Filler(Object& object, const Definition& definition, const Item& chart)
        : object_(object), stamp_(object.stamp()), definition_(definition), chart_(chart),
          is_total_(has_total(chart.value)) {}

    bool fill(Graph& graph) {
        std::map<std::pair<int32_t, int32_t>, std::vector<int32_t>> groups; // rows, by series and item
        std::map<std::pair<int32_t, double>, int32_t> points;               // items, by series and place
        // The stamp is tested before the rows are touched, since the expressions of the row before
        // may have changed them.
        for (int32_t row = 1; is_current() && object_.rows().has(row); ++row) {
            const Value category = named_value(chart_.category, row);
            if (is_null(category))
                continue;
            const Text name = chart_.series ? to_text(named_value(chart_.series, row)) : chart_.title;
            const int32_t series = graph.data.add_series(name);
            const bool is_shared = is_total_ && graph.is_own_category(category);
            int32_t fresh = 0;
            // With a total, rows at the same place share an item where items have categories of
            // their own. For places 1, 1 and 2, the second row finds the item of the first, which
            // makes groups of two rows and one. Otherwise fresh is 0, and put is asked for each
            // row.
            int32_t& item = is_shared ? points[{series, plotted(category).value_or(0)}] : fresh;
            // The item starts without a value, because a total can be worked out only when all
            // rows of its group are known.
            item = item ? item : graph.put(series, {}, category);
            if (item)
                groups[{series, item}].push_back(row);
        }
        for (const auto& [place, rows] : groups)
            graph.data.set_item(place.first, place.second, value_of(rows));
        return is_current();
    }

private:
    bool is_current() const { return object_.stamp() == stamp_; }

    Value evaluated(const Expression& expression, const Scope& scope) {
        // After a change nothing more is evaluated, and a failed evaluation counts as null.
        return is_current() ? evaluate(object_, expression, scope).value_or(Value()) : Value();
    }

    // A field with choices is known by their texts.
    Value named_value(const Expression& expression, int32_t row) {
        const Value value = evaluated(expression, {row});
        const RbColumn number = item_of(expression);
        // This holds only for an expression that is nothing but the item. A formula around it
        // gives its plain value.
        const bool is_choice = number && !is_null(value) && definition_.item(number).has_choices();
        return is_choice ? shown_text(object_, number, value) : value;
    }

    // Without a total in the expression, the values of several rows are added up.
    Value value_of(std::span<const int32_t> rows) {
        if (is_total_ || rows.size() == 1)
            return evaluated(chart_.value, {.row = rows.front(), .rows = rows});
        // It stays empty until a number comes, so a group without any gives null and not 0. The
        // values 3, one that can't be plotted, and 4 give 7.
        std::optional<double> sum;
        for (const int32_t row : rows) {
            if (const std::optional<double> number = plotted(evaluated(chart_.value, {row})))
                sum = sum.value_or(0) + *number;
        }
        return sum ? Value(*sum) : Value();
    }

    Object& object_;
    const Object::Stamp stamp_;
    const Definition& definition_;
    const Item& chart_;
    const bool is_total_;
};

BGR_DESCRIPTION describe(const Definition& definition, const Item& chart) {
    using enum enums::graphtype;
    using enum enums::linestyle;
    // The chart type is the index, so the order must be that of ChartType.
    constexpr enums::graphtype TYPES[] = {graphcolumn, graphline, graphpie, graphpoints};
    BGR_DESCRIPTION description = {};
    description.title = chart.title == chart.name ? u"" : chart.title;
    description.text_color = ws_color(COLOR_WINDOWTEXT);
    description.back_color = ws_color(COLOR_WINDOW);
    description.automatic_spacing = true;
    FN_GRAPH_DATA& data = description.data;
    data.type = static_cast<int32_t>(TYPES[static_cast<size_t>(chart.chart)]);
    data.legend = chart.series || chart.chart == ChartType::Pie;
    for (FN_GRAPH_AXIS* axis : {&data.category, &data.values})
        axis->frame = axis->secondary_line = axis->drop_lines = transparent;
    data.category.major_grid_line = chart.chart == ChartType::Points ? continuous : transparent;
    data.values.primary_line = transparent;
    if (const RbColumn number = item_of(chart.category))
        data.category.text.format = definition.item(number).shown;
    return description;
}

// Texts are shown in the order of the rows, and all else ascending.
void refill(Object& object, RbColumn number, Graph& graph) {
    // The Filler refers to the definition and the item, so the definition is held here in case a
    // script replaces it.
    const DefinitionPtr definition = object.kept_definition();
    Graph made;
    // The type has to be known before the rows come, as put treats items by the kind of graph.
    made.description = describe(*definition, definition->item(number));
    if (!Filler(object, *definition, definition->item(number)).fill(made))
        return;
    if (type_of(made.data.category(1)) != RbType::String)
        made.description.data.category_sort = enums::grsorttype::ascending;
    // The styles have to be taken before the old graph is overwritten.
    made.data.take_styles_from(std::move(graph.data));
    graph = std::move(made);
}

// What the event's script does to the rows doesn't bring it again.
void announce(Object& object, Charts& charts) {
    // The first test stops the event from coming again when its own script asks for a graph.
    if (charts.is_announcing || charts.announced == object.stamp())
        return;
    charts.is_announcing = true;
    object.notify(RbEvent::GraphCreate);
    charts.is_announcing = false;
    charts.announced = object.stamp();
}

} // namespace

GraphPtr graph_of_chart(Object& object, RbColumn number) {
    constexpr WsSize UNSEEN_SIZE = {640, 400};
    if (!object.definition().has(number) || object.definition().item(number).kind != ItemKind::Chart)
        return nullptr;
    Charts& charts = object.state<Charts>();
    announce(object, charts);
    Chart& chart = charts.all[number];
    // The new stamp is stored before the refill, so a script that asks for this chart meanwhile
    // doesn't start another one for the same rows.
    if (object.alive() && std::exchange(chart.filled, object.stamp()) != object.stamp())
        refill(object, number, *chart.graph);
    if (!object.alive())
        return nullptr;
    const Grid* grid = Grid::of(object);
    // These are set on each call, because a refill replaces the whole graph and the grid may have
    // changed without a new stamp.
    chart.graph->culture = object.culture;
    chart.graph->description.window = grid ? object.window : 0;
    chart.graph->place = grid ? grid->chart_rect(number) : WsRect::of(UNSEEN_SIZE);
    return chart.graph;
}

// The rectangle comes from the caller and not from the graph's place, so the same graph can be
// drawn on paper and on the screen.
void draw_chart(Object& object, RbColumn chart, const WsPainter& painter, const WsRect& rect) {
    if (const GraphPtr graph = graph_of_chart(object, chart))
        graph->draw(painter.dc(), rect);
}

} // namespace rbe
