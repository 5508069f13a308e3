/*
 * Turns handles and names into the classes they stand for, and gives groups handles for classes
 * defined elsewhere. Resolver follows references and inherited entries until it meets an entry
 * that is neither. The declaring functions work the other way: they write the entries that
 * Resolver later follows, a plain reference for an outer class and an inherited entry for a nested
 * one. The last part judges access to members and finds the class of a value.
 */
#include "classes/types/obclass.h"

#include "classes/instances/obrtclass.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otassign.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <atomic>
#include <string>

// --- Resolution --------------------------------------------------------------------------------------------

namespace {

// Resolves one handle. References and inherited classes lead on to others, in damaged groups for ever: so the
// steps are counted.
class Resolver {
public:
    // Holds the address of the caller's group, so every hop writes straight to it. The handle is
    // passed along instead, because follow_inherited resolves two handles one after the other
    // against that one group.
    Resolver(COB_THIS* ctx, OB_GROUP** group) : ctx_(ctx), group_(group) {}

    uint32_t resolve(uint16_t* handle) {
        // System handles mean the same whatever group came with them, so the group is replaced
        // before the table is read.
        if (ob_handle_kind(*handle) == OB_HANDLE_SYSTEM)
            *group_ = ctx_->sys_group;
        const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(*group_, *handle);
        if (!entry)
            return not_there(handle);
        switch (entry->node.flags & OB_ENTRY_KIND) {
        case OB_ENTRY_EXTERNAL: return follow_reference(static_cast<uint16_t>(entry->node.value), handle);
        case OB_ENTRY_INHERITED: return follow_inherited(handle);
        default: return 1;
        }
    }

private:
    // Both kinds of hop share the count, nested calls included: the 100th hop still passes and the
    // 101st gives up.
    static constexpr uint32_t MAX_STEPS = 100;

    uint32_t not_there(uint16_t* handle) {
        *group_ = nullptr;
        *handle = OB_NO_CLASS;
        return 0;
    }

    uint32_t follow_reference(uint32_t index, uint16_t* handle) {
        // Cleared so that fits_ancestors sees only an error raised by this resolution.
        ctx_->last_error = OB_ERROR_NONE;
        OB_GLBSYM_ENTRY* symbol = ob_glbsym_entry((*group_)->globals, index);
        // A symbol resolved earlier skips both the search and the check of its ancestors.
        if (symbol && !ob_glbsym_state(*symbol).is_resolved()) {
            const uint32_t result = ob_resolve_external_reference(ctx_, *group_, symbol);
            // Passed on with group and handle untouched, unlike a plain failure, which clears
            // both.
            if (result > 1)
                return result;
            // Fetched anew, so that no pointer from before the call is used after it.
            symbol = result ? ob_glbsym_entry((*group_)->globals, index) : nullptr;
            if (symbol && !fits_ancestors(symbol))
                symbol = nullptr;
        }
        OB_GROUP* owner = symbol ? ob_group_data(ctx_, symbol->group) : nullptr;
        if (!owner || ++steps_ > MAX_STEPS)
            return not_there(handle);
        *handle = symbol->id;
        *group_ = owner;
        // The symbol may name an entry that is itself a reference or inherited, so the result goes
        // through the same steps again.
        return resolve(handle); // mostly there already, if the class wasn't deleted
    }

    bool fits_ancestors(const OB_GLBSYM_ENTRY* symbol) {
        // The ancestors are checked only while a program runs in the development environment, and
        // not after an error.
        if (ctx_->last_error != OB_ERROR_NONE || !ctx_->runtime_on || !ob_in_development(ctx_))
            return true;
        OB_GROUP* owner = ob_group_data(ctx_, symbol->group);
        // A missing owner passes here, since follow_reference looks for the owner itself and
        // rejects it then.
        return !owner || ob_check_ancestor_classes(ctx_, owner, symbol->id);
    }

    uint32_t follow_inherited(uint16_t* handle) {
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(*group_, *handle);
        if (!type || type->decl->kind() != OB_TYPE_INHERITED || ++steps_ > MAX_STEPS)
            return not_there(handle);
        *handle = type->decl->target;
        if (*handle == OB_NO_CLASS)
            return not_there(handle);
        // The order matters: the outer class is a handle of the present group, and resolving it
        // moves the group to where that class is defined. Only there does the target have its
        // meaning. With target 5 and outer class 9, 9 leads to some group and 5 is then looked up
        // in that one.
        uint16_t outer = type->decl->target_group;
        uint32_t result = resolve(&outer);
        if (result == 1)
            result = resolve(handle);
        // The group may have moved halfway by now, so the pair is cleared even when a result above
        // 1 is passed on.
        if (result != 1)
            not_there(handle);
        return result;
    }

