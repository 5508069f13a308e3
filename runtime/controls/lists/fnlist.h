// List boxes and drop-down lists.
#pragma once

#include "host/descriptors/fnctldata.h"

// These make room for the widest item.
void FN_DropDownSetWidth(FN_CTLDATA& ctl);

void FN_ListBoxSetHorizontalExtent(FN_CTLDATA& ctl);

int32_t FN_ListBoxHitTestAtCursor(FN_CTLDATA& ctl); // The item from 1, or -1.
