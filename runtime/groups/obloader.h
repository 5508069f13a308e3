// Loaders: one for each library list in use, shared by the sessions that run with it. A loader keeps, per
// library, the references to the groups read from it; a reference owns the one copy of its group.
//
// One process-wide lock guards all loaders, their libraries and the reading of groups. It nests, and it is
// taken before a session's lock, never inside one.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <string>
#include <vector>

struct OB_LoaderLibrary {
    std::u16string name;
    std::vector<OB_GroupReference*> references; // in the order they came
};

struct OB_GroupLoader {
    std::vector<OB_LoaderLibrary*> libraries;   // 0: the module with the system types; then the list in order
    std::vector<OB_GroupReference*> references; // by group id; null until asked for
    uint32_t id_count = 0;
    uint32_t count = 0; // sessions that use it, and callers that hold it
};

// What happens to a group when it is registered or found.
struct OB_GROUP_PLACE {
    const char16_t* library;
    const char16_t* entry;
    OB_LOCK_STATE lock_state = OB_LOCK_NONE;
    OB_LOAD_STATE load_state = OB_LOAD_FULL;
    bool sources = false;
    uint32_t id = OB_NO_GROUP; // or reserve one
};

// The session's own loader, held for the caller until ob_release_loader; null when it has none.
OB_GroupLoader* ob_hold_loader(COB_THIS* ctx);
// Gives the session the loader of these libraries: a shared one, unless `unshared`.
OB_GroupLoader* ob_use_loader(COB_THIS* ctx, const char16_t* const* names, uint32_t count, bool unshared);
void ob_release_loader(COB_THIS* ctx, OB_GroupLoader* loader);

OB_GROUP* ob_loader_load(COB_THIS* ctx, uint32_t id, bool reload); // behind ob_group_data_srch
// Errors are left in the context's last_error.
OB_GROUP* ob_loader_find_or_load(COB_THIS* ctx, const OB_GROUP_PLACE& place, bool create);
void ob_loader_register(COB_THIS* ctx, OB_GROUP* group, const OB_GROUP_PLACE& place); // group may be null
OB_GROUP* ob_loader_new_group(COB_THIS* ctx, const OB_GROUP_PLACE& place);
OB_GroupReference* ob_loader_find_by_name(COB_THIS* ctx, const char16_t* entry); // bound into the session
bool ob_loader_add_library(COB_THIS* ctx, const char16_t* name);
void ob_loader_move(COB_THIS* ctx, OB_GroupReference* reference, const char16_t* library);
void ob_loader_rename(COB_THIS* ctx, OB_GroupReference* reference, const char16_t* entry);

// For the builders: frees the slots that aren't kept, and lays out a table for packed names.
void ob_loader_release_slots(COB_THIS* ctx, bool keep_system, uint32_t kept_id, bool keep_locked);
void ob_loader_init_session_table(COB_THIS* ctx, const char16_t* names, uint32_t count);

KX_API void ob_release_group_reference(COB_THIS* ctx, OB_GroupReference* reference);
KX_API OB_LOAD_STATE ob_get_group_load_state(const OB_GroupReference* reference);
KX_API OB_GROUP* ob_get_groupref_group(const OB_GroupReference* reference);
void ob_bind_group_slot(COB_THIS* ctx, OB_GroupReference* reference, OB_LOCK_STATE lock_state, bool copy);
void ob_copy_shared_symbols_to_slot(COB_THIS* ctx, OB_GROUP* group, bool initialise);

// The system type group, opened once per process and kind of code, and shared.
uint32_t ob_loader_open_typedef(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
ShrHeap* ob_group_heap();                      // of all groups; shared by all threads
KX_API void ob_destroy_group_loader_factory(); // when the process stops