    COB_THIS* ctx_;
    OB_GROUP** group_;
    uint32_t steps_ = 0;
};

} // namespace

uint32_t ob_class_indirect(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle) {
    return Resolver(ctx, group).resolve(handle);
}

// --- Classes of other groups, as a group sees them ---------------------------------------------------------

namespace {

constexpr uint32_t OF_FIRST_GROUP = 3; // also: the group can't take the name
constexpr uint32_t MAX_NESTING = 100;  // of classes in classes

// A reference to the global class of that name; OB_NO_CLASS when there is none.
uint16_t refer_to_global(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t access,
                         uint32_t* status) {
    *status = OB_TYPE_NOT_FOUND;
    const OB_CLASS_KEY found = ob_global_class_search(ctx, name);
    if (ob_key_type(found) == OB_NO_CLASS)
        return OB_NO_CLASS;
    // The reference is entered under the name that was searched for, qualified or not.
    return ob_add_external_class_ref(ctx, name, group, ob_key_group(found), ob_key_type(found), access,
                                     status);
}

// The same for a name that may belong to the namespace in which the compiler works, or to one that it uses.
uint16_t refer_in_namespaces(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t access,
                             uint32_t* status) {
    const OB_COMPILER* compiler = ob_compiler(ctx);
    // A name that is already qualified isn't put into a further namespace. The status then stays
    // as the earlier search left it.
    if (!compiler || std::u16string_view(name).find(u"::") != std::u16string_view::npos)
        return OB_NO_CLASS;
    const auto refer_within = [&](const char16_t* space) {
        // The name "w_main" in the space "app" is searched as "app::w_main".
        const std::u16string qualified = std::u16string(space) + u"::" + name;
        return refer_to_global(ctx, group, qualified.c_str(), access, status);
    };
    uint16_t handle = OB_NO_CLASS;
    if (compiler->current_namespace)
        handle = refer_within(compiler->current_namespace);
    // The current namespace goes first, then the used ones in their order; the first hit ends the
    // search.
    for (uint32_t i = 0; i < compiler->used_namespace_count && handle == OB_NO_CLASS; ++i)
        handle = refer_within(compiler->used_namespaces[i]);
    return handle;
}

} // namespace

uint16_t ob_get_local_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t access,
                            uint32_t* status) {
    const uint16_t known = ob_type_reference(ctx, group, name);
    *status = known != OB_NO_CLASS ? 0 : OB_TYPE_NOT_FOUND;
    // Without a group there is nowhere to enter a reference, so the search ends here.
    if (known != OB_NO_CLASS || !group)
        return known;
    // A plain global class wins over one of the same name in a namespace.
    const uint16_t handle = refer_to_global(ctx, group, name, access, status);
    return handle != OB_NO_CLASS ? handle : refer_in_namespaces(ctx, group, name, access, status);
}

uint16_t ob_add_external_class_ref(COB_THIS* ctx, const char16_t* name, OB_GROUP* group,
                                   uint32_t defining_group, uint16_t handle, uint32_t access,
                                   uint32_t* status) {
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* owner = ob_group_data(ctx, defining_group);
    if (!owner) {
        *status = OB_TYPE_REFUSED;
        return OB_NO_CLASS;
    }
    // This moves `owner` on to the group of the system class; the defining group is therefore
    // passed by its number below.
    const uint16_t system_class = ob_get_ancestor_system_class(ctx, &owner, handle);
    uint32_t symbol;
    {
        // The lock covers only the entry of the symbol. The search for the system class comes
        // before it and the declaration after it.
        const auto lock = ob_lock_first_use(ctx, group);
        symbol = ob_add_glbsym_class(ctx, group, name, OB_GLBSYM_REFERENCE, access,
                                     static_cast<uint16_t>(defining_group), handle, system_class);
    }
    if (symbol == OB_NO_ID) {
        *status = OF_FIRST_GROUP;
        return OB_NO_CLASS;
    }
    const uint16_t reference = ob_indirect_type_declare(ctx, group, name, symbol, status);
    // Status 3 comes with a valid handle when the class is from group 1, and with OB_NO_CLASS when
    // the symbol couldn't be added. Only the handle tells success from failure.
    if (reference != OB_NO_CLASS)
        *status = defining_group == 1 ? OF_FIRST_GROUP : 0;
    return reference;
}

