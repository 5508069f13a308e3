// Loaders: one for each library list in use, shared by the sessions that run with it. A loader gives every
// group its id and keeps the one copy of it that all its sessions use.
//
// One process-wide lock guards all loaders and the reading of groups. It nests, and it is taken before a
// session's lock, never inside one: so nobody asks for a group's data while he holds a session's lock. No
// script runs under it: shared variables get their initial values when the outermost call returns.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// --- The session's loader ----------------------------------------------------------------------------------

// The module that holds the system types: the first library of every loader. A session that names none gets
// that of the sessions which are there already, and the engine's own when it is alone.
const char16_t* ob_engine_library(const COB_THIS* ctx);

// Gives the session the loader of these libraries, the engine's first. Sessions share it, unless this one has
// groups that it is to keep: then it gets a loader of its own, in which all ids mean what they did.
void ob_use_loader(COB_THIS* ctx, const char16_t* const* libraries, uint32_t count, bool keep_groups);
void ob_leave_loader(COB_THIS* ctx);
// Sessions that start later share the loader while its libraries are as it knows them. Who saves to one asks
// whether that is so, and then tells the loader that it knows the file again.
bool ob_loader_knows_file(const COB_THIS* ctx, const char16_t* library);
void ob_loader_note_file(const COB_THIS* ctx, const char16_t* library);
bool ob_loader_add_library(COB_THIS* ctx, const char16_t* name);

// --- Groups ------------------------------------------------------------------------------------------------
// What these return is in the session's group table. Null leaves the reason in the context's last_error.

struct OB_GROUP_PLACE {
    const char16_t* library;
    const char16_t* entry;
    OB_LOCK_STATE lock_state = OB_LOCK_NONE; // for a new slot
    OB_LOAD_STATE load_state = OB_LOAD_FULL; // of a group that is registered
    bool sources = false;
};

// Behind ob_group_data_srch. A group that is only partly built is read once like any other, though its
// library may have all of it by now: its users keep its address. It goes with the unlocked groups when the
// next compilation ends.
OB_GROUP* ob_loader_load(COB_THIS* ctx, uint32_t id);
// With `create` a group that has no entry yet is made. With the load state OB_LOAD_REDUCED the names of one
// that isn't loaded will do. Only in these two cases may the library be one outside the list.
OB_GROUP* ob_loader_find_or_load(COB_THIS* ctx, const OB_GROUP_PLACE& place, bool create);
OB_GROUP* ob_loader_find_by_name(COB_THIS* ctx, const char16_t* entry); // a loaded one, of any library
OB_GROUP* ob_loader_new_group(COB_THIS* ctx, const OB_GROUP_PLACE& place);

// Makes a group structure the group of that place, in place of the one that the session has there. Its id, or
// OB_NO_GROUP when the old one is in use; then the new one is still the caller's. Other sessions go on with
// the old one, whose code they may be running, and get the new one once they have let go of it.
uint32_t ob_loader_register(COB_THIS* ctx, OB_GROUP* group, const OB_GROUP_PLACE& place);
// The other way round: the caller gets the group, and the slot loses it. Null when other sessions have it
// too.
OB_GROUP* ob_loader_take_group(COB_THIS* ctx, uint32_t id);

// The id for an entry, the same each time; OB_NO_GROUP when there is none left.
uint32_t ob_loader_reserve_id(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
// The entry behind an id has got another name or library; the session's slot follows.
void ob_loader_move(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry);

// The session's own table of the group's shared variables, made from those of the group when there is none.
void ob_copy_shared_symbols_to_slot(COB_THIS* ctx, OB_GROUP* group, bool initialise);
// And back: the session's values, or these in their storable form, become what the group starts with.
void ob_copy_group_shrsym_data(COB_THIS* ctx, OB_GROUP* group);
void ob_set_group_variables(COB_THIS* ctx, OB_GROUP* group, OB_LOOKUP* values); // in the group's sub-pool

// Whether some session has read the sources into the group; and that this one has them now.
bool ob_loader_has_sources(const OB_GroupReference* reference);
void ob_loader_note_sources(OB_GROUP_SLOT* slot);

void ob_unbind_group_slot(COB_THIS* ctx, OB_GROUP_SLOT* slot); // ends the slot's hold on its group
KX_API void ob_release_group_reference(COB_THIS* ctx, OB_GroupReference* reference);

// --- For the builders --------------------------------------------------------------------------------------

// Frees all slots but the system types', that of `kept_id` and, when asked, the locked ones. The ids behind
// the last one kept are free again, so that a build numbers its groups without gaps.
void ob_loader_release_slots(COB_THIS* ctx, uint32_t kept_id, bool keep_locked);
// Gives these entries the ids from 0 on: those that they had when the executable (the context's module_path)
// was built. The libraries of all but the system's are found when the groups are loaded. Under any other ids
// the executable's groups lose their stored resolutions as they are read.
void ob_loader_init_session_table(COB_THIS* ctx, const char16_t* const* entries, uint32_t count);

// --- The process -------------------------------------------------------------------------------------------

// Opens the system type group for the session and makes it its current group; 1, or 0 when it isn't there.
// All sessions use the same one for each kind of code; it goes with the last of them.
uint32_t ob_loader_open_typedef(COB_THIS* ctx, const char16_t* library, const char16_t* entry);

ShrHeap* ob_group_heap(); // of all groups and group tables; shared by all threads
// When the process stops. Does nothing while a session has a loader.
KX_API void ob_destroy_group_loader_factory();
