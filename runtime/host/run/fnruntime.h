// Runtimes for other hosts than an executable: a session with the system types and an application, whose
// open event isn't run. The host decides when scripts run, and whether a message loop does.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <span>

struct OsModule;

// What is a client's lies in his session: an error in it opens no box on the server's screen, and what web
// services know him by is his own.
enum class FN_WORKS_FOR { Application, Client };

struct FN_RUNTIME {
    OsModule* instance = nullptr;
    const char16_t* application = nullptr; // null: the default one
    std::span<const char16_t* const> libraries = {};
    ShrHeap* heap = nullptr; // It stays the caller's.
    uint32_t machine_code = 0;
    COB_THIS* sharing = nullptr;
    bool is_minimum = false; // without window state and application object, and with a log of its own
    FN_WORKS_FOR works_for = FN_WORKS_FOR::Application;
};

// Null, with nothing left behind, when it can't be made. The session that shares lends its system types and
// its log, and is the parent of the new one; either may end first. The calling thread is bound to the new
// session.
[[nodiscard]] COB_THIS* FN_CreateRuntime(const FN_RUNTIME& runtime);

// The close event isn't run. The thread is bound to the session's parent afterwards, while that one's run
// lasts, or to none. The result is 1.
KX_API uint32_t FN_RuntimeDestroy(COB_THIS* ctx);

// Without the extension of its entry; the default application's when the session has none.
std::u16string FN_ApplicationName(const COB_THIS* ctx);
