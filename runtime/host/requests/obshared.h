// Shared objects: each lives in a session and thread of its own, and every session of the application reaches
// it by its name. A session has the directory of the names in common with its parent.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// Unregisters all at the end of the run; does nothing for a session with a parent.
KX_API void ob_clear_shared_objects(COB_THIS* ctx);

bool ob_has_shared_directory(
    COB_THIS* ctx); // whether a script of the application has asked for shared objects
