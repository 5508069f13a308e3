// Visual user objects.
#pragma once

#include "host/descriptors/fnctldata.h"

// Loads the module of an external one, and gives the style with which to create it.
uint32_t FN_ExternalObjectClass(FN_CTLDATA& ctl);
