// List views.
#pragma once

#include "host/descriptors/fnctldata.h"

// Pictures count from 1.
void FN_ListViewAppendItem(FN_CTLDATA& ctl, const std::u16string& label, int32_t picture);

void FN_ListViewSort(FN_CTLDATA& ctl);
