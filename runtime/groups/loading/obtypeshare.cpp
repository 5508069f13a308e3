// The system type group, opened from its library or shared with a session that has it.
#include "groups/storage/obgroupops.h"

#include "classes/calls/obframe.h"
#include "core/context/obcontext.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "kx_log.h"

#include <string>

uint32_t ob_open_typedef_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint32_t) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_open_typedef_group");
    return ob_loader_open_typedef(ctx, library, entry);
}

uint32_t ob_share_typedef_group(COB_THIS* ctx, COB_THIS* other) {
    OB_GROUP* group;
    std::u16string library;
    std::u16string entry;
    {
        const std::lock_guard lock(*other->session_cs); // a SessionLock would write into his context
        group = other->sys_group;
        const OB_GROUP_SLOT* slot = group ? ob_group_slot(other, other->sys_group_id) : nullptr;
        if (!slot || !slot->library)
            return 0;
        library = slot->library->name;
        entry = slot->entry_name;
    }
    const uint32_t id = ob_loader_register(ctx, group, {library.c_str(), entry.c_str(), OB_LOCK_SYSTEM});
    if (id == OB_NO_GROUP)
        return 0;
    ob_push_current_group(ctx, group);
    ctx->sys_group = group;
    ctx->sys_group_id = static_cast<uint16_t>(id);
    ctx->parent = other;
    ctx->session_cs = other->session_cs;
    return 1;
}

// A child runtime has no table of its own: its system types are its parent's.
uint32_t ob_unshare_typedef_group(COB_THIS* ctx) {
    if (ctx->parent && !ctx->borrowed_tables && ctx->sys_group)
        ob_remove_group(ctx, ctx->sys_group);
    return 1;
}
