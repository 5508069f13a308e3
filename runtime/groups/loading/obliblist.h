// The session's ordered list of libraries: where entries are looked for, and which sessions share loaded
// groups.
//
// It begins with the engine's own module. Libraries outside the list, from which a group was registered,
// stand at its end while they have a group that is locked or in use.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <string>
#include <vector>

enum OB_LIBRARY_KIND : uint32_t { OB_LIBRARY_LISTED = 0, OB_LIBRARY_ENGINE = 1, OB_LIBRARY_OUTSIDE = 2 };

// Replaces the list. Libraries that leave it take their groups along, whose instances run their destructor
// events; the others keep theirs, and what their classes descend from. 1, or 0 when nothing was
// changed: a child runtime uses the list, or the call comes from such an event.
KX_API uint32_t ob_set_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count, bool new_loader);
KX_API int32_t ob_add_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count); // 1 or -2
// 1, or -2 when a library that would leave has instances.
KX_API int32_t ob_validate_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count);
// The names given, in order, and the pointers to them in one block: the caller's. Null for an empty list.
KX_API char16_t** ob_get_liblist(COB_THIS* ctx, uint32_t* count);
std::vector<std::u16string> ob_library_names(COB_THIS* ctx); // the same
KX_API void ob_set_default_appl(COB_THIS* ctx, const char16_t* library, const char16_t* name);

// The records of a list, which may be null, to be walked while it changes.
std::vector<OB_LIBRARY*> ob_libraries_of(const ShrList* list);
const char16_t* ob_first_library_with(COB_THIS* ctx, const char16_t* entry); // a compiled one; null for none
OB_LIBRARY* ob_liblist_find(const char16_t* name, const ShrList* list);      // leaves the cursor alone
OB_LIBRARY* ob_liblist_add_entry(COB_THIS* ctx, ShrList* list, const char16_t* name, uint32_t kind);
void ob_liblist_remove_id(OB_LIBRARY* library, uint32_t id);
void ob_liblist_free(COB_THIS* ctx, ShrList* list);
void ob_liblist_clear_dirs(COB_THIS* ctx);
