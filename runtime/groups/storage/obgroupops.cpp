#include "groups/storage/obgroupops.h"

#include "classes/sources/obproperty.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obentry.h"
#include "kx_trace.h"
#include "shr/text/shr_text.h"

#include <string>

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

uint16_t main_class(COB_THIS* ctx, OB_GROUP* group) {
    return ob_type_reference(ctx, group, group->name_text());
}

// Whether the group can have an entry name that another one of the library has now: that one leaves the
// session, unless it is an ancestor.
bool can_take_name(COB_THIS* ctx, OB_GROUP* group, uint32_t other_id) {
    if (other_id == OB_NO_GROUP || other_id == group->id || main_class(ctx, group) == OB_NO_CLASS)
        return true;
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* other = ob_group_data(ctx, other_id);
    if (!other && ctx->last_error != OB_ERROR_NO_ENTRY)
        return false; // it is there, whatever is wrong with it
    constexpr int32_t SECOND_IS_ANCESTOR = 2;
    if (other && ob_find_type_ancestor(ctx, group, main_class(ctx, group), other, main_class(ctx, other)) ==
                     SECOND_IS_ANCESTOR)
        return true;
    return ob_free_group_slot(ctx, other_id);
}

// What is read on first use can't be found any more once the group has another place.
void load_companions(COB_THIS* ctx, uint32_t id) {
    ob_load_group_source(ctx, id);
    if (OB_GROUP* group = ob_group_data(ctx, id))
        ob_group_properties(ctx, group);
}

} // namespace

// --- By name -----------------------------------------------------------------------------------------------

OB_GROUP* ob_new_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                       OB_LOCK_STATE lock_state, OB_LOAD_STATE load_state) {
    return ob_loader_new_group(ctx, {library, entry, lock_state, load_state});
}

uint32_t ob_group_declare(COB_THIS* ctx, const char16_t* library, const char16_t* name, uint32_t class_id) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s", name);
    const std::u16string entry = qualified(ctx, name, class_id);
    return id_of(ob_group_load_by_name(ctx, library, entry.c_str(), OB_LOCK_NONE, true));
}

uint32_t ob_group_reference(COB_THIS* ctx, const char16_t* library, const char16_t* name, uint32_t class_id) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s (%s) OBThis : %x", name, library ? library : u"???", ctx);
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

// --- In their libraries ------------------------------------------------------------------------------------

uint32_t ob_copy_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                 const char16_t* to) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s", entry);
    return ob_lib_entry_copy(ctx, entry, from, to);
}

uint32_t ob_move_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                 const char16_t* to) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s", entry);
    return ob_lib_entry_move(ctx, entry, from, to);
}

uint32_t ob_delete_group(COB_THIS* ctx, uint32_t id) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group ID: %d", id);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && slot->entry_name && slot->library &&
           ob_lib_entry_delete_all(ctx, slot->library->name, slot->entry_name);
}

uint32_t ob_delete_group_with_name(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                   uint32_t class_id) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group : %s", name);
    const std::u16string entry = qualified(ctx, name, class_id);
    const uint32_t deleted = ob_lib_entry_delete_all(ctx, library, entry.c_str());
    ob_free_group_slot(ctx, ob_is_group_in_memory(ctx, library, entry.c_str()));
    return deleted;
}

uint32_t ob_move_group(COB_THIS* ctx, uint32_t id, const char16_t* library) {
    kx_trace(ctx, OB_TRACE_GROUPS, u"Group ID: %d  TO: %s", id, library);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->entry_name || !ob_liblist_find(library, ctx->lib_list))
        return 0;
    if (slot->library && shr_names_equal(slot->library->name, library))
        return 1;
    load_companions(ctx, id);
    ob_loader_move(ctx, id, library, std::u16string(slot->entry_name).c_str());
    return 1;
}

uint32_t ob_rename_group(COB_THIS* ctx, uint32_t id, const char16_t* name) {
    OB_GROUP* group = ob_group_data(ctx, id);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!group || !slot->library)
        return 0;
    kx_trace(ctx, OB_TRACE_GROUPS, u"Old Group : %s, New Group : %s", group->name_text(), name);
    const std::u16string entry = name + std::u16string(ob_extension_of(slot->entry_name));
    const std::u16string library = slot->library->name;
    if (!can_take_name(ctx, group, ob_is_group_in_memory(ctx, library.c_str(), entry.c_str())))
        return 0;
    const uint32_t stored = ob_add_const_text(ctx, group->pool, name);
    if (stored == OB_NO_CONST) {
        ctx->last_error = OB_ERROR_NO_GROUP;
        return 0;
    }
    load_companions(ctx, id);
    group->name = stored;
    ob_loader_move(ctx, id, library.c_str(), entry.c_str());
    return 1;
}
