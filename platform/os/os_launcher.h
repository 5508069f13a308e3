// What the launcher program (tools/launcher) and the builder of executables agree on.
#pragma once

#include <climits>

constexpr char OS_LAUNCHER_FILE[] = "kxlaunch126"; // beside the engine

// The launcher holds one such record. In the copy that it makes, the builder finds it by its mark and enters
// the folder of the engine that he works with.
struct OsEngineHome {
    char mark[16] = "kx-engine-home:";
    char folder[PATH_MAX] = {};
};
