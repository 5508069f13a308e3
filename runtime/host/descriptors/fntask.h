// What the window system keeps for one session, from FN_Init to FN_Uninit. It is the session's thread's.
#pragma once

#include "kx_context.h"
#include "kx_object.h"
#include "os/os_thread.h"
#include "ws/ws_message.h"

#include <atomic>
#include <optional>
#include <vector>

struct OsModule;

constexpr uint32_t FN_RUN_IS_EXECUTABLE = 0x2; // in `run_flags`

// What a session has in common with all that descend from it, whichever of them ends first.
struct FN_FAMILY {
    std::atomic<uint32_t> start_tick = os_tick_ms();           // of the first one's application
    std::shared_ptr<class OB_SHARED_DIRECTORY> shared_objects; // under the session lock
};

struct FN_TASKINFO {
    // The run.
    OsModule* executable = nullptr;
    OsModule* start_instance = nullptr; // these two stay null unless an executable started it
    OsModule* previous_instance = nullptr;
    bool in_component_server = false;
    uint32_t run_flags = 0;
    int32_t show_command = -1; // for the first window
    uint32_t icon_id = 0;      // of the application's icon among the executable's resources
    OsHandle large_icon = 0;   // The host's own icons take its place.
    OsHandle small_icon = 0;
    std::u16string command_line;
    uint32_t start_tick = 0;
    std::shared_ptr<FN_FAMILY> family = std::make_shared<FN_FAMILY>();

    // The application. Both instances have root holders here.
    OB_OBJECT* application = nullptr;
    OB_CLASS_KEY application_class = OB_NO_CLASS_KEY;
    OB_OBJECT* message = nullptr;
    uintptr_t event_longparm = 0; // what the engine wrote last into the message object's `longparm`
    bool running = false;
    bool restart = false;
    bool suspended = false;                // no events are fired
    uint32_t dde_timeout = 0;              // ms
    std::vector<std::u16string> libraries; // of a deployed one

    // What ends with the application, by its own destructor.
    std::shared_ptr<struct FN_FILE_TABLE> files;
    std::shared_ptr<struct FN_MAIL_SESSIONS> mail;
    std::shared_ptr<struct FN_PRINT_JOBS> print_jobs;
    std::shared_ptr<class ShrHttpCookies> cookies; // of a session that works for a client

    // OLE.
    uint32_t ole_thread = OS_NO_THREAD; // that has entered the component layer for the session
    uint32_t ole_initialisations = 0;   // the uses that its controls have taken with KXROI_Init
    WsWindow in_place_control = 0;      // Its object has its menus and tools in the frame.

    // Message loops.
    std::atomic<uint32_t> loop_nesting = 0; // FN_SESSION_END reads it on a thread of its own.
    std::optional<uint32_t> delivery_depth; // the call level at which a message is being delivered
    uint32_t pending_exits = 0;             // each ends one loop
    uint32_t yields = 0;                    // of scripts that are waiting in one
    bool exit_loop = false;
    uint32_t idle_timer = 0; // while the Idle event is asked for
    uint32_t idle_seconds = 0;
    uint32_t last_activity = 0;
    std::optional<WsPoint> last_mouse_move;   // as the pump saw it
    std::optional<WsPoint> last_control_move; // as a window procedure saw it

    // Windows.
    std::shared_ptr<struct FN_RESCACHE> resources;
    std::shared_ptr<struct FN_ACTIVE_OBJECTS> active_objects;
    WsWindow active_window = 0;
    WsWindow mdi_client = 0;    // of the active frame
    OsHandle accelerators = 0;  // of the active window
    WsWindow event_window = 0;  // Functions that are called without a window take this one.
    WsWindow helper_window = 0; // the host's, in a helper application
    uint16_t pointer_kind = 0;  // The pointer is what a script has set last.
    std::shared_ptr<class FN_RESOURCE> named_cursor;
    uint32_t response_windows = 0;
    std::shared_ptr<struct FN_MENUS> menus;
    std::shared_ptr<struct FN_DRAG> drag;
    std::shared_ptr<struct FN_DDE_TASK> dde;
    bool in_menu_event = false;
};
