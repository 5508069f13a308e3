// Groups saved, and the versions of a group that the development environment keeps beside each other.
#include "groups/storage/obgroupops.h"

#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obsource.h"
#include "kx_trace.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <string>
#include <utility>

namespace {

// Where the session has a group, told in texts of its own.
struct Home {
    explicit Home(const OB_GROUP_SLOT* slot)
        : library(slot->library ? slot->library->name : u""), entry(slot->entry_name),
          lock_state(slot->lock_state) {}

    OB_GROUP_PLACE place(bool sources) const {
        return {library.c_str(), entry.c_str(), lock_state, OB_LOAD_FULL, sources};
    }

    std::u16string library;
    std::u16string entry;
    OB_LOCK_STATE lock_state;
};

uint32_t load_source(COB_THIS* ctx, uint32_t id, bool again) {
    ctx->last_error = OB_ERROR_NONE;
    if (id == OB_NO_GROUP)
        return 0;
    OB_GROUP* group = ob_group_data(ctx, id);
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!group || (slot->sources_loaded && !again))
        return 1;
    if (again || !ob_loader_has_sources(slot->reference))
        ctx->last_error = ob_group_read_source(ctx, ob_get_group_lib(ctx, id), slot->entry_name, group);
    if (ctx->last_error)
        return 0;
    ob_loader_note_sources(slot);
    return 1;
}

// Whether the group is loaded with all the sources that it has: saving it without would lose them.
bool load_with_sources(COB_THIS* ctx, uint32_t id) {
    return ob_group_data(ctx, id) && (load_source(ctx, id, false) || ctx->last_error == OB_NO_SOURCES);
}

// Another group of that name in the library gives way.
bool make_room(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry) {
    const uint32_t other = ob_is_group_in_memory(ctx, library, entry);
    return other == id || other == OB_NO_GROUP || ob_free_group_slot(ctx, other);
}

} // namespace

// --- Sources -----------------------------------------------------------------------------------------------

uint32_t ob_load_group_source(COB_THIS* ctx, uint32_t id) {
    return load_source(ctx, id, false);
}

uint32_t ob_reload_group_source(COB_THIS* ctx, uint32_t id) {
    return load_source(ctx, id, true);
}

// --- Saving ------------------------------------------------------------------------------------------------

uint32_t ob_group_save(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* comment) {
    if (!load_with_sources(ctx, id))
        return 0;
    const Home home(ob_group_slot(ctx, id));
    const bool moves = !shr_names_equal(home.library, library);
    if (moves && !make_room(ctx, id, library, home.entry.c_str()))
        return 0;
    if (const uint32_t error = ob_group_write_entry(ctx, library, id, true, comment)) {
        ctx->last_error = error;
        return 0;
    }
    if (moves)
        ob_loader_move(ctx, id, library, home.entry.c_str());
    return 1;
}

uint32_t ob_group_save_win(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* comment,
                           uint32_t window) {
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return 0;
    const uint16_t flags = group->flags;
    if (group->system_class == classes::window)
        group->flags =
            static_cast<uint16_t>((flags & ~OB_GROUP_IS_WINDOW) | (window ? OB_GROUP_IS_WINDOW : 0));
    const uint32_t saved = ob_group_save(ctx, id, library, comment);
    if (!saved)
        group->flags = flags;
    return saved;
}

// --- Versions ----------------------------------------------------------------------------------------------

uint32_t ob_replace_group(COB_THIS* ctx, uint32_t id, OB_GROUP* group) {
    OB_GROUP* old = ob_loader_take_group(ctx, id);
    if (!old)
        return 0;
    const Home home(ob_group_slot(ctx, id));
    const bool had_sources = ob_group_slot(ctx, id)->sources_loaded;
    const bool made_in_memory = !group->shared_copied; // so the library has no sources for it
    if (ob_loader_register(ctx, group, home.place(made_in_memory)) != OB_NO_GROUP)
        return 1;
    ob_loader_register(ctx, old, home.place(had_sources));
    return 0;
}

uint32_t ob_restore_group(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->reference)
        return 1;
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s", slot->entry_name);
    ob_remove_group(ctx, slot->reference->group);
    return !slot->reference;
}

uint32_t ob_save_working_group(COB_THIS* ctx, uint32_t id) {
    OB_GROUP* group = load_with_sources(ctx, id) ? ob_loader_take_group(ctx, id) : nullptr;
    if (!group)
        return 0;
    ob_delete_working_group(ctx);
    ctx->saved_working_group = group;
    return 1;
}

void ob_delete_working_group(COB_THIS* ctx) {
    if (OB_GROUP* group = std::exchange(ctx->saved_working_group, nullptr))
        ob_del_group_structure(ctx, group);
}

uint32_t ob_restore_working_group(COB_THIS* ctx) {
    OB_GROUP* group = ctx->saved_working_group;
    const OB_GROUP_SLOT* slot = group ? ob_group_slot(ctx, group->id) : nullptr;
    if (!slot || !slot->entry_name || ob_loader_register(ctx, group, Home(slot).place(true)) == OB_NO_GROUP)
        return 0;
    ctx->saved_working_group = nullptr;
    return 1;
}
