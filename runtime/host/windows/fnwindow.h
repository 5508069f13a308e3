// Window objects.
#pragma once

#include "host/windows/fnwndinfo.h"

intptr_t FN_WindowWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// That of the microhelp bar.
intptr_t FN_HelpWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

void FN_WindowShow(COB_THIS* ctx, WsWindow window);
