// The script functions that change and read the series, categories and items of a graph.
#include "rbe/graphs/rbe_graph_call.h"
#include "rbe/object/rbe_items.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

using namespace rbe;

namespace {

using Data = FnNullable<FnValue>; // An item may be null.
using Category = std::optional<FnValue>;

// An argument that value_of can't turn into a value becomes the empty Value, the same one that
// insert_data and modify_data use for a category left out.
Value given(FnValue argument) {
    const std::optional<Value> value = value_of(argument);
    if (!value)
        return {};
    return *value;
}

// --- Series ------------------------------------------------------------------------------------------------

int16_t add_series(Graph& graph, FnText name) {
    return number_or_failure(graph.data.add_series(name));
}

int16_t insert_series(Graph& graph, FnText name, int32_t before) {
    return number_or_failure(graph.data.insert_series(name, before));
}

int16_t delete_series(Graph& graph, FnText name) {
    // find_series tells 0 for a name that isn't there, and that 0 goes straight on, so the
    // deletion and not the lookup decides the result.
    return outcome(graph.data.delete_series(graph.data.find_series(name)));
}

// Taking the graph as const matters: graph_call then leaves the window alone, so asking causes no
// repaint.
int16_t find_series(const Graph& graph, FnText name) {
    return number_or_failure(graph.data.find_series(name));
}

int16_t series_count(const Graph& graph) {
    return graph.data.series_count();
}

Text series_name(const Graph& graph, int32_t number) {
    const Series* series = graph.data.series(number);
    // A number without a series gives the empty text, which a series with an empty name gives too.
    return series ? series->name : u"";
}

// --- Categories --------------------------------------------------------------------------------------------

int16_t add_category(Graph& graph, FnValue category) {
    return number_or_failure(graph.data.add_category(given(category)));
}

int16_t insert_category(Graph& graph, FnValue category, int32_t before) {
    return number_or_failure(graph.data.insert_category(given(category), before));
}

int16_t delete_category(Graph& graph, FnValue category) {
    return outcome(graph.data.delete_category(graph.data.find_category(given(category))));
}

int16_t find_category(const Graph& graph, FnValue category) {
    return number_or_failure(graph.data.find_category(given(category)));
}

int16_t category_count(const Graph& graph) {
    return graph.data.category_count();
}

Text category_name(const Graph& graph, int32_t number) {
    // Categories count from 1. The range is checked first, so with 4 categories the numbers 0 and
    // 5 give an empty text and category() isn't asked.
    return number >= 1 && number <= graph.data.category_count() ? to_text(graph.data.category(number)) : u"";
}

// --- Items -------------------------------------------------------------------------------------------------

int32_t add_data(Graph& graph, int32_t series, Data data, Category category) {
    // With a category the value goes to that category's place in the series, through put. Without
    // one it is added to the series as a datum that has a value and no category of its own.
    return number_or_failure(category ? graph.put(series, given(data.value), given(*category))
                                      : graph.data.add_item(series, {given(data.value)}));
}

// A category that is new comes in at that place, in all series.
int32_t insert_data(Graph& graph, ItemAt at, Data data, Category argument) {
    const Value category = argument ? given(*argument) : Value();
    // Here the item alone goes in before at.item, and nothing happens to the shared categories. In
    // a point graph 2.5 takes this way and is kept in the datum, while the text "Q1" goes on to
    // the lines below.
    if (!argument || graph.is_own_category(category))
        return number_or_failure(graph.data.insert_item(at.series, at.item, {given(data.value), category}));
    // The series is checked before the category goes in. Otherwise a wrong series number would
    // fail and still leave a new category behind in all the other series.
    const int32_t item = graph.data.series(at.series) ? graph.data.insert_category(category, at.item) : 0;
    return number_or_failure(graph.data.set_item(at.series, item, given(data.value)));
}

// Gives an item a new value and, if asked, a new category. A shared category belongs to the place
// and not to the item: modifying item 3 with "May" renames category 3 for every series.
int16_t modify_data(Graph& graph, ItemAt at, Data data, Category argument) {
    const Value category = argument ? given(*argument) : Value();
    Datum* datum = graph.data.item(at.series, at.item);
    // A category left out is null here, which is_own_category refuses, so the item then keeps
    // whatever category it has.
    if (datum && graph.is_own_category(category))
        datum->own_category = category;
    else if (!datum || (argument && !graph.data.rename_category(at.item, category)))
        return RB_FAILED;
    // The value is written last, so a rename that is refused leaves the item as it was.
    datum->value = given(data.value);
    return 1;
}

int16_t delete_data(Graph& graph, ItemAt at) {
    return outcome(graph.data.delete_item(at.series, at.item));
}

int32_t data_count(const Graph& graph, int32_t number) {
    const Series* series = graph.data.series(number);
    // A series without items gives 0, and only a missing series gives -1.
    return series ? static_cast<int32_t>(series->items.size()) : RB_FAILED;
}

using Which = std::optional<enums::graphvaluekind>;

// Two kinds of nothing are kept apart: no result means that there is no such item, while a null
// Value inside the result is an item that holds null. If no kind is given, the value is meant.
std::optional<Value> value_at(const Graph& graph, ItemAt at, Which which) {
    const Datum* datum = graph.data.item(at.series, at.item);
    if (!datum)
        return std::nullopt;
    return which == enums::graphvaluekind::graphcategoryvalue ? graph.data.category_of(at.series, at.item)
                                                              : datum->value;
}

std::optional<double> get_data(const Graph& graph, ItemAt at, Which which) {
    const std::optional<Value> value = value_at(graph, at, which);
    // A missing item gives -1. An item whose value can't be plotted gives an empty result instead,
    // since plotted() then has no number.
    return value ? plotted(*value) : RB_FAILED;
}

// Converts the value and stores it in the script's variable. Held has to be the alternative that
// convert() yields for that type, or std::get throws; Script is what the variable takes.
template <class Script, class Held>
bool hand_over_as(FnRef variable, const Value& value, RbType type) {
    const std::optional<Value> converted = convert(value, type);
    // A failed conversion answers false and leaves the variable untouched. A null that converts is
    // stored as a null of the type Script, and that is a success.
    if (!converted || is_null(*converted))
        return converted && variable.set(Script{}, true);
    if constexpr (std::same_as<Held, ShrDateTime>)
        return variable.set(Script{unmarked(std::get<Held>(*converted))});
    else
        return variable.set(std::get<Held>(*converted));
}

int16_t get_data_value(const Graph& graph, ItemAt at, FnRef variable, Which which) {
    const std::optional<Value> value = value_at(graph, at, which);
    if (!value)
        return RB_FAILED;
    // The type of the script's variable chooses the conversion, not the type of the stored value:
    // a number read into a string variable arrives as text. Types that aren't listed are handed a
    // double.
    switch (variable.value().type()) {
    case OB_STRING: return outcome(hand_over_as<Text, Text>(variable, *value, RbType::String));
    case OB_DATE: return outcome(hand_over_as<FnDate, ShrDateTime>(variable, *value, RbType::Date));
    case OB_TIME: return outcome(hand_over_as<FnTime, ShrDateTime>(variable, *value, RbType::Time));
    case OB_DATETIME:
        return outcome(hand_over_as<FnDateTime, ShrDateTime>(variable, *value, RbType::DateTime));
    default: return outcome(hand_over_as<double, double>(variable, *value, RbType::Number));
    }
}

// --- The whole ---------------------------------------------------------------------------------------------

int16_t reset(Graph& graph, enums::graphresettype what) {
    // Only the data are emptied. The description, with the type of the graph and its settings,
    // stays in all three cases.
    switch (what) {
    case enums::graphresettype::resetwholegraph: graph.data = {}; return 1;
    case enums::graphresettype::resetgraphseries: graph.data.delete_all_series(); return 1;
    case enums::graphresettype::resetgraphdata: graph.data.delete_all_items(); return 1;
    default: return RB_FAILED;
    }
}

enums::graphobjecttype object_at_pointer(const Graph& graph, FnRef series, FnRef item) {
    // The pointer is told in screen coordinates, but part_at wants them as the graph's window
    // counts them.
    const Part part = graph.part_at(ws_screen_to_client(graph.description.window, ws_pointer_position()));
    // Both variables are set even if nothing lies there; a Part starts with 0 for the series and
    // the item, so no old numbers stay in them.
    series.set(static_cast<int16_t>(part.series));
    item.set(part.item);
    return part.kind;
}

} // namespace

