// The libraries that parts of the engine stand on, and that are loaded when such a part is first used. A
// machine may do without them.
#pragma once

#include "os/os_module.h"

// Like os_module_load, for a library without which `part` doesn't work. One that is missing is told on the
// standard error output, once, since most callers have no way to name it to a script.
OsModule* os_library_load(const char16_t* name, const char* part);
