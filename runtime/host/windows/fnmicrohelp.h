// The microhelp bar: one line of text at the bottom of a frame.
#pragma once

#include "host/descriptors/fnctldata.h"

KX_API intptr_t FN_HelpWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// The bar ends with the frame. The frame's client learns its height.
void FN_MicroHelpCreate(FN_CTLDATA& frame);

int32_t FN_MicroHelpHeight(const FN_CTLDATA& frame); // in pixels; 0 without a bar

// The pixels that the client and the toolbars leave free: those of the bar, or else what a script has asked
// for.
int32_t FN_FrameBottomReserve(const FN_CTLDATA& frame);

// A sheet stands for its frame, and an empty text for the application's default. False without a bar.
bool FN_SetMicroHelp(WsWindow window, std::u16string_view text);

// Lays out the toolbars, the client and the bar.
void FN_FrameResized(FN_CTLDATA& frame);
