// The collector: destroys the instances that nothing refers to, and lets go of the groups that nobody uses.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// Runs scripts: the destructor events of what it collects. Unforced calls act only after the context's
// interval.
KX_API uint32_t ob_run_garbage_collection(COB_THIS* ctx, uint32_t forced);
void ob_mark_group_used(COB_THIS* ctx, const OB_GROUP* group);
