// What the window procedures do for assistive programs and for the input method.
#pragma once

#include "host/descriptors/fnctldata.h"

// For WM_GETOBJECT: gives the window layer a control's name, description, role and shortcut.
void FN_AccessibleAnnotate(WsWindow window, intptr_t object);

// The answer of a Rowboard control to WM_GETOBJECT.
intptr_t FN_RowboardAccessible(WsWindow window, intptr_t object);

// For WM_SETFOCUS and WM_IME_NOTIFY. The field is the class's `init_imemode`.
void FN_CtlApplyImeMode(WsWindow window, uint32_t field);
void FN_CtlImeNotify(WsWindow window, uint32_t field, uintptr_t wparam);
