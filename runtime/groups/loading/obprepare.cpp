/*
 * Brings a freshly read group to the point where its classes can be used, and ties it to its
 * machine code where the session runs that. ob_prepare_loaded_group runs the steps in order:
 * inherited types get their targets, the main class is looked for, native functions are bound, and
 * virtual tables are built. A step answers 1 for success, and another answer of the steps before
 * binding ends the work and goes back to the caller. The binding finds a module's function by a
 * name that ob_entry_point_of derives from the group's entry.
 */
#include "groups/loading/obprepare.h"

#include "classes/routines/obvtable.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "core/context/obentryname.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obownclasses.h"
#include "groups/loading/obversions.h"
#include "groups/reports/obdump.h"
#include "h/obhost.h"
#include "numbers/errors.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <map>
#include <span>

namespace {

// The type that the group is there for: an enumeration, or a class with an ancestor that can be reached.
bool has_main_class(COB_THIS* ctx, OB_GROUP* group) {
    const OB_TYPE_DESCRIPT* type =
        ob_declared_descriptor(group, ob_type_reference(ctx, group, group->name_text()));
    if (type && type->decl->kind() == OB_TYPE_ENUM)
        return true;
    if (!type || !type->class_decl || type->class_decl->enclosing != OB_NO_CLASS)
        return false;
    // The call gets the address of this function's own copy of the pointer, so the caller's group
    // stays the same whatever is written there.
    return ob_get_class_entry(ctx, &group, type->class_decl->ancestor);
}

uint32_t prepare_classes(COB_THIS* ctx, OB_GROUP* group, const char16_t* entry, const char16_t* library) {
    // With clear_new_data at OB_ONE_FILE, which is 0, neither the targets nor the ages of
    // ancestors are looked at, and the tables are built straight away.
    const bool check_ancestors = ctx->clear_new_data && group != ctx->sys_group &&
                                 ctx->mode != OB_MODE_COMPILE_LIST && ctx->mode != OB_MODE_BUILD;
    const uint32_t resolved = check_ancestors ? ob_resolve_inherited_classes(ctx, group) : 1;
    if (resolved != 1)
        return resolved;
    // The group _typedef.grp is exempt, since it needs no type that bears its own name.
    if (!shr_names_equal(entry, u"_typedef.grp") && !has_main_class(ctx, group))
        return 0;
    ob_bind_group_runtime_classes(ctx, group, library);
    return check_ancestors ? ob_validate_group_classes(ctx, group, true)
                           : ob_build_class_vtables(ctx, group, true);
}

} // namespace

uint32_t ob_prepare_loaded_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* entry,
                                 const char16_t* library, bool skip) {
    // A skipped group counts as ready, so it can still be dumped to the log below.
    const uint32_t result = skip ? 1 : prepare_classes(ctx, group, entry, library);
    if (result == 1 && shr_log_wanted(ctx->log) && shr_log_category_on(ctx->log, OB_LOG_DUMP_LOADED))
        ob_dump_group(ctx, group);
    return result;
}

uint32_t ob_resolve_inherited_classes(COB_THIS* ctx, OB_GROUP* group) {
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    for (const OB_TYPE_DESCRIPT* type : std::span(types->descriptors, types->used)) {
        OB_TYPE_DECL* decl = type->decl;
        if (!decl->in_use() || decl->kind() != OB_TYPE_INHERITED)
            continue;
        // Both variables go in by address, starting with this group and the number of the
        // surrounding class. Afterwards only `owner` is used: it is the group in which the
        // inherited name is looked up.
        OB_GROUP* owner = group;
        uint16_t outer = decl->target_group;
        const uint32_t result = ob_class_indirect(ctx, &owner, &outer);
        if (result != 1)
            return result;
        const char16_t* name = ob_declared_name(group, decl->handle);
        if (!name)
            return 0;
        // Cuts off the outer class. In "w_base`cb_ok" the backquote is at 6, so the name starts at
        // 7 with "cb_ok". Without a backquote npos + 1 wraps to 0 and the whole name is taken.
        const size_t outer_name = std::u16string_view(name).find(u'`') + 1;
        decl->target = ob_type_reference(ctx, owner, name + outer_name);
    }
    return 1;
}

uint32_t ob_validate_group_classes(COB_THIS* ctx, OB_GROUP* group, bool free_overrides) {
    if (ctx->clear_new_data == OB_SEVERAL_FILES && ob_has_foreign_ancestor(ctx, group)) {
        const bool fits = ob_refit_group(ctx, group);
        if (!fits)
            ctx->last_error = OB_ERROR_VERSION;
        return fits;
    }
    // One newer ancestor is enough, because the rebuilding covers the whole group; so the loop
    // ends at the first one found.
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(group)) {
        if (ob_is_ancestor_newer(ctx, group, type->decl->handle))
            return ob_build_typedef_tables(ctx, group);
    }
    return ob_build_class_vtables(ctx, group, free_overrides);
}

