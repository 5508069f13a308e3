/*
 * Resolves what a group refers to, and in a build walks on through the groups that these
 * references reach. The state lies in the group slots: `linked` marks a group as reached,
 * `ships_whole` tells that its library is delivered separately, and `resolved_copy` keeps the
 * linked references after the group itself is removed. ob_link_project clears these marks before
 * it links, while ob_link_further keeps them and adds to them. ob_restore_resolutions later moves
 * a kept copy into the group that was loaded again.
 */
#include "groups/loading/obproject.h"

#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "groups/building/obbuild.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

#include <atomic>
#include <span>
#include <utility>
#include <vector>

namespace {

uint32_t link_references(COB_THIS* ctx, OB_GROUP* group) {
    ob_group_slot(ctx, group->id)->linked = 1;
    uint32_t result = 1;
    uint32_t cursor = 0;
    // A failed resolution makes the next entry null, which ends the loop with result 0.
    while (OB_GLBSYM_ENTRY* entry = result ? ob_next_glbsym_ref(ctx, group->globals, &cursor) : nullptr)
        result = ob_resolve_external_reference(ctx, group, entry);
    return result;
}

// Links a group and all that its references lead to: each group once, depth first.
class DeepLink {
public:
    explicit DeepLink(COB_THIS* ctx) : ctx_(ctx) {}

    // The path is kept in a vector instead of recursive calls, and each step remembers its cursor,
    // so a group goes on behind the reference that led away from it. After a failure no more
    // entries are fetched, but every group on the path is still left properly.
    uint32_t run(OB_GROUP* group) {
        uint32_t result = 1;
        enter(group);
        while (!path_.empty()) {
            Step& step = path_.back();
            OB_GLBSYM_ENTRY* entry =
                result ? ob_next_glbsym_ref(ctx_, step.group->globals, &step.cursor) : nullptr;
            if (entry) {
                // The cursor already stands behind the entry, hence the - 1. follow may push onto
                // path_ and move its elements, so `step` must not be used after this call.
                result = ob_resolve_external_reference(ctx_, step.group, entry) &&
                         follow(step.group, step.cursor - 1);
            } else {
                leave(step.group);
                path_.pop_back();
            }
        }
        return result;
    }

private:
    struct Step {
        OB_GROUP* group;
        uint32_t cursor = 0;
    };

    void enter(OB_GROUP* group) {
        OB_GROUP_SLOT* slot = ob_group_slot(ctx_, group->id);
        // Marked before its references are followed: if A refers to B and B to A, the second visit
        // to A finds the mark and stops.
        slot->linked = 1;
        slot->ships_whole = ob_ships_whole(ctx_, slot->library);
        path_.push_back({group});
    }

    // Goes on with the group that the reference leads to; false when that can't be loaded.
    bool follow(OB_GROUP* group, uint32_t reference) {
        OB_GLBSYM_ENTRY* entry = ob_glbsym_entry(group->globals, reference);
        // A reference that stayed unresolved leads nowhere and is no failure.
        if (!entry->is_resolved())
            return true;
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, entry->group);
        if (!slot || !slot->linked) {
            ctx_->last_error = OB_ERROR_NONE;
            OB_GROUP* target = ob_group_data(ctx_, entry->group);
            if (!target)
                return false;
            enter(target);
            // Fetched again, as there may have been no slot before the group was loaded, and enter
            // has just set ships_whole.
            slot = ob_group_slot(ctx_, target->id);
        }
        // The target has been entered all the same, so its own references are linked; only the
        // reference to it is set back to unresolved.
        if (slot->ships_whole) {
            entry->flags &= ~OB_GLBSYM_RESOLUTION;
            entry->group = OB_NO_GROUP;
        }
        return true;
    }

    // The builder writes these references into the executable, and loads the group again for that.
    void leave(OB_GROUP* group) {
        OB_GROUP_SLOT* slot = ob_group_slot(ctx_, group->id);
        // Must come before the group is removed, since it reads the group's entries. The copy
        // comes from the slot table's subpool, because it has to outlast the group.
        slot->resolved_copy = ob_glbsym_dup_entries(ctx_, group->globals, ctx_->group_slots->subpool);
        if (group != ctx_->sys_group && slot->lock_state == OB_LOCK_NONE)
            ob_remove_group(ctx_, group);
    }

