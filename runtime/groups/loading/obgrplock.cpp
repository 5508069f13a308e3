// The locks that keep groups in memory, and what happens to locked and unlocked groups at the start and end
// of a run.
//
//                    unlocked       read-locked      write-locked                   system
// lock, read         read, 1        count + 1        refused                        refused
// lock, write        write          refused          refused                        refused
// lock, read-write   read, 1        count + 1        count + 1                      refused
// unlock             refused        count - 1, *     read if there is a count, **   refused
// unlock read        refused        count - 1, *     count - 1                      refused
//
// * unlocked with the last one.  ** and refused all the same; else unlocked.
#include "classes/instances/obending.h"
#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "core/context/obcurent.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obownclasses.h"
#include "kx_log.h"

#include <span>

namespace {

constexpr char16_t LOCKING[] = u"Group ID : %d";
constexpr char16_t UNLOCKING[] = u"Group ID: %d";

// The slot for a lock to work on; null for a group that can't be locked.
OB_GROUP_SLOT* lockable(COB_THIS* ctx, uint32_t id, const char16_t* log) {
    kx_log(ctx, OB_LOG_GROUPS, log, id);
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && slot->lock_state != OB_LOCK_SYSTEM ? slot : nullptr;
}

uint32_t lock_for_reading(OB_GROUP_SLOT* slot) {
    if (slot->lock_state == OB_LOCK_NONE) {
        slot->lock_state = OB_LOCK_READ;
        slot->lock_count = 0;
    }
    ++slot->lock_count;
    return 1;
}

// A group that was loaded as read-locked has no count.
uint32_t unlock_reader(OB_GROUP_SLOT* slot) {
    if (slot->lock_count == 0 || --slot->lock_count == 0)
        slot->lock_state = OB_LOCK_NONE;
    return 1;
}

bool is_locked(const OB_GROUP_SLOT* slot) {
    return slot->lock_state == OB_LOCK_READ || slot->lock_state == OB_LOCK_WRITE;
}

OB_LOCK_STATE state_of(const COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot ? slot->lock_state : OB_LOCK_NONE;
}

// The group that the session has loaded under the id.
OB_GROUP* loaded_group(const COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && slot->reference ? slot->reference->group.load() : nullptr;
}

} // namespace

// --- Locks -------------------------------------------------------------------------------------------------

uint32_t ob_lock_group(COB_THIS* ctx, uint32_t id, bool write) {
    OB_GROUP_SLOT* slot = lockable(ctx, id, LOCKING);
    if (!slot || slot->lock_state == OB_LOCK_WRITE)
        return 0;
    if (!write)
        return lock_for_reading(slot);
    if (slot->lock_state != OB_LOCK_NONE)
        return 0;
    slot->lock_state = OB_LOCK_WRITE;
    return 1;
}

uint32_t ob_lock_group_readwrite(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = lockable(ctx, id, LOCKING);
    return slot ? lock_for_reading(slot) : 0;
}

uint32_t ob_unlock_group(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = lockable(ctx, id, UNLOCKING);
    if (!slot || slot->lock_state == OB_LOCK_NONE)
        return 0;
    if (slot->lock_state == OB_LOCK_READ)
        return unlock_reader(slot);
    slot->lock_state = slot->lock_count ? OB_LOCK_READ : OB_LOCK_NONE;
    return slot->lock_count == 0;
}

uint32_t ob_unlock_group_readlock(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = lockable(ctx, id, UNLOCKING);
    if (!slot || slot->lock_state == OB_LOCK_NONE)
        return 0;
    if (slot->lock_state == OB_LOCK_READ)
        return unlock_reader(slot);
    if (slot->lock_count == 0)
        return 0;
    --slot->lock_count;
    return 1;
}

uint32_t ob_is_group_locked(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && is_locked(slot);
}

uint32_t ob_is_group_write_locked(COB_THIS* ctx, uint32_t id) {
    return state_of(ctx, id) == OB_LOCK_WRITE;
}

// --- Runs --------------------------------------------------------------------------------------------------

void ob_clear_unlocked_groups(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_GROUPS, "ob_clear_unlocked_groups");
    ob_end_instances(ctx, InstancesToEnd::Groups::FROM_FIRST, [](COB_THIS* session, const OB_GROUP* group) {
        return ob_group_slot(session, group->id)->lock_state == OB_LOCK_NONE &&
               !session->group_slots->borrowers && !ob_is_group_running(session, group->id);
    });
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
        if (slot->lock_state != OB_LOCK_NONE)
            continue;
        if (OB_GROUP* group = loaded_group(ctx, id))
            ob_remove_group(ctx, group);
        else
            ob_free_slot_variables(ctx, slot);
    }
    if (ctx->sys_group)
        ob_free_class_reflection(ctx, ctx->sys_group);
}

void ob_init_locked_groups(COB_THIS* ctx) {
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        OB_GROUP* group = ob_is_group_locked(ctx, id) ? loaded_group(ctx, id) : nullptr;
        if (group)
            ob_init_group_global_vars(ctx, group);
    }
}

// The modules that external functions were found in go with the run.
static void clear_entry_points(const OB_GROUP* group) {
    if (!group->types)
        return;
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(group)) {
        if (ob_is_unread(type)) // Another session may just be reading it.
            continue;
        const uint32_t count = type->proto_entries ? type->class_decl->prototypes : 0;
        for (OB_PROTO_ENTRY& entry : std::span(type->proto_entries, count))
            entry.entry_point.store(nullptr, std::memory_order_relaxed);
    }
}

void ob_reset_locked_groups(COB_THIS* ctx) {
    if (ctx->group_slots->borrowers)
        return;
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        OB_GROUP* group = loaded_group(ctx, id);
        if (!group)
            continue;
        if (group->shared_copied && ob_is_group_locked(ctx, id)) {
            ob_free_slot_variables(ctx, ob_group_slot(ctx, id));
            ob_copy_shared_symbols_to_slot(ctx, group, false);
        }
        clear_entry_points(group);
    }
}
