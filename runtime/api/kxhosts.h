// For programs that host the engine, and want more of it than kxx.h offers them: runtimes, helper
// applications, plug-ins, forms, and applications that run as guests. docs/extensions.md tells how to
// use it.
//
// A session belongs to one thread. Its scripts are reached through kxi.h (CreateKXISessionRuntime). Texts end
// with a 0, and windows, menus and icons are 0 where there is none.
#pragma once

#include "kx_provider.h"
#include "kxi.h"
#include "kxx.h"

using kxMenu = uint32_t;
using kxIcon = uint32_t;

struct OsModule; // Null stands for the program itself.

// --- Runtimes ----------------------------------------------------------------------------------------------
// A runtime is a session with the system types and an application, whose open event isn't run. The host
// decides when scripts run, and whether a message loop does.
//
// Creation binds the calling thread to the new session; destruction binds it to the session's parent while
// that one's run lasts, or to none.

struct ShrHeap;
ShrHeap* shr_heap_create(uint32_t size_hint); // 0 will do.
void shr_heap_destroy(ShrHeap* heap);

// Null, with `ok` 0 and nothing left behind, when it can't be made. The heap stays the caller's. Without an
// application the default one is taken. `sharing` may be null; it lends its system types and its log, and
// is the parent of the new session. Either may end first.
KX_API COB_THIS* FN_RuntimeCreate(OsModule* instance, const char16_t* application,
                                  const char16_t* const* libraries, uint32_t count, ShrHeap* heap,
                                  uint32_t machine_code, COB_THIS* sharing, uint32_t* ok);
// The same without window state and application object, and always with a log of its own.
KX_API COB_THIS* FN_RuntimeCreateMinimum(OsModule* instance, const char16_t* application,
                                         const char16_t* const* libraries, uint32_t count, ShrHeap* heap,
                                         uint32_t machine_code, COB_THIS* sharing, uint32_t* ok);
// One with the parent's application and libraries, and a heap that ends with it. Several threads may call it
// at once, as long as the parent keeps its library list. It gives 0, or a failure below 0.
KX_API int32_t FN_RuntimeCreateFromParent(COB_THIS* parent, COB_THIS** out);
// One without an application object, which uses its parent's libraries and loaded groups. It must end before
// the parent, whose library list stays as it is until then. It gives 0, or a failure below 0.
KX_API int32_t ob_create_child_runtime(COB_THIS* parent, COB_THIS** out);

// The close event isn't run. The result is 1.
KX_API uint32_t FN_RuntimeDestroy(COB_THIS* ctx);
KX_API uint32_t FN_RuntimeDestroyMinimum(COB_THIS* ctx);

// Serves the session's requests and its thread's messages until a script or a window ends the loop.
KX_API uint32_t FN_RunMessageLoop(COB_THIS* ctx);
// A thread of its own takes the session over, and serves it until the second call. With the flag that ends
// the session too, which may last longer than the call. They give 0, or a failure below 0.
KX_API int32_t ob_activate_session(COB_THIS* ctx);
KX_API int32_t ob_deactivate_session(COB_THIS* ctx, uint32_t destroy);

// --- The windows of a session ------------------------------------------------------------------------------

KX_API kxWindow FN_RtActiveWnd(COB_THIS* ctx);
KX_API uint32_t FN_RtHandle(COB_THIS* ctx, kxWindow window); // 1 when it is one of the session's

// The windows that a global variable of their class's name holds, and the menus of windows to which that
// applies. Names and variables stay the session's (CreateKXIValueRuntime reads them), and so does the block.
struct FN_HELD_OBJECT {
    const char16_t* name;
    uint16_t class_id; // of the system class
    const OBDATA* variable;
};
KX_API FN_HELD_OBJECT* FN_RtWndInfo(COB_THIS* ctx, uint32_t* count);
KX_API FN_HELD_OBJECT* FN_RtMenuInfo(COB_THIS* ctx, uint32_t* count);

// With the selector 0 it gives the session of a window object.
KX_API uintptr_t FN_RtWndProp(kxWindow window, uint32_t selector);
KX_API uint32_t FN_RtWndAccel(kxWindow window); // its table of accelerators
KX_API kxMenu FN_RtWndMenu(kxWindow window);
// The micro-help text of the item that a WM_MENUSELECT tells of; null for none.
KX_API const char16_t* FN_RtWndMenuSelect(kxWindow window, uintptr_t wparam, kxMenu menu);

// Wakes the loop that serves the instance's window, or else the thread's. The value is for who looks at
// messages.
KX_API uint32_t FN_PostedRoutine(COB_THIS* ctx, OB_OBJECT* instance, intptr_t value);

// --- What its scripts use ----------------------------------------------------------------------------------

// The user composes a message to which the file is attached. The result is 0, or that of a failure; in a
// session without window state it always fails.
KX_API uint32_t FN_MailWithAttachment(COB_THIS* ctx, kxWindow parent, const char16_t* path);

// A host can name it as the hook of a file dialog. It leaves everything to the dialog.
KX_API intptr_t FN_FileDlgHook(kxWindow dialog, uint32_t message, uintptr_t wparam, intptr_t lparam);

