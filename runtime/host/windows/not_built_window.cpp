#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnwindow.h"

#include "kx_trace.h"

[[gnu::weak]] intptr_t FN_WindowWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    KX_NOT_BUILT_SILENT("the window procedure of windows");
    return ws_default_proc(window, number, wparam, lparam);
}

[[gnu::weak]] intptr_t FN_HelpWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    KX_NOT_BUILT_SILENT("the microhelp bar");
    return ws_default_proc(window, number, wparam, lparam);
}

[[gnu::weak]] void FN_WindowShow(COB_THIS*, WsWindow) {
    KX_NOT_BUILT_SILENT("showing a window");
}
