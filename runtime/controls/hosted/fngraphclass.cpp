// The class of the graph, whose definition is handed to the row engine.
#include "controls/drawn/fnpainters.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fngraphdata.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "rowboard/fngraph.h"
#include "ws/controls/buttons/ws_button.h"

namespace {

// A graph has no event by which a script could sort it.
enums::grsorttype graph_sort(const FN_FIELDS& in, uint32_t field) {
    const auto sort = in.choice<enums::grsorttype>(field);
    // Only the user-defined order is replaced; other choices pass through unchanged.
    return sort == enums::grsorttype::userdefinedsort ? enums::grsorttype::unsorted : sort;
}

// Gathers the objects behind the graph's nested properties into slots indexed by the FN_GRAPH_
// constants. FN_FieldUpdateGraphAxis and FN_FieldUpdateGraphDispAttr switch on constants of the
// same family, so the slots and those cases must agree.
FN_GRAPH_PARTS graph_parts(const FN_FIELDS& graph) {
    FN_GRAPH_PARTS parts;
    parts.objects[FN_GRAPH_TITLE] = graph.object(fields::graph::titledispattr);
    parts.objects[FN_GRAPH_LEGEND] = graph.object(fields::graph::legenddispattr);
    parts.objects[FN_GRAPH_PIE] = graph.object(fields::graph::piedispattr);
    // Each axis takes three slots in a row: the axis itself, its text attributes and its label
    // attributes. With FN_GRAPH_SERIES as s, the series fills s to s+2, the category s+3 to s+5
    // and the values s+6 to s+8. The constants must keep that order, or an object lands in another
    // part's slot.
    uint32_t part = FN_GRAPH_SERIES;
    for (const uint32_t field : {fields::graph::series, fields::graph::category, fields::graph::values}) {
        const FN_FIELDS axis = graph.fields_of(field);
        parts.objects[part++] = axis.instance;
        parts.objects[part++] = axis.object(fields::graxis::dispattr);
        parts.objects[part++] = axis.object(fields::graxis::labeldispattr);
    }
    return parts;
}

// Fills the descriptor from the graph's fields in one pass: first the window settings and border
// that go into the control itself, then the graph's own settings as FN_GRAPH_DATA, and last the
// objects as FN_GRAPH_PARTS. Nothing is sent to the engine here; apply_graph_setting and the part
// updaters below do that for single changes.
void FN_FieldGetGraph(FN_CTLDATA& ctl) {
    using Class = fields::graph;
    // The window is an owner-drawn button, so Windows leaves its whole face to be drawn by the
    // program.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_OWNERDRAW);
    in.read_common<Class>();
    in.read_border<Class>();
    ctl.text = in.text(Class::title);
    // A graph without a display attribute object for the pie borrows the legend's text settings.
    // Only the settings are borrowed: graph_parts still records a null object in the pie's slot.
    const uint32_t pie = in.object(Class::piedispattr) ? Class::piedispattr : Class::legenddispattr;
    // The whole struct is assigned at once, so filling again leaves no value from the last time.
    // The designators must follow the order in which FN_GRAPH_DATA declares its members, as C++
    // requires.
    FN_ClassData(ctl).get<FN_GRAPH_DATA>() = {
        .type = in.integer(Class::graphtype),
        .render_3d = in.flag(Class::render3d),
        .shade_color = in.color(Class::shadecolor),
        .overlap_percent = in.integer(Class::overlappercent),
        .spacing = in.integer(Class::spacing),
        .elevation = in.integer(Class::elevation),
        .rotation = in.integer(Class::rotation),
        .perspective = in.integer(Class::perspective),
        .depth = in.integer(Class::depth),
        .series = FN_FieldGetGraphAxis(in.fields_of(Class::series)),
        .category = FN_FieldGetGraphAxis(in.fields_of(Class::category)),
        .values = FN_FieldGetGraphAxis(in.fields_of(Class::values)),
        .legend = in.integer(Class::legend),
        .title_text = FN_FieldGetDispAttr(in.fields_of(Class::titledispattr)),
        .legend_text = FN_FieldGetDispAttr(in.fields_of(Class::legenddispattr)),
        .pie_text = FN_FieldGetDispAttr(in.fields_of(pie)),
        .focus_rectangle = in.flag(Class::focusrectangle),
        .series_sort = graph_sort(in, Class::seriessort),
        .category_sort = graph_sort(in, Class::categorysort),
        .plot_null_data = in.integer(Class::plotnulldata),
    };
    FN_ClassData(ctl).get<FN_GRAPH_PARTS>() = graph_parts(in);
}

// Sends one changed property to the engine entry that takes it. The value comes from the
// descriptor and not from the field, so the descriptor must already hold the new value when this
// runs. A field without a case does nothing.
void apply_graph_setting(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::graph;
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    switch (field) {
    case Class::transparency: return FN_GraphSet(ctl, &BGR_ENTRIES::SetTransparency, ctl.transparency);
    // The stored type is translated by FN_OwnerGraphType first; the engine isn't given the raw
    // property value.
    case Class::graphtype: return FN_GraphSet(ctl, &BGR_ENTRIES::SetGraphType, FN_OwnerGraphType(data.type));
    case Class::render3d: return FN_GraphSet(ctl, &BGR_ENTRIES::SetNew3DRendering, data.render_3d);
    // Colours are held as the script gave them and are mapped only on the way to the engine. Text
    // colour, transparency and title live in the control's common part, not in FN_GRAPH_DATA.
    case Class::textcolor: return FN_GraphSet(ctl, &BGR_ENTRIES::SetColor, FN_ResMapColor(ctl.textColor));
    case Class::backcolor: return FN_GraphSet(ctl, &BGR_ENTRIES::SetBkColor, FN_GraphBackColor(ctl));
    case Class::shadecolor:
        return FN_GraphSet(ctl, &BGR_ENTRIES::SetShadeColor, FN_ResMapColor(data.shade_color));
    case Class::overlappercent: return FN_GraphSet(ctl, &BGR_ENTRIES::SetOverlap, data.overlap_percent);
    case Class::spacing: return FN_GraphSet(ctl, &BGR_ENTRIES::SetGap, data.spacing);
    case Class::title: return FN_GraphSet(ctl, &BGR_ENTRIES::SetTitle, ctl.text);
    case Class::elevation: return FN_GraphSet(ctl, &BGR_ENTRIES::SetElevation, data.elevation);
    case Class::rotation: return FN_GraphSet(ctl, &BGR_ENTRIES::SetRotation, data.rotation);
    case Class::perspective: return FN_GraphSet(ctl, &BGR_ENTRIES::SetPerspective, data.perspective);
    case Class::depth: return FN_GraphSet(ctl, &BGR_ENTRIES::SetDepth, data.depth);
    case Class::legend: return FN_GraphSet(ctl, &BGR_ENTRIES::SetLegend, data.legend);
    case Class::plotnulldata:
        return FN_GraphSet(ctl, &BGR_ENTRIES::SetNullDataPlotOption, data.plot_null_data);
    case Class::seriessort: return FN_GraphSet(ctl, &BGR_ENTRIES::SetSeriesSort, data.series_sort);
    case Class::categorysort: return FN_GraphSet(ctl, &BGR_ENTRIES::SetCategorySort, data.category_sort);
    }
}

void FN_FieldUpdateGraph(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::graph;
    // Each field in the first row has a case in apply_graph_setting, and a new one needs both
    // entries: without the case the row would just repaint with the old engine setting. The focus
    // rectangle has no engine entry, so a repaint is enough.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::transparency, Class::graphtype, Class::render3d, Class::textcolor, Class::backcolor,
          Class::shadecolor, Class::overlappercent, Class::spacing, Class::title, Class::elevation,
          Class::rotation, Class::perspective, Class::depth, Class::legend, Class::plotnulldata,
          Class::seriessort, Class::categorysort},
         {apply_graph_setting, FN_Repaint}},
        {Class::focusrectangle, {FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// An engaged answer of 0 ends the handling of WM_ERASEBKGND and tells Windows that nothing was
// erased. An empty answer leaves a message to the ordinary handling.
FN_ANSWER graph(const FN_CTLMESSAGE& message) {
    return message.number == WM_ERASEBKGND ? FN_ANSWER(0) : std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_GraphWnd, .own_way = graph, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS)

const FN_CONTROL_CLASS graph_class({
    .ids = {classes::graph},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetGraph,
    .update = FN_FieldUpdateGraph,
    .load = FN_GraphCreate,
    .unload = FN_GraphDestroy,
    .draw = FN_PaintUnlessPressed<FN_GraphDraw>,
    .procedure = FN_GraphWnd,
    .commands = {FN_BUTTON_CODES},
    .worked_by_keys = false,
});

} // namespace

// Reads one set of text attributes. The graph uses it for title, legend and pie, and each axis
// uses it twice, for its text and its labels.
FN_DISPATTR FN_FieldGetDispAttr(const FN_FIELDS& in) {
    using Class = fields::grdispattr;
    // A property may hold no object. Default attributes are returned then, so callers can pass on
    // the result of fields_of without a test of their own.
    if (!in.instance)
        return {};
    FN_DISPATTR attributes = {
        .text_color = in.color(Class::textcolor),
        .back_color = in.color(Class::backcolor),
        .fill_pattern = in.choice<enums::fillpattern>(Class::fillpattern),
        .alignment = in.choice_up_to(Class::alignment, enums::alignment::right),
        .font = FN_FieldGetFont(in, Class::textsize),
        .format = in.text(Class::format),
    };
    // FN_FieldGetFont is given only the text size field, so the escapement is added afterwards.
    // Setting it earlier would be undone when the font is assigned.
    attributes.font.escapement = in.integer(Class::escapement);
    return attributes;
}

// Reads one axis into a value that FN_FieldGetGraph stores by copy or move, so later changes to
// the axis object don't show until the data is filled again.
FN_GRAPH_AXIS FN_FieldGetGraphAxis(const FN_FIELDS& in) {
    using Class = fields::graxis;
    // An absent axis object gives a default axis, including its two nested sets of text
    // attributes.
    if (!in.instance)
        return {};
    // The seven line properties differ only in their field, so they share this conversion.
    const auto line = [&](uint32_t field) {
        return in.choice<enums::linestyle>(field);
    };
    // The limits are read twice, as numbers and as moments, whatever the data type is. The type is
    // stored next to them, so the choice between the two pairs is left to whoever uses the axis.
    return {
        .label = in.text(Class::label),
        .auto_scale = in.flag(Class::autoscale),
        .minimum = in.real(Class::minimumvalue),
        .maximum = in.real(Class::maximumvalue),
        .round_to = in.real(Class::roundto),
        .major_divisions = in.integer(Class::majordivisions),
        .minor_divisions = in.integer(Class::minordivisions),
        .scale_type = in.integer(Class::scaletype),
        .frame = line(Class::frame),
        .primary_line = line(Class::primaryline),
        .secondary_line = line(Class::secondaryline),
        .major_grid_line = line(Class::majorgridline),
        .minor_grid_line = line(Class::minorgridline),
        .drop_lines = line(Class::droplines),
        .origin_line = line(Class::originline),
        .major_tic = in.integer(Class::majortic),
        .minor_tic = in.integer(Class::minortic),
        .shade_back_edge = in.flag(Class::shadebackedge),
        .text = FN_FieldGetDispAttr(in.fields_of(Class::dispattr)),
        .label_text = FN_FieldGetDispAttr(in.fields_of(Class::labeldispattr)),
        .data_type = in.integer(Class::datatype),
        .round_to_unit = in.integer(Class::roundtounit),
        .display_every = in.integer(Class::displayeverynlabels),
        .minimum_moment = in.moment(Class::minvaldatetime),
        .maximum_moment = in.moment(Class::maxvaldatetime),
    };
}

// Sends the complete axis even when one property of it changed, since the entry takes the whole
// structure. The control's data must be up to date beforehand. A part that isn't an axis reaches
// no engine entry but still causes a repaint.
void FN_FieldUpdateGraphAxis(FN_CTLDATA& ctl, uint32_t part) {
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    switch (part) {
    case FN_GRAPH_SERIES: FN_GraphSet(ctl, &BGR_ENTRIES::SetAxisValues, BGR_AXIS::Series, data.series); break;
    case FN_GRAPH_CATEGORY:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetAxisValues, BGR_AXIS::Category, data.category);
        break;
    case FN_GRAPH_VALUES: FN_GraphSet(ctl, &BGR_ENTRIES::SetAxisValues, BGR_AXIS::Values, data.values); break;
    }
    FN_Repaint(ctl);
}

