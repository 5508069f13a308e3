// Helper applications: further applications that a host starts, each in a runtime and on a thread of its own.
// Any thread may call.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "ws/ws_message.h"

struct OsModule;

enum FN_HELPER_STATUS : uint32_t { FN_HELPER_RUNS = 0, FN_HELPER_NO_RUNTIME = 2 };

// When the helper of exactly that name shows a window, that comes to the front. Otherwise a new one starts,
// and its open event gets the argument, which may be null. The session belongs to the helper's thread. Ten
// helpers are known by their names; further ones run until the process ends.
KX_API COB_THIS* FN_RunHelperApp(OsModule* instance, const char16_t* application,
                                 const char16_t* const* libraries, uint32_t count, uint32_t machine_code,
                                 const char16_t* argument, COB_THIS* sharing, FN_HELPER_STATUS* status);

// It waits until each has left its loop. Their threads then end their sessions.
KX_API void FN_TerminateHelperApps();

// The window becomes the parent of the session's windows while none of those is active. It is given back.
KX_API WsWindow FN_RunSetHelperWindow(COB_THIS* ctx, WsWindow window);
