#include "api/kxtools.h"

#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"

#include <string>
#include <vector>

namespace {

// The main class of a menu that inherits; OB_NO_CLASS_KEY for any other entry.
OB_CLASS_KEY open_inherited_menu(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    if (!ob_extension_of(entry).starts_with(u".m"))
        return OB_NO_CLASS_KEY;
    uint16_t group;
    const std::u16string name(ob_object_name_of(entry));
    const OB_CLASS_KEY menu = ob_global_reference_in_lib(ctx, name.c_str(), library, &group, classes::menu);
    if (ob_key_type(menu) == OB_NO_CLASS)
        return OB_NO_CLASS_KEY;
    if (ob_is_class_inherited(ctx, group, ob_key_type(menu)))
        return menu;
    ob_restore_group(ctx, group);
    return OB_NO_CLASS_KEY;
}

std::vector<OB_CLASS_KEY> orphans_of(COB_THIS* ctx, uint32_t group) {
    uint32_t count;
    OB_CLASS_KEY* list = ob_get_orphaned_classes(ctx, group, &count);
    const std::vector orphans(list, list + count);
    ob_free_memory(ctx, list);
    return orphans;
}

bool has_orphans_in_ancestor(COB_THIS* ctx, OB_CLASS_KEY menu) {
    const OB_CLASS_KEY ancestor =
        ob_classhndl_indirect(ctx, ob_get_parent_class(ctx, ob_key_group(menu), ob_key_type(menu)));
    const OB_GROUP* group = ob_group_data(ctx, ob_key_group(ancestor));
    if (!group || !ob_is_class_inherited(ctx, group->id, ob_key_type(ancestor)))
        return false;
    const std::u16string library = ob_get_group_lib(ctx, group->id);
    const std::u16string entry = group->entry_name;
    return ob_find_orphan_class(ctx, library.c_str(), entry.c_str(), false) != OB_NO_ORPHANS;
}

} // namespace

OB_ORPHANS ob_find_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry, bool recurse) {
    const OB_CLASS_KEY menu = open_inherited_menu(ctx, library, entry);
    if (menu == OB_NO_CLASS_KEY)
        return OB_NO_ORPHANS;
    OB_ORPHANS found = OB_NO_ORPHANS;
    if (!orphans_of(ctx, ob_key_group(menu)).empty())
        found = recurse && has_orphans_in_ancestor(ctx, menu) ? OB_ORPHANS_IN_ANCESTOR_TOO : OB_ORPHANS_HERE;
    ob_restore_group(ctx, ob_key_group(menu));
    return found;
}

void ob_nuke_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    const OB_CLASS_KEY menu = open_inherited_menu(ctx, library, entry);
    if (menu == OB_NO_CLASS_KEY)
        return;
    const uint32_t group = ob_key_group(menu);
    ob_reload_group_source(ctx, group);
    const std::vector<OB_CLASS_KEY> orphans = orphans_of(ctx, group);
    for (const OB_CLASS_KEY orphan : orphans)
        ob_class_delete_and_withinclass(ctx, orphan, classes::menu);
    if (!orphans.empty())
        ob_group_save(ctx, group, library, u"");
    ob_restore_group(ctx, group);
}
