/*
 * Gives every graph setter here a weak body, so that a program links whether or not it has the
 * real setters. A strong definition of the same signature wins over the one here, function by
 * function, so setters can be supplied one at a time. None of them reads its arguments, keeps the
 * value or answers anything: a caller can't learn that the setting had no effect. They all hand
 * the same text to the silent report, so the text alone doesn't say which setter ran.
 */
#include "rowboard/fnsettings.h"

#include "kx_trace.h"
#include "rowboard/fnrowboard.h"

[[gnu::weak]] void BGR_SetTransparency(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

// This function has a weak definition in not_built_rowboard_events.cpp too. Both must stay weak:
// two strong definitions of one function would stop the link, while a single strong one overrides
// both.
[[gnu::weak]] void BGR_SetBkColor(FN_CTLDATA&, FN_COLOR) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetGraphType(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetNew3DRendering(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetColor(FN_CTLDATA&, WsColor) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetShadeColor(FN_CTLDATA&, WsColor) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetOverlap(FN_CTLDATA&, uint16_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetGap(FN_CTLDATA&, uint16_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetTitle(FN_CTLDATA&, const std::u16string&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetElevation(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetRotation(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetPerspective(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetDepth(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetLegend(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetNullDataPlotOption(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetSeriesSort(FN_CTLDATA&, enums::grsorttype) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetCategorySort(FN_CTLDATA&, enums::grsorttype) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetAxisValues(FN_CTLDATA&, BGR_AXIS, const FN_GRAPH_AXIS&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}

[[gnu::weak]] void BGR_SetDisplayAttributes(FN_CTLDATA&, BGR_TEXT, const FN_DISPATTR&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
}