uint16_t ob_get_primary_class(COB_THIS* ctx, OB_GROUP** group, uint16_t handle) {
    OB_CLASS_REF outermost = ob_resolve_class(ctx, *group, handle);
    // The bound ends the climb if classes enclose each other in a circle.
    for (uint32_t depth = 0; depth < MAX_NESTING; ++depth) {
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(outermost.group, outermost.handle);
        if (!type || !type->class_decl || type->class_decl->enclosing == OB_NO_CLASS)
            break;
        // The enclosing handle is read in the group of the class reached so far. If it can't be
        // resolved, the next round stops and the caller gets a null group with OB_NO_CLASS.
        outermost = ob_resolve_class(ctx, outermost.group, type->class_decl->enclosing);
    }
    *group = outermost.group;
    if (!*group || *group == ctx->sys_group)
        return outermost.handle;
    const char16_t* group_name = (*group)->name_text();
    const char16_t* name = ob_declared_name(*group, outermost.handle);
    // A group's primary class bears the group's name. If the class reached is called otherwise,
    // the one with that name is looked up instead.
    return name && shr_names_equal(name, group_name) ? outermost.handle
                                                     : ob_type_reference(ctx, *group, group_name);
}

char16_t* ob_build_qual_sec_class_name(COB_THIS* ctx, const char16_t* outer, const char16_t* inner) {
    // Outer "w_main" and inner "cb_ok" give "w_main`cb_ok". The copy lies in the session's
    // sub-pool, and the caller frees it.
    const std::u16string name = std::u16string(outer) + u'`' + inner;
    return ob_dup_string_in_subpool(ctx, name.c_str(), ctx->session_subpool);
}

uint16_t ob_decl_indirect_sec_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* outer,
                                    const char16_t* inner, uint32_t* status) {
    // The outer class first needs a handle in this group, as the inherited entry refers to it by
    // that.
    const uint16_t outer_class = ob_get_local_class(ctx, group, outer, OB_REFERENCE_ACCESS, status);
    if (outer_class == OB_NO_CLASS) {
        // Status 3 can also go with success, so a failure is reported as refused.
        if (*status == OF_FIRST_GROUP)
            *status = OB_TYPE_REFUSED;
        return OB_NO_CLASS;
    }
    const OB_CLASS_REF owner = ob_resolve_class(ctx, group, outer_class);
    // Searched in the group that defines the outer class, so the handle found is valid there and
    // not in `group`.
    const uint16_t inner_class = ob_type_reference(ctx, owner.group, inner);
    if (inner_class == OB_NO_CLASS) {
        *status = OB_TYPE_NOT_FOUND;
        return OB_NO_CLASS;
    }
    char16_t* name = ob_build_qual_sec_class_name(ctx, outer, inner);
    if (!name) {
        *status = OB_TYPE_REFUSED;
        return OB_NO_CLASS;
    }
    kx_log(ctx, OB_LOG_TYPES, u"Declaring indirect secondary class \"%s\" in group %s", name,
           group->name_text());
    // The two handles belong to different groups: the inner one to the defining group, the outer
    // one to this. Resolver::follow_inherited relies on just that.
    const uint16_t handle =
        ob_inherited_type_declare(ctx, group, name, OB_HANDLE_GROUP, inner_class, outer_class, status);
    ob_free_memory(ctx, name);
    return handle;
}

uint16_t ob_declare_class_ref_in_group(COB_THIS* ctx, uint32_t group, uint16_t handle, OB_GROUP* target,
                                       uint32_t* status) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, group), handle);
    if (!type.group) {
        *status = OB_TYPE_REFUSED;
        return OB_NO_CLASS;
    }
    const char16_t* name = ob_declared_name(type.group, type.handle);
    // A copy, because ob_get_primary_class overwrites the group it is given, and the class's own
    // is still needed.
    OB_GROUP* owner = type.group;
    const uint16_t primary = ob_get_primary_class(ctx, &owner, type.handle);
    const std::u16string_view entry = type.group->entry_name ? type.group->entry_name : u"";
    // Keeps all up to the last colon: "app::w_main" gives "app::". Without a colon, npos + 1 wraps
    // to 0 and the prefix is empty.
    const std::u16string name_space(entry.substr(0, entry.rfind(u':') + 1));
    // An outermost class, or one whose group has no primary class, gets a plain reference; any
    // other is declared by way of its outer class.
    if (primary == type.handle || primary == OB_NO_CLASS)
        return ob_add_external_class_ref(ctx, (name_space + name).c_str(), target, type.group->id,
                                         type.handle, OB_REFERENCE_ACCESS, status);
    return ob_decl_indirect_sec_class(ctx, target, (name_space + ob_declared_name(owner, primary)).c_str(),
                                      name, status);
}

