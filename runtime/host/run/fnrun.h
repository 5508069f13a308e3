// The run of an application: from the one call of its executable to the exit code; and the steps in the life
// of the application object, which other hosts take themselves.
#pragma once

#include "host/requests/obdispatch.h"
#include "kx_context.h"
#include "kx_export.h"

#include <string>

struct OsModule;

// --- Executables -------------------------------------------------------------------------------------------

struct FN_RUNEXEINFO {
    OsModule* instance = nullptr; // null: the running program
    OsModule* previous_instance = nullptr;
    const char16_t* command_line = nullptr; // the arguments alone (os_command_line)
    int32_t show_command = 1;               // for the first window
    uint32_t icon_id = 0;
    uint32_t machine_code = 0;
    const char16_t* file = nullptr; // that has the application, when it isn't the instance's own
    OB_POSTING_LIMIT last_work = OB_AFTER_LAST_WINDOW;
};

// The exit code is what the scripts leave in the `longparm` of the message object, else 0. In place of 0 it
// is 1 when the application couldn't be started, an uncaught error has ended it, or posted calls were left.
// All 32 bits are given (os_exit_status). A process runs one executable at a time.
KX_API int32_t FN_RunExecutable(OsModule* instance, OsModule* previous_instance, const char16_t* command_line,
                                int32_t show_command, uint32_t icon_id, uint32_t machine_code);
KX_API int32_t FN_RunExecutableEx(const FN_RUNEXEINFO* info);

// --- The application object --------------------------------------------------------------------------------
// For sessions with window state. 1 or 0, unless it is said otherwise.

KX_API uint32_t FN_AppCreate(COB_THIS* ctx, OB_CLASS_KEY application_class);
KX_API uint32_t FN_AppOpen(COB_THIS* ctx, OB_CLASS_KEY application_class); // creates it too
KX_API int32_t FN_AppClose(COB_THIS* ctx, uint32_t run_close_event);       // gives the exit code
KX_API void FN_AppRelease(COB_THIS* ctx); // what the session has for it; part of FN_AppClose

// The open event alone, with that argument. False when it has no script or fails.
bool FN_AppFireOpen(COB_THIS* ctx, const std::u16string& argument);
// The same of an application that is ending. So a halt in its close event ends the event, and doesn't begin
// it again.
void FN_AppFireClose(COB_THIS* ctx);

// Runs what was posted, and what that posts, until it opens the first window.
void FN_AppRunPosted(COB_THIS* ctx);
// The same for an application that is to end. False when it takes longer: people have been told that calls
// are left.
bool FN_AppFinishPosted(COB_THIS* ctx, OB_POSTING_LIMIT limit);

// Does that, and runs the message loop as long as windows are open. False when calls are left.
bool FN_AppServe(COB_THIS* ctx, OB_POSTING_LIMIT last_work = OB_AFTER_LAST_WINDOW);

// Serve requests and messages until the loop is told to end; they nest. The result is 0.
KX_API uint32_t FN_AppMessageLoop(COB_THIS* ctx);
KX_API uint32_t FN_RunMessageLoop(COB_THIS* ctx);

// The loop of a window for which a script waits. A WM_QUIT goes on to the loops round it.
void FN_AppModalLoop(COB_THIS* ctx);
