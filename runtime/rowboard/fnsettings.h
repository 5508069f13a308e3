// What the fields of Rowboards, graphs and pipelines tell the engines behind them. Each call does nothing for
// a control that has no engine object.
#pragma once

#include "host/descriptors/fngraphdata.h"

// --- Rowboards and DataStores ------------------------------------------------------------------------------

void FN_RowboardStyleChanged(FN_CTLDATA& ctl); // The engine gets the descriptor's style.
void FN_RowboardSetTransparency(FN_CTLDATA& ctl, int32_t percent);
void FN_RowboardSetToolBarActivation(FN_CTLDATA& ctl, int32_t activation);

// --- Graphs ------------------------------------------------------------------------------------------------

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

// The engine's number for a value of `graphtype`.
constexpr int32_t FN_OwnerGraphType(int32_t type) {
    constexpr int32_t LAST = 16;
    return type >= 1 && type <= LAST ? type : 0;
}

void BGR_SetTransparency(FN_CTLDATA& graph, int32_t percent);
void BGR_SetGraphType(FN_CTLDATA& graph, int32_t type);
void BGR_SetNew3DRendering(FN_CTLDATA& graph, bool on);
void BGR_SetColor(FN_CTLDATA& graph, WsColor color);
void BGR_SetShadeColor(FN_CTLDATA& graph, WsColor color);
void BGR_SetOverlap(FN_CTLDATA& graph, uint16_t percent);
void BGR_SetGap(FN_CTLDATA& graph, uint16_t percent);
void BGR_SetTitle(FN_CTLDATA& graph, const std::u16string& title);
void BGR_SetElevation(FN_CTLDATA& graph, int32_t elevation);
void BGR_SetRotation(FN_CTLDATA& graph, int32_t rotation);
void BGR_SetPerspective(FN_CTLDATA& graph, int32_t perspective);
void BGR_SetDepth(FN_CTLDATA& graph, int32_t depth);
void BGR_SetLegend(FN_CTLDATA& graph, int32_t place);
void BGR_SetNullDataPlotOption(FN_CTLDATA& graph, int32_t option);
void BGR_SetSeriesSort(FN_CTLDATA& graph, enums::grsorttype sort);
void BGR_SetCategorySort(FN_CTLDATA& graph, enums::grsorttype sort);
void BGR_SetAxisValues(FN_CTLDATA& graph, BGR_AXIS which, const FN_GRAPH_AXIS& axis);
void BGR_SetDisplayAttributes(FN_CTLDATA& graph, BGR_TEXT which, const FN_DISPATTR& attributes);

// --- Pipelines ---------------------------------------------------------------------------------------------

// Loads the definition that the field `dataobject` names.
void FN_PipelineLoadSyntax(COB_THIS* ctx, OB_OBJECT* pipeline);
