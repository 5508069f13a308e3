// Groups made and found by name, and the system type group. Results are 1 or 0 unless it is said otherwise; a
// failure changes nothing.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// --- By name -----------------------------------------------------------------------------------------------
// Names without an extension get that of the system class. Ids are OB_NO_GROUP when there is no such group.

OB_GROUP* ob_new_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                       OB_LOCK_STATE lock_state, OB_LOAD_STATE load_state);
// Without a library, from the first one of the list that has it.
KX_API uint32_t ob_group_reference(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                   uint32_t class_id);
KX_API uint32_t ob_load_appl_group(COB_THIS* ctx);
KX_API OB_GROUP* ob_group_load_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                       OB_LOCK_STATE lock_state, bool create);
// For names alone: of a group that isn't loaded only its global symbols and constants are read.
KX_API OB_GROUP* ob_group_open_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry);

// --- Sources and working copies ----------------------------------------------------------------------------

// The sources are read once, or again; 0 leaves the reason in last_error.
KX_API uint32_t ob_load_group_source(COB_THIS* ctx, uint32_t id);
uint32_t ob_reload_group_source(COB_THIS* ctx, uint32_t id);

// The session keeps one group aside, with its sources, while a new version of it is tried.
KX_API void ob_delete_working_group(COB_THIS* ctx);

// --- The system type group ---------------------------------------------------------------------------------

KX_API uint32_t ob_open_typedef_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                      uint32_t flags);
// The session uses the other one's, which must outlive it.
KX_API uint32_t ob_share_typedef_group(COB_THIS* ctx, COB_THIS* other);
KX_API uint32_t ob_unshare_typedef_group(COB_THIS* ctx);
