// What the fields of Rowboards and pipelines tell the engines behind them. Each call does nothing for
// a control that has no engine object.
#pragma once

#include "host/descriptors/fnctldata.h"

// --- Rowboards and DataStores ------------------------------------------------------------------------------

void FN_RowboardStyleChanged(FN_CTLDATA& ctl); // The engine gets the descriptor's style.
void FN_RowboardSetTransparency(FN_CTLDATA& ctl, int32_t percent);
void FN_RowboardSetToolBarActivation(FN_CTLDATA& ctl, int32_t activation);

// --- Pipelines ---------------------------------------------------------------------------------------------

// Loads the definition that the field `dataobject` names.
void FN_PipelineLoadSyntax(COB_THIS* ctx, OB_OBJECT* pipeline);
