// Tabs and their pages.
#pragma once

#include "host/descriptors/fnctldata.h"

// Gives a new page its tab.
void FN_TabInsertPage(FN_CTLDATA& page);
