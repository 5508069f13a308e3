// The controls that the engine draws itself, or that host another engine. Other classes are left alone.
#pragma once

#include "host/descriptors/fnctldata.h"

// Loads what the control shows, and again whenever that changes.
void FN_OwnerInit(FN_CTLDATA& ctl);

void FN_OwnerFree(FN_CTLDATA& ctl);
