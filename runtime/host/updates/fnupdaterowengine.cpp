// The updaters of what the row engine shows: Rowboards, DataStores and graphs.
#include "host/updates/fnupdaters.h"
#include "rowboard/fngraph.h"
#include "rowboard/fnrowboard.h"
#include "rowboard/fnsettings.h"

namespace {

template <void (*SET)(FN_CTLDATA&, int32_t)>
void tell_rowboard(FN_CTLDATA& ctl, uint32_t field) {
    SET(ctl, ctl.fields().integer(field));
}

void apply_graph_setting(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::graph;
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    switch (field) {
    case Class::transparency: return FN_GraphSet(ctl, &BGR_ENTRIES::SetTransparency, ctl.transparency);
    case Class::graphtype: return FN_GraphSet(ctl, &BGR_ENTRIES::SetGraphType, FN_OwnerGraphType(data.type));
    case Class::render3d: return FN_GraphSet(ctl, &BGR_ENTRIES::SetNew3DRendering, data.render_3d);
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

} // namespace

void FN_FieldUpdateRowboard(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::rowboard;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::transparency, {tell_rowboard<FN_RowboardSetTransparency>, FN_Repaint}},
        {{Class::titlebar, Class::controlmenu, Class::minbox, Class::maxbox, Class::hscrollbar,
          Class::vscrollbar, Class::hsplitscroll, Class::livescroll, Class::righttoleft},
         {FN_FieldUpdateStyles}},
        {Class::title, {FN_FieldUpdateText}},
        {Class::dataobject, {FN_CtlRecreateControl}},
        {Class::richtexttoolbaractivation, {tell_rowboard<FN_RowboardSetToolBarActivation>}},
        {Class::icon, {FN_FieldUpdateIcon}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateDataStore(FN_CTLDATA& ctl, uint32_t field) {
    if (field == fields::datastore::dataobject)
        FN_CtlRecreateControl(ctl);
}

void FN_FieldUpdateGraph(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::graph;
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
    case FN_GRAPH_PIE: FN_GraphSet(ctl, &BGR_ENTRIES::SetDisplayAttributes, Pie, data.pie_text); break;
    }
    FN_Repaint(ctl);
}
