// List boxes and drop-down lists.
#pragma once

#include "host/descriptors/fnctldata.h"

// These make room for the widest item.
void FN_DropDownSetWidth(FN_CTLDATA& ctl);

void FN_ListBoxSetHorizontalExtent(FN_CTLDATA& ctl);
