// What the fields of windows and of the application do to toolbars. Each call takes a window object, and does
// nothing for one without toolbars.
#pragma once

#include "host/descriptors/fnctldata.h"

std::vector<uint32_t> FN_ToolBarGroups(FN_CTLDATA& window); // their ids

bool FN_ToolGroupIsVisible(FN_CTLDATA& window, uint32_t group);
void FN_ToolGroupShow(FN_CTLDATA& window, uint32_t group, bool visible);
void FN_ToolGroupMove(FN_CTLDATA& window, uint32_t group, enums::toolbaralignment side);
void FN_ToolBarSetFloatPos(FN_CTLDATA& window, uint32_t group, const WsRect& units);

// Marks the record busy, and meanwhile has FN_ToolBarBuildFromMenu take or give back the room of the bars.
void FN_ToolBarChangeRoom(FN_CTLDATA& window, bool take);

// The first two do nothing when the toolbars are that way already.
void FN_ToolBarShowText(FN_CTLDATA& window, bool on);
void FN_ToolBarShowTips(FN_CTLDATA& window, bool on);
void FN_ToolBarSetTitle(FN_CTLDATA& window, const std::u16string& title, bool of_frame);
