// The table of the system events. How they are found by name and number stands in h/obhost.h.
#pragma once

#include "h/obhost.h"

constexpr uint32_t FN_SYSTEM_EVENTS = 692;

KX_API const char16_t* FN_SysEvtNameSorted(uint32_t position);
