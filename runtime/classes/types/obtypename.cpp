// Types by their names, the names of types, and how types are related.
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <string>

namespace {

// The text may be a piece of a longer one without a terminator, so it goes through a string of its
// own first. The result lives in the session's subpool.
char16_t* to_caller(COB_THIS* ctx, std::u16string_view text) {
    return ob_dup_string_in_subpool(ctx, std::u16string(text).c_str(), ctx->session_subpool);
}

OB_CLASS_KEY key_of(const OB_CLASS_REF& type) {
    return type.group ? ob_class_key(type.group->id, type.handle) : OB_NO_CLASS_KEY;
}

} // namespace

// --- From names to types -----------------------------------------------------------------------------------

uint16_t ob_type_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    // Gives OB_NO_CLASS when the group, its types or the name are missing.
    if (!group || !group->types)
        return OB_NO_CLASS;
    LookSymTable* classes = &group->types->classes;
    // Deleted types of a group read from a library are found too.
    uint32_t id = ob_looksym_reference(ctx, classes, LowerName(name).text());
    // An id without an entry belongs to a deleted type, and the search goes on to the next id for
    // the same name.
    while (id != OB_NO_ID && !ob_looksym_entry(classes, id))
        id = ob_looksym_next_reference(ctx, classes, id);
    if (id == OB_NO_ID)
        return OB_NO_CLASS;
    const uint16_t handle = ob_make_handle(OB_HANDLE_GROUP, id);
    // An external entry stands for a type of another group, so its handle is returned without
    // asking for a descriptor here.
    if ((ob_looksym_entry(classes, id)->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL)
        return handle;
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    return type ? type->decl->handle : OB_NO_CLASS;
}

OB_CLASS_KEY ob_class_reference(COB_THIS* ctx, uint32_t group, const char16_t* name) {
    kx_log(ctx, OB_LOG_CLASSES, u"Class : %s", name);
    if (group == OB_NO_GROUP)
        return OB_NO_CLASS_KEY;
    return ob_class_key(static_cast<uint16_t>(group),
                        ob_type_reference(ctx, ob_group_data(ctx, group), ob_without_namespace(name)));
}

// The caller keeps the position between calls and starts at 0. It moves on before the test, so the
// next call continues behind the type just returned: if 0 and 1 are undefined and 2 is defined,
// the call returns 2 and leaves 3. Null means the end.
const char16_t* ob_get_next_type(COB_THIS*, OB_GROUP* group, uint32_t* position, uint16_t* handle,
                                 OB_TYPE_KIND* kind) {
    if (!group || !group->types)
        return nullptr;
    while (*position < group->types->classes.lookup->used) {
        const uint16_t index = ob_make_handle(OB_HANDLE_GROUP, (*position)++);
        // Asks for the declaration only, which is enough here and doesn't need a class to have its
        // parts.
        if (const OB_TYPE_DECL* type = ob_type_declaration(group, index)) {
            *handle = type->handle;
            *kind = type->kind();
            return ob_declared_name(group, index);
        }
    }
    return nullptr;
}

// --- Names -------------------------------------------------------------------------------------------------

const char16_t* ob_without_namespace(const char16_t* name) {
    // The last colon counts, so "a::b" gives "b". The result points into the text that was passed
    // in.
    const size_t colon = std::u16string_view(name).rfind(u':');
    return colon == std::u16string_view::npos ? name : name + colon + 1;
}

const char16_t* ob_class_name(COB_THIS* ctx, uint32_t group, uint16_t handle) {
    if (!ob_is_class_type(handle))
        return ot_get_class_name(ctx, nullptr, handle);
    // The name is taken from the group that the handle resolves to, which need not be the one
    // passed in.
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, group), handle);
    return ob_declared_name(type.group, type.handle);
}

char16_t* ob_get_full_qualified_typename(COB_THIS* ctx, uint32_t group, uint16_t handle) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, group), handle);
    const char16_t* name = ob_declared_name(type.group, type.handle);
    if (!name)
        return nullptr;
    // The entry's name is used only if the class that the group declares under its own name is
    // this very type. Any other type gets its plain name.
    const OB_GLBSYM_ENTRY* declared =
        ob_glbsym_decl_search(ctx, type.group, type.group->name_text(), OB_GLBSYM_CLASS);
    if (!declared || declared->id != type.handle || !type.group->entry_name)
        return to_caller(ctx, name);
    const std::u16string_view entry = type.group->entry_name;
    // Cuts the extension, so "w_main.win" gives "w_main". Without a dot the whole name is copied.
    return to_caller(ctx, entry.substr(0, entry.rfind(u'.')));
}

// --- Relations ---------------------------------------------------------------------------------------------

uint32_t ob_is_class_indirect(COB_THIS*, OB_GROUP* group, uint16_t handle) {
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    return entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL;
}

uint16_t ob_get_nested_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    // Types other than classes may have no class declaration, and they count as not nested.
    return type && type->class_decl ? type->class_decl->enclosing : OB_NO_CLASS;
}

OB_CLASS_KEY ob_get_parent_class(COB_THIS* ctx, uint32_t group, uint16_t handle) {
    // The walk begins at the class itself, so one step up reaches its direct ancestor.
    AncestorWalk walk(ctx, ob_resolve_class(ctx, ob_group_data(ctx, group), handle));
    return walk.up() ? key_of(walk.at()) : OB_NO_CLASS_KEY;
}
