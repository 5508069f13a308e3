/*
 * Finds out whether a group's classes descend from classes in other files, and fits them to these
 * ancestors. ob_has_foreign_ancestor climbs from each class of the group towards the system group
 * and compares libraries. ob_refit_group then drops classes that have lost their origin, checks
 * fields and prototypes against the ancestors, and builds the tables only if everything fits.
 */
#include "groups/loading/obversions.h"

#include "classes/calls/obsearch.h"
#include "classes/routines/obproto.h"
#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obownclasses.h"

#include <algorithm>
#include <span>

namespace {

const OB_LIBRARY* file_of(const COB_THIS* ctx, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return slot ? slot->library : nullptr;
}

// Whether no ancestor has the routine with other ways of passing or another result.
bool goes_with_ancestors(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const OB_PROTOTYPE& prototype) {
    const OB_SIGNATURE signature = {ob_proto_name(group, &prototype),
                                    prototype.is_event() ? OB_EVENTS : OB_FUNCTIONS,
                                    group,
                                    prototype.return_type,
                                    ob_proto_arguments(group, &prototype),
                                    prototype.argument_count()};
    // A hit in the search means a clash, so finding nothing is the good result.
    return !ob_proto_overload_search(ctx, group, handle, &signature);
}

// An ancestor of another version may lack a control for which the group has a class of its own. That one goes
// too, with all that lies within it or descends from it.
void drop_classes_without_origin(COB_THIS* ctx, OB_GROUP* group) {
    const auto is_there = [&](uint16_t handle) {
        return ob_resolve_class(ctx, group, handle).group != nullptr;
    };
    const auto is_lost = [&](const OB_TYPE_DESCRIPT* type) {
        const uint16_t around = type->class_decl->enclosing;
        // Only nested classes can be lost: one whose surrounding class or ancestor can't be
        // resolved. Outermost classes stay, whatever became of their ancestor.
        return around != OB_NO_CLASS && !(is_there(around) && is_there(type->class_decl->ancestor));
    };
    // The search starts from the beginning after each deletion, because deleting one class can
    // take others with it or leave them without an origin. It ends when no class is lost.
    for (;;) {
        auto classes = ob_own_classes(group);
        const auto lost = std::ranges::find_if(classes, is_lost);
        if (lost == classes.end())
            return;
        ob_type_delete(ctx, group, (*lost)->decl->handle);
    }
}

} // namespace

bool ob_has_foreign_ancestor(COB_THIS* ctx, OB_GROUP* group) {
    const OB_LIBRARY* const file = file_of(ctx, group);
    // If the loader no longer knows the file, even an ancestor from the same library counts as
    // foreign.
    const bool is_replaced = file && !ob_loader_knows_file(ctx, file->name);
    return std::ranges::any_of(ob_own_classes(group), [&](const OB_TYPE_DESCRIPT* type) {
        AncestorWalk walk(ctx, {group, type->decl->handle});
        while (walk.up() && walk.at().group != ctx->sys_group) {
            const OB_LIBRARY* other = file_of(ctx, walk.at().group);
            // Engine libraries are passed over and the climb goes on. An ancestor without a
            // library is foreign to a group that has one; if neither has one, they count as the
            // same file.
            if ((other != file || is_replaced) && !(other && other->kind == OB_LIBRARY_ENGINE))
                return true;
        }
        return false;
    });
}

bool ob_refit_group(COB_THIS* ctx, OB_GROUP* group) {
    // Comes first, so that the checks below meet no nested class whose ancestor is gone.
    drop_classes_without_origin(ctx, group);
    const auto fits = [&](OB_TYPE_DESCRIPT* type) {
        const uint16_t handle = type->decl->handle;
        const std::span prototypes(type->prototypes, type->class_decl->prototypes);
        return ob_refit_fields(ctx, group, type) &&
               std::ranges::all_of(prototypes, [&](const OB_PROTOTYPE& prototype) {
                   return goes_with_ancestors(ctx, group, handle, prototype);
               });
    };
    // Stops at the first class that doesn't fit; the tables are then left unbuilt and the caller
    // gets false.
    return std::ranges::all_of(ob_own_classes(group), fits) && ob_build_typedef_tables(ctx, group);
}
