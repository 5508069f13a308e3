// References to names of other groups, resolved; and what goes wrong while applications are built.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

KX_API uint32_t ob_link_project(COB_THIS* ctx, uint32_t group);

// 1 when the entry is resolved, or its failure recorded; 0 after a run-time error. Loads groups, so the entry
// may have moved afterwards.
uint32_t ob_resolve_external_reference(COB_THIS* ctx, OB_GROUP* group, OB_GLBSYM_ENTRY* entry);

// Adds a message about `argument` to the session's link errors, with the group that it is referred to from,
// if any. 1 when the build may go on; 0 when it stops, or when this is a run: then it becomes a run-time
// error.
uint32_t ob_report_build_error(COB_THIS* ctx, uint32_t message, const OB_GROUP* from,
                               const char16_t* argument);
