// Runs inside a session that belongs to a development environment: of an application, of one of its windows,
// or of components that are being debugged. Afterwards the session has its own application back.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "ws/draw/ws_objects.h"

struct OsModule;

constexpr uint32_t FN_RUN_UNCHECKED = 0x1; // in the flags: classes are trusted to fit, as in an executable

struct FN_GUEST_APPLICATION {
    OsModule* instance = nullptr;
    const char16_t* library = nullptr;
    const char16_t* name = nullptr;
    WsIcon large_icon = 0;
    WsIcon small_icon = 0;
    uint32_t flags = 0; // They become the task's `run_flags`.
};

// Each gives 0 when the application can't be linked, and no script has run then. Otherwise it gives 1.
KX_API int32_t FN_RunApplication(COB_THIS* ctx, const FN_GUEST_APPLICATION* application);

// The application's open and close events aren't run, and a child window opens as a pop-up. With `suspend` no
// event is fired at all. It gives -1 when the window couldn't be opened.
KX_API int32_t FN_RunWindow(COB_THIS* ctx, const FN_GUEST_APPLICATION* application, OB_CLASS_KEY window_class,
                            uint32_t suspend);

// Between these two the session runs, without an application object and without a loop. One session at a time
// does that.
KX_API int32_t FN_StartZephraDebug(COB_THIS* ctx, const FN_GUEST_APPLICATION* application);
KX_API int32_t FN_StopZephraDebug(COB_THIS* ctx);