// Each line exports one script function. The parameters of its body decide which arguments are
// read and in what order, and a body that takes Graph& rather than const Graph& makes graph_call
// invalidate the graph's place.
RBE_GRAPH_FUNCTION(AddSeries, add_series)
RBE_GRAPH_FUNCTION(InsertSeries, insert_series)
RBE_GRAPH_FUNCTION(DeleteSeries, delete_series)
RBE_GRAPH_FUNCTION(FindSeries, find_series)
RBE_GRAPH_FUNCTION(SeriesCount, series_count)
RBE_GRAPH_FUNCTION(SeriesName, series_name)
RBE_GRAPH_FUNCTION(AddCategory, add_category)
RBE_GRAPH_FUNCTION(InsertCategory, insert_category)
RBE_GRAPH_FUNCTION(DeleteCategory, delete_category)
RBE_GRAPH_FUNCTION(FindCategory, find_category)
RBE_GRAPH_FUNCTION(CategoryCount, category_count)
RBE_GRAPH_FUNCTION(CategoryName, category_name)
RBE_GRAPH_FUNCTION(AddData, add_data)
RBE_GRAPH_FUNCTION(InsertData, insert_data)
RBE_GRAPH_FUNCTION(ModifyData, modify_data)
RBE_GRAPH_FUNCTION(DeleteData, delete_data)
RBE_GRAPH_FUNCTION(DataCount, data_count)
RBE_GRAPH_FUNCTION(GetData, get_data)
RBE_GRAPH_FUNCTION(GetDataValue, get_data_value)
RBE_GRAPH_FUNCTION(Reset, reset)
RBE_GRAPH_FUNCTION(ObjectAtPointer, object_at_pointer)