// Sends the text attributes of one part. Title, legend and pie keep theirs directly in the graph
// data, while the axes hold two sets each, so the series, category and values have a text case and
// a label case.
void FN_FieldUpdateGraphDispAttr(FN_CTLDATA& ctl, uint32_t part) {
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    using enum BGR_TEXT;
    switch (part) {
    case FN_GRAPH_TITLE: FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Title, data.title_text); break;
    case FN_GRAPH_LEGEND:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Legend, data.legend_text);
        break;
    case FN_GRAPH_SERIES_TEXT:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Series, data.series.text);
        break;
    case FN_GRAPH_SERIES_LABEL:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, SeriesLabel, data.series.label_text);
        break;
    case FN_GRAPH_CATEGORY_TEXT:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Category, data.category.text);
        break;
    case FN_GRAPH_CATEGORY_LABEL:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, CategoryLabel, data.category.label_text);
        break;
    case FN_GRAPH_VALUES_TEXT:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Values, data.values.text);
        break;
    case FN_GRAPH_VALUES_LABEL:
        FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, ValuesLabel, data.values.label_text);
        break;
    // These are the attributes chosen in FN_FieldGetGraph, which may have been read from the
    // legend's object.
    case FN_GRAPH_PIE: FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Pie, data.pie_text); break;
    }
    // Repaints for any part, including one that matched no case.
    FN_Repaint(ctl);
}
