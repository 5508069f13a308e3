// The script functions that set and tell the looks of series and items. Most serve both.
#include "rbe/graphs/rbe_graph_call.h"

using namespace rbe;

namespace {

// The thickest line that set_by_type takes, itself included; 1 is the thinnest.
constexpr int32_t THICKEST = 100;

// --- Telling -----------------------------------------------------------------------------------------------

template <class At>
std::optional<Look> look_at(const Graph& graph, At at) {
    // look() needs a series that exists, and for a missing item it would tell the look of the
    // series, so both are checked here. Both branches are compiled for either At, which is why
    // SeriesAt has an item too: the constant 0, which has nothing of its own.
    const bool exists = std::same_as<At, ItemAt> ? graph.data.item(at.series, at.item) != nullptr
                                                 : graph.data.series(at.series) != nullptr;
    return exists ? std::optional(graph.look(at.series, at.item)) : std::nullopt;
}

// MEMBER picks a field of Look. The script gets what is in effect, with the gaps filled in, and
// can't tell it from a setting of its own.
template <class At, auto MEMBER>
int16_t tell(const Graph& graph, At at, FnRef variable) {
    const std::optional<Look> look = look_at(graph, at);
    return outcome(look && variable.set(*look.*MEMBER));
}

template <class At>
int16_t tell_line(const Graph& graph, At at, FnRef style, std::optional<FnRef> thickness) {
    const std::optional<Look> look = look_at(graph, at);
    // The thickness is set only if the style could be, and a script that leaves it out gets the
    // style alone.
    return outcome(look && style.set(look->line) && (!thickness || thickness->set(look->thickness)));
}

template <class At>
int16_t tell_color(const Graph& graph, At at, enums::graphcolorkind kind, FnRef variable) {
    const std::optional<Look> look = look_at(graph, at);
    const auto index = static_cast<size_t>(kind);
    // The kind is used as an index into the three colours. Any kind outside 0 to 2 fails, a
    // negative one too, since it becomes a huge size_t.
    return outcome(look && index < look->colors.size() &&
                   variable.set(static_cast<int32_t>(look->colors[index])));
}

int16_t tell_overlay(const Graph& graph, int32_t number, FnRef variable) {
    // Overlaying is kept in the Series itself and not in its Style, so it doesn't go through
    // look_at.
    const Series* series = graph.data.series(number);
    return outcome(series && variable.set(series->is_overlay));
}

// --- Setting -----------------------------------------------------------------------------------------------

// A change that answers false has changed nothing.
int16_t restyle(Graph& graph, SeriesAt at, auto change) {
    Series* series = graph.data.series(at.series);
    return outcome(series && change(series->style));
}

int16_t restyle(Graph& graph, ItemAt at, auto change) {
    Datum* datum = graph.data.item(at.series, at.item);
    // The change is made to a copy, which then replaces the item's style. Styles are held by
    // shared pointers, so changing one in place would also change it for any copied data that hold
    // the same pointer. An item without a style starts from an empty one, and a refused change
    // leaves it without.
    Style style = datum && datum->style ? *datum->style : Style{};
    if (!datum || !change(style))
        return RB_FAILED;
    datum->style = std::make_shared<Style>(style);
    return 1;
}

// The type of the first argument tells what is set.
bool set_by_type(Style& style, FnValue what, std::optional<int32_t> number) {
    if (what.type() == type_id(enums::fillpattern{})) {
        style.pattern = what.as<enums::fillpattern>();
    } else if (what.type() == type_id(enums::graphsymboltype{})) {
        // A line style with a thickness of 101 passes this test by, matches nothing below and ends
        // in false, so neither the line nor the thickness changes.
        style.symbol = what.as<enums::graphsymboltype>();
    } else if (what.type() == type_id(enums::linestyle{}) &&
               (!number || (number >= 1 && number <= THICKEST))) {
        style.line = what.as<enums::linestyle>();
        if (number)
            style.thickness = *number;
    } else if (const auto kind = static_cast<size_t>(what.as<enums::graphcolorkind>());
               what.type() == type_id(enums::graphcolorkind{}) && kind < style.colors.size()) {
        // A colour without a number is emptied, so that look() fills it in again.
        style.colors[kind] = number;
    } else {
        return false;
    }
    return true;
}

template <class At>
int16_t set_style(Graph& graph, At at, FnValue what, std::optional<int32_t> number) {
    // A boolean is about the whole series. With an ItemAt it still changes the item's series, and
    // the item number isn't looked at.
    if (Series* series = graph.data.series(at.series); series && what.type() == OB_BOOL) {
        series->is_overlay = what.as<bool>();
        return 1;
    }
    return restyle(graph, at, [&](Style& style) { return set_by_type(style, what, number); });
}

template <class At, auto MEMBER>
int16_t set_percent(Graph& graph, At at, int32_t percent) {
    if (percent < 0 || percent > 100)
        return RB_FAILED;
    // The assignment gives back the optional that was just filled, so has_value() is true and the
    // change counts as made.
    return restyle(graph, at, [&](Style& style) { return (style.*MEMBER = percent).has_value(); });
}

template <class At>
int16_t set_labelling(Graph& graph, At at, bool labelled) {
    return restyle(graph, at, [&](Style& style) { return (style.labelled = labelled).has_value(); });
}

int16_t reset_colors(Graph& graph, ItemAt at) {
    // Only the three colours are emptied. The pattern, symbol, line and other settings of the item
    // stay.
    return restyle(graph, at, [](Style& style) {
        style.colors = {};
        return true;
    });
}

} // namespace

