// The rich-text engine, which is loaded when the first of its controls is made. The control's script
// functions are written with fnrichtextcall.h.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "rtc/rtc.h"

struct OsModule;

// It comes from the engine's own folder only. While it isn't there, every call tries again.
void FN_RtcLoad();
void FN_RtcUnload();

// A host hands in the module that it has loaded itself.
KX_API void FN_RTCRBSetInstHandle(OsModule* module);

// Those of the module that is loaded just now; without one, all are null.
std::shared_ptr<const RtcEntries> FN_RichTextEntries();

const void* FN_RichTextGetEngine(WsWindow window); // null unless the window is one of the engine's
void FN_RichTextSelectBand(WsWindow window, enums::band band);
void FN_RichTextSetState(WsWindow window, int32_t transparency);

// The unit is no property, and its functions are only exported.
KX_API uint32_t rtc_attrUnitGet(COB_THIS* ctx, uint32_t count);
KX_API uint32_t rtc_attrUnitSet(COB_THIS* ctx, uint32_t count);
