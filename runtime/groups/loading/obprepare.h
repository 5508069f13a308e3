// What is done to a group right after it was read, and the binding of groups compiled to machine code.
#pragma once

#include "classes/instances/obrtclass.h"

#include <string>

// 1 when the group is ready for use; otherwise its reader lets go of it. `skip`: of a group that is only
// there to be looked at.
uint32_t ob_prepare_loaded_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* entry,
                                 const char16_t* library, bool skip);
// The same results for the steps.
uint32_t ob_resolve_inherited_classes(COB_THIS* ctx, OB_GROUP* group);
// Builds the virtual tables of all classes, anew from their prototypes when an ancestor was compiled later.
uint32_t ob_validate_group_classes(COB_THIS* ctx, OB_GROUP* group, bool free_overrides);
// The compiler calls this once the group has its members: descendants that were loaded meanwhile, because it
// names them, get their virtual tables anew.
KX_API void ob_refit_descendants(COB_THIS* ctx, OB_GROUP* group);

// --- Machine code ------------------------------------------------------------------------------------------

// Every group compiled to machine code has this function in its module, under the name
// ob_entry_point_of(its entry). It hands over tables that live as long as the module.
using OB_GET_VTABLE_INFO = void (*)(COB_THIS* ctx, uint32_t group, const OB_VTABLE_INFO** out);

// In a session that runs machine code the classes get their compiled functions. Without them, which is a
// run-time error, the group stays loaded.
void ob_bind_group_runtime_classes(COB_THIS* ctx, OB_GROUP* group, const char16_t* library);
std::string ob_entry_point_of(std::u16string_view entry); // getVtableInfo_, and the name as an identifier
// That identifier, cut to the buffer's size. Of a character beyond ASCII only the low byte counts.
KX_API void ob_sanitize_kx_name(void* unused, char16_t* out, uint32_t size, const char16_t* name);
KX_API uint32_t ob_group_get_next_index(uint32_t unused);