// --- Questions ---------------------------------------------------------------------------------------------

uint32_t ob_is_class_member_accessable(COB_THIS*, uint32_t level, uint32_t relation, bool a, bool b) {
    enum : uint32_t { PUBLIC = 0, PRIVATE = 1, OWN_CLASS = 3 };
    // Level 3 is hidden unless `b` is set, level 1 in any case. Level 2 is thus open to
    // descendants but not outside, where only level 0 will do. Within the same class, hiding
    // counts only if `a` is set.
    const bool hidden = level == PRIVATE || (level == OWN_CLASS && !b);
    switch (relation) {
    case OB_UNRESTRICTED: return 1;
    case OB_SAME_CLASS: return !a || !hidden;
    case OB_DESCENDANT: return !hidden;
    case OB_OUTSIDE: return level == PUBLIC;
    default: return level;
    }
}

OB_RUNTIME_CLASS* ob_get_system_func_class(COB_THIS* ctx) {
    return ob_get_runtime_class(ctx, ctx->sys_group, classes::systemfunctions);
}

OB_VALUE_CLASS ob_get_value_class_info(COB_THIS* ctx, const OBDATA* node, uint16_t group) {
    // The node's declared type is the fallback; the branches below replace it where the value
    // tells more.
    OB_VALUE_CLASS found = {group, node->type, node->is_array()};
    if (node->is_packet() && node->packet) {
        const OB_REFPAK* packet = node->packet;
        found = {packet->group, packet->type, (packet->flags & OB_IS_ARRAY) != 0};
        // A packet is followed to a cell only if it is of the cell kind or has an instance;
        // otherwise its own type and array flag stand.
        const bool leads_on = packet->kind == OB_REFPAK_CELL || packet->instance;
        const OBDATA* cell = leads_on ? ot_packet_cell(ctx, packet) : nullptr;
        // The packet's group needn't know the class of what an ANY holds, and there is no instance to ask
        // behind a null reference: that counts as one to any object.
        if (cell && ot_is_any(cell)) {
            const bool is_lost =
                cell->is_object() && !cell->instance && ob_handle_kind(cell->type) != OB_HANDLE_SYSTEM;
            // What the ANY holds is examined like a node of its own, with the packet's group as
            // the place to read its type.
            return is_lost ? OB_VALUE_CLASS{ctx->sys_group_id, classes::korvobject, false}
                           : ob_get_value_class_info(ctx, cell, packet->group);
        }
        if (cell) {
            // The cell's type replaces the packet's, while the group remains the packet's.
            found.type = cell->type;
            found.array = cell->is_array();
        }
    } else if (node->is_array() && node->array) {
        // The type is that of the elements; `array` was already set from the node.
        found.group = ob_key_group(node->array->element_type);
        found.type = ob_key_type(node->array->element_type);
    } else if (node->is_object() && node->instance) {
        OB_RUNTIME_CLASS* held = nullptr;
        // A live instance names its class itself. If it can't, the declared type stays.
        if (node->instance->getClassRef(&held) >= 0 && held) {
            found.group = held->group->id;
            found.type = held->handle;
        }
    } else if (ob_is_class_type(node->type) && node->storage() == OB_KIND_WORD) {
        const OB_CLASS_KEY type = ob_enum_class(*node, group);
        found = {ob_key_group(type), ob_key_type(type), false};
    }
    // Evens out the group whichever branch was taken: system types get the system group and plain
    // values none, so equal types give equal results.
    if (ob_handle_kind(found.type) == OB_HANDLE_SYSTEM)
        found.group = ctx->sys_group_id;
    else if (ob_handle_kind(found.type) == OB_HANDLE_VALUE)
        found.group = OB_NO_GROUP;
    return found;
}
