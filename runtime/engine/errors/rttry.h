// Try statements and the subroutines that their finally code is compiled into: two stacks of records.
//
// An exception travels so: raised, it is pending; the dispatch makes it the saved one; a catch clause that
// fits clears it; a subroutine parks it in its record until it returns; the end of the statement makes what
// is still saved pending again. One that leaves finally code ends the statement, and what was parked there is
// forgotten. Records belong to the call level at which they were pushed, and none outlives the run of the
// block that pushed it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

enum RT_TRY_STATE : uint32_t { RT_IN_TRY, RT_IN_CATCH, RT_IN_FINALLY };

struct RT_TRY_RECORD {
    uint32_t catch_location;
    uint32_t finally_location;
    uint32_t level;
    uint32_t depth; // of the evaluation stack
    RT_TRY_STATE state;
    RT_TRY_RECORD* below;
};

struct RT_GOSUB_RECORD {
    uint32_t return_location;
    uint32_t level;
    OB_OBJECT* saved_exception;     // a root holder
    bool had_exception;             // when it was pushed: the subroutine can destroy it
    const RT_TRY_RECORD* statement; // the innermost one, whose finally code this is
    RT_GOSUB_RECORD* below;
};

// Pushing gives false, with 20608 raised, without memory. Popping takes the top record whatever its level,
// and gives the new top one. "Get" looks at the top record only, "find" below it too.
bool ob_push_exception(COB_THIS* ctx, uint32_t catch_location, uint32_t finally_location);
RT_TRY_RECORD* ob_pop_exception(COB_THIS* ctx);
RT_TRY_RECORD* ob_get_level_exception(const COB_THIS* ctx);

bool ob_push_gosub(COB_THIS* ctx, uint32_t return_location);
RT_GOSUB_RECORD* ob_pop_gosub(COB_THIS* ctx);
RT_GOSUB_RECORD* ob_get_level_gosub(const COB_THIS* ctx);

// Takes the saved exception out of the context into a root holder, and back unless another was saved
// meanwhile.
void rt_park_saved_exception(COB_THIS* ctx, OB_OBJECT** holder);
void rt_unpark_saved_exception(COB_THIS* ctx, OB_OBJECT** holder);

// Makes a KXXRuntimeError pending, without a location; nothing happens when none can be made.
KX_API void rt_throw_extension_error(COB_THIS* ctx, uint32_t message, const char16_t* detail,
                                     const char16_t* class_name, const char16_t* routine);
