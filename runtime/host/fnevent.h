// The system events: what windows and controls can tell a script. Classes declare their event routines under
// these names; the numbers are those that virtual tables and libraries know.
#pragma once

#include "kx_export.h"

#include <cstdint>

constexpr uint32_t FN_SYSTEM_EVENTS = 692;
constexpr uint32_t FN_NO_EVENT = 0xFFFFFFFF;

KX_API uint32_t FN_SysEvtSrch(const char16_t* name);  // FN_NO_EVENT when there is none of that name
KX_API const char16_t* FN_SysEvtName(uint32_t event); // null beyond the last one
KX_API const char16_t* FN_SysEvtNameSorted(uint32_t position);

// With an index of FN_EVENT_ITSELF gives the number of arguments, and the return type as `type`; else the
// type and name of an argument and whether it is passed by reference. 0 for what isn't there, 1 otherwise.
constexpr uint32_t FN_EVENT_ITSELF = 0xFFFFFFFF;
KX_API uint32_t FN_LookupEventDecl(uint32_t event, uint32_t* count, uint16_t* type, const char16_t** name,
                                   uint32_t* by_reference, uint32_t index);
