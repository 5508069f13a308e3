// The fillers of graphs, OLE controls and drawing objects.
#include "builtins/values/fnunits.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fngraphdata.h"
#include "host/run/fnsession.h"
#include "ws/controls/buttons/ws_button.h"

namespace {

// A graph has no event by which a script could sort it.
enums::grsorttype graph_sort(const FN_FIELDS& in, uint32_t field) {
    const auto sort = in.choice<enums::grsorttype>(field);
    // Only userdefinedsort is replaced, and any other kind passes through as it was read.
    return sort == enums::grsorttype::userdefinedsort ? enums::grsorttype::unsorted : sort;
}

// Gathers the objects behind the graph's texts and axes, each into the slot that FN_GRAPH_PART
// gives it. The pie slot takes the graph's own piedispattr alone; the fallback to the legend that
// FN_FieldGetGraph makes for pie_text is not repeated here.
FN_GRAPH_PARTS graph_parts(const FN_FIELDS& graph) {
    FN_GRAPH_PARTS parts;
    parts.objects[FN_GRAPH_TITLE] = graph.object(fields::graph::titledispattr);
    parts.objects[FN_GRAPH_LEGEND] = graph.object(fields::graph::legenddispattr);
    parts.objects[FN_GRAPH_PIE] = graph.object(fields::graph::piedispattr);
    // From here the slots are filled by counting, so the field list, the three stores in the loop
    // and the enumeration must keep one order. Series takes slots 2 to 4, category 5 to 7 and
    // values 8 to 10, as axis, text and label. A new enumerator among them would shift whatever
    // follows it.
    uint32_t part = FN_GRAPH_SERIES;
    for (const uint32_t field : {fields::graph::series, fields::graph::category, fields::graph::values}) {
        const FN_FIELDS axis = graph.fields_of(field);
        parts.objects[part++] = axis.instance;
        parts.objects[part++] = axis.object(fields::graxis::dispattr);
        parts.objects[part++] = axis.object(fields::graxis::labeldispattr);
    }
    return parts;
}

// The common part of lines and shapes. It works on plain fields and not through FN_FILLER, so no
// window class name or control style is given to the descriptor. `place` is the number of the
// first position field, which differs between a line and a shape. The record returned lies in the
// descriptor's class data, so callers complete it in place.
FN_DRAWING_DATA& fill_drawing(FN_CTLDATA& ctl, uint32_t place) {
    using Class = fields::drawobject;
    const FN_FIELDS in = ctl.fields();
    FN_FieldGetPosition(ctl, place);
    // The style is assigned and not added to, which leaves WS_VISIBLE as the only bit it can hold.
    ctl.style = in.flag(Class::visible) ? WS_VISIBLE : 0;
    auto& drawing = FN_ClassData(ctl).get<FN_DRAWING_DATA>();
    // Thickness has no direction of its own and is converted on the vertical scale for every
    // drawing object. At 96 dots per inch, 4 units make 1 pixel.
    drawing.line_thickness = FN_ConvertUnits(in.integer(Class::linethickness), FN_Y_UNITS_TO_PIXELS);
    drawing.line_style = in.choice<enums::linestyle>(Class::linestyle);
    drawing.line_color = in.color(Class::linecolor);
    return drawing;
}

// Adds the fill to what fill_drawing reads. Class must have x as the first of its position fields,
// along with fillcolor and fillpattern; a line has its own first field and goes to fill_drawing
// directly.
template <class Class>
FN_DRAWING_DATA& fill_shape(FN_CTLDATA& ctl) {
    FN_DRAWING_DATA& drawing = fill_drawing(ctl, Class::x);
    drawing.fill_color = ctl.fields().color(Class::fillcolor);
    drawing.fill_pattern = ctl.fields().choice<enums::fillpattern>(Class::fillpattern);
    return drawing;
}

} // namespace

FN_DISPATTR FN_FieldGetDispAttr(const FN_FIELDS& in) {
    using Class = fields::grdispattr;
    // A graph may lack one of these objects, and the caller then gets a record with zeroed values
    // and an empty format.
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
    // Escapement is a field of its own outside the run that starts at textsize, so it is set once
    // FN_FieldGetFont has delivered the font.
    attributes.font.escapement = in.integer(Class::escapement);
    return attributes;
}

