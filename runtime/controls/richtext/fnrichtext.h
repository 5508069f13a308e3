// The rich-text engine, which is loaded when the first of its controls is made.
#pragma once

#include "host/descriptors/fnctldata.h"

struct OsModule;

// It comes from the engine's own folder only. While it isn't there, every call tries again.
void FN_RtcLoad();
void FN_RtcUnload();
OsModule* FN_RtcModule(); // null while it isn't loaded

// A host hands in the module that it has loaded itself.
KX_API void FN_RTCRBSetInstHandle(OsModule* module);

constexpr uint32_t FN_RTC_MOVED = 0x0C3D; // The engine's window gets it after its place or size was assigned.

void FN_RichTextSetState(WsWindow window, int32_t transparency);

// The control answers it with the address of a word for each argument of the event that it is reporting.
constexpr uint32_t FN_RTC_EVENT_RECORD = 3097;
