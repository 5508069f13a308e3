// The system type group, declared from its definition through the calls that compiling uses.
#pragma once

#include "kx_group.h"
#include "table.h"

// `group` is empty, and the session's system type group.
void declare_system_types(COB_THIS* ctx, OB_GROUP* group, const Definition& definition);
