/*
 * Finds the classes that no longer fit their ancestors, starting at one class and walking up its
 * chain. The walk gathers the groups it passes, and these are then checked from the topmost down,
 * so that a group is judged after the groups it builds on. In a checked group, each class in use
 * gets a walk of its own through its ancestors. Groups are marked as validated in their slot while
 * nothing has been found wrong, and a later walk stops at such a mark. The misfits go back to the
 * caller as a list.
 */
#include "classes/types/obvalidate.h"

#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/obresult.h"
#include "core/symbols/obglbsym.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <vector>

namespace {

// A group without a slot counts as unmarked, so it is checked again.
bool is_marked(const COB_THIS* ctx, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return slot && slot->validated;
}

void mark(const COB_THIS* ctx, const OB_GROUP* group) {
    if (OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id))
        slot->validated = 1;
}

// The group in which the class behind an unresolved handle should be; null when the handle doesn't tell.
const char16_t* name_of_missing_group(const OB_GROUP* group, uint16_t handle) {
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    if (type && type->decl->kind() == OB_TYPE_INHERITED) // leads on through its outer class
        entry = ob_class_table_entry(group, type->decl->target_group);
    // Only an external entry has a global symbol to name the group; its node value is the symbol's
    // index.
    if (!entry || (entry->node.flags & OB_ENTRY_KIND) != OB_ENTRY_EXTERNAL)
        return nullptr;
    const OB_GLBSYM_ENTRY* symbol = ob_glbsym_entry(group->globals, static_cast<uint16_t>(entry->node.value));
    return symbol ? ob_glbsym_name(group, symbol) : nullptr;
}

// What a walk up from a class finds wrong.
class Validation {
public:
    explicit Validation(COB_THIS* ctx) : ctx_(ctx) {}

    void check_from(const OB_CLASS_REF& type) {
        std::vector<Visit> visits;
        AncestorWalk walk(ctx_, type);
        while (walk.at().group && !ob_is_system_class(walk.at())) {
            const OB_CLASS_REF from = walk.at();
            const bool found = walk.up();
            // `inherits` is false only if the step up led straight to a system class, which leaves
            // nothing to compare for that class.
            visit(&visits, from.group, !found || !ob_is_system_class(walk.at()));
            // A marked group ends the walk before it is added to the visits, so neither it nor the
            // groups above it are checked again.
            if (!found || (walk.at().group != from.group && is_marked(ctx_, walk.at().group)))
                break;
        }
        for (const Visit& visit : std::views::reverse(visits)) {
            if (visit.inherits)
                check_group(visit.group);
            // After the first misfit no further group is marked, since the groups still to come
            // lie below the one that failed. They are still checked, so that their misfits are
            // reported too.
            if (misfits_.empty())
                mark(ctx_, visit.group);
        }
    }

    const std::vector<OB_VALIDATION>& misfits() const { return misfits_; }

private:
    // A group on the way; `inherits`: from classes that were compiled as well, so that these can have
    // changed.
    struct Visit {
        OB_GROUP* group;
        bool inherits;
    };

    static void visit(std::vector<Visit>* visits, OB_GROUP* group, bool inherits) {
        // A group keeps the place of its first visit, and one class with a compiled ancestor is
        // enough to have the whole group checked.
        const auto known = std::ranges::find(*visits, group, &Visit::group);
        if (known == visits->end())
            visits->push_back({group, inherits});
        else
            known->inherits |= inherits;
    }

    void check_group(OB_GROUP* group) {
        const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
        for (const OB_TYPE_DESCRIPT* type : std::span(types->descriptors, types->used)) {
            if (type->decl->in_use() && type->decl->kind() == OB_TYPE_CLASS)
                check_class({group, type->decl->handle});
        }
    }

    // Adds one misfit at most for a class: the nearest changed ancestor, or else the missing one.
    void check_class(const OB_CLASS_REF& type) {
        const char16_t* name = ob_declared_name(type.group, type.handle);
        if (!name)
            return;
        AncestorWalk walk(ctx_, type);
        while (walk.up() && !ob_is_system_class(walk.at())) {
            OB_GROUP* ancestor = walk.at().group;
            // Equal times count as unchanged. A later time matters only if the ancestor's group
            // itself declares a class or an enum under the name of the class under test.
            if (ancestor != type.group && ancestor->modified_time > type.group->ancestor_time &&
                declares_type(ancestor, name)) {
                misfits_.push_back(
                    {OB_ANCESTOR_CHANGED, type.group->name_text(), ancestor->name_text(), name});
                return;
            }
        }
        // The walk ended without reaching a system class, so the step up from the class it stands
        // on has failed.
        if (!ob_is_system_class(walk.at()))
            misfits_.push_back(
                {OB_ANCESTOR_MISSING, type.group->name_text(), missing_group(walk.at()), name});
    }

    bool declares_type(OB_GROUP* group, const char16_t* name) {
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, ob_type_reference(ctx_, group, name));
        return type && (type->decl->kind() == OB_TYPE_CLASS || type->decl->kind() == OB_TYPE_ENUM);
    }

    static const char16_t* missing_group(const OB_CLASS_REF& last) {
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(last.group, last.handle);
        const char16_t* name = type && type->class_decl
                                   ? name_of_missing_group(last.group, type->class_decl->ancestor)
                                   : nullptr;
        // When the handle gives no name, the group of the last class reached is reported instead.
        return name ? name : last.group->name_text();
    }

    COB_THIS* ctx_;
    std::vector<OB_VALIDATION> misfits_;
};

} // namespace

OB_VALIDATION* ob_collect_modified_ancestors(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                             uint32_t* count) {
    Validation validation(ctx);
    const OB_CLASS_REF type = ob_resolve_class(ctx, group, handle);
    // A handle that resolves to no class gives an empty list, as a class without misfits does.
    if (type.group)
        validation.check_from(type);
    return ob_result_list(ctx, validation.misfits(), count, ctx->session_subpool);
}