void ob_refit_descendants(COB_THIS* ctx, OB_GROUP* group) {
    // Sorted by distance from the group, so that a parent has its new tables before its heirs are
    // built from them. If B inherits from the group and C from B, B gets 1 and C gets 2, and B
    // comes first even when C has the lower slot.
    std::multimap<uint32_t, OB_GROUP*> by_generation;
    for (uint32_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        OB_GROUP* other = slot->reference ? slot->reference->group.load() : nullptr;
        if (!other || !other->types || other == group)
            continue;
        AncestorWalk walk(ctx,
                          ob_resolve_class(ctx, other, ob_type_reference(ctx, other, other->name_text())));
        uint32_t generation = 0;
        while (walk.at().group != group && walk.up())
            ++generation;
        // The walk also ends when there is no further ancestor, so this tells descendants from
        // unrelated groups.
        if (walk.at().group == group)
            by_generation.emplace(generation, other);
    }
    for (const auto& [generation, descendant] : by_generation)
        ob_build_typedef_tables(ctx, descendant);
}

// --- Machine code ------------------------------------------------------------------------------------------

static OsModule* load_code_module(COB_THIS* ctx, const char16_t* library) {
    // The program's own file is already in the process, so its module is taken instead of loading
    // the library by name.
    const bool in_program = ctx->module_path && shr_names_equal(library, ctx->module_path);
    return in_program ? os_module_program() : os_module_load(library);
}

static const OB_VTABLE_INFO* find_vtable_info(COB_THIS* ctx, OB_GROUP* group, const char16_t* library) {
    group->code_module = load_code_module(ctx, library);
    if (!group->code_module) {
        _rt_formatted_error(ctx, errors::dll_not_opened, library);
        return nullptr;
    }
    const std::string name = ob_entry_point_of(group->entry_name);
    const auto get_info =
        reinterpret_cast<OB_GET_VTABLE_INFO>(os_module_symbol(group->code_module, name.c_str()));
    if (!get_info) {
        _rt_formatted_error(ctx, errors::dll_call_failed, shr_from_utf8(name).c_str());
        return nullptr;
    }
    // Stays null if the module's function sets nothing; the caller then binds nothing.
    const OB_VTABLE_INFO* info = nullptr;
    get_info(ctx, group->id, &info);
    return info;
}

// Runtime classes are made on their first use; only native functions must be there before.
void ob_bind_group_runtime_classes(COB_THIS* ctx, OB_GROUP* group, const char16_t* library) {
    const OB_VTABLE_INFO* info = ctx->code_kind == 1 ? find_vtable_info(ctx, group, library) : nullptr;
    if (!info)
        return;
    // Records and classes are matched by position alone. If slots 0 and 2 hold classes and slot 1
    // an enumeration, they get records 0 and 1. The module's table must therefore follow the same
    // order as ob_own_classes.
    uint32_t number = 0;
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(group)) {
        if (number == info->class_count)
            break;
        // The number moves on even when there is no runtime class; otherwise all later classes
        // would get their neighbour's functions.
        const OB_VTABLE_CLASS& record = info->classes[number++];
        if (OB_RUNTIME_CLASS* runtime = ob_get_runtime_class(ctx, group, type->decl->handle))
            runtime->setNativeFunctions(ctx, record, *info);
    }
}

// Letters are lowered, digits and underscores stay, and other characters are replaced, mostly by
// capitals, which therefore can't be mistaken for letters of the name. "w_Main-1" becomes
// "w_mainD1", and a space becomes "X20".
static std::string identifier_of(std::u16string_view name, size_t max_length) {
    struct Letter {
        char16_t from;
        char to;
    };
    constexpr Letter LETTERS[] = {{1, 'H'},    {u'#', 'N'}, {u'$', 'L'}, {u'%', 'R'},
                                  {u'-', 'D'}, {u'.', '_'}, {u'@', 'A'}};
    constexpr char DIGITS[] = "0123456789ABCDEF";

    std::string identifier;
    for (const char16_t unit : name) {
        if (identifier.size() >= max_length)
            break;
        const char16_t lowered = shr_lower_ascii(unit);
        const auto* letter = std::ranges::find(LETTERS, unit, &Letter::from);
        if ((lowered >= u'a' && lowered <= u'z') || (unit >= u'0' && unit <= u'9') || unit == u'_')
            identifier += static_cast<char>(lowered);
        else if (letter != std::end(LETTERS))
            identifier += letter->to;
        else if (identifier.size() + 3 <= max_length)
            identifier += {'X', DIGITS[unit >> 4 & 15], DIGITS[unit & 15]};
        else
            identifier += 'X';
    }
    return identifier;
}

void ob_sanitize_kx_name(void*, char16_t* out, uint32_t size, const char16_t* name) {
    // The size includes the closing zero: a buffer of 8 gets at most 7 characters. With size 0
    // nothing is written, not even the zero.
    if (size)
        *std::ranges::copy(identifier_of(name, size - 1), out).out = 0;
}

std::string ob_entry_point_of(std::u16string_view entry) {
    // The limit holds for the identifier without its prefix of 14 characters, so the whole name
    // has at most 137.
    constexpr size_t MAX_IDENTIFIER = 123;
    return "getVtableInfo_" + identifier_of(ob_object_name_of(entry), MAX_IDENTIFIER);
}

uint32_t ob_group_get_next_index(uint32_t) {
    // One counter for all callers in the process; being atomic, it gives concurrent callers
    // different numbers, from 0 on.
    static std::atomic<uint32_t> next = 0;
    return next++;
}
