// Groups written to the session's log in readable form, for the engine's developers: their names,
// constants, types and classes, and the code of their routines.
//
// Each detail has a log category of its own and is left out while that is off. Damaged groups can be dumped
// too.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

enum OB_DUMP_LOG : uint32_t {
    OB_LOG_DUMP_GROUP = 43,
    OB_LOG_DUMP_CLASSES = 44,
    OB_LOG_DUMP_ROUTINES = 45,
    OB_LOG_DUMP_LOADED = 46, // each group is dumped after it was loaded
    OB_LOG_DUMP_SAVED = 47,  // ... after it was written
};

KX_API void ob_dump_group(COB_THIS* ctx, const OB_GROUP* group);
KX_API void ob_dump_routine(COB_THIS* ctx, const OB_GROUP* group, const OB_TYPE_DESCRIPT* type,
                            const OB_PROTO_ENTRY* prototype, const OB_ROUTINE_ENTRY* routine,
                            uint32_t category);

// Item by item, then byte by byte.
void ob_dump_pool(COB_THIS* ctx, const OB_CONPOOL* pool, const char16_t* title, uint32_t category);
