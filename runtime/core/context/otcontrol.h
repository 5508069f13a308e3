// Built-in functions by which scripts act on the engine itself. Those with an argument count follow the
// protocol of built-ins: they read their arguments with the getters and return 1.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API uint32_t ot_cause_gpf(COB_THIS* ctx, uint32_t count); // for testers: provokes nothing any more
KX_API uint32_t ot_GarbageCollect(COB_THIS* ctx, uint32_t count);
KX_API uint32_t ot_GarbageCollectGetTimeLimit(COB_THIS* ctx, uint32_t count);
KX_API uint32_t ot_GarbageCollectSetTimeLimit(COB_THIS* ctx, uint32_t count);

// One generator for each thread; the same seed gives the same sequence.
KX_API void ot_randomize(COB_THIS* ctx, uint32_t seed);
KX_API int32_t ot_rand(COB_THIS* ctx, int32_t n); // 1 to n, but never above 32768; 0 when n is below 1

KX_API uint32_t ot_halt(COB_THIS* ctx, uint32_t close); // `close`: the application's close event runs first
