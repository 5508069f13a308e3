// Timing objects: their Timer event is fired at an interval, in the message loop of the thread that has
// started them. One manager knows the running ones of all sessions.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "ws/ws_message.h"

class OB_TIMER_MANAGER;
KX_API int32_t ob_get_timer_object_mgr(OB_TIMER_MANAGER** out);
KX_API void obTimerProc(WsWindow window, uint32_t number, uint32_t id, uint32_t time);

void ob_stop_timers(COB_THIS* ctx); // the session ends
