// Each function of data exchange is also a function of windows, and then acts for that window.
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"

static uint32_t call_for_window(COB_THIS* ctx, uint32_t count, uint32_t (*function)(COB_THIS*, uint32_t)) {
    const FN_CTLREF window = FN_ActObjFromInstance(ctx, ctx->curr_instance);
    if (!window)
        return function(ctx, count);
    const WsWindow outer = std::exchange(ctx->taskinfo->event_window, window->hwnd);
    const uint32_t completed = function(ctx, count);
    ctx->taskinfo->event_window = outer;
    return completed;
}

#define WINDOW_METHOD(name)                                                                                  \
    uint32_t fnw##name(COB_THIS* ctx, uint32_t count) {                                                      \
        return call_for_window(ctx, count, fn##name);                                                        \
    }
WINDOW_METHOD(OpenChannel)
WINDOW_METHOD(CloseChannel)
WINDOW_METHOD(ExecRemote)
WINDOW_METHOD(GetRemote)
WINDOW_METHOD(SetRemote)
WINDOW_METHOD(StartHotLink)
WINDOW_METHOD(StopHotLink)
WINDOW_METHOD(StartServerDDE)
WINDOW_METHOD(StopServerDDE)
WINDOW_METHOD(GetDataDDE)
WINDOW_METHOD(GetDataDDEOrigin)
WINDOW_METHOD(GetCommandDDE)
WINDOW_METHOD(GetCommandDDEOrigin)
WINDOW_METHOD(SetDataDDE)
WINDOW_METHOD(RespondRemote)