    COB_THIS* ctx_;
    std::vector<Step> path_;
};

bool link(COB_THIS* ctx, uint32_t group) {
    // Kept to be put back at the end, as a link started in design mode works in run mode.
    const OB_MODE mode = ob_get_mode(ctx);
    const ErrorPolicyScope policy(ctx->error_policy,
                                  mode == OB_MODE_BUILD ? RT_ERRORS_TO_NOBODY : ctx->error_policy);
    ctx->link_in_progress = 1;
    if (mode == OB_MODE_DESIGN)
        ob_set_mode(ctx, OB_MODE_RUN);
    ctx->last_error = OB_ERROR_NONE;

    uint32_t result = 0;
    if (OB_GROUP* data = ob_group_data(ctx, group))
        result = mode == OB_MODE_BUILD ? DeepLink(ctx).run(data) : link_references(ctx, data);
    else
        ob_report_build_error(ctx, errors::no_application_object, nullptr, nullptr);

    ob_set_mode(ctx, mode);
    ctx->link_in_progress = 0;
    // A link that got through still counts as failed when the session was stopped or an exception
    // is waiting.
    return result && !ctx->stop && !ctx->pending_exception;
}

} // namespace

void ob_forget_resolutions(COB_THIS* ctx, OB_GROUP* group) {
    const auto lock = ob_lock_first_use(ctx, group);
    for (OB_GLBSYM_ENTRY& entry : std::span(group->globals->entries, group->globals->used)) {
        // Takes away just the resolution bits in one atomic step, so the entry's other flags keep
        // their values.
        if (entry.scope() == OB_GLBSYM_REFERENCE)
            std::atomic_ref(entry.flags).fetch_and(static_cast<uint16_t>(~OB_GLBSYM_RESOLUTION));
    }
}

// Groups that aren't loaded any more were linked all the same. A runtime keeps what is resolved: other
// sessions are running its groups, whose declarations can't have changed.
void ob_clear_link_marks(COB_THIS* ctx) {
    const bool is_runtime = ctx->mode == OB_MODE_DEPLOYED || ctx->parent;
    const SessionLock lock(ctx);
    for (uint32_t id = 0; OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        slot->linked = slot->ships_whole = 0;
        // The exchange leaves null behind, so a later restore can't pick up freed memory.
        ob_free_memory(ctx, std::exchange(slot->resolved_copy, nullptr));
        if (OB_GROUP* group = slot->reference && !is_runtime ? slot->reference->group.load() : nullptr)
            ob_forget_resolutions(ctx, group);
    }
}

bool ob_ships_whole(const COB_THIS* ctx, const OB_LIBRARY* library) {
    // Without a list of build libraries, or for a group without a library, the answer is false.
    const ShrListNode* node = ctx->build_libraries && library ? ctx->build_libraries->first : nullptr;
    for (; node; node = node->next) {
        const auto* listed = static_cast<const OB_BUILD_LIBRARY*>(node->element);
        if (shr_names_equal(listed->path, library->name))
            return listed->ships_whole;
    }
    return false;
}

void ob_restore_resolutions(COB_THIS* ctx, OB_GROUP* group) {
    // Taken out of the slot, so a copy is used once and then freed.
    void* copy = std::exchange(ob_group_slot(ctx, group->id)->resolved_copy, nullptr);
    const auto* linked = static_cast<const OB_GLBSYM_ENTRY*>(copy);
    for (OB_GLBSYM_ENTRY& entry : std::span(group->globals->entries, group->globals->used)) {
        // Entries are matched by position and checked by name. From the first difference on, the
        // group keeps its own entries.
        if (!linked || linked->name != entry.name)
            break;
        entry = *linked++;
    }
    ob_free_memory(ctx, copy);
}

bool ob_link_further(COB_THIS* ctx, uint32_t group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group);
    // A group already reached isn't linked again. Earlier marks stay, so a build's walk also stops
    // at groups that it has seen.
    return (slot && slot->linked) || link(ctx, group);
}

uint32_t ob_link_project(COB_THIS* ctx, uint32_t group) {
    // Marks of an earlier link would make the walk pass over groups that it has to visit.
    ob_clear_link_marks(ctx);
    return link(ctx, group);
}