// --- Helper applications -----------------------------------------------------------------------------------
// They are further applications, each in a runtime and on a thread of its own. Any thread may call.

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
KX_API kxWindow FN_RunSetHelperWindow(COB_THIS* ctx, kxWindow window);

// --- Plug-ins ----------------------------------------------------------------------------------------------
// A plug-in is an application in a protected session of the host's own thread, which shows one of its windows
// inside one of the host's. A process may have several.

// What a host keeps of one plug-in. It stays where it is until the plug-in has stopped.
struct FN_PLUGIN {
    ShrHeap* heap = nullptr;
    COB_THIS* session = nullptr;
    OB_OBJECT* object = nullptr; // It is held until the plug-in stops.
    kxWindow window = 0;         // When the host has set it, the object isn't opened.
};

struct FN_PLUGIN_SETTINGS {
    OsModule* instance = nullptr;
    const char16_t* application = nullptr;
    const char16_t* const* libraries = nullptr;
    uint32_t library_count = 0;
    kxWindow parent = 0; // Without one the object isn't opened.
    int32_t width = 0;
    int32_t height = 0;
    uint32_t machine_code = 0;
    COB_THIS* sharing = nullptr;
    kxWindow open_in = 0;                 // the parent that the opening is given
    const char16_t* class_name = nullptr; // of the object; null for none
    const char16_t* command_line = nullptr;
    OB_ICONTEXT* provider = nullptr;
};

// After the first two failures nothing is left. After the other two the plug-in must still be stopped.
enum FN_PLUGIN_STATUS : int32_t {
    FN_PLUGIN_STARTED = 0,
    FN_PLUGIN_NO_HEAP = -1,
    FN_PLUGIN_NO_RUNTIME = -2,
    FN_PLUGIN_NO_WINDOW = -3,
    FN_PLUGIN_NO_OBJECT = -4,
};

// Runs the application's open event, and then creates and opens the object.
KX_API FN_PLUGIN_STATUS FN_PluginStart(const FN_PLUGIN_SETTINGS* settings, FN_PLUGIN* plugin);

// Serves requests and messages until somebody posts KXW_USER to the thread, which is the window 0, or the
// thread is to quit. This and the next give 0.
KX_API int32_t FN_PluginPollLoop(COB_THIS* ctx);

// Closes the window, runs the application's close event and clears the record.
KX_API int32_t FN_PluginStop(FN_PLUGIN* plugin);

// --- Guests ------------------------------------------------------------------------------------------------
// An application, one of its windows or components that are being debugged run inside a session that has an
// application already. Afterwards the session has its own one back.

// The key of a class of the session's application. Its upper half is 0xFFFF when there is no such class. The
// group comes too.
KX_API uint32_t ob_global_reference(COB_THIS* ctx, const char16_t* name, uint16_t* group);

constexpr uint32_t FN_RUN_UNCHECKED = 0x1; // in the flags: classes are trusted to fit, as in an executable

struct FN_GUEST_APPLICATION {
    OsModule* instance = nullptr;
    const char16_t* library = nullptr;
    const char16_t* name = nullptr;
    kxIcon large_icon = 0;
    kxIcon small_icon = 0;
    uint32_t flags = 0; // They become the run's own flags.
};

// Each gives 0 when the application can't be linked, and no script has run then. Otherwise it gives 1.
KX_API int32_t FN_RunApplication(COB_THIS* ctx, const FN_GUEST_APPLICATION* application);

// The application's open and close events aren't run, and a child window opens as a pop-up. With `suspend` no
// event is fired at all. It gives -1 when the window couldn't be opened.
KX_API int32_t FN_RunWindow(COB_THIS* ctx, const FN_GUEST_APPLICATION* application, uint32_t window_class,
                            uint32_t suspend);

// Between these two the session runs, without an application object and without a loop. One session at a time
// does that.
KX_API int32_t FN_StartZephraDebug(COB_THIS* ctx, const FN_GUEST_APPLICATION* application);
KX_API int32_t FN_StopZephraDebug(COB_THIS* ctx);

// --- Forms -------------------------------------------------------------------------------------------------
// A form is a window object that opens as a sheet of the host's own frame.

struct DBI_CONNECTION;

// It is called while the form is being created, and gives the menu for the list of windows.
using FN_FORM_CALLBACK = kxMenu (*)(kxWindow form, uint32_t reason, kxWindow replaced, intptr_t unused);
constexpr uint32_t FN_FORM_IS_CREATED = 1; // the only reason

struct FN_FORM {
    uint32_t autocommit = 0;
    kxWindow replaced = 0; // the host's sheet whose place and size the form takes
    kxWindow active_window = 0;
    kxWindow mdi_client = 0;
    DBI_CONNECTION* connection = nullptr; // It is lent to `sqlca`.
    kxMenu menu = 0;                      // for a form that has none of its own
    FN_FORM_CALLBACK callback = nullptr;
    uint32_t window_class = 0; // as ob_global_reference gives it
};

KX_API uint32_t FN_RunForm(COB_THIS* ctx, const FN_FORM* form); // It gives 1 when the sheet was created.
