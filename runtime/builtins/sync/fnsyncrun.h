// One run of the synchronisation client, whose notifications become events of the object.
#pragma once

#include "core/context/obowned.h"
#include "shr/services/shr_sync.h"

// Those up to this version end a run with its last notification, and know no wish to cancel.
inline bool FN_SyncServerIsOld(const SyncEngine& engine) {
    constexpr int32_t LAST_OLD_VERSION = 9;
    return engine.settings.server_version.value_or(0) <= LAST_OLD_VERSION;
}

// Lets the object's script change the command line.
void FN_SyncPreview(COB_THIS* ctx, OB_OBJECT* object, std::u16string& command_line);

// Takes the thread's messages until the client has ended, and gives its exit code. There is none when it
// couldn't be started, when it was killed, and when the application is ending. The events can destroy the
// object, so the caller keeps the engine alive.
std::optional<int32_t> FN_SyncRun(COB_THIS* ctx, OB_OBJECT* object, SyncEngine& engine,
                                  std::u16string_view command_line);
