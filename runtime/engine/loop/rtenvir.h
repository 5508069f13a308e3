// The interpreter's part in the life of a context: prepared once, then runs that start and stop.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// Also chooses the code page of byte text: Japanese, unless KX_DEFAULT_LOCALE says "system".
KX_API COB_THIS* rt_init(COB_THIS* ctx);
// The application's class and instance, which the context holds.
KX_API void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance);

KX_API uint32_t rt_start_run(COB_THIS* ctx);
// Calls that were posted don't run any more; instances end with their events.
KX_API uint32_t rt_stop_run(COB_THIS* ctx);
