// References to names of other groups, resolved.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

KX_API uint32_t ob_link_project(COB_THIS* ctx, uint32_t group);
// 1 when the entry is resolved, or its failure recorded; 0 after a run-time error.
uint32_t ob_resolve_external_reference(COB_THIS* ctx, OB_GROUP* group, OB_GLBSYM_ENTRY* entry);
