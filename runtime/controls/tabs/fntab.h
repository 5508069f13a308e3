// Tabs and their pages.
#pragma once

#include "host/descriptors/fnctldata.h"

// Gives a new page its tab.
void FN_TabInsertPage(FN_CTLDATA& page);

// Moves all pages into the room that the tabs leave.
KX_API void FN_TabResize(FN_CTLDATA& tab);
