// The updaters of what the row engine shows: Rowboards, DataStores and graphs.
#include "host/updates/fnupdaters.h"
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
    case Class::transparency: return BGR_SetTransparency(ctl, ctl.transparency);
    case Class::graphtype: return BGR_SetGraphType(ctl, FN_OwnerGraphType(data.type));
    case Class::render3d: return BGR_SetNew3DRendering(ctl, data.render_3d);
    case Class::textcolor: return BGR_SetColor(ctl, FN_ResMapColor(ctl.textColor));
    case Class::backcolor:
        return BGR_SetBkColor(ctl, FN_IsTransparent(ctl.backColor) ? ctl.backColor
                                                                   : FN_ResMapColor(ctl.backColor));
    case Class::shadecolor: return BGR_SetShadeColor(ctl, FN_ResMapColor(data.shade_color));
    case Class::overlappercent: return BGR_SetOverlap(ctl, data.overlap_percent);
    case Class::spacing: return BGR_SetGap(ctl, data.spacing);
    case Class::title: return BGR_SetTitle(ctl, ctl.text);
    case Class::elevation: return BGR_SetElevation(ctl, data.elevation);
    case Class::rotation: return BGR_SetRotation(ctl, data.rotation);
    case Class::perspective: return BGR_SetPerspective(ctl, data.perspective);
    case Class::depth: return BGR_SetDepth(ctl, data.depth);
    case Class::legend: return BGR_SetLegend(ctl, data.legend);
    case Class::plotnulldata: return BGR_SetNullDataPlotOption(ctl, data.plot_null_data);
    case Class::seriessort: return BGR_SetSeriesSort(ctl, data.series_sort);
    case Class::categorysort: return BGR_SetCategorySort(ctl, data.category_sort);
    }
}

} // namespace

void FN_FieldUpdateRowboard(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::rowboard;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::transparency, {FN_Refill, tell_rowboard<FN_RowboardSetTransparency>}},
        {{Class::titlebar, Class::controlmenu, Class::minbox, Class::maxbox, Class::hscrollbar,
          Class::vscrollbar, Class::hsplitscroll, Class::livescroll, Class::righttoleft},
         {FN_FieldUpdateStyles}},
        {Class::title, {FN_FieldUpdateText}},
        {Class::dataobject, {FN_CtlRecreateControl}},
        {Class::richtexttoolbaractivation, {tell_rowboard<FN_RowboardSetToolBarActivation>}},
        FN_SIZING_BORDER_ROW<Class>,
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
         {FN_Refill, apply_graph_setting, FN_Repaint}},
        {Class::focusrectangle, {FN_Refill, FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateGraphAxis(FN_CTLDATA& ctl, uint32_t part) {
    FN_Refill(ctl);
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    switch (part) {
    case FN_GRAPH_SERIES: BGR_SetAxisValues(ctl, BGR_AXIS::Series, data.series); break;
    case FN_GRAPH_CATEGORY: BGR_SetAxisValues(ctl, BGR_AXIS::Category, data.category); break;
    case FN_GRAPH_VALUES: BGR_SetAxisValues(ctl, BGR_AXIS::Values, data.values); break;
    }
    FN_Repaint(ctl);
}

void FN_FieldUpdateGraphDispAttr(FN_CTLDATA& ctl, uint32_t part) {
    FN_Refill(ctl);
    const auto& data = ctl.data<FN_GRAPH_DATA>();
    using enum BGR_TEXT;
    switch (part) {
    case FN_GRAPH_TITLE: BGR_SetDisplayAttributes(ctl, Title, data.title_text); break;
    case FN_GRAPH_LEGEND: BGR_SetDisplayAttributes(ctl, Legend, data.legend_text); break;
    case FN_GRAPH_SERIES_TEXT: BGR_SetDisplayAttributes(ctl, Series, data.series.text); break;
    case FN_GRAPH_SERIES_LABEL: BGR_SetDisplayAttributes(ctl, SeriesLabel, data.series.label_text); break;
    case FN_GRAPH_CATEGORY_TEXT: BGR_SetDisplayAttributes(ctl, Category, data.category.text); break;
    case FN_GRAPH_CATEGORY_LABEL:
        BGR_SetDisplayAttributes(ctl, CategoryLabel, data.category.label_text);
        break;
    case FN_GRAPH_VALUES_TEXT: BGR_SetDisplayAttributes(ctl, Values, data.values.text); break;
    case FN_GRAPH_VALUES_LABEL: BGR_SetDisplayAttributes(ctl, ValuesLabel, data.values.label_text); break;
    case FN_GRAPH_PIE: BGR_SetDisplayAttributes(ctl, Pie, data.pie_text); break;
    }
    FN_Repaint(ctl);
}