// Turns one axis object into a record by value. Its two text records come from
// FN_FieldGetDispAttr, so an axis without such an object still gets an empty record for it.
FN_GRAPH_AXIS FN_FieldGetGraphAxis(const FN_FIELDS& in) {
    using Class = fields::graxis;
    if (!in.instance)
        return {};
    const auto line = [&](uint32_t field) {
        return in.choice<enums::linestyle>(field);
    };
    // The limits are kept twice, as real numbers and as moments, and data_type is passed on beside
    // them without a choice being made here.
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

// Copies the whole definition of the graph into class data, nested axes and texts included, so
// that drawing can work from the descriptor. The window itself is an owner-drawn button.
void FN_FieldGetGraph(FN_CTLDATA& ctl) {
    using Class = fields::graph;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_OWNERDRAW);
    in.read_common<Class>();
    in.read_border<Class>();
    // The window text of a graph is its title. It is set after read_common, which writes the same
    // member for a class that has a text field.
    ctl.text = in.text(Class::title);
    // Without attributes of its own the pie text takes those of the legend. The choice is made
    // between field numbers, so one read below serves both cases.
    const uint32_t pie = in.object(Class::piedispattr) ? Class::piedispattr : Class::legenddispattr;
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

// Serves two classes. What they share is read through `Both`; the rest depends on the class, and
// the members of FN_OLE_DATA that belong to the other branch are not written.
void FN_FieldGetOleControl(FN_CTLDATA& ctl) {
    using Both = fields::omcontrol;
    using Document = fields::olecontrol;
    using Custom = fields::olecustomcontrol;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | WS_CLIPCHILDREN | BS_OWNERDRAW);
    auto& ole = FN_ClassData(ctl).get<FN_OLE_DATA>();
    ole.focus_rectangle = in.flag(Both::focusrectangle);
    ole.is_drag_target = in.flag(Both::isdragtarget);
    ole.binary_key = in.text(Both::binarykey);
    ole.binary_index = in.integer(Both::binaryindex);
    ole.display_name = in.text(Both::displayname);
    ole.design_mode = !FN_RtActive(ctl.context);
    if (ctl.is(classes::olecontrol)) {
        in.read_common<Document>();
        // A resizable control gets the resize border whatever its border and borderstyle fields
        // say.
        in.read_border<Document>(in.flag(Document::resizable));
        ole.activation = in.choice<enums::omactivation>(Document::activation);
        ole.display_type = in.choice<enums::omdisplaytype>(Document::displaytype);
        ole.contents_allowed = in.choice<enums::omcontentsallowed>(Document::contentsallowed);
        ole.link_update = in.choice<enums::omlinkupdateoptions>(Document::linkupdateoptions);
        ole.size_mode = in.choice<enums::sizemode>(Document::sizemode);
    } else {
        in.read_common<Custom>();
        in.read_border<Custom>();
        ole.alignment = in.alignment(Custom::alignment);
        // A custom control can act as the cancel or default button of its window, so it carries
        // button data as well.
        FN_ClassData(ctl).get<FN_BUTTON_DATA>() = {in.flag(Custom::cancel), in.flag(Custom::default_), false};
    }
}

void FN_FieldGetLine(FN_CTLDATA& ctl) {
    fill_drawing(ctl, fields::line::beginx);
}

void FN_FieldGetOval(FN_CTLDATA& ctl) {
    fill_shape<fields::oval>(ctl);
}

void FN_FieldGetRectangle(FN_CTLDATA& ctl) {
    fill_shape<fields::rectangle>(ctl);
}

void FN_FieldGetRoundRectangle(FN_CTLDATA& ctl) {
    using Class = fields::roundrectangle;
    const FN_FIELDS in = ctl.fields();
    // Width and height go through different scales, as a unit is not the same length across and
    // down. At 96 dots per inch, a corner 40 units wide becomes 10 pixels, and one 32 units high
    // becomes 9.
    fill_shape<Class>(ctl).corner = {FN_ConvertUnits(in.integer(Class::cornerwidth), FN_X_UNITS_TO_PIXELS),
                                     FN_ConvertUnits(in.integer(Class::cornerheight), FN_Y_UNITS_TO_PIXELS)};
}
