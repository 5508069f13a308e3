#include "groups/storage/obgroupops.h"

#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obsource.h"
#include "kx_log.h"

#include <string>
#include <utility>

namespace {

// The entry's name for an object of that class; empty without memory.
std::u16string qualified(COB_THIS* ctx, const char16_t* name, uint32_t class_id) {
    char16_t* entry = ob_get_qualified_name(ctx, name, class_id);
    const std::u16string copy = entry ? entry : u"";
    ob_free_memory(ctx, entry);
    return copy;
}

uint32_t id_of(const OB_GROUP* group) {
    return group ? group->id : OB_NO_GROUP;
}

} // namespace

// --- By name -----------------------------------------------------------------------------------------------

OB_GROUP* ob_new_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                       OB_LOCK_STATE lock_state, OB_LOAD_STATE load_state) {
    return ob_loader_new_group(ctx, {library, entry, lock_state, load_state});
}

uint32_t ob_group_reference(COB_THIS* ctx, const char16_t* library, const char16_t* name, uint32_t class_id) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s (%s) OBThis : %x", name, library ? library : u"???", ctx);
    const std::u16string entry = qualified(ctx, name, class_id);
    if (!library)
        library = ob_first_library_with(ctx, entry.c_str());
    return id_of(library ? ob_group_load_by_name(ctx, library, entry.c_str(), OB_LOCK_NONE, false)
                         : ob_loader_find_by_name(ctx, entry.c_str()));
}

uint32_t ob_load_appl_group(COB_THIS* ctx) {
    return ctx->appl_name && ob_group_load_by_name(ctx, ctx->appl_lib, ctx->appl_name, OB_LOCK_NONE, false);
}

OB_GROUP* ob_group_load_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                OB_LOCK_STATE lock_state, bool create) {
    return ob_loader_find_or_load(ctx, {library, entry, lock_state}, create);
}

OB_GROUP* ob_group_open_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    return ob_loader_find_or_load(ctx, {library, entry, OB_LOCK_NONE, OB_LOAD_REDUCED}, false);
}

// --- Sources and working copies ----------------------------------------------------------------------------

static uint32_t load_source(COB_THIS* ctx, uint32_t id, bool again) {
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

uint32_t ob_load_group_source(COB_THIS* ctx, uint32_t id) {
    return load_source(ctx, id, false);
}

uint32_t ob_reload_group_source(COB_THIS* ctx, uint32_t id) {
    return load_source(ctx, id, true);
}

void ob_delete_working_group(COB_THIS* ctx) {
    if (OB_GROUP* group = std::exchange(ctx->group_slots->set_aside, nullptr))
        ob_del_group_structure(ctx, group);
}
