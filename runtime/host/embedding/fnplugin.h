// Plug-ins: a host runs an application in a protected session of its own thread, and shows one of its windows
// inside one of the host's. A process may have several.
#pragma once

#include "h/obhost.h"
#include "ws/ws_message.h"

// What a host keeps of one plug-in. It stays where it is until the plug-in has stopped.
struct FN_PLUGIN {
    ShrHeap* heap = nullptr;
    COB_THIS* session = nullptr;
    OB_OBJECT* object = nullptr; // a root holder
    WsWindow window = 0;         // When the host has set it, the object isn't opened.
};

struct FN_PLUGIN_SETTINGS {
    OsModule* instance = nullptr;
    const char16_t* application = nullptr;
    const char16_t* const* libraries = nullptr;
    uint32_t library_count = 0;
    WsWindow parent = 0; // Without one the object isn't opened.
    WsSize size = {};
    uint32_t machine_code = 0;
    COB_THIS* sharing = nullptr;
    WsWindow open_in = 0;                 // the parent that the opening is given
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

// Serves requests and messages until the thread gets WM_USER or WM_QUIT. This and the next give 0.
KX_API int32_t FN_PluginPollLoop(COB_THIS* ctx);

// Closes the window, runs the application's close event and clears the record.
KX_API int32_t FN_PluginStop(FN_PLUGIN* plugin);