// SeriesAt reads one script argument and ItemAt two, so the template argument also sets where the
// following arguments begin.
RBE_GRAPH_FUNCTION(DataStyleColor, tell_color<ItemAt>)
RBE_GRAPH_FUNCTION(DataStyleFillPat, tell<ItemAt, &Look::pattern>)
RBE_GRAPH_FUNCTION(DataStyleLine, tell_line<ItemAt>)
RBE_GRAPH_FUNCTION(DataStyleSymType, tell<ItemAt, &Look::symbol>)
RBE_GRAPH_FUNCTION(GetDataLabelling, tell<ItemAt, &Look::labelled>)
RBE_GRAPH_FUNCTION(GetDataPieExplode, tell<ItemAt, &Look::offset>)
RBE_GRAPH_FUNCTION(GetDataTransparency, tell<ItemAt, &Look::transparency>)
RBE_GRAPH_FUNCTION(ResetDataColors, reset_colors)
RBE_GRAPH_FUNCTION(SetDataLabelling, set_labelling<ItemAt>)
RBE_GRAPH_FUNCTION(SetDataPieExplode, set_percent<ItemAt, &Style::offset>)
RBE_GRAPH_FUNCTION(SetDataStyle, set_style<ItemAt>)
RBE_GRAPH_FUNCTION(SetDataTransparency, set_percent<ItemAt, &Style::transparency>)

RBE_GRAPH_FUNCTION(SeriesStyleBool, tell_overlay)
RBE_GRAPH_FUNCTION(SeriesStyleColor, tell_color<SeriesAt>)
RBE_GRAPH_FUNCTION(SeriesStyleFillPat, tell<SeriesAt, &Look::pattern>)
RBE_GRAPH_FUNCTION(SeriesStyleLine, tell_line<SeriesAt>)
RBE_GRAPH_FUNCTION(SeriesStyleSymType, tell<SeriesAt, &Look::symbol>)
RBE_GRAPH_FUNCTION(GetSeriesLabelling, tell<SeriesAt, &Look::labelled>)
RBE_GRAPH_FUNCTION(GetSeriesTransparency, tell<SeriesAt, &Look::transparency>)
RBE_GRAPH_FUNCTION(SetSeriesLabelling, set_labelling<SeriesAt>)
RBE_GRAPH_FUNCTION(SetSeriesStyle, set_style<SeriesAt>)
RBE_GRAPH_FUNCTION(SetSeriesTransparency, set_percent<SeriesAt, &Style::transparency>)
